// Inlines what costs little, callees first, as LLVM's own inliner does, but for one thing: that one leaves a call alone
// where it expects its caller to be inlined instead, and finds all those calls again in the copies. With functions
// that each call another one several times, copies grow without end.
//
// Before that, calls are inlined whose constants another call may want: power(x, 2) where power calls pow(x, e). And the
// library's smallest functions, such as get_global_id(): they are as good as they can be, so it would be in vain to have
// them go through all passes, as functions do before their callers.
#include <llvm/Analysis/AssumptionCache.h>
#include <llvm/Analysis/CallGraph.h>
#include <llvm/Analysis/InlineCost.h>
#include <llvm/Analysis/TargetTransformInfo.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/InitializePasses.h>
#include <llvm/Transforms/IPO/Inliner.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

// The library's functions know what they call.
bool handsOnConstant(const CallBase& call) {
  const Function* callee = call.getCalledFunction();
  if (!callee || callee->isDeclaration() || callee->getName().startswith("__")) return false;
  const auto isCalledWith = [](const User* user) { return isa<CallInst>(user) && !isa<IntrinsicInst>(user); };
  for (const Argument& parameter : callee->args())
    if (parameter.getArgNo() < call.arg_size() && isa<Constant>(call.getArgOperand(parameter.getArgNo())) &&
        any_of(parameter.users(), isCalledWith))
      return true;
  return false;
}

bool isLeafOfLibrary(const CallBase& call) {
  constexpr unsigned kLargest = 30;
  const Function* callee = call.getCalledFunction();
  if (!callee || callee->isDeclaration() || !callee->hasFnAttribute("zor-library")) return false;
  unsigned size = 0;
  for (const Instruction& instruction : instructions(callee)) {
    const auto* inner = dyn_cast<CallBase>(&instruction);
    if (++size > kLargest || (inner && inner->getCalledFunction() && !isa<IntrinsicInst>(inner))) return false;
  }
  return true;
}

class ZORInlineCheap : public LegacyInlinerBase {
 public:
  static char ID;
  explicit ZORInlineCheap(int threshold = 225, bool (*isWanted)(const CallBase&) = nullptr)
      : LegacyInlinerBase(ID), parameters(getInlineParams(threshold)), isWanted(isWanted) {
    initializeZORInlineCheapPass(*PassRegistry::getPassRegistry());
  }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.addRequired<TargetTransformInfoWrapperPass>();
    LegacyInlinerBase::getAnalysisUsage(usage);
  }
  InlineCost getInlineCost(CallBase& call) override {
    if (isWanted && !isWanted(call)) return InlineCost::getNever("not now");
    const auto assumptions = [this](Function& function) -> AssumptionCache& {
      return ACT->getAssumptionCache(function);
    };
    TargetTransformInfo& target = getAnalysis<TargetTransformInfoWrapperPass>().getTTI(*call.getCalledFunction());
    const InlineCost cost = llvm::getInlineCost(call, parameters, target, assumptions, GetTLI, nullptr, PSI);
    return cost.isVariable() && cost ? InlineCost::getAlways("cheap") : cost;
  }

 private:
  const InlineParams parameters;
  bool (*const isWanted)(const CallBase&);  // null: all calls are
};

}  // namespace

char ZORInlineCheap::ID = 0;
INITIALIZE_PASS_BEGIN(ZORInlineCheap, "inline-cheap", "Inliner for functions that cost little", false, false)
INITIALIZE_PASS_DEPENDENCY(AssumptionCacheTracker)
INITIALIZE_PASS_DEPENDENCY(CallGraphWrapperPass)
INITIALIZE_PASS_DEPENDENCY(ProfileSummaryInfoWrapperPass)
INITIALIZE_PASS_DEPENDENCY(TargetLibraryInfoWrapperPass)
INITIALIZE_PASS_DEPENDENCY(TargetTransformInfoWrapperPass)
INITIALIZE_PASS_END(ZORInlineCheap, "inline-cheap", "Inliner for functions that cost little", false, false)
Pass* createZORInlineCheapPass(int threshold) { return new ZORInlineCheap(threshold); }
Pass* createZORInlineConstantsPass() { return new ZORInlineCheap(225, handsOnConstant); }
Pass* createZORInlineLeavesPass() { return new ZORInlineCheap(225, isLeafOfLibrary); }
