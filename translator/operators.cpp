// The operators of T2lBuilder.
#include "frontend/types/target.h"
#include "frontend/types/type_test.h"
#include "translator/builder.h"
#include "translator/operators.h"
#include "translator/precise_math.h"
#include "translator/translator.h"

using namespace fe;

namespace {

struct ArithmeticRow { llvm::Instruction::BinaryOps signedOp, unsignedOp, floatOp; };
struct ComparisonRow { llvm::CmpInst::Predicate signedOp, unsignedOp, floatOp; };

ArithmeticRow arithmeticRow(expr_operator_kind op) {
  switch (op) {
#define T2L_ARITHMETIC(name, s, u, f) \
  case eok_##name: return {llvm::Instruction::s, llvm::Instruction::u, llvm::Instruction::f};
#include "translator/operators.def"
    default: llvm_unreachable("no arithmetic operator");
  }
}

ComparisonRow comparisonRow(expr_operator_kind op) {
  switch (op) {
#define T2L_COMPARISON(name, s, u, f) \
  case eok_##name: return {llvm::CmpInst::s, llvm::CmpInst::u, llvm::CmpInst::f};
#include "translator/operators.def"
    default: llvm_unreachable("no comparison");
  }
}

}  // namespace

OperatorClass operatorClass(expr_operator_kind op) {
  switch (op) {
#define T2L_ARITHMETIC(name, s, u, f) case eok_##name:
#include "translator/operators.def"
      return OperatorClass::Arithmetic;
#define T2L_COMPARISON(name, s, u, f) case eok_##name:
#include "translator/operators.def"
      return OperatorClass::Comparison;
#define T2L_COMPOUND(name, plain) case eok_##name:
#include "translator/operators.def"
      return OperatorClass::CompoundAssignment;
    default: return OperatorClass::Other;
  }
}

expr_operator_kind plainOperatorOf(expr_operator_kind compound) {
  switch (compound) {
#define T2L_COMPOUND(name, plain) case eok_##name: return eok_##plain;
#include "translator/operators.def"
    default: return compound;
  }
}

llvm::Value* T2lBuilder::binary(expr_operator_kind op, llvm::Value* left, llvm::Value* right, const il_type* type) {
  if (op == eok_shiftl || op == eok_shiftr) return shift(op, left, right, type);
  if (is_complex_type(type) && op == eok_multiply) return complexProduct(op, left, right);
  if (is_complex_type(type) && op == eok_divide) return complexQuotient(left, right);
  if (left->getType()->isVectorTy() && !right->getType()->isVectorTy()) right = splatToVector(right, left->getType());
  if (right->getType()->isVectorTy() && !left->getType()->isVectorTy()) left = splatToVector(left, right->getType());

  const ArithmeticRow row = arithmeticRow(op);
  if (left->getType()->isFPOrFPVectorTy()) {
    if (op == eok_divide) return floatQuotient(left, right);
    return irBuilder.CreateBinOp(row.floatOp, left, right, "tmp");
  }
  if (isUnsignedIntegerType(type)) return irBuilder.CreateBinOp(row.unsignedOp, left, right, "tmp");
  // Types narrower than int wrap around.
  const bool mayOverflow = left->getType()->getScalarSizeInBits() < 32;
  if (op == eok_add) return irBuilder.CreateAdd(left, right, "tmp", false, !mayOverflow);
  if (op == eok_subtract) return irBuilder.CreateSub(left, right, "tmp", false, !mayOverflow);
  return irBuilder.CreateBinOp(row.signedOp, left, right, "tmp");
}

llvm::Value* T2lBuilder::floatQuotient(llvm::Value* left, llvm::Value* right) {
  if (!usesPreciseFp32(left->getType())) return irBuilder.CreateFDiv(left, right, "tmp");
  return irBuilder.CreateCall(preciseFp32Function(translator, PreciseFp32::Divide, left->getType()), {left, right},
                              "tmp");
}

