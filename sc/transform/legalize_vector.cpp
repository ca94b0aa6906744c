// Vector arithmetic: which form an instruction takes, and what stands for one that the chip lacks.
#include "sc/core/switch_list.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/target/hw_tables.h"
#include "sc/transform/legalizer.h"

namespace sc {

using namespace op;

namespace {

// The same operation with its sources exchanged. Those that commute aren't listed.
constexpr uint16_t kReversed[][2] = {
    {V_ASHR_I32, V_ASHRREV_I32},     {V_LSHL_B32, V_LSHLREV_B32}, {V_LSHR_B32, V_LSHRREV_B32},
    {V_SUB_CO_U32, V_SUBREV_CO_U32}, {V_SUB_U32, V_SUBREV_U32},   {V_SUB_F16, V_SUBREV_F16},
    {V_SUB_F32, V_SUBREV_F32},       {V_SUB_U16, V_SUBREV_U16},   {V_SUBB_CO_U32, V_SUBBREV_CO_U32},
};

uint32_t ReversedOpcode(const SCInst* inst) {
  if (inst->row().commutative) return inst->opcode;
  for (const uint16_t(&pair)[2] : kReversed)
    for (uint32_t i : {0, 1})
      if (pair[i] == inst->opcode) return pair[1 - i];
  return op::Absent;
}

// What does the same, as far as the low bits of the result go: the first one that the chip has.
constexpr uint16_t kReplacements[][2] = {
    {V_ADD_U32, V_ADD_CO_U32}, {V_SUB_U32, V_SUB_CO_U32}, {V_SUBREV_U32, V_SUBREV_CO_U32}, {V_ADD_I32, V_ADD_U32},
    {V_ADD_I32, V_ADD_CO_U32}, {V_SUB_I32, V_SUB_U32},    {V_SUB_I32, V_SUB_CO_U32},       {V_ADD_I16, V_ADD_U16},
    {V_SUB_I16, V_SUB_U16},    {V_MUL_LO_I16, V_MUL_LO_U16}, {V_MUL_LO_I32, V_MUL_LO_U32},
    {V_MUL_U32_U16, V_MUL_U32_U24},  // those left by now have factors that fit
};

uint32_t ReplacementOf(uint32_t opcode, const SCTargetInfo* target) {
  for (const uint16_t(&pair)[2] : kReplacements)
    if (pair[0] == opcode && target->HasHardwareOpcode(pair[1], false)) return pair[1];
  return op::Absent;
}

uint32_t SourceCount(const SCInst* inst) { return std::min(inst->GetNumSrcOperands(), inst->GetSrcCount()); }

}  // namespace

// ---- Forms

// In that form the sources are vector registers; on newer chips one may be a scalar register, or any a short constant.
void SCLegalizer::LegalizeParts(SCInstVectorAlu* inst) {
  const uint32_t count = SourceCount(inst);
  uint32_t scalars = target->HasSubDwordFeature(SubDwordScalars) && count < 3 ? 1 : 0;  // a lane mask takes the place of one
  for (uint32_t i = std::min(count, 2u); i-- > 0;) {
    if (IsVector(inst, i)) continue;
    if (target->HasSubDwordFeature(SubDwordScalars) && IsImm(inst, i) && !inst->TestSrcOperand(i)) continue;
    if (!scalars) {
      CopySrcToVgpr(inst, i);
      continue;
    }
    --scalars;
    if (IsImm(inst, i)) CopySrcToSgpr(inst, i);
  }
}

// The long form knows halves of registers on newer chips, where an operation has 16 bits.
void SCLegalizer::LegalizeHalves(SCInstVectorAlu* inst) {
  for (uint32_t i = 0; i < SourceCount(inst); ++i) {
    const uint32_t extend = inst->SrcNeedsExtension(i);
    const bool isHalf = target->HasSubDwordFeature(SubDwordHalves) && !target->HasShortForm(inst) && inst->GetSrcSizeLimit(i) == 2 &&
                        inst->src(i).size == 2 && extend == 1;
    if (extend && !isHalf) WidenSubDwordSrc(inst, i, extend);
  }
}

// The part of a register that a result fills must be written by an instruction that can.
void SCLegalizer::PutResultInPart(SCInstVectorAlu* inst) {
  const uint32_t byte = inst->dstByte, width = inst->dstWidth;
  const int32_t kept = inst->GetTiedSrcIndex();
  const bool canMove = target->HasSubDwordFeature(SubDwordVectors);
  SCInst* last = Build(compiler, canMove ? V_MOV_B32 : V_BFI_B32, To(inst));
  inst->dstByte = 0, inst->dstWidth = 4;
  const Part result(inst->SetDstRegSized(0, kind::VectorTemp, compiler->NewRegister(kind::VectorTemp), 4), 0, 4);
  if (canMove) {
    build::Add(last, result);
    last->dstByte = byte, last->dstWidth = width;
  } else {
    SCInst* shifted = Build(compiler, V_LSHLREV_B32, VectorTemp(), 8 * byte, result);
    inst->block->InsertAfter(inst, shifted);
    build::Add(last, (width == 1 ? 0xFFu : 0xFFFFu) << 8 * byte);
    build::Add(last, shifted);
  }
  last->CopySrcFrom(last->GetSrcCount(), kept, inst);
  inst->RemoveSrc(kept);
  inst->block->InsertAfter(canMove ? inst : inst->GetNextInst(), last);
  last->Accept(this);
}

void SCLegalizer::ExtendResult(SCInstVectorAlu* inst) {
  const int32_t bits = inst->resultExtend;
  inst->resultExtend = 0;
  SCInst* extend = Build(compiler, bits < 0 ? V_BFE_I32 : V_BFE_U32, To(inst));
  extend->SetSrc(0, inst->SetDstRegSized(0, kind::VectorTemp, compiler->NewRegister(kind::VectorTemp), 4));
  extend->SetSrcImm(1, 0);
  extend->SetSrcImm(2, bits < 0 ? -bits : bits);
  inst->block->InsertAfter(inst, extend);
}

// What narrows the result, or puts it into a part of a register, stands behind it.
void SCLegalizer::WriteWholeResult(SCInstVectorAlu* inst) {
  if (inst->resultExtend) ExtendResult(inst);
  if (inst->dstWidth < 4) PutResultInPart(inst);
}

// For a second source that is no vector register, while the first one is. False: it can't be done.
bool SCLegalizer::ExchangeSources(SCInstVectorAlu* inst) const {
  SCInstVectorOpc* compare = inst->As<SCInstVectorOpc>();
  if (compare) {
    if (target->GetSwappedCompare(target->GetCompareInst(inst->opcode, compare->condition)) == hw::none) return false;
    compare->condition = MirrorCondition(compare->condition);
  } else {
    const uint32_t reversed = ReversedOpcode(inst);
    if (reversed == op::Absent || SCOpcodeTable::Get(reversed).kind != inst->kind ||
        !target->HasHardwareOpcode(reversed, false))
      return false;
    inst->SetOpcode(reversed);
  }
  inst->SwapSrcs();
  return true;
}

void SCLegalizer::LegalizeArithmetic(SCInstVectorAlu* inst) {
  const uint32_t count = SourceCount(inst);
  if (int32_t kept = inst->GetTiedSrcIndex(); kept >= 0) NeedVectorSrc(inst, kept);

  const bool writesPart = inst->dstWidth < 4;
  bool partial = inst->resultExtend || writesPart;
  for (uint32_t i = 0; i < count; ++i) partial |= inst->SrcNeedsExtension(i) != 0;
  if (partial && target->CanSelectParts(inst)) return LegalizeParts(inst);
  if (partial) LegalizeHalves(inst);
  if (inst->resultExtend) ExtendResult(inst);
  if (writesPart &&
      !(target->HasSubDwordFeature(SubDwordHalves) && !target->HasShortForm(inst) && inst->dstWidth == 2 && inst->row().dstSize == 2))
    PutResultInPart(inst);

  for (uint32_t i = 2; i < count; ++i)
    if (inst->IsSrcLaneMask(i)) CopyMaskToSgprs(inst, i);
  bool longForm = inst->NeedsVop3() || !target->HasShortForm(inst);
  // Also where a mask rules the short form out now: the mask may get VCC later.
  if (!longForm && count > 1 && !IsVector(inst, 1) && IsVector(inst, 0)) ExchangeSources(inst);
  longForm |= inst->CarryNotVcc() || (inst->IsCompare() && (!inst->GetDst() || inst->GetDst()->kind != kind::Vcc));
  if (!longForm && count > 1 && !IsVector(inst, 1)) {
    if (inst->TestSrcOperand(0) || inst->TestSrcOperand(1)) CopySrcToVgpr(inst, 1);
    else longForm = true;
  }
  longForm |= inst->Src1NotVectorReg();  // a select takes no scalar first source in the short form
  LegalizeVectorAluSrcs(inst, longForm);
}

// ---- One and two sources

void SCLegalizer::VisitVectorOp1(SCInstVectorOp1* inst) {
  switch (inst->opcode) {
    case V_GET_WV_B32:
    case V_NOP: return;
    case V_MOVRELD_B32:
    case V_MOVRELSD_B32:
    case V_MOVRELS_B32:
      if (!target->HasHardwareOpcode(inst->opcode, false))
        inst->SetDstReg(inst->GetNumDsts(), kind::M0Temp, compiler->NewRegister(kind::M0Temp));
      else if (inst->GetSrc(1)->kind != kind::M0 && inst->GetSrc(1)->kind != kind::M0Temp) CopySrcToM0(inst, 1);
      break;
    case V_READFIRSTLANE_B32:
      if (inst->GetDst() && !inst->GetDst()->IsScalarRegister()) {
        SCInst* move = Build(compiler, V_MOV_B32, To(inst));
        move->SetSrc(0, inst->SetDstRegSized(0, kind::ScalarTemp, compiler->NewRegister(kind::ScalarTemp), 4));
        inst->block->InsertAfter(inst, move);
      }
      WidenAllSubDwordSrcs(inst);
      NeedVectorSrc(inst, 0);
      return;
    case V_MOV_B32:
      if (LowerMoveModifiers(inst)) return;
      break;
  }
  LegalizeArithmetic(inst);
}

// A sum of a negated number is a difference, which needs no long form.
void SCLegalizer::FoldSign(SCInstVectorAlu* inst) {
  constexpr uint16_t kOpposites[][3] = {  // with source 0 negated, or source 1
      {V_ADD_F16, V_SUBREV_F16, V_SUB_F16}, {V_ADD_F32, V_SUBREV_F32, V_SUB_F32},
      {V_SUBREV_F16, V_ADD_F16, 0},         {V_SUBREV_F32, V_ADD_F32, 0},
      {V_SUB_F16, 0, V_ADD_F16},            {V_SUB_F32, 0, V_ADD_F32},
  };
  if (inst->srcAbs || inst->clamp || inst->outputModifier || inst->GetSrcNeg(0) == inst->GetSrcNeg(1)) return;
  const uint32_t negated = inst->GetSrcNeg(1);
  for (const uint16_t(&row)[3] : kOpposites) {
    if (row[0] != inst->opcode || !row[1 + negated]) continue;
    inst->SetOpcode(row[1 + negated]);
    inst->SetSrcNeg(negated, false);
    return;
  }
}

// Another operation on the same two sources, perhaps exchanged. A new instruction would lie elsewhere in memory than
// its neighbours, and each later walk over the program would wait for it.
void SCLegalizer::ChangeOperation(SCInstVectorAlu* inst, uint32_t opcode, bool exchange) {
  static_assert(sizeof(SCInstVectorOp2) == sizeof(SCInstVectorAlu) &&
                sizeof(SCInstVectorOp3WithTwoOperands) == sizeof(SCInstVectorAlu));
  inst->SetOpcode(opcode);
  inst->kind = inst->row().kind;
  assert(inst->Is<SCInstVectorOp2>() || inst->Is<SCInstVectorOp3WithTwoOperands>());
  if (exchange) inst->SwapSrcs();
  inst->Accept(this);
}

// Both subtractions with a borrow are of classes of their own.
bool SCLegalizer::ReverseSubtraction(SCInstVectorAlu* inst) {
  if ((inst->opcode != V_SUB_CO_U32 && inst->opcode != V_SUBREV_CO_U32) || !IsVector(inst, 0) || IsVector(inst, 1))
    return false;
  ChangeOperation(inst, inst->opcode == V_SUB_CO_U32 ? V_SUBREV_CO_U32 : V_SUB_CO_U32, true);
  return true;
}

void SCLegalizer::LegalizeTwoSources(SCInstVectorAlu* inst) {
  if (inst->opcode == V_SWAP_B32 || ReplaceMissing(inst) || ReverseSubtraction(inst)) return;
  if (inst->row().accumulates) NeedVectorSrc(inst, 2);
  FoldSign(inst);
  LegalizeArithmetic(inst);
}

// ---- Opcodes and clamps that a chip lacks

bool SCLegalizer::ReplaceMissing(SCInstVectorAlu* inst) {
  // Signed sums have no short form. Without a clamp, they are like others.
  const bool exists = target->HasHardwareOpcode(inst->opcode, false) &&
                      (inst->clamp || (inst->opcode != V_ADD_I32 && inst->opcode != V_SUB_I32));
  const bool saturates = inst->clamp && !inst->CanClampOnChip();
  if (exists && !saturates) return false;
  SCInst* last = nullptr;
  if (inst->clamp) {
    WriteWholeResult(inst);
    switch (inst->opcode) {
      case V_ADD_U32:
      case V_ADD_CO_U32: last = SaturateSum(inst, false, false); break;
      case V_SUB_U32:
      case V_SUB_CO_U32:
      case V_SUBREV_U32:
      case V_SUBREV_CO_U32: last = SaturateSum(inst, true, false); break;
      case V_ADD_I32: last = SaturateSum(inst, false, true); break;
      case V_SUB_I32: last = SaturateSum(inst, true, true); break;
      case V_ADD_I16:
      case V_SUB_I16:
      case V_MUL_LO_I16: {  // in 32 bits, then held in the range of 16
        const uint32_t wide = inst->opcode == V_ADD_I16   ? V_ADD_CO_U32
                              : inst->opcode == V_SUB_I16 ? V_SUB_CO_U32
                                                          : V_MUL_I32_I24;
        for (uint32_t i : {0, 1}) WidenSubDwordSrc(inst, i, 2);
        SCInst* result = Insert(inst, wide, VectorTemp(), SrcOf(inst, 0), SrcOf(inst, 1));
        last = Insert(inst, V_MED3_I32, To(inst), result, 0x7FFF, -0x8000);
        break;
      }
      case V_MUL_I32_I24: last = SaturateProduct24(inst, true); break;
      case V_MUL_U32_U24: last = SaturateProduct24(inst, false); break;
      default: compiler->FatalError(SCFatalUnsupportedInst);
    }
  } else {
    uint32_t opcode = ReplacementOf(inst->opcode, target);
    const bool reversed = opcode == op::Absent;
    if (reversed) opcode = ReversedOpcode(inst);
    if (opcode == op::Absent || opcode == inst->opcode) return false;  // the encoder names it
    if (reversed && ReplacementOf(opcode, target) == op::Absent && !target->HasHardwareOpcode(opcode, false))
      return false;
    inst->outputModifier = 0;  // integers aren't scaled
    ChangeOperation(inst, opcode, reversed);
    return true;
  }
  Replace(inst, last);
  return true;
}

SCInst* SCLegalizer::SaturateSum(SCInstVectorAlu* inst, bool subtracts, bool isSigned) {
  WidenAllSubDwordSrcs(inst);
  const bool reversed = inst->opcode == V_SUBREV_U32 || inst->opcode == V_SUBREV_CO_U32;
  const SrcOf a(inst, reversed), b(inst, !reversed);
  SCInst* sum = Insert(inst, subtracts ? V_SUB_CO_U32 : V_ADD_CO_U32, VectorTemp(), MaskTemp(), a, b);
  if (!isSigned) return Insert(inst, V_CNDMASK_B32, To(inst), sum, subtracts ? 0 : -1, sum->GetDst(1));
  // Out of range when the result's sign differs from that of a, and b's sign doesn't explain it.
  SCInst* changed = Insert(inst, V_XOR_B32, VectorTemp(), a, sum);
  SCInst* unexplained =
      subtracts ? Insert(inst, V_XOR_B32, VectorTemp(), a, b) : Insert(inst, V_XOR_B32, VectorTemp(), b, sum);
  SCInst* both = Insert(inst, V_AND_B32, VectorTemp(), changed, unexplained);
  SCInst* outside = Insert(inst, V_CMP_I32, MaskTemp(), both, 0, CondLess);
  SCInst* sign = Insert(inst, V_ASHRREV_I32, VectorTemp(), 31, a);
  SCInst* limit = Insert(inst, V_XOR_B32, VectorTemp(), 0x7FFFFFFF, sign);
  return Insert(inst, V_CNDMASK_B32, To(inst), sum, limit, outside);
}

// A product of 24-bit numbers, and perhaps source 2 more, in 64 bits; then held in the range of 32.
SCInst* SCLegalizer::SaturateProduct24(SCInstVectorAlu* inst, bool isSigned) {
  const SrcOf a(inst, 0), b(inst, 1);
  SCInst* low = Insert(inst, isSigned ? V_MUL_I32_I24 : V_MUL_U32_U24, VectorTemp(), a, b);
  SCInst* high = Insert(inst, isSigned ? V_MUL_HI_I32_I24 : V_MUL_HI_U32_U24, VectorTemp(), a, b);
  if (SourceCount(inst) > 2) {
    NeedVectorSrc(inst, 2);
    const SrcOf c(inst, 2);
    SCInst* sum = Insert(inst, V_ADD_CO_U32, VectorTemp(), MaskTemp(), low, c);
    SCInst* sign =
        isSigned ? Insert(inst, V_ASHRREV_I32, VectorTemp(), 31, c) : Insert(inst, V_MOV_B32, VectorTemp(), 0);
    high = Insert(inst, V_ADDC_CO_U32, VectorTemp(), MaskTemp(), high, sign, sum->GetDst(1));
    low = sum;
  }
  if (!isSigned) {
    SCInst* fits = Insert(inst, V_CMP_U32, MaskTemp(), high, 0, CondEqual);
    return Insert(inst, V_CNDMASK_B32, To(inst), -1, low, fits);
  }
  SCInst* lowSign = Insert(inst, V_ASHRREV_I32, VectorTemp(), 31, low);
  SCInst* fits = Insert(inst, V_CMP_U32, MaskTemp(), high, lowSign, CondEqual);
  SCInst* sign = Insert(inst, V_ASHRREV_I32, VectorTemp(), 31, high);
  SCInst* limit = Insert(inst, V_XOR_B32, VectorTemp(), 0x7FFFFFFF, sign);
  return Insert(inst, V_CNDMASK_B32, To(inst), limit, low, fits);
}

// ---- Lanes

// Lanes count modulo 64, but only those up to 63 are constants that the hardware reads as such.
void SCLegalizer::WrapLane(SCInst* inst) {
  if (IsImm(inst, 1)) inst->SetSrcImm(1, inst->GetSrc(1)->immLow & 63);
}

// What all lanes have needs no vector register. The lane may be off here, and wouldn't get its copy.
void SCLegalizer::VisitVectorOp2Readlane(SCInstVectorOp2Readlane* inst) {
  WrapLane(inst);
  if ((IsImm(inst, 0) || IsScalar(inst, 0)) && inst->src(0).size == 4 && inst->GetDst()->IsScalarRegister())
    return Replace(inst, Insert(inst, S_MOV_B32, To(inst), Part(inst->src(0))));
  if (inst->GetSrc(0)->kind != kind::FixedVector && inst->GetSrc(0)->kind != kind::WaveState) NeedVectorSrc(inst, 0);
  if (IsVector(inst, 1)) inst->SetSrc(1, Insert(inst, V_READFIRSTLANE_B32, ScalarTemp(), SrcOf(inst, 1))->GetDst());
}

// Of the value and the lane, one is read over the constant bus; the other one may be M0.
void SCLegalizer::VisitVectorOp2Writelane(SCInstVectorOp2Writelane* inst) {
  WrapLane(inst);
  bool busy = false;
  for (uint32_t i : {0, 1}) {
    if (IsVector(inst, i)) inst->SetSrc(i, Insert(inst, V_READFIRSTLANE_B32, ScalarTemp(), SrcOf(inst, i))->GetDst());
    const uint32_t k = inst->GetSrc(i)->kind;
    if (k == kind::M0 || k == kind::M0Temp) continue;
    if (IsImm(inst, i) && !inst->TestSrcOperand(i) && (i == 0 || target->HasHardwareOpcode(inst->opcode, true)))
      continue;
    if (busy) CopySrcToM0(inst, i);
    else if (!IsScalar(inst, i)) CopySrcToSgpr(inst, i);
    busy = true;
  }
}

void SCLegalizer::VisitVectorAluDPP(SCInstVectorAluDPP* inst) {
  NeedVectorSrc(inst, 0);
  if (inst->opcode == V_DPP_OP2_B32 || inst->opcode == V_DPP_OP2_F32) NeedVectorSrc(inst, 5);
  auto allOn = [inst](uint32_t i) { return inst->GetSrc(i) && inst->GetSrc(i)->immLow == 15; };
  if (inst->keepOld || !allOn(1) || !allOn(2)) NeedVectorSrc(inst, 4);
  if (!target->HasHardwareOpcode(inst->aluOpcode, false))
    if (uint32_t opcode = ReplacementOf(inst->aluOpcode, target); opcode != op::Absent) inst->aluOpcode = opcode;
}

// ---- Three sources

void SCLegalizer::VisitVectorOp2MadXk(SCInstVectorOp2MadXk* inst) {
  const bool half = inst->opcode == V_MADAK_F16 || inst->opcode == V_MADMK_F16;
  const uint32_t factor = inst->opcode == V_MADAK_F16 || inst->opcode == V_MADAK_F32 ? 1 : 2;  // not the constant
  illegal_ |= inst->clamp || inst->outputModifier;
  WidenAllSubDwordSrcs(inst);
  if (IsImm(inst, 0)) inst->FoldSrcModifiersIntoImmediate(0);
  if (IsImm(inst, 0) && half) inst->SetSrcImm16(0, inst->GetSrc(0)->immLow);
  if (!IsVector(inst, 0) && (!IsImm(inst, 0) || inst->TestSrcOperand(0))) CopySrcToVgpr(inst, 0, true, true);
  for (uint32_t i : {0u, factor})
    if (inst->GetSrcNeg(i) || inst->GetSrcAbs(i) || (i && !IsVector(inst, i))) CopySrcToVgpr(inst, i, true, true);
}

void SCLegalizer::VisitVectorOp3(SCInstVectorOp3* inst) {
  if (inst->opcode == V_PERM_B32 && SimplifyBytePermute(inst)) return;
  if (inst->clamp && !inst->CanClampOnChip()) {
    if (inst->opcode == V_MAD_I32_I24 || inst->opcode == V_MAD_U32_U24) {
      WriteWholeResult(inst);
      return Replace(inst, SaturateProduct24(inst, inst->opcode == V_MAD_I32_I24));
    }
    compiler->FatalError(SCFatalUnsupportedInst);
  }
  if (inst->opcode == V_ALIGNBIT_B32 || inst->opcode == V_ALIGNBYTE_B32)
    for (uint32_t i : {0, 1})
      if (inst->src(i).size < 4) WidenSubDwordSrc(inst, i, inst->GetSrcExtend(i) == 2 ? 2 : 1);
  const bool roundsOnce = FusedOpcode(compiler, inst->opcode) != inst->opcode;   // these forms round twice
  if (!roundsOnce && (SplitLegacyMad(inst) || MultiplyByLiteral(inst))) return;
  LegalizeArithmetic(inst);
}

// Without absolute bits: their place holds where the mask goes.
void SCLegalizer::VisitVectorOp3WritesBool(SCInstVectorOp3WritesBool* inst) {
  for (uint32_t i = 0; i < 3; ++i)
    if (inst->GetSrcAbs(i)) CopySrcToVgpr(inst, i, true, false);
  VisitVectorOp3(inst);
}

// The mask must be in VCC. Another one is copied there when the code is written.
void SCLegalizer::VisitVectorOp3ReadsVcc(SCInstVectorOp3ReadsVcc* inst) {
  CopyMaskToSgprs(inst, 3);
  VisitVectorOp3(inst);
  if (inst->GetSrc(3)->kind != kind::Vcc && inst->GetNumDsts() == 1)
    inst->SetDstRegSized(1, kind::Vcc, 0, RegisterKindSize(kind::Vcc));
}

void SCLegalizer::VisitVectorOp3Mix(SCInstVectorOp3Mix* inst) {
  for (uint32_t i = 0; i < 3; ++i)
    if (inst->src(i).size < 2) WidenSubDwordSrc(inst, i, inst->GetSrcExtend(i) == 2 ? 2 : 1);
  LegalizeVectorAluSrcs(inst, true);
}

// Each byte of the selector names one of source 1 (0 to 3) or source 0 (4 to 7), the signs of every other one of them
// (8 to 11), or a zero (12). True: the permutation was replaced.
bool SCLegalizer::SimplifyBytePermute(SCInstVectorOp3* inst) {
  if (!IsImm(inst, 2)) return false;
  for (uint32_t i : {0, 1})
    if (inst->SrcNeedsExtension(i)) WidenPermSrc(inst, i);
  if (inst->resultExtend > 0) {
    const uint32_t kept = (1u << inst->resultExtend) - 1;
    inst->SetSrcImm(2, (inst->GetSrc(2)->immLow & kept) | (0x0C0C0C0C & ~kept));
    inst->resultExtend = 0;
  }
  constexpr uint32_t kAllOfSource[2] = {0x07060504, 0x03020100};
  for (uint32_t i : {0, 1})
    if (inst->GetSrc(2)->immLow == kAllOfSource[i] && !inst->resultExtend) {
      Replace(inst, Insert(inst, V_MOV_B32, To(inst), SrcOf(inst, i)));
      return true;
    }
  return PackHalves(inst);
}

// Two halves that arithmetic on halves has made: packing them needs no selector. It may flush denormals, as that did.
bool SCLegalizer::PackHalves(SCInstVectorOp3* inst) {
  if (!target->IsOpcodeAvailable(V_PACK_B32_F16) || inst->resultExtend || inst->dstWidth < 4) return false;
  const uint32_t selector = inst->GetSrc(2)->immLow;
  Part halves[2] = {Part(inst->src(0)), Part(inst->src(1))};
  for (uint32_t k : {0, 1}) {
    const uint32_t byte = selector >> 16 * k & 0xFF, i = byte < 4;
    if (byte > 6 || byte % 2 || (selector >> (16 * k + 8) & 0xFF) != byte + 1) return false;
    const SCSource& source = inst->src(i);
    if (!IsVector(inst, i) || source.size != 4 || inst->GetSrcNeg(i) || inst->GetSrcAbs(i) || !source.opnd->def ||
        SCOpcodeTable::GetElementSize(source.opnd->def->opcode) != 2)
      return false;
    halves[k] = Part(source.opnd, source.subloc + byte % 4, 2);
  }
  Replace(inst, Insert(inst, V_PACK_B32_F16, To(inst), halves[0], halves[1]));
  return true;
}

// Bytes that the source doesn't have are zeros, so the selector can say that.
void SCLegalizer::WidenPermSrc(SCInstVectorOp3* inst, uint32_t i) {
  const SCSource source = inst->src(i);
  if (inst->SrcNeedsExtension(i) != 1 || source.subloc % 4 || source.opnd->IsImm())
    return WidenSubDwordSrc(inst, i, inst->SrcNeedsExtension(i));
  const uint32_t first = i ? 0 : 4;
  uint32_t selector = inst->GetSrc(2)->immLow;
  for (uint32_t shift = 0; shift < 32; shift += 8) {
    const uint32_t code = selector >> shift & 0xFF;
    const uint32_t byte = code < 8 ? code : code < 12 ? 2 * code - 15 : 8;  // 8 to 11: a byte of its sign
    if (byte >= first + source.size && byte < first + 4) selector = (selector & ~(0xFFu << shift)) | 12u << shift;
  }
  inst->SetSrcImm(2, selector);
  inst->SetSrcFull(i, source.opnd, source.subloc, 4);
}

// The multiplication whose zeros win has no such forms. Beside a scalar factor, product and sum are shorter apart; they
// flush denormals as it does only where the program wants that.
bool SCLegalizer::SplitLegacyMad(SCInstVectorOp3* inst) {
  auto isScalar = [inst](uint32_t i) { return IsScalar(inst, i) || inst->TestSrcOperand(i); };
  if (inst->opcode != V_MAD_LEGACY_F32 || compiler->IsSwitchOn(Switch::KeepF32Denorms)) return false;
  if (inst->srcNeg || inst->srcAbs || inst->clamp || inst->outputModifier) return false;   // they'd need the long forms
  if (inst->resultExtend || inst->dstWidth < 4) return false;
  if (!inst->TestSrcOperand(2) || isScalar(0) == isScalar(1)) return false;
  const uint32_t scalar = isScalar(1);
  SCInst* product = Insert(inst, V_MUL_LEGACY_F32, VectorTemp(), SrcOf(inst, scalar), SrcOf(inst, 1 - scalar));
  SCInst* sum = Insert(inst, V_ADD_F32, To(inst), SrcOf(inst, 2), product);
  for (SCInst* made : {product, sum}) made->CopyModifiers(inst);
  Replace(inst, sum);
  return true;
}

// Forms of the multiplication with addition that have room for one literal, as a factor or as the sum.
bool SCLegalizer::MultiplyByLiteral(SCInstVectorOp3* inst) {
  const bool half = inst->opcode == V_MAD_F16;
  if (!half && inst->opcode != V_MAD_F32) return false;
  if (inst->srcAbs || inst->GetSrcNeg(2) || inst->clamp || inst->outputModifier) return false;  // no room for them
  if (inst->resultExtend || inst->dstWidth < 4) return false;
  const uint32_t withSum = half ? V_MADAK_F16 : V_MADAK_F32, withFactor = half ? V_MADMK_F16 : V_MADMK_F32;
  auto literal = [inst](uint32_t i) { return inst->TestSrcOperand(i); };
  auto bits = [inst, half](uint32_t i) {
    const uint32_t sign = inst->GetSrcNeg(i) ? half ? 0x8000 : 0x80000000 : 0;
    return uint32_t((half ? inst->GetSrc(i)->immLow & 0xFFFF : inst->GetSrc(i)->immLow) ^ sign);
  };
  for (uint32_t i = 0; i < 3; ++i)
    if (inst->SrcNeedsExtension(i)) return false;
  SCInst* made = nullptr;
  const uint32_t vector = IsVector(inst, 0) ? 0 : 1, other = 1 - vector;
  if (literal(2) && target->HasHardwareOpcode(withSum, false) && IsVector(inst, vector) && !literal(other) &&
      (IsVector(inst, other) || IsImm(inst, other)) && inst->GetSrcNeg(0) == inst->GetSrcNeg(1)) {
    made = Build(compiler, withSum, To(inst), SrcOf(inst, other), SrcOf(inst, vector), bits(2));
  } else if (literal(other) && target->HasHardwareOpcode(withFactor, false) && IsVector(inst, vector) &&
             IsVector(inst, 2)) {
    made = Build(compiler, withFactor, To(inst), SrcOf(inst, vector), bits(other), SrcOf(inst, 2));
    if (inst->GetSrcNeg(vector)) made->SetSrcImm(1, bits(other) ^ (half ? 0x8000 : 0x80000000));
  }
  if (!made) return false;
  for (uint32_t i = 0; i < 3; ++i) made->SetSrcNeg(i, false);
  made->CopyModifiers(inst);
  inst->block->InsertBefore(inst, made);
  made->Accept(this);
  Replace(inst, made);
  return true;
}

// ---- Moves

// Moves have no modifiers, so arithmetic does their work: a maximum of the value and itself, or operations on its sign.
// True: the move was replaced.
bool SCLegalizer::LowerMoveModifiers(SCInstVectorAlu* move) {
  const bool half = move->opcode == V_MOV_B16, wide = move->opcode == V_MOV_B64;
  if (IsImm(move, 0)) move->FoldSrcModifiersIntoImmediate(0);
  const bool neg = move->GetSrcNeg(0), abs = move->GetSrcAbs(0);
  if (move->outputModifier || move->clamp || move->highHalfMode == 1) {
    const bool canReadTwice =
        IsVector(move, 0) || (IsScalar(move, 0) && !wide) || (IsImm(move, 0) && !move->TestSrcOperand(0));
    if (!canReadTwice) CopySrcToVgpr(move, 0);
    const uint32_t maximum = half ? V_MAX_F16 : wide ? V_MAX_F64 : V_MAX_F32;
    SCInstVectorAlu* alu = Build(compiler, maximum, To(move), SrcOf(move, 0), SrcOf(move, 0))->AsVectorAlu();
    alu->clamp = move->clamp, alu->outputModifier = move->outputModifier, alu->highHalfMode = move->highHalfMode;
    alu->ieeeMode = 1, alu->denormMode = move->outputModifier ? DenormResultFlushed : DenormAny;
    ReplaceInPlace(move, alu);
  } else if (neg || abs) {
    const SCSource source = move->src(0);
    const uint32_t sign = half ? 0x8000 : 0x80000000, opcode = !abs ? V_XOR_B32 : neg ? V_OR_B32 : V_AND_B32;
    const uint32_t mask = abs && !neg ? sign - 1 : sign;
    if (wide) {
      SCInst* high = Insert(move, opcode, VectorTemp(), mask, Part(source.opnd, source.subloc + 4, 4));
      Replace(move, Insert(move, MERGE, To(move), Part(source.opnd, source.subloc, 4), high));
    } else {
      ReplaceInPlace(move, Build(compiler, opcode, To(move), mask, Part(source)));
    }
  } else {
    return false;
  }
  return true;
}

void SCLegalizer::VisitVectorMove(SCInstVectorMove* inst) {
  if (LowerMoveModifiers(inst) || inst->opcode == V_MOV_B64) return;
  if (int32_t kept = inst->GetTiedSrcIndex(); kept >= 0) NeedVectorSrc(inst, kept);
  if (inst->dstWidth < 4 || inst->resultExtend) {
    if (target->HasSubDwordFeature(SubDwordVectors)) LegalizeParts(inst);
    else if (inst->resultExtend) ExtendResult(inst);
    else illegal_ = true;
  } else if (inst->src(0).size < 2) {
    WidenSubDwordSrc(inst, 0, inst->GetSrcExtend(0) == 2 ? 2 : 1);
  }
}

// ---- Compares

void SCLegalizer::VisitVectorOpc(SCInstVectorOpc* inst) {
  if (inst->opcode == V_SCMP_MAD_U32) {  // the compare is a scalar one, and its outcome takes the bus
    for (uint32_t i : {0, 1})
      if (IsImm(inst, i) && inst->TestSrcOperand(i)) CopySrcToSgpr(inst, i);
    for (uint32_t i : {2, 3})
      if (!IsImm(inst, i) || inst->TestSrcOperand(i)) NeedVectorSrc(inst, i);
    return;
  }
  LegalizeArithmetic(inst);
}

// ---- Interpolation

void SCLegalizer::VisitVectorInterp(SCInstVectorInterp* inst) {
  WidenAllSubDwordSrcs(inst);
  switch (inst->opcode) {
    case V_INTERP_MOV_F32: {
      const SCOperand* which = inst->GetSrc(1);
      illegal_ |= !which || !which->IsImm() || which->immLow > 2;
      return;
    }
    case V_PK_INTERP_P2_F16: {  // sources of each half: attribute, weight, first step, place of the parameters
      constexpr uint8_t kSources[2][4] = {{0, 4, 2, 5}, {1, 4, 3, 5}};
      SCInst* halves[2];
      for (uint32_t i : {0, 1}) {
        const uint8_t(&from)[4] = kSources[i];
        SCInst* half = Build(compiler, V_INTERP_P2_F16, VectorTemp(), SrcOf(inst, from[0]), SrcOf(inst, from[1]),
                             SrcOf(inst, from[2]), SrcOf(inst, from[3]),
                             Set(&SCInstVectorInterp::upperAttribute, inst->upperAttribute >> i & 1));
        half->CopyModifiers(inst);
        half->origin = inst->origin;
        inst->block->InsertBefore(inst, half);
        half->Accept(this);
        halves[i] = half;
      }
      // The second one writes behind the first, into the same register.
      halves[1]->dstByte = halves[1]->dstWidth = 2;
      halves[1]->SetSrc(halves[1]->GetNumSrcOperands(), halves[0]->GetDst());
      halves[1]->SetDst(0, inst->GetDst());
      return Replace(inst, halves[1]);
    }
  }
  if (inst->GetNumSrcOperands() > 3) NeedVectorSrc(inst, 2);
  NeedVectorSrc(inst, 1);
}

}  // namespace sc
