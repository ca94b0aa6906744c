// Atomic functions of OpenCL C become LLVM's atomic instructions.
#pragma once

namespace llvm {
class Module;
}

// True when a call was replaced. Programs for GPUs stay as they are: their code generator knows the functions.
bool lowerAtomics(llvm::Module& module);
