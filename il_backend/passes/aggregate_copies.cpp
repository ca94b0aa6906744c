// Large copies become loops: instruction selection would write a load and a store for each word. A turn copies 16 bytes
// or 4 where both places and the length allow it, else one.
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
  Align alignment;
  bool isVolatile;
};

Type* unitFor(Align alignment, const Value* length) {
  LLVMContext& context = length->getContext();
  const auto* bytes = dyn_cast<ConstantInt>(length);
  if (alignment < 4 || !bytes || bytes->getZExtValue() % 4) return Type::getInt8Ty(context);
  Type* const word = Type::getInt32Ty(context);
  return bytes->getZExtValue() % 16 ? word : FixedVectorType::get(word, 4);
}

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

// A loop over the units of so many bytes. Its body gets the place of each in these memories.
template <class Body>
void forEachUnit(Instruction* before, Type* unit, ArrayRef<Value*> memories, Value* length, bool isDownward, Body body) {
  IRBuilder<> outside(before);
  SmallVector<Value*, 2> starts;
  for (Value* memory : memories)
    starts.push_back(outside.CreateBitCast(memory, unit->getPointerTo(memory->getType()->getPointerAddressSpace())));
  if (const uint64_t size = unit->getPrimitiveSizeInBits() / 8; size > 1)
    length = ConstantInt::get(length->getType(), cast<ConstantInt>(length)->getZExtValue() / size);
  createLoop(before, length, isDownward, [&](IRBuilder<>& builder, Value* index) {
    SmallVector<Value*, 2> places;
    for (Value* start : starts) places.push_back(builder.CreateGEP(unit, start, index));
    body(builder, places);
  });
}

void copy(Instruction* before, const Bytes& from, const Bytes& to, Value* length, bool isDownward = false) {
  Type* const unit = unitFor(std::min(from.alignment, to.alignment), length);
  const Align alignment(unit->isIntegerTy(8) ? 1 : 4);
  forEachUnit(before, unit, {from.address, to.address}, length, isDownward, [&](IRBuilder<>& builder, auto& places) {
    Value* value = builder.CreateAlignedLoad(unit, places[0], alignment, from.isVolatile);
    builder.CreateAlignedStore(value, places[1], alignment, to.isVolatile);
  });
}

// Both may lie in the same memory: what is still to be read must not be overwritten.
void move(Instruction* before, const Bytes& from, const Bytes& to, Value* length) {
  if (from.address->getType() != to.address->getType()) return copy(before, from, to, length);
  IRBuilder<> builder(before);
  Instruction *backwards, *forward;
  SplitBlockAndInsertIfThenElse(builder.CreateICmpULT(from.address, to.address, "compare_src_dst"), before, &backwards,
                                &forward);
  copy(backwards, from, to, length, /*isDownward=*/true);
  copy(forward, from, to, length);
}

void set(MemSetInst* call) {
  const auto* constant = dyn_cast<ConstantInt>(call->getValue());
  Type* const unit = unitFor(constant ? call->getDestAlign().valueOrOne() : Align(1), call->getLength());
  Value* const value =
      unit->isIntegerTy(8) ? call->getValue()
                           : ConstantInt::get(unit, APInt::getSplat(32, constant->getValue()));
  forEachUnit(call, unit, call->getRawDest(), call->getLength(), /*isDownward=*/false,
              [&](IRBuilder<>& builder, auto& places) {
                builder.CreateAlignedStore(value, places[0], Align(unit->isIntegerTy(8) ? 1 : 4), call->isVolatile());
              });
}

// Whether a value is only stored, before anything else is written. Vectors are taken apart by instruction selection.
StoreInst* copyOf(LoadInst* load) {
  auto* store = load->hasOneUse() ? dyn_cast<StoreInst>(load->user_back()) : nullptr;
  if (!store || store->getValueOperand() != load || !load->getType()->isAggregateType()) return nullptr;
  for (const Instruction* next = load->getNextNode(); next != store; next = next->getNextNode())
    if (!next || next->mayWriteToMemory()) return nullptr;
  return store;
}

bool ZORILLowerAggrCopies::runOnFunction(Function& function) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  SmallVector<LoadInst*, 8> loads;
  SmallVector<MemIntrinsic*, 8> calls;
  for (Instruction& instruction : instructions(function)) {
    if (auto* load = dyn_cast<LoadInst>(&instruction)) {
      if (layout.getTypeStoreSize(load->getType()) >= kLarge && copyOf(load)) loads.push_back(load);
    } else if (auto* call = dyn_cast<MemIntrinsic>(&instruction)) {
      const auto* length = dyn_cast<ConstantInt>(call->getLength());
      if (!length || length->getValue().uge(kLarge)) calls.push_back(call);
    }
  }
  for (LoadInst* load : loads) {
    auto* store = cast<StoreInst>(load->user_back());
    Constant* length =
        ConstantInt::get(Type::getInt32Ty(function.getContext()), layout.getTypeStoreSize(load->getType()));
    move(store, {load->getPointerOperand(), load->getAlign(), load->isVolatile()},
         {store->getPointerOperand(), store->getAlign(), store->isVolatile()}, length);
    store->eraseFromParent();
    load->eraseFromParent();
  }
  for (MemIntrinsic* call : calls) {
    if (auto* filled = dyn_cast<MemSetInst>(call)) {
      set(filled);
    } else {
      auto* copied = cast<MemTransferInst>(call);
      const Bytes from = {copied->getRawSource(), copied->getSourceAlign().valueOrOne(), copied->isVolatile()};
      const Bytes to = {copied->getRawDest(), copied->getDestAlign().valueOrOne(), copied->isVolatile()};
      if (isa<MemMoveInst>(call)) move(call, from, to, copied->getLength());
      else copy(call, from, to, copied->getLength());
    }
    call->eraseFromParent();
  }
  return !loads.empty() || !calls.empty();
}

}  // namespace

FunctionPass* llvm::createZORILLowerAggrCopies() { return new ZORILLowerAggrCopies; }
