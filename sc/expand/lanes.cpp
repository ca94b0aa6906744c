// Expansions that need the mask of running lanes as a register. They come when branches have become masks.
#include "sc/expand/waves.h"

namespace sc {
namespace {

// How many of a mask's lanes lie below the own one: counted by halves.
void ExpandCountBelow(Expander& e, SCInst* inst) {
  const SCSource mask = inst->src(0);
  SCInst* high = e.list.Append(op::V_MBCNT_HI_B32, VectorTemp(), Part(mask.opnd, mask.subloc + 4, 4), 0);
  e.list.Append(op::V_MBCNT_LO_B32, To(inst), Part(mask.opnd, mask.subloc, 4), high);
  e.Replace(inst);
}

// Whether the lane runs that a lane names, and is in all the masks.
void ExpandLaneActive(Expander& e, SCInst* inst) {
  SCOperand* running = nullptr;
  for (SCInst* input : e.compiler->cfg->GetMainEntryBlock()->insts)
    if (!running && input->GetDst() && input->GetDst()->kind == kind::Exec) running = input->GetDst();
  SCInst* mask = e.list.Append(op::S_MOV_B64, ScalarTemp(2), running);
  for (uint32_t i = 1; i < inst->GetSrcCount(); ++i)
    if (inst->GetSrc(i)->kind == kind::Mask64) mask = e.list.Append(op::S_AND_B64, ScalarTemp(2), mask, SrcOf(inst, i));
  SCInst* halves[2];
  SCInst* upper = e.list.Append(op::V_CMP_U32, MaskTemp(), 31, SrcOf(inst, 0), CondLess);
  for (uint32_t i : {0, 1}) halves[i] = e.list.Append(op::V_MOV_B32, VectorTemp(), Part(mask, 4 * i, 4));
  SCInst* half = e.list.Append(op::V_CNDMASK_B32, VectorTemp(), halves[0], halves[1], upper);
  SCInst* bit = e.list.Append(op::V_BFE_U32, VectorTemp(), half, SrcOf(inst, 0), 1);                // by the lowest 5 bits
  e.list.Append(op::V_CMP_U32, To(inst), 0, bit, CondNotEqual);
  e.Replace(inst);
}

constexpr ExpansionRow kRows[] = {
    {op::LANE_ACTIVE, ExpandLaneActive},
    {op::V_MBCNT_B64, ExpandCountBelow},
    {op::V_WAVE_REDUCE_F16, op::V_WAVE_REDUCE_U8, ExpandWaveOperation},
};
constexpr ExpansionTable kLanes(kRows);

}  // namespace

void ExpandLaneOperations(Compiler* compiler) { Expander(compiler, kLanes).Run(); }

}  // namespace sc
