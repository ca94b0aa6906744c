// Modules of the built-in library, and linking, for the phases that do it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace llvm {
class LLVMContext;
class Module;
}  // namespace llvm

// Reads embedded bitcode in place, and function bodies only when they are linked. Null: not readable.
std::unique_ptr<llvm::Module> openLibraryModule(std::string_view bitcode, llvm::LLVMContext& context);

// Before the library is linked: the module gets the target's triple and layout, SPIR becomes the library's own form,
// and atomics become instructions.
void prelinkModule(llvm::Module& module, const std::string& triple, const std::string& dataLayout, bool hasImages);
