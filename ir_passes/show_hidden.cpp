// Behind a pass of LLVM's that mustn't see some values: what stands for them there goes again.
#include <llvm/IR/InstIterator.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ShowHidden final : public FunctionPass {
 public:
  static char ID;
  ShowHidden() : FunctionPass(ID) { initializeShowHiddenPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesCFG(); }

  bool runOnFunction(Function& function) override {
    const unsigned mark = function.getContext().getMDKindID(kHiddenMark);
    bool any = false;
    // The iterator is already past an instruction when the body sees it, so erasing it doesn't
    // break the loop.
    for (Instruction& instruction : make_early_inc_range(instructions(function)))
      if (instruction.getMetadata(mark)) {
        // Operand 0 is the value that was hidden, and the users get it back directly. This comes
        // before the erasing, since an instruction that still has uses mustn't be deleted.
        instruction.replaceAllUsesWith(instruction.getOperand(0));
        instruction.eraseFromParent();
        any = true;
      }
    return any;
  }
};
char ShowHidden::ID;

}  // namespace

INITIALIZE_PASS(ShowHidden, "show-hidden", "Show the values that were hidden from a pass", false, false)

FunctionPass* createShowHiddenPass() { return new ShowHidden; }
