// The order of instructions, before registers are given out.
//
// Each block is tried with several strategies. All orders are counted alike, by the cycles that they take and the
// registers that they need, and the cheapest one stays: for a block of few values that is one which loads early, for a
// block of many one that is done with a value before the next one comes.
//
//     v1 = load a              v1 = load a
//     v2 = v1 * 3              v3 = load b        both are on their way at the same time
//     v3 = load b       →      v2 = v1 * 3
//     v4 = v3 * 5              v4 = v3 * 5
//
// A block in which nothing waits keeps its order. Rows of the list strategies that can't differ, because the block has
// few loads, are tried once.
#include <math.h>

#include <algorithm>
#include <iterator>

#include "sc/analysis/movement.h"
#include "sc/analysis/private_arrays.h"
#include "sc/core/region.h"
#include "sc/core/switch_list.h"
#include "sc/opt/order/passes.h"
#include "sc/opt/order/trial.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Longer blocks are cut, since some strategies look at many instructions for each.
constexpr uint32_t kLongest = 2048;

struct Candidate {
  double cost;
  uint32_t waves;
  SCScheduleStats stats;
};

class BlockOrders {
 public:
  explicit BlockOrders(Compiler* c)
      : compiler_(c),
        scheduler_(*c->targetInfo->CreateRegisterLimits()),
        dag_(&scheduler_),
        best_(c->passArena()),
        places_(c->passArena()),
        floatModes_(c),
        changesModes_(!floatModes_.AreMetByProgram()) {
    ChooseStrategies();
  }

  void Run() {
    CutLongBlocks();
    if (compiler_->IsSwitchOn(Switch::ScheduleByLiveness)) {
      if (compiler_->IsSwitchOn(Switch::ScratchToRegisters)) arrays_ = EstimatePromotion(compiler_);
      std::fill(std::begin(hasRoom_), std::end(hasRoom_), true);
      Visit(&BlockOrders::CountForWaves);
      ChooseWaves();
    }
    Visit(&BlockOrders::Schedule);
    StoreWorstBlockCosts();
  }

 private:
  void Visit(void (BlockOrders::*block)(SCBlock*, SCScheduleTrial*)) {
    SCRegisterLiveness scalar(compiler_, true), vector(compiler_, false);
    for (FuncRegion* function : compiler_->cfg->functions) {
      isMain_ = function->isMain;
      scalar.Compute(function);
      vector.Compute(function);
      scalar.trackAll = vector.trackAll = true;
      scheduler_.sgprFloor = std::max(scheduler_.sgprFloor, scalar.highestPhysical() + 1);
      scheduler_.vgprFloor = std::max(scheduler_.vgprFloor, vector.highestPhysical() + 1);
      SCRegisterPressure pressure(compiler_, scalar, vector);
      SCScheduleTrial trial(&dag_, &pressure);
      if (changesModes_) trial.floatModes = &floatModes_;
      for (SCBlock* own : scalar.blocks()) (this->*block)(own, &trial);
    }
  }
  void ChooseStrategies();
  void CutLongBlocks();
  void CountForWaves(SCBlock* block, SCScheduleTrial* trial);
  bool LeavesRoom(const SCScheduleStats& order, uint32_t sgprs, uint32_t vgprs) const;
  void ChooseWaves();
  void BuildDAG(SCBlock* block);
  void Schedule(SCBlock* block, SCScheduleTrial* trial);
  void FindLoads();
  bool SetParams(uint32_t strategy, SCScheduleParams* params);
  Candidate Judge(const SCScheduleTrial& trial) const;
  bool IsBetterSchedule(const Candidate& candidate, const Candidate& best) const;
  bool DelayNextValues();
  void StoreWorstBlockCosts() const;

