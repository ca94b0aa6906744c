// LLVM IR from outside, as bitcode or assembly.
#pragma once

#include <string>
#include <string_view>

namespace llvm {
class LLVMContext;
class Module;
}  // namespace llvm

// The module belongs to the context. Null: this is no LLVM IR, or wrong; the log says why.
llvm::Module* readModule(std::string_view data, llvm::LLVMContext& context, std::string& log);

// As bitcode or as assembly. The module may still be one that LLVM crashes on.
std::string writeModule(const llvm::Module& module, bool asText);
