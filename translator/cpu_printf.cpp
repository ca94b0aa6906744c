// printf on the host's processor is the host's own, which knows no vectors:
//
//     printf("%v4hlf|%d\n", v, 3)     printf("%f,%f,%f,%f|%d\n", v.x, v.y, v.z, v.w, 3)
//
// What a C program would promote is promoted. The format changes when the whole program is known.
#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

llvm::Value* T2lExprTranslator::cpuPrintf(const il_routine* routine, const il_expr_node* arguments) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::FunctionType* type = translator.typeConverter.functionType(routine->type);
  llvm::SmallVector<llvm::Value*, 16> values = {builder.fitPointer(rvalueOf(arguments), type->getParamType(0))};
  const auto append = [&](llvm::Value* value, bool isSigned) {
    if (value->getType()->isFloatingPointTy()) value = ir.CreateFPCast(value, ir.getDoubleTy(), "conv");
    if (value->getType()->isIntegerTy() && value->getType()->getIntegerBitWidth() < 32)
      value = builder.createIntCast(value, ir.getInt32Ty(), isSigned);
    values.push_back(value);
  };
  for (const il_expr_node* a = arguments->next; a; a = a->next) {
    llvm::Value* value = rvalueOf(a);
    const bool isSigned = isSignedIntegerType(a->type);
    if (auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(value->getType()))
      for (unsigned i = 0; i < vector->getNumElements(); ++i) append(ir.CreateExtractElement(value, i), isSigned);
    else
      append(value, isSigned);
  }

  // The run time knows where the host's printf is.
  llvm::Type* pointer = llvm::PointerType::get(type, 0);
  auto* queryType = llvm::FunctionType::get(pointer, {ir.getInt32Ty()}, false);
  llvm::Function* query = translator.declareNamedFunction(queryType, "__zor_get_builtin_fptr");
  llvm::Value* function = callFunction(query, queryType, {ir.getInt32(0)}, nullptr);
  return callFunction(function, type, values, nullptr);
}
