// Products of a loop's counter become sums that are carried from round to round.
//
//     i = PHI 0, j                            i = PHI 0, j
//     x = V_MUL_LO_I32 i, 12            →     p = PHI 0, q
//     j = V_ADD_I32 i, 1                      q = V_ADD_I32 p, 12          x is p
//                                             j = V_ADD_I32 i, 1
//
// Sums wrap as products do, so this holds for all counters of 32 bits. What they grow by, and the factors, are
// constants or computed outside of the loop. Products of 16 and 24 bits stay: they cut the counter,
// and take no longer than a sum.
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
        if (FindStepOf(phi)) Reduce(phi, phi->GetDst(), 0, 0);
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
    return (inst->opcode == op::V_MUL_LO_I32 || inst->opcode == op::V_MUL_LO_U32) && IsPlain(inst);
  }
  static bool IsSum(const SCInst* inst) {
    return (inst->opcode == op::V_ADD_I32 || inst->opcode == op::V_ADD_U32) && IsPlain(inst);
  }
  // A whole register that the loop doesn't change.
  bool IsFixed(const SCSource& source) const {
    const SCInst* def = source.opnd->GetDefInst();
    return IsWhole(source) && def && !def->block->IsInRegion(loop_);
  }
  static bool IsWhole(const SCSource& source) { return !source.subloc && source.size == 4 && source.opnd->size == 4; }

  // What a round adds to it. False: it is no counter.
  bool FindStepOf(const SCInst* phi) {
    const SCSource back = phi->src(back_);
    const SCIDVPhiAttr counter = FindStep(phi, back);
    step_ = {Number(counter.step), 4, 0, 0};
    if (counter.elementSize) return counter.step;
    const SCInst* sum = back.opnd->GetDefInst();
    if (phi->GetDst()->size != 4 || !sum || back.subloc || !IsSum(sum)) return false;
    for (uint32_t i : {0, 1}) {
      step_ = sum->src(1 - i);
      if (sum->GetSrcDefInst(i) == phi && IsFixed(step_)) return true;
    }
    return false;
  }

  // Products of `value`, which is the counter and a constant; and of sums of it and others.
  void Reduce(SCInst* counter, SCOperand* value, uint32_t sum, uint32_t depth) {
    Vector<SCUse> uses(compiler_->passArena());  // those that change leave the list
    for (const SCUse& use : value->uses) uses.PushBack(use);
    for (const SCUse& use : uses) {
      SCInst* inst = use.inst;
      if (!inst->IsLive() || inst->GetNumDsts() != 1 || inst->GetSrcCount() != 2 || inst->IsPhi()) continue;
      if (inst->block->GetInnermostLoop() != loop_ || !IsWhole(inst->src(use.srcIndex))) continue;
      const SCSource& other = inst->src(1 - use.srcIndex);
      const bool isConstant = other.opnd->IsImm();
      if (IsProduct(inst)) {
        if (isConstant || (!sum && IsFixed(other)))
          Replace(inst, Find(counter, other), isConstant ? sum * other.opnd->immLow : 0);
      } else if (depth < 8 && isConstant && IsSum(inst)) {
        Reduce(counter, inst->GetDst(), sum + other.opnd->immLow, depth + 1);
      }
    }
  }

  SCOperand* Number(uint32_t value) const {
    SCOperand* number = new (compiler_->passArena()) SCOperand();
    number->kind = kind::Imm, number->size = 4, number->imm = value;
    return number;
  }

  // Computed in front of the loop, unless it is known now.
  SCOperand* Multiply(const SCSource& a, const SCSource& b) {
    if (a.opnd->IsImm() && b.opnd->IsImm()) return Number(a.opnd->immLow * b.opnd->immLow);
    const bool isFirst = a.opnd->IsImm();
    const SCSource &constant = isFirst ? a : b, &other = isFirst ? b : a;
    if (constant.opnd->IsImm() && !constant.opnd->immLow) return constant.opnd;
    if (constant.opnd->IsImm() && constant.opnd->immLow == 1 && IsWhole(other)) return other.opnd;
    SCInst* product = Build(compiler_, op::V_MUL_LO_I32, VectorTemp(), Part(a), Part(b));
    before_->InsertBeforeBranch(product);
    return product->GetDst();
  }

  // The counter's product, as a value of the header.
  SCOperand* Find(SCInst* counter, const SCSource& factor) {
    const bool isConstant = factor.opnd->IsImm();
    const uint32_t constant = isConstant ? factor.opnd->immLow : 0;
    const SCOperand* variable = isConstant ? nullptr : factor.opnd;
    for (const Reduction& known : reductions_)
      if (known.counter == counter && known.factor == variable && known.constant == constant) return known.value;

    SCInst* product = Build(compiler_, op::PHI, VectorTemp(), Multiply(counter->src(1 - back_), factor));
    SCInst* next = Build(compiler_, op::V_ADD_I32, VectorTemp(), product, Multiply(factor, step_));
    product->SetSrc(1, next->GetDst());
    if (back_ == 0) product->SwapSrcs();
    header_->InsertAfterPhis(product);
    loop_->latch->InsertBeforeBranch(next);
    reductions_.PushBack({counter, variable, constant, product->GetDst()});
    return product->GetDst();
  }

  void Replace(SCInst* inst, SCOperand* product, uint32_t sum) {
    SCInst* value = sum ? Build(compiler_, op::V_ADD_I32, To(inst), product, sum)
                        : Build(compiler_, op::V_MOV_B32, To(inst), product);
    inst->block->InsertBefore(inst, value);
    inst->Remove();
  }

  Compiler* compiler_;
  WhileLoop* loop_ = nullptr;
  SCBlock *header_ = nullptr, *before_ = nullptr;
  int32_t back_ = 0;              // the header's way in from the latch
  SCSource step_ = {};            // of the counter at hand
  Vector<Reduction> reductions_;  // of the loop at hand
};

}  // namespace

void ReduceProducts(Compiler* compiler) { SCOSR(compiler).Run(); }

}  // namespace sc