// The count is taken modulo the width of the shifted value.
llvm::Value* T2lBuilder::shift(expr_operator_kind op, llvm::Value* value, llvm::Value* count, const il_type* type) {
  const uint64_t mask = value->getType()->getScalarSizeInBits() - 1;
  count = irBuilder.CreateAnd(count, llvm::ConstantInt::get(count->getType(), mask), "tmp");
  if (value->getType()->isVectorTy() && !count->getType()->isVectorTy())
    count = splatToVector(createIntCast(count, value->getType()->getScalarType(), false), value->getType());
  count = createIntCast(count, value->getType(), false);
  if (op == eok_shiftl) return irBuilder.CreateShl(value, count, "tmp");
  return isUnsignedIntegerType(type) ? irBuilder.CreateLShr(value, count, "tmp")
                                     : irBuilder.CreateAShr(value, count, "tmp");
}

llvm::Value* T2lBuilder::negate(llvm::Value* value) {
  return value->getType()->isFPOrFPVectorTy() ? irBuilder.CreateFNeg(value, "tmp") : irBuilder.CreateNeg(value, "tmp");
}

llvm::Value* T2lBuilder::compare(expr_operator_kind op, llvm::Value* left, llvm::Value* right, const il_type* type,
                                 const char* name) {
  const ComparisonRow row = comparisonRow(op);
  right = fitPointer(right, left->getType());
  if (is_complex_type(type)) {                             // equal in both parts
    llvm::Value* parts = irBuilder.CreateFCmp(row.floatOp, left, right, name);
    return op == eok_eq ? irBuilder.CreateAndReduce(parts) : irBuilder.CreateOrReduce(parts);
  }
  if (left->getType()->isFPOrFPVectorTy()) return irBuilder.CreateFCmp(row.floatOp, left, right, name);
  return irBuilder.CreateICmp(isSignedIntegerType(type) ? row.signedOp : row.unsignedOp, left, right, name);
}

llvm::Value* T2lBuilder::extendComparison(llvm::Value* comparison, llvm::Type* type, const char* name) {
  return type->isVectorTy() ? irBuilder.CreateSExt(comparison, type, name)
                            : irBuilder.CreateZExt(comparison, type, name);
}

llvm::Value* T2lBuilder::toBool(llvm::Value* value, const il_type* type) {
  // A comparison was made an int: use the comparison.
  if (auto* extended = llvm::dyn_cast<llvm::ZExtInst>(value)) {
    if (llvm::Value* condition = extended->getOperand(0); condition->getType()->isIntegerTy(1)) {
      if (extended->use_empty() && !reusedValues.count(extended)) extended->eraseFromParent();
      return condition;
    }
  }
  return compare(eok_ne, value, llvm::Constant::getNullValue(value->getType()), type, "tobool");
}

llvm::Value* T2lBuilder::addToPointer(llvm::Value* pointer, llvm::Value* index, const il_type* indexType,
                                      bool negative) {
  llvm::Type *type = pointer->getType(), *elementType = type->getNonOpaquePointerElementType();
  if (type->getPointerAddressSpace() >= kSignedPointers) {     // LLVM can't add to pointers of the other size at -O0
    llvm::Value* plain = castPointer(pointer, elementType->getPointerTo());
    return castPointer(addToPointer(plain, index, indexType, negative), type);
  }
  index = indexToPointerWidth(index, indexType);
  if (negative) index = irBuilder.CreateNeg(index, "sub.ptr.neg");
  if (elementType->isSized()) return irBuilder.CreateGEP(elementType, pointer, index, "tmp");
  return castPointer(irBuilder.CreateGEP(irBuilder.getInt8Ty(), bytePointer(pointer, 0), index, "tmp"), type);  // code
}

llvm::Value* T2lBuilder::pointerDifference(llvm::Value* left, llvm::Value* right, const il_type* pointerType) {
  llvm::Type* type = irBuilder.getIntNTy(target.pointer.size * 8);
  left = irBuilder.CreatePtrToInt(left, type, "sub.ptr.lhs.cast");
  right = irBuilder.CreatePtrToInt(right, type, "sub.ptr.rhs.cast");
  llvm::Value* bytes = irBuilder.CreateSub(left, right, "sub.ptr.sub");
  const uint64_t size = skip_typerefs(skip_typerefs(pointerType)->pointed_type)->size;
  return size < 2 ? bytes : irBuilder.CreateExactSDiv(bytes, llvm::ConstantInt::get(type, size), "sub.ptr.div");
}
