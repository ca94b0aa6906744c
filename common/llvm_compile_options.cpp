#include "common/llvm_compile_options.h"

#include <mutex>
#include <unordered_map>

namespace {

struct Registry {
  std::mutex mutex;
  std::unordered_map<llvm::LLVMContext*, LlvmCompileOptions*> options;
} registry;

}  // namespace

void setCompileOptions(llvm::LLVMContext& context, LlvmCompileOptions* options) {
  std::lock_guard lock(registry.mutex);
  if (options)
    registry.options[&context] = options;
  else
    registry.options.erase(&context);
}

LlvmCompileOptions* compileOptionsOf(llvm::LLVMContext& context) {
  std::lock_guard lock(registry.mutex);
  const auto found = registry.options.find(&context);
  return found == registry.options.end() ? nullptr : found->second;
}
