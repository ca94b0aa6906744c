// printf on the host's processor is the host's own, which knows no vectors:
//
//     printf("%v4hlf|%d\n", v, 3)     printf("%f,%f,%f,%f|%d\n", v.x, v.y, v.z, v.w, 3)
//
// What a C program would promote is promoted.
#include "frontend/types/type_test.h"
#include "platform/printf_format.h"
#include "translator/expr_translator.h"

using namespace fe;

// The string that an argument is the address of; null when it isn't written there.
static const il_constant* stringLiteralOf(const il_expr_node* node) {
  while (node->kind == enk_operation &&
         (node->op == eok_cast || node->op == eok_parens || node->op == eok_array_to_pointer))
    node = node->operands;
  if (node->kind != enk_constant) return nullptr;
  const il_constant* constant = node->constant;
  if (constant->kind == ck_address && constant->address_base_kind == abk_constant && !constant->address_offset)
    constant = constant->address_constant;
  return constant->kind == ck_string ? constant : nullptr;
}

// A format that a constant variable holds, or that a condition chooses.
static llvm::Value* hostFormat(llvm::Value* format, T2lTranslator& translator) {
  if (auto* choice = llvm::dyn_cast<llvm::PHINode>(format)) {
    for (llvm::Use& value : choice->incoming_values()) value.set(hostFormat(value, translator));
    return choice;
  }
  auto* load = llvm::dyn_cast<llvm::LoadInst>(format);
  llvm::Value* place = load ? load->getPointerOperand() : format;
  auto* variable = llvm::dyn_cast<llvm::GlobalVariable>(place->stripPointerCasts());
  if (!variable || !variable->hasInitializer() || variable->getAddressSpace() != 2) return format;
  if (load)
    return variable->getValueType() == load->getType() ? hostFormat(variable->getInitializer(), translator) : format;
  const auto* data = llvm::dyn_cast<llvm::ConstantDataArray>(variable->getInitializer());
  if (!data || !data->isCString()) return format;
  const llvm::StringRef text = data->getAsCString();
  const std::string converted = host::printfFormat({text.data(), text.size()});
  if (converted == text) return format;
  return llvm::ConstantExpr::getPointerBitCastOrAddrSpaceCast(translator.makeStringGlobalFromText(converted, ".str"),
                                                              format->getType());
}

llvm::Value* T2lExprTranslator::cpuPrintf(const il_routine* routine, const il_expr_node* arguments) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::FunctionType* type = translator.typeConverter.functionType(routine->type);
  llvm::SmallVector<llvm::Value*, 16> values;

  if (const il_constant* format = stringLiteralOf(arguments)) {
    const std::string text = host::printfFormat({format->string_text, size_t(format->string_length - 1)});
    values.push_back(builder.castPointer(translator.makeStringGlobalFromText(text, ".str"), type->getParamType(0)));
  } else {
    values.push_back(builder.fitPointer(hostFormat(rvalueOf(arguments), translator), type->getParamType(0)));
  }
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
