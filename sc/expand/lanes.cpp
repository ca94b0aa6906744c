// Expansions that need the mask of running lanes as a register. They come when branches have become masks.
#include "sc/expand/all_lanes.h"
#include "sc/expand/waves.h"
#include "sc/target/target_info.h"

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
  SCInst* mask = e.list.Append(op::S_MOV_B64, ScalarTemp(2), e.RunningLanes());
  for (uint32_t i = 1; i < inst->GetSrcCount(); ++i)
    if (inst->GetSrc(i)->kind == kind::Mask64) mask = e.list.Append(op::S_AND_B64, ScalarTemp(2), mask, SrcOf(inst, i));
  // Lane numbers count modulo 64, as for all who read lanes.
  SCInst* bit = e.target->HasHardwareOpcode(op::V_LSHL_B64, false)
                    ? e.list.Append(op::V_LSHL_B64, VectorTemp(2), uint64_t(1), SrcOf(inst, 0))
                    : e.list.Append(op::V_LSHLREV_B64, VectorTemp(2), SrcOf(inst, 0), uint64_t(1));
  SCInst* halves[2];
  for (uint32_t i : {0, 1}) halves[i] = e.list.Append(op::V_AND_B32, VectorTemp(), Part(mask, 4 * i, 4), Part(bit, 4 * i, 4));
  SCInst* both = e.list.Append(op::V_OR_B32, VectorTemp(), halves[0], halves[1]);
  e.list.Append(op::V_CMP_U32, To(inst), 0, both, CondNotEqual);
  e.Replace(inst);
}

// An access that only the first running lane makes.
void ExpandSingleLane(Expander& e, SCInst* inst) {
  const SCInstDataShareAtomic* share = inst->As<SCInstDataShareAtomic>();
  const SCInstImage* image = inst->As<SCInstImage>();
  if (!(share && share->singleLane) && !(image && image->singleLane)) return;
  SCInst* first = e.list.Append(op::S_FF1_I32_B64, ScalarTemp(), e.RunningLanes());
  SCInst* lane = e.list.Append(op::S_LSHL_B64, ScalarTemp(2), uint64_t(1), first);
  SCInst* running = e.list.Append(op::S_AND_SAVEEXEC_B64, ScalarTemp(2), Exec(), lane, e.RunningLanes());
  e.Insert(inst);
  e.list.Append(op::S_MOV_B64, Exec(), running);
  e.InsertAfter(inst);
}

// It gives 0 for lanes that are off. For their values, all must be on.
void ExpandPermute(Expander& e, SCInst* inst) {
  if (!inst->As<SCInstDataShareAtomic>()->fromAll) return;
  AllLanes all(e);
  SCInst* read = e.list.Append(op::DS_BPERMUTE_B32, VectorTemp(), SrcOf(inst, 0), SrcOf(inst, 1));
  all.End();
  e.list.Append(op::V_MOV_B32, To(inst), read);
  all.GiveRegisters();
  e.Replace(inst);
}

// A message for the lanes of source 0.
void ExpandMessage(Expander& e, SCInst* inst) {
  if (inst->As<SCInstScalarOppMisc>()->mode != msg::GroupCounts) return;
  SCInst* running = e.list.Append(op::S_MOV_B64, ScalarTemp(2), e.RunningLanes());
  SCInst* lanes = e.list.Append(op::S_MOV_B64, Exec(), SrcOf(inst, 0));
  inst->SetSrc(0, lanes->GetDst());
  e.Insert(inst);
  e.list.Append(op::S_MOV_B64, Exec(), running);
  e.InsertAfter(inst);
}

constexpr ExpansionRow kRows[] = {
    {op::DS_APPEND, op::DS_WRXCHG_RTN_B64, ExpandSingleLane},
    {op::DS_BPERMUTE_B32, ExpandPermute},
    {op::IMAGE_ATOMIC_CMPSWAP, op::IMAGE_STORE_MIP, ExpandSingleLane},
    {op::LANE_ACTIVE, ExpandLaneActive},
    {op::S_SENDMSG, ExpandMessage},
    {op::V_MBCNT_B64, ExpandCountBelow},
    {op::V_WAVE_REDUCE_F16, op::V_WAVE_REDUCE_U8, ExpandWaveOperation},
};
constexpr ExpansionTable kLanes(kRows);

}  // namespace

void ExpandLaneOperations(Compiler* compiler) { Expander(compiler, kLanes).Run(); }

}  // namespace sc
