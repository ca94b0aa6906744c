// What is known only here: in a kernel that asks for a group size, get_local_size is a constant. And where null points,
// a GPU has nothing: what is read there is 0, what is written is gone.
#include <llvm/Analysis/InstructionSimplify.h>
#include <llvm/CodeGen/MachineModuleInfo.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/Pass.h>

#include "il_backend/module_info.h"
#include "il_backend/passes/passes.h"

using namespace llvm;

namespace {

class ZORILPeepholeOpt final : public FunctionPass {
 public:
  static char ID;
  ZORILPeepholeOpt() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "ZORIL PeepHole Optimization Pass"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<MachineModuleInfoWrapperPass>();
    usage.setPreservesAll();
  }
  bool runOnFunction(Function&) override;
};
char ZORILPeepholeOpt::ID;

bool removeNullAccesses(Function& function) {
  bool isChanged = false;
  for (Instruction& access : make_early_inc_range(instructions(function))) {
    const Value* address = getLoadStorePointerOperand(&access);
    const bool hasZero = !access.getType()->isX86_MMXTy();  // the one type in memory that LLVM knows no constant of
    if (!address || !isa<ConstantPointerNull>(address) || !hasZero) continue;
    if (isa<LoadInst>(access)) access.replaceAllUsesWith(Constant::getNullValue(access.getType()));
    access.eraseFromParent();
    isChanged = true;
  }
  return isChanged;
}

bool ZORILPeepholeOpt::runOnFunction(Function& function) {
  const bool isChanged = removeNullAccesses(function);
  const auto& module = ZORILModuleInfo::of(getAnalysis<MachineModuleInfoWrapperPass>().getMMI());
  const ZORILKernelRecord* kernel = module.getKernel(function.getName());
  if (!kernel || !kernel->attributes || !kernel->attributes->hasReqdGroupSize) return isChanged;
  const auto& size = kernel->attributes->reqdGroupSize;
  SmallVector<CallInst*, 8> calls;
  for (Instruction& instruction : instructions(function)) {
    auto* call = dyn_cast<CallInst>(&instruction);
    const Function* callee = call ? call->getCalledFunction() : nullptr;
    if (callee && callee->getName() == "__zoril_get_local_size_int") calls.push_back(call);
  }
  for (CallInst* call : calls) {
    Constant* known = ConstantDataVector::get(function.getContext(), ArrayRef<uint32_t>{size[0], size[1], size[2], 0});
    if (known->getType() == call->getType()) replaceAndRecursivelySimplify(call, known);
  }
  return isChanged || !calls.empty();
}

}  // namespace

FunctionPass* llvm::createZORILPeepholeOpt() { return new ZORILPeepholeOpt; }
