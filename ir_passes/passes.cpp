#include "ir_passes/passes.h"

#include <llvm/ADT/SmallVector.h>
#include <llvm/Analysis/CallGraphSCCPass.h>
#include <llvm/InitializePasses.h>
#include <llvm/PassRegistry.h>

using namespace llvm;

// clang-format off
#define FOR_EACH_PASS_OF_LLVM(PASS) \
  PASS(ADCELegacyPass) PASS(ArgPromotion) PASS(BreakFalseDeps) PASS(CanonicalizeFreezeInLoops) \
  PASS(CFGSimplifyPass) PASS(CFGuard) PASS(ConstantHoistingLegacyPass) PASS(ConstantMergeLegacyPass) \
  PASS(CorrelatedValuePropagation) PASS(DAE) PASS(DSELegacyPass) PASS(DummyCGSCCPass) \
  PASS(EarlyCSEMemSSALegacyPass) PASS(EHContGuardCatchret) PASS(ExpandReductions) PASS(ExpandVectorPredication) \
  PASS(GlobalDCELegacyPass) PASS(GVNLegacyPass) PASS(IndVarSimplifyLegacyPass) PASS(InferAddressSpaces) \
  PASS(InstructionCombiningPass) PASS(IPSCCPLegacyPass) PASS(IVUsersWrapperPass) PASS(JumpThreading) PASS(LazyValueInfoWrapperPass) \
  PASS(LCSSAVerificationPass) PASS(LCSSAWrapperPass) PASS(LegacyDivergenceAnalysis) PASS(LegacyLICMPass) \
  PASS(LoopDeletionLegacyPass) PASS(LoopRotateLegacyPass) PASS(LoopSimplify) PASS(LoopStrengthReduce) \
  PASS(LoopUnroll) PASS(LoopUnswitch) PASS(LowerConstantIntrinsics) PASS(LowerExpectIntrinsic) \
  PASS(LowerInvokeLegacyPass) PASS(LowerSwitchLegacyPass) PASS(MemCpyOptLegacyPass) \
  PASS(MemoryDependenceWrapperPass) PASS(MemorySSAWrapperPass) PASS(MergeICmpsLegacyPass) \
  PASS(PartiallyInlineLibCallsLegacyPass) PASS(PostOrderFunctionAttrsLegacyPass) PASS(PromoteLegacyPass) \
  PASS(PruneEH) PASS(ReassociateLegacyPass) PASS(RegAllocScoring) PASS(ReplaceWithVeclibLegacy) \
  PASS(ScalarizeMaskedMemIntrinLegacyPass) PASS(SCCPLegacyPass) PASS(SROALegacyPass) \
  PASS(StripDeadPrototypesLegacyPass) PASS(TailCallElim) PASS(VerifierLegacyPass)
// clang-format on

// A thread that forks may leave the registry locked in the child, so no compile may add to it. More than these it
// shouldn't hold: when LLVM builds a pipeline, most passes look through all that there are.
void initializeOpenCLPasses() {
  PassRegistry& registry = *PassRegistry::getPassRegistry();
  initializeCodeGen(registry);
#define PASS(name) initialize##name##Pass(registry);
  FOR_EACH_PASS_OF_LLVM(PASS)
  FOR_EACH_OPENCL_PASS(PASS)
#undef PASS
}

std::string findUnknownPass(StringRef names) {
  if (names.empty()) return {};
  initializeOpenCLPasses();
  SmallVector<StringRef, 4> all;
  names.split(all, ':');
  for (const StringRef name : all)
    if (!PassRegistry::getPassRegistry()->getPassInfo(name)) return name.str();
  return {};
}
