// Sources. An instruction of the old IR reads registers, with a swizzle, a negation and an absolute value for all
// channels alike. Whatever else an IL source says is computed before, into a temporary:
//
//     r1.x1z0            T = r1; T.yw = (0, 1.0, 0, 0)            → T
//     r1_neg(x)          T = r1; T.x = -r1                        → T
//     cb0[r2.x + 3]      I = r2.x + 3; T = load buffer 0, I       → T
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

// A source that is being computed. Each step reads `now` and writes it again; the first one that writes takes a
// temporary for that.
struct SourceSteps {
  ExpansionInfo& info;
  IRSource now;
  VRegInfo* temp = nullptr;

  VRegInfo* Target() { return temp ? temp : temp = info.NewTemp(); }
  IRInst* Step(uint32_t opcode, uint32_t mask, std::initializer_list<IRSource> sources) {
    IRInst* made = info.BuildInst(opcode, Target(), mask, sources);
    info.QueuePreInst(made);
    return made;
  }
  void Done() { now = IRSource(temp); }
  void Apply(uint32_t opcode, std::initializer_list<IRSource> sources) { Step(opcode, kWriteAll, sources), Done(); }
  // A new temporary in any case: the old one is still read.
  void Renew() { temp = nullptr; }

  // What an operand says, in this order.
  void Select(const ILOperand& operand);
  void Compute(const ILOperand& operand);
  void Sign(const ILOperand& operand, Value kind, bool copiesWords);
};

// Channels that are constants, or come from others.
void SourceSteps::Select(const ILOperand& operand) {
  const bool noFourth = operand.type == reg::vThreadGrpId;      // its w is 0
  uint32_t constants = kWriteNone, swizzle = kIdentitySwizzle, values[4] = {};
  for (uint32_t c = 0; c < 4; ++c) {
    const uint32_t select = operand.select(c);
    if (select >= 4 || (noFourth && select == 3)) {
      constants = WithChannel(constants, c, 'w');
      values[c] = select == 5 ? 0x3F800000 : 0;
    } else {
      swizzle = WithChannel(swizzle, c, uint8_t(select));
    }
  }
  if (constants == kWriteNone) {
    now = now.Swizzled(swizzle);
  } else if (constants == kWriteAll && values[0] == values[1] && values[0] == values[2] && values[0] == values[3]) {
    Apply(IrMovFloat, {IRSource::FloatBits(values[0])});
  } else {
    Apply(IrMovFloat, {now.Swizzled(swizzle)});
    Step(IrMovFloat, constants, {IRSource::Literal(IRLiteral::Float, values[0], values[1], values[2], values[3])});
  }
}

void SourceSteps::Compute(const ILOperand& operand) {
  const bool bias = operand.modifiers & ILOperand::Bias, twice = operand.modifiers & ILOperand::TimesTwo;
  if (operand.modifiers & ILOperand::Invert) Apply(IrAddFloat, {-now, IRSource::Float(1)});
  if (bias && twice) Apply(IrMulAddFloat, {now, IRSource::Float(2), IRSource::Float(-1)});
  else if (bias) Apply(IrAddFloat, {now, IRSource::Float(-0.5f)});
  else if (twice) Apply(IrMulFloat, {now, IRSource::Float(2)});
  if (operand.modifiers & ILOperand::Sign) {
    Renew();
    Apply(IrCmpSelGT, {now, IRSource::Float(0), now, IRSource::Float(1)});
    Apply(IrCmpSelGE, {now, IRSource::Float(0), IRSource::Float(-1), now});
  }
  if (const uint32_t k = operand.divisor(); k && k < 4) {       // x … by y, z or w: those stay
    Renew();
    constexpr uint32_t kDivided[] = {0, kWriteX, kWriteXY, kWriteXYZ};
    Step(IrRecipIEEE, kWriteW, {now[k]});
    Step(IrMulFloat, kDivided[k], {now, IRSource(temp, kSwizzleW)});
    Step(IrMovFloat, MaskRemoveCommon(kWriteAll, kDivided[k]), {now});
    Done();
  }
}

