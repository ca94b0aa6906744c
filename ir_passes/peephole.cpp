// Two things that are constants only when all calls are inlined: the sampler of an image read, which the code generator
// wants as a number, and the answer to "is this argument a constant?", by which library functions choose their way.
#include <llvm/ADT/StringSwitch.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/GlobalVariable.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORPeepholeOpt : public FunctionPass {
 public:
  static char ID;
  ZORPeepholeOpt() : FunctionPass(ID) { initializeZORPeepholeOptPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  bool runOnFunction(Function& function) override;
};

// "__zoril_image2d_array_read_norm" and the like: their second argument is the sampler.
bool readsImage(StringRef name) {
  if (!name.consume_front("__zoril_image")) return false;
  if (!name.consume_back("_read_norm") && !name.consume_back("_read_unnorm")) return false;
  return StringSwitch<bool>(name).Cases("1d", "1d_array", "1d_buffer", "2d", "2d_array", "3d", true).Default(false);
}

// A sampler variable's value, when `call` reads an image with it.
Constant* samplerOf(const CallInst& call, StringRef callee) {
  auto* load = readsImage(callee) && call.arg_size() > 1 ? dyn_cast<LoadInst>(call.getArgOperand(1)) : nullptr;
  auto* variable = load ? dyn_cast<GlobalVariable>(load->getPointerOperand()) : nullptr;
  if (!variable || variable->getAddressSpace() != 0 || !variable->hasInitializer()) return nullptr;
  Constant* value = variable->getInitializer();
  return value->getType()->isIntegerTy(32) && load->getType() == value->getType() ? value : nullptr;
}

}  // namespace

char ZORPeepholeOpt::ID = 0;
INITIALIZE_PASS(ZORPeepholeOpt, "zorpeephole", "ZOR OpenCL Peephole Optimization", false, false)
FunctionPass* createZORPeepholeOptPass() { return new ZORPeepholeOpt; }

bool ZORPeepholeOpt::runOnFunction(Function& function) {
  bool changed = false;
  SmallVector<CallInst*, 16> questions;
  for (Instruction& instruction : instructions(function)) {
    auto* call = dyn_cast<CallInst>(&instruction);
    const Function* callee = call ? call->getCalledFunction() : nullptr;
    if (!callee) continue;
    if (Constant* sampler = samplerOf(*call, callee->getName())) {
      call->getArgOperand(1)->replaceAllUsesWith(sampler);
      changed = true;
    } else if (callee->getName().startswith("__zoril_is_constant") && call->arg_size() > 0 &&
               call->getType()->isIntegerTy(32)) {
      questions.push_back(call);
    }
  }
  for (CallInst* call : questions) {
    call->replaceAllUsesWith(ConstantInt::get(call->getType(), isa<Constant>(call->getArgOperand(0))));
    call->eraseFromParent();
  }
  return changed || !questions.empty();
}
