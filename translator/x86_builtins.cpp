// The vector functions of x86 that C compilers share: __builtin_ia32_addsubpd256 and hundreds more.
#include <llvm/IR/Intrinsics.h>
#include <llvm/IR/IntrinsicsX86.h>

#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

// LLVM's function for a built-in, or null.
static llvm::Function* intrinsicFor(llvm::Module& module, llvm::StringRef name, llvm::FunctionType* type) {
  if (const auto id = llvm::Intrinsic::getIntrinsicForGCCBuiltin("x86", name))
    return llvm::Intrinsic::getDeclaration(&module, id);
  static const struct { const char *name, *function; } kRows[] = {
#define T2L_X86_BUILTIN(name, function) {"__builtin_ia32_" #name, "llvm.x86." #function},
#include "translator/x86_builtins.def"
  };
  for (const auto& row : kRows)
    if (name == row.name) return llvm::cast<llvm::Function>(module.getOrInsertFunction(row.function, type).getCallee());
  return nullptr;
}

T2lExprTranslator::BuiltinResult T2lExprTranslator::x86Builtin(const il_routine* routine,
                                                               const il_expr_node* arguments) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  const llvm::StringRef name = routine->name;
  if (!name.startswith("__builtin_ia32_")) return {};
  const llvm::StringRef operation = name.substr(15);
  const il_type* returnType = skip_typerefs(routine->type)->return_type;
  llvm::SmallVector<llvm::Value*, 8> values;
  for (const il_expr_node* a = arguments; a; a = a->next) values.push_back(rvalueOf(a));

  // Control register of the floating-point unit: through memory.
  if (operation == "stmxcsr" || operation == "ldmxcsr") {
    const bool reads = operation == "stmxcsr";
    llvm::AllocaInst* slot = function.createAlloca(ir.getInt32Ty(), 4, "tmp");
    if (!reads) ir.CreateStore(values[0], slot);
    const auto id = reads ? llvm::Intrinsic::x86_sse_stmxcsr : llvm::Intrinsic::x86_sse_ldmxcsr;
    llvm::Function* access = llvm::Intrinsic::getDeclaration(&translator.module, id);
    llvm::CallInst* call = ir.CreateCall(access, {builder.bytePointer(slot, 0)});
    return reads ? static_cast<llvm::Value*>(ir.CreateLoad(ir.getInt32Ty(), slot, "stmxcsr")) : call;
  }
  // One half of a vector.
  if (operation == "storehps" || operation == "storelps") {
    llvm::Value* halves = ir.CreateBitCast(values[1], llvm::FixedVectorType::get(ir.getInt64Ty(), 2), "cast");
    llvm::Value* half = ir.CreateExtractElement(halves, operation == "storehps" ? 1 : 0, "extract");
    return ir.CreateAlignedStore(half, builder.pointerTo(ir.getInt64Ty(), values[0]), llvm::Align(4));
  }
  if (operation == "loadups256" || operation == "loadupd256" || operation == "loaddqu256")
    return builder.loadScalar(values[0], translator.typeConverter.getLLVMType(returnType), 1, false);

  llvm::Function* intrinsic =
      intrinsicFor(translator.module, name, translator.typeConverter.functionType(routine->type));
  if (!intrinsic) translator.notSupported("the built-in function " + name.str());
  const auto sameBits = [&](llvm::Value* value, llvm::Type* type) -> llvm::Value* {
    if (value->getType() == type) return value;
    if (value->getType()->isPointerTy() && type->isPointerTy()) return builder.castPointer(value, type);
    if (value->getType()->isIntegerTy() && type->isIntegerTy()) return builder.createIntCast(value, type, false);
    if (!llvm::CastInst::castIsValid(llvm::Instruction::BitCast, value, type))
      translator.notSupported("the built-in function " + name.str());
    return ir.CreateBitCast(value, type, "conv");
  };
  llvm::FunctionType* type = intrinsic->getFunctionType();
  if (type->getNumParams() != values.size()) translator.notSupported("the built-in function " + name.str());
  for (unsigned i = 0; i < values.size(); ++i) values[i] = sameBits(values[i], type->getParamType(i));
  llvm::CallInst* result = ir.CreateCall(intrinsic, values);
  result->addFnAttr(llvm::Attribute::NoUnwind);
  if (type->getReturnType()->isVoidTy()) return static_cast<llvm::Value*>(nullptr);
  return sameBits(result, translator.typeConverter.getLLVMType(returnType));
}
