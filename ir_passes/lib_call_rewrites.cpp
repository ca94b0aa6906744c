// What calls of one function are in terms of cheaper ones: pow(x, 2) is x * x.
//
// A rewrite that infinities, NaNs or the sign of a zero would betray needs an option that rules them out; one that
// loses digits needs unsafe math.
#include <llvm/IR/Constants.h>

#include <cmath>

#include "ir_passes/lib_calls.h"

using namespace llvm;

namespace {

constexpr double kLog2E = 1.4426950408889634, kLog2Of10 = 3.321928094887362;
constexpr double kLn2 = 0.6931471805599453, kLog10Of2 = 0.3010299956639812;
constexpr int kMostMultipliedPower = 12;

bool isZero(const Value* value) {
  const auto* number = dyn_cast<ConstantFP>(value);
  return number && number->isZero();
}
bool isNegativeZero(const Value* value) { return isZero(value) && cast<ConstantFP>(value)->isNegative(); }
bool isOne(const Value* value) { return isa<ConstantFP>(value) && cast<ConstantFP>(value)->isExactlyValue(1.0); }

Value* reciprocal(IRBuilder<>& builder, Value* value, const Twine& name) {
  return builder.CreateFDiv(ConstantFP::get(value->getType(), 1), value, name);
}

double numberOf(const ConstantFP& constant) {
  APFloat number = constant.getValueAPF();
  bool losesDigits;
  number.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven, &losesDigits);
  return number.convertToDouble();
}

// The number that a constant is, or that all its lanes are.
const Constant* uniform(const Value* value) {
  const auto* constant = dyn_cast<Constant>(value);
  return constant && constant->getType()->isVectorTy() ? constant->getSplatValue() : constant;
}

// x to a whole power: squares of x, multiplied where the power has a bit.
Value* multiplyPower(IRBuilder<>& builder, Value* x, int power) {
  Value* product = nullptr;
  for (unsigned bits = std::abs(power); bits; bits >>= 1) {
    if (bits & 1) product = product ? builder.CreateFMul(product, x, "__powprod") : x;
    if (bits > 1) x = builder.CreateFMul(x, x, "__powx2");
  }
  return power < 0 ? reciprocal(builder, product, "__1powprod") : product;
}

// What `make` gives for each lane of a constant, which may be null. Null: for one of them, or another value.
template <class Make>
Constant* forLanes(const Value* value, Make make) {
  const auto* constant = dyn_cast<Constant>(value);
  const auto* vector = dyn_cast<FixedVectorType>(value->getType());
  SmallVector<Constant*, 16> lanes;
  for (unsigned i = 0; constant && i < (vector ? vector->getNumElements() : 1); ++i) {
    const auto* lane = dyn_cast_or_null<ConstantFP>(vector ? constant->getAggregateElement(i) : constant);
    Constant* made = lane ? make(lane->getType(), numberOf(*lane)) : nullptr;
    if (!made) return nullptr;
    lanes.push_back(made);
  }
  return lanes.empty() ? nullptr : vector ? ConstantVector::get(lanes) : lanes[0];
}

// Of whole numbers: 1 for odd ones.
Constant* whichAreOdd(const Value* value, Type* bits) {
  return forLanes(value, [bits](Type*, double number) -> Constant* {
    if (!(std::fabs(number) < INFINITY) || number != std::trunc(number)) return nullptr;
    return ConstantInt::get(bits->getScalarType(), std::fmod(number, 2) != 0);
  });
}

// The binary logarithms, if all numbers have one.
Constant* logarithmsOf(const Value* value) {
  return forLanes(value, [](Type* type, double number) -> Constant* {
    return number > 0 && number < INFINITY ? cast<Constant>(ConstantFP::get(type, std::log2(number))) : nullptr;
  });
}

}  // namespace

