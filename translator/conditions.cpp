// The operators that don't evaluate all of their operands: &&, ||, ?:
#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

llvm::Value* T2lExprTranslator::logical(const il_expr_node* node, llvm::Value* first) {
  if (is_vector_type(node->type)) return vectorLogical(node, first);
  const bool isAnd = node->op == eok_land;
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::Value* left = builder.toBool(first, node->operands->type);
  llvm::BasicBlock* entry = ir.GetInsertBlock();
  llvm::BasicBlock* end = builder.createBasicBlock(isAnd ? "land.end" : "lor.end");
  llvm::BasicBlock* rhs = builder.createBasicBlock(isAnd ? "land.rhs" : "lor.rhs");
  ir.CreateCondBr(left, isAnd ? rhs : end, isAnd ? end : rhs);
  builder.setInsertPoint(rhs);
  llvm::Value* right = builder.toBool(rvalueOf(node->operands->next), node->operands->next->type);
  llvm::BasicBlock* rhsExit = builder.blockOfValue();
  builder.emitBlock(end);
  llvm::PHINode* result = ir.CreatePHI(ir.getInt1Ty(), 2, isAnd ? "land.cond" : "lor.cond");
  result->addIncoming(ir.getInt1(!isAnd), entry);
  result->addIncoming(right, rhsExit);
  return builder.extendComparison(result, translator.typeConverter.getLLVMType(node->type),
                                  isAnd ? "land.ext" : "lor.ext");
}

// Vectors are combined element by element, and both sides are always evaluated.
llvm::Value* T2lExprTranslator::vectorLogical(const il_expr_node* node, llvm::Value* first) {
  llvm::Type* type = translator.typeConverter.getLLVMType(node->type);
  const auto truthOf = [&](llvm::Value* value, const il_type* valueType) {
    llvm::Constant* zero = llvm::Constant::getNullValue(value->getType());
    llvm::Value* truth = builder.compare(eok_ne, value, zero, valueType, "lorand.comp");
    if (!truth->getType()->isVectorTy()) truth = builder.splatToVector(truth, type->getWithNewType(truth->getType()));
    return builder.irBuilder.CreateSExt(truth, type, "lorand.ext");
  };
  const il_expr_node* left = node->operands;
  llvm::Value* a = truthOf(first, left->type);
  llvm::Value* b = truthOf(rvalueOf(left->next), left->next->type);
  return node->op == eok_land ? builder.irBuilder.CreateAnd(a, b, "lorand")
                              : builder.irBuilder.CreateOr(a, b, "lorand");
}

llvm::Value* T2lExprTranslator::conditional(const il_expr_node* node, llvm::Value* condition) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::BasicBlock* thenBlock = builder.createBasicBlock("cond.then");
  llvm::BasicBlock* elseBlock = builder.createBasicBlock("cond.else");
  llvm::BasicBlock* end = builder.createBasicBlock("cond.end");
  ir.CreateCondBr(condition, thenBlock, elseBlock);

  const bool isVoid = is_void_type(node->type);
  llvm::Type* type = translator.typeConverter.getLLVMType(node->type);
  // Structures of both arms meet in private memory: they may lie in different address spaces.
  const bool isAggregate = isPassedIndirectly(node->type);
  const ExprValue slot = isAggregate ? ExprValue(function.createAlloca(node->type), alignmentOf(node->type), false)
                                     : ExprValue();
  const auto arm = [&](llvm::BasicBlock* block, const il_expr_node* expr) {
    builder.setInsertPoint(block);
    llvm::Value* value = rvalueOf(expr);
    if (isAggregate) builder.assign(slot, value, node->type, sourceOf(expr));
    else if (!isVoid) value = builder.fitPointer(value, type);
    block = builder.blockOfValue();
    builder.emitBranch(end);
    return std::make_pair(value, block);
  };
  const auto [thenValue, thenExit] = arm(thenBlock, node->operands->next);
  const auto [elseValue, elseExit] = arm(elseBlock, node->operands->next->next);
  builder.setInsertPoint(end);
  if (isVoid) return nullptr;
  if (isAggregate) return slot.value;
  llvm::PHINode* result = ir.CreatePHI(type, 2, "cond");
  result->addIncoming(thenValue, thenExit);
  result->addIncoming(elseValue, elseExit);
  return result;
}
