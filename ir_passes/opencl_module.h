// What a module tells of itself: its kernels, the names that others look for, its target and its versions.
//
// A kernel k of OpenCL C is __OpenCL_k_kernel. On the host's processor __OpenCL_k_stub calls it, and the variables
// __OpenCL_k_metadata and __OpenCL_k_nature describe it. A function with SPIR's calling convention for kernels is one
// whatever its name.
#pragma once

#include <llvm/ADT/StringRef.h>

namespace llvm {
class Function;
class GlobalValue;
class Module;
}  // namespace llvm

bool isOpenCLKernel(const llvm::Function& function);
bool isKernelStub(const llvm::GlobalValue& value);
bool isReservedSymbol(const llvm::GlobalValue& value);   // the host, LLVM or the code generator knows the name
bool isPreservedSymbol(const llvm::GlobalValue& value);  // any of the three

// Without a kernel or a stub, what a program is for are its other functions.
bool hasKernels(const llvm::Module& module);

bool isGPUTriple(llvm::StringRef triple);
bool isHSAILTriple(llvm::StringRef triple);

unsigned getOpenCLVersion(const llvm::Module& module);  // 120 for 1.2, the newest of linked ones; 0: it doesn't say
