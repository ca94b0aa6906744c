// The passes over OpenCL programs, each made by a function and known to LLVM's registry by its argument.
#pragma once

#include <llvm/Pass.h>

namespace llvm {
class PassRegistry;

void initializeZORFenceInfoAnalysisPass(PassRegistry&);
void initializeZORRemoveNoaliasPass(PassRegistry&);
}  // namespace llvm

llvm::ModulePass* createZORFenceInfoAnalysisPass();
llvm::ModulePass* createZORRemoveNoaliasPass();
