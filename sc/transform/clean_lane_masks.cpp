// Changes of EXEC that nobody would miss.
//
// Where lanes part and meet, each change has an instruction of its own, made without a look at what comes next:
//
//     s := EXEC                  →              s, EXEC := EXEC, c & EXEC        one instruction, or even the compare
//     EXEC := s & c                                                              of which c is the result
//     …                                         …
//     EXEC := s & ~EXEC                                                          no instruction asks for that any more
//     EXEC := s                                 EXEC := s
//
// Whether somebody asks is known for all ways on: EXEC is followed through the graph like a register that is alive.
#include "sc/core/build.h"
#include "sc/core/bitset.h"
#include "sc/target/target_info.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

bool WritesExec(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::Exec) return true;
  return false;
}

bool ReadsExec(const SCInst* inst) {
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->kind == kind::Exec) return true;
  return false;
}

// Whether it does something else when other lanes run.
bool DependsOnExec(const SCInst* inst) {
  if (ReadsExec(inst) || inst->IsVector()) return true;
  switch (inst->opcode) {
    case op::S_SENDMSG: case op::S_TRAP: case op::S_CBRANCH_FORK: case op::CALL: case op::RETURN: return true;
    case op::PHI: case op::MERGE:   // they become moves
      return !inst->compiler()->hasRegisters && inst->GetDst() && inst->GetDst()->IsVectorRegister();
    case op::S_BRANCH: case op::BREAK: case op::CONTINUE: return false;
  }
  return inst->IsInternal() && !inst->EmitsNoCode() && inst->opcode != op::FENCE;
}

class LaneMaskCleaner {
 public:
  explicit LaneMaskCleaner(Compiler* c)
      : compiler_(c), cfg_(c->cfg), changes_(c->passArena()), wanted_(c->passArena()) {}

  void Run() {
    for (const SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts)
        if (inst->opcode == op::BREAK || inst->opcode == op::CONTINUE)
          if (const SCOperand* lanes = inst->GetSrc(1); lanes->kind == kind::MaskTemp) changes_.At(lanes->reg) = true;
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        if (!inst->IsLive()) continue;
        else if (IsMoveToExec(inst)) RestoreOnce(inst);
        else if (WritesExec(inst)) Join(inst);
        else if (inst->opcode == op::BREAK || inst->opcode == op::CONTINUE) LeaveByCondition(inst);
    FindWanted();
    for (SCBlock* block : cfg_->blocks) RemoveUnwanted(block);
  }

 private:
  bool IsMask(const SCOperand* operand) const {
    return operand && (operand->kind == kind::MaskTemp || operand->kind == kind::Vcc || operand->kind == kind::Sgpr);
  }
  bool Overlap(const SCOperand* a, const SCOperand* b) const {
    return a == b || (a->kind == kind::Sgpr && b->kind == kind::Sgpr && a->reg < b->reg + 2 && b->reg < a->reg + 2);
  }
  static bool IsMoveToExec(const SCInst* inst) {
    return inst && inst->opcode == op::S_MOV_B64 && inst->GetDst() && inst->GetDst()->kind == kind::Exec;
  }

  // ---- Two instructions in a row that one can stand for
  void Join(SCInst* inst) {
    if (inst->opcode != op::S_AND_B64 && inst->opcode != op::S_ANDN2_B64) return;
    SCInst* before = inst->GetPrevInst();
    // EXEC := s; EXEC := EXEC & c
    if (IsMoveToExec(before) && !ReadsExec(before) && inst->GetSrc(0)->kind == kind::Exec &&
        inst->GetSrc(1)->kind != kind::Exec) {
      inst->ReplaceSrcOperand(0, before->GetSrc(0));
      before->Remove();
      return;
    }
    SCOperand* condition = inst->GetSrc(1);
    if (!IsMask(condition)) return;
    const bool saves = before && before->opcode == op::S_MOV_B64 && before->GetSrc(0)->kind == kind::Exec &&
                       before->GetDst() == inst->GetSrc(0) && !Overlap(before->GetDst(), condition);
    if (!saves || KeepsSaved(inst, before)) return;
    if (inst->opcode == op::S_AND_B64 && CompareToExec(inst, condition, before)) return;
    // s := EXEC; EXEC := s & c
    const uint32_t both = inst->opcode == op::S_AND_B64 ? op::S_AND_SAVEEXEC_B64 : op::S_ANDN1_SAVEEXEC_B64;
    if (!compiler_->targetInfo->IsOpcodeAvailable(both)) return;
    SCInst* joined = Build(compiler_, both, To(before), To(inst), condition, before->GetSrc(0));
    joined->origin = inst->origin;
    inst->block->InsertAfter(inst, joined);
    before->Remove();
    inst->Remove();
  }

