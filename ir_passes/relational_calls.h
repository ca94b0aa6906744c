// Calls of OpenCL's relational functions become comparisons.
#pragma once

namespace llvm {
class Module;
}

void convertRelationalBuiltins(llvm::Module& module);
