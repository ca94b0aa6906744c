// Branches that a wave needn't take, once all code has its registers and its place.
//
//     s_cbranch_vccz  A             s_cbranch_vccz  top      a jump to a jump goes on at once;
//     s_branch        B                                      one to what comes next anyway isn't there
//     A: s_branch     top      →
//     B: …                          B: …
//
//     s_cbranch_execz join                                   four additions for no lane cost less than a branch
//     v_add …                  →    v_add …
//     join: …                       join: …
//
// A loop that tests at its start gets a second test at its end, so that a round has one branch:
//
//     top:  s_cmp …                 top:  s_cmp …
//           s_cbranch_scc0 out            s_cbranch_scc0 out
//           body               →    more: body
//           s_branch top                  s_cmp …
//     out:  …                             s_cbranch_scc1 more
//                                   out:  …
//
// Phis have no code any more, but still say which ways lead to their block: they follow each edge that changes.
#include "sc/core/build.h"
#include "sc/opt/ifs/passes.h"

namespace sc {
namespace {

constexpr uint32_t kMostHops = 16;
constexpr uint32_t kMostSkipped = 4;      // vector instructions that are cheaper than the branch around them
constexpr uint32_t kMostRepeated = 6;     // instructions of a loop's test
constexpr uint32_t kAlwaysInReach = 8000; // so few instructions are short enough for every branch

uint32_t OppositeOf(uint32_t opcode) {
  switch (opcode) {
    case op::S_CBRANCH_EXECZ: return op::S_CBRANCH_EXECNZ;
    case op::S_CBRANCH_EXECNZ: return op::S_CBRANCH_EXECZ;
    case op::S_CBRANCH_SCC0: return op::S_CBRANCH_SCC1;
    case op::S_CBRANCH_SCC1: return op::S_CBRANCH_SCC0;
    case op::S_CBRANCH_VCCZ: return op::S_CBRANCH_VCCNZ;
    case op::S_CBRANCH_VCCNZ: return op::S_CBRANCH_VCCZ;
  }
  return op::NONE;
}

class BranchRemover {
 public:
  explicit BranchRemover(Compiler* c) : compiler_(c), cfg_(c->cfg) {}

  void Run() {
    uint32_t count = 0;
    for (const SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts) (void)inst, ++count;
    allInReach_ = count < kAlwaysInReach;
    for (SCBlock* block : cfg_->blocks) Thread(block);
    for (SCBlock* block : cfg_->blocks) Invert(block);
    for (SCBlock* block : cfg_->blocks) RepeatTest(block);
    for (SCBlock* block : cfg_->blocks)
      if (SCInst* branch = BranchOf(block); branch && (LeadsOn(branch) || SkipsLittle(branch))) branch->Remove();
  }

 private:
  // ---- What there is
  static SCInst* FirstCode(const SCBlock* block) {
    for (SCInst* inst : block->insts)
      if (!inst->EmitsNoCode()) return inst;
    return nullptr;
  }
  // The block's last instruction when it is a plain branch.
  static SCInst* BranchOf(const SCBlock* block) {
    SCInst* last = block->GetLastInst();
    const bool isBranch = last && (last->opcode == op::S_BRANCH || OppositeOf(last->opcode) != op::NONE);
    return isBranch && last->GetSrc(0)->kind == kind::Block ? last : nullptr;
  }
  static SCBlock* TargetOf(const SCInst* branch) { return branch->GetSrc(0)->block; }
  // The block, or where code goes on when there is none in it.
  static SCBlock* SkipEmpty(SCBlock* block) {
    while (block && !FirstCode(block)) block = block->GetNextBlock();
    return block;
  }

  // ---- Edges
  // Way `from` → `to` becomes from → now, where the values are those that come by way of `like`.
  static void MoveEdge(SCBlock* from, SCBlock* to, SCBlock* now, SCBlock* like) {
    const int32_t way = now->GetPredIndex(like);
    for (SCInst* phi : now->insts) {
      if (!phi->IsPhi()) break;
      phi->CopySrcFrom(phi->GetSrcCount(), way, phi);
    }
    now->preds.PushBack(from);
    from->ReplaceSucc(to, now);
    to->RemovePhiSources(to->GetPredIndex(from));
    to->preds.RemoveAt(to->GetPredIndex(from));
  }

