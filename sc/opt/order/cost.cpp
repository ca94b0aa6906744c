// What an order costs: cycles in which a unit is busy, cycles in which the wave waits,
// and how many waves fit beside it.
//
// Waves share the units. While one waits, others work: so waiting counts by the number of waves, and work in the
// busiest unit counts in full. Registers beyond the budget would go to memory, and cost as much as that takes.
#include <math.h>

#include <algorithm>
#include <iterator>
#include <numeric>

#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/order/trial.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {


uint32_t Granule(double cycles) { return (uint32_t(cycles) + 3) & ~3u; }

// Of a copy between registers of one file.
uint32_t CopiedDwords(const SCInst* inst) {
  const SCOperand* from = inst->GetSrc(0);
  return from && !from->IsConstant() ? inst->src(0).Dwords() : 0;
}

// Operations that want different modes take a change of it between them.
uint32_t CountModeChanges(const SCScheduleTrial& trial) {
  uint32_t changes = 0;
  const SCInstVectorAlu* last = nullptr;
  SCTargetInfo::FloatMode now = trial.floatModes->program;
  for (const SCInstDAGNode* node : trial.order) {
    const SCInstVectorAlu* inst = node->inst->AsVectorAlu();
    if (!inst || !trial.floatModes->IsSensitive(inst)) continue;
    SCTargetInfo::FloatMode wanted = now;
    trial.floatModes->Apply(inst, wanted);
    changes += last && !FloatModeNeeds::Equal(wanted, now);
    now = wanted, last = inst;
  }
  return changes;
}

// What moves to the phis of the next blocks take.
void CountPhiMoves(const SCBlock* block, SCScheduleStats* stats) {
  for (const SCBlock* next : block->succs) {
    const int32_t way = next->GetPredIndex(block);
    for (const SCInst* phi = next->GetFirstInst(); phi && phi->IsPhi(); phi = phi->GetNextInst()) {
      const SCOperand *to = phi->GetDst(), *from = phi->GetSrc(way);
      if (to->IsSpecialRegKind()) continue;
      const uint32_t dwords = to->Dwords();
      (to->IsVectorRegister() ? stats->vectorAluCycles : stats->scalarAluCycles) += dwords;
      if (from && to->IsVectorRegister() == from->IsVectorRegister() && !from->IsConstant())
        (to->IsVectorRegister() ? stats->vectorCopyDwords : stats->scalarCopyDwords) += dwords;
    }
  }
}

}  // namespace

