// What a loop's value becomes next can have its register, if nobody needs the old one by then. So readers of the old
// one read the next one, where that tells the same, and a next value that nobody else waits for is computed last:
//
//     v1 = PHI v0, v2                      v1 = PHI v0, v2
//     v2 = V_LSHRREV_B32 1, v1             v2 = V_LSHRREV_B32 1, v1
//     …                              →     …
//     p3 = V_CMP_U32 v1 >= 4               p3 = V_CMP_U32 v2 >= 2
//
// What is left of a loop may lie in its register already, too. Behind a test for v2 = 64, a phi needn't take 64:
//
//     v5 = PHI v1, 64                      v5 = PHI v1, v2
#include "sc/analysis/movement.h"
#include "sc/core/build.h"
#include "sc/core/region.h"
#include "sc/opt/values/known_values.h"
#include "sc/opt/values/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

using namespace op;

class LoopRegisters {
 public:
  explicit LoopRegisters(SCCFG* cfg)
      : cfg_(cfg), target_(cfg->compiler->targetInfo), dominators_(cfg), carried_(cfg->compiler->passArena()) {}

  void Run() {
    for (SCBlock* block : cfg_->blocks) {
      const SCInst* first = block->GetFirstInst();
      if (!first || !first->IsPhi() || block->IsFuncEntry()) continue;
      if (!block->IsLoopHeader()) {
        TakeTested(block);
        continue;
      }
      if (!hasDominators_) {
        cfg_->RebuildDominatorsAndLoops();
        dominators_.Build();
        hasDominators_ = true;
      }
      VisitLoop(block);
    }
  }

 private:
  static constexpr uint32_t kMostBetween = 256;  // instructions, in one block
  static constexpr uint32_t kMostCarried = 64;  // ways into a block, or values of a loop, that are compared with others

  static bool IsWhole(const SCSource& source) {
    return source.opnd && !source.subloc && source.size == 4 && (source.opnd->IsImm() || source.opnd->size == 4);
  }
  static bool IsValue(const SCOperand* operand) {
    return operand && (operand->kind == kind::VectorTemp || operand->kind == kind::ScalarTemp) && operand->def;
  }

  // ---- Values that a test has told

  // Of the block's phis: what is a number on one way is also in the register that was compared with it.
  void TakeTested(SCBlock* join) {
    if (join->preds.size() > kMostCarried) return;
    for (uint32_t i = 0; i < join->preds.size(); ++i) {
      const SCBlock *way = join, *from = join->preds[i];
      while (from->succs.size() == 1 && from->preds.size() == 1 && !from->IsFuncEntry())
        way = from, from = from->preds[0];
      const SCValueFacts::Test test = SCValueFacts::TestOf(from);
      if (!test.inst || test.condition != (from->succs[0] == way ? CondEqual : CondNotEqual)) continue;
      for (SCInst* phi : join->insts) {
        if (!phi->IsPhi()) break;
        for (uint32_t side = 0; side < 2; ++side) {
          const SCSource number = test.inst->src(side), value = test.inst->src(1 - side);
          if (!IsWhole(number) || !IsWhole(value) || !IsWhole(phi->src(i)) || !IsSame(phi->src(i), number)) continue;
          if (!IsValue(value.opnd) || value.opnd->kind != phi->GetDst()->kind || !MayShare(phi, i, value.opnd))
            continue;
          phi->ReplaceSrcOperand(i, value.opnd);
          break;
        }
      }
    }
  }
  static bool IsSame(const SCSource& a, const SCSource& b) {
    return a.opnd == b.opnd || (a.opnd->IsImm() && b.opnd->IsImm() && a.opnd->immLow == b.opnd->immLow);
  }
  // Whether another way brings the value as well, or what it becomes or was in a loop.
  static bool MayShare(const SCInst* phi, uint32_t but, const SCOperand* value) {
    auto merges = [](const SCOperand* merged, const SCOperand* part) {
      if (!merged->def->IsPhi()) return false;
      for (const SCSource& source : merged->def->srcs())
        if (source.opnd == part) return true;
      return false;
    };
    for (uint32_t i = 0; i < phi->GetSrcCount(); ++i)
      if (const SCOperand* other = phi->GetSrc(i); i != but && IsValue(other))
        if (other == value || merges(other, value) || merges(value, other)) return true;
    return false;
  }

