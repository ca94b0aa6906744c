// Calls whose result is a constant. Results that everyone knows are used always; others are computed here only when the
// program asks for no particular precision, since the target's functions would differ in the last digits.
#include <llvm/IR/Constants.h>

#include <cmath>

#include "ir_passes/lib_calls.h"

using namespace llvm;

namespace {

const struct {
  LibFunc id;
  double argument, result;
} kExactValues[] = {
#define EXACT_VALUE(name, argument, result) {LibFunc::name, argument, result},
#include "ir_passes/exact_values.def"
#undef EXACT_VALUE
};

constexpr double kPi = 3.141592653589793;

// Exact at whole and half numbers, where sin(x * pi) isn't.
double sinpi(double x) {
  x = std::remainder(x, 2);
  if (std::fabs(x) > 0.5) x = std::copysign(1, x) - x;
  return std::sin(x * kPi);
}
double cospi(double x) { return std::isinf(x) ? NAN : sinpi(0.5 - std::fabs(std::remainder(x, 2))); }

double rootn(double x, int n) {
  if (n == 0) return NAN;
  const bool isOdd = n % 2 != 0;
  if (x < 0 && !isOdd) return NAN;
  const double root = n == 3 ? std::cbrt(std::fabs(x)) : std::pow(std::fabs(x), 1.0 / n);
  return isOdd ? std::copysign(root, x) : root;
}

// The functions of one or more numbers that are known here, by the host's own. False: others. `second` is sincos's.
bool evaluateMathFunc(LibFunc id, double x, double y, double z, double& result, double& second) {
  switch (id) {
    case LibFunc::acos: result = std::acos(x); return true;
    case LibFunc::acosh: result = std::acosh(x); return true;
    case LibFunc::acospi: result = std::acos(x) / kPi; return true;
    case LibFunc::asin: result = std::asin(x); return true;
    case LibFunc::asinh: result = std::asinh(x); return true;
    case LibFunc::asinpi: result = std::asin(x) / kPi; return true;
    case LibFunc::atan: result = std::atan(x); return true;
    case LibFunc::atanh: result = std::atanh(x); return true;
    case LibFunc::atanpi: result = std::atan(x) / kPi; return true;
    case LibFunc::cbrt: result = std::cbrt(x); return true;
    case LibFunc::cos: result = std::cos(x); return true;
    case LibFunc::cosh: result = std::cosh(x); return true;
    case LibFunc::cospi: result = cospi(x); return true;
    case LibFunc::divide: result = x / y; return true;
    case LibFunc::exp: result = std::exp(x); return true;
    case LibFunc::exp2: result = std::exp2(x); return true;
    case LibFunc::exp10: result = std::pow(10, x); return true;
    case LibFunc::expm1: result = std::expm1(x); return true;
    case LibFunc::fma:
    case LibFunc::mad: result = std::fma(x, y, z); return true;
    case LibFunc::log: result = std::log(x); return true;
    case LibFunc::log2: result = std::log2(x); return true;
    case LibFunc::log10: result = std::log10(x); return true;
    case LibFunc::pow:
    case LibFunc::powr:
    case LibFunc::pown: result = std::pow(x, y); return true;
    case LibFunc::recip: result = 1 / x; return true;
    case LibFunc::rootn: result = rootn(x, y); return true;
    case LibFunc::rsqrt: result = 1 / std::sqrt(x); return true;
    case LibFunc::sin: result = std::sin(x); return true;
    case LibFunc::sincos: result = std::sin(x), second = std::cos(x); return true;
    case LibFunc::sinh: result = std::sinh(x); return true;
    case LibFunc::sinpi: result = sinpi(x); return true;
    case LibFunc::sqrt: result = std::sqrt(x); return true;
    case LibFunc::tan: result = std::tan(x); return true;
    case LibFunc::tanh: result = std::tanh(x); return true;
    case LibFunc::tanpi: result = sinpi(x) / cospi(x); return true;
    default: return false;
  }
}

// What HSAIL's own functions compute.
LibFunc plainFunction(LibFunc id) {
  switch (id) {
    case LibFunc::ncos: return LibFunc::cos;
    case LibFunc::nexp2: return LibFunc::exp2;
    case LibFunc::nlog2: return LibFunc::log2;
    case LibFunc::nrcp: return LibFunc::recip;
    case LibFunc::nsin: return LibFunc::sin;
    case LibFunc::nsqrt: return LibFunc::sqrt;
    default: return LibFunc::none;
  }
}

// The kind of number, as a bit of the mask that `class` takes.
unsigned classOf(const APFloat& x) {
  if (x.isNaN()) return x.isSignaling() ? 1 : 2;
  const unsigned magnitude = x.isInfinity() ? 0 : x.isZero() ? 3 : x.isDenormal() ? 2 : 1;
  return x.isNegative() ? 4 << magnitude : 512 >> magnitude;
}

// A lane of a constant, or the constant itself when it isn't a vector.
Constant* laneOf(const Value* value, unsigned lane) {
  auto* constant = dyn_cast<Constant>(value);
  return constant && constant->getType()->isVectorTy() ? constant->getAggregateElement(lane)
                                                       : const_cast<Constant*>(constant);
}

// Float and double alone: others would be rounded twice.
const ConstantFP* floatingLane(const Value* value, unsigned lane) {
  const auto* number = dyn_cast_or_null<ConstantFP>(laneOf(value, lane));
  return number && (number->getType()->isFloatTy() || number->getType()->isDoubleTy()) ? number : nullptr;
}

double numberOf(const ConstantFP& constant) {
  const APFloat& number = constant.getValueAPF();
  return constant.getType()->isFloatTy() ? number.convertToFloat() : number.convertToDouble();
}

Constant* constantOf(ArrayRef<Constant*> lanes, const Type* type) {
  return type->isVectorTy() ? ConstantVector::get(lanes) : lanes[0];
}

}  // namespace