// `copiesWords`: the instruction copies a double word by word. Only its upper one has a sign.
void SourceSteps::Sign(const ILOperand& operand, Value kind, bool copiesWords) {
  const bool isWide = kind == Value::Double || kind == Value::Long, isHalf = kind == Value::Half;
  uint32_t negates = operand.negates();
  if (negates && negates != ILOperand::NegateAll && isWide)
    negates = negates & 0x80 ? uint32_t(ILOperand::NegateAll) : 0;     // the sign stands in the upper half
  uint32_t negated = kWriteNone;
  for (uint32_t c = 0; c < 4; ++c)
    if (negates >> (4 * c + 3) & 1) negated = WithChannel(negated, c, 'w');
  const bool mixed = negated != kWriteNone && negated != kWriteAll;
  const bool absolute = operand.modifiers & ILOperand::Abs;

  if (kind == Value::Int || kind == Value::Short || kind == Value::Long) {
    const uint32_t subtract = kind == Value::Int ? IrSubInt : kind == Value::Short ? IrSubInt16 : IrI64SubInt;
    if (absolute) {
      const IRSource value = now;
      Renew();
      Step(subtract, kWriteAll, {IRSource::Int(0), value});
      const IRSource negative = IRSource(temp);
      if (kind == Value::Long) {
        Renew();
        Step(IrI64GeInt, kWriteAll, {value, IRSource::Int(0)});
        Apply(IrCndEInt, {IRSource(temp).Swizzled(kSwizzleX), negative, value});
      } else {
        Apply(kind == Value::Int ? IrMaxInt : IrMaxInt16, {negative, value});
      }
    }
    if (negated != kWriteNone) {
      const IRSource value = now;
      Renew();
      if (mixed) Step(IrMovFloat, kWriteAll, {value});
      Step(subtract, negated, {IRSource::Int(0), value});
      Done();
    }
  } else if (mixed) {
    const IRSource value = absolute ? now.Abs() : now;
    const uint32_t move = isHalf ? IrMov16 : IrMovFloat;
    Renew();
    Step(absolute ? move : uint32_t(IrMovFloat), kWriteAll, {value});
    Step(move, negated, {-value});
    Done();
  } else {
    if (absolute) now = now.Abs();
    if (negated != kWriteNone) now = -now;
    if (copiesWords && (now.negate || now.absolute)) {
      const IRSource value = now;
      Renew();
      Apply(IrMov64, {value});
    }
  }
}

IRSource ExpansionInfo::ExpandSourceOperand(uint32_t i) {
  return ExpandSourceOperand(i, SourceOf(inst.opcode, i));
}

IRSource ExpansionInfo::ExpandSourceOperand(uint32_t i, Value kind) {
  const ILOperand& operand = inst.src[i];
  const bool copiesWords =
      HasProperty(inst.opcode, WRITES) || (i == 0 && (inst.opcode == IL_dabs || inst.opcode == IL_dclass));
  SourceSteps s = {*this, ExpandRegister(operand)};
  s.Select(operand);
  s.Compute(operand);
  s.Sign(operand, kind, kind == Value::Double && copiesWords);
  if (operand.modifiers & ILOperand::Clamp) {
    const IRSource value = s.now;
    s.Renew();
    s.Step(IrMovFloat, kWriteAll, {value})->resultFlags |= IrResultClamp;
    s.Done();
  }
  return s.now;
}

// ---- Registers, and what lies in memory

// The operand without its modifiers.
IRSource ExpansionInfo::ExpandRegister(const ILOperand& operand) {
  switch (operand.type) {
    case reg::l: {
      IRSource literal;
      literal.reg = cfg->GetDeclaredLiteral(operand.number, &literal.swizzle);
      return literal;
    }
    case reg::c:
    case reg::cb:
    case reg::self:
    case reg::cbr: return LoadConstBuffer(operand);
    case reg::i:
    case reg::b: return ClientConstant(operand);
    case reg::x:
    case reg::g:
    case reg::icb: return LoadArrayElement(operand);
    case reg::timer: return ReadTimer(operand.number);
    case reg::vFace: case reg::vWinCoord: case reg::vCoverageMask: case reg::vLineStipple:
      if (compiler->stage() != SCStagePS) compiler->FatalError(SCFatalProgram);
      return FixedInput(operand.type == reg::vFace           ? SlotFrontFace
                        : operand.type == reg::vWinCoord     ? SlotPosition
                        : operand.type == reg::vCoverageMask ? SlotCoverage
                                                             : SlotLineStipple);
  }
  if (compiler->stage() == SCStagePS && (operand.type == reg::vObjIndex || operand.type == reg::vPrimIndex ||
                                         operand.type == reg::vPrimCoord || operand.type == reg::vPrimType))
    return OfPrimitive(operand.type);
  if (operand.relative == Relative::Address && !operand.byLoop()) compiler->FatalError(SCFatalAddressing);
  if (IsStageInput(operand)) return ReadInput(operand);
  if (operand.relative != Relative::None || operand.second) compiler->FatalError(SCFatalProgram);
  if (IsStageOutput(operand)) return IRSource(OutputOf(operand.type, operand.number).value);
  const uint32_t type = CheckRegisterType(operand.type);
  cfg->hasWaveRegisters |= type == regtype::ENTITY_ID;
  return IRSource(GetILRegister(type, operand.number));
}

