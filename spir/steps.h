// The steps by which a SPIR module becomes the library's own form: see loader.cpp, which runs them in order. Each
// changes the whole module, whose triple and data layout are the target's.
#pragma once

#include <string>

namespace llvm {
class Function;
class Module;
}  // namespace llvm

namespace spir {

// newer_forms.cpp
void adoptNewerForms(llvm::Module& module);

// builtin_names.cpp
void renameBuiltins(llvm::Module& module);

// helper_calls.cpp
void replaceHelperCalls(llvm::Module& module, bool hasImages);

// kernels.cpp
void describeKernels(llvm::Module& module);  // the kernels get their names, and hosts or GPUs what they know them by

// device_fixups.cpp
void replaceSpirFunctions(llvm::Module& module);
void lowerPrintfCalls(llvm::Module& module);
void reencodeSamplers(llvm::Module& module);
void copyStringsToConstantSpace(llvm::Module& module);
void resetCallingConventions(llvm::Module& module);
void renameOpenclStructTypes(llvm::Module& module);

bool isKernel(const llvm::Function& function);
std::string kernelBaseName(const llvm::Function& kernel);  // "k" of k, _Z1kPf and __OpenCL_k_kernel

}  // namespace spir
