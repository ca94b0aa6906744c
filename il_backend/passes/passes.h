// The passes between an optimised module and instruction selection.
#pragma once

namespace llvm {
class ModulePass;

// Gives each kernel its stub: a function without parameters that calls it. The wrapper in the text starts the stub.
ModulePass* createZORILCreateKernelStub();
// Reads the module's annotations; from then on ZORILModuleInfo knows its kernels.
ModulePass* createZORILReadModule();
}  // namespace llvm
