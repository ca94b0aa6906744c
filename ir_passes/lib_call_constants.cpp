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