Constant* ZORLibCalls::foldByTable(const CallInst& call, const Descriptor& function) const {
  SmallVector<Constant*, 16> lanes;
  for (unsigned lane = 0; lane < function.leads[0].vectorSize; ++lane) {
    const auto* argument = dyn_cast_or_null<ConstantFP>(laneOf(call.getArgOperand(0), lane));
    if (!argument) return nullptr;
    for (const auto& row : kExactValues) {
      if (row.id != function.id || !argument->isExactlyValue(row.argument)) continue;
      lanes.push_back(ConstantFP::get(argument->getType(), row.result));
      break;
    }
    if (lanes.size() == lane) return nullptr;
  }
  return constantOf(lanes, call.getType());
}

// What one instruction does for scalars, with the same result on every target.
Constant* ZORLibCalls::foldOperation(const CallInst& call, const Descriptor& function) const {
  Type* const type = call.getType();
  const bool isHsail = function.prefix == LibFuncPrefix::Hsail;
  const bool isInstruction = function.prefix != LibFuncPrefix::None && function.prefix != LibFuncPrefix::Half;
  const auto* first = call.arg_size() ? dyn_cast<Constant>(call.getArgOperand(0)) : nullptr;
  if (!first) return nullptr;
  const auto* second = call.arg_size() > 1 ? dyn_cast<Constant>(call.getArgOperand(1)) : nullptr;
  const auto *whole = dyn_cast<ConstantInt>(first), *otherWhole = dyn_cast_or_null<ConstantInt>(second);
  if (whole && otherWhole && isHsail && whole->getType() == type && otherWhole->getType() == type) {
    const APInt &a = whole->getValue(), &b = otherWhole->getValue();
    const bool isSigned = function.leads[0].type == LF_I32 || function.leads[0].type == LF_I64;
    if (function.id == LibFunc::min)
      return ConstantInt::get(type, isSigned ? APIntOps::smin(a, b) : APIntOps::umin(a, b));
    if (function.id == LibFunc::max)
      return ConstantInt::get(type, isSigned ? APIntOps::smax(a, b) : APIntOps::umax(a, b));
  }
  const ConstantFP* const number = floatingLane(first, 0);
  if (!number || first->getType()->isVectorTy()) return nullptr;
  const APFloat& x = number->getValueAPF();
  if (type->isIntegerTy()) {
    if (function.id == LibFunc::isnan) return ConstantInt::get(type, x.isNaN());
    if (function.id == LibFunc::class_ && isInstruction && otherWhole)
      return ConstantInt::get(type, (otherWhole->getZExtValue() & classOf(x)) != 0);
    return nullptr;
  }
  if (type != number->getType() || !x.isFinite()) return nullptr;

  APFloat result = x;
  const auto* factor = dyn_cast_or_null<ConstantFP>(second);
  const auto* summand = call.arg_size() > 2 ? dyn_cast<ConstantFP>(call.getArgOperand(2)) : nullptr;
  double value, ignored;
  switch (function.id) {
    case LibFunc::abs: return ConstantFP::get(type->getContext(), abs(x));
    case LibFunc::ftz:
      if (!isInstruction) return nullptr;
      return ConstantFP::get(type->getContext(),
                             x.isDenormal() ? APFloat::getZero(x.getSemantics(), x.isNegative()) : x);
    case LibFunc::ldexp:
    case LibFunc::fldexp:
      if (!otherWhole) return nullptr;
      result = scalbn(x, int(otherWhole->getSExtValue()), APFloat::rmNearestTiesToEven);
      break;
    case LibFunc::fma:
    case LibFunc::mad:
    case LibFunc::nfma:
      if (!isInstruction || !factor || !summand || factor->getType() != type || summand->getType() != type)
        return nullptr;
      if (factor->getValueAPF().isDenormal() || summand->getValueAPF().isDenormal()) return nullptr;
      result.fusedMultiplyAdd(factor->getValueAPF(), summand->getValueAPF(), APFloat::rmNearestTiesToEven);
      break;
    default:
      if (!isHsail || !evaluateMathFunc(plainFunction(function.id), numberOf(*number), 0, 0, value, ignored))
        return nullptr;
      return std::isfinite(value) ? ConstantFP::get(type, value) : nullptr;
  }
  // Whether there are denormal numbers depends on the target and its mode.
  return x.isDenormal() || result.isDenormal() ? nullptr : ConstantFP::get(type->getContext(), result);
}