  Compiler* compiler_;
  SCScheduler& scheduler_;
  SCBlockDAGInfo dag_;
  Vector<SCInstDAGNode*> best_;
  Vector<uint32_t> places_;                  // in that order, by node
  const FloatModeNeeds floatModes_;
  const bool changesModes_;
  static constexpr uint32_t kMostWaves = 20;
  SCScheduleStats forWaves_[kMostWaves + 1] = {};      // of the whole program, with so many at once …
  SCScheduleStats besideArrays_[kMostWaves + 1] = {};  // … and private arrays in registers,
  bool hasRoom_[kMostWaves + 1];                       // if these fit
  SCPromotionEstimate arrays_;                         // what they need
  uint32_t highSgprs_ = 0, highVgprs_ = 0;             // the most that any order takes
  bool isMain_ = true;                                 // the function at hand
  uint32_t waves_ = 0;                       // that should run at once; 0: as many as each order allows
  double worst_[3] = {};                     // the highest costs of blocks
  uint32_t strategies_[StrategyCount], strategyCount_ = 0;
  bool overridden_ = false;                  // the client gives the windows of the list strategy
  uint32_t vgprsUsed_ = 0, sgprsUsed_ = 0;   // by the blocks so far
  struct {
    int32_t count, dwords;
  } loads_[SCScheduleParams::KindCount];     // of the block at hand
  SCScheduleParams tried_[StrategyCount];
  uint32_t triedCount_ = 0;
};

void BlockOrders::ChooseStrategies() {
  const uint32_t wanted = compiler_->description()->scheduleStrategy;
  auto add = [this](std::initializer_list<uint32_t> some) {
    for (uint32_t strategy : some) strategies_[strategyCount_++] = strategy;
  };
  constexpr uint32_t kNamed[] = {Identical, Identical, Group, Latency1, Latency2};
  const bool byLiveness = compiler_->IsSwitchOn(Switch::ScheduleByLiveness),
             byGroups = (wanted < SCScheduleWaveBased && kNamed[wanted] == Group) ||
                        compiler_->shaderInfo->GetMinVgprStrategyBit(SCSaveBySchedule);
  if (wanted == 0 || wanted > SCScheduleListUser || byLiveness) {
    add({Identical});
    if (byLiveness) add({Iterative});
    if (byGroups) add({Group});
    add({Latency1});
    for (uint32_t list = List1; list <= List7; ++list) add({list});
  } else if (wanted == SCScheduleWaveBased) {
    add({Identical, Iterative});
  } else if (wanted < SCScheduleWaveBased) {
    add({kNamed[wanted]});
  } else {
    add({wanted == SCScheduleListUser ? uint32_t(List1) : List1 + wanted - SCScheduleList1});
  }
  if (wanted != SCScheduleListUser) return;
  overridden_ = true;
  for (const auto& windows : compiler_->description()->scheduleWindows)
    for (uint32_t window : windows) overridden_ &= window != 0;
}

void BlockOrders::CutLongBlocks() {
  for (SCBlock* block : compiler_->cfg->blocks) {
    const uint32_t count = block->insts.Count();
    if (count <= kLongest || (block->IsLoopHeader() && block->succs.size() > 1)) continue;
    uint32_t left = count / ((count + kLongest - 1) / kLongest);
    for (SCInst* inst : block->insts) {
      const bool isBehindKill = inst->GetPrevInst() && inst->GetPrevInst()->IsKill();   // others may end there
      if (left && left-- && !isBehindKill) continue;
      if (inst->IsPhiOrMarker() || IsSccNeeded(inst)) continue;
      if (!inst->IsTerminatorLike()) compiler_->cfg->SplitBlockAt(block, inst);   // the rest has its turn next
      break;
    }
  }
}

void BlockOrders::FindLoads() {
  for (auto& loads : loads_) loads = {};
  for (const SCInstDAGNode& node : dag_.nodes) {
    const SCInst* inst = node.inst;
    if (!inst->IsLoad() && !inst->IsAtomic()) continue;
    auto& loads = loads_[inst->IsDataShare() ? SCScheduleParams::Lds
                         : inst->IsScalar()  ? SCScheduleParams::Smem
                                             : SCScheduleParams::Vmem];
    ++loads.count;
    loads.dwords += inst->GetDst() ? inst->GetDst()->Dwords() : 0;
  }
}

