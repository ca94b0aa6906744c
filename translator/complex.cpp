// Complex numbers of C99: vectors of two parts, so that sums, copies and arguments need nothing of their own. An
// imaginary number is its factor of i.
#include "frontend/il/make_type.h"
#include "frontend/types/type_test.h"
#include "translator/builder.h"
#include "translator/translator.h"

using namespace fe;

llvm::Value* T2lBuilder::makeComplex(llvm::Value* real, llvm::Value* imaginary) {
  llvm::Value* value = llvm::UndefValue::get(llvm::FixedVectorType::get(real->getType(), 2));
  value = irBuilder.CreateInsertElement(value, real, uint64_t(0), "complex");
  return irBuilder.CreateInsertElement(value, imaginary, uint64_t(1), "complex");
}

llvm::Value* T2lBuilder::splitComplex(llvm::Value* value) {
  llvm::Type* part = value->getType()->getScalarType();
  llvm::Value* parts = llvm::UndefValue::get(llvm::StructType::get(part, part));
  for (unsigned i : {0, 1})
    parts = irBuilder.CreateInsertValue(parts, irBuilder.CreateExtractElement(value, i, "part"), i, "parts");
  return parts;
}

llvm::Value* T2lBuilder::joinComplex(llvm::Value* parts) {
  return makeComplex(irBuilder.CreateExtractValue(parts, 0, "part"), irBuilder.CreateExtractValue(parts, 1, "part"));
}

llvm::Value* T2lBuilder::convertComplex(llvm::Value* value, const il_type* from, const il_type* to) {
  if (is_complex_type(from) && is_bool_type(to)) return irBuilder.CreateZExt(toBool(value, from), translator.typeConverter.getLLVMType(to), "conv");
  llvm::Type* type = translator.typeConverter.getLLVMType(to);
  if (is_complex_type(from) && is_complex_type(to)) return irBuilder.CreateFPCast(value, type, "conv");
  if (is_complex_type(from)) {
    value = irBuilder.CreateExtractElement(value, is_imaginary_type(to), "part");
    const il_type* part = float_type(skip_typerefs(from)->float_kind);
    return is_imaginary_type(to) ? irBuilder.CreateFPCast(value, type, "conv") : convertValue(value, part, to);
  }
  const bool fromImaginary = is_imaginary_type(from);
  if (!is_complex_type(to))  // between the real and the imaginary axis only 0 is common
    return fromImaginary && is_imaginary_type(to) ? irBuilder.CreateFPCast(value, type, "conv")
                                                  : llvm::Constant::getNullValue(type);
  llvm::Type* partType = type->getScalarType();
  value = fromImaginary ? irBuilder.CreateFPCast(value, partType, "conv")
                        : convertValue(value, from, float_type(skip_typerefs(to)->float_kind));
  llvm::Value* zero = llvm::Constant::getNullValue(partType);
  return fromImaginary ? makeComplex(zero, value) : makeComplex(value, zero);
}

// (a + bi)(c + di) = ac - bd + (ad + bc)i. A quotient is the product with c - di, divided by cc + dd.
llvm::Value* T2lBuilder::complexProduct(expr_operator_kind op, llvm::Value* left, llvm::Value* right) {
  const auto part = [&](llvm::Value* value, uint64_t i) { return irBuilder.CreateExtractElement(value, i, "part"); };
  const auto product = [&](llvm::Value* x, llvm::Value* y) { return irBuilder.CreateFMul(x, y, "tmp"); };
  llvm::Value *a = part(left, 0), *b = part(left, 1), *c = part(right, 0), *d = part(right, 1);
  if (op == eok_multiply)
    return makeComplex(irBuilder.CreateFSub(product(a, c), product(b, d), "tmp"),
                       irBuilder.CreateFAdd(product(a, d), product(b, c), "tmp"));
  llvm::Value* square = irBuilder.CreateFAdd(product(c, c), product(d, d), "tmp");
  llvm::Value* real = irBuilder.CreateFAdd(product(a, c), product(b, d), "tmp");
  llvm::Value* imaginary = irBuilder.CreateFSub(product(b, c), product(a, d), "tmp");
  return makeComplex(floatQuotient(real, square), floatQuotient(imaginary, square));
}

// The squares and sums of a quotient leave a float's range long before the quotient does. So both numbers are brought
// close to 1 by powers of two, which changes no digit, and the quotient is brought back: in two steps of the same
// direction, for the power may be twice as large as a float's.
llvm::Value* T2lBuilder::complexQuotient(llvm::Value* left, llvm::Value* right) {
  llvm::Type* partType = left->getType()->getScalarType();
  const unsigned digits = partType->getFPMantissaWidth() - 1, width = partType->getScalarSizeInBits();
  llvm::Type* bits = irBuilder.getIntNTy(width);
  const auto number = [&](uint64_t value) { return llvm::ConstantInt::get(bits, value); };
  const uint64_t mask = (uint64_t(1) << (width - 1 - digits)) - 1, one = mask / 2;  // of exponents; that of 1
  const auto larger = [&](llvm::Value* x, llvm::Value* y) {
    return irBuilder.CreateSelect(irBuilder.CreateICmpSGT(x, y), x, y, "exponent");
  };
  const auto times = [&](llvm::Value* value, llvm::Value* exponent) {
    llvm::Value* power = irBuilder.CreateBitCast(irBuilder.CreateShl(exponent, digits), partType, "power");
    return irBuilder.CreateFMul(value, splatToVector(power, value->getType()), "scaled");
  };
  const auto bringToOne = [&](llvm::Value*& value) {
    llvm::Value* parts = irBuilder.CreateBitCast(value, llvm::FixedVectorType::get(bits, 2));
    const auto exponentOf = [&](uint64_t i) {
      return irBuilder.CreateAnd(irBuilder.CreateLShr(irBuilder.CreateExtractElement(parts, i), digits), mask);
    };
    llvm::Value* exponent = irBuilder.CreateSub(number(2 * one), larger(exponentOf(0), exponentOf(1)));
    exponent = larger(exponent, number(1));
    value = times(value, exponent);
    return exponent;
  };
  llvm::Value* change = bringToOne(right);
  change = irBuilder.CreateSub(change, bringToOne(left));
  llvm::Value* half = irBuilder.CreateAShr(change, 1);
  llvm::Value* quotient = complexProduct(eok_divide, left, right);
  quotient = times(quotient, irBuilder.CreateAdd(half, number(one)));
  return times(quotient, irBuilder.CreateAdd(irBuilder.CreateSub(change, half), number(one)));
}

llvm::Value* T2lBuilder::imaginaryOperation(expr_operator_kind op, llvm::Value* left, llvm::Value* right) {
  switch (op) {
    case eok_jmultiply: return irBuilder.CreateFNeg(irBuilder.CreateFMul(left, right, "tmp"), "tmp");
    case eok_jdivide: return irBuilder.CreateFNeg(floatQuotient(left, right), "tmp");
    case eok_fjadd: return makeComplex(left, right);
    case eok_jfadd: return makeComplex(right, left);
    case eok_fjsubtract: return makeComplex(left, irBuilder.CreateFNeg(right, "tmp"));
    case eok_jfsubtract: return makeComplex(irBuilder.CreateFNeg(right, "tmp"), left);
    default: return nullptr;
  }
}
