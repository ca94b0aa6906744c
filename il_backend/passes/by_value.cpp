// A struct that a function gets by value is its own: it may change it. Calls pass an address, so what a callee might
// write to is copied first.
#include <llvm/Analysis/ValueTracking.h>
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

// Whether it writes to no private memory but its own: then its caller's struct will do. Pointers that it only reads may
// lead to others, and those to the struct.
bool leavesPrivateMemory(const Function& callee) {
  const auto isOwn = [](const Value* place) {
    const auto* type = dyn_cast<PointerType>(place->getType());
    return !type || type->getAddressSpace() || isa<AllocaInst>(getUnderlyingObject(place));
  };
  return callee.onlyReadsMemory() || all_of(instructions(callee), [&](const Instruction& instruction) {
           if (const auto* store = dyn_cast<StoreInst>(&instruction)) return isOwn(store->getPointerOperand());
           const auto* call = dyn_cast<CallBase>(&instruction);
           if (!call || call->onlyReadsMemory()) return true;
           const Function* called = call->getCalledFunction();
           return called && called->isDeclaration() && all_of(call->args(), [&](const Use& argument) {
                    return call->onlyReadsMemory(call->getArgOperandNo(&argument)) || isOwn(argument);
                  });
         });
}

bool ZORILByValueCopies::runOnFunction(Function& function) {
  if (isStubName(function.getName())) return false;   // it has made copies of its own
  const DataLayout& layout = function.getParent()->getDataLayout();
  SmallVector<CallBase*, 16> calls;
  for (Instruction& instruction : instructions(function))
    if (auto* call = dyn_cast<CallBase>(&instruction))
      if (const Function* callee = call->getCalledFunction(); callee && !callee->isDeclaration() && call->hasByValArgument())
        calls.push_back(call);

  std::map<std::pair<Type*, unsigned>, AllocaInst*> places;   // one call after the other uses them
  std::map<const Function*, bool> needNone;
  for (CallBase* call : calls) {
    const auto [known, isNew] = needNone.try_emplace(call->getCalledFunction());
    if (isNew) known->second = leavesPrivateMemory(*known->first);
    if (known->second) continue;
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
