// Copies the bodies of loops whose rounds are known, so that fewer tests are made, or none.
//
// The number of copies depends on how much code that makes, and on what suits the loop: with eight copies `i & 7` is a
// constant in each of them.
#include <stdlib.h>

#include <initializer_list>

#include "sc/core/bitset.h"
#include "sc/opt/loops/loops.h"
#include "sc/opt/loops/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr int64_t kBudget = 9000;  // instructions of one unrolled loop

uint32_t GreatestCommonDivisor(uint32_t a, uint32_t b) {
  while (b) {
    const uint32_t rest = a % b;
    a = b, b = rest;
  }
  return a;
}

// So many copies that the masked or divided counter is a constant in each; 0: there is no such number.
int32_t AlignFactorOf(const SCInst* inst, uint32_t step) {
  const bool divides = inst->opcode == op::V_MOD_I32 || inst->opcode == op::V_MOD_U32;
  const bool masks = inst->opcode == op::V_AND_B32 || inst->opcode == op::S_AND_B32;
  const SCOperand* constant = divides || masks ? inst->GetSrc(1) : nullptr;
  if (masks && !constant->IsImm()) constant = inst->GetSrc(0);
  if (!constant || !constant->IsImm() || !step || !constant->immLow || constant->immLow > 0x3FFFFFFF) return 0;
  uint32_t period = constant->immLow;
  if (masks)
    for (period = 1; period <= constant->immLow;) period *= 2;
  const uint32_t copies = period / GreatestCommonDivisor(period, step);
  return copies <= 8 ? copies : 0;
}

// Arrays in private memory become registers where their places are known.
bool ReadsPrivateMemory(const SCInst* inst) {
  if (!inst->IsLoad()) return false;
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->kind == kind::ScratchGlobalState) return true;
  return false;
}

// What in the loop depends on its counters.
void CollectLoopStats(SCIDVLoopAttr* attr) {
  attr->alignFactor = -1, attr->ivBranches = 0, attr->zeroStride = false;
  const SCBlock *header = attr->loop->entry, *latch = attr->loop->latch;
  Compiler* compiler = header->compiler();
  const uint32_t back = header->GetPredIndex(latch);
  HashMap<const SCInst*, uint32_t, IdTraits> steps(compiler->passArena(),
                                                   64);  // of counters and their sums; ~0: others
  constexpr uint32_t kNoStep = ~0u;
  for (const SCInst* phi : header->insts) {
    if (!phi->IsPhi()) break;
    const SCIDVPhiAttr counter = FindStep(phi, phi->src(back));
    if (counter.elementSize && counter.step) steps.SetPair(phi, llabs(counter.step));
  }
  for (const SCBlock* block = header;; block = block->GetNextBlock()) {
    for (const SCInst* inst : block->insts) {
      if (inst->IsPhi()) continue;
      uint32_t step = 0;
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        if (const SCInst* def = inst->GetSrcDefInst(i))
          if (const uint32_t other = steps.Lookup(def)) step = step ? kNoStep : other;
      int32_t factor = step && step != kNoStep ? AlignFactorOf(inst, step) : 0;
      if (step) {
        const bool isSum = inst->opcode == op::V_ADD_U32 || inst->opcode == op::V_ADD_I32;
        if (inst->IsAluOrCopy()) steps.SetPair(inst, isSum ? step : kNoStep);
        const bool isIndexed = inst->opcode >= op::V_MOVRELD_B32 && inst->opcode <= op::V_MOVRELS_B32;
        if (isIndexed || ReadsPrivateMemory(inst)) attr->zeroStride = true;
        const bool isExit = inst == attr->exitBranch || inst == attr->exitBranch->GetSrcDefInst(0);
        if (!isExit && (inst->IsCompare() || inst->IsControlFlow())) ++attr->ivBranches;
      }
      // Two copies of an operation on halves become one on pairs.
      if ((!factor || factor % 2) && compiler->targetInfo->Get32BitOpcode(inst->opcode, true) != op::Absent)
        factor = factor ? 2 * factor : 2;
      if (!factor) continue;
      if (attr->alignFactor < 0) attr->alignFactor = 1;
      attr->alignFactor *= factor / GreatestCommonDivisor(attr->alignFactor, factor);
    }
    if (block == latch) return;
  }
}

