#include "sc/analysis/private_arrays.h"

#include <math.h>

#include "sc/core/inst_classes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

const SCOperand* ArrayOf(const SCInst* inst) {
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->kind == kind::ScratchGlobalState) return source.opnd;
  return nullptr;
}

}  // namespace

SCPromotionEstimate EstimatePromotion(Compiler* compiler) {
  constexpr double kMostMemory = 0.05;  // of the instructions: more would wait for other memory, and want other waves
  constexpr uint32_t kIndexVgprs = 5;
  const SCTargetInfo* target = compiler->targetInfo;
  const uint32_t dwords = compiler->cfg->GetScratchDwords();
  if (!dwords || dwords >= target->GetVgprBudget()) return {};
  double all = 0, others = 0;
  bool isShared = false, isPerLane = false;
  for (const SCBlock* block : compiler->cfg->blocks) {
    const double weight = pow(10, block->GetLoopValue());
    for (const SCInst* inst : block->insts) {
      if (!inst->IsPhi()) all += weight;
      if (!inst->IsVectorMemory()) continue;
      const SCInstMemBuf* access = inst->As<SCInstMemBuf>();
      if (!access || !ArrayOf(inst)) {
        others += weight;
        continue;
      }
      if (inst->GetMemReadBytes() + inst->GetMemWriteBytes() != 4) return {};
      if (access->offen && !access->GetSrc(0)->IsImm()) (access->sharedAddress ? isShared : isPerLane) = true;
    }
  }
  if (others > kMostMemory * all) return {};
  return {isPerLane  ? kLaneIndexSgprs
          : isShared ? kSharedIndexSgprs
                     : 0,
          dwords + (isPerLane || isShared ? kIndexVgprs : 0)};
}

}  // namespace sc