  // ---- Loops

  struct Carried {
    SCInst* phi;
    SCInst* next;       // that defines what the phi becomes; null: no instruction of the loop's does it alone
    bool sinks, done;
  };

  void VisitLoop(SCBlock* header) {
    const WhileLoop* loop = header->GetInnermostLoop();
    if (!loop || loop->entry != header) return;
    const int32_t back = header->GetPredIndex(loop->latch);
    if (back < 0) return;
    carried_.Clear();
    for (SCInst* phi : header->insts) {
      if (!phi->IsPhi()) break;
      if (!IsValue(phi->GetDst())) continue;
      SCInst* next = phi->GetSrcDefInst(back);
      const bool isOwn = next && next->GetDst() == phi->GetSrc(back) && IsWhole(phi->src(back)) && !next->IsPhi() &&
                         next->block->IsInRegion(loop);
      if (isOwn) ReadNext(phi, next);
      carried_.PushBack({phi, isOwn ? next : nullptr, isOwn && MaySink(phi, next, loop), false});
    }
    if (carried_.size() <= kMostCarried) SinkNextValues(loop, back);
  }

  bool IsBehind(const SCInst* inst, const SCInst* other) const {
    if (inst->block != other->block) return dominators_.IsDfsAncestor(other->block, inst->block);
    uint32_t left = kMostBetween;
    for (const SCInst* at = other; at && left; at = at->GetNextInst(), --left)
      if (at == inst) return true;
    return false;
  }

  // ---- Compares

  // Compares of the old value that stand behind the next one, when this is a shift or a sum of the old one.
  void ReadNext(SCInst* phi, const SCInst* next) {
    int32_t old = -1;
    for (uint32_t i = 0; i < next->GetSrcCount(); ++i)
      if (next->GetSrc(i) == phi->GetDst()) old = i;
    if (old < 0 || next->GetSrcCount() != 2 || !next->GetSrc(1 - old)->IsImm() || next->ModifiesResult() ||
        next->ModifiesSources() || next->dstWidth != 4 || !IsWhole(next->src(old)))
      return;
    const uint32_t by = next->GetSrc(1 - old)->immLow;
    const bool isShift =
        next->opcode == V_LSHRREV_B32 ? old == 1 : (next->opcode == V_LSHR_B32 || next->opcode == S_LSHR_B32) && !old;
    const bool isSum = next->opcode == V_ADD_U32 || next->opcode == S_ADD_U32 || next->opcode == S_ADD_I32;
    if (!isShift && !isSum) return;
    for (uint32_t u = 0; u < phi->GetDst()->uses.size();) {
      const SCUse use = phi->GetDst()->uses[u];
      if (!ReadsNextInstead(use, next, isShift, by)) ++u;
    }
  }

