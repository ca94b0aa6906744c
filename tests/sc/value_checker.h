// Follows every value through code with registers: whoever reads one must find it where it was left, on all ways.
//
// Operands still say which value is meant. For each register we keep the values that it holds: its last writer's, and,
// behind a move, those of the register that it was copied from. Where ways meet, what all of them have is left. So two
// values that are alive at once and share a register show as a value that its reader doesn't find.
#pragma once

#include <algorithm>
#include <map>
#include <set>

#include "sc/core/shader_info.h"
#include "sc/core/text.h"
#include "sc/regalloc/constraints.h"

namespace sctest {

class ValueChecker {
 public:
  explicit ValueChecker(const sc::SCCFG* cfg) : cfg_(cfg) {}

  std::string Run() {  // what is wrong first, or nothing
    for (bool changed = true; changed;) {
      changed = false;
      for (const sc::SCBlock* block : cfg_->blocks) {
        State now = Enter(block);
        for (const sc::SCInst* inst : block->insts) Follow(inst, now);
        State& end = atEnd_[block];
        changed |= !visited_.count(block) || end != now;
        visited_.insert(block);
        end = now;
      }
      if (changed) problem_.clear();  // it may have been too early to tell
    }
    return problem_;
  }

 private:
  using Value = std::pair<const sc::SCOperand*, uint32_t>;  // and its dword
  using State = std::map<uint32_t, std::set<Value>>;        // by register; scalar ones from 256 on

  static bool HasRegister(const sc::SCOperand* operand) {
    return operand && (operand->kind == sc::kind::Vgpr || operand->kind == sc::kind::Sgpr);
  }
  static uint32_t RegisterOf(const sc::SCOperand* operand) {
    return operand->reg + (operand->kind == sc::kind::Sgpr ? 256 : 0);
  }
  static bool IsDefined(const sc::SCOperand* operand) {
    return HasRegister(operand) && operand->def && operand->def->opcode != sc::op::UNDEFINED;
  }
  void Report(const sc::SCInst* inst, const std::string& what) {
    if (problem_.empty()) problem_ = "b" + std::to_string(inst->block->id) + ": " + sc::PrintInst(inst) + ": " + what;
  }
  bool Holds(const State& state, uint32_t reg, const Value& value) const {
    auto found = state.find(reg);
    return found != state.end() && found->second.count(value);
  }

  State Enter(const sc::SCBlock* block) {
    State state;
    bool first = true;
    auto join = [&](const sc::SCBlock* from, bool scalarsOnly) {
      if (!visited_.count(from)) return;
      State other = atEnd_[from];
      const int32_t edge = block->GetPredIndex(from);
      for (const sc::SCInst* phi : block->insts) {
        if (!phi->IsPhi() || edge < 0) break;
        const sc::SCSource& source = phi->src(edge);
        if (!HasRegister(phi->GetDst())) continue;
        for (uint32_t d = 0; d < phi->GetDst()->size / 4u; ++d) {
          const uint32_t reg = RegisterOf(phi->GetDst()) + d;
          if (!IsDefined(source.opnd) || Holds(other, reg, {source.opnd, source.subloc / 4 + d}))
            arriving_[reg].insert({phi->GetDst(), d});
        }
      }
      for (auto& [reg, values] : arriving_) other[reg].insert(values.begin(), values.end());
      arriving_.clear();
      if (first) {
        state = other;
      } else {
        for (auto& [reg, values] : state) {
          if (scalarsOnly && reg < 256) continue;
          std::set<Value> both;
          for (const Value& value : values)
            if (Holds(other, reg, value)) both.insert(value);
          values = both;
        }
      }
      first = false;
    };
    for (const sc::SCBlock* from : block->preds) join(from, false);
    for (const sc::SCBlock* from : block->extraPreds) join(from, true);
    return state;
  }

  void Follow(const sc::SCInst* inst, State& state) {
    using namespace sc;
    if (inst->IsPhi()) return;
    uint32_t dword = 0;
    for (const SCSource& source : inst->srcs()) {
      for (uint32_t d = 0; d < (source.size + 3u) / 4; ++d, ++dword) {
        if (!IsDefined(source.opnd)) continue;
        // A merge comes behind its moves: its parts are in its own registers.
        const uint32_t reg = inst->opcode == op::MERGE ? RegisterOf(inst->GetDst()) + dword
                                                       : RegisterOf(source.opnd) + source.subloc / 4 + d;
        if (!Holds(state, reg, {source.opnd, source.subloc / 4 + d}))
          Report(inst, "another value in register " + std::to_string(reg));
      }
    }
    const bool moves = inst->opcode == op::V_MOV_B32 || inst->opcode == op::S_MOV_B32;
    std::set<Value> moved;
    if (moves && HasRegister(inst->GetSrc(0))) moved = state[RegisterOf(inst->GetSrc(0)) + inst->src(0).subloc / 4];
    if (inst->opcode == op::V_SWAP_B32)
      std::swap(state[RegisterOf(inst->GetDst())], state[RegisterOf(inst->GetDst(1))]);
    // Three exclusive-ors do the same: behind the last one, both values are there again.
    if (const SCInst *second = inst->GetNextInst(), *third = second ? second->GetNextInst() : nullptr;
        third && AreExchange(inst, second, third))
      exchanged_ = {state[RegisterOf(second->GetDst())], state[RegisterOf(inst->GetDst())]};
    if (const SCInst *second = inst->GetPrevInst(), *first = second ? second->GetPrevInst() : nullptr;
        first && AreExchange(first, second, inst)) {
      moved = exchanged_.first;
      state[RegisterOf(second->GetDst())] = exchanged_.second;
      state[RegisterOf(second->GetDst())].insert({second->GetDst(), 0});
    }
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      const SCOperand* result = inst->GetDst(i);
      if (!HasRegister(result)) continue;
      const bool vector = result->kind == kind::Vgpr;
      const SCShaderInfo* info = cfg_->compiler->shaderInfo;
      const uint32_t dwords = (result->size + 3) / 4;
      if (result->reg + dwords > (vector ? info->numVgprs : info->numSgprs))
        Report(inst, "beyond the registers it has");
      if (result->reg % RegisterAlignment(vector, dwords)) Report(inst, "badly aligned");
      for (uint32_t d = 0; d < dwords; ++d) {
        std::set<Value>& values = state[RegisterOf(result) + d];
        const bool isSame = std::any_of(moved.begin(), moved.end(), [&](const Value& v) { return values.count(v); });
        if (isSame) values.insert(moved.begin(), moved.end());  // the register holds that already
        else if (inst->opcode != op::MERGE && inst->opcode != op::V_SWAP_B32) values = moved;
        values.insert({result, d});
      }
    }
  }

  static bool AreExchange(const sc::SCInst* first, const sc::SCInst* second, const sc::SCInst* third) {
    for (const sc::SCInst* inst : {first, second, third})
      if (inst->opcode != sc::op::V_XOR_B32 && inst->opcode != sc::op::S_XOR_B32) return false;
    return second->GetSrc(0) == first->GetDst() && third->GetSrc(0) == first->GetDst() &&
           third->GetSrc(1) == second->GetDst() && HasRegister(first->GetDst());
  }

  const sc::SCCFG* cfg_;
  std::pair<std::set<Value>, std::set<Value>> exchanged_;  // what the second and the first register held
  std::map<const sc::SCBlock*, State> atEnd_;
  std::set<const sc::SCBlock*> visited_;
  State arriving_;
  std::string problem_;
};

}  // namespace sctest
