// Expansions that come last before operands become legal.
#include "sc/expand/divisions.h"
#include "sc/expand/functions.h"
#include "sc/expand/images.h"
#include "sc/expand/integers.h"
#include "sc/expand/memory.h"
#include "sc/expand/narrow.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// What stands between two notes needs the same value of one source in all lanes: it runs once for each distinct one.
void ExpandNonUniformClause(Expander& e, SCInst* note) {
  // Notes of other kinds stay where they are. An end note is consumed together with the note that
  // opens its range.
  if (note->As<SCInstInternalNote>()->noteKind != NoteNonUniform) return;
  SCInst* first = note->GetNextInst();
  SCInst* end = first;
  while (end && !(end->opcode == op::NOTE && end->As<SCInstInternalNote>()->noteKind == NoteNonUniformEnd))
    end = end->GetNextInst();
  // An opening note without an end, or with nothing in between, is an internal error: the loop
  // needs a first and a last instruction.
  if (!end || end == first) e.compiler->FatalError(SCFatalInternal);
  // The range runs from the instruction after the opening note to the one before the end note, so
  // neither note gets into the loop.
  SCInst* last = end->GetPrevInst();
  // The note's constant is handed on to the loop. The result is or-ed in, so that a change of the
  // graph noted earlier isn't forgotten.
  e.changedGraph |= e.compiler->cfg->CreateWaterfallLoop(first, last, note->GetSrc(0)->immLow);
  // The notes go only now, since the bounds of the range were found through them.
  note->Remove();
  end->Remove();
}

// Older chips have it under another name.
void ExpandHalfInterpolation(Expander& e, SCInst* inst) {
  // Only the opcode changes, in place: operands and destination stay, so there is nothing to
  // append or replace.
  if (!e.target->HasHardwareOpcode(op::V_INTERP_P2_F16, false)) inst->SetOpcode(op::V_INTERP_P2_LEGACY_F16);
}

// A row names one opcode or a first and a last one, so ranges depend on the order in which the
// opcodes are numbered: one inserted in the middle of a range is sent to the same function. The
// rows of V_FFBH_* and V_FFBL_* are split to leave out the 32-bit forms, which the expansions of
// the others build on. Many functions here check the target themselves, so a row doesn't mean that
// the instruction is replaced on each chip.
constexpr ExpansionRow kRows[] = {
    {op::BUFFER_APPEND, op::BUFFER_CONSUME, ExpandAppend},
    {op::BUFFER_ATOMIC_CMPSWAP, op::BUFFER_STORE_SHORT_D16_HI, ExpandBufferAccess},
    {op::DESCRIPTOR_BFE, ExpandDescriptorField},
    {op::IMAGE_ATOMIC_CMPSWAP, op::IMAGE_STORE_MIP, ExpandImageDescriptors},
    {op::NOTE, ExpandNonUniformClause},
    {op::S_DIV_I32, op::S_DIV_U64, ExpandDivision},
    {op::S_GET_CU_ID, op::S_GET_WAVE_ID_IN_CU, ExpandHardwareId},
    {op::S_LOAD_DWORD, ExpandScalarLoad},
    {op::S_BUFFER_LOAD_DWORD, op::S_BUFFER_STORE_DWORD, ExpandScalarLoad},
    {op::S_MOD_I32, op::S_MOD_U32, ExpandDivision},
    {op::S_MUL_U64, ExpandProduct64},
    {op::TBUFFER_LOAD_FORMAT_D16_X, op::TBUFFER_STORE_FORMAT_XYZW, ExpandBufferAccess},
    {op::V_ADD3_U32, ExpandTwoInOne},
    {op::V_ADD_CO_U64, ExpandSum64},
    {op::V_ADD_LSHL_U32, ExpandTwoInOne},
    {op::V_AND_OR_B32, ExpandTwoInOne},
    {op::V_ASHR_I16, op::V_ASHR_I64, ExpandShift},
    {op::V_DIV_F64, ExpandFloatDivision},
    {op::V_DIV_I16, op::V_DIV_I64, ExpandDivision},
    {op::V_DIV_U16, op::V_DIV_U64, ExpandDivision},
    {op::V_FFBH_I16, ExpandFirstBit},
    {op::V_FFBH_I64, op::V_FFBH_U16, ExpandFirstBit},
    {op::V_FFBH_U64, op::V_FFBL_B16, ExpandFirstBit},
    {op::V_FFBL_B64, ExpandFirstBit},
    {op::V_FRACT_F32, op::V_FRACT_IZ_F64, ExpandFraction},
    {op::V_INTERP_P2_F16, ExpandHalfInterpolation},
    {op::V_LOG_CLAMP_F32, ExpandBoundedFunction},
    {op::V_LOG_LEGACY_F32, ExpandBoundedFunction},
    {op::V_LSHL_B16, op::V_LSHL_B64, ExpandShift},
    {op::V_LSHL_ADD_U32, ExpandTwoInOne},
    {op::V_LSHL_OR_B32, ExpandTwoInOne},
    {op::V_LSHR_B16, op::V_LSHR_B64, ExpandShift},
    {op::V_MAD_I32_I16, ExpandNarrowProduct},
    {op::V_MAD_I64_I32, ExpandWideMultiplyAdd},
    {op::V_MAD_U32_U16, ExpandNarrowProduct},
    {op::V_MAD_U64_U32, ExpandWideMultiplyAdd},
    {op::V_MUL_HI_I32, JoinProductHalves},
    {op::V_MUL_HI_U32, JoinProductHalves},
    {op::V_MOD_I16, op::V_MOD_U64, ExpandDivision},
    {op::V_MULLIT_F32, ExpandBoundedFunction},
    {op::V_MUL_I32_I16, ExpandNarrowProduct},
    {op::V_MUL_LO_U64, ExpandProduct64},
    {op::V_MUL_U32_U16, ExpandNarrowProduct},
    {op::V_OR3_B32, ExpandTwoInOne},
    {op::V_RCP_CLAMP_F32, ExpandBoundedFunction},
    {op::V_RCP_LEGACY_F32, ExpandBoundedFunction},
    {op::V_RECEIVELANE_B32, ExpandReceiveLane},
    {op::V_RSQ_CLAMP_F32, op::V_RSQ_CLAMP_F64, ExpandBoundedFunction},
    {op::V_RSQ_LEGACY_F32, ExpandBoundedFunction},
    {op::V_SQRT_PRECISE_F32, op::V_SQRT_PRECISE_F64, ExpandExactRoot},
    {op::V_SUB_CO_U64, ExpandSum64},
    {op::V_XAD_U32, ExpandTwoInOne},
};
// The rows for narrow operations are kept elsewhere and join those above in one table, so both
// sets are served by the same run.
constexpr ExpansionTable kLate(kRows, kNarrowRows);

}  // namespace

// As operands become legal only afterwards, the expansions of this stage may put constants and
// registers into sources without regard to what the chip can encode there.
void ExpandLate(Compiler* compiler) { Expander(compiler, kLate).Run(); }

}  // namespace sc