Value* ZORLibCalls::rewrite(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  Module& module = *call.getModule();
  Value* x = call.getArgOperand(0);
  const bool isScalar = function.leads[0].vectorSize == 1;
  const LibFuncPrefix prefix = function.prefix;
  const bool isHardware = prefix == LibFuncPrefix::Native || prefix == LibFuncPrefix::Hsail;
  switch (function.id) {
    case LibFunc::divide: {
      Value* y = call.getArgOperand(1);
      if (!isScalar || !isa<ConstantFP>(y) || (!isa<ConstantFP>(x) && function.leads[0].type != LF_F32)) return nullptr;
      return builder.CreateFMul(x, reciprocal(builder, y, "__div2recip"), "__div2mul");
    }
    case LibFunc::recip: return isScalar && isa<ConstantFP>(x) ? reciprocal(builder, x, "recip2div") : nullptr;
    case LibFunc::fma:
    case LibFunc::mad:
    case LibFunc::nfma: return isScalar ? foldFMA(call, builder, function) : nullptr;
    case LibFunc::exp:
    case LibFunc::exp2:
    case LibFunc::exp10:
    case LibFunc::log:
    case LibFunc::log2:
    case LibFunc::log10: {
      if (!unsafeMath || function.leads[0].type != LF_F32) return nullptr;
      if (prefix == LibFuncPrefix::None) {
        Descriptor native = function;
        native.prefix = LibFuncPrefix::Native;
        if (Function* faster = getFunction(module, native)) return createCallEx(builder, faster, x);
      }
      if (!isScalar || prefix == LibFuncPrefix::Native) return nullptr;
      const bool isLogarithm =
          function.id == LibFunc::log || function.id == LibFunc::log2 || function.id == LibFunc::log10;
      return isLogarithm ? foldLogarithm(call, builder, function) : foldExponential(call, builder, function);
    }
    case LibFunc::sqrt: {
      const LibFuncType type = function.leads[0].type;
      if (!unsafeMath || !isScalar || isHardware || (type != LF_F32 && type != LF_F64)) return nullptr;
      Function* native = getNativeFunction(module, function);
      return native ? createCallEx(builder, native, x, "__sqrt") : nullptr;
    }
    case LibFunc::rootn: return isScalar ? foldRootn(call, builder, function) : nullptr;
    case LibFunc::powr:  // of numbers below zero there is none, and -0 counts as 0
      if (!finite || !noSignedZeros) return nullptr;
      [[fallthrough]];
    case LibFunc::pow:
    case LibFunc::pown: return foldPow(call, builder, function);
    default: return nullptr;
  }
}

Value* ZORLibCalls::foldFMA(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  Value *x = call.getArgOperand(0), *y = call.getArgOperand(1), *z = call.getArgOperand(2);
  if (finite && noSignedZeros && (isZero(x) || isZero(y))) return z;
  if (isOne(x)) return builder.CreateFAdd(y, z, "fmaadd");
  if (isOne(y)) return builder.CreateFAdd(x, z, "fmaadd");
  const bool isNothing = isNegativeZero(z) || (isZero(z) && (noSignedZeros || function.id == LibFunc::mad));
  return isNothing ? builder.CreateFMul(x, y, "fmamul") : nullptr;
}

// By exp2, which GPUs have in hardware.
Value* ZORLibCalls::foldExponential(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  if (function.id == LibFunc::exp2 && function.prefix == LibFuncPrefix::Hsail) return nullptr;
  Function* exp2 = getNativeFunction(*call.getModule(), {LibFunc::exp2, function});
  if (!exp2) return nullptr;
  Value* x = call.getArgOperand(0);
  if (function.id == LibFunc::exp2) return createCallEx(builder, exp2, x, "__exp2");
  const bool isE = function.id == LibFunc::exp;
  x = builder.CreateFMul(x, ConstantFP::get(x->getType(), isE ? kLog2E : kLog2Of10), isE ? "__exp_arg" : "__exp10_arg");
  return createCallEx(builder, exp2, x, isE ? "__exp" : "__exp10");
}

Value* ZORLibCalls::foldLogarithm(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  if (function.id == LibFunc::log2 && function.prefix == LibFuncPrefix::Hsail) return nullptr;
  Function* log2 = getNativeFunction(*call.getModule(), {LibFunc::log2, function});
  if (!log2) return nullptr;
  Value* result = createCallEx(builder, log2, call.getArgOperand(0), "__log2");
  if (function.id == LibFunc::log2) return result;
  const bool isE = function.id == LibFunc::log;
  return builder.CreateFMul(result, ConstantFP::get(result->getType(), isE ? kLn2 : kLog10Of2),
                            isE ? "__log" : "__log10");
}

