// Large copies become loops over bytes: instruction selection would write a load and a store for each word.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Pass.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

#include "il_backend/passes/passes.h"

using namespace llvm;

namespace {

constexpr uint64_t kLarge = 128;  // bytes

class ZORILLowerAggrCopies final : public FunctionPass {
 public:
  static char ID;
  ZORILLowerAggrCopies() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower aggregate copies/intrinsics into loops"; }
  bool runOnFunction(Function&) override;
};
char ZORILLowerAggrCopies::ID;

struct Bytes {
  Value* address;
  bool isVolatile;
};

// A loop in front of an instruction that runs for each index below `length`, from 0 on, or from the end down.
template <class Body>
void createLoop(Instruction* before, Value* length, bool isDownward, Body body) {
  Type* type = length->getType();
  BasicBlock* const head = before->getParent();
  BasicBlock* const rest = head->splitBasicBlock(before, "split");
  BasicBlock* const loop = BasicBlock::Create(head->getContext(), "loadstoreloop", head->getParent(), rest);
  head->getTerminator()->eraseFromParent();
  IRBuilder<> builder(head);
  Constant* const zero = ConstantInt::get(type, 0);
  if (isa<ConstantInt>(length)) builder.CreateBr(loop);
  else builder.CreateCondBr(builder.CreateICmpEQ(length, zero), rest, loop);

  builder.SetInsertPoint(loop);
  PHINode* const counter = builder.CreatePHI(type, 2);
  Value* next;
  if (isDownward) {
    next = builder.CreateSub(counter, ConstantInt::get(type, 1));
    body(builder, next);
    builder.CreateCondBr(builder.CreateICmpEQ(next, zero), rest, loop);
  } else {
    body(builder, counter);
    next = builder.CreateAdd(counter, ConstantInt::get(type, 1));
    builder.CreateCondBr(builder.CreateICmpULT(next, length), loop, rest);
  }
  counter->addIncoming(isDownward ? length : zero, head);
  counter->addIncoming(next, loop);
}

Value* asBytes(IRBuilder<>& builder, Value* pointer) {
  return builder.CreateBitCast(pointer, builder.getInt8PtrTy(pointer->getType()->getPointerAddressSpace()));
}

void copy(Instruction* before, Bytes from, Bytes to, Value* length, bool isDownward = false) {
  IRBuilder<> outside(before);
  from.address = asBytes(outside, from.address);
  to.address = asBytes(outside, to.address);
  createLoop(before, length, isDownward, [&](IRBuilder<>& builder, Value* index) {
    Type* byte = builder.getInt8Ty();
    Value* value =
        builder.CreateAlignedLoad(byte, builder.CreateGEP(byte, from.address, index), Align(1), from.isVolatile);
    builder.CreateAlignedStore(value, builder.CreateGEP(byte, to.address, index), Align(1), to.isVolatile);
  });
}

// Both may lie in the same memory: what is still to be read must not be overwritten.
void move(MemMoveInst* call) {
  const Bytes from = {call->getRawSource(), false}, to = {call->getRawDest(), false};
  if (from.address->getType() != to.address->getType()) return copy(call, from, to, call->getLength());
  IRBuilder<> builder(call);
  Instruction *backwards, *forward;
  SplitBlockAndInsertIfThenElse(builder.CreateICmpULT(from.address, to.address, "compare_src_dst"), call, &backwards,
                                &forward);
  copy(backwards, from, to, call->getLength(), /*isDownward=*/true);
  copy(forward, from, to, call->getLength());
}

void set(MemSetInst* call) {
  IRBuilder<> outside(call);
  Value* const to = asBytes(outside, call->getRawDest());
  createLoop(call, call->getLength(), /*isDownward=*/false, [&](IRBuilder<>& builder, Value* index) {
    builder.CreateAlignedStore(call->getValue(), builder.CreateGEP(builder.getInt8Ty(), to, index), Align(1));
  });
}

bool ZORILLowerAggrCopies::runOnFunction(Function& function) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  SmallVector<LoadInst*, 8> loads;
  SmallVector<MemIntrinsic*, 8> calls;
  for (Instruction& instruction : instructions(function)) {
    if (auto* load = dyn_cast<LoadInst>(&instruction)) {
      const auto* store = load->hasOneUse() ? dyn_cast<StoreInst>(load->user_back()) : nullptr;
      if (store && store->getValueOperand() == load && layout.getTypeStoreSize(load->getType()) >= kLarge)
        loads.push_back(load);
    } else if (auto* call = dyn_cast<MemIntrinsic>(&instruction)) {
      const auto* length = dyn_cast<ConstantInt>(call->getLength());
      if (!length || length->getValue().uge(kLarge)) calls.push_back(call);
    }
  }
  for (LoadInst* load : loads) {
    auto* store = cast<StoreInst>(load->user_back());
    Constant* length =
        ConstantInt::get(Type::getInt32Ty(function.getContext()), layout.getTypeStoreSize(load->getType()));
    copy(store, {load->getPointerOperand(), load->isVolatile()}, {store->getPointerOperand(), store->isVolatile()},
         length);
    store->eraseFromParent();
    load->eraseFromParent();
  }
  for (MemIntrinsic* call : calls) {
    if (auto* moved = dyn_cast<MemMoveInst>(call)) move(moved);
    else if (auto* filled = dyn_cast<MemSetInst>(call)) set(filled);
    else if (auto* copied = dyn_cast<MemCpyInst>(call))
      copy(call, {copied->getRawSource(), copied->isVolatile()}, {copied->getRawDest(), copied->isVolatile()},
           copied->getLength());
    call->eraseFromParent();
  }
  return !loads.empty() || !calls.empty();
}

}  // namespace

FunctionPass* llvm::createZORILLowerAggrCopies() { return new ZORILLowerAggrCopies; }