  // ---- A jump to a jump
  void Thread(SCBlock* block) {
    SCInst* branch = BranchOf(block);
    if (!branch || (!allInReach_ && !branch->GetDst())) return;
    SCBlock *first = TargetOf(branch), *last = first, *like = nullptr;
    if (!SCBlock::HasEdge(block, first)) return;
    for (uint32_t hops = 0; hops < kMostHops; ++hops) {
      const SCInst* code = FirstCode(last);
      if (last->succs.size() != 1 || !last->extraSuccs.empty() || (code && code->opcode != op::S_BRANCH)) break;
      if (last->succs[0] == last) break;
      like = last;
      last = last->succs[0];
    }
    if (last == first || last == block || SCBlock::HasEdge(block, last)) return;
    MoveEdge(block, first, last, like);
    branch->SetSrcBlock(0, last);
    DropIfUnreached(first);
  }

  void DropIfUnreached(SCBlock* block) {
    if (!block->preds.empty() || !block->extraPreds.empty() || block->IsFuncEntry()) return;
    if (SCInst* jump = FirstCode(block)) jump->Remove();
    if (block->succs.empty()) return;
    SCBlock* next = block->succs[0];
    next->RemovePhiSources(next->GetPredIndex(block));
    block->RemoveEdge(next);
    DropIfUnreached(next);
  }

  // ---- A branch around a jump
  void Invert(SCBlock* block) {
    SCInst* branch = BranchOf(block);
    if (!branch || branch->opcode == op::S_BRANCH) return;
    // The other way leads to the jump and nowhere else.
    SCBlock *first = block->GetNextBlock(), *between = first;
    auto isOnlyWay = [](const SCBlock* to) { return to && to->preds.size() == 1 && to->extraPreds.empty(); };
    while (isOnlyWay(between) && !FirstCode(between) && between->succs.size() == 1 && between->extraSuccs.empty() &&
           between->succs[0] == between->GetNextBlock())
      between = between->succs[0];
    if (!first || !isOnlyWay(between) || !SCBlock::HasEdge(block, first)) return;
    SCInst* jump = FirstCode(between);
    if (!jump || jump->opcode != op::S_BRANCH) return;
    SCBlock *target = TargetOf(branch), *to = TargetOf(jump);
    if (SkipEmpty(between->GetNextBlock()) != SkipEmpty(target) || SCBlock::HasEdge(block, to)) return;
    if (!SCBlock::HasEdge(between, to) || !SCBlock::HasEdge(block, target)) return;
    if (!allInReach_ && !jump->GetDst()) return;
    SCInst* opposite = Build(compiler_, OppositeOf(branch->opcode), to, SrcOf(branch, 1));
    if (jump->GetDst()) opposite->SetDst(0, jump->GetDst());
    opposite->origin = branch->origin;
    block->Append(opposite);
    branch->Remove();
    MoveEdge(block, first, to, between);
    DropIfUnreached(first);
  }

  // ---- A loop's test once more, where a round ends
  void RepeatTest(SCBlock* latch) {
    SCInst* back = BranchOf(latch);
    if (!allInReach_ || !back || back->opcode != op::S_BRANCH || latch->succs.size() != 1) return;
    SCBlock* top = TargetOf(back);
    if (top == latch || latch->succs[0] != top) return;
    // The test may stand in several blocks in a row.
    SCInst* parts[kMostRepeated];
    uint32_t count = 0;
    SCBlock* test = top;
    for (uint32_t hops = 0;; test = test->succs[0]) {
      for (SCInst* inst : test->insts) {
        if (inst->EmitsNoCode() || inst == BranchOf(test)) continue;
        if (!inst->IsAlu() || inst->flags & SCFlagKeep || count == kMostRepeated) return;
        parts[count++] = inst;
      }
      if (BranchOf(test)) break;
      if (test->succs.size() != 1 || ++hops > kMostHops || SkipEmpty(test->GetNextBlock()) != SkipEmpty(test->succs[0])) return;
    }
    SCInst* leave = BranchOf(test);
    if (leave->opcode == op::S_BRANCH || test->succs.size() != 2 || test == latch) return;
    SCBlock *out = TargetOf(leave), *body = test->succs[test->succs[0] == out];
    if (SkipEmpty(latch->GetNextBlock()) != SkipEmpty(out) || !SCBlock::HasEdge(test, out)) return;
    if (SkipEmpty(test->GetNextBlock()) != SkipEmpty(body) || body == out) return;
    back->Remove();
    SCOperandMap copies(compiler_->passArena(), 16);
    for (uint32_t p = 0; p < count; ++p) {
      const SCInst* inst = parts[p];
      SCInst* copy = inst->CloneSameRegisters(inst->arena);
      for (uint32_t i = 0; i < copy->GetSrcCount(); ++i)
        if (SCOperand* now = copy->GetSrc(i) ? copies.Lookup(copy->GetSrc(i)) : nullptr) copy->ReplaceSrcOperand(i, now);
      latch->Append(copy);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (inst->GetDst(i)) copies.InsertPair(inst->GetDst(i), copy->GetDst(i));
    }
    SCInst* again = Build(compiler_, OppositeOf(leave->opcode), body, SrcOf(leave, 1));
    if (SCOperand* now = copies.Lookup(leave->GetSrc(1))) again->ReplaceSrcOperand(1, now);
    again->origin = leave->origin;
    latch->Append(again);
    MoveEdge(latch, top, body, test);
    for (SCInst* phi : out->insts) {
      if (!phi->IsPhi()) break;
      phi->CopySrcFrom(phi->GetSrcCount(), out->GetPredIndex(test), phi);
    }
    latch->AddEdge(out);
  }

