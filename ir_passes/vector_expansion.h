// The built-in library has functions that work element by element for scalars only. This makes the vectors.
#pragma once

#include <memory>
#include <string>
#include <vector>

namespace llvm {
class Module;
}

// A module that defines the wide functions which the modules declare and use, each by two calls of half its width. Null
// when there are none, or when the modules don't fit together: then `error` says so.
std::unique_ptr<llvm::Module> expandVectorCalls(const std::vector<llvm::Module*>& modules, std::string& error);
