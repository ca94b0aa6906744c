// Functions of floats that the chip computes from others. Rows of the early and the late stage.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

void ExpandFunction(Expander& e, SCInst* inst);         // arcs, hyperbolic functions, logarithms and the like
void ExpandHalfFunction(Expander& e, SCInst* inst);     // of 16 bits, on chips that compute it in 32
void ExpandDoubleRounding(Expander& e, SCInst* inst);   // V_FLOOR_F64 and its kin, for Deverel
void ExpandWideConversion(Expander& e, SCInst* inst);   // between doubles and integers of 64 bits
void ExpandFraction(Expander& e, SCInst* inst);         // V_FRACT_F32 and its kin: below 1 whatever the source
void ExpandBoundedFunction(Expander& e, SCInst* inst);  // reciprocals, roots and logarithms with another result for 0
void ExpandExactRoot(Expander& e, SCInst* inst);        // V_SQRT_PRECISE_*
void ExpandFloatDivision(Expander& e, SCInst* inst);

// Both stages make such instructions.
constexpr ExpansionRow kHalfFunctionRows[] = {
    {op::V_ACOS_F16, ExpandHalfFunction},   {op::V_ADD_F16, ExpandHalfFunction},     {op::V_ASIN_F16, ExpandHalfFunction},
    {op::V_ATAN2_F16, ExpandHalfFunction},  {op::V_ATAN_F16, ExpandHalfFunction},    {op::V_CEIL_F16, ExpandHalfFunction},
    {op::V_COSH_F16, ExpandHalfFunction},   {op::V_COS_F16, ExpandHalfFunction},     {op::V_CVT_F16_I16, ExpandHalfFunction},
    {op::V_CVT_F16_U16, ExpandHalfFunction}, {op::V_CVT_I16_F16, ExpandHalfFunction}, {op::V_CVT_U16_F16, ExpandHalfFunction},
    {op::V_EXP_F16, ExpandHalfFunction},    {op::V_FLOOR_F16, ExpandHalfFunction},   {op::V_FRACT_F16, ExpandHalfFunction},
    {op::V_FREXP_EXP_I16_F16, ExpandHalfFunction}, {op::V_FREXP_MANT_F16, ExpandHalfFunction},
    {op::V_LDEXP_F16, ExpandHalfFunction},  {op::V_LOG_F16, ExpandHalfFunction},     {op::V_MAC_F16, ExpandHalfFunction},
    {op::V_MADAK_F16, ExpandHalfFunction},  {op::V_MADMK_F16, ExpandHalfFunction},   {op::V_MAX_F16, ExpandHalfFunction},
    {op::V_MIN_F16, ExpandHalfFunction},    {op::V_MUL_F16, ExpandHalfFunction},     {op::V_RCP_F16, ExpandHalfFunction},
    {op::V_RNDNE_F16, ExpandHalfFunction},  {op::V_RSQ_F16, ExpandHalfFunction},     {op::V_SINH_F16, ExpandHalfFunction},
    {op::V_SIN_F16, ExpandHalfFunction},    {op::V_SQRT_F16, ExpandHalfFunction},    {op::V_SUBREV_F16, ExpandHalfFunction},
    {op::V_SUB_F16, ExpandHalfFunction},    {op::V_TANH_F16, ExpandHalfFunction},    {op::V_TRUNC_F16, ExpandHalfFunction},
};

}  // namespace sc
