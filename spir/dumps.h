// Files that the environment asks for, in the current directory. They follow no links.
#pragma once

#include <llvm/ADT/StringRef.h>

namespace llvm {
class Module;
}

namespace spir {

// ZOR_SPIR_DUMP_BUILTIN: a line for each name in _builtin.txt.
void dumpBuiltinName(llvm::StringRef name, llvm::StringRef mangled);

// ZOR_SPIR_KEEP_TEMP: the module before and after loading, _spir_in00.ll and _spir_out00.ll.
// The next has the number 01.
void dumpInput(const llvm::Module& module);
void dumpOutput(const llvm::Module& module);

}  // namespace spir
