// A branch reaches 32,767 words. Where its target may lie farther, the assembler writes a jump to a computed address,
// which needs a register pair: the branch's destination. Nothing has its place yet, so this is a cautious guess.
#include "sc/core/build.h"
#include "sc/core/switch_list.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

constexpr int32_t kMostWords = 2;    // of an instruction

}  // namespace

void FindFarBranches(Compiler* compiler) {
  const int32_t reach = compiler->IsSwitchOn(Switch::ShortBranchReach) ? 4096 : 8192;
  Vector<int32_t> starts(compiler->passArena()), ends(compiler->passArena());
  starts.Resize(compiler->cfg->blockCount);
  ends.Resize(compiler->cfg->blockCount);
  int32_t size = 0;
  for (const SCBlock* block : compiler->cfg->blocks) {
    starts[block->id] = size;
    for (const SCInst* inst : block->insts) (void)inst, size += kMostWords;
    ends[block->id] = size;
  }
  if (size < reach) return;
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst = block->GetLastInst(); inst && inst->IsControlFlow(); inst = inst->GetPrevInst()) {
      if (inst->GetDst()) continue;
      for (const SCSource& source : inst->srcs()) {
        if (!source.opnd || source.opnd->kind != kind::Block) continue;
        const int32_t distance = starts[source.opnd->block->id] - ends[block->id];
        if (distance >= reach || distance < -reach) build::Add(inst, ScalarTemp(2));
        break;
      }
    }
}

}  // namespace sc
