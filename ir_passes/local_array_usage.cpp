#include "ir_passes/local_array_usage.h"

#include <llvm/ADT/DenseMap.h>
#include <llvm/IR/InstrTypes.h>
#include <llvm/IR/Module.h>

using namespace llvm;

namespace {

bool isKernel(const Function& f) {
  return f.getCallingConv() == CallingConv::SPIR_KERNEL ||
         (f.getName().startswith("__OpenCL_") && f.getName().endswith("_kernel"));
}

std::string displayName(const Function& f) {
  StringRef name = f.getName();
  if (f.getCallingConv() != CallingConv::SPIR_KERNEL) name.consume_front("__OpenCL_"), name.consume_back("_kernel");
  return name.str();
}

// The function through which a kernel reaches `callee`: a kernel, or one that a kernel reaches. Null: none does. A
// function that is being looked at counts as not reached, so recursion ends.
const Function* callerOf(const Function& callee, DenseMap<const Function*, const Function*>& known) {
  const auto [entry, isNew] = known.try_emplace(&callee, nullptr);
  if (!isNew) return entry->second;
  for (const User* user : callee.users()) {
    const auto* call = dyn_cast<CallBase>(user);
    if (!call) continue;
    const Function* caller = call->getFunction();
    if (isKernel(*caller) || callerOf(*caller, known)) return known[&callee] = caller;
  }
  return nullptr;
}

}  // namespace

bool checkLocalArrayUsage(Module& module, std::string& message) {
  // On the host, calls of this function give the arrays' places.
  SmallVector<const User*, 32> users;
  const auto add = [&](const Value& value) { users.append(value.user_begin(), value.user_end()); };
  if (const Function* place = module.getFunction("__zor_get_local_mem_addr")) add(*place);
  for (const GlobalVariable& variable : module.globals())
    if (variable.getAddressSpace() == 3) add(variable);

  DenseMap<const Function*, const Function*> known;
  for (size_t i = 0; i < users.size(); ++i) {
    const User* user = users[i];
    if (isa<ConstantExpr>(user)) add(*user);   // a part of the array
    const auto* instruction = dyn_cast<Instruction>(user);
    const Function* function = instruction ? instruction->getFunction() : nullptr;
    const Function* caller = function && isKernel(*function) ? callerOf(*function, known) : nullptr;
    if (!caller) continue;
    message = "Kernel " + displayName(*function) + " uses local array. It should not be called by another kernel " +
              displayName(*caller) + ".";
    return false;
  }
  return true;
}
