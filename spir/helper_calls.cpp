// Functions by which SPIR leaves open what only the target knows. Their names begin with "__spir". Where size_t is a
// type of its own, these compute with it; here it is an integer.
#include <llvm/ADT/StringSwitch.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

#include "spir/demangler.h"
#include "spir/steps.h"

using namespace llvm;

namespace {

enum class Action {
  None, First, Convert, ToSize, Binary, Not, Compare, AddToPointer, Slot, Null, PointerSize, Version, LittleEndian, Images
};

struct Helper {
  Action action = Action::None;
  Instruction::BinaryOps operation = Instruction::Add;
};

Helper helperNamed(StringRef name) {
  using O = Instruction;
  const auto binary = [](Instruction::BinaryOps operation) { return Helper{Action::Binary, operation}; };
  if (!name.consume_front("__spir_")) return {};
  if (name.startswith("sizet_convert_size")) return {Action::ToSize};
  if (name.startswith("sizet_convert_")) return {Action::Convert};
  if (name.startswith("sizet_add_ptr")) return {Action::AddToPointer};
  if (name.startswith("get_null_ptr")) return {Action::Null};
  return StringSwitch<Helper>(name)
      .Case("sizet_add", binary(O::Add))
      .Case("sizet_sub", binary(O::Sub))
      .Case("sizet_mul", binary(O::Mul))
      .Cases("sizet_udiv", "sizet_div", binary(O::UDiv))
      .Case("sizet_sdiv", binary(O::SDiv))
      .Cases("sizet_urem", "sizet_rem", binary(O::URem))
      .Case("sizet_srem", binary(O::SRem))
      .Case("sizet_or", binary(O::Or))
      .Case("sizet_and", binary(O::And))
      .Case("sizet_xor", binary(O::Xor))
      .Case("sizet_shl", binary(O::Shl))
      .Case("sizet_lshr", binary(O::LShr))
      .Case("sizet_ashr", binary(O::AShr))
      .Case("sizet_not", {Action::Not})
      .Case("sizet_cmp", {Action::Compare})
      .Case("sizet_alloca", {Action::Slot})
      .Cases("sampler_initialize", "globals_initializer", {Action::First})
      .Case("eventt_null", {Action::Null})
      .Cases("size_of_sizet", "size_of_pointer", "sizet_of_sizet", "sizet_of_pointer", {Action::PointerSize})
      .Case("opencl_version", {Action::Version})
      .Case("endian_little", {Action::LittleEndian})
      .Case("image_support", {Action::Images})
      .Default({});
}

// A number or a pointer as one of another type.
Value* convert(IRBuilder<>& builder, Value* value, Type* type) {
  Type* from = value->getType();
  if (from == type) return value;
  if (from->isIntegerTy() && type->isIntegerTy()) return builder.CreateZExtOrTrunc(value, type, "spir_unary");
  if (from->isIntegerTy() && type->isFloatingPointTy()) return builder.CreateUIToFP(value, type, "spir_unary");
  if (from->isFloatingPointTy() && type->isIntegerTy()) return builder.CreateFPToUI(value, type, "spir_unary");
  if (from->isIntegerTy() && type->isPointerTy()) return builder.CreateIntToPtr(value, type, "spir_unary");
  if (from->isPointerTy() && type->isIntegerTy()) return builder.CreatePtrToInt(value, type, "spir_unary");
  return nullptr;
}

// Null: the call has another shape, and stays.
Value* build(const Helper& helper, CallInst& call, bool hasImages) {
  IRBuilder<> builder(&call);
  Type* type = call.getType();
  const unsigned count = call.arg_size();
  const auto argument = [&](unsigned i) { return call.getArgOperand(i); };
  const auto isInteger = [&](unsigned i) { return i < count && argument(i)->getType()->isIntegerTy(); };
  const bool areNumbers = isInteger(0) && isInteger(1) && argument(0)->getType() == argument(1)->getType();
  switch (helper.action) {
    case Action::None: return nullptr;
    case Action::First: return count ? argument(0) : nullptr;
    case Action::Convert:
    case Action::ToSize: return count ? convert(builder, argument(0), type) : nullptr;
    case Action::Binary:
      return areNumbers ? builder.CreateBinOp(helper.operation, argument(0), argument(1), "spir_binary") : nullptr;
    case Action::Not: return isInteger(0) ? builder.CreateNot(argument(0), "spir_unary") : nullptr;
    case Action::Compare: {  // the third argument is LLVM's number of the comparison
      const auto* predicate = count > 2 ? dyn_cast<ConstantInt>(argument(2)) : nullptr;
      const uint64_t number = predicate ? predicate->getValue().getLimitedValue(255) : 255;
      if (!areNumbers || !CmpInst::isIntPredicate(CmpInst::Predicate(number)) || !type->isIntegerTy()) return nullptr;
      Value* truth = builder.CreateICmp(CmpInst::Predicate(number), argument(0), argument(1), "spir_compare");
      return builder.CreateSExt(truth, type, "spir_unary");
    }
    case Action::AddToPointer: {
      auto* pointer = count ? dyn_cast<PointerType>(argument(0)->getType()) : nullptr;
      Type* element = pointer ? pointer->getNonOpaquePointerElementType() : nullptr;
      return element && element->isSized() && isInteger(1) ? builder.CreateGEP(element, argument(0), argument(1), "spir_gep")
                                                           : nullptr;
    }
    case Action::Slot: {
      auto* pointer = dyn_cast<PointerType>(type);
      Type* element = pointer && !pointer->getAddressSpace() ? pointer->getNonOpaquePointerElementType() : nullptr;
      return element && element->isSized() ? builder.CreateAlloca(element, nullptr, "spir_alloca") : nullptr;
    }
    case Action::Null: return type->isVoidTy() ? nullptr : Constant::getNullValue(type);
    case Action::PointerSize:  // in bytes, like sizeof
      return type->isIntegerTy() ? ConstantInt::get(type, call.getModule()->getDataLayout().getPointerSize()) : nullptr;
    case Action::Version: return type->isIntegerTy() ? ConstantInt::get(type, 120) : nullptr;
    case Action::LittleEndian: return type->isIntegerTy() ? ConstantInt::get(type, 1) : nullptr;
    case Action::Images: return type->isIntegerTy() ? ConstantInt::get(type, hasImages) : nullptr;
  }
  return nullptr;
}

}  // namespace

void spir::replaceHelperCalls(Module& module, bool hasImages) {
  for (Function& function : make_early_inc_range(module)) {
    if (!function.isDeclaration() || !function.getName().contains("__spir")) continue;
    const std::string demangled = function.getName().startswith("_Z") ? spirDemangle(function.getName()) : "";
    const Helper helper = helperNamed(demangled.empty() ? function.getName() : StringRef(demangled).split('(').first);
    for (User* user : make_early_inc_range(function.users())) {
      auto* call = dyn_cast<CallInst>(user);
      if (!call || call->getCalledFunction() != &function) continue;
      Value* value = build(helper, *call, hasImages);
      if (!value || value->getType() != call->getType()) continue;
      call->replaceAllUsesWith(value);
      call->eraseFromParent();
    }
    if (function.use_empty()) function.eraseFromParent();
  }
}
