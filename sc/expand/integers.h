// Arithmetic on integers that the chip has in another form. Rows of the late stage.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

void ExpandShift(Expander& e, SCInst* inst);           // V_LSHL_B32 …, whose value comes first
void ExpandNarrowProduct(Expander& e, SCInst* inst);   // V_MUL_I32_I16, V_MAD_I32_I16 and the unsigned ones
void ExpandSum64(Expander& e, SCInst* inst);           // V_ADD_CO_U64 and V_SUB_CO_U64
void ExpandTwoInOne(Expander& e, SCInst* inst);
void ExpandWideMultiplyAdd(Expander& e, SCInst* inst); // V_MAD_I64_I32 and V_MAD_U64_U32
void JoinProductHalves(Expander& e, SCInst* inst);     // V_MUL_HI_I32 and V_MUL_HI_U32
void ExpandProduct64(Expander& e, SCInst* inst);       // V_MUL_LO_U64 and S_MUL_U64
void ExpandCarry(Expander& e, SCInst* inst);           // V_CARRY_U32 and V_BORROW_U32: 0 or 1
void ExpandWideClamp(Expander& e, SCInst* inst);       // V_MUL_I32_I24 and its kin with a clamp
void ExpandSumClamp(Expander& e, SCInst* inst);        // V_SAD_U8 …
void ExpandWideSumClamp(Expander& e, SCInst* inst);    // V_MAD_I64_I32 and V_MAD_U64_U32
void ExpandBitCount(Expander& e, SCInst* inst);        // V_BCNT_*: how many are set
void ExpandBitReverse(Expander& e, SCInst* inst);      // V_BFREV_B16 and V_BFREV_B64
void ExpandFirstBit(Expander& e, SCInst* inst);        // V_FFBH_* and V_FFBL_* of 16 and 64 bits; -1: there is none

}  // namespace sc
