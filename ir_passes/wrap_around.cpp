// -ignore-signed-overflow=false: signed sums may wrap around, so nothing follows from their sign.
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Operator.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORWrapAround : public FunctionPass {
 public:
  static char ID;
  ZORWrapAround() : FunctionPass(ID) { initializeZORWrapAroundPass(*PassRegistry::getPassRegistry()); }
  bool runOnFunction(Function& function) override {
    bool changed = false;
    // OverflowingBinaryOperator covers add, sub, mul and shl. Asking an instruction of another
    // kind for the flag may be invalid, so the kind is tested first. Nothing is erased, so a plain
    // loop will do. The flag for unsigned wrapping stays.
    for (Instruction& instruction : instructions(function))
      if (isa<OverflowingBinaryOperator>(instruction) && instruction.hasNoSignedWrap())
        instruction.setHasNoSignedWrap(false), changed = true;
    return changed;
  }
};
char ZORWrapAround::ID = 0;

}  // namespace

INITIALIZE_PASS(ZORWrapAround, "wrap-around", "Signed sums wrap around", false, false)

FunctionPass* createZORWrapAroundPass() { return new ZORWrapAround; }