// False: the block has had a trial that comes to the same.
bool BlockOrders::SetParams(uint32_t strategy, SCScheduleParams* params) {
  *params = {};
  params->overridden = overridden_;
  for (uint32_t kind = 0; kind < SCScheduleParams::KindCount; ++kind) {
    const auto& windows = compiler_->description()->scheduleWindows;
    const int32_t* row = kSchedStrategies[strategy].windows[kind];
    params->burst[kind] = overridden_ ? windows[0][kind] : row[0];
    params->budget[kind] = overridden_ ? windows[1][kind] : row[1];
    if (kind == SCScheduleParams::Lds && compiler_->IsSwitchOn(Switch::SeparateLds)) params->burst[kind] = 1;
  }
  if (strategy < List1 || strategy > List7) return true;
  SCScheduleParams bounded = *params;   // more than the block has is the same as what it has
  for (uint32_t kind = 0; kind < SCScheduleParams::KindCount; ++kind) {
    bounded.burst[kind] = std::min(bounded.burst[kind], loads_[kind].count);
    bounded.budget[kind] = std::min(bounded.budget[kind], loads_[kind].dwords);
  }
  for (uint32_t i = 0; i < triedCount_; ++i)
    if (!memcmp(tried_[i].burst, bounded.burst, sizeof bounded.burst) &&
        !memcmp(tried_[i].budget, bounded.budget, sizeof bounded.budget))
      return false;
  tried_[triedCount_++] = bounded;
  return true;
}

Candidate BlockOrders::Judge(const SCScheduleTrial& trial) const {
  const SCTargetInfo* target = compiler_->targetInfo;
  Candidate candidate = {0, 0, EvaluateSchedule(trial)};
  const uint32_t vgprs =
      std::max(scheduler_.vgprFloor, SCTargetInfo::RoundUpRegs(std::max(vgprsUsed_, candidate.stats.vgprPeak), true));
  uint32_t sgprs = std::max(sgprsUsed_, candidate.stats.sgprPeak);
  if (compiler_->IsSwitchOn(Switch::SparseInterference)) sgprs += std::max(std::min(sgprs / 2, 12u), sgprs / 10);
  sgprs = std::max(scheduler_.sgprFloor, SCTargetInfo::RoundUpRegs(sgprs, false));
  candidate.waves = waves_ ? waves_ : std::min(target->WavesForRegisters(sgprs, vgprs), target->WavesForLds());
  candidate.cost = candidate.stats.Cost(compiler_, candidate.waves, scheduler_.sgprLimit, scheduler_.vgprLimit,
                                        compiler_->IsSwitchOn(Switch::ScheduleByLiveness));
  return candidate;
}

bool BlockOrders::IsBetterSchedule(const Candidate& c, const Candidate& best) const {
  uint32_t limit = compiler_->targetInfo->GetVgprBudget();
  if (const uint32_t wanted = compiler_->description()->scheduleVgprLimit) limit = std::min(limit, wanted);
  if (limit && (c.stats.vgprPeak > limit) != (best.stats.vgprPeak > limit)) return c.stats.vgprPeak <= limit;
  const double cost = fabs(c.cost), bestCost = fabs(best.cost);
  const bool tolerates = c.waves != best.waves && (compiler_->stage() == SCStagePS || compiler_->stage() == SCStageCS);
  const double tolerance = tolerates ? 1.01 : 1;
  if (bestCost > cost * tolerance) return true;
  if (cost > bestCost * tolerance) return false;
  if (c.waves != best.waves) return c.waves > best.waves;
  const uint32_t own[] = {c.stats.imageClauses, c.stats.vgprPeak, c.stats.sgprPeak, c.stats.length},
                 its[] = {best.stats.imageClauses, best.stats.vgprPeak, best.stats.sgprPeak, best.stats.length};
  return std::lexicographical_compare(own, std::end(own), its, std::end(its));
}

// ---- How many waves at once
//
// One block with many values lets few waves run, and all others could then use as many registers for nothing. So the
// program is counted as a whole: for each number of waves, every block with the order that suits it best. Where private
// arrays are to lie in registers, it is counted a second time, with orders that leave room for them.

