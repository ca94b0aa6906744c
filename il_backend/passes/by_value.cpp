// A struct that a function gets by value is its own: it may change it. Calls pass an address, so what a callee might
// write to is copied first.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>

#include <map>

#include "il_backend/function_info.h"
#include "il_backend/passes/passes.h"

using namespace llvm;

namespace {

class ZORILByValueCopies final : public FunctionPass {
 public:
  static char ID;
  ZORILByValueCopies() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Copy structs that are passed by value"; }
  bool runOnFunction(Function&) override;
};
char ZORILByValueCopies::ID;

// Whether it writes to no private memory but its own: then its caller's struct will do.
bool leavesPrivateMemory(const Function& callee) {
  return callee.onlyReadsMemory() || all_of(callee.args(), [](const Argument& argument) {
           return !argument.getType()->isPointerTy() || argument.getType()->getPointerAddressSpace() ||
                  argument.onlyReadsMemory();
         });
}

bool ZORILByValueCopies::runOnFunction(Function& function) {
  if (isStubName(function.getName())) return false;   // it has made copies of its own
  const DataLayout& layout = function.getParent()->getDataLayout();
  SmallVector<CallBase*, 16> calls;
  for (Instruction& instruction : instructions(function))
    if (auto* call = dyn_cast<CallBase>(&instruction))
      if (const Function* callee = call->getCalledFunction(); callee && !callee->isDeclaration()) calls.push_back(call);

  std::map<std::pair<Type*, unsigned>, AllocaInst*> places;   // one call after the other uses them
  for (CallBase* call : calls) {
    if (leavesPrivateMemory(*call->getCalledFunction())) continue;
    for (unsigned i = 0; i < call->arg_size(); ++i) {
      if (!call->isByValArgument(i)) continue;
      Type* const type = call->getParamByValType(i);
      Value* const from = call->getArgOperand(i);
      AllocaInst*& place = places[{type, i}];
      if (!place)
        place = IRBuilder<>(&*function.getEntryBlock().getFirstInsertionPt()).CreateAlloca(type, nullptr, "by.value");
      const Align alignment = call->getParamAlign(i).getValueOr(layout.getABITypeAlign(type));
      place->setAlignment(std::max(place->getAlign(), alignment));
      IRBuilder<> builder(call);
      builder.CreateMemCpy(place, place->getAlign(), from, from->getPointerAlignment(layout),
                           layout.getTypeAllocSize(type));
      call->setArgOperand(i, builder.CreateBitCast(place, from->getType()));
    }
  }
  return !places.empty();
}

}  // namespace

FunctionPass* llvm::createZORILByValueCopies() { return new ZORILByValueCopies; }