Value* ZORLibCalls::foldRootn(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  const auto* n = dyn_cast<ConstantInt>(call.getArgOperand(1));
  Value* x = call.getArgOperand(0);
  if (!n) return nullptr;
  if (n->isOne()) return x;
  const bool isSquare = n->equalsInt(2);
  if (isSquare ? !noSignedZeros : !n->equalsInt(3)) return nullptr;   // the square root of -0 is -0
  Function* callee = getFunction(*call.getModule(), {isSquare ? LibFunc::sqrt : LibFunc::cbrt, function});
  return callee ? createCallEx(builder, callee, x, isSquare ? "__rootn2sqrt" : "__rootn2cbrt") : nullptr;
}

Value* ZORLibCalls::foldPow(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  Value *x = call.getArgOperand(0), *y = call.getArgOperand(1);
  const Constant* power = uniform(y);
  const auto* real = dyn_cast_or_null<ConstantFP>(power);
  const auto* whole = dyn_cast_or_null<ConstantInt>(power);
  const auto is = [&](double value) {
    return (real && real->isExactlyValue(value)) || (whole && int(whole->getSExtValue()) == value);
  };
  if (is(0) || is(-0.0)) return ConstantFP::get(x->getType(), 1);
  if (is(1)) return x;
  if (is(2)) return builder.CreateFMul(x, x, "__pow2");
  if (is(-1)) return reciprocal(builder, x, "__powrecip");
  if (finite && noSignedZeros && (is(0.5) || is(-0.5))) {
    const bool isRoot = is(0.5);
    if (Function* root = getFunction(*call.getModule(), {isRoot ? LibFunc::sqrt : LibFunc::rsqrt, function}))
      return createCallEx(builder, root, x, isRoot ? "__pow2sqrt" : "__pow2rsqrt");
  }
  if (!unsafeMath) return nullptr;
  const double value = real ? numberOf(*real) : whole ? int(whole->getSExtValue()) : NAN;
  if (std::fabs(value) <= kMostMultipliedPower && value == std::trunc(value)) return multiplyPower(builder, x, value);
  return powByExponential(call, builder, function);
}

// x to the y is exp2(y * log2(|x|)), with the sign of x when y is odd. So a y that isn't an integer must be known to be
// whole, unless x has no sign: powr says so, or its value is known.
Value* ZORLibCalls::powByExponential(CallInst& call, IRBuilder<>& builder, const Descriptor& function) const {
  Value *x = call.getArgOperand(0), *y = call.getArgOperand(1);
  Type* type = x->getType();
  Constant* known = logarithmsOf(x);
  const bool hasSign = !known && function.id != LibFunc::powr;
  Type* bits = builder.getIntNTy(type->getScalarSizeInBits());
  if (auto* vector = dyn_cast<FixedVectorType>(type)) bits = FixedVectorType::get(bits, vector->getNumElements());
  Constant* oddLanes = nullptr;
  if (hasSign && function.id == LibFunc::pow && !(oddLanes = whichAreOdd(y, bits))) return nullptr;

  const auto find = [&](LibFunc id) { return getFunction(*call.getModule(), {id, function}); };
  Function *exp2 = find(LibFunc::exp2), *log2 = known ? nullptr : find(LibFunc::log2),
           *fabs = hasSign ? find(LibFunc::fabs) : nullptr;
  if (!exp2 || (!known && !log2) || (hasSign && !fabs)) return nullptr;
  Value* size = hasSign ? createCallEx(builder, fabs, x, "__fabs") : x;
  Value* logarithm = known;
  if (!known) logarithm = createCallEx(builder, log2, size, "__log2");
  Value* power = function.id == LibFunc::pown ? builder.CreateSIToFP(y, type, "pownI2F") : y;
  Value* exponent = builder.CreateFMul(power, logarithm, "__ylogx");
  Value* result = createCallEx(builder, exp2, exponent, "__exp2");
  if (!hasSign) return result;

  Value* odd = oddLanes ? oddLanes : builder.CreateZExtOrBitCast(y, bits, "__ytou");
  Value* mask = builder.CreateShl(odd, ConstantInt::get(bits, bits->getScalarSizeInBits() - 1), "__yeven");
  Value* sign = builder.CreateAnd(builder.CreateBitCast(x, bits), mask, "__pow_sign");
  return builder.CreateBitCast(builder.CreateOr(builder.CreateBitCast(result, bits), sign), type);
}
