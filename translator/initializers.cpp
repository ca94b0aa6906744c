// Initial values of objects in a routine's body, and the temporaries that expressions hold.
//
//     int a[1000] = {1, f(), 3};     memcpy from a constant {1, 0, 3, 0 ...}, then a[1] = f()
#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"

using namespace fe;

static bool hasDynamicParts(const il_constant* constant) {
  if (constant->kind == ck_init_repeat) return hasDynamicParts(constant->repeated_constant);
  if (constant->kind == ck_dynamic_init) {
    const il_dynamic_init& init = *constant->dynamic_init;
    return init.kind == dik_constant ? hasDynamicParts(init.constant) : init.kind != dik_none;
  }
  if (constant->kind != ck_aggregate) return false;
  for (const il_constant* c = constant->first_element; c; c = c->next)
    if (hasDynamicParts(c)) return true;
  return false;
}

void T2lExprTranslator::initialize(const ExprValue& object, const il_type* type, const il_dynamic_init* init) {
  switch (init->kind) {
    case dik_none: return;
    case dik_zero:
      if (isPassedIndirectly(type))
        return builder.clearObject(object.value, object.alignment, skip_typerefs(type)->size, object.isVolatile);
      return builder.storeAligned(llvm::Constant::getNullValue(translator.typeConverter.getLLVMType(type)),
                                  object.value, object.alignment, object.isVolatile);
    case dik_constant: case dik_nonconstant_aggregate: return initialize(object, type, init->constant);
    case dik_expression: {
      llvm::Value* value = rvalueOf(init->expr);
      if (value) builder.assign(object, value, type, sourceOf(init->expr));
      return;
    }
    default: translator.unexpected("this initialization");
  }
}

void T2lExprTranslator::initialize(const ExprValue& object, const il_type* type, const il_constant* constant) {
  if (constant->kind == ck_dynamic_init) return initialize(object, type, constant->dynamic_init);
  if (isPassedDirectly(type)) {
    llvm::Value* value = is_vector_type(type) ? vectorValue(constant, type) : translator.constantOfType(constant, type);
    return builder.storeAligned(value, object.value, object.alignment, object.isVolatile);
  }
  const uint64_t size = skip_typerefs(type)->size;
  llvm::Constant* image = translator.constantOfType(constant, type);
  if (image->isNullValue()) {
    builder.clearObject(object.value, object.alignment, size, object.isVolatile);
  } else {
    const unsigned alignment = alignmentOf(type);
    llvm::GlobalVariable* source = translator.makeStringGlobal(image, object.value->getName() + ".init");
    source->setAlignment(llvm::Align(alignment));
    builder.copyObject(object.value, object.alignment, source, alignment, size, object.isVolatile);
  }
  if (hasDynamicParts(constant)) storeDynamicParts(object, type, constant);
}

void T2lExprTranslator::storeDynamicParts(const ExprValue& object, const il_type* type, const il_constant* constant) {
  type = skip_typerefs(type);
  for (AggregateCursor c(constant, type); c; c.next()) {
    if (!hasDynamicParts(c.element)) continue;
    const bool isMember = is_class_kind(type->kind);
    const il_type* partType = isMember ? c.field->type : type->element_type;
    ExprValue part = object;
    uint64_t offset;
    if (isMember) {
      offset = c.field->offset;
      part.value = builder.fieldAddress(object.value, type, c.field);
      if (c.field->is_bit_field) {
        part.kind = ExprValue::BitField;
        part.field = c.field;
      }
    } else {
      offset = c.index * skip_typerefs(partType)->size;
      part.value = elementAddress(object, type, builder.irBuilder.getInt64(c.index));
    }
    part.alignment = unsigned(llvm::MinAlign(object.alignment, offset));
    if (c.element->kind == ck_aggregate && isPassedIndirectly(partType)) storeDynamicParts(part, partType, c.element);
    else initialize(part, partType, c.element);
    if (c.repeat > 1) repeatElement(object, type, part, c.index + 1, c.index + c.repeat);
  }
}

