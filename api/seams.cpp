// Stands in for the subsystems that aren't built yet: see seams.h.
#include "api/seams.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/Module.h>

// ---- Not there: callers get an error

bool verifySpirModule(llvm::Module&, SpirCheck, std::string& message) {
  message = "SPIR modules can't be verified.\n";
  return false;
}

bool loadSpirModule(llvm::Module& module) { return !llvm::Triple(module.getTargetTriple()).isSPIR(); }
bool transformForeignKernels(llvm::Module&) { return false; }
