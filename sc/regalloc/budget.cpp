/*
 * Works out register counts from the target's budget, the switches, the control flow graph's flags
 * and the retry state, and changes none of them. The two scratch predicates exclude each other
 * through ObjectScratch, and the reserved scalar count builds on both.
 */
#include "sc/regalloc/budget.h"

#include "sc/core/retry.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Kept free of interfaces, for the code around calls.
constexpr uint32_t kSpareSgprs = 20, kSpareVgprs = 12;

bool HasCallStack(const Compiler* c) {
  return c->cfg->pipelineFlags & SCCFG::HasCalls && c->IsSwitchOn(Switch::CallStack);
}
// Stops at 0, since an unsigned difference would wrap round to a huge budget.
uint32_t Less(uint32_t count, uint32_t taken) { return count > taken ? count - taken : 0; }

}  // namespace

uint32_t GetAvailableVgprs(Compiler* c) {
  return Less(c->targetInfo->GetVgprBudget(), (c->cfg->known.ldsSpillAddress ? 1 : 0) + kSpareVgprs);
}

bool NeedsPrivateSegmentSgprs(Compiler* c) {
  if (c->IsSwitchOn(Switch::ObjectScratch)) return false;
  return c->retry->Has(CompileRetryState::ScratchPrepared) || HasCallStack(c) ||
         c->description()->stageFlags & SCStageFlagDebugMarkers || c->cfg->pipelineFlags & SCCFG::NeedsScratch;
}

bool NeedsScratchSgpr(Compiler* c) {
  return c->IsSwitchOn(Switch::ObjectScratch) && c->retry->Has(CompileRetryState::ScratchPrepared) && !HasCallStack(c);
}

uint32_t GetReservedSgprCount(Compiler* c, const Vector<SCInst*>* masks) {
  uint32_t count = 0, alignment = 1;
  const bool privateSegment = NeedsPrivateSegmentSgprs(c);
  if (privateSegment) {
    // Sizes in bytes round up to whole registers; a null value adds nothing.
    for (const SCInst* value : {c->cfg->known.scratchResource, c->cfg->known.scratchOffset})
      if (value) count += (value->GetDst(0)->size + 3) / 4;
    alignment = 4;
  } else if (NeedsScratchSgpr(c)) {
    count = 1;
  }
  if (masks ? !masks->empty() : c->stage() == SCStagePS) {
    count += SCTargetInfo::GetTypeSize(kind::Mask64) / 4;
    alignment = privateSegment ? 4 : 2;
  }
  if (HasCallStack(c)) ++count;
  // A 16-byte descriptor, a 4-byte offset and an 8-byte mask give 4 + 1 + 2 = 7, rounded up to 8;
  // a lone scratch register stays 1.
  return (count + alignment - 1) / alignment * alignment;
}

}  // namespace sc