llvm::Value* T2lExprTranslator::elementAddress(const ExprValue& array, const il_type* type, llvm::Value* index) {
  llvm::Type* llvmType = translator.typeConverter.getLLVMType(type);
  return builder.irBuilder.CreateInBoundsGEP(llvmType, builder.pointerTo(llvmType, array.value),
                                             {builder.irBuilder.getInt64(0), index}, "ptr");
}

// [0 ... 3] = n++ counts once: the others are copies. A loop makes them where they are many.
void T2lExprTranslator::repeatElement(const ExprValue& array, const il_type* type, const ExprValue& first,
                                      uint64_t from, uint64_t end) {
  constexpr uint64_t kMostCopies = 16;
  llvm::IRBuilder<>& ir = builder.irBuilder;
  const il_type* elementType = type->element_type;
  const unsigned alignment = unsigned(llvm::MinAlign(array.alignment, skip_typerefs(elementType)->size));
  const auto copyTo = [&](llvm::Value* index) {
    const ExprValue part = {elementAddress(array, type, index), alignment, array.isVolatile};
    builder.assign(part, builder.loadValue(first, elementType), elementType, {first.alignment, first.isVolatile});
  };
  if (end - from <= kMostCopies) {
    for (uint64_t i = from; i < end; ++i) copyTo(ir.getInt64(i));
    return;
  }
  llvm::Type* size = translator.module.getDataLayout().getIntPtrType(array.value->getType());
  llvm::BasicBlock *before = builder.blockOfValue(), *loop = builder.createBasicBlock("copy");
  builder.emitBlock(loop);
  llvm::PHINode* i = ir.CreatePHI(size, 2);
  i->addIncoming(llvm::ConstantInt::get(size, from), before);
  copyTo(i);
  llvm::Value* next = ir.CreateAdd(i, llvm::ConstantInt::get(size, 1));
  i->addIncoming(next, ir.GetInsertBlock());
  llvm::BasicBlock* rest = builder.createBasicBlock("copied");
  ir.CreateCondBr(ir.CreateICmpULT(next, llvm::ConstantInt::get(size, end)), loop, rest);
  builder.setInsertPoint(rest);
}

// Elements that must be computed are put into the constant rest.
llvm::Value* T2lExprTranslator::vectorValue(const il_constant* constant, const il_type* type) {
  llvm::Value* vector = translator.constantOfType(constant, type);
  if (constant->kind != ck_aggregate) return vector;
  const il_type* elementType = skip_typerefs(type)->element_type;
  for (AggregateCursor c(constant, type); c; c.next())
    if (hasDynamicParts(c.element)) {
      llvm::Value* element = dynamicInitValue(c.element->dynamic_init, elementType);
      for (uint64_t i = 0; i < c.repeat; ++i)
        vector = builder.irBuilder.CreateInsertElement(vector, element, c.index + i, "tmp");
    }
  return vector;
}

llvm::Value* T2lExprTranslator::dynamicInitValue(const il_dynamic_init* init, const il_type* type) {
  switch (init->kind) {
    case dik_expression: return builder.convertValue(rvalueOf(init->expr), init->expr->type, type);
    case dik_constant: case dik_nonconstant_aggregate:
      if (init->constant->kind == ck_dynamic_init) return dynamicInitValue(init->constant->dynamic_init, type);
      return is_vector_type(type) ? vectorValue(init->constant, type) : translator.constantOfType(init->constant, type);
    case dik_zero: return llvm::Constant::getNullValue(translator.typeConverter.getLLVMType(type));
    default: translator.unexpected("this initialization");
  }
}

// A temporary is computed where it stands; places that use its value again come later.
T2lFunctionTranslator::Temporary T2lExprTranslator::temporary(const il_expr_node* node) {
  const il_dynamic_init* init = node->dynamic_init;
  if (node->kind == enk_reuse_value) {
    if (!function.temporaries.count(init)) translator.unexpected("this use of a temporary");
    return function.temporaries[init];
  }
  const bool isSlot = isPassedIndirectly(node->type) || node->is_lvalue;
  llvm::Value* value;
  if (isSlot) {
    value = function.createAlloca(node->type);
    initialize({value, alignmentOf(node->type), false}, node->type, init);
  } else {
    value = dynamicInitValue(init, node->type);
    builder.reusedValues.insert(value);
  }
  return function.temporaries[init] = {value, isSlot};
}
