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

constexpr ExpansionRow kRows[] = {
    {op::V_MBCNT_B64, ExpandCountBelow},
    {op::V_WAVE_REDUCE_F16, op::V_WAVE_REDUCE_U8, ExpandWaveOperation},
};
constexpr ExpansionTable kLanes(kRows);

}  // namespace

void ExpandLaneOperations(Compiler* compiler) { Expander(compiler, kLanes).Run(); }

}  // namespace sc
