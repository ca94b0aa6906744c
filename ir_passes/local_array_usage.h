// A kernel's local arrays lie in the local memory of the kernel that a host starts. So a kernel with local arrays can't
// be called by another one.
#pragma once

#include <string>

namespace llvm {
class Module;
}

// False: `message` names the first such kernel and its caller.
bool checkLocalArrayUsage(llvm::Module& module, std::string& message);
