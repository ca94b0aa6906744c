// The passes over OpenCL programs, each made by a function and known to LLVM's registry by its argument.
#pragma once

#include <llvm/Pass.h>

#include <array>
#include <set>
#include <string>

namespace llvm {
class PassRegistry;

void initializeMemCombinePass(PassRegistry&);
void initializeScalarReplArrayElemPass(PassRegistry&);
void initializeVectorCoarseningPass(PassRegistry&);
void initializeZORLivenessPrinterPass(PassRegistry&);
void initializeZORDbgmovePass(PassRegistry&);
void initializeZORFenceInfoAnalysisPass(PassRegistry&);
void initializeZORInlineAllPass(PassRegistry&);
void initializeZORInlineCheapPass(PassRegistry&);
void initializeZORInlineSingleCallsPass(PassRegistry&);
void initializeZORKernelPerfHintPass(PassRegistry&);
void initializeZORLoopRegistersPass(PassRegistry&);
void initializeZORPeepholeOptPass(PassRegistry&);
void initializeZORPrepareCallsPass(PassRegistry&);
void initializeZORReciprocalsPass(PassRegistry&);
void initializeZORRemoveNoaliasPass(PassRegistry&);
void initializeZORShareAddressesPass(PassRegistry&);
void initializeZORSimplifyCallPass(PassRegistry&);
void initializeZORSimplifyLibCallsPass(PassRegistry&);
void initializeZORSymbolLinkagePass(PassRegistry&);
void initializeZORUseNativeCallsPass(PassRegistry&);
}  // namespace llvm

void initializeOpenCLPasses(llvm::PassRegistry&);  // all of them

std::pair<llvm::FunctionPass*, llvm::FunctionPass*> createKeepCallsPasses();  // to stand around one that copies blocks
llvm::FunctionPass* createMemCombinePass(unsigned maxWidth, unsigned minAlignment);  // bytes
llvm::FunctionPass* createMergeRepeatedPass();
llvm::ModulePass* createScalarReplArrayElemPass(unsigned bankWidth, unsigned maxElementSize);  // bytes
llvm::FunctionPass* createShortMemoryDependencePass();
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
