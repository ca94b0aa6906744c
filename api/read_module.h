// LLVM IR from outside, as bitcode or assembly.
#pragma once

#include <string_view>

namespace llvm {
class LLVMContext;
class Module;
}  // namespace llvm

// The module belongs to the context. Null: this is no LLVM IR, or wrong.
llvm::Module* readModule(std::string_view data, llvm::LLVMContext& context);
