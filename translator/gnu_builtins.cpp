// What GNU C's own functions compute, __builtin_clz(x) and its like, when the front end hasn't computed it.
#include <llvm/ADT/APFloat.h>
#include <llvm/ADT/StringSwitch.h>
#include <llvm/IR/Intrinsics.h>

#include "frontend/opencl/builtin.h"
#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

namespace {

enum class Family { None, Abs, Clz, Ctz, Ffs, Parity, Popcount, Pow, Nan, Strlen };

Family familyOf(llvm::StringRef name) {
  if (!name.consume_front("__builtin_")) return Family::None;
  return llvm::StringSwitch<Family>(name)
      .Case("abs", Family::Abs)
      .Cases("clz", "clzl", "clzll", Family::Clz)
      .Cases("ctz", "ctzl", "ctzll", Family::Ctz)
      .Cases("ffs", "ffsl", "ffsll", Family::Ffs)
      .Cases("parity", "parityl", "parityll", Family::Parity)
      .Cases("popcount", "popcountl", "popcountll", Family::Popcount)
      .Cases("pow", "powf", "powl", Family::Pow)
      .Cases("nan", "nanf", "nanl", Family::Nan)
      .Case("strlen", Family::Strlen)
      .Default(Family::None);
}

// The answers of isnan and the others, and what fpclassify chooses by.
class Classified {
 public:
  Classified(llvm::IRBuilder<>& ir, llvm::Value* value) : ir(ir), value(value) {
    size = ir.CreateUnaryIntrinsic(llvm::Intrinsic::fabs, value);
  }
  llvm::Value* isNan() { return ir.CreateFCmpUNO(value, value); }
  llvm::Value* isInfinite() { return ir.CreateFCmpOEQ(size, infinity()); }
  llvm::Value* isFinite() { return ir.CreateFCmpOLT(size, infinity()); }
  llvm::Value* isNormal() { return ir.CreateAnd(isFinite(), ir.CreateFCmpOGE(size, smallest())); }
  llvm::Value* isZero() {  // a GPU's comparison takes the smallest numbers for 0
    llvm::Type* bits = ir.getIntNTy(value->getType()->getPrimitiveSizeInBits());
    return ir.CreateIsNull(ir.CreateBitCast(size, bits));
  }

 private:
  llvm::Constant* infinity() { return llvm::ConstantFP::getInfinity(value->getType()); }
  llvm::Constant* smallest() {
    return llvm::ConstantFP::get(value->getType(),
                                 llvm::APFloat::getSmallestNormalized(value->getType()->getFltSemantics()));
  }

  llvm::IRBuilder<>& ir;
  llvm::Value *value, *size;
};

}  // namespace

T2lExprTranslator::BuiltinResult T2lExprTranslator::gnuBuiltin(const il_routine* routine,
                                                               const il_expr_node* arguments) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::Type* type = translator.typeConverter.getLLVMType(skip_typerefs(routine->type)->return_type);
  const uint16_t kind = routine->builtin_function_kind;
  if (kind >= bfk_isnan && kind <= bfk_fpclassify) {
    llvm::SmallVector<llvm::Value*, 6> values;
    for (const il_expr_node* a = arguments; a; a = a->next)
      values.push_back(a->next ? builder.createIntCast(rvalueOf(a), type, true) : rvalueOf(a));
    Classified x(ir, values.back());
    if (kind == bfk_isnan) return ir.CreateZExt(x.isNan(), type);
    if (kind == bfk_isinf) return ir.CreateZExt(x.isInfinite(), type);
    if (kind == bfk_isfinite) return ir.CreateZExt(x.isFinite(), type);
    if (kind == bfk_isnormal) return ir.CreateZExt(x.isNormal(), type);
    llvm::Value* small = ir.CreateSelect(x.isZero(), values[4], values[3]);
    llvm::Value* number = ir.CreateSelect(x.isNormal(), values[2], small);
    return ir.CreateSelect(x.isNan(), values[0], ir.CreateSelect(x.isInfinite(), values[1], number));
  }

  const Family family = familyOf(routine->name);
  if (family == Family::None) return {};
  llvm::Value* value = rvalueOf(arguments);
  const auto bits = [&](llvm::Intrinsic::ID id) {
    llvm::Value* isPoison = ir.getFalse();  // for 0
    return id == llvm::Intrinsic::ctpop ? ir.CreateUnaryIntrinsic(id, value)
                                        : ir.CreateBinaryIntrinsic(id, value, isPoison);
  };
  const auto number = [&](llvm::Value* result) { return builder.createIntCast(result, type, true); };
  switch (family) {
    case Family::Abs: return ir.CreateBinaryIntrinsic(llvm::Intrinsic::abs, value, ir.getFalse());
    case Family::Clz: return number(bits(llvm::Intrinsic::ctlz));
    case Family::Ctz: return number(bits(llvm::Intrinsic::cttz));
    case Family::Popcount: return number(bits(llvm::Intrinsic::ctpop));
    case Family::Parity: return ir.CreateAnd(number(bits(llvm::Intrinsic::ctpop)), 1);
    case Family::Ffs: {
      llvm::Value* first = ir.CreateAdd(number(bits(llvm::Intrinsic::cttz)), llvm::ConstantInt::get(type, 1));
      return ir.CreateSelect(ir.CreateIsNull(value), llvm::Constant::getNullValue(type), first);
    }
    case Family::Nan: return llvm::ConstantFP::getNaN(type);
    case Family::Pow: {
      llvm::Type* own = type->isFloatTy() ? type : ir.getDoubleTy();
      const auto fit = [&](llvm::Value* number) { return ir.CreateFPCast(number, own); };
      auto power = translator.module.getOrInsertFunction(own->isFloatTy() ? "__pow_f32" : "__pow_f64", own, own, own);
      return ir.CreateFPCast(ir.CreateCall(power, {fit(value), fit(rvalueOf(arguments->next))}), type);
    }
    default: return textLength(value, type);
  }
}

// Of a text that ends with a zero.
llvm::Value* T2lExprTranslator::textLength(llvm::Value* text, llvm::Type* type) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::BasicBlock *before = builder.blockOfValue(), *loop = builder.createBasicBlock("length"),
                   *end = builder.createBasicBlock("length.end");
  builder.emitBranch(loop);
  builder.setInsertPoint(loop);
  llvm::PHINode* length = ir.CreatePHI(type, 2);
  length->addIncoming(llvm::Constant::getNullValue(type), before);
  llvm::Value* letter =
      ir.CreateLoad(ir.getInt8Ty(), ir.CreateGEP(ir.getInt8Ty(), builder.bytePointer(text, 0), length));
  length->addIncoming(ir.CreateAdd(length, llvm::ConstantInt::get(type, 1)), loop);
  ir.CreateCondBr(ir.CreateIsNull(letter), end, loop);
  builder.setInsertPoint(end);
  return length;
}
