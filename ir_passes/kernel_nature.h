// Tells hosts which kernels' work-items wait for each other.
#pragma once

namespace llvm {
class Module;
}

// Of each kernel k whose stub reaches a call of `barrier`, defines __OpenCL_k_nature.
void exportKernelNature(llvm::Module& module);
