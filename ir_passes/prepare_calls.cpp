// What LLVM must know of calls before its first pass runs:
//
// - A call and its function agree on how to pass arguments, else LLVM takes the call for unreachable. Modules come with
//   different conventions, so all functions but kernels get C's.
// - A barrier, and whatever reaches one, is `convergent`: it can't move into or out of a branch, for all work-items of
//   a group must come to the same one.
// - Functions that call each other in a circle stay functions: inlining them would never end.
#include <llvm/ADT/SCCIterator.h>
#include <llvm/Analysis/CallGraph.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include "ir_passes/fence_info.h"
#include "ir_passes/opencl_module.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class ZORPrepareCalls : public ModulePass {
 public:
  static char ID;
  ZORPrepareCalls() : ModulePass(ID) { initializeZORPrepareCallsPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<ZORFenceInfoAnalysis>();
    usage.setPreservesAll();
  }
  bool runOnModule(Module& module) override;
};

// Conventions that compilers choose for functions that only they call. Kernels have another, and so may the host's
// functions.
bool isOwn(CallingConv::ID convention) {
  return convention == CallingConv::Fast || convention == CallingConv::Cold || convention == CallingConv::SPIR_FUNC;
}

}  // namespace

char ZORPrepareCalls::ID = 0;
INITIALIZE_PASS_BEGIN(ZORPrepareCalls, "zor-prepare-calls", "Make Calls Agree With Their Functions", false, false)
INITIALIZE_PASS_DEPENDENCY(ZORFenceInfoAnalysis)
INITIALIZE_PASS_END(ZORPrepareCalls, "zor-prepare-calls", "Make Calls Agree With Their Functions", false, false)
ModulePass* createZORPrepareCallsPass() { return new ZORPrepareCalls; }

bool ZORPrepareCalls::runOnModule(Module& module) {
  const auto& fences = getAnalysis<ZORFenceInfoAnalysis>();
  for (Function& function : module) {
    if (function.isIntrinsic()) continue;
    if (isOwn(function.getCallingConv())) function.setCallingConv(CallingConv::C);
    if (fences.getFenceFlags(&function)) function.setConvergent();
  }
  for (Function& function : module)
    for (Instruction& instruction : instructions(function)) {
      auto* call = dyn_cast<CallBase>(&instruction);
      const auto* callee = call ? dyn_cast<Function>(call->getCalledOperand()->stripPointerCastsAndAliases()) : nullptr;
      if (call && !callee && isOwn(call->getCallingConv())) call->setCallingConv(CallingConv::C);
      if (!callee) continue;
      call->setCallingConv(callee->getCallingConv());
      if (callee->isConvergent()) call->setConvergent();
    }

  CallGraph calls(module);
  for (auto group = scc_begin(&calls); !group.isAtEnd(); ++group)
    if (group->size() > 1)
      for (const CallGraphNode* node : *group)
        if (Function* function = node->getFunction()) {
          function->removeFnAttr(Attribute::AlwaysInline);
          function->addFnAttr(Attribute::NoInline);
        }
  return true;
}
