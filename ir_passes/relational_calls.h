// Calls of OpenCL's relational functions become comparisons, those of SPIR's conversions the instructions that they
// are.
#pragma once

namespace llvm {
class Module;
}

void convertRelationalBuiltins(llvm::Module& module);
void convertConversionBuiltins(llvm::Module& module);
