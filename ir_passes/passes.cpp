#include "ir_passes/passes.h"

void initializeOpenCLPasses(llvm::PassRegistry& registry) {
  for (const auto initialize : {llvm::initializeMemCombinePass,           llvm::initializeScalarReplArrayElemPass,
                                llvm::initializeVectorCoarseningPass,     llvm::initializeZORLivenessPrinterPass,
                                llvm::initializeZORDbgmovePass,           llvm::initializeZORFenceInfoAnalysisPass,
                                llvm::initializeZORInlineAllPass,         llvm::initializeZORInlineCheapPass,
                                llvm::initializeZORInlineSingleCallsPass, llvm::initializeZORKernelPerfHintPass,
                                llvm::initializeZORLoopRegistersPass,     llvm::initializeZORPeepholeOptPass,
                                llvm::initializeZORPrepareCallsPass,      llvm::initializeZORReciprocalsPass,
                                llvm::initializeZORRemoveNoaliasPass,     llvm::initializeZORShareAddressesPass,
                                llvm::initializeZORSimplifyCallPass,      llvm::initializeZORSimplifyLibCallsPass,
                                llvm::initializeZORSymbolLinkagePass,     llvm::initializeZORUseNativeCallsPass})
    initialize(registry);
}
