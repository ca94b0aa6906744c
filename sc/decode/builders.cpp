#include "sc/decode/expansion.h"

namespace sc {

IRSource IRSource::Float(float value) {
  uint32_t bits;
  memcpy(&bits, &value, 4);
  return FloatBits(bits);
}

uint32_t ExpansionInfo::CheckRegisterType(uint32_t ilType) {
  const int32_t type = ILRegTypeTable::FromILType(ilType, compiler->stage());
  if (type < 0) compiler->FatalError(SCFatalProgram);
  return type;
}

void ExpansionInfo::SetSource(IRInst* made, uint32_t i, const IRSource& source) {
  if (source.literal) {
    IRLiteral channels[4];
    for (uint32_t c = 0; c < 4; ++c) channels[c] = {source.literal, source.values[c]};
    made->SetSrcConstant(i, channels);
  } else if (source.reg) {
    made->SetSrc(i, source.reg, source.swizzle);
  }
  made->operand(i).SetFlags(IRInstOperand::Negate, source.negate);
  made->operand(i).SetFlags(IRInstOperand::Absolute, source.absolute);
}

IRInst* ExpansionInfo::BuildInst(uint32_t opcode, VRegInfo* dst, uint32_t mask,
                                 std::initializer_list<IRSource> sources) {
  IRInst* made = cfg->NewInst(opcode);
  if (dst) made->SetDst(dst, mask);
  uint32_t i = 0;
  for (const IRSource& source : sources) SetSource(made, ++i, source);
  return made;
}

void ExpansionInfo::FlushQueuedInsts(bool post) {
  Vector<IRInst*>& queue = post ? postInsts : preInsts;
  for (IRInst* made : queue) {
    if (preciseMask) made->resultFlags |= IrResultPrecise;
    EmitInst(made);
  }
  queue.Clear();
}

// Only whole instructions can be marked. Where some channels of one must be exact and others needn't, it becomes two,
// unless its channels belong together, as those of a double do.
void ExpansionInfo::EmitPrecise(IRInst* made) {
  const OpcodeInfo* info = made->opInfo;
  const bool readsFirst = made->opcode() == IrReadFirstLane && cfg->killsPixels;
  if (cfg->liveLanes && (info->isWaveReduce() || info->isWaveScan() || made->opcode() == IrBallot || readsFirst))
    made->SetSrcSwizzle(made->AppendSrcOperand(cfg->liveLanes), kSwizzleX);        // others don't count
  const uint32_t mask = made->GetDstMask();
  if (!preciseMask || !made->CountDstChannels() || info->HasHw(IrHwInteger)) return EmitInst(made);

  const bool isStep = made->dst().reg()->regNum < 0;   // to a result, whose channels may read any of this one's
  uint32_t wanted = kWriteNone;
  for (uint32_t c = 0; c < 4; ++c)
    if (isStep || preciseMask >> c & 1) wanted = WithChannel(wanted, c, 'w');
  const uint32_t precise = MaskOffUnwritten(mask, wanted);
  const bool isPart = !info->HasHw(IrHwScalar | IrHwReduces) && precise != kWriteNone;
  if (info->HasHw(IrHwDataShare) || precise == mask || (isPart && info->work() != IrWork::Each)) {
    made->resultFlags |= IrResultPrecise;
  } else if (isPart) {
    // The second one must read what the first one has overwritten.
    for (int32_t i = 1; i <= made->srcCount; ++i) {
      if (made->operand(i).reg() != made->dst().reg()) continue;
      VRegInfo* copy = NewTemp();
      Emit(IrMovFloat, copy, kWriteAll, {made->operand(i).reg()});
      made->SetOperandReg(i, copy);
    }
    IRInst* exact = made->Clone();
    exact->SetDstMask(precise);
    exact->resultFlags |= IrResultPrecise;
    EmitInst(exact);
    made->SetDstMask(MaskRemoveCommon(mask, precise));
  }
  EmitInst(made);
}

}  // namespace sc
