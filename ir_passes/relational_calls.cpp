// isless(x, y) is a comparison, which LLVM can work with, so the call is replaced before the library is linked. True
// is 1 for scalars and -1 in every element of a vector, which is as wide as the arguments' elements.
//
// Names are the library's ("__isless_4f32") or those of SPIR ("_Z6islessDv4_fS_"). What GPUs test by instructions of
// their own (isnan and the other kinds of numbers) stays a call for them.
#include "ir_passes/relational_calls.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

#include <cmath>

using namespace llvm;

namespace {

using P = CmpInst::Predicate;
const struct Comparison {
  StringRef name;
  P unsignedInteger, signedInteger, floating;
} kComparisons[] = {
    {"isequal", P::ICMP_EQ, P::ICMP_EQ, P::FCMP_OEQ},          {"isnotequal", P::ICMP_NE, P::ICMP_NE, P::FCMP_UNE},
    {"isgreaterequal", P::ICMP_UGE, P::ICMP_SGE, P::FCMP_OGE}, {"isgreater", P::ICMP_UGT, P::ICMP_SGT, P::FCMP_OGT},
    {"islessequal", P::ICMP_ULE, P::ICMP_SLE, P::FCMP_OLE},    {"isless", P::ICMP_ULT, P::ICMP_SLT, P::FCMP_OLT},
    {"isordered", P::FCMP_ORD, P::FCMP_ORD, P::FCMP_ORD},      {"isunordered", P::FCMP_UNO, P::FCMP_UNO, P::FCMP_UNO},
};

// "isless" of both "__isless_4f32" and "_Z6islessDv4_fS_". Empty: neither.
StringRef plainName(StringRef name) {
  unsigned length;
  if (name.consume_front("__")) return name.split('_').first;
  return name.consume_front("_Z") && !name.consumeInteger(10, length) ? name.take_front(length) : "";
}

bool isNumber(const Type* type) { return type->isFPOrFPVectorTy() || type->isIntOrIntVectorTy(); }

class RelationalBuilder {
 public:
  RelationalBuilder(CallInst& call, StringRef name, bool isX86)
      : call(call),
        name(name),
        isX86(isX86),
        builder(&call),
        x(call.getArgOperand(0)),
        y(call.arg_size() > 1 ? call.getArgOperand(1) : nullptr) {}
  Value* build();  // null: stays a call

 private:
  // Integers of the size of the arguments' elements, as many as they have.
  Type* integerTypeOfFloat() {
    Type* element = builder.getIntNTy(x->getType()->getScalarSizeInBits() == 64 ? 64 : 32);
    const auto* vector = dyn_cast<VectorType>(x->getType());
    return vector ? VectorType::get(element, vector->getElementCount()) : element;
  }
  Value* extend(Value* truth) {
    return truth->getType()->isVectorTy() ? builder.CreateSExt(truth, integerTypeOfFloat(), "cmp.ext")
                                          : builder.CreateZExt(truth, builder.getInt32Ty(), "cmp.ext");
  }
  Value* compare(const Comparison& c) {
    if (!y) return nullptr;
    const bool isFloat = x->getType()->isFPOrFPVectorTy();
    const StringRef name = call.getCalledFunction()->getName();
    const char lastType = name.rtrim("_S").back();
    const bool isUnsigned = name.startswith("_Z") ? StringRef("htjm").contains(lastType) : name.contains("_u");
    const P predicate = isFloat ? c.floating : isUnsigned ? c.unsignedInteger : c.signedInteger;
    if (CmpInst::isFPPredicate(predicate) != isFloat) return nullptr;
    return extend(builder.CreateCmp(predicate, x, y, "cmp"));
  }
  Value* absolute() { return builder.CreateUnaryIntrinsic(Intrinsic::fabs, x); }
  Value* test(P predicate, double bound) {
    return builder.CreateFCmp(predicate, absolute(), ConstantFP::get(x->getType(), bound), "cmp");
  }
  Value* signBit();

  CallInst& call;
  StringRef name;
  bool isX86;
  IRBuilder<> builder;
  Value *x, *y;
};

Value* RelationalBuilder::signBit() {
  Type* type = integerTypeOfFloat();
  Value* bits = builder.CreateBitCast(x, type, "conv");
  const unsigned highest = type->getScalarSizeInBits() - 1;
  if (type->isVectorTy()) return builder.CreateAShr(bits, highest, "signbit.ashr");
  return builder.CreateTrunc(builder.CreateLShr(bits, highest, "signbit.lshr"), builder.getInt32Ty());
}

Value* RelationalBuilder::build() {
  const Type* element = x->getType()->getScalarType();
  if (name == "signbit") return element->isFloatTy() || element->isDoubleTy() ? signBit() : nullptr;
  if (name == "islessgreater" && y)
    return builder.CreateOr(compare({"", P::ICMP_ULT, P::ICMP_SLT, P::FCMP_OLT}),
                            compare({"", P::ICMP_UGT, P::ICMP_SGT, P::FCMP_OGT}), "lessgreater");
  for (const Comparison& c : kComparisons)
    if (name == c.name) return compare(c);
  if (!isX86 || !x->getType()->isFPOrFPVectorTy()) return nullptr;

  if (name == "isnan")
    return extend(builder.CreateFCmp(P::FCMP_UNO, x, Constant::getNullValue(x->getType()), "cmp"));
  if (name == "isinf") return extend(test(P::FCMP_OEQ, INFINITY));
  if (name == "isfinite") return extend(test(P::FCMP_OLT, INFINITY));
  if (name == "isnormal") {
    const fltSemantics& semantics = x->getType()->getScalarType()->getFltSemantics();
    Constant* smallest = ConstantFP::get(x->getType(), APFloat::getSmallestNormalized(semantics));
    return extend(
        builder.CreateAnd(builder.CreateFCmp(P::FCMP_OGE, absolute(), smallest, "cmp"), test(P::FCMP_OLT, INFINITY)));
  }
  return nullptr;
}

}  // namespace

void convertRelationalBuiltins(Module& module) {
  const bool isX86 = Triple(module.getTargetTriple()).isX86();
  SmallVector<Function*, 16> done;
  for (Function& function : module) {
    const StringRef name = plainName(function.getName());
    if (!function.isDeclaration() || (!name.startswith("is") && name != "signbit")) continue;
    const ArrayRef<Type*> types = function.getFunctionType()->params();  // what a module says that we didn't make
    if (types.empty() || !isNumber(types[0]) || !is_splat(types)) continue;
    for (User* user : make_early_inc_range(function.users())) {
      auto* call = dyn_cast<CallInst>(user);
      if (!call || call->getCalledFunction() != &function) continue;
      Value* value = RelationalBuilder(*call, name, isX86).build();
      if (!value || value->getType() != call->getType()) continue;
      call->replaceAllUsesWith(value);
      call->eraseFromParent();
    }
    if (function.use_empty()) done.push_back(&function);
  }
  for (Function* function : done) function->eraseFromParent();
}
