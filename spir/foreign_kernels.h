// Kernels of another system, compiled for its own processor, become SPIR.
#pragma once

namespace llvm {
class Module;
}  // namespace llvm

namespace openclir {
// False: the module exports no kernels in a version that is known. It may be half changed then.
bool transform(llvm::Module& module);
}