// How many copies stand in a row then; the trip count: no loop is left. 1: it isn't worth it. `isInBusyLoop`: one
// around this one does little else, and its counters decide or choose places, too.
int32_t SelectUnrollFactor(const SCIDVLoopAttr& attr, bool isInBusyLoop) {
  const int32_t trips = attr.TripCount(), wanted = attr.loop->unrollSetting;
  if (!trips) return 0;
  if (wanted > 1 && trips % wanted == 0) return wanted;
  const int64_t insts = attr.instCount, total = insts * trips;
  int32_t align = attr.alignFactor;
  if (align >= 1 && trips > align && trips % align == 0) {
    const int32_t limit = attr.ivBranches ? 4000 : 1000;
    int32_t rest = trips / align;
    if (insts * align < limit)
      for (int32_t prime : {2, 3, 5, 7, 11, 13, 17, 19})
        for (; rest % prime == 0; align *= prime, rest /= prime)
          if (insts * align * prime >= limit) return align;
    return align;
  }
  const bool decides = attr.ivBranches && insts / attr.ivBranches < 100, isBusy = decides || isInBusyLoop;
  const int64_t budget = decides ? 3 * kBudget : attr.zeroStride && !isBusy ? 2 * kBudget : kBudget;
  if (total <= budget && (trips < 32 || isBusy)) return trips;
  const double ratio = double(attr.vectorAluCount) / insts;
  if (total > budget && ratio > 0.9) return 1;
  const bool heavy = attr.vectorAluCount > (ratio < 0.8 ? 500 : ratio < 0.9 ? 300 : 100);
  if (!heavy && total >= 3000 && !attr.zeroStride)
    for (int32_t factor : {13, 11, 10, 8, 7, 5, 4, 3, 2})
      if (factor * insts <= budget / 2 && trips % factor == 0) return factor;
  return total <= budget ? trips : 1;
}

}  // namespace

void UnrollLoops(Compiler* compiler) {
  if (!compiler->EnsureFacts()->loops) FindInductionVariables(compiler);
  const SCLoopFacts* facts = compiler->facts->loops;
  if (facts->loops.empty()) return;
  SCCFG* cfg = compiler->cfg;
  SCUnroller unroller(cfg);
  int64_t budget = 3 * kBudget;                                                  // of the whole program
  HashMap<const CFRegion*, int32_t, IdTraits> grown(compiler->passArena(), 16);  // by what copies inside have added
  HashMap<const CFRegion*, const SCIDVLoopAttr*, IdTraits> known(compiler->passArena(), 16);
  for (SCIDVLoopAttr* attr : facts->loops) {
    if (attr->instCount <= budget) CollectLoopStats(attr);
    known.SetPair(attr->loop, attr);
  }
  const auto isInBusyLoop = [&known](const SCIDVLoopAttr& inner) {
    for (const CFRegion* around = inner.loop->parent; around; around = around->parent)
      if (const SCIDVLoopAttr* outer = around->IsWhileLoop() ? known.Lookup(around) : nullptr)
        if ((outer->ivBranches || outer->zeroStride) && outer->instCount < 2 * inner.instCount) return true;
    return false;
  };
  for (uint32_t i = facts->loops.size(); i-- > 0;) {                             // inner ones first
    SCIDVLoopAttr& attr = *facts->loops[i];
    const int32_t growth = grown.Lookup(attr.loop);
    attr.instCount += growth;
    if (growth && attr.instCount <= budget) CollectLoopStats(&attr);
    int32_t factor = 1;
    if (attr.loop->unrollSetting != 1 && attr.instCount <= budget)
      factor = SelectUnrollFactor(attr, isInBusyLoop(attr));
    const int64_t added = int64_t(factor - 1) * attr.instCount;
    if (added > budget) factor = 1;
    else budget -= added;
    for (const CFRegion* around = attr.loop->parent; around && factor > 1; around = around->parent)
      if (around->IsWhileLoop()) grown.SetPair(around, grown.Lookup(around) + added);
    if (factor == attr.TripCount()) unroller.UnrollFully(attr);
    else unroller.Unroll(attr, factor);
  }
  unroller.CutOneWayIfs();
  for (SCBlock* block : cfg->blocks)
    if (block->IsLoopHeader())
      static_cast<WhileLoop*>(block->region)->depth = block->region->parent->GetLoopValue() + 1;
  cfg->RebuildDominatorsAndLoops();
}

}  // namespace sc
