#include "ir_passes/kernel_nature.h"

#include <llvm/ADT/SetVector.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/InstrTypes.h>
#include <llvm/IR/Module.h>

using namespace llvm;

// Up the calls, from the barrier to the stubs. Constants on the way are casts of a function.
void exportKernelNature(Module& module) {
  Function* barrier = module.getFunction("barrier");
  if (!barrier) return;
  SetVector<Value*> reached;
  reached.insert(barrier);
  for (size_t i = 0; i < reached.size(); ++i)
    for (User* user : reached[i]->users()) {
      if (isa<Constant>(user) && !isa<GlobalValue>(user)) reached.insert(user);
      else if (auto* call = dyn_cast<CallBase>(user)) reached.insert(call->getFunction());
    }

  Type* word = Type::getInt32Ty(module.getContext());
  auto* nature = StructType::get(module.getContext(), {word, word}, /*isPacked=*/true);
  for (Value* value : reached) {
    StringRef name = value->getName();
    if (!isa<Function>(value) || !name.startswith("__OpenCL_") || !name.consume_back("_stub")) continue;
    auto* variable = dyn_cast<GlobalVariable>(module.getOrInsertGlobal((name + "_nature").str(), nature));
    if (variable)
      variable->setInitializer(ConstantStruct::get(nature, {ConstantInt::get(word, 1), ConstantInt::get(word, 0)}));
  }
}