// Integer and boolean constants that the program doesn't define itself come in tables beside it, or from memory.
IRSource ExpansionInfo::ClientConstant(const ILOperand& operand) {
  if (operand.relative != Relative::None || operand.second) compiler->FatalError(SCFatalProgram);
  const uint32_t type = CheckRegisterType(operand.type), number = operand.number;
  if (VRegInfo* defined = cfg->vregs->Find(type, number)) return IRSource(defined);
  const uint32_t tables = compiler->stage() == SCStagePS || compiler->stage() == SCStageCS;
  const SC_SRCSHADER* program = compiler->GetStageInput();
  if (operand.type == reg::b) {
    if (number >= HwLimits::boolConstLimit) compiler->FatalError(SCFatalBoolConstant);
    if (number < program->u32NumBoolConst[tables])
      return IRSource::Int(program->boolConsts[tables][number] != 0);
    return IRSource(UserData(IRCFG::kBoolConstants + number, kWriteX), kSwizzleX);
  }
  if (number >= HwLimits::intConstLimit) compiler->FatalError(SCFatalIntConstant);
  if (number < program->u32NumIntConst[tables]) {
    const SCIntConst& known = program->intConsts[tables][number];
    return IRSource::Literal(IRLiteral::Integer, known.count, known.loopStart, known.loopStep, known.spare);
  }
  VRegInfo* value = NewTemp();
  const IRSource buffer(GetILRegister(regtype::cb, compiler->limits->GetIntConstBufferId()));
  QueuePreInst(BuildInst(IrCbLoad, value, kWriteAll, {buffer, IRSource::Int(number)}));
  return IRSource(value);
}

// A constant register that the client leaves free. Its record tells what to put there before a launch: a value a
// channel, all about the resource of this number. The last one also stands in the channels behind it.
IRSource ExpansionInfo::DriverValues(std::initializer_list<DriverValue> values, uint32_t number) {
  constexpr uint32_t kFloat = 0;
  SCShaderOutput* output = compiler->GetStageOutputRecord();
  uint32_t& count = output->internalConstCount[kFloat];
  SCInternalConst* const entries = output->internalConsts[kFloat].ptr;
  const IRSource buffer(GetILRegister(regtype::cb, compiler->limits->GetConstantsBufferId()));
  uint32_t row = 256, swizzle = kIdentitySwizzle;
  for (uint32_t i = 0; i < count && row == 256; ++i)
    if (entries[i].sourceKind == uint32_t(*values.begin()) && entries[i].sourceNumber == number) row = entries[i].index;
  if (row == 256) {
    HwLimits::FreeIndexMap& unused = compiler->limits->freeConstants;
    for (row = unused.cursor; row < 256 && !(unused.bits[row / 32] >> row % 32 & 1);) ++row;
    if (row >= 256 || count + values.size() > output->internalConstCapacity[kFloat]) compiler->FatalError(SCFatalConstants);
    unused.cursor = row + 1;
    uint32_t c = 0;
    for (DriverValue value : values) entries[count++] = {row, c++, uint32_t(value), 0, number, 0, {}};
    compiler->MarkOutputUsageA(row);
  }
  for (uint32_t c = values.size(); c < 4; ++c) swizzle = WithChannel(swizzle, c, uint8_t(values.size() - 1));
  VRegInfo* loaded = NewTemp();
  EmitAtEntry(BuildInst(IrCbLoad, loaded, kWriteAll, {buffer, IRSource::Int(row)}));
  return IRSource(loaded, swizzle);
}

// Registers that the client fills before the program starts.
VRegInfo* ExpansionInfo::UserData(uint32_t slot, uint32_t mask) {
  VRegInfo* data = cfg->vregs->FindOrCreate(regtype::UD, slot, mask);
  if (!data->defs.empty()) return data;
  IRInst* load = BuildInst(IrLoadTemp, data, mask, {});
  load->resultFlags |= IrResultUserData;
  load->input() = slot;
  EmitAtEntry(load);
  return data;
}