Constant* ZORLibCalls::evaluateCall(CallInst& call, const Descriptor& function) const {
  const bool isSinCos = function.id == LibFunc::sincos;
  Type* type = call.getArgOperand(0)->getType();
  if (call.arg_size() > 3 || call.getType() != type || (isSinCos && !call.getArgOperand(1)->getType()->isPointerTy()))
    return nullptr;
  SmallVector<Constant*, 16> first, second;
  for (unsigned lane = 0; lane < function.leads[0].vectorSize; ++lane) {
    double arguments[3] = {};
    for (unsigned i = 0; i < (isSinCos ? 1 : call.arg_size()); ++i) {
      const Value* argument = call.getArgOperand(i);
      if (const ConstantFP* number = floatingLane(argument, lane)) arguments[i] = numberOf(*number);
      else if (auto* whole = dyn_cast_or_null<ConstantInt>(laneOf(argument, lane)); whole && i == 1)
        arguments[i] = int(whole->getSExtValue());
      else return nullptr;
    }
    double results[2] = {};
    if (!evaluateMathFunc(function.id, arguments[0], arguments[1], arguments[2], results[0], results[1]))
      return nullptr;
    first.push_back(ConstantFP::get(type->getScalarType(), results[0]));
    second.push_back(ConstantFP::get(type->getScalarType(), results[1]));
  }
  if (isSinCos) new StoreInst(constantOf(second, type), call.getArgOperand(1), &call);
  return constantOf(first, type);
}
