// Operations for which LLVM's legaliser has wrong code, or none. They become others that it knows.
//
// Integers of widths that are no power of two: it takes the bits above an i24 for a part of a funnel shift's amount, so
// here the shift becomes plain ones:
//
//     fshl(a, b, n)    ->    a << n % 24  |  b >> 1 >> 23 - n % 24
//
// And when the index of a lane is only known at run time, it looks for an i33 where an i32 would lie. Such vectors get
// lanes of the next width that memory has.
//
// More lanes of 64 bits than a register holds: of the flags that tell of an overflow it loses each second one. So each
// lane is added, subtracted or multiplied by itself. And where bytes or shorts are shuffled into vectors of other
// lengths, it ends with an error: their lanes are taken one by one, as they are later, anyway.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Pass.h>

#include "il_backend/passes/passes.h"
#include "il_backend/zoril_target.h"

using namespace llvm;

namespace {

class ZORILOddTypes final : public FunctionPass {
 public:
  static char ID;
  ZORILOddTypes() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower what the legaliser can't"; }
  bool runOnFunction(Function&) override;
};
char ZORILOddTypes::ID;

// What is left of a number when it is divided by a small one. GPUs divide 64 bits at most: longer numbers go word by word.
Value* remainderOf(Value* value, unsigned divisor, IRBuilder<>& builder) {
  Type* const type = value->getType();
  const unsigned bits = type->getScalarSizeInBits();
  if (bits <= 64) return builder.CreateURem(value, ConstantInt::get(type, divisor));
  Type* const step = type->getWithNewBitWidth(64);
  Value* rest = ConstantInt::get(step, 0);
  for (unsigned at = alignTo(bits, 32); at; at -= 32) {
    Value* word = builder.CreateTrunc(builder.CreateLShr(value, at - 32), step);
    word = builder.CreateAnd(word, 0xFFFFFFFF);
    rest = builder.CreateURem(builder.CreateOr(builder.CreateShl(rest, 32), word), ConstantInt::get(step, divisor));
  }
  return builder.CreateZExt(rest, type);
}

Value* lowerFunnelShift(Instruction& instruction) {
  auto* const call = dyn_cast<IntrinsicInst>(&instruction);
  const bool isLeft = call && call->getIntrinsicID() == Intrinsic::fshl;
  if (!call || (!isLeft && call->getIntrinsicID() != Intrinsic::fshr)) return nullptr;
  Type* type = call->getType();
  const unsigned bits = type->getScalarSizeInBits();
  if (isPowerOf2_32(bits)) return nullptr;
  IRBuilder<> builder(call);
  Value *high = call->getArgOperand(0), *low = call->getArgOperand(1);
  Value* const count = remainderOf(call->getArgOperand(2), bits, builder);
  Value* const rest = builder.CreateSub(ConstantInt::get(type, bits - 1), count);
  if (isLeft) {
    high = builder.CreateShl(high, count);
    low = builder.CreateLShr(builder.CreateLShr(low, 1), rest);
  } else {
    high = builder.CreateShl(builder.CreateShl(high, 1), rest);
    low = builder.CreateLShr(low, count);
  }
  return builder.CreateOr(high, low);
}

Value* lowerLaneAccess(Instruction& access) {
  const bool isInsertion = isa<InsertElementInst>(access);
  if (!isInsertion && !isa<ExtractElementInst>(access)) return nullptr;
  Value *vector = access.getOperand(0), *index = access.getOperand(isInsertion ? 2 : 1);
  auto* type = dyn_cast<FixedVectorType>(vector->getType());
  if (!type || !type->getElementType()->isIntegerTy() || isa<ConstantInt>(index)) return nullptr;
  const unsigned bits = type->getScalarSizeInBits();
  if (bits >= 8 && isPowerOf2_32(bits)) return nullptr;
  IRBuilder<> builder(&access);
  Type* const lane = builder.getIntNTy(std::max<unsigned>(8, PowerOf2Ceil(bits)));
  vector = builder.CreateZExt(vector, FixedVectorType::get(lane, type->getNumElements()));
  Value* const result =
      isInsertion ? builder.CreateInsertElement(vector, builder.CreateZExt(access.getOperand(1), lane), index)
                  : builder.CreateExtractElement(vector, index);
  return builder.CreateTrunc(result, access.getType());
}

Value* lowerOverflow(Instruction& instruction) {
  auto* const call = dyn_cast<WithOverflowInst>(&instruction);
  auto* const type = call ? dyn_cast<FixedVectorType>(call->getLHS()->getType()) : nullptr;
  if (!type || type->getScalarSizeInBits() <= 32 || type->getNumElements() <= 2) return nullptr;
  IRBuilder<> builder(call);
  Value* values = UndefValue::get(type);
  Value* flags = UndefValue::get(cast<StructType>(call->getType())->getElementType(1));
  for (unsigned i = 0; i < type->getNumElements(); ++i) {
    Value* const lane = builder.CreateBinaryIntrinsic(call->getIntrinsicID(), builder.CreateExtractElement(call->getLHS(), i),
                                                      builder.CreateExtractElement(call->getRHS(), i));
    values = builder.CreateInsertElement(values, builder.CreateExtractValue(lane, 0), i);
    flags = builder.CreateInsertElement(flags, builder.CreateExtractValue(lane, 1), i);
  }
  return builder.CreateInsertValue(builder.CreateInsertValue(UndefValue::get(call->getType()), values, 0), flags, 1);
}

Value* lowerShuffle(Instruction& instruction) {
  auto* const shuffle = dyn_cast<ShuffleVectorInst>(&instruction);
  if (!shuffle || shuffle->getType()->getScalarSizeInBits() >= 32) return nullptr;
  const auto countOf = [](Value* vector) { return cast<FixedVectorType>(vector->getType())->getNumElements(); };
  const unsigned from = countOf(shuffle->getOperand(0)), to = countOf(shuffle);
  if (from == to && isPowerOf2_32(to)) return nullptr;
  IRBuilder<> builder(shuffle);
  Value* result = UndefValue::get(shuffle->getType());
  for (unsigned i = 0; i < to; ++i) {
    const int lane = shuffle->getMaskValue(i);
    if (lane < 0) continue;
    Value* const side = shuffle->getOperand(unsigned(lane) >= from);
    result = builder.CreateInsertElement(result, builder.CreateExtractElement(side, lane % from), i);
  }
  return result;
}

bool lower(Function& function, ArrayRef<Value* (*)(Instruction&)> lowerings) {
  bool changed = false;
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    Value* value = nullptr;
    for (const auto lowering : lowerings)
      if (!value) value = lowering(instruction);
    if (!value) continue;
    instruction.replaceAllUsesWith(value);
    instruction.eraseFromParent();
    changed = true;
  }
  return changed;
}

bool ZORILOddTypes::runOnFunction(Function& function) {
  return lower(function, {lowerFunnelShift, lowerLaneAccess, lowerOverflow, lowerShuffle});
}

}  // namespace

FunctionPass* llvm::createZORILOddTypes() { return new ZORILOddTypes; }

bool lowerOddWidths(Function& function) { return lower(function, {lowerFunnelShift, lowerLaneAccess}); }

APInt packLanes(const Constant& vector) {
  const auto* type = cast<FixedVectorType>(vector.getType());
  const unsigned count = type->getNumElements(), bits = type->getScalarSizeInBits();
  APInt all(count * bits, 0);
  for (unsigned i = 0; i < count; ++i)
    if (const auto* lane = dyn_cast<ConstantInt>(vector.getAggregateElement(i))) all.insertBits(lane->getValue(), i * bits);
  return all;
}
