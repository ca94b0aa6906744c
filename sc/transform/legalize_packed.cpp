// Arithmetic on both halves of registers.
//
// Each operand is a pair of sources, one a half, from anywhere. The hardware reads one register an operand and picks a
// half of it for either result. So the two values of a pair must lie in one register, in whichever order:
//
//     v1 = V_PK_ADD_U16 v2[0:2], v3[2:2], …     →     v4 = V_ALIGNBIT_B32 v2, v3, 16
//                                                     v1 = V_PK_ADD_U16 v4[2:2], v4[0:2], …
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
  SCSource wanted[6];
  for (uint32_t i = 0; i < 2 * pairs; ++i) wanted[i] = inst->src(i);
  auto same = [&wanted](uint32_t i, uint32_t j) {
    const SCOperand *a = wanted[i].opnd, *b = wanted[j].opnd;
    return a->IsImm() ? b->IsImm() && a->immLow == b->immLow : a == b && wanted[i].subloc == wanted[j].subloc;
  };
  // Another pair of these two values, in whichever order, has them in one register already.
  auto readsAsBefore = [&](uint32_t i) {
    for (uint32_t j = 0; j < i; j += 2)
      for (uint32_t turn : {0, 1}) {
        if (IsImm(inst, j) || !same(i, j + turn) || !same(i + 1, j + 1 - turn)) continue;
        for (uint32_t k : {0, 1}) inst->SetSrcFull(i + k, inst->GetSrc(j), inst->src(j + (k ^ turn)).subloc, 2);
        return true;
      }
    return false;
  };
  uint32_t scalars = 0;
  for (uint32_t i = 0; i < 2 * pairs; i += 2) {
    if (readsAsBefore(i)) continue;
    PairHalves(inst, i);
    if (IsImm(inst, i) || IsVector(inst, i) || ++scalars <= uint32_t(target->GetConstantBusLimit())) continue;
    const SCSource source = inst->src(i);  // one more than can be read at once
    SCInst* copy = Insert(inst, V_MOV_B32, VectorTemp(), Part(source.opnd, source.subloc & ~3u, 4));
    for (uint32_t k : {i, i + 1}) inst->SetSrcFull(k, copy->GetDst(), inst->src(k).subloc % 4, 2);
  }
}

void SCLegalizer::PairHalves(SCInstVectorAlu* inst, uint32_t i) {
  const SCSource low = inst->src(i), high = inst->src(i + 1);
  bool turned = false;
  SCInst* both;
  if (low.opnd->IsImm() && high.opnd->IsImm()) {
    const uint32_t a = low.opnd->immLow & 0xFFFF, b = high.opnd->immLow & 0xFFFF;
    const bool isFloat = inst->row().srcType == SCTypeFloat;  // integers have no short forms of floats
    if (a == b && (isFloat ? target->IsInlineConstant16(a) : target->IsInlineConstant32(int16_t(a)))) {
      for (uint32_t k : {i, i + 1}) inst->SetSrcImm16(k, a);
      return;
    }
    both = Insert(inst, S_MOV_B32, ScalarTemp(), a | b << 16);
  } else if (low.opnd == high.opnd && low.subloc / 4 == high.subloc / 4) {
    return;
  } else {
    both = JoinHalves(inst, i, &turned);
  }
  for (uint32_t k : {0, 1}) inst->SetSrcFull(i + k, both->GetDst(), 2 * (k ^ turned), 2);
}

// One instruction does it for most. `turned`: source i has become the upper half.
SCInst* SCLegalizer::JoinHalves(SCInstVectorAlu* inst, uint32_t i, bool* turned) {
  for (uint32_t k : {i, i + 1})
    if (IsImm(inst, k)) inst->SetSrcImm(k, int16_t(inst->GetSrc(k)->immLow));
  auto isUpper = [inst](uint32_t k) { return !IsImm(inst, k) && inst->src(k).subloc & 2; };
  auto dword = [inst](uint32_t k) { return Part(inst->GetSrc(k), inst->src(k).subloc & ~3u, 4); };
  auto isUniform = [inst](uint32_t k) { return IsImm(inst, k) || IsScalar(inst, k); };
  uint32_t low = i, high = i + 1;
  *turned = isUpper(low) && !isUpper(high);
  if (*turned) std::swap(low, high);
  if (isUniform(low) && isUniform(high)) {
    const uint32_t pack = !isUpper(high) ? S_PACK_LL_B32_B16 : isUpper(low) ? S_PACK_HH_B32_B16 : S_PACK_LH_B32_B16;
    return Insert(inst, pack, ScalarTemp(), dword(low), dword(high));
  }
  if (isUpper(high) && !isUpper(low)) {  // the upper half comes down, the lower one goes up
    *turned = !*turned;
    if (IsImm(inst, low) && !inst->GetSrc(low)->immLow) return Insert(inst, V_LSHRREV_B32, VectorTemp(), 16, dword(high));
    return Insert(inst, V_ALIGNBIT_B32, VectorTemp(), dword(low), dword(high), 16);
  }
  if (IsImm(inst, low) || IsImm(inst, high)) {
    if (IsImm(inst, high)) std::swap(low, high), *turned = !*turned;
    const uint32_t constant = uint16_t(inst->GetSrc(low)->immLow);
    return constant ? Insert(inst, V_LSHL_OR_B32, VectorTemp(), dword(high), 16, constant)
                    : Insert(inst, V_LSHLREV_B32, VectorTemp(), 16, dword(high));
  }
  if (inst->row().srcType != SCTypeFloat)
    return Insert(inst, V_PERM_B32, VectorTemp(), dword(high), dword(low), isUpper(low) ? 0x07060302 : 0x05040100);
  // What the instruction flushes may be flushed before.
  const bool keeps = DenormModeAllows(inst->denormMode, DenormSourcesKept);
  return Insert(inst, V_PACK_B32_F16, VectorTemp(), Part(inst->src(low)), Part(inst->src(high)),
                Set(&SCInstVectorAlu::denormMode, keeps ? DenormKeepAll : DenormAny));
}

}  // namespace sc