IRSource ExpansionInfo::ReadTimer(int32_t number) {
  VRegInfo* time = NewTemp();
  const IRSource source(GetILRegister(CheckRegisterType(reg::timer), number));
  EmitAlone(BuildInst(number ? IrRealTimer : IrTimer, time, kWriteXY, {source}));
  return IRSource(time);
}

// The channel x of the result is the element that `index` names, times `scale`.
IRSource ExpansionInfo::ElementIndex(const ILOperand& index, uint32_t scale, bool post) {
  const int32_t offset = index.offset();
  if (index.relative == Relative::None) return IRSource::Int(offset * scale);
  if (index.relative == Relative::Address && !index.byLoop()) compiler->FatalError(SCFatalAddressing);
  auto queue = [&](IRInst* made) {
    if (post) QueuePostInst(made);
    else QueuePreInst(made);
    return IRSource(made->dst().reg(), kSwizzleX);
  };
  IRSource element = index.byLoop() ? IRSource(GetILRegister(regtype::R, kLoopIndexRegister), kSwizzleX)
                                    : ExpandRegister(*index.index)[index.index->select(0) & 3];
  if (scale != 1) {
    assert(scale == 4);
    element = queue(BuildInst(IrLshlInt, NewTemp(), kWriteX, {element, IRSource::Int(2)}));
  }
  if (offset) element = queue(BuildInst(IrAddInt, NewTemp(), kWriteX, {element, IRSource::Int(offset * scale)}));
  // A memory instruction reads its index from x.
  if (element.swizzle != kSwizzleX) element = queue(BuildInst(IrMovFloat, NewTemp(), kWriteX, {element}));
  return element;
}

// cb0[…], and float constants, which lie in a buffer unless the program defines them.
IRSource ExpansionInfo::LoadConstBuffer(const ILOperand& operand) {
  VRegInfo* value = NewTemp();
  uint32_t buffer = operand.number;
  IRSource element, chosen;
  bool isOfRange = false;
  if (operand.type == reg::c) {
    VRegInfo* defined = cfg->vregs->Find(regtype::C, operand.number);
    if (operand.relative == Relative::None && defined) return IRSource(defined);
    buffer = compiler->limits->GetConstantsBufferId();
    if (buffer >= HwLimits::FirstInternalBufferId || operand.number >= int32_t(HwLimits::FirstInternalBufferId))
      compiler->FatalError(SCFatalInternal);
    element = IRSource::Int(operand.number);
    if (operand.relative == Relative::Register || operand.second) compiler->FatalError(SCFatalProgram);
    if (operand.relative == Relative::Address) {
      choosesConstants_ = true;
      VRegInfo* index = NewTemp();
      if (operand.byLoop()) {
        QueuePreInst(BuildInst(IrMovFloat, index, kWriteX, {IRSource(GetILRegister(regtype::R, kLoopIndexRegister))}));
      } else {
        const IRSource address(GetILRegister(regtype::SA, operand.address & 0xFFFF));
        QueuePreInst(BuildInst(IrF2IntFloor, index, kWriteX, {address[operand.address >> 17 & 3]}));
      }
      if (operand.number)
        QueuePreInst(BuildInst(IrAddInt, index, kWriteX, {IRSource(index, kSwizzleX), IRSource::Int(operand.number)}));
      element = IRSource(index, kSwizzleX);
    }
  } else {
    // From some number on, buffers are the compiler's own. Programs that call by tables read one of them.
    if (operand.type == reg::cb && buffer >= HwLimits::FirstInternalBufferId &&
        buffer != HwLimits::GetInterfaceConstBufferId)
      compiler->FatalError(SCFatalProgram);
    if (operand.type == reg::self) buffer = HwLimits::GetThisConstBufferId;
    if (operand.type == reg::cbr) {  // the first index is a buffer's number, in a range that the client may lay out
      if (!operand.second) compiler->FatalError(SCFatalProgram);
      buffer = operand.offset();
      isOfRange = compiler->limits->UsesFixedInternalBuffers();
      if (buffer >= HwLimits::FirstInternalBufferId && !isOfRange) compiler->FatalError(SCFatalProgram);
    }
    if (operand.second && (isOfRange || operand.relative != Relative::None)) chosen = ElementIndex(operand, 1);
    element = ElementIndex(operand.second ? *operand.second : operand, 1);
  }
  const bool isNamed = !chosen.reg && !chosen.literal;
  if (isNamed) chosen = IRSource(GetILRegister(regtype::cb, buffer));
  IRInst* load = BuildInst(IrCbLoad, value, kWriteAll, {chosen, element});
  if (isOfRange) load->rangePlusOne() = operand.number + 1;
  QueuePreInst(load);
  if (!isNamed || !element.literal) return IRSource(value);
  const SC_SRCSHADER* program = compiler->GetStageInput();
  for (uint32_t i = 0; i < program->knownConstCount; ++i) {
    const SCKnownConst& known = program->knownConsts[i];
    if ((known.place & 0xFF) == buffer && (known.place >> 8 & 0x3FFF) == element.values[0])
      QueuePreInst(BuildInst(IrMovFloat, value, SingleChannelMask(known.place >> 22 & 3), {IRSource::Int(known.value)}));
  }
  return IRSource(value);
}

