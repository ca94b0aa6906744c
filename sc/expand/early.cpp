// Expansions that come before memory has addresses.
#include "sc/expand/functions.h"
#include "sc/expand/images.h"
#include "sc/expand/integers.h"
#include "sc/expand/memory.h"
#include "sc/expand/narrow.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// A comparison and the choice by it.
void ExpandCompareSelect(Expander& e, SCInst* inst) {
  SCInst* compare = e.list.Append(op::V_CMP_F32, MaskTemp(), SrcOf(inst, 0), SrcOf(inst, 1), SCCondition(inst->GetCondition()),
                                  Set(&SCInstVectorAlu::denormMode, inst->AsVectorAlu()->denormMode));
  e.list.Append(op::V_CNDMASK_B32, To(inst), SrcOf(inst, 2), SrcOf(inst, 3), compare);
  e.Replace(inst);
}

// Two halves at once can't be clamped: their sources can.
void ExpandPackedConversion(Expander& e, SCInst* inst) {
  if (!inst->AsVectorAlu()->clamp) return;
  for (uint32_t i : {0, 1}) {
    SCInst* held =
        e.list.Append(op::V_MAX_F32, VectorTemp(), SrcOf(inst, i), SrcOf(inst, i), Set(&SCInstVectorAlu::clamp, 1));
    inst->SetSrc(i, held->GetDst());
    inst->SetSrcNeg(i, false), inst->SetSrcAbs(i, false);
  }
  inst->AsVectorAlu()->clamp = 0;
  e.Insert(inst);
}

void ExpandWaveSize(Expander& e, SCInst* inst) {
  e.list.Append(op::S_MOV_B32, To(inst), e.target->GetWaveSize());
  e.Replace(inst);
}

void ExpandGraphics(Expander& e, SCInst*) { e.compiler->MissingStep("exports, their order and interpolation"); }

constexpr ExpansionRow kRows[] = {
    {op::BUFFER_ATOMIC_CMPSWAP, op::BUFFER_STORE_SHORT_D16_HI, ExpandBufferForm},
    {op::DS_DERIVATIVE, ExpandQuadOperation},
    {op::EXPORT, op::EXPORT_MEMORY, ExpandGraphics},
    {op::GS_MESSAGE, ExpandGraphics},
    {op::IMAGE_ATOMIC_CMPSWAP, op::IMAGE_STORE_MIP, ExpandImage},
    {op::S_WAVESIZE, ExpandWaveSize},
    {op::TBUFFER_LOAD_FORMAT_D16_X, op::TBUFFER_STORE_FORMAT_XYZW, ExpandBufferForm},
    {op::V_ACOS_F32, ExpandFunction},
    {op::V_ASIN_F32, ExpandFunction},
    {op::V_ATAN2_F32, ExpandFunction},
    {op::V_ATAN_F32, ExpandFunction},
    {op::V_BCNT_B16, op::V_BCNT_B64, ExpandBitCount},
    {op::V_BFREV_B16, ExpandBitReverse},
    {op::V_BFREV_B64, ExpandBitReverse},
    {op::V_BORROW_U32, op::V_CARRY_U32, ExpandCarry},
    {op::V_CEIL_F64, ExpandDoubleRounding},
    {op::V_CMPSEL_F32, ExpandCompareSelect},
    {op::V_COSH_F32, ExpandFunction},
    {op::V_COS_RAD_F16, op::V_COS_RAD_F32, ExpandFunction},
    {op::V_CVT_F64_I64, ExpandWideConversion},
    {op::V_CVT_F64_U64, ExpandWideConversion},
    {op::V_CVT_I64_F64, ExpandWideConversion},
    {op::V_CVT_PKRTZ_F16_F32, ExpandPackedConversion},
    {op::V_CVT_U64_F64, ExpandWideConversion},
    {op::V_DIV_CLAMP_F32, op::V_DIV_F32, ExpandFloatDivision},
    {op::V_DIV_FF_F32, ExpandFloatDivision},
    {op::V_DIV_PRECISE_F16, op::V_DIV_SCALED_F32, ExpandFloatDivision},
    {op::V_EXPE_F16, ExpandFunction},
    {op::V_FLOOR_F64, ExpandDoubleRounding},
    {op::V_INTERP_MOV_F32, op::V_INTERP_P2_LEGACY_F16, ExpandGraphics},
    {op::V_LN_F16, ExpandFunction},
    {op::V_MAD_I32_I24, ExpandWideClamp},
    {op::V_MAD_U32_U24, ExpandWideClamp},
    {op::V_MUL_I32_I24, ExpandWideClamp},
    {op::V_MUL_U32_U24, ExpandWideClamp},
    {op::V_RNDNE_F64, ExpandDoubleRounding},
    {op::V_SINH_F32, ExpandFunction},
    {op::V_SIN_RAD_F16, op::V_SIN_RAD_F32, ExpandFunction},
    {op::V_TANH_F32, ExpandFunction},
    {op::V_TRUNC_F64, ExpandDoubleRounding},
};
constexpr ExpansionTable kEarly(kRows, kNarrowRows);

}  // namespace

void ExpandEarly(Compiler* compiler) { Expander(compiler, kEarly).Run(); }

}  // namespace sc
