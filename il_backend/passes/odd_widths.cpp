// Integers of widths that are no power of two: for two of their operations LLVM's legaliser has wrong code.
//
// It takes the bits above an i24 for a part of a funnel shift's amount, so here the shift becomes plain ones:
//
//     fshl(a, b, n)    ->    a << n % 24  |  b >> 1 >> 23 - n % 24
//
// And when the index of a lane is only known at run time, it looks for an i33 where an i32 would lie. Such vectors get
// lanes of the next width that memory has.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Pass.h>

#include "il_backend/passes/passes.h"

using namespace llvm;

namespace {

class ZORILOddWidths final : public FunctionPass {
 public:
  static char ID;
  ZORILOddWidths() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower integers of odd widths"; }
  bool runOnFunction(Function&) override;
};
char ZORILOddWidths::ID;

Value* lowerFunnelShift(IntrinsicInst& call) {
  const bool isLeft = call.getIntrinsicID() == Intrinsic::fshl;
  if (!isLeft && call.getIntrinsicID() != Intrinsic::fshr) return nullptr;
  Type* type = call.getType();
  const unsigned bits = type->getScalarSizeInBits();
  if (isPowerOf2_32(bits)) return nullptr;
  IRBuilder<> builder(&call);
  Value *high = call.getArgOperand(0), *low = call.getArgOperand(1);
  Value* const count = builder.CreateURem(call.getArgOperand(2), ConstantInt::get(type, bits));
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

bool ZORILOddWidths::runOnFunction(Function& function) {
  bool changed = false;
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    auto* const call = dyn_cast<IntrinsicInst>(&instruction);
    Value* const value = call ? lowerFunnelShift(*call) : lowerLaneAccess(instruction);
    if (!value) continue;
    instruction.replaceAllUsesWith(value);
    instruction.eraseFromParent();
    changed = true;
  }
  return changed;
}

}  // namespace

FunctionPass* llvm::createZORILOddWidths() { return new ZORILOddWidths; }
