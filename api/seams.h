// Where subsystems of their own plug into the driver.
//
// Each function here belongs to a subsystem that seams.cpp stands in for until it is built. A stand-in
// gives an error, never a pretended success; what x86 compiles need is real.
#pragma once

#include <string>
#include <vector>

#include "common/llvm_compile_options.h"
#include "common/phase.h"

namespace llvm {
class Module;
}  // namespace llvm

// ---- The system's own LLVM passes. Those that return a bool: false is failure.
bool prelinkModule(llvm::Module& module, const std::string& triple, const std::string& dataLayout,
                   bool hasImages);
bool transformForeignKernels(llvm::Module& module);  // inputs of type VTC_TYPE_RSLLVMIR_BINARY
