// Exceptions of C++ belong to the work-item that runs, for a host may let others run at each barrier.
#pragma once

namespace llvm {
class Module;
}

// The variables in which a program and the library's functions (builtins/host/exceptions.c) keep what goes on become
// fields of the work-item's record, and kernels start where an uncaught exception can end them.
void lowerExceptionState(llvm::Module& program);