  // ---- Branches that may as well not be taken
  static bool LeadsOn(const SCInst* branch) {
    return SkipEmpty(branch->block->GetNextBlock()) == SkipEmpty(TargetOf(branch)) &&
           SkipEmpty(TargetOf(branch));
  }

  // Without lanes, vector instructions do nothing but for one that names its lane. Nor does a break, where nobody leaves
  // and somebody stays.
  static bool SkipsLittle(const SCInst* branch) {
    if (branch->opcode != op::S_CBRANCH_EXECZ) return false;
    uint32_t count = 0;
    bool leaves = false;
    SCBlock* target = SkipEmpty(TargetOf(branch));
    for (SCBlock* block = branch->block->GetNextBlock(); block && block != target; block = block->GetNextBlock()) {
      for (const SCInst* inst : block->insts) {
        if (inst->EmitsNoCode()) continue;
        if ((inst->opcode == op::BREAK || inst->opcode == op::CONTINUE) && inst->GetSrc(2)->kind == kind::Exec &&
            !inst->GetDst()) {
          leaves = true;
          continue;
        }
        if (!inst->IsVectorAlu() || inst->opcode == op::V_WRITELANE_B32 || ++count > kMostSkipped) return false;
        for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
          if (inst->GetDst(i) && !inst->GetDst(i)->IsVectorRegister()) return false;
      }
    }
    return target && (count || leaves);
  }

  Compiler* compiler_;
  SCCFG* cfg_;
  bool allInReach_ = false;
};

}  // namespace

void RemoveBranches(Compiler* compiler) { BranchRemover(compiler).Run(); }

// What a wave without lanes skips may as well begin before the branch, while EXEC is on its way there: instructions of
// vectors then do nothing.
void HoistAboveExecBranches(Compiler* compiler) {
  constexpr uint32_t kBehindCompare = 5, kBehindScalar = 1;
  auto writesExec = [](const SCInst* inst) {
    for (uint32_t i = 0; inst && i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::Exec) return true;
    return false;
  };
  for (SCBlock* block = compiler->cfg->blocks.Last(); block; block = PrevInList(block)) {
    SCInst* branch = block->GetLastInst();
    if (!branch || branch->opcode != op::S_CBRANCH_EXECZ) continue;
    const SCInst* writer = branch->GetPrevInst();
    if (!writer && block->preds.size() == 1 && block->extraPreds.empty() && block->preds[0]->succs.size() == 1 &&
        block->preds[0]->extraSuccs.empty())
      writer = block->preds[0]->GetLastInst();
    if (!writesExec(writer)) continue;
    SCBlock* next = nullptr;
    for (SCBlock* succ : block->succs)
      if (!next && succ != branch->GetSrc(0)->block) next = succ;
    auto isOnlyWay = [](const SCBlock* to) { return to->preds.size() == 1 && to->extraPreds.empty(); };
    while (next && !next->HasInsts() && isOnlyWay(next) && next->succs.size() == 1 && next->extraSuccs.empty())
      next = next->succs[0];
    if (!next || !isOnlyWay(next)) continue;
    for (uint32_t left = writer->IsVector() ? kBehindCompare : kBehindScalar; left; --left) {
      SCInst* inst = next->GetFirstInst();
      bool moves = inst && inst->IsVectorAlu() && inst->opcode != op::V_WRITELANE_B32;
      for (uint32_t i = 0; moves && i < inst->GetNumDsts(); ++i)
        moves = !inst->GetDst(i) || inst->GetDst(i)->IsVectorRegister();
      if (!moves) break;
      inst->TakeOut();
      block->InsertBefore(branch, inst);
    }
  }
}

}  // namespace sc
