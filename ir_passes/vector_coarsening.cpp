// Narrow integers of a vector go through wide ones where that makes no difference, in loads, stores and bitwise
// operations: <8 x i8> is two i32. Runs only where it is asked for.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

class VectorCoarsening : public FunctionPass {
 public:
  static char ID;
  VectorCoarsening() : FunctionPass(ID) { initializeVectorCoarseningPass(*PassRegistry::getPassRegistry()); }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesCFG(); }
  bool runOnFunction(Function& function) override;
};

// The widest that the vector fills completely. Null: it stays as it is.
Type* coarseType(Type* type) {
  // <8 x i8> has 64 bits and gives <2 x i32>; <2 x i8> has 16, too few for i32, and gives a plain
  // i16. <3 x i8> has 24, which isn't a multiple of 16, so it stays.
  const auto* vector = dyn_cast<FixedVectorType>(type);
  const unsigned width = vector && vector->getElementType()->isIntegerTy() ? vector->getScalarSizeInBits() : 0;
  if (width != 8 && width != 16) return nullptr;
  const unsigned bits = width * vector->getNumElements();
  for (unsigned wide = 32; wide > width; wide /= 2) {
    if (bits < wide) continue;
    // The first width that isn't too large decides. <6 x i8> has 48 bits, not a multiple of 32,
    // and it stays as it is although three i16 would fill it.
    if (bits % wide) return nullptr;
    Type* const element = IntegerType::get(type->getContext(), wide);
    return bits == wide ? element : FixedVectorType::get(element, bits / wide);
  }
  return nullptr;
}

// What takes the instruction's place. Null: nothing does.
Value* coarsen(Instruction& instruction) {
  const bool isMemory = isa<LoadInst, StoreInst>(instruction);
  // And, or and xor work bit by bit, so nothing carries from one narrow element into its neighbour
  // and the grouping makes no difference.
  if (!isMemory && !instruction.isBitwiseLogicOp()) return nullptr;
  if (isMemory && instruction.isAtomic()) return nullptr;
  Type* const type = isMemory ? getLoadStoreType(&instruction) : instruction.getType();
  Type* const coarse = coarseType(type);
  if (!coarse) return nullptr;
  // New instructions go before the old one, which stays until the caller has moved its uses.
  IRBuilder<> builder(&instruction);
  const auto cast = [&](Value* value) { return builder.CreateBitCast(value, coarse, "castvec"); };
  if (!isMemory) {
    const auto operation = Instruction::BinaryOps(instruction.getOpcode());
    Value *const first = cast(instruction.getOperand(0)), *const second = cast(instruction.getOperand(1));
    Value* const result = builder.CreateBinOp(operation, first, second);
    result->takeName(&instruction);
    return builder.CreateBitCast(result, type);
  }
  Value* const pointer = getLoadStorePointerOperand(&instruction);
  const unsigned space = pointer->getType()->getPointerAddressSpace();
  Value* const address = builder.CreateBitCast(pointer, coarse->getPointerTo(space), "castvec");
  // The old alignment is kept, because that of the wide type may promise more than the address
  // holds.
  const Align alignment = getLoadStoreAlignment(&instruction);
  const bool isVolatile = instruction.isVolatile();
  if (isa<StoreInst>(instruction))
    return builder.CreateAlignedStore(cast(instruction.getOperand(0)), address, alignment, isVolatile);
  Value* const result = builder.CreateAlignedLoad(coarse, address, alignment, isVolatile);
  result->takeName(&instruction);
  return builder.CreateBitCast(result, type);
}

}  // namespace

char VectorCoarsening::ID = 0;
INITIALIZE_PASS(VectorCoarsening, "vector-coarsen", "Vector Coarsening", false, false)

bool VectorCoarsening::runOnFunction(Function& function) {
  bool changed = false;
  // What coarsen() inserts lies before the current instruction, so the loop doesn't come to it
  // again.
  for (Instruction& instruction : make_early_inc_range(instructions(function)))
    if (Value* replacement = coarsen(instruction)) {
      // A store has no result that could be used. Otherwise the replacement is a cast back to the
      // old type, so the users needn't change.
      if (!instruction.getType()->isVoidTy()) instruction.replaceAllUsesWith(replacement);
      instruction.eraseFromParent();
      changed = true;
    }
  return changed;
}
