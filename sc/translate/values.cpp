// Results and sources: which bytes of which operand hold a channel.
#include "sc/core/dbg_map.h"
#include "sc/translate/translator.h"

namespace sc {

// ---- New instructions

namespace {

// Signed, unsigned, float and half compares share a condition, because the new opcode tells the
// type. Old opcodes that aren't listed get CondNone, and New then adds no condition.
SCCondition ConditionOf(uint32_t opcode) {
  switch (opcode) {
    case IrSetE_Dx10: case IrSetEInt: case IrSetE64: case IrI64EqInt: case IrSetE_F16: case IrSetE_I16: return CondEqual;
    case IrSetNE_Dx10: case IrSetNEInt: case IrSetNE64: case IrI64NeInt: case IrSetNE_F16: case IrSetNE_I16:
      return CondNotEqual;
    case IrSetGTDx10: case IrSetGTInt: case IrSetGTUint: case IrSetGT64: case IrSetGT_F16: case IrSetGT_I16:
    case IrSetGT_U16: return CondGreater;
    case IrSetGE_Dx10: case IrSetGEInt: case IrSetGEUint: case IrSetGE64: case IrI64GeInt: case IrU64GeInt:
    case IrSetGE_F16: case IrSetGE_I16: case IrSetGE_U16: return CondGreaterEqual;
    case IrI64LtInt: case IrU64LtInt: return CondLess;
    case IrClass: case IrClass64: return CondClass;
  }
  return CondNone;
}

}  // namespace

// Only creates the instruction; the caller adds the operands and places it. A table lookup that
// ends in op::NONE may be passed as it is, since it is reported here under the old opcode's name.
SCInst* IRTranslator::New(uint32_t opcode, const IRInst* inst) {
  if (opcode == op::NONE || opcode >= kOpcodeCount) compiler->Unsupported(inst->opInfo->name());
  SCInst* made = SCInst::Create(compiler, opcode);
  made->origin = {inst->column, inst->line};
  if (SCInstVectorAlu* vector = made->AsVectorAlu()) {
    vector->clamp = inst->resultFlags & IrResultClamp ? 1 : 0;
    vector->precise = inst->resultFlags & IrResultPrecise ? 1 : 0;
    vector->outputModifier = inst->outputShift;
    // A modifier of 0 means that the old instruction says nothing, so the mode that the new one
    // was created with stays.
    if (inst->resultModifiers[1]) vector->denormMode = inst->resultModifiers[1];
    if (inst->resultModifiers[0]) vector->roundMode = inst->resultModifiers[0];
    if (inst->resultModifiers[2] && made->UsesF16Mode()) vector->highHalfMode = inst->resultModifiers[2];
  }
  // An old compare can also become something that is no compare, which must not get a condition.
  if (const SCCondition condition = ConditionOf(inst->opcode()); condition && made->IsCompare())
    build::Add(made, condition);
  return made;
}

// ---- Results

void IRTranslator::SetResult(const IRInst* inst, uint32_t c, SCOperand* operand, uint32_t subloc, uint32_t size) {
  // Here c is a channel of the destination register, not a place in a swizzle. The four entries
  // are allocated with the first result of an instruction, and a second call for the same channel
  // replaces the first.
  assert(c < 4);
  SCSource*& channels = results_.At(inst->id);
  if (!channels) channels = results_.arena()->MallocArray<SCSource>(4);
  channels[c] = {operand, uint16_t(size), uint16_t(subloc)};
  // Lane masks and halves aren't what the IL has in its register; channels that nobody reads may hold anything.
  DbgMap* map = compiler->debugMap;
  // The debug map counts dwords, hence subloc / 4: a channel at byte 8 of a wide load is dword 2
  // of its destination.
  if (map && operand->IsVectorRegister() && operand->def && operand == operand->def->GetDst() && size >= 4 &&
      inst->WritesChannel(c))
    map->CopyEntriesFrom(*ir->dbgMap, inst->id, operand->def->id, c, subloc / 4);
}

// Again and again, where more channels are written than it has.
void IRTranslator::SetResults(const IRInst* inst, SCOperand* operand) {
  // Offsets count from the first written channel, and gaps count too: with mask yw, y is at byte 0
  // and w at byte 8. The remainder wraps them: an operand of 8 bytes gives xyzw the offsets 0, 4,
  // 0, 4.
  const int32_t first = FirstUsedChannel(inst->GetDstMask());
  for (uint32_t c = 0; c < 4; ++c)
    if (inst->WritesChannel(c)) SetResult(inst, c, operand, 4 * (c - first) % operand->size);
}

// The destination is appended, so several calls for one instruction give it destinations in the
// order of the calls. A lane mask is noted as such; SetPart turns it into a value when a reader
// needs one.
SCOperand* IRTranslator::NewResult(SCInst* made, const IRInst* inst, uint32_t c) {
  const bool isMask = made->HasMaskDst();
  build::Add(made, isMask ? MaskTemp() : VectorTemp());
  SCOperand* operand = made->GetDst(made->GetNumDsts() - 1);
  SetResult(inst, c, operand, 0, operand->size);
  return operand;
}

// Here i is the destination's place in the new instruction, which may have data results before it.
SCOperand* IRTranslator::NewState(SCInst* made, const IRInst* inst, uint32_t i) {
  uint32_t stateKind = kind::AnyState, number = inst->dst().regNum();
  switch (inst->DstType()) {
    case regtype::LDS: stateKind = kind::LdsState; break;
    case regtype::GDS: stateKind = kind::GdsState; break;
    case regtype::UAV:
      stateKind = kind::UavState;
      // A private UAV lives in scratch memory, so its state is numbered by its place among the
      // scratch globals and not by its UAV number.
      if (number < ir->uavs.size() && ir->uavs[number].mode == ILResource::kPrivate)
        stateKind = kind::ScratchGlobalState, number = privateUavs_[number];
      break;
    case regtype::MEM: stateKind = kind::BufferState; break;
    case regtype::G: stateKind = kind::GlobalState; break;
    case regtype::SMB: stateKind = kind::ScratchGlobalState; break;
    case regtype::ENTITY_ID: stateKind = kind::WaveState; break;
  }
  SCOperand* state = made->SetDstRegSized(i, stateKind, number, 4);
  // All four channels name the state, so that a reader finds it whichever channel it asks for;
  // AddState asks for 0.
  for (uint32_t c = 0; c < 4; ++c) SetResult(inst, c, state);
  return state;
}

// ---- Sources

namespace {

// Destinations of these types stand for memory as a whole. FindDefinition therefore stops at them
// without looking at the write mask. A type that gets its own state in NewState belongs here too.
bool IsState(uint32_t type) {
  switch (type) {
    case regtype::SMB: case regtype::UAV: case regtype::G: case regtype::LDS: case regtype::GDS: case regtype::MEM:
    case regtype::KN: case regtype::ENTITY_ID: return true;
  }
  return false;
}

}  // namespace

// Translates place c of the swizzle into a channel, then walks back to the instruction that wrote
// it. With swizzle wzyx, c = 0 asks for channel 3. A null inst without a variable means undefined,
// which callers must expect.
IRTranslator::Definition IRTranslator::FindDefinition(const IRInst* inst, uint32_t i, uint32_t c) const {
  const uint32_t swizzle = inst->GetOperand(i)->swizzle;
  uint32_t channel = ChannelOf(swizzle, c);
  // The place depends on the source's number and not on c: source 1 looks at place 3, source 2 at
  // 0, source 3 at 2 and source 4 at 1. If that place selects no channel, the one from c stays.
  if (inst->opInfo->HasHw(IrHwScalar)) {   // one value for all channels
    constexpr uint32_t kPlaces[] = {3, 0, 2, 1};
    if (const uint32_t fixed = ChannelOf(swizzle, kPlaces[(i - 1) & 3]); fixed < 4) channel = fixed;
  }
  if (const int32_t temporary = inst->GetOperand(i)->variable())
    return channel < 4 ? CurrentValue(temporary, channel) : Definition();
  // Whoever writes a part of a register names the rest as its last source.
  IRInst* definition = inst->GetParm(i);
  // If A writes r1.x and B then writes r1.y, a reader of r1.x starts at B, which doesn't write x,
  // and goes on through B's last source to A. Without such a source the channel was never written.
  while (definition && channel < 4) {
    if (definition->opInfo->isUndefined()) return {};
    if (definition->WritesChannel(channel) || IsState(definition->DstType())) return {definition, channel};
    if (!definition->HasPrevValueOperand()) return {};
    definition = definition->GetParm(definition->srcCount);
  }
  return {};
}

// Looks through plain moves, following the swizzle of each. Any sign or result modifier on the way
// makes it fail, because the literal would no longer be the value that is read. On failure *value
// is left as it was.
bool IRTranslator::GetMovedLiteral(const IRInst* inst, uint32_t i, uint32_t* value, uint32_t c) const {
  Definition d = FindDefinition(inst, i, c);
  if (inst->GetOperand(i)->flags) return false;
  while (d.inst && d.inst->opInfo->isMove() && !d.inst->HasResultModifier() && !d.inst->GetOperand(1)->flags)
    d = FindDefinition(d.inst, 1, d.channel);
  if (!d.inst || !d.inst->TestChannelBit(d.channel)) return false;
  *value = d.inst->GetLiteral(d.channel).value;
  return true;
}

// A definition that hasn't been translated yet looks undefined here as well, without any error.
// That is why the sources of loop phis have to wait until the end of Run.
SCSource IRTranslator::ResultOf(const Definition& definition) {
  if (definition.variable) return {definition.variable, 4, 0};
  SCSource* channels = definition.inst ? results_.At(definition.inst->id) : nullptr;
  if (!channels || !channels[definition.channel].opnd) return {UndefinedValue(), 4, 0};
  return channels[definition.channel];
}

// Made at the first need and shared from then on. It goes to the main entry block, ahead of its
// readers in other blocks.
SCOperand* IRTranslator::UndefinedValue() {
  if (!undefined_) {
    undefined_ = Build(compiler, op::UNDEFINED, VectorTemp());
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(undefined_);
  }
  return undefined_->GetDst();
}

// Phis have to stay together at the head of their block, so what follows one of them goes behind
// them all.
void IRTranslator::PlaceBehind(SCInst* definition, SCInst* inst) {
  if (definition->IsPhi()) definition->block->InsertAfterPhis(inst);
  else definition->block->InsertAfter(definition, inst);
}

// A lane mask as a value that each lane has: all ones or 0. It is made once, behind the mask's definition.
SCOperand* IRTranslator::AsValue(SCOperand* mask) {
  SCOperand* known = maskValues_.Lookup(mask);
  if (known) return known;
  SCInst* definition = mask->def;
  // A mask that is the second destination, such as the carry of an addition, becomes 1 instead of
  // -1 and can be added as a number.
  const bool isCarry = definition->GetNumDsts() > 1 && definition->GetDst(1) == mask;
  SCInst* value = Build(compiler, op::V_CNDMASK_B32, VectorTemp(), 0, isCarry ? 1 : -1, mask);
  // Run gives origins only to what was appended to the current block, and this may go elsewhere.
  value->origin = definition->origin;
  PlaceBehind(definition, value);
  maskValues_.SetPair(mask, value->GetDst());
  return value->GetDst();
}

// Returns false and leaves the instruction untouched if the channel is no literal; SetPart then
// looks for a register.
bool IRTranslator::SetLiteral(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, const Definition& definition) {
  if (!definition.inst || !definition.inst->TestChannelBit(definition.channel)) return false;
  uint32_t value = definition.inst->GetLiteral(definition.channel).value;
  // A literal is the same for all lanes, so the outcome is known now. A literal 0 gives no lanes
  // for IrCndGEInt, as 0 < 0 fails, but all lanes for IrCndGTInt, as 0 < 1 holds.
  if (made->IsSrcLaneMask(k)) {  // how 0 compares with it, as in SetPart
    const uint32_t opcode = inst->opcode();
    made->SetSrcAllOnesOrZero(k, opcode == IrCndGEInt   ? int32_t(value) < 0
                                 : opcode == IrCndGTInt ? int32_t(value) < 1
                                                        : value != 0);
    return true;
  }
  // Signs are worked into the bits, the absolute value first, so that both together give -|x|:
  // 0xBF800000 becomes 0x3F800000 and then 0xBF800000 again. Instructions outside the vector ALU
  // get the plain literal here; SetSource has made a copy for them if there is a sign.
  const uint32_t modifiers = made->IsVectorAlu() && inst->opcode() != IrPhi ? inst->GetOperand(i)->flags : 0;
  const bool half = made->opcode != op::MERGE && made->GetSrcSizeLimit(k) == 2;
  const uint32_t sign = half ? 0x8000 : 0x80000000;
  if (modifiers & IRInstOperand::Absolute) value &= ~sign;
  if (modifiers & IRInstOperand::Negate) value ^= sign;
  if (half) made->SetSrcImm16(k, value);
  else made->SetSrcImm(k, value);
  return true;
}

namespace {

// Arithmetic on floats can read a value with another sign, and so can what only moves it.
bool TakesSigns(const SCInst* made) {
  return made->IsVectorAlu() &&
         (made->row().srcType == SCTypeFloat || made->opcode == op::V_MOV_B16 || made->opcode == op::V_MOV_B32 ||
          made->opcode == op::V_MOV_B64 || made->opcode == op::V_CNDMASK_B32);
}

}  // namespace

// Who can't read a value with another sign reads a copy that has it.
void IRTranslator::SetSource(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, uint32_t c) {
  // Phis go straight on although they may have flags, since neither SetPart nor SetLiteral applies
  // signs to them.
  if (TakesSigns(made) || inst->opcode() == IrPhi || !inst->GetOperand(i)->flags) return SetPart(made, k, inst, i, c);
  const bool half = made->opcode != op::MERGE && made->GetSrcSizeLimit(k) == 2;
  // The move takes signs, so SetPart puts them on it. It is appended to the current block at once;
  // the reader must therefore be placed after this call.
  SCInst* changed = Build(compiler, half ? op::V_MOV_B16 : op::V_MOV_B32, VectorTemp());
  SetPart(changed, 0, inst, i, c);
  made->SetSrc(k, Place(changed)->GetDst());
}

// Tries a literal first, then a lane mask, then bytes of a register. Signs are set only on vector
// ALU instructions; for others that may meet a sign, call SetSource.
void IRTranslator::SetPart(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, uint32_t c) {
  const Definition definition = FindDefinition(inst, i, c);
  if (SetLiteral(made, k, inst, i, definition)) return;
  SCSource value = ResultOf(definition);
  const bool isMask = value.opnd->kind == kind::MaskTemp;
  if (made->IsSrcLaneMask(k)) {
    // What chooses lanes is a compare's outcome, or a value that is compared with 0.
    const uint32_t opcode = inst->opcode();
    // A mask counts as -1 or 0. Both 0 > value and value != 0 give the mask back, so it is used
    // directly. 0 >= value holds for -1 and for 0, so IrCndGTInt needs the real compare.
    if (!isMask || opcode == IrCndGTInt) {
      if (isMask) value = {AsValue(value.opnd), 4, 0};
      const SCCondition condition =
          opcode == IrCndGEInt ? CondGreater : opcode == IrCndGTInt ? CondGreaterEqual : CondNotEqual;
      // The 0 is the first operand, so the conditions read from its side: for IrCndGEInt a value
      // of -3 chooses the lane, as 0 > -3, and 5 doesn't.
      value.opnd = Emit(op::V_CMP_I32, MaskTemp(), 0, Part(value), condition)->GetDst();
    }
    made->SetSrc(k, value.opnd);
    return;
  }
  if (isMask) value = {AsValue(value.opnd), 4, 0};
  const bool narrow = value.size < 4 && made->opcode != op::MERGE && !made->IsPhi() && made->IsVectorAlu();
  // Only vector ALU instructions read a part of a register by themselves. For others the bytes are
  // moved down and filled up with zeros: the upper half, subloc 2 and size 2, is extracted from
  // bit 16 with a width of 16.
  if (value.size < 4 && !narrow) {
    SCInst* whole = Build(compiler, op::V_BFE_U32, VectorTemp(), value.opnd, 8 * value.subloc, 8 * value.size);
    if (made->IsPhi()) PlaceBehind(value.opnd->def, whole); else Place(whole);   // phis get their sources last
    value = {whole->GetDst(), 4, 0};
  }
  // The last argument is 1 only for a part that is smaller than what the source can hold: 2 bytes
  // for a source of 4, but not for one of 2.
  made->SetSrcFull(k, value.opnd, value.subloc, value.size, narrow && value.size < made->GetSrcSizeLimit(k) ? 1 : 0);
  if (made->IsVectorAlu() && inst->opcode() != IrPhi) {
    const uint32_t modifiers = inst->GetOperand(i)->flags;
    if (modifiers & IRInstOperand::Negate) made->SetSrcNeg(k, true);
    if (modifiers & IRInstOperand::Absolute) made->SetSrcAbs(k, true);
  }
}

// Collects the channels in a MERGE that is placed only if it turns out to be needed. Copies and
// compares that its parts require are appended before it.
void IRTranslator::SetSources(SCInst* made, uint32_t k, const IRInst* inst, uint32_t i, uint32_t first,
                              uint32_t count) {
  if (count == 1) return SetSource(made, k, inst, i, first);
  SCInst* merge = Build(compiler, op::MERGE);
  // For a vector instruction that takes no signs, such as one on 64-bit integers, only the high
  // dword gets a copy with the sign. Outside the vector ALU each channel is a value of its own and
  // has its own sign.
  for (uint32_t n = 0; n < count; ++n) {
    // Arithmetic takes it as one value, whose sign lies in the last part.
    if (TakesSigns(made) || (made->IsVectorAlu() && n + 1 < count)) SetPart(merge, n, inst, i, first + n);
    else SetSource(merge, n, inst, i, first + n);
  }
  // What lies side by side already is read as it is.
  const SCSource start = merge->src(0);
  // Two channels at bytes 4 and 8 of the same load are in a row and are read as 8 bytes from byte
  // 4. Literals never count as a row.
  bool inRow = !start.opnd->IsImm(), scalar = true;
  for (uint32_t n = 0; n < count; ++n) {
    const SCSource& part = merge->src(n);
    inRow &= part.opnd == start.opnd && part.subloc == start.subloc + 4 * n;
    scalar &= part.opnd->IsScalarRegister();
  }
  if (inRow) {
    made->SetSrcFull(k, start.opnd, start.subloc, 4 * count);
  } else {
    // The destination comes last because its kind depends on the parts: it is scalar only if all
    // of them are.
    build::Add(merge, scalar ? ScalarTemp(count) : VectorTemp(count));
    made->SetSrc(k, Place(merge)->GetDst());
  }
  // The parts were set without signs in this case, so the sign is put once on the whole value.
  if (!TakesSigns(made)) return;
  const uint32_t modifiers = inst->GetOperand(i)->flags;
  if (modifiers & IRInstOperand::Negate) made->SetSrcNeg(k, true);
  if (modifiers & IRInstOperand::Absolute) made->SetSrcAbs(k, true);
}

// Call it after all other sources are set, since the state goes behind them. If no state is known,
// ResultOf gives the undefined vector register, which isn't a special kind, and nothing is added.
void IRTranslator::AddState(SCInst* made, const IRInst* inst, uint32_t i) {
  const SCSource state = ResultOf({inst->GetParm(i), 0});
  if (state.opnd->IsSpecialRegKind()) made->SetSrc(made->GetSrcCount(), state.opnd);
}

// Takes one lane's value for all, so it fits only where the lanes agree or where the first one may
// decide. Anything that isn't in a vector register is handed back as it is.
SCOperand* IRTranslator::Scalar(SCOperand* value) {
  return value->IsVectorRegister() ? Emit(op::V_READFIRSTLANE_B32, ScalarTemp(), value)->GetDst() : value;
}

// The move lets SetSource deal with literals, signs, lane masks and halves alike. Its result is a
// vector register, so a V_READFIRSTLANE_B32 always follows, even for a literal.
SCOperand* IRTranslator::ScalarSource(const IRInst* inst, uint32_t i, uint32_t c) {
  SCInst* copy = Build(compiler, op::V_MOV_B32, VectorTemp());
  SetSource(copy, 0, inst, i, c);
  return Scalar(Place(copy)->GetDst());
}

// A literal gives a null operand and the number; otherwise the number is 0 and the operand holds
// it at run time. A literal with a sign flag takes the second way, as GetMovedLiteral refuses it.
SCInterface::Choice IRTranslator::NumberIn(const IRInst* inst, uint32_t i) {
  uint32_t number;
  if (GetMovedLiteral(inst, i, &number)) return {nullptr, number};
  return {ScalarSource(inst, i, 0), 0};
}

}  // namespace sc