void BlockOrders::CountForWaves(SCBlock* block, SCScheduleTrial* trial) {
  BuildDAG(block);
  if (dag_.nodes.empty()) return;
  trial->pressure->BeginBlock(dag_);
  FindLoads();
  triedCount_ = 0;
  constexpr uint32_t kCallersSgprs = 20, kCallersVgprs = 10;  // that a function finds taken
  SCScheduleStats orders[StrategyCount];
  uint32_t count = 0;
  auto run = [&](uint32_t strategy) {
    if (!SetParams(strategy, &trial->params)) return false;
    trial->Start();
    if (!kSchedStrategies[strategy].run(trial)) return false;
    orders[count] = EvaluateSchedule(*trial);
    if (!isMain_) orders[count].sgprPeak += kCallersSgprs, orders[count].vgprPeak += kCallersVgprs;
    return true;
  };
  const bool keepsOrder = block->flags & SCBlockKeepOrder;
  for (uint32_t i = 0; i < strategyCount_; ++i)
    if (strategies_[i] == Identical || (!keepsOrder && strategies_[i] != Iterative)) count += run(strategies_[i]);

  constexpr uint32_t kMostWeight = 1000;
  uint32_t weight = 1;
  for (uint32_t depth = block->GetLoopValue(); depth > 0 && weight < kMostWeight; --depth) weight *= 10;
  const SCTargetInfo* target = compiler_->targetInfo;
  for (uint32_t i = 0; i < count; ++i) {
    highSgprs_ = std::max(highSgprs_, orders[i].sgprPeak);
    highVgprs_ = std::max(highVgprs_, orders[i].vgprPeak);
  }
  const uint32_t limit = scheduler_.vgprLimit, most = std::min(target->WavesForLds(), kMostWaves);
  for (uint32_t waves = 1; waves <= most; ++waves) {
    const uint32_t vgprs = target->VgprBudgetForWaves(waves), sgprs = target->SgprBudgetForWaves(waves);
    scheduler_.vgprLimit = std::min(limit, vgprs);
    const uint32_t all = count + (!keepsOrder && run(Iterative));   // the only one that goes by the limit
    const SCScheduleStats *best = nullptr, *beside = nullptr;
    double bestCost = 0, besideCost = 0;
    for (const SCScheduleStats* order = orders; order != orders + all; ++order) {
      auto isBest = [&](const SCScheduleStats* than, double* its, uint32_t sgprsTaken, uint32_t vgprsTaken) {
        const double cost = fabs(order->Cost(compiler_, waves, sgprs - sgprsTaken, vgprs - vgprsTaken, true));
        if (than && cost >= *its) return false;
        *its = cost;
        return true;
      };
      if (isBest(best, &bestCost, 0, 0)) best = order;
      if (LeavesRoom(*order, sgprs, vgprs) && isBest(beside, &besideCost, arrays_.sgprs, arrays_.vgprs)) beside = order;
    }
    forWaves_[waves].AddWeighted(*best, weight);
    if (beside) besideArrays_[waves].AddWeighted(*beside, weight);
    else hasRoom_[waves] = false;
  }
  scheduler_.vgprLimit = limit;
}

// Whether private arrays still fit beside what the order needs.
bool BlockOrders::LeavesRoom(const SCScheduleStats& order, uint32_t sgprs, uint32_t vgprs) const {
  return arrays_.vgprs && SCTargetInfo::RoundUpRegs(order.vgprPeak, true) + arrays_.vgprs <= vgprs &&
         SCTargetInfo::RoundUpRegs(order.sgprPeak, false) + arrays_.sgprs <= sgprs;
}

