// Debug information in which a type is its own base, a scope lies in itself or a call was inlined into itself.
#pragma once

namespace llvm {
class Module;
}

// Walks along such links would never end: the module loses all its debug information.
void dropCircularDebugInfo(llvm::Module& module);
