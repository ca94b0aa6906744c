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
    // Longer names stand before those that they contain.
    {"isequal", P::ICMP_EQ, P::ICMP_EQ, P::FCMP_OEQ},          {"isnotequal", P::ICMP_NE, P::ICMP_NE, P::FCMP_UNE},
    {"isgreaterequal", P::ICMP_UGE, P::ICMP_SGE, P::FCMP_OGE}, {"isgreater", P::ICMP_UGT, P::ICMP_SGT, P::FCMP_OGT},
    {"islessequal", P::ICMP_ULE, P::ICMP_SLE, P::FCMP_OLE},    {"isless", P::ICMP_ULT, P::ICMP_SLT, P::FCMP_OLT},
    {"isordered", P::FCMP_ORD, P::FCMP_ORD, P::FCMP_ORD},      {"isunordered", P::FCMP_UNO, P::FCMP_UNO, P::FCMP_UNO},
};

// "isless" of both "__isless_4f32" and "_Z6islessDv4_fS_", followed by the code of the types. Empty: neither.
StringRef withoutPrefix(StringRef name) {
  if (name.startswith("__")) return name.drop_front(2);
  if (name.startswith("_Z")) return name.drop_front(2).ltrim("0123456789");
  return "";
}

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
    // The code of the first type begins with "u" or, in SPIR, is one of h, t, j and m.
    const StringRef code = name.drop_front(name.find('_') + 1);
    const bool isUnsigned = code.startswith("u");
    const P predicate = x->getType()->isFPOrFPVectorTy() ? c.floating
                        : isUnsigned                     ? c.unsignedInteger
                                                         : c.signedInteger;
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
  if (name.startswith("signbit")) return signBit();
  if (name.startswith("islessgreater"))
    return builder.CreateOr(compare({"", P::ICMP_ULT, P::ICMP_SLT, P::FCMP_OLT}),
                            compare({"", P::ICMP_UGT, P::ICMP_SGT, P::FCMP_OGT}), "lessgreater");
  for (const Comparison& c : kComparisons)
    if (name.startswith(c.name)) return compare(c);
  if (!isX86 || !x->getType()->isFPOrFPVectorTy()) return nullptr;

  if (name.startswith("isnan"))
    return extend(builder.CreateFCmp(P::FCMP_UNO, x, Constant::getNullValue(x->getType()), "cmp"));
  if (name.startswith("isinf")) return extend(test(P::FCMP_OEQ, INFINITY));
  if (name.startswith("isfinite")) return extend(test(P::FCMP_OLT, INFINITY));
  if (name.startswith("isnormal")) {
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
    const StringRef name = withoutPrefix(function.getName());
    if (!function.isDeclaration() || (!name.startswith("is") && !name.startswith("signbit"))) continue;
    for (User* user : make_early_inc_range(function.users())) {
      auto* call = dyn_cast<CallInst>(user);
      if (!call || call->getCalledFunction() != &function || call->arg_empty()) continue;
      Value* value = RelationalBuilder(*call, name, isX86).build();
      if (!value || value->getType() != call->getType()) continue;
      call->replaceAllUsesWith(value);
      call->eraseFromParent();
    }
    if (function.use_empty()) done.push_back(&function);
  }
  for (Function* function : done) function->eraseFromParent();
}
