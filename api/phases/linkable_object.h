// Programs without kernels may become objects for a linker, which puts several together with those of other compilers.
#pragma once

namespace llvm {
class Module;
}

// Settles what the objects share and what each keeps for itself. A process that loads the object alone runs it as well.
void prepareForLinker(llvm::Module& module);
