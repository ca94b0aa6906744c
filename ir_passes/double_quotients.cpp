// A quotient of doubles that becomes a float: LLVM divides floats instead, for a division that rounds correctly gives
// the same. On GPUs that of floats doesn't, and LLVM can't be told. So divisions of doubles get a flag that does
// nothing for them, before LLVM changes anything. It copies flags, and at the end a division of floats with this one
// becomes what it was:
//
//     fptrunc(fdiv afn double (fpext x), 3)    ->    fdiv afn float x, 3    ->    fptrunc(fdiv double (fpext x), 3)
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORDoubleQuotients final : public FunctionPass {
 public:
  static char ID;
  explicit ZORDoubleQuotients(bool restores = false) : FunctionPass(ID), restores(restores) {
    initializeZORDoubleQuotientsPass(*PassRegistry::getPassRegistry());
  }
  bool runOnFunction(Function&) override;

 private:
  const bool restores;
};
char ZORDoubleQuotients::ID;

bool ZORDoubleQuotients::runOnFunction(Function& function) {
  bool changed = false;
  for (Instruction& division : make_early_inc_range(instructions(function))) {
    Type* const type = division.getType();
    if (division.getOpcode() != Instruction::FDiv) continue;
    changed = true;
    const bool isDouble = type->getScalarType()->isDoubleTy();
    if (isDouble || !restores || !division.hasApproxFunc()) {
      division.setHasApproxFunc(isDouble && !restores);
      continue;
    }
    IRBuilder<> builder(&division);
    Type* const wide = type->getWithNewType(builder.getDoubleTy());
    Value* const quotient = builder.CreateFDiv(builder.CreateFPExt(division.getOperand(0), wide),
                                               builder.CreateFPExt(division.getOperand(1), wide));
    division.replaceAllUsesWith(builder.CreateFPTrunc(quotient, type));
    division.eraseFromParent();
  }
  return changed;
}

}  // namespace

INITIALIZE_PASS(ZORDoubleQuotients, "double-quotients", "Keep quotients of doubles exact", false, false)

FunctionPass* createZORMarkDivisionsPass() { return new ZORDoubleQuotients(/*restores=*/false); }
FunctionPass* createZORRestoreDivisionsPass() { return new ZORDoubleQuotients(/*restores=*/true); }