  // Whether the mask, or EXEC without a word, may be another one behind it.
  bool Changes(const SCInst* inst, const SCOperand* mask) const {
    auto is = [&](const SCOperand* other) {
      return other && other->kind == mask->kind && (mask->kind == kind::Vcc || Overlap(other, mask));
    };
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (is(inst->GetDst(i))) return true;
    if (inst->opcode == op::CALL || inst->IsKill()) return true;
    return (inst->opcode == op::BREAK || inst->opcode == op::CONTINUE) && is(inst->GetSrc(1));
  }

  // EXEC := s; …; EXEC := s, and neither has changed in between
  void RestoreOnce(SCInst* restore) {
    const SCSource& saved = restore->src(0);
    if (!IsMoveToExec(restore) || !IsMask(saved.opnd)) return;
    uint32_t left = 50;
    for (const SCInst* before = GetPrevious(restore, true); before && left; before = GetPrevious(before, true), --left) {
      const SCOperand* other = IsMoveToExec(before) ? before->GetSrc(0) : nullptr;
      if (other && other->kind == saved.opnd->kind && other->reg == saved.opnd->reg && before->src(0).subloc == saved.subloc)
        return restore->Remove();
      if (WritesExec(before) || Changes(before, saved.opnd)) return;
    }
  }

  // EXEC := EXEC & c; inside &= ~EXEC, and a compare has found c for the lanes that run: inside &= ~c
  void LeaveByCondition(SCInst* leave) {
    if (leave->GetSrc(2)->kind != kind::Exec) return;
    const SCInst* narrow = GetPrevious(leave, true);
    if (!narrow || narrow->opcode != op::S_AND_B64 || !narrow->GetDst() || narrow->GetDst()->kind != kind::Exec) return;
    SCOperand* condition = narrow->GetSrc(1);
    if (narrow->GetSrc(0)->kind != kind::Exec || !IsMask(condition)) return;
    const SCInst* compare = GetPrevious(narrow);
    while (compare && !Changes(compare, condition) && !WritesExec(compare)) compare = GetPrevious(compare);
    if (!compare || !compare->As<SCInstVectorOpc>() || WritesExec(compare)) return;
    leave->ReplaceSrcOperand(2, condition);
  }

  // What always runs before it; null: not known.
  static const SCInst* GetPrevious(const SCInst* inst, bool alsoBranches = false) {
    if (const SCInst* before = inst->GetPrevInst()) return before;
    for (const SCBlock* block = inst->block; block->preds.size() == 1 && block->extraPreds.empty();) {
      block = block->preds[0];
      if (!alsoBranches && (block->succs.size() != 1 || !block->extraSuccs.empty())) return nullptr;
      if (const SCInst* last = block->GetLastInst()) return last;
    }
    return nullptr;
  }

  // EXEC := s; …; t := EXEC; EXEC := t & c, and nobody asks for EXEC in between: s is t
  bool KeepsSaved(SCInst* inst, SCInst* save) {
    if (compiler_->hasRegisters) return false;
    const SCInst* restore = GetPrevious(save);
    while (restore && !DependsOnExec(restore) && !WritesExec(restore)) restore = GetPrevious(restore);
    if (!IsMoveToExec(restore) || restore->GetSrc(0)->kind != kind::MaskTemp) return false;
    SCOperand* saved = restore->GetSrc(0);
    if (uint32_t(saved->reg) < changes_.size() && changes_[saved->reg]) return false;
    while (!save->GetDst()->uses.empty()) {
      const SCUse use = save->GetDst()->uses[0];
      use.inst->ReplaceSrcOperand(use.srcIndex, saved);
    }
    save->Remove();
    return true;
  }