// The cheapest number, or a higher one that costs hardly more. Only what doesn't fit otherwise runs alone.
void BlockOrders::ChooseWaves() {
  constexpr double kHardly = 1.01;
  const SCTargetInfo* target = compiler_->targetInfo;
  uint32_t most = std::min(target->WavesForLds(), kMostWaves);
  // More waves than fit beside the arrays, whatever the orders, would send these to memory.
  if (const uint32_t vgprs = SCTargetInfo::RoundUpRegs(highVgprs_, true) + arrays_.vgprs,
      sgprs = SCTargetInfo::RoundUpRegs(highSgprs_, false) + arrays_.sgprs;
      arrays_.vgprs && vgprs <= target->GetVgprBudget() && sgprs <= target->GetSgprBudget())
    most = std::max(1u, std::min(most, target->WavesForRegisters(sgprs, vgprs)));
  uint32_t limits[2] = {};
  double best = 1e99;
  bool keepsArrays = false;
  for (uint32_t waves = 1; waves <= most; ++waves) {
    const bool beside = arrays_.vgprs && hasRoom_[waves];
    const uint32_t vgprs = target->VgprBudgetForWaves(waves) - (beside ? arrays_.vgprs : 0),
                   sgprs = target->SgprBudgetForWaves(waves) - (beside ? arrays_.sgprs : 0);
    const double cost = (beside ? besideArrays_ : forWaves_)[waves].CostAtWaves(compiler_, waves, sgprs, vgprs);
    const bool isBetter = fabs(cost) <= best || (beside && !keepsArrays) ||
                          (waves_ == 1 && !keepsArrays && cost >= 0 && int32_t(waves) < target->GetMaxWavesPerSimd());
    if (!isBetter && fabs(cost) > best * kHardly) continue;
    if (isBetter) best = fabs(cost);
    waves_ = waves, keepsArrays = beside;
    limits[0] = sgprs, limits[1] = vgprs;
  }
  scheduler_.sgprLimit = std::min(scheduler_.sgprLimit, limits[0]);
  scheduler_.vgprLimit = std::min(scheduler_.vgprLimit, limits[1]);
}

// ---- One block

// Behind a kill, fewer lanes go on; and once the hardware has a vertex's position, it can begin with the triangle. So
// what these need comes first.
void BlockOrders::BuildDAG(SCBlock* block) {
  dag_.BuildDAG(block);
  const bool isLate = compiler_->IsSwitchOn(Switch::LatePositionExport);
  uint32_t count = 0;
  for (uint32_t i = dag_.nodes.size(); i--;) {
    SCInstDAGNode& node = dag_.nodes[i];
    const SCOperand* target = node.inst->IsExport() ? node.inst->GetDst() : nullptr;
    bool isEarly = node.inst->IsKill() || (target && target->kind == kind::PositionTarget && !isLate);
    for (const SCDAGEdge& edge : node.succs) isEarly |= edge.node->listed;
    node.listed = isEarly;
    count += isEarly;
  }
  if (!count || block->flags & SCBlockKeepOrder) return;
  best_.Clear();
  for (const bool early : {true, false})
    for (SCInstDAGNode& node : dag_.nodes)
      if (node.listed == early) best_.PushBack(&node);
  dag_.ApplyOrder(best_);
  dag_.BuildDAG(block);
}

void BlockOrders::Schedule(SCBlock* block, SCScheduleTrial* trial) {
  if (compiler_->shaderInfo->GetMinVgprStrategyBit(SCSaveMergedDefinitions)) MergeDefinitions(block);
  BuildDAG(block);
  if (dag_.nodes.empty()) return;
  trial->pressure->BeginBlock(dag_);
  FindLoads();
  triedCount_ = 0;
  Candidate best = {};
  uint32_t bestStrategy = Identical;
  bool found = false;
  for (uint32_t i = 0; i < strategyCount_; ++i) {
    const uint32_t strategy = block->flags & SCBlockKeepOrder ? uint32_t(Identical) : strategies_[i];
    if (!SetParams(strategy, &trial->params)) continue;
    trial->Start();
    if (!kSchedStrategies[strategy].run(trial)) continue;
    const Candidate candidate = Judge(*trial);
    if (!found || IsBetterSchedule(candidate, best)) {
      best = candidate;
      bestStrategy = strategy;
      best_.Clear();
      for (SCInstDAGNode* node : trial->order) best_.PushBack(node);
    }
    found = true;
    if (block->flags & SCBlockKeepOrder || (strategy == Identical && !trial->stallCycles)) break;
  }
  vgprsUsed_ = std::max(vgprsUsed_, best.stats.vgprPeak);
  sgprsUsed_ = std::max(sgprsUsed_, best.stats.sgprPeak);
  double cost = fabs(best.cost);
  for (double& worst : worst_)
    if (cost > worst) std::swap(cost, worst);
  if (block->flags & SCBlockKeepOrder) return;
  if (DelayNextValues() || bestStrategy != Identical) dag_.ApplyOrder(best_);
  const bool byGroups = compiler_->IsSwitchOn(Switch::ScheduleByGroups) && bestStrategy != Identical &&
                        (bestStrategy < List1 || bestStrategy > List7);
  // What doesn't fit into registers is stored: wide values at once, their parts one by one.
  const bool placesDefinitions =
      vgprsUsed_ <= compiler_->targetInfo->GetVgprBudget() && sgprsUsed_ <= compiler_->targetInfo->GetSgprBudget();
  // Where loads may be tried again, register allocation marks clauses of its own.
  if (!compiler_->IsSwitchOn(Switch::MemoryForQuorlan) && !compiler_->IsSwitchOn(Switch::Xnack))
    MarkClauses(&dag_, byGroups, placesDefinitions);
  if (placesDefinitions) PlaceDefinitions(&dag_, byGroups);
}