SCScheduleStats EvaluateSchedule(const SCScheduleTrial& trial) {
  SCScheduleStats stats = {};
  if (trial.pressure) {
    stats.vgprPeak = trial.pressure->peak[VectorFile];
    stats.sgprPeak = trial.pressure->peak[ScalarFile];
  }
  const uint32_t granule = trial.dag->compiler->targetInfo->GetBaseCost();
  uint32_t stall = trial.stallCycles, mark = 0;
  double weight = 1, decayed = 0;   // behind a kill, fewer waves go on
  const SCInst* imageBefore = nullptr;
  for (const SCInstDAGNode* node : trial.order) {
    const SCInst* inst = node->inst;
    const uint32_t cycles = node->issueCycles;
    if (inst->IsVector()) {
      if (inst->IsAlu()) {
        stats.vectorAluCycles += cycles;
        if (inst->opcode == op::V_MOV_B32 || inst->opcode == op::V_MOV_B64)
          stats.vectorCopyDwords += CopiedDwords(inst);
      } else if (inst->IsMemory()) {
        stats.vectorMemCycles += cycles;
        stats.imageClauses += inst->IsImage() && !(imageBefore && SCSchedSimilarImageLoads(imageBefore, inst));
      } else if (inst->IsDataShare()) {
        (inst->As<SCInstDataShare>()->gds ? stats.exportCycles : stats.ldsCycles) += cycles;
      } else {
        (inst->IsExport() ? stats.exportCycles : stats.scalarOtherCycles) += cycles;
      }
    } else if (inst->IsScalar()) {
      if (!inst->IsAlu() && !inst->IsMemory()) stats.scalarOtherCycles += cycles;
      else stats.scalarAluCycles += cycles;
      if (inst->opcode == op::S_MOV_B32 || inst->opcode == op::S_MOV_B64) stats.scalarCopyDwords += CopiedDwords(inst);
      if (inst->IsMemory()) stats.scalarMemSlots += granule;
      if (inst->IsMemory() && inst->IsLoad() && inst->GetDst()) {
        uint32_t readers = 0;
        for (const SCDAGEdge& edge : node->succs) readers += edge.kind == SCDAGEdgeKind::Data;
        stats.scalarLoadFanout += readers > 1 ? inst->GetDst()->Dwords() * (readers - 1) : 0;
      }
    } else if (inst->IsControlFlow()) {
      stats.branchCycles += 8;
    } else if (inst->IsKill()) {
      decayed += (node->issueCycle - mark) * weight;
      weight *= 0.8;
      mark = node->issueCycle;
    } else if (inst->opcode == op::MERGE && inst->GetDst()) {
      (inst->GetDst()->IsVectorRegister() ? stats.vectorCopyDwords : stats.scalarCopyDwords) +=
          inst->GetDst()->Dwords();
    }
    imageBefore = inst->IsImage() && inst->IsLoad() ? inst : nullptr;
  }
  if (trial.floatModes) {
    const uint32_t changes = CountModeChanges(trial);
    stats.vectorAluCycles += 2 * granule * changes;
    stats.scalarAluCycles += granule * changes;
  }
  uint32_t end = trial.cycle;
  auto wait = [&](uint32_t until) {
    if (end < until) stall += until - end, end = until;
  };
  if (trial.lastVectorLoad) wait(trial.lastVectorLoad + 320);
  if (trial.dag->block->IsLoopLatch()) wait(trial.cycle + 8);
  CountPhiMoves(trial.dag->block, &stats);
  const double f = end ? ((end - mark) * weight + decayed) / end : 1;
  for (uint32_t* count : {&stats.vectorAluCycles, &stats.vectorMemCycles, &stats.ldsCycles, &stats.exportCycles,
                          &stats.scalarAluCycles, &stats.scalarOtherCycles, &stats.branchCycles})
    *count = Granule(*count * f);
  stats.stallCycles = Granule(stall * f);
  stats.length = end;
  return stats;
}

void SCScheduleStats::AddWeighted(const SCScheduleStats& other, uint32_t weight) {
  constexpr uint32_t SCScheduleStats::*kSums[] = {
      &SCScheduleStats::vectorAluCycles,   &SCScheduleStats::vectorMemCycles,  &SCScheduleStats::ldsCycles,
      &SCScheduleStats::exportCycles,      &SCScheduleStats::scalarAluCycles,  &SCScheduleStats::scalarOtherCycles,
      &SCScheduleStats::branchCycles,      &SCScheduleStats::scalarMemSlots,   &SCScheduleStats::scalarLoadFanout,
      &SCScheduleStats::stallCycles,       &SCScheduleStats::vectorCopyDwords, &SCScheduleStats::scalarCopyDwords,
      &SCScheduleStats::imageClauses,      &SCScheduleStats::length};
  for (uint32_t SCScheduleStats::*sum : kSums) this->*sum += other.*sum * weight;
  vgprPeak = std::max(vgprPeak, other.vgprPeak);
  sgprPeak = std::max(sgprPeak, other.sgprPeak);
}

namespace {

uint32_t Over(uint32_t peak, uint32_t budget) { return peak > budget ? peak - budget : 0; }

// Rounding up leaves registers that copies may do without: the share of them that is really lost.
double LostShare(uint32_t room, uint32_t peak, uint32_t budget) {
  const uint32_t free = budget > peak ? budget - peak : 0;
  return room > free ? double(room - free) / room : 0;
}

// Each unit works for one wave at a time, so waves take turns: no more than the busiest unit's load for all, while the
// others find room beside it, and else an equal share of the whole.
double BusiestUnit(const uint32_t* loads, uint32_t count, uint32_t waves) {
  return std::max<double>(*std::max_element(loads, loads + count), std::accumulate(loads, loads + count, 0.0) / waves);
}

}  // namespace

