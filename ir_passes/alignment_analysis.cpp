// A question is answered for the value and all that it is computed from. A loop's variables depend on themselves:
//
//     p = phi(argument, q); q = p + 32      with an argument aligned to 16
//
// so each value starts as "not known yet", which changes nothing that it meets, and goes down from there until all
// agree: p is 16, q is 16, and that is what p is.
#include "ir_passes/alignment_analysis.h"

#include <llvm/ADT/SetVector.h>
#include <llvm/Analysis/ValueTracking.h>
#include <llvm/IR/DataLayout.h>
#include <llvm/IR/GetElementPtrTypeIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Operator.h>

#include "ir_passes/opencl_module.h"
#include "ir_passes/pass_options.h"

using namespace llvm;

namespace {

constexpr AlignmentValue kLargest = 1ull << 63;

AlignmentValue ofNumber(uint64_t number) { return number ? number & -number : kLargest; }

AlignmentValue multiply(AlignmentValue a, AlignmentValue b) {
  return a && b ? 1ull << std::min(63u, Log2_64(a) + Log2_64(b)) : 0;
}

// Of a sum, and of a number that is one of the two.
AlignmentValue both(AlignmentValue a, AlignmentValue b) { return std::min(a, b); }
AlignmentValue either(AlignmentValue a, AlignmentValue b) { return !a ? b : !b ? a : std::min(a, b); }

// Others are where a computation begins.
bool isTransfer(const Value* value) {
  if (isa<CastInst, PHINode, GetElementPtrInst>(value)) return true;
  switch (Operator::getOpcode(value)) {
    case Instruction::Add:
    case Instruction::Mul:
    case Instruction::Shl:
    case Instruction::Or: return !isa<Constant>(value);
    default: return false;
  }
}

}  // namespace

ZORAlignmentAnalysis::ZORAlignmentAnalysis(const Function& function)
    : layout(function.getParent()->getDataLayout()),
      isKernel(isOpenCLKernel(function)),
      isStub(isKernelStub(function)) {}

AlignmentValue ZORAlignmentAnalysis::getAlignment(const Value* value) {
  if (const AlignmentValue alignment = known.lookup(value)) return alignment;
  SetVector<const Value*> cone;
  DenseMap<const Value*, SmallVector<const Value*, 2>> readers;  // in the cone: a pointer has thousands elsewhere
  cone.insert(value);
  for (size_t i = 0; i < cone.size(); ++i) {
    const Value* reader = cone[i];
    if (isTransfer(reader))
      for (const Value* operand : cast<Instruction>(reader)->operands()) {
        cone.insert(operand);
        readers[operand].push_back(reader);
      }
  }

  SetVector<const Value*> pending(cone.begin(), cone.end());  // from the end, where computations begin
  while (!pending.empty()) {
    const Value* next = pending.pop_back_val();
    const AlignmentValue alignment = transfer(next);
    AlignmentValue& old = known[next];
    if (alignment == old) continue;
    old = alignment;
    for (const Value* reader : readers.lookup(next)) pending.insert(reader);
  }
  return std::max<AlignmentValue>(known.lookup(value), 1);
}

AlignmentValue ZORAlignmentAnalysis::transfer(const Value* value) const {
  if (const auto* number = dyn_cast<ConstantInt>(value))
    return number->getValue().getActiveBits() > 64 ? 1 : ofNumber(number->getZExtValue());
  if (!isTransfer(value)) return std::max<AlignmentValue>(baseAlignment(value), 1);
  if (const auto* phi = dyn_cast<PHINode>(value)) {
    AlignmentValue result = 0;
    for (const Value* incoming : phi->incoming_values()) result = either(result, known.lookup(incoming));
    return result;
  }
  if (const auto* address = dyn_cast<GEPOperator>(value)) return addressOf(*address);

  const auto* instruction = cast<Instruction>(value);
  const AlignmentValue a = known.lookup(instruction->getOperand(0));
  if (isa<CastInst>(instruction)) return instruction->getType()->isFPOrFPVectorTy() ? 1 : a;
  const Value* second = instruction->getOperand(1);
  const AlignmentValue b = known.lookup(second);
  const auto* number = dyn_cast<ConstantInt>(second);
  switch (instruction->getOpcode()) {
    case Instruction::Add: return both(a, b);
    case Instruction::Mul: return multiply(a, b);
    case Instruction::Shl: return number ? multiply(a, 1ull << number->getLimitedValue(63)) : a;
    default:
      return number && MaskedValueIsZero(instruction->getOperand(0), number->getValue(), layout) ? both(a, b) : 1;
  }
}

AlignmentValue ZORAlignmentAnalysis::addressOf(const GEPOperator& address) const {
  AlignmentValue result = known.lookup(address.getPointerOperand());
  for (auto index = gep_type_begin(address); index != gep_type_end(address); ++index) {
    const Value* operand = index.getOperand();
    if (StructType* structure = index.getStructTypeOrNull()) {
      const unsigned field = cast<ConstantInt>(operand)->getZExtValue();
      result = both(result, ofNumber(layout.getStructLayout(structure)->getElementOffset(field)));
    } else {
      const AlignmentValue size = ofNumber(layout.getTypeAllocSize(index.getIndexedType()).getFixedSize());
      result = both(result, multiply(size, known.lookup(operand)));
    }
  }
  return result;
}

AlignmentValue ZORAlignmentAnalysis::baseAlignment(const Value* value) const {
  if ((!isKernel && !isStub) || !value->getType()->isPointerTy()) return 0;
  if (const auto* global = dyn_cast<GlobalObject>(value)) return global->getAlignment();
  const AlignmentValue ofArguments = ofNumber(std::max<unsigned>(pass_options::kernelArgAlignment, 1));
  if (isa<Argument>(value)) return ofArguments;
  if (!isStub) return 0;
  const auto* load = dyn_cast<LoadInst>(value);  // a stub's pointers come from its argument block
  if (load && !isa<Argument>(getUnderlyingObject(load->getPointerOperand()))) return 0;
  return ofArguments;
}
