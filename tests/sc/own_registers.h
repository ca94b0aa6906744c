// Runs machine-level code before registers are allocated: every value gets a register of its own, so the fixture needs
// to know nothing of lifetimes. That takes small programs, whose branches test what the hardware has: EXEC, VCC, SCC.
//
//     ComputeShader shader(family);
//     shader.Read("v1 = V_ADD_CO_U32 v[0], 5 …");
//     GiveOwnRegisters(&shader.compiler);
//     ASSERT_TRUE(shader.Assemble());
//     Executor run(family, shader.client.code);
//
// Registers that the code names itself (v[0]) stay, and no value gets them.
#pragma once

#include <gtest/gtest.h>

#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/regalloc/constraints.h"

namespace sctest {

class OwnRegisters {
 public:
  explicit OwnRegisters(sc::Compiler* compiler) : compiler_(compiler), cfg_(compiler->cfg) {}

  void Run() {
    using namespace sc;
    CountNamedRegisters();
    std::vector<SCInst*> insts;
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) insts.push_back(inst);
    for (SCInst* inst : insts)
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
        const int32_t shared = i ? -1 : GetSharedSrcIndex(inst);   // may be wider, as that of a compare and swap
        if (SCOperand* dst = inst->GetDst(i))
          GiveRegister(dst, std::max<uint32_t>(dst->size, shared < 0 ? 0 : inst->src(shared).size));
      }
    for (SCInst* inst : insts) {
      PassThroughM0(inst);
      ShareRegister(inst);
      if (inst->IsPhi()) LowerPhi(inst);
      if (inst->opcode == op::MERGE) {
        uint32_t dword = 0;
        for (const SCSource& source : inst->srcs())
          for (uint32_t i = 0; i < (source.size + 3u) / 4; ++i, ++dword)
            inst->block->InsertBefore(inst, Move(*inst->GetDst(), dword, source, i));
      }
    }
  }

 private:
  void CountNamedRegisters() {
    auto count = [this](const sc::SCOperand* operand, uint32_t subloc) {
      if (!operand || (operand->kind != sc::kind::Vgpr && operand->kind != sc::kind::Sgpr)) return;
      uint32_t& next = next_[operand->kind == sc::kind::Vgpr];
      next = std::max(next, operand->reg + subloc / 4 + (operand->size + 3) / 4);
    };
    for (sc::SCBlock* block : cfg_->blocks)
      for (sc::SCInst* inst : block->insts) {
        for (const sc::SCSource& source : inst->srcs()) count(source.opnd, 0);
        for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
          count(inst->GetDst(i), 0);
          if (inst->GetDst(i)) m0Temps_ += inst->GetDst(i)->kind == sc::kind::M0Temp;
        }
      }
  }

  void GiveRegister(sc::SCOperand* value, uint32_t size) {
    using namespace sc;
    if (value->kind == kind::FixedVector) {
      if (fixed_ < 0) fixed_ = next_[1], next_[1] += kFixed;
      EXPECT_LE(value->reg + value->size / 4, kFixed);
      value->kind = kind::Vgpr, value->reg += fixed_;
    }
    if (value->kind < kind::VectorTemp || value->kind > kind::M0Temp) return;
    if (value->kind == kind::M0Temp && m0Temps_ == 1) {
      value->kind = kind::M0, value->reg = 0;
      return;
    }
    const bool vector = value->kind == kind::VectorTemp;
    uint32_t& next = next_[vector];
    const uint32_t dwords = (size + 3) / 4, alignment = RegisterAlignment(vector, dwords);
    value->reg = (next + alignment - 1) / alignment * alignment;
    next = value->reg + dwords;
    if (value->kind == kind::M0Temp) throughM0_.push_back(value);
    value->kind = vector ? kind::Vgpr : kind::Sgpr;
    EXPECT_LE(next, vector ? 256u : 102u) << "the program has too many values";
  }

  // One dword of a source into one of a register.
  sc::SCInst* Move(const sc::SCOperand& to, uint32_t dword, const sc::SCSource& source, uint32_t sourceDword) {
    using namespace sc;
    SCInst* move = SCInst::Create(compiler_, to.kind == kind::Vgpr ? op::V_MOV_B32 : op::S_MOV_B32);
    if (to.kind == kind::Vgpr || to.kind == kind::Sgpr) move->SetDstRegSized(0, to.kind, to.reg + dword, 4);
    else move->SetDstRegSized(0, to.kind, 0, 4);
    if (source.opnd->IsImm()) move->SetSrcImm(0, sourceDword ? source.opnd->immHigh : source.opnd->immLow);
    else move->SetSrcSubloc(0, source.opnd, source.subloc / 4 * 4 + 4 * sourceDword, 4, 0);
    return move;
  }

  void PassThroughM0(sc::SCInst* inst) {
    using namespace sc;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      if (std::find(throughM0_.begin(), throughM0_.end(), inst->GetSrc(i)) == throughM0_.end()) continue;
      SCOperand m0;
      m0.kind = kind::M0, m0.size = 4;
      SCInst* move = Move(m0, 0, inst->src(i), 0);
      inst->block->InsertBefore(inst, move);
      inst->ReplaceSrcOperand(i, move->GetDst());
    }
  }

  void ShareRegister(sc::SCInst* inst) {
    const int32_t shared = sc::GetSharedSrcIndex(inst);
    if (shared < 0) return;
    const sc::SCSource source = inst->src(shared);
    const sc::SCOperand& result = *inst->GetDst();
    sc::SCInst* whole = sc::SCInst::Create(compiler_, sc::op::MERGE);
    whole->SetDstRegSized(0, result.kind, result.reg, std::max(result.size, source.size));
    for (uint32_t i = 0; i < (source.size + 3u) / 4; ++i) {
      sc::SCInst* move = Move(result, i, source, i);
      inst->block->InsertBefore(inst, move);
      whole->SetSrc(i, move->GetDst());
    }
    inst->block->InsertBefore(inst, whole);                    // has no code
    inst->SetSrcSubloc(shared, whole->GetDst(), 0, source.size, 0);
  }

  // All phis of a block change at once: first every new value goes to a place beside its phi's, at the end of the
  // block that it comes from, then from there to the phi.
  void LowerPhi(sc::SCInst* phi) {
    using namespace sc;
    const SCOperand& result = *phi->GetDst();
    uint32_t& next = next_[result.kind == kind::Vgpr];
    SCOperand beside = result;
    beside.reg = next;
    const uint32_t dwords = (result.size + 3) / 4;
    next += dwords;
    for (uint32_t i = 0; i < phi->GetSrcCount(); ++i) {
      SCBlock* from = phi->block->GetPredecessor(i);
      SCInst*& second = secondMoves_[from];
      for (uint32_t d = 0; d < dwords; ++d) {
        SCInst* move = Move(beside, d, phi->src(i), d);
        second ? from->InsertBefore(second, move) : from->InsertBeforeBranch(move);
        SCInst* last = Move(result, d, {move->GetDst(), 4, 0}, 0);
        from->InsertBeforeBranch(last);
        if (!second) second = last;
      }
    }
  }

  sc::Compiler* compiler_;
  sc::SCCFG* cfg_;
  uint32_t next_[2] = {};                                      // free registers: scalar, vector
  static constexpr uint32_t kFixed = 16;                       // that all lanes share
  int32_t fixed_ = -1;                                         // the first of them
  uint32_t m0Temps_ = 0;
  std::vector<sc::SCOperand*> throughM0_;
  std::map<sc::SCBlock*, sc::SCInst*> secondMoves_;            // where they begin in a block
};

inline void GiveOwnRegisters(sc::Compiler* compiler) { OwnRegisters(compiler).Run(); }

}  // namespace sctest
