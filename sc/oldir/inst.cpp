/*
 * Creates, copies, edits and questions single instructions of the old IR. Operand 0 is the
 * destination and sources count from 1 to srcCount; a previous value, marked by IrFlagPrevValue,
 * is the last source, and the editing methods keep it there. A source names a register or, in
 * value form, the instruction that defines it. Create, Clone and ChangeOpcode all end in
 * NoteAccess, which collects the instructions that aren't plain arithmetic. GetSrcChannelUsage
 * tells which channels of a source matter for the wanted channels of the result.
 */
#include "sc/oldir/inst.h"

#include <algorithm>

#include "sc/oldir/ircfg.h"

namespace sc {

Arena* IRInst::arena() const { return OldIrArena(compiler()); }

IRInst* IRInst::Create(Compiler* compiler, uint32_t opcode) {
  IRInst* inst = new (OldIrArena(compiler)) IRInst(compiler->nextInstId++, GetOpcodeInfo(compiler, opcode));
  inst->operand(0).swizzle = kWriteAll;
  inst->opInfo->InitInst(inst);
  inst->NoteAccess();
  return inst;
}

// The copy gets its own id and, where there is a debug map, its own entries there. The block isn't
// copied: placing the copy is the caller's part.
IRInst* IRInst::Clone() const {
  IRInst* copy = new (arena()) IRInst(compiler()->nextInstId++, opInfo);
  copy->flags = flags;
  copy->resultFlags = resultFlags;
  std::copy(opData, opData + 11, copy->opData);
  copy->sampler = sampler;
  copy->srcCount = srcCount;
  copy->outputShift = outputShift;
  std::copy(resultModifiers, resultModifiers + 3, copy->resultModifiers);
  copy->dstIndexBase = dstIndexBase;
  copy->line = line;
  copy->column = column;
  copy->operands_.Resize(operands_.size(), arena());
  std::copy(operands_.begin(), operands_.end(), copy->operands_.begin());
  if (DbgMap* map = compiler()->oldIr->dbgMap) map->CopyEntries(id, copy->id, false);
  copy->NoteAccess();
  return copy;
}

// An instruction can come into the list twice, as ChangeOpcode notes it again, and Remove doesn't
// take it out. Who walks the list must expect both.
void IRInst::NoteAccess() {
  if (!opInfo->isAlu() || opInfo->isGds()) compiler()->oldIr->accesses.PushBack(this);
}

void IRInst::Remove() {
  // IrFlagGrouped ties an instruction to the next one. If the last of a group goes, its
  // predecessor becomes the last and loses the flag; if a middle one goes, the tie passes on to
  // its successor.
  if (IRInst* previous = PrevInList(this); previous && !(flags & IrFlagGrouped)) previous->flags &= ~IrFlagGrouped;
  // This has to happen before Unlink, while the predecessor can still be found.
  if (EntryBlock* entry = block->As<EntryBlock>(); entry && entry->lastDeclaration == this)
    entry->lastDeclaration = PrevInList(this);
  // Pointers to the instruction may remain elsewhere, as in accesses; the cleared flag marks it as
  // gone. Its register still counts it as a definition unless the caller has used RemoveDef, as
  // RemoveUnreachableBlocks does.
  flags &= ~IrFlagValid;
  Unlink();
}

// ---- Operands

IRInstOperand& IRInst::AddOperands(uint32_t last) {
  while (operands_.size() <= last) operands_.Resize(operands_.size() + 1, arena());
  return operands_[last];
}

uint32_t IRInst::SrcType(uint32_t i) const {
  const IRInstOperand* source = GetOperand(i);
  if (!source) return kUnsetRegType;
  return source->parm() ? source->parm()->DstType() : source->regType();
}

void IRInst::SetOperandReg(uint32_t i, VRegInfo* reg) {
  operand(i).SetReg(reg);
  if (i == 0 && reg->IsIndexedSet()) dstIndexBase = reg->indexBase;
}

uint32_t IRInst::AppendSrcOperand(VRegInfo* reg) {
  // Once the opcode has all its sources, a further one that is the destination's own register is
  // taken as the previous value, for channels that aren't written.
  const bool isPrevious = WritesDst() && reg == dst().reg() && srcCount >= int32_t(opInfo->NumSrcOperands(this)) &&
                          !HasPrevValueOperand() && opcode() != IrPhi;
  uint32_t i = ++srcCount;
  // The previous value moves up to stay last. With it at 2, the new source takes 2, the previous
  // value 3, and 2 is returned; so callers must use the returned index.
  if (HasPrevValueOperand()) {
    operand(i) = operands_[i - 1];
    operands_[--i] = IRInstOperand();
  }
  SetOperandReg(i, reg);
  operands_[i].swizzle = kIdentitySwizzle;
  if (isPrevious) flags |= IrFlagPrevValue;
  return i;
}

void IRInst::SetPrevValueReg(IRInst* definition) {
  if (!HasPrevValueOperand()) {
    flags |= IrFlagPrevValue;
    operand(++srcCount) = IRInstOperand();
    // A new previous value reads no channel until the caller sets its swizzle; a later call
    // replaces only the definition.
    operands_[srcCount].swizzle = kUnusedSwizzle;
  }
  operands_[srcCount].SetParm(definition);
}

void IRInst::RemoveSrcOperand(uint32_t i) {
  // This compares with srcCount before it shrinks. If another source goes, the previous value
  // moves down with the rest and is still last.
  if (HasPrevValueOperand() && int32_t(i) == srcCount) flags &= ~IrFlagPrevValue;
  operands_.RemoveAt(i);
  --srcCount;
}

void IRInst::SwapOperands(uint32_t i, uint32_t j) { std::swap(operand(i), operand(j)); }

void IRInst::ChangeOpcode(uint32_t opcode) {
  // The count must be taken before opInfo changes. InitInst isn't run again, so other fields keep
  // what they had under the old opcode.
  const int32_t old = opInfo->NumSrcOperands(this);
  opInfo = GetOpcodeInfo(compiler(), opcode);
  const int32_t now = opInfo->row && opInfo->base() == IrBase::Own && opcode != IrProjection
                          ? old
                          : int32_t(opInfo->NumSrcOperands(this));
  // Surplus sources go from the top down, and a previous value behind them closes the gap.
  for (int32_t i = old; i > now; --i) {
    operands_.RemoveAt(i);
    --srcCount;
  }
  // Empty sources are put in before a previous value. From 2 to 3 sources with it at 3, it is
  // copied to 4 and 3 is blanked.
  for (int32_t i = old; i < now; ++i) {
    ++srcCount;
    operand(srcCount);
    for (int32_t j = srcCount; j > i + 1; --j) operands_[j] = operands_[j - 1];
    operands_[i + 1] = IRInstOperand();
  }
  NoteAccess();
}

// ---- Literals

void IRInst::SetSrcConstant(uint32_t i, const IRLiteral (&channels)[4]) {
  IRInstOperand& source = operand(i);
  // Channels that aren't read must not ask for a place.
  IRLiteral wanted[4];
  // Equal channels share a place, and 4 means unread. Values 5, 7, 5, 5, all read, give wanted 5,
  // 7 and places 0, 1, 0, 0. The source's swizzle must be set before the call, as it tells which
  // channels are read.
  uint32_t count = 0, place[4] = {4, 4, 4, 4};
  for (uint32_t c = 0; c < 4; ++c) {
    if (ChannelOf(source.swizzle, c) == 4) continue;
    uint32_t k = 0;
    while (k < count && !(wanted[k] == channels[c])) ++k;
    if (k == count) wanted[count++] = channels[c];
    place[c] = k;
  }
  if (!count) wanted[count++] = {IRLiteral::Integer, 0};
  IRCFG* cfg = compiler()->oldIr;
  uint32_t swizzle = kUnusedSwizzle;
  IRInst* literal = cfg->FindOrCreateLiteral(wanted, count, &swizzle);
  if (cfg->IsValueForm()) source.SetParm(literal);
  else SetOperandReg(i, literal->dst().reg());
  for (uint32_t c = 0; c < 4; ++c)
    source.swizzle = WithChannel(source.swizzle, c, place[c] == 4 ? 4 : ChannelOf(swizzle, place[c]));
}

void IRInst::SetSrcIntConst(uint32_t i, uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  SetSrcConstant(i,
                 {{IRLiteral::Integer, x}, {IRLiteral::Integer, y}, {IRLiteral::Integer, z}, {IRLiteral::Integer, w}});
}

// The arguments are the bits of floats, so 1.0 is passed as 0x3F800000.
void IRInst::SetSrcFloatConst(uint32_t i, uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  SetSrcConstant(i, {{IRLiteral::Float, x}, {IRLiteral::Float, y}, {IRLiteral::Float, z}, {IRLiteral::Float, w}});
}

bool IRInst::IsLiteralDefinition() const { return opcode() == IrLoadConst && DstType() != regtype::SMI; }

void IRInst::SetLiteral(uint32_t c, IRLiteral literal) {
  // A symbolic literal sets no bit here, though its kind and value are stored. Channel 3 ends at
  // opData[9].
  if (literal.kind != IRLiteral::Symbolic) opData[0] |= 1 << c;
  opData[2 + 2 * c] = literal.kind;
  opData[3 + 2 * c] = literal.value;
}

bool IRInst::GetSrcLiteral(uint32_t i, uint32_t c, uint32_t* value) const {
  const IRInst* definition = GetParm(i);
  const uint32_t selected = ChannelOf(GetOperand(i)->swizzle, c);
  // Fails for a source without a known definition, an unused channel or one whose literal isn't
  // known; value is then left untouched.
  if (!definition || selected > 3 || !definition->TestChannelBit(selected)) return false;
  *value = ApplySrcModifiers(i, definition->GetLiteral(selected).value);
  return true;
}

// ---- Modifiers

uint32_t IRInst::ApplySrcModifiers(uint32_t i, uint32_t value) const {
  const uint32_t modifiers = GetOperand(i)->flags;
  if (opcode() == IrPhi) return value;
  // Absolute first, then Negate: with both, 0x3F800000 becomes 0xBF800000.
  if (modifiers & IRInstOperand::Absolute) value &= 0x7FFFFFFF;
  if (modifiers & IRInstOperand::Negate) value ^= 0x80000000;
  return value;
}

bool IRInst::HasResultModifier() const {
  return resultFlags & IrResultClamp || outputShift || resultModifiers[0] || resultModifiers[1] || resultModifiers[2];
}

int32_t FloatToScaleShift(uint32_t bits) {
  // The sign bit stays in the shifted value, so negative numbers land above 3 and are refused. 4.0
  // is 0x40800000: 129 - 127 = 2. 0 comes back for 1.0 as well as for numbers that don't fit.
  const int32_t exponent = int32_t(bits >> 23) - 127;
  return !(bits << 9) && exponent >= -3 && exponent <= 3 ? exponent : 0;
}

// ---- What it reads and writes

bool IRInst::WritesPartially() const {
  for (uint32_t c = 0; c < 4; ++c)
    if (!WritesChannel(c)) return true;
  return false;
}

uint32_t IRInst::CountDstChannels() const {
  uint32_t count = 0;
  for (uint32_t c = 0; c < 4; ++c) count += WritesChannel(c);
  return count;
}

namespace {

constexpr uint32_t X = 0x00000001, Y = 0x00000100, Z = 0x00010000, W = 0x01000000;

}  // namespace

uint32_t IRInst::GetSrcChannelUsage(uint32_t i, uint32_t mask) const {
  const uint32_t written = FlagsFromMask(mask);
  const uint32_t type = SrcType(i);
  // This comes first because the previous value's index varies, and the cases below would take it
  // for an ordinary source.
  if (HasPrevValueOperand() && int32_t(i) == srcCount)
    return opInfo->isAlu() || IsValueInst() ? SelectorFlags(GetOperand(i)->swizzle) : kAllChannels;
  if (type == regtype::SMB || type == regtype::TPL) return X;
  auto isResource = [this, i] {
    return int32_t(i) == opInfo->ResourceOperandIndex(this) || int32_t(i) == opInfo->SamplerOperandIndex(this);
  };
  if (resultFlags & (IrResultDescriptor | IrResultSamplerDescriptor)) return kAllChannels;
  const uint32_t resourceChannels = resultFlags & IrResultRegResource ? X | Y : X;
  uint32_t category = opInfo->GetCategory();
  if (category == 24) category = i == 1 ? 22 : 0;
  switch (category) {
    case 0:
    case 1:                                          // one value for all channels: its sources read the same in each
    case 8:
    case 17:
    case 30: return written;
    case 2: return X | Y | W;
    case 3: return i == 3 ? Z : X | Y;
    case 4:
    case 32: return X | Y;
    case 5: return X | Y | Z;
    case 7: return i == 1 ? WrittenFlags(GetDstMask()) : kAllChannels;
    case 9:
      if (opInfo->isDerivative()) return written;
      if (isResource()) return resourceChannels;
      return kAllChannels;                           // coordinates: as many as the image has, at most these
    case 11:
      if (isResource()) return resourceChannels;
      return opcode() == IrLdSrvStructBufferEK || opcode() == IrLdSrvStructBufferEKExt ? X | Y : X;
    case 13: return i == 2 ? X : kAllChannels;
    case 14: return i == 1 ? written : i == 2 ? X : kAllChannels;
    case 15:
      if (opcode() == IrLDEXP64 || opcode() == IrClass64) return i == 1 ? X | Y : X;
      return opcode() == IrFlt32To64 || opcode() == IrIntToFlt64 || opcode() == IrUIntToFlt64 ? X : X | Y;
    case 16: return i == 2 ? X | Y : kAllChannels;
    case 18: return opcode() == IrFence && waits() ? (i == 1 ? X | Y | Z : X) : kAllChannels;
    case 19:
    case 20:
      if (isResource()) return resourceChannels;
      if (i == 2 && memKind() == ILResource::Structured) return X | Y;
      if (i == 2 && memKind() == ILResource::Raw) return memFlags() & (IrUavStructured | IrUavWideAddress) ? X | Y : X;
      return kAllChannels;
    // A 64-bit value takes two channels, so wanting y alone still needs both x and y.
    case 22: return (written & (X | Y) ? X | Y : 0) | (written & (Z | W) ? Z | W : 0);
    case 25:
      if (i == 2) return written ? X : 0;
      return written ? X | Y : 0;
    case 23:
      if (!written) return 0;
      if ((opcode() == IrQsad || opcode() == IrMqsad || opcode() == IrMQsadU32U8) && i == 2) return X;
      if (opcode() == IrMQsadU32U8 && i == 3) return kAllChannels;     // four sums
      return (opcode() == IrMadU64U32 || opcode() == IrMadI64I32) && i != 3 ? X : X | Y;
    case 26:
      switch (opcode()) {
        case IrTfWrite: return X | Y | (factorWords() >> 8 & 0xFF ? W : 0);
        case IrGDSMskor:
        case IrGDSReadMskor:
        case IrGDSReadXchg:
        // A single source holds all the parts in x, y and z; otherwise each source brings one in
        // x.
        case IrGDSCmpXchg: return srcCount == 1 ? X | Y | Z : X;
        case IrGDSCondXchg32B64: return i == 1 ? X : X | Y;
        default: return srcCount == 1 && opcode() != IrGdsAlloc && opcode() != IrGdsConsume ? X | Y : X;
      }
    case 27: return opcode() == IrLDSCondXchg32B64 && i == 2 ? X | Y : X;
    case 28: return srcCount == 1 ? kAllChannels : X | Y;
    case 29: return i == 1 ? X : X | Y;
    case 33:
      switch (opcode()) {
        case IrScatter: return i == 1 ? X | Y : i == 2 ? Z : i == 3 ? W : i == 4 ? kAllChannels : 0;
        case IrBallot: return X;
        case IrLoadDwordAtAddr: return X | Y;
        default: return kAllChannels;
      }
    // Unknown categories count as reading everything: too many channels only keep work alive, too
    // few would lose a value that is needed.
    default: return kAllChannels;
  }
}

}  // namespace sc
