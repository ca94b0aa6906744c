// Stands in for the subsystems that aren't built yet: see seams.h.
#include "api/seams.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/Module.h>

// ---- Not there: callers get an error

bool transformForeignKernels(llvm::Module&) { return false; }
