// A variable that becomes a register would be a bare constant after `int x = 5;`, with nothing for a debugger to stop
// at. So the constant goes through an addition of zero that has the assignment's line.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Transforms/Utils/PromoteMemToReg.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORDbgmove : public FunctionPass {
 public:
  static char ID;
  ZORDbgmove() : FunctionPass(ID) { initializeZORDbgmovePass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesCFG(); }
  bool runOnFunction(Function& function) override;
};

}  // namespace

char ZORDbgmove::ID = 0;
INITIALIZE_PASS(ZORDbgmove, "dbgmove", "Add a move (add x, 0) for debuggin purpose", false, false)
FunctionPass* createZORDbgmovePass() { return new ZORDbgmove; }

bool ZORDbgmove::runOnFunction(Function& function) {
  bool changed = false;
  for (Instruction& instruction : function.getEntryBlock()) {
    auto* variable = dyn_cast<AllocaInst>(&instruction);
    if (!variable || !isAllocaPromotable(variable)) continue;
    for (User* user : variable->users()) {
      auto* store = dyn_cast<StoreInst>(user);
      Value* value = store ? store->getValueOperand() : nullptr;
      if (!value || !isa<ConstantInt, ConstantFP>(value)) continue;
      const bool isInteger = isa<ConstantInt>(value);
      const auto operation = isInteger ? Instruction::Add : Instruction::FAdd;
      Constant* nothing = ConstantExpr::getBinOpIdentity(operation, value->getType());  // -0.0: others change a -0.0
      auto* move = BinaryOperator::Create(operation, value, nothing, "dbgmove", store);
      move->setDebugLoc(store->getDebugLoc());
      store->setOperand(0, move);
      changed = true;
    }
  }
  return changed;
}