// What a phi's value becomes in the next round can have its register, if it is computed behind the value's last reader:
//
//     v1 = PHI v0, v2
//     v2 = V_ADD_U32 v1, 4           v3 = load v1
//     v3 = load v1              →    v2 = V_ADD_U32 v1, 4         needs no move
//
bool BlockOrders::DelayNextValues() {
  bool moved = false;
  places_.Resize(best_.size());
  for (uint32_t i = 0; i < best_.size(); ++i) places_[best_[i]->index] = i;
  for (uint32_t i = best_.size(); i-- > 0;) {
    const SCInstDAGNode* next = best_[i];
    if (!next->inst->IsAlu() || next->inst->GetNumDsts() != 1 || !next->inst->GetDst()) continue;
    uint32_t last = i;
    for (const SCUse& use : next->inst->GetDst()->uses)
      if (use.inst->IsPhi() && use.inst->GetDst() && use.inst->block->IsLoopHeader())
        for (const SCUse& read : use.inst->GetDst()->uses)
          if (const SCInstDAGNode* reader = dag_.NodeOf(read.inst)) last = std::max(last, places_[reader->index]);
    for (const SCDAGEdge& edge : next->succs)
      if (places_[edge.node->index] <= last) last = i;
    if (last == i) continue;
    std::rotate(best_.begin() + i, best_.begin() + i + 1, best_.begin() + last + 1);
    for (uint32_t k = i; k <= last; ++k) places_[best_[k]->index] = k;
    moved = true;
  }
  return moved;
}

void BlockOrders::StoreWorstBlockCosts() const {
  if (ShaderStats* stats = compiler_->shaderInfo->stats)
    std::copy(std::begin(worst_), std::end(worst_), stats->scheduleScores);
}

}  // namespace

void SCSchedulePreRA(Compiler* compiler) { BlockOrders(compiler).Run(); }

// With registers given out, only waits are left to be filled. The program's start stays as it is: there, registers
// still hold what the hardware has put into them.
void SCSchedulePostRA(Compiler* compiler) {
  constexpr uint32_t kWaves = 2;   // that share the units, in the cost of an order
  SCBlockDAGInfo dag(compiler->targetInfo->CreateRegisterLimits());
  SCScheduleTrial trial(&dag, nullptr);
  for (SCBlock* block : compiler->cfg->blocks) {
    if (block->IsMainEntry() || block->flags & SCBlockKeepOrder) continue;
    FixClauseMarkersPostRA(block);
    dag.BuildDAG(block);
    trial.Start();
    kSchedStrategies[Identical].run(&trial);
    if (!trial.stallCycles) continue;
    const double cost = EvaluateSchedule(trial).Cost(compiler, kWaves, 0, 0, false);
    trial.Start();
    ScheduleLatencyPostRA(&trial);
    if (EvaluateSchedule(trial).Cost(compiler, kWaves, 0, 0, false) < cost) dag.ApplyOrder(trial.order);
  }
}

}  // namespace sc
