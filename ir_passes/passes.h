// The passes over OpenCL programs, each made by a function and known to LLVM's registry by its argument.
#pragma once

#include <llvm/Pass.h>

#include <array>
#include <set>
#include <string>

// clang-format off
#define FOR_EACH_OPENCL_PASS(PASS) \
  PASS(AfterLoopDeletion) PASS(BeforeLoopDeletion) PASS(ForgetTargets) PASS(GlobalOptimizer) PASS(HideChoices) \
  PASS(HideRecurrences) PASS(MemCombine) PASS(MergeRepeated) PASS(ReadLoopPragmas) PASS(ScalarReplArrayElem) \
  PASS(ShowHidden) PASS(SplitBlocks) PASS(VectorCoarsening) PASS(ZORDbgmove) \
  PASS(ZORDoubleQuotients) PASS(ZORFenceInfoAnalysis) PASS(ZORInlineAll) PASS(ZORInlineCheap) \
  PASS(ZORInlineSingleCalls) PASS(ZORKeepCalls) PASS(ZORKernelPerfHint) PASS(ZORLivenessPrinter) \
  PASS(ZORLoopRegisters) PASS(ZORLowerToPreciseBuiltins) PASS(ZORMemoryCombined) PASS(ZORPeepholeOpt) \
  PASS(ZORPrepareCalls) PASS(ZORReciprocals) PASS(ZORRemoveNoalias) PASS(ZORSelectValues) PASS(ZORShareAddresses) \
  PASS(ZORSimplifyCall) PASS(ZORSimplifyLibCalls) PASS(ZORSkipKnownBranches) PASS(ZORSymbolLinkage) \
  PASS(ZORUseNativeCalls) PASS(ZORWrapAround)
// clang-format on

namespace llvm {
class PassRegistry;
#define PASS(name) void initialize##name##Pass(PassRegistry&);
FOR_EACH_OPENCL_PASS(PASS)
#undef PASS
}  // namespace llvm

void initializeOpenCLPasses();                       // all of them, and those of LLVM that compiles use
std::string findUnknownPass(llvm::StringRef names);  // with colons between them. Empty: there are passes for all

std::array<llvm::FunctionPass*, 3> createCombineInstructionsPasses();
std::pair<llvm::FunctionPass*, llvm::FunctionPass*> createKeepCallsPasses();  // to stand around one that copies blocks
llvm::FunctionPass* createMemCombinePass(unsigned maxWidth);  // bytes
llvm::FunctionPass* createMergeRepeatedPass();
llvm::ModulePass* createScalarReplArrayElemPass(unsigned bankWidth, unsigned maxElementSize);  // bytes
llvm::FunctionPass* createShortMemoryDependencePass();
constexpr const char* kHiddenMark = "zor.hidden";  // on an instruction that stands for its first operand ...
llvm::FunctionPass* createShowHiddenPass();        // ... until this
std::pair<llvm::FunctionPass*, llvm::FunctionPass*> createSplitBlocksPasses();  // to stand around CodeGenPrepare
std::array<llvm::FunctionPass*, 3> createSplitObjectsPasses();
llvm::ImmutablePass* createZORAliasAnalysisPass();
llvm::FunctionPass* createZORDbgmovePass();
llvm::ModulePass* createZORGlobalOptimizerPass();
llvm::Pass* createZORInlineAllPass(bool linkedProgram);
llvm::Pass* createZORInlineCheapPass(int threshold);
llvm::Pass* createZORInlineConstantsPass();
llvm::Pass* createZORInlineLeavesPass();
llvm::Pass* createZORInlineSingleCallsPass();
llvm::FunctionPass* createZORMemoryCombinedPass();
llvm::FunctionPass* createZORPeepholeOptPass();
llvm::ModulePass* createZORKernelPerfHintPass();
llvm::ModulePass* createZORLowerToPreciseBuiltinsPass();
llvm::FunctionPass* createZORLivenessPrinterPass();
llvm::FunctionPass* createZORLoopRegistersPass();
llvm::FunctionPass* createZORMarkDivisionsPass();
llvm::ModulePass* createZORPrepareCallsPass();
llvm::FunctionPass* createZORReciprocalsPass();
llvm::ModulePass* createZORRemoveNoaliasPass();
llvm::FunctionPass* createZORRestoreDivisionsPass();
llvm::FunctionPass* createZORSelectValuesPass();
llvm::FunctionPass* createZORShareAddressesPass();
llvm::ModulePass* createZORSimplifyCallPass();
llvm::FunctionPass* createZORSimplifyLibCallsPass();
llvm::FunctionPass* createZORSkipKnownBranchesPass();
llvm::ModulePass* createZORSymbolLinkagePass(bool linkedProgram, const std::set<std::string>* keepNames);
llvm::FunctionPass* createZORUseNativeCallsPass(llvm::StringRef list);  // "all", or names with commas
llvm::FunctionPass* createZORWrapAroundPass();
