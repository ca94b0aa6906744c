// Where more vector registers are alive than there are, values are computed again instead of being kept.
//
//     v1 = V_ADD_U32 v0, 5                 v1 = V_ADD_U32 v0, 5
//     …                                    …
//     (too many values)             →      (one less)
//     …                                    v2 = V_ADD_U32 v0, 5
//     v3 = V_MUL_F32 v1, v4                v3 = V_MUL_F32 v2, v4
//
// That frees registers when what the instruction reads is alive there anyway. Each value and its copies are one
// variable: single assignment is restored at the end.
#include "sc/analysis/movement.h"
#include "sc/analysis/register_liveness.h"
#include "sc/core/ssa.h"
#include "sc/opt/values/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

class PressureRemat {
 public:
  explicit PressureRemat(Compiler* compiler)
      : compiler_(compiler), table_(compiler), definitions_(compiler->passArena()) {}

  void Run() {
    const uint32_t budget = compiler_->targetInfo->GetVgprBudget(), limit = budget > 4 ? budget - 4 : 0;
    SCRegisterLiveness live(compiler_, false);
    live_ = &live;
    for (const FuncRegion* function : compiler_->cfg->functions) {
      live.Compute(function);
      live.trackAll = true;
      definitions_.Clear();
      definitions_.Resize(live.numberedDwords() + 1);
      for (SCBlock* block : live.blocks())
        for (SCInst* inst : block->insts)
          for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
            const SCLiveRange range = live.GetDstRange(inst, i);
            for (uint32_t d = 0; range.valid && d < range.count; ++d)
              if (!definitions_[range.first + d]) definitions_[range.first + d] = inst;
          }
      for (SCBlock* block : live.blocks()) Visit(block, limit);
    }
    if (!changed_) return;
    SCSSABuilder(compiler_->cfg).RunForSymbols(&table_);
    compiler_->isClean = false;
    CleanupPhis(compiler_);
  }

 private:
  template <class F>
  void ForEach(const SCLiveRange& range, const F& f) const {
    for (uint32_t d = 0; range.valid && d < range.count; ++d) f(range.first + d);
  }

  void Visit(SCBlock* block, uint32_t limit) {
    SparseBitSet alive(live_->numberedDwords() + 1, compiler_->passArena(), false, true);
    alive.Assign(*live_->SetsOf(block).out);
    for (SCInst *inst = block->GetLastInst(), *before; inst && !inst->IsPhiOrMarker(); inst = before) {
      before = inst->GetPrevInst();
      if (!inst->IsTerminatorLike() && alive.Count() > limit) Relieve(block, inst, alive, limit);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        ForEach(live_->GetDstRange(inst, i), [&](uint32_t r) { alive.Remove(r); });
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        ForEach(live_->GetSrcRange(inst, i), [&](uint32_t r) {
          if (!alive.Contains(r)) alive.Insert(r);
        });
    }
    if (alive.Count() > limit) Relieve(block, nullptr, alive, limit);
  }

  // Where it is computed again, some lanes may be off, whose result others want.
  static bool IsReadByOtherLanes(const SCInst* inst) {
    for (const SCUse& use : inst->GetDst()->uses)
      if (ReachesOtherLanes(use.inst) || use.inst->block->flags & SCBlockDerivatives) return true;
    return false;
  }

  bool MayRepeat(const SCInst* inst) const {
    return inst->IsAluOrCopy() && inst->GetNumDsts() == 1 && inst->GetDst()->kind == kind::VectorTemp &&
           !(inst->flags & (SCFlagExactRulesOnly | SCFlagCrossLane | SCFlagKeep)) && !ReachesOtherLanes(inst) &&
           !DependsOnActiveLanes(inst) && !(inst->block->flags & SCBlockDerivatives) && !IsReadByOtherLanes(inst);
  }

  // Behind `point`, or where the block begins, fewer values shall be alive.
  void Relieve(SCBlock* block, SCInst* point, SparseBitSet& alive, uint32_t limit) {
    const SCInst* tried = nullptr;
    SparseBitSet::Iterator members(alive);
    for (int32_t r = members.Next(); r >= 0 && alive.Count() > limit; r = members.Next()) {
      SCInst* inst = definitions_[r];
      if (!inst || inst == tried || inst == point || !MayRepeat(inst)) continue;
      tried = inst;
      int32_t gain = 0;
      ForEach(live_->GetDstRange(inst, 0), [&](uint32_t d) { gain += alive.Contains(d); });
      bool readsValues = true;
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
        const SCOperand* source = inst->GetSrc(i);
        if (source && !source->IsConstant() && !source->def) readsValues = false;
        ForEach(live_->GetSrcRange(inst, i), [&](uint32_t d) { gain -= !alive.Contains(d); });
      }
      if (gain <= 0 || !readsValues) continue;
      Repeat(inst, block, point);
      ForEach(live_->GetDstRange(inst, 0), [&](uint32_t d) { alive.Remove(d); });
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        ForEach(live_->GetSrcRange(inst, i), [&](uint32_t d) {
          if (!alive.Contains(d)) alive.Insert(d);
        });
    }
  }

  void Repeat(SCInst* inst, SCBlock* block, SCInst* point) {
    SCInst* copy = inst->CloneWithNewRegisters(compiler_->compileArena());
    SCSymbol* symbol = table_.FindOrCreate(kind::VectorTemp, inst->GetDst()->reg, 0);
    if (!table_.SymbolOf(inst->GetDst())) table_.Name(inst->GetDst(), symbol);
    table_.Name(copy->GetDst(), symbol);
    if (point) block->InsertAfter(point, copy);
    else block->InsertAfterPhisAndMarkers(copy);
    changed_ = true;
  }

  Compiler* compiler_;
  SCSymbolTable table_;
  const SCRegisterLiveness* live_ = nullptr;  // of the function at hand
  Vector<SCInst*> definitions_;               // likewise, by dword
  bool changed_ = false;
};

}  // namespace

void RecomputeValues(Compiler* compiler) { PressureRemat(compiler).Run(); }

}  // namespace sc