// x0[…] and g[…] are memory of their own; the elements of icb stand in the program.
IRSource ExpansionInfo::LoadArrayElement(const ILOperand& operand) {
  const ILOperand& last = operand.second ? *operand.second : operand;
  if (operand.second && operand.relative != Relative::None) compiler->FatalError(SCFatalProgram);
  if (operand.type == reg::icb) {
    if (last.relative == Relative::None) return Immediate(last.offset());
    VRegInfo *value = NewTemp(), *place = NewTemp();
    const IRSource array(ImmediateArray()), element = ElementIndex(last, 1);
    QueuePreInst(BuildInst(IrMinUInt, place, kWriteX, {element, IRSource::Int((immediateCount + 3) / 4)}));
    QueuePreInst(BuildInst(IrScratchLoad, value, kWriteAll, {array, IRSource(place, kSwizzleX)}));
    return IRSource(value);
  }
  VRegInfo* value = NewTemp();
  const IRSource element = ElementIndex(last, operand.type == reg::g ? 4 : 1);
  QueuePreInst(BuildInst(IrScratchLoad, value, kWriteAll, {IRSource(ArrayRegister(operand)), element}));
  return IRSource(value);
}

// A row of the program's own constants. Behind the last one are zeros.
IRSource ExpansionInfo::Immediate(uint32_t row) const {
  uint32_t value[4] = {};
  for (uint32_t c = 0; c < 4; ++c)
    if (const uint64_t at = uint64_t(row) * 4 + c; at < immediateCount) value[c] = immediates[at];
  return IRSource::Literal(IRLiteral::Integer, value[0], value[1], value[2], value[3]);
}

// A private array beside the program's: also beside those that functions declare later.
VRegInfo* ExpansionInfo::OwnArray(uint32_t rows) {
  int32_t number = cfg->tempIndexUsed.size();
  ILInstruction other;
  for (const uint32_t *at = decoder->begin(), *end = decoder->end(); at && at < end; at = SkipInstruction(at, end)) {
    if (OpcodeOf(*at) != IL_dcl_indexed_temp_array) continue;
    ReadInstruction(compiler, at, end, other);
    if (uint32_t(other.src[0].number) < kMostArrays) number = std::max(number, other.src[0].number + 1);
  }
  cfg->MarkTempIndex(number);
  cfg->tempIndexSizes[number] = rows;
  cfg->tempIndexChannels[number] = 15;
  VRegInfo* array = GetILRegister(regtype::SMB, number);
  EmitAtEntry(BuildInst(IrMemInit, array, kWriteAll, {}));
  return array;
}

// All of them as a private array, for indices that only a run knows. Optimisation reads it from behind the code.
VRegInfo* ExpansionInfo::ImmediateArray() {
  if (immediateArray_) return immediateArray_;
  const uint32_t rows = (immediateCount + 3) / 4 + 1;
  if (rows > kMostArrays + 1) compiler->FatalError(SCFatalProgram);
  immediateArray_ = OwnArray(rows);
  for (uint32_t row = 0; row < rows; ++row)
    EmitAtEntry(BuildInst(IrScratchStore, immediateArray_, kWriteAll, {Immediate(row), IRSource::Int(row)}));
  return immediateArray_;
}

VRegInfo* ExpansionInfo::ArrayRegister(const ILOperand& operand) {
  if (uint32_t(operand.number) >= kMostArrays) compiler->FatalError(SCFatalProgram);
  return GetILRegister(CheckRegisterType(operand.type), operand.type == reg::g ? 0 : operand.number);
}

}  // namespace sc
