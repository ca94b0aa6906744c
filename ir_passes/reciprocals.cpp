// Multiplications take the place of divisions:
//
//     x / 3              x * 0.333333343     on GPUs, whose divisions are no more exact
//     a / y + b / y      a * r + b * r       with r = 1 / y, where the program allows reciprocals
//
// LLVM itself takes reciprocals out of loops, and knows constants where it may take any reciprocal.
#include <llvm/ADT/MapVector.h>
#include <llvm/IR/Dominators.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Instructions.h>
#include <llvm/InitializePasses.h>

#include "common/llvm_compile_options.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORReciprocals : public FunctionPass {
 public:
  static char ID;
  ZORReciprocals() : FunctionPass(ID) { initializeZORReciprocalsPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<DominatorTreeWrapperPass>();
    usage.setPreservesCFG();
  }
  bool runOnFunction(Function& function) override;
};

// Of a float constant, rounded once. Null where the number or its reciprocal isn't a normal one.
Constant* reciprocalOf(const Value* divisor) {
  const auto* number = divisor->getType()->isFloatTy() ? dyn_cast<ConstantFP>(divisor) : nullptr;
  if (!number || !number->getValueAPF().isNormal()) return nullptr;
  const APFloat reciprocal(float(1.0 / number->getValueAPF().convertToFloat()));
  return reciprocal.isNormal() ? ConstantFP::get(number->getContext(), reciprocal) : nullptr;
}

void multiply(BinaryOperator& division, Value* reciprocal, const Twine& name) {
  IRBuilder<> builder(&division);
  builder.setFastMathFlags(division.getFastMathFlags());
  division.replaceAllUsesWith(builder.CreateFMul(division.getOperand(0), reciprocal, name));
  division.eraseFromParent();
}

// Divisions by one value. The first is executed before all others.
using Group = SmallVector<BinaryOperator*, 4>;

}  // namespace

char ZORReciprocals::ID = 0;
INITIALIZE_PASS_BEGIN(ZORReciprocals, "reciprocals", "Multiply instead of dividing", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(ZORReciprocals, "reciprocals", "Multiply instead of dividing", false, false)
FunctionPass* createZORReciprocalsPass() { return new ZORReciprocals; }

bool ZORReciprocals::runOnFunction(Function& function) {
  const LlvmCompileOptions* const options = compileOptionsOf(function.getContext());
  const bool knowsConstants = options && options->gpuTarget && options->fdivToFmul && !options->correctlyRoundedDivSqrt;
  const DominatorTree& dominators = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  MapVector<Value*, SmallVector<Group, 1>> groups;
  bool changed = false;
  for (const DomTreeNode* node : depth_first(dominators.getRootNode()))
    for (Instruction& instruction : make_early_inc_range(*node->getBlock())) {
      auto* division = dyn_cast<BinaryOperator>(&instruction);
      if (!division || division->getOpcode() != Instruction::FDiv) continue;
      Value* const divisor = division->getOperand(1);
      if (Constant* reciprocal = knowsConstants ? reciprocalOf(divisor) : nullptr) {
        multiply(*division, reciprocal, "_divC2mulC");
        changed = true;
        continue;
      }
      if (!division->hasAllowReciprocal() || isa<Constant>(divisor)) continue;
      if (!division->getType()->isFloatTy() && !division->getType()->isDoubleTy()) continue;
      SmallVector<Group, 1>& own = groups[divisor];
      const auto precedes = [&](const Group& group) { return dominators.dominates(group[0], division); };
      Group* const group = find_if(own, precedes);
      if (group != own.end()) group->push_back(division);
      else own.push_back({division});
    }
  for (const auto& [ignored, own] : groups)
    for (const Group& group : own) {
      if (group.size() == 1) continue;
      Value* const divisor = group[0]->getOperand(1);   // one that was a division itself may be a product by now
      IRBuilder<> builder(group[0]);
      builder.setFastMathFlags(group[0]->getFastMathFlags());
      Value* const reciprocal = builder.CreateFDiv(ConstantFP::get(divisor->getType(), 1), divisor);
      for (BinaryOperator* division : group) multiply(*division, reciprocal, "");
      changed = true;
    }
  return changed;
}
