// Products of a loop's counter become sums that are carried from round to round.
//
//     i = PHI 0, j                            i = PHI 0, j
//     x = V_MUL_LO_I32 i, 12            →     p = PHI 0, q
//     j = V_ADD_I32 i, 1                      q = V_ADD_I32 p, 12          x is p
//                                             j = V_ADD_I32 i, 1
//
// Sums wrap as products do, so this holds for all counters of 32 bits and whole steps. Factors are constants, or
// computed outside of the loop. Products of 16 and 24 bits stay: they cut the counter.
#include <initializer_list>

#include "sc/core/build.h"
#include "sc/opt/loops/loops.h"
#include "sc/opt/loops/passes.h"

namespace sc {
namespace {

class SCOSR {
 public:
  explicit SCOSR(Compiler* compiler) : compiler_(compiler), reductions_(compiler->passArena()) {}

  void Run() {
    for (SCBlock* block : compiler_->cfg->blocks) {
      if (!block->IsLoopHeader() || block->preds.size() != 2) continue;
      loop_ = static_cast<WhileLoop*>(block->region);
      header_ = block;
      back_ = block->GetPredIndex(loop_->latch);
      if (back_ != 0 && back_ != 1) continue;
      before_ = block->preds[1 - back_];
      reductions_.Clear();
      for (SCInst *phi = block->GetFirstInst(), *next; phi && phi->IsPhi(); phi = next) {
        next = phi->GetNextInst();
        const SCIDVPhiAttr counter = FindStep(phi, phi->src(back_));
        if (counter.elementSize && counter.step) Reduce(phi, phi->GetDst(), 0, counter.step, 0);
      }
    }
  }

 private:
  struct Reduction {
    const SCInst* counter;
    const SCOperand* factor;  // null: a constant
    uint32_t constant;
    SCOperand* value;
  };

  static bool IsPlain(const SCInst* inst) {
    return !inst->ModifiesResult() && !inst->ModifiesSources() && inst->dstWidth == 4;
  }
  static bool IsProduct(const SCInst* inst) {
    if (inst->opcode == op::S_MUL_I32) return true;
    if (inst->opcode != op::V_MUL_LO_I32 && inst->opcode != op::V_MUL_LO_U32) return false;
    return IsPlain(inst);
  }

  // Products of `value`, which is the counter and a constant; and of sums of it and others.
  void Reduce(SCInst* counter, SCOperand* value, uint32_t sum, int64_t step, uint32_t depth) {
    Vector<SCUse> uses(compiler_->passArena());  // those that change leave the list
    for (const SCUse& use : value->uses) uses.PushBack(use);
    for (const SCUse& use : uses) {
      SCInst* inst = use.inst;
      if (!inst->IsLive() || inst->GetNumDsts() != 1 || inst->GetSrcCount() != 2 || inst->IsPhi()) continue;
      if (inst->block->GetInnermostLoop() != loop_ || inst->src(use.srcIndex).subloc ||
          inst->src(use.srcIndex).size != 4)
        continue;
      const SCSource& other = inst->src(1 - use.srcIndex);
      if (IsProduct(inst)) {
        const bool isConstant = other.opnd->IsImm();
        if (!isConstant && (sum || other.subloc || other.size != 4 || !other.opnd->def || !IsOutside(other.opnd->def)))
          continue;
        Replace(inst, Find(counter, step, other), isConstant ? sum * other.opnd->immLow : 0);
      } else if (depth < 8 && other.opnd->IsImm() && (inst->opcode == op::V_ADD_I32 || inst->opcode == op::V_ADD_U32)) {
        if (IsPlain(inst)) Reduce(counter, inst->GetDst(), sum + other.opnd->immLow, step, depth + 1);
      }
    }
  }

  bool IsOutside(const SCInst* definition) const { return !definition->block->IsInRegion(loop_); }

  // The counter's product, as a value of the header.
  SCOperand* Find(SCInst* counter, int64_t step, const SCSource& factor) {
    const bool isConstant = factor.opnd->IsImm();
    const uint32_t constant = isConstant ? factor.opnd->immLow : 0;
    const SCOperand* variable = isConstant ? nullptr : factor.opnd;
    for (const Reduction& known : reductions_)
      if (known.counter == counter && known.factor == variable && known.constant == constant) return known.value;

    const SCSource start = counter->src(1 - back_);
    SCInst* product = Build(compiler_, op::PHI, VectorTemp());
    if (isConstant && start.opnd->IsImm()) {
      product->SetSrcImm(0, constant * start.opnd->immLow);
    } else if (start.opnd->IsImm() && !start.opnd->immLow) {
      product->SetSrcImm(0, 0);
    } else {
      SCInst* first = Build(compiler_, op::V_MUL_LO_I32, VectorTemp(), Part(start), Part(factor));
      before_->InsertBeforeBranch(first);
      product->SetSrc(0, first->GetDst());
    }
    SCInst* next;
    if (isConstant) {
      next = Build(compiler_, op::V_ADD_I32, VectorTemp(), product, uint32_t(constant * step));
    } else if (step == 1) {
      next = Build(compiler_, op::V_ADD_I32, VectorTemp(), product, Part(factor));
    } else {
      SCInst* width = Build(compiler_, op::V_MUL_LO_I32, VectorTemp(), Part(factor), uint32_t(step));
      before_->InsertBeforeBranch(width);
      next = Build(compiler_, op::V_ADD_I32, VectorTemp(), product, width);
    }
    product->SetSrc(1, next->GetDst());
    if (back_ == 0) product->SwapSrcs(0, 1);
    header_->InsertAfterPhis(product);
    loop_->latch->InsertBeforeBranch(next);
    reductions_.PushBack({counter, variable, constant, product->GetDst()});
    return product->GetDst();
  }

  void Replace(SCInst* inst, SCOperand* product, uint32_t sum) {
    SCInst* value = sum ? Build(compiler_, op::V_ADD_I32, To(inst), product, sum)
                        : Build(compiler_, op::V_MOV_B32, To(inst), product);
    value->origin = inst->origin;
    inst->block->InsertBefore(inst, value);
    inst->Remove();
  }

  Compiler* compiler_;
  WhileLoop* loop_ = nullptr;
  SCBlock *header_ = nullptr, *before_ = nullptr;
  int32_t back_ = 0;              // the header's way in from the latch
  Vector<Reduction> reductions_;  // of the loop at hand
};

}  // namespace

void ReduceProducts(Compiler* compiler) { SCOSR(compiler).Run(); }

}  // namespace sc
