// A kernel's variables in local and region memory. SPIR calls the variable t of the kernel k "k.t".
#pragma once

#include <llvm/ADT/MapVector.h>
#include <llvm/ADT/SmallVector.h>

namespace llvm {
class Function;
class GlobalVariable;
class Module;
}  // namespace llvm

namespace spir {

struct KernelVariables {
  llvm::SmallVector<llvm::GlobalVariable*, 4> locals, regions;
  uint64_t localSize = 0;  // on hosts, once they have their places
};

using VariablesOfKernels = llvm::MapVector<llvm::Function*, KernelVariables>;

// Every kernel has an entry. Variables that other functions use, too, belong to each kernel.
VariablesOfKernels collectKernelVariables(llvm::Module& module);

// On hosts a variable is an offset into the group's memory, which __zor_get_local_mem_addr turns into an address.
void placeLocalVariables(llvm::Module& module, VariablesOfKernels& kernels);

}  // namespace spir
