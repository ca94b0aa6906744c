// SPIR calls _Z11convert_intf where LLVM has an instruction. What the instruction doesn't do, saturate or round in
// another way, stays a call of the library.
//
// Rounding that a conversion does anyway may be spelled out: _Z15convert_int_rtzf is the same function as
// _Z11convert_intf.
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

#include "ir_passes/relational_calls.h"

using namespace llvm;

namespace {

constexpr struct {
  StringLiteral name;
  StringLiteral code;
} kTypes[] = {
    {"char", "c"}, {"uchar", "h"}, {"short", "s"}, {"ushort", "t"}, {"int", "i"},   {"uint", "j"},
    {"long", "l"}, {"ulong", "m"}, {"float", "f"}, {"double", "d"}, {"half", "Dh"},
};

bool isUnsigned(StringRef type) { return type.startswith("u"); }

// _Z24convert_uchar4_sat_rteDv4_f: uchar, 4, saturates, "_rte", float, 4.
struct ConversionName {
  StringRef to, from;
  unsigned toWidth = 1, fromWidth = 1;
  bool saturates = false;
  StringRef rounding;

  bool parse(StringRef name);
};

bool consumeWidth(StringRef& text, unsigned& width) {
  StringRef rest = text;
  if (rest.consumeInteger(10, width)) return width = 1, true;
  text = rest;
  return width == 2 || width == 3 || width == 4 || width == 8 || width == 16;
}

bool ConversionName::parse(StringRef name) {
  unsigned length;
  if (!name.consume_front("_Z") || name.consumeInteger(10, length) || !name.consume_front("convert_")) return false;
  for (const auto& type : kTypes)
    if (name.consume_front(type.name)) {
      to = type.name;
      break;
    }
  if (to.empty() || !consumeWidth(name, toWidth)) return false;
  saturates = name.consume_front("_sat");
  for (const StringRef mode : {"_rte", "_rtz", "_rtp", "_rtn"})
    if (name.consume_front(mode)) rounding = mode;
  if (name.consume_front("Dv") && (!consumeWidth(name, fromWidth) || !name.consume_front("_"))) return false;
  for (const auto& type : kTypes)
    if (name == type.code) from = type.name;
  return !from.empty() && toWidth == fromWidth;
}

ElementCount widthOf(Type* type) {
  return type->isVectorTy() ? cast<VectorType>(type)->getElementCount() : ElementCount::getFixed(0);
}

// Null: the library must do it.
Value* convert(const ConversionName& name, Value* value, Type* type, IRBuilder<>& builder) {
  const bool fromFloat = value->getType()->isFPOrFPVectorTy(), toFloat = type->isFPOrFPVectorTy();
  if ((!fromFloat && !value->getType()->isIntOrIntVectorTy()) || (!toFloat && !type->isIntOrIntVectorTy()) ||
      widthOf(value->getType()) != widthOf(type))
    return nullptr;  // declared wrongly
  const unsigned fromSize = value->getType()->getScalarSizeInBits(), toSize = type->getScalarSizeInBits();
  const bool fromSigned = !isUnsigned(name.from), toSigned = !isUnsigned(name.to);
  if (name.from == name.to) return value;
  if (fromFloat && toFloat) {
    const bool isExact = toSize >= fromSize;
    return isExact || name.rounding.empty() || name.rounding == "_rte" ? builder.CreateFPCast(value, type, "conv")
                                                                       : nullptr;
  }
  if (toFloat) {
    const bool isExact = toSize > fromSize;
    if (!isExact && !name.rounding.empty() && name.rounding != "_rte") return nullptr;
    return fromSigned ? builder.CreateSIToFP(value, type, "conv") : builder.CreateUIToFP(value, type, "conv");
  }
  if (fromFloat) {
    if (name.saturates || (!name.rounding.empty() && name.rounding != "_rtz")) return nullptr;
    return toSigned ? builder.CreateFPToSI(value, type, "conv") : builder.CreateFPToUI(value, type, "conv");
  }
  const bool mayOverflow = toSize > fromSize ? fromSigned && !toSigned : toSize < fromSize || fromSigned != toSigned;
  return name.saturates && mayOverflow ? nullptr : builder.CreateIntCast(value, type, fromSigned, "conv");
}

// The name without a rounding that goes without saying: _Z23convert_uchar_sat_rtzf is _Z19convert_uchar_satf.
std::string shortName(StringRef function, const ConversionName& name) {
  const bool toFloat = name.to == "float" || name.to == "double" || name.to == "half";
  if (name.rounding != (toFloat ? "_rte" : "_rtz")) return function.str();
  StringRef rest = function.drop_front(2);
  unsigned length = 0;
  rest.consumeInteger(10, length);
  const auto [before, after] = rest.split(name.rounding);
  return ("_Z" + Twine(length - name.rounding.size()) + before + after).str();
}

}  // namespace

void convertConversionBuiltins(Module& module) {
  for (Function& function : make_early_inc_range(module)) {
    ConversionName name;
    if (!function.isDeclaration() || function.arg_size() != 1 || !name.parse(function.getName())) continue;
    for (User* user : make_early_inc_range(function.users())) {
      auto* call = dyn_cast<CallInst>(user);
      if (!call || call->getCalledFunction() != &function) continue;
      IRBuilder<> builder(call);
      Value* value = convert(name, call->getArgOperand(0), call->getType(), builder);
      if (!value || value->getType() != call->getType()) continue;
      call->replaceAllUsesWith(value);
      call->eraseFromParent();
    }
    const std::string wanted = shortName(function.getName(), name);
    Function* known = module.getFunction(wanted);
    if (!known) function.setName(wanted);
    else if (known != &function) function.replaceAllUsesWith(ConstantExpr::getBitCast(known, function.getType()));
    if (function.use_empty()) function.eraseFromParent();
  }
}
