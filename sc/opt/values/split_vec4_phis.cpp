// A phi of four channels that were put together right before becomes four phis,
// and those who read a channel read its own:
//
//     v1:16 = MERGE v0, 1, 2, 3                     v5 = PHI v0, 4
//     v2:16 = MERGE 4, v0, 5, 6                     v6 = PHI 1, v0
//     …                                       ──▶   …
//     v3:16 = PHI v1, v2                            v3:16 = MERGE v5, v6, v7, v8
//
// That merge may let a further phi be split. Of more than two ways, or with a value that comes from elsewhere, a phi
// stays.
#include "sc/core/build.h"
#include "sc/opt/values/passes.h"

namespace sc {
namespace {

constexpr uint32_t kChannels = 4;

const SCInst* MergeOf(const SCInst* phi, uint32_t i) {
  const SCInst* merge = phi->GetSrcDefInst(i);
  const bool isWhole = merge && merge->opcode == op::MERGE && merge->GetSrcCount() == kChannels && !phi->src(i).subloc;
  return isWhole && phi->src(i).size == 4 * kChannels ? merge : nullptr;
}

void Split(SCInst* phi, const SCInst* first, const SCInst* second) {
  Compiler* compiler = phi->compiler();
  SCInst* whole = Build(compiler, op::MERGE, To(phi));
  for (uint32_t c = 0; c < kChannels; ++c) {
    SCInst* channel = Build(compiler, op::PHI, VectorTemp());
    channel->CopySrcFrom(0, c, first);
    channel->CopySrcFrom(1, c, second);
    phi->block->InsertBefore(phi, channel);
    build::Add(whole, channel);
  }
  phi->block->InsertAfterPhis(whole);
  phi->Remove();
}

}  // namespace

void SplitVec4Phis(Compiler* compiler) {
  Vector<SCInst*> phis(compiler->passArena());
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!inst->IsPhi()) break;
      phis.PushBack(inst);
    }
  while (!phis.empty()) {
    SCInst* phi = phis.PopBack();
    const SCOperand* value = phi->GetDst();
    if (!phi->IsLive() || !value->IsVectorRegister() || value->size != 4 * kChannels || phi->GetSrcCount() != 2) continue;
    const SCInst *first = MergeOf(phi, 0), *second = MergeOf(phi, 1);
    if (!first || !second) continue;
    Split(phi, first, second);
    for (const SCUse& use : value->uses)
      if (use.inst->IsPhi()) phis.PushBack(use.inst);
  }
}

}  // namespace sc