  // A branch must wait for what a vector instruction does to EXEC. That pays where others can fill the time: those with
  // which the next block begins will go in front of the branch.
  static bool FillsPause(const SCBlock* block) {
    constexpr uint32_t kPause = 4;
    const SCBlock* next = block->succs.empty() ? nullptr : block->succs[0];
    while (next && !next->HasInsts() && next->succs.size() == 1) next = next->succs[0];
    uint32_t count = 0;
    for (const SCInst* inst = next ? next->GetFirstInst() : nullptr; inst && count < kPause; inst = inst->GetNextInst())
      if (inst->IsVectorAlu() && inst->GetDst() && inst->GetDst()->IsVectorRegister()) ++count; else break;
    return count == kPause;
  }

  // A compare for this mask alone writes EXEC, too, if it can stand behind `at`, which saves the mask.
  bool CompareToExec(SCInst* inst, SCOperand* condition, const SCInst* at) {
    SCInst* compare = condition->def;
    if (compiler_->hasRegisters || !compiler_->targetInfo->AllowsExecCompare() || !FillsPause(inst->block))
      return false;
    if (!compare || !compare->As<SCInstVectorOpc>() || compare->GetNumDsts() != 1) return false;
    if (condition->uses.size() != 1) return false;
    const uint32_t toExec = compare->opcode - (op::V_CMP_CLASS_F32 - op::V_CMPX_CLASS_F32);
    if (SCOpcodeTable::Get(toExec).srcType != compare->row().srcType || !SCOpcodeTable::Get(toExec).writesExec)
      return false;
    for (const SCInst* other = GetPrevious(at); other != compare; other = GetPrevious(other))
      if (!other || WritesExec(other)) return false;   // the compare would run for other lanes
    compare->TakeOut();
    inst->block->InsertBefore(inst, compare);
    compare->SetOpcode(toExec);
    compare->SetDst(1, inst->GetDst());
    inst->Remove();
    return true;
  }

  // ---- Changes that nobody asks for
  bool IsWantedBehind(const SCBlock* block) const {
    for (const SCBlock* next : block->succs)
      if (wanted_[next->id]) return true;
    for (const SCBlock* next : block->extraSuccs)
      if (wanted_[next->id]) return true;
    if (compiler_->hasRegisters) return false;
    for (const SCBlock* next : block->succs)   // moves to phis stand at this block's end
      for (const SCInst* phi = next->GetFirstInst(); phi && phi->IsPhi(); phi = phi->GetNextInst())
        if (DependsOnExec(phi)) return true;
    return false;
  }

  void FindWanted() {
    wanted_.Resize(cfg_->blockCount);
    for (bool changed = true; changed;) {
      changed = false;
      for (SCBlock* block = cfg_->blocks.Last(); block; block = PrevInList(block)) {
        if (wanted_[block->id]) continue;
        bool wanted = IsWantedBehind(block);
        for (const SCInst* inst : block->insts) {
          const bool asks = DependsOnExec(inst) && !inst->IsPhi();
          if (!asks && !WritesExec(inst)) continue;
          wanted = asks;
          break;
        }
        changed |= wanted;
        wanted_[block->id] = wanted;
      }
    }
  }

  void RemoveUnwanted(SCBlock* block) {
    bool wanted = IsWantedBehind(block);
    for (SCInst *inst = block->GetLastInst(), *before; inst; inst = before) {
      before = inst->GetPrevInst();
      if (WritesExec(inst)) {
        const bool isInput = inst->opcode == op::INPUT_REGISTER || !inst->GetSrcCount();
        if (!wanted && !isInput && inst->GetNumDsts() == 1 && inst->IsScalarAlu()) {
          inst->Remove();
          continue;
        }
        wanted = false;
      }
      wanted = wanted || DependsOnExec(inst);
    }
  }

  Compiler* compiler_;
  SCCFG* cfg_;
  Vector<uint8_t> changes_;  // by number of a mask: lanes disappear from it when they leave a loop
  Vector<uint8_t> wanted_;   // by block: whether somebody asks for EXEC as it is where the block begins
};

}  // namespace

void CleanLaneMasks(Compiler* compiler) { LaneMaskCleaner(compiler).Run(); }

}  // namespace sc
