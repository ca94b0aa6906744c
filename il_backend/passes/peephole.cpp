// What is known only here: in a kernel that asks for a group size, get_local_size is a constant.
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

bool ZORILPeepholeOpt::runOnFunction(Function& function) {
  const auto& module = ZORILModuleInfo::of(getAnalysis<MachineModuleInfoWrapperPass>().getMMI());
  const ZORILKernelRecord* kernel = module.getKernel(function.getName());
  if (!kernel || !kernel->attributes || !kernel->attributes->hasReqdGroupSize) return false;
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
  return !calls.empty();
}

}  // namespace

FunctionPass* llvm::createZORILPeepholeOpt() { return new ZORILPeepholeOpt; }
