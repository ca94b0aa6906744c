// Copies the bodies of loops whose rounds are known, so that fewer tests are made, or none.
#include <initializer_list>

#include "sc/opt/loops/loops.h"
#include "sc/opt/loops/passes.h"

namespace sc {
namespace {

constexpr int64_t kBudget = 9000;    // instructions of one unrolled loop

// How many copies stand in a row then; the trip count: no loop is left. 1: it isn't worth it.
int32_t SelectUnrollFactor(const SCIDVLoopAttr& attr) {
  const int32_t trips = attr.TripCount(), wanted = attr.loop->unrollSetting;
  if (wanted == 1 || attr.hasCalls) return 1;
  if (wanted > 1 && trips % wanted == 0) return wanted;
  const int64_t insts = attr.instCount, total = insts * trips;
  if (total <= kBudget && trips < 32) return trips;
  const double ratio = double(attr.vectorAluCount) / insts;
  if (total > kBudget && ratio > 0.9) return 1;
  const bool heavy = attr.vectorAluCount > (ratio < 0.8 ? 500 : ratio < 0.9 ? 300 : 100);
  if (!heavy && total >= 3000)
    for (int32_t factor : {13, 11, 10, 8, 7, 5, 4, 3, 2})
      if (factor * insts <= kBudget / 2 && trips % factor == 0) return factor;
  return total <= kBudget ? trips : 1;
}

}  // namespace

void UnrollLoops(Compiler* compiler) {
  if (!compiler->EnsureFacts()->loops) FindInductionVariables(compiler);
  const SCLoopFacts* facts = compiler->facts->loops;
  if (facts->loops.empty()) return;
  SCCFG* cfg = compiler->cfg;
  SCUnroller unroller(cfg);
  int64_t budget = 3 * kBudget;
  for (uint32_t i = facts->loops.size(); i-- > 0;) {
    SCIDVLoopAttr& attr = *facts->loops[i];
    int32_t factor = SelectUnrollFactor(attr);
    const int64_t growth = int64_t(factor - 1) * attr.instCount;
    if (growth > budget) factor = 1;
    else budget -= growth;
    if (factor == attr.TripCount()) unroller.UnrollFully(attr);
    else unroller.Unroll(attr, factor);
  }
  for (SCBlock* block : cfg->blocks)
    if (block->IsLoopHeader()) static_cast<WhileLoop*>(block->region)->depth = block->region->parent->GetLoopValue() + 1;
  cfg->RebuildDominatorsAndLoops();
}

}  // namespace sc