  bool ReadsNextInstead(const SCUse& use, const SCInst* next, bool isShift, uint32_t by) {
    SCInst* compare = use.inst;
    const bool isSigned = compare->opcode == V_CMP_I32 || compare->opcode == SIF_CMP_I32;
    if (!isSigned && compare->opcode != V_CMP_U32 && compare->opcode != SIF_CMP_U32) return false;
    const uint32_t other = 1 - use.srcIndex;
    if (use.srcIndex > 1 || !compare->GetSrc(other)->IsImm() || !IsWhole(compare->src(use.srcIndex))) return false;
    const uint32_t limit = compare->GetSrc(other)->immLow;
    const uint32_t condition =
        use.srcIndex ? MirrorCondition(compare->GetCondition()) : compare->GetCondition();
    uint32_t now;
    if (!isShift) {
      if (condition != CondEqual && condition != CondNotEqual) return false;
      now = limit + by;
    } else {
      // 4 <= x, and 3 < x: shifted by 2, both sides keep their order.
      const bool isBelow = condition == CondLess || condition == CondGreaterEqual;
      if (isSigned || (!isBelow && condition != CondGreater && condition != CondLessEqual)) return false;
      by &= 31;
      const uint32_t lost = (1u << by) - 1;
      if ((limit & lost) != (isBelow ? 0 : lost)) return false;
      now = limit >> by;
    }
    // Where the old number fits into the instruction, the new one must, too.
    if (target_->IsInlineConstant32(limit) && !target_->IsInlineConstant32(now)) return false;
    if (!IsBehind(compare, next)) return false;
    compare->ReplaceSrcOperand(use.srcIndex, next->GetDst());
    compare->SetSrcImm(other, now);
    return true;
  }

  // ---- Next values that are computed last

  // Whether the old value is still read behind its next one, which a copy would need to come into the register then.
  // Computed at the loop's end, it needs none, and no more registers than before.
  bool MaySink(const SCInst* phi, const SCInst* next, const WhileLoop* loop) const {
    if (next->GetNumDsts() != 1 || next->GetDst()->uses.size() != 1 || next->GetDst()->kind != phi->GetDst()->kind)
      return false;
    if (next->block == loop->latch || next->block->flags & SCBlockDerivatives) return false;
    if (!next->IsAlu() || next->ReadsScc() || next->row().accumulates) return false;
    if (IsUnique(next) || ReachesOtherLanes(next) || DependsOnActiveLanes(next)) return false;  // other lanes run there
    uint32_t own = 0;
    for (const SCSource& source : next->srcs()) {
      if (source.opnd->IsImm() || source.opnd == phi->GetDst()) continue;
      if (!IsValue(source.opnd) || (source.opnd->def->IsPhi() && source.opnd->def->block == loop->entry)) return false;
      if (source.opnd->def->block->IsInRegion(loop)) ++own;
    }
    if (own > 1) return false;
    for (const SCUse& use : phi->GetDst()->uses)
      if (use.inst->block != next->block && !use.inst->IsPhi() && IsBehind(use.inst, next)) return true;
    return false;
  }

  // Whoever takes over a value that gets its next one here must have it first.
  void SinkNextValues(const WhileLoop* loop, int32_t back) {
    for (bool any = true; any;) {
      any = false;
      for (Carried& own : carried_) {
        if (!own.sinks || own.done || IsTakenOver(own, back)) continue;
        for (Carried& other : carried_)
          if (&other != &own && other.phi->GetSrc(back) == own.phi->GetDst()) Copy(other.phi, back, loop->latch);
        own.next->TakeOut();
        loop->latch->InsertBeforeBranch(own.next);
        own.done = any = true;
      }
    }
  }
  // By a value that others still take over, too.
  bool IsTakenOver(const Carried& own, int32_t back) const {
    for (const Carried& other : carried_) {
      if (other.phi->GetSrc(back) != own.phi->GetDst() || &other == &own) continue;
      for (const Carried& third : carried_)
        if (third.phi->GetSrc(back) == other.phi->GetDst()) return true;
    }
    return false;
  }
  void Copy(SCInst* phi, int32_t back, SCBlock* latch) {
    SCInst* copy = Build(cfg_->compiler, MERGE, Register{phi->GetDst()->kind, 4}, phi->GetSrc(back));
    latch->InsertBeforeBranch(copy);
    phi->ReplaceSrcOperand(back, copy->GetDst());
  }

  SCCFG* cfg_;
  const SCTargetInfo* target_;
  SCLoopNest dominators_;
  bool hasDominators_ = false;
  Vector<Carried> carried_;   // by the loop at hand, from round to round
};

}  // namespace

void FreeLoopRegisters(Compiler* compiler) { LoopRegisters(compiler->cfg).Run(); }

}  // namespace sc
