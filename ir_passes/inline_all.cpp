// GPUs run calls slowly or not at all, so every call is inlined unless its function is marked `noinline`.
//
// Where functions call each other several times, copies can grow without end: thirty functions that each call the next
// one twice make a billion. So a function that has grown large by itself and is called from several places stays one.
#include <llvm/Analysis/CallGraph.h>
#include <llvm/Analysis/InlineCost.h>
#include <llvm/IR/Module.h>
#include <llvm/InitializePasses.h>
#include <llvm/Transforms/IPO/Inliner.h>

#include "ir_passes/inliner_controls.h"
#include "ir_passes/opencl_module.h"
#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr unsigned kMostCopiedInstructions = 100000;

class ZORInlineAll : public LegacyInlinerBase {
 public:
  static char ID;
  explicit ZORInlineAll(bool linkedProgram = false) : LegacyInlinerBase(ID, true), linkedProgram(linkedProgram) {
    initializeZORInlineAllPass(*PassRegistry::getPassRegistry());
  }
  InlineCost getInlineCost(CallBase& call) override;
  using LegacyInlinerBase::doFinalization;
  using LegacyInlinerBase::doInitialization;
  bool doInitialization(CallGraph& calls) override;
  bool doFinalization(CallGraph& calls) override;

 private:
  bool removeUncalled(CallGraph& calls);
  const bool linkedProgram;
};

}  // namespace

char ZORInlineAll::ID = 0;
INITIALIZE_PASS_BEGIN(ZORInlineAll, "inline-all", "Inliner for inlining all functions", false, false)
INITIALIZE_PASS_DEPENDENCY(CallGraphWrapperPass)
INITIALIZE_PASS_END(ZORInlineAll, "inline-all", "Inliner for inlining all functions", false, false)
Pass* createZORInlineAllPass(bool linkedProgram) { return new ZORInlineAll(linkedProgram); }

InlineCost ZORInlineAll::getInlineCost(CallBase& call) {
  Function* callee = call.getCalledFunction();
  if (!callee || callee->isDeclaration()) return InlineCost::getNever("no definition");
  if (!linkedProgram && callee->isInterposable()) return InlineCost::getNever("may be replaced");
  if (call.isNoInline()) return InlineCost::getNever("noinline");
  if (!isInlineViable(*callee).isSuccess()) return InlineCost::getNever("can't be inlined");
  if (!callee->hasOneUse() && !callee->hasFnAttribute(Attribute::AlwaysInline) && !hasImageArgument(*callee) &&
      callee->getInstructionCount() > kMostCopiedInstructions)
    return InlineCost::getNever("too many copies");
  return InlineCost::getAlways("GPUs inline all calls");
}

// Functions that nobody calls would be filled with copies of others.
bool ZORInlineAll::doInitialization(CallGraph& calls) {
  return linkedProgram && hasKernels(calls.getModule()) && removeUncalled(calls);
}

bool ZORInlineAll::doFinalization(CallGraph& calls) {
  return linkedProgram && hasKernels(calls.getModule()) ? removeUncalled(calls) : removeDeadFunctions(calls);
}

// Whatever nobody calls any more goes, whatever its linkage, and then what it called itself.
bool ZORInlineAll::removeUncalled(CallGraph& calls) {
  SmallVector<CallGraphNode*, 16> open, dead;
  for (Function& function : calls.getModule()) open.push_back(calls.getOrInsertFunction(&function));
  while (!open.empty()) {
    CallGraphNode* node = open.pop_back_val();
    Function* called = node->getFunction();
    if (!called || called->isDeclaration() || isPreservedSymbol(*called)) continue;
    called->removeDeadConstantUsers();
    for (User* user : make_early_inc_range(called->users()))
      if (auto* alias = dyn_cast<GlobalAlias>(user); alias && alias->use_empty()) alias->eraseFromParent();
    if (!called->use_empty()) continue;
    for (auto& call : *node) open.push_back(call.second);
    called->dropAllReferences();
    node->removeAllCalledFunctions();
    calls.getExternalCallingNode()->removeAnyCallEdgeTo(node);
    dead.push_back(node);
  }
  for (CallGraphNode* node : dead) delete calls.removeFunctionFromModule(node);
  return !dead.empty();
}