double SCScheduleStats::Cost(Compiler* c, uint32_t waves, uint32_t sgprBudget, uint32_t vgprBudget, bool full) const {
  if (c->shaderInfo->GetMinVgprStrategyBit(SCSaveBySchedule)) return double(vgprPeak) * 16384 + stallCycles;
  const SCTargetInfo* target = c->targetInfo;
  waves = std::max(waves, 1u);
  if (!full) {
    const uint32_t vgprs = vgprBudget ? vgprBudget - std::min(vgprBudget, 16u) : target->VgprBudgetForWaves(waves);
    const uint32_t sgprs = sgprBudget ? sgprBudget - std::min(sgprBudget, 16u) : target->SgprBudgetForWaves(waves);
    const double vector = vectorAluCycles + vectorMemCycles + ldsCycles + exportCycles,
                 scalar = scalarAluCycles + scalarOtherCycles + 32.0 * Over(sgprPeak, sgprs),
                 waits = stallCycles + 800.0 * Over(vgprPeak, vgprs);
    return waves > 1 ? std::max(vector, scalar) + waits / waves : vector + scalar + waits;
  }
  return FullCost(c, waves, sgprBudget, vgprBudget, false);
}

double SCScheduleStats::CostAtWaves(Compiler* c, uint32_t waves, uint32_t sgprBudget, uint32_t vgprBudget) const {
  if (c->shaderInfo->GetMinVgprStrategyBit(SCSaveBySchedule)) return Cost(c, waves, sgprBudget, vgprBudget, true);
  return FullCost(c, waves, sgprBudget, vgprBudget, true);
}

double SCScheduleStats::FullCost(Compiler* c, uint32_t waves, uint32_t sgprBudget, uint32_t vgprBudget,
                                 bool ofProgram) const {
  const SCTargetInfo* target = c->targetInfo;
  const uint32_t vgprs = vgprBudget ? vgprBudget : target->VgprBudgetForWaves(waves);
  const uint32_t sgprs = sgprBudget ? sgprBudget : target->SgprBudgetForWaves(waves);
  uint32_t loads[] = {vectorAluCycles,  vectorMemCycles,   ldsCycles,   exportCycles,
                      scalarAluCycles,  scalarOtherCycles, branchCycles};
  auto change = [ofProgram](uint32_t* cycles, double by) {
    const double changed = std::max(0.0, *cycles + trunc(by));
    *cycles = ofProgram ? uint32_t(changed) : Granule(changed);
  };
  const uint32_t sgprsOver = Over(sgprPeak, sgprs);
  // Scalar registers beyond the budget go to lanes of vector registers.
  const uint32_t vgprsNeeded = vgprPeak + (ofProgram ? (sgprsOver + 63) / 64 : 0);
  const uint32_t roundedVgprs = SCTargetInfo::RoundUpRegs(vgprPeak, true);
  if (roundedVgprs > vgprPeak)
    change(&loads[0], (pow(LostShare(roundedVgprs - vgprPeak, vgprsNeeded, vgprs), 2) - 1) * vectorCopyDwords);
  double waits = stallCycles + 800.0 * Over(vgprsNeeded, vgprs);
  const bool pads = c->IsSwitchOn(Switch::SparseInterference);
  const uint32_t padded = sgprPeak + (pads ? std::max(std::min(sgprPeak / 2, 12u), sgprs / 10) : 0);
  const uint32_t roundedSgprs = SCTargetInfo::RoundUpRegs(padded, false);
  if (roundedSgprs > sgprPeak) {
    const double lost = pow(LostShare(roundedSgprs - sgprPeak, sgprPeak, sgprs), 2);
    change(&loads[4], (lost - 1) * scalarCopyDwords);
    if (scalarMemSlots) waits += scalarLoadFanout / scalarMemSlots * lost * 16;
  }
  loads[0] += 32 * sgprsOver;
  const double work = BusiestUnit(loads, std::size(loads), waves);
  // While one wave waits, the others work: only what all of them together can't fill is left.
  if (ofProgram && waits) {
    const double idle = waits / (work + waits);
    waits = std::max(0.0, waits - (waves - 1) * work * (1 - pow(idle, waves - 1)));
  }
  const bool alike = c->stage() == SCStagePS || c->stage() == SCStageCS;   // waves that do the same at the same time
  const double cost = waits / (alike ? waves : std::min(waves, 2u)) + work;
  return (waves == 1 ? 1.1 : 1) * (vgprsNeeded > vgprs ? -cost : cost);
}

}  // namespace sc
