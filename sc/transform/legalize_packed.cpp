// Arithmetic on both halves of registers.
//
// Each operand is a pair of sources, one a half, from anywhere. The hardware reads one register an operand and picks a
// half of it for either result. So the two values of a pair must lie in one register, in whichever order:
//
//     v1 = V_PK_ADD_U16 v2[0:2], v3[2:2], …     →     v4 = V_PERM_B32 v3, v2, 0x07060100
//                                                     v1 = V_PK_ADD_U16 v4[0:2], v4[2:2], …
#include "sc/transform/legalizer.h"

namespace sc {

using namespace op;

void SCLegalizer::VisitVectorOp3Packed(SCInstVectorOp3Packed* inst) {
  const uint32_t pairs = inst->GetNumSrcOperands() / 2;
  for (uint32_t i = 0; i < 2 * pairs; ++i) {
    if (inst->src(i).size == 1) {
      WidenSubDwordSrc(inst, i, inst->GetSrcExtend(i) == 2 ? 2 : 1);
      if (!IsImm(inst, i)) inst->SetSrcFull(i, inst->GetSrc(i), 0, 2);
    }
    if (inst->GetSrcAbs(i)) CopySrcToVgpr(inst, i, true, false);
  }
  uint32_t scalars = 0;
  for (uint32_t k = 0; k < pairs; ++k) {
    PairHalves(inst, 2 * k);
    if (IsImm(inst, 2 * k) || IsVector(inst, 2 * k) || ++scalars <= uint32_t(target->GetConstantBusLimit())) continue;
    const SCSource source = inst->src(2 * k);  // one more than can be read at once
    SCInst* copy = Insert(inst, V_MOV_B32, VectorTemp(), Part(source.opnd, source.subloc & ~3u, 4));
    for (uint32_t i : {2 * k, 2 * k + 1}) inst->SetSrcFull(i, copy->GetDst(), inst->src(i).subloc % 4, 2);
  }
}

void SCLegalizer::PairHalves(SCInst* inst, uint32_t i) {
  const SCSource low = inst->src(i), high = inst->src(i + 1);
  SCOperand* both;
  if (low.opnd->IsImm() && high.opnd->IsImm()) {
    const uint32_t a = low.opnd->immLow & 0xFFFF, b = high.opnd->immLow & 0xFFFF;
    if (a == b && target->IsInlineConstant16(a)) {
      for (uint32_t k : {i, i + 1}) inst->SetSrcImm16(k, a);
      return;
    }
    both = Insert(inst, S_MOV_B32, ScalarTemp(), a | b << 16)->GetDst();
  } else if (low.opnd == high.opnd && low.subloc / 4 == high.subloc / 4) {
    return;
  } else {
    auto dword = [](const SCSource& source) {
      return source.opnd->IsImm() ? Part(source) : Part(source.opnd, source.subloc & ~3u, 4);
    };
    const uint32_t pick = (low.subloc & 2 ? 0x0302 : 0x0100) | (high.subloc & 2 ? 0x0706 : 0x0504) << 16;
    both = Insert(inst, V_PERM_B32, VectorTemp(), dword(high), dword(low), pick)->GetDst();
  }
  for (uint32_t k : {0, 1}) inst->SetSrcFull(i + k, both, 2 * k, 2);
}

}  // namespace sc
