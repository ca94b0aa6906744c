// What private arrays would need to lie in registers. Register allocation asks before it gives them all away.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

// Scalars for accesses with a variable index: one that lanes share, or one for each.
constexpr uint32_t kSharedIndexSgprs = 2, kLaneIndexSgprs = 10;

struct SCPromotionEstimate {
  uint32_t sgprs = 0, vgprs = 0;  // both 0: the arrays stay in memory
};
SCPromotionEstimate EstimatePromotion(Compiler* compiler);

}  // namespace sc
