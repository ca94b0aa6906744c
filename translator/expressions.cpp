// Expressions: which translation each kind of node and each operator gets, and the small ones.
#include "frontend/base/settings.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/il/text.h"
#include "frontend/opencl/vector_selector.h"
#include "frontend/types/type_test.h"
#include "translator/expr_translator.h"
#include "translator/operators.h"
#include "translator/statement_translator.h"

using namespace fe;

// Operations that begin with the value of their first operand.
static bool startsWithValue(const il_expr_node* node) {
  // rvalueOf descends along the operations accepted here and hands each to finishOperation, so an
  // operator added to the list needs a case there. Those that need their first operand as an
  // object, such as assignment, increment and address-of, must stay out: they go to leafValue.
  if (node->kind != enk_operation) return false;
  switch (node->op) {
    case eok_indirect: case eok_ref_indirect: case eok_cast: case eok_bool_cast: case eok_parens: case eok_negate:
    case eok_unary_plus: case eok_complement: case eok_not: case eok_padd: case eok_psubtract: case eok_pdiff:
    case eok_land: case eok_lor: case eok_comma: case eok_subscript: case eok_points_to_field: case eok_question:
    case eok_vector_proj: case eok_vector_subscript: case eok_class_rvalue_adjust:
    case eok_xconj: case eok_real_part: case eok_imag_part: case eok_jmultiply: case eok_jdivide: case eok_fjadd:
    case eok_jfadd: case eok_fjsubtract: case eok_jfsubtract:
      return true;
    default: {
      const OperatorClass group = operatorClass(node->op);
      return group == OperatorClass::Arithmetic || group == OperatorClass::Comparison;
    }
  }
}

// The elements that a projection names.
static vector_selector selectionOf(const il_expr_node* projection) {
  // The element count is needed because in OpenCL a selector can depend on it: .hi means elements
  // 2 and 3 of four, but 4 to 7 of eight.
  vector_selector selection;
  decode_vector_selector(uint32_t(vector_type_element_count(projection->operands->type)), projection->vector_selector,
                         selection);
  return selection;
}

// A sum of ten thousand terms is a tree that deep on its left side: that side is walked in a loop.
llvm::Value* T2lExprTranslator::rvalueOf(const il_expr_node* node) {
  if (!node) return nullptr;
  if (!startsWithValue(node)) return leafValue(node);
  // For (a + b) + c the stack receives the outer sum, then a + b, and the loop stops at a. Popping
  // then finishes a + b first and adds c to it. Right operands still go through rvalueOf
  // recursively, so depth on that side does cost call stack.
  llvm::SmallVector<const il_expr_node*, 8> pending;
  for (; startsWithValue(node); node = node->operands) {
    // The condition's code is emitted before finishOperation sees the node, so its location must
    // be set on the way down.
    if (node->op == eok_question) translator.debugInfo.setLocationFromExpr(builder.irBuilder, node->operands);
    pending.push_back(node);
  }
  llvm::Value* value = leafValue(node);
  while (!pending.empty()) {
    node = pending.pop_back_val();
    value = finishOperation(node, value);
  }
  return value;
}

// The value of an operation whose first operand has the value `first`.
llvm::Value* T2lExprTranslator::finishOperation(const il_expr_node* node, llvm::Value* first) {
  // The LLVM value does not tell signed from unsigned, so conversions and arithmetic are given the
  // operand's IL type beside it.
  const il_expr_node* operand = node->operands;
  const auto valueType = [&] { return translator.typeConverter.getLLVMType(node->type); };
  switch (node->op) {
    case eok_parens: case eok_unary_plus: case eok_class_rvalue_adjust: return first;
    // A null value comes from a void operand, and there is nothing to convert.
    case eok_cast: return first ? builder.convertValue(first, operand->type, node->type) : nullptr;
    case eok_bool_cast: return builder.extendComparison(builder.toBool(first, operand->type), valueType(), "conv");
    case eok_negate: return builder.negate(first);
    case eok_complement: return builder.irBuilder.CreateNot(first, "tmp");
    case eok_comma: return rvalueOf(operand->next);
    case eok_indirect: case eok_ref_indirect: case eok_subscript: case eok_points_to_field: {
      const ExprValue object = objectBehind(node, first);
      // Dereferencing a pointer to a routine gives the routine's address again, as a function has
      // no value to load.
      return isPointerToRoutine(operand->type) ? object.value : builder.loadValue(object, node->type);
    }
    case eok_vector_proj: {
      const vector_selector selection = selectionOf(node);
      return builder.readSwizzle(first, selection.indices, selection.count);
    }
    case eok_vector_subscript:
      return builder.irBuilder.CreateExtractElement(
          first, builder.indexToPointerWidth(rvalueOf(operand->next), operand->next->type), "tmp");
    case eok_real_part: case eok_imag_part:
      // Complex numbers are two-element vectors, real part at 0 and imaginary part at 1; the
      // comparison supplies the index.
      return builder.irBuilder.CreateExtractElement(first, uint64_t(node->op == eok_imag_part), "part");
    case eok_xconj:
      return builder.makeComplex(builder.irBuilder.CreateExtractElement(first, uint64_t(0), "part"),
                                 builder.negate(builder.irBuilder.CreateExtractElement(first, uint64_t(1), "part")));
    // The second operand of these may not run at all, so they get the node and emit the rest
    // themselves. They have to leave before rvalueOf(operand->next) below, which runs the second
    // operand in any case.
    case eok_land: case eok_lor: return logical(node, first);
    case eok_question: return conditional(node, builder.toBool(first, operand->type));
    case eok_not: {
      llvm::Value* isZero =
          builder.compare(eok_eq, first, llvm::Constant::getNullValue(first->getType()), operand->type, "lnot.comp");
      return builder.extendComparison(isZero, valueType(), "lnot.ext");
    }
    default: break;
  }

  llvm::Value* second = rvalueOf(operand->next);
  switch (node->op) {
    case eok_padd: case eok_psubtract:
      // "1 + p" may have the pointer on the right.
      if (!first->getType()->isPointerTy()) return builder.addToPointer(second, first, operand->type, false);
      return builder.addToPointer(first, second, operand->next->type, node->op == eok_psubtract);
    case eok_pdiff:
      return builder.createIntCast(builder.pointerDifference(first, second, operand->type), valueType(), true);
    default: break;
  }
  // Null means that the operator is not one of those for imaginary numbers. This must be asked
  // first, because whatever is neither imaginary nor arithmetic is taken for a comparison below.
  if (llvm::Value* value = builder.imaginaryOperation(node->op, first, second)) return value;
  if (operatorClass(node->op) == OperatorClass::Arithmetic)
    return builder.binary(node->op, first, second, operand->type);
  return builder.extendComparison(builder.compare(node->op, first, second, operand->type, "cmp"), valueType(),
                                  "cmp.ext");
}

// Gets the nodes at which the walk in rvalueOf stops, and expects one that is not null. What needs
// storage, such as a variable or a member, is found as an object and then loaded.
llvm::Value* T2lExprTranslator::leafValue(const il_expr_node* node) {
  switch (node->kind) {
    case enk_constant: {
      const auto place = at(node);
      // For a type passed indirectly the value is the address of an object that holds it, so the
      // constant needs one; other constants become plain LLVM constants.
      if (isPassedIndirectly(node->type)) return translator.constantObject(node->constant, node->type);
      return translator.constantOfType(node->constant, node->type);
    }
    case enk_variable: return builder.loadValue(variableObject(node->variable), node->type);
    case enk_routine: return routineAddress(node);
    case enk_statement: return statementExpression(node);
    case enk_temp_init: case enk_reuse_value: {
      const T2lFunctionTranslator::Temporary value = temporary(node);
      return value.isSlot ? builder.loadValue({value.value, alignmentOf(node->type), false}, node->type) : value.value;
    }
    case enk_operation: break;
    default: translator.unexpected("this expression");
  }

  switch (node->op) {
    case eok_address_of: case eok_reference_to: {
      const ExprValue object = lvalueOf(node->operands);
      llvm::Value* address = object.value;
      // The address so far is that of the whole number. Component 0 begins there, so only a later
      // part needs a step: for the imaginary part the component is 1 and the GEP moves one element
      // on.
      if (object.kind == ExprValue::Swizzle && object.components[0])     // &__imag__ z
        address = builder.irBuilder.CreateConstInBoundsGEP2_32(address->getType()->getNonOpaquePointerElementType(),
                                                               address, 0, object.components[0], "part");
      return builder.fitPointer(address, translator.typeConverter.getLLVMType(node->type));
    }
    case eok_array_to_pointer: {
      llvm::Value* array = lvalueOf(node->operands).value;
      // An object that is not of an LLVM array type has no first element to step to, so its
      // address is taken as it is and only fitted to the pointer type.
      llvm::Type* arrayType = array->getType()->getNonOpaquePointerElementType();
      llvm::Value* first =
          arrayType->isArrayTy() ? builder.irBuilder.CreateConstInBoundsGEP2_32(arrayType, array, 0, 0, "ptr") : array;
      return builder.fitPointer(first, translator.typeConverter.getLLVMType(node->type));
    }
    case eok_dot_field: case eok_lvalue_cast: case eok_lvalue_adjust: case eok_lvalue:
      // lvalueOf has to return directly for each of these four. If it fell through to its own
      // rvalueOf call, the two would call each other without end.
      return builder.loadValue(lvalueOf(node), node->type);
    case eok_assign: case eok_bassign: {
      // The value before the place: a long row of stores whose addresses all come first costs LLVM's scheduler three
      // times the work.
      const il_expr_node* left = node->operands;
      llvm::Value* value = rvalueOf(left->next);
      return builder.assign(lvalueOf(left), value, left->type, sourceOf(left->next));
    }
    case eok_post_incr: case eok_post_decr: case eok_pre_incr: case eok_pre_decr: return increment(node);
    case eok_call: return call(node);
    case eok_assume: return nullptr;   // it computes nothing
    case eok_va_start: case eok_va_start_single_operand: case eok_va_end: case eok_va_copy: case eok_va_arg:
      return variableArguments(node);
    default: break;
  }
  if (operatorClass(node->op) == OperatorClass::CompoundAssignment) return compoundAssignment(node);
  translator.unexpected(expr_operator_symbol(node->op));
}

llvm::Value* T2lExprTranslator::routineAddress(const il_expr_node* node) {
  const auto place = at(node);
  return translator.addressOfRoutine(node->routine);
}

// --- Objects

ExprValue T2lExprTranslator::lvalueOf(const il_expr_node* node) {
  // A case that returns has found existing storage or knows how to make it; one that breaks goes
  // on to the end, where the value is computed and, unless it is already an address, stored in a
  // new temporary.
  switch (node->kind) {
    case enk_variable: return variableObject(node->variable);
    case enk_routine: return {routineAddress(node), 1, false};
    case enk_constant:
      if (node->constant->kind == ck_string || isPassedIndirectly(node->type))
        return {translator.constantObject(node->constant, node->type), alignmentOf(node->type), false};
      break;
    case enk_temp_init: case enk_reuse_value: {
      const T2lFunctionTranslator::Temporary value = temporary(node);
      if (value.isSlot) return {value.value, alignmentOf(node->type), false};
      return materializeTemporary(value.value, node->type);
    }
    case enk_operation:
      switch (node->op) {
        case eok_parens: case eok_lvalue: return lvalueOf(node->operands);
        case eok_indirect: case eok_ref_indirect: case eok_subscript: case eok_points_to_field:
          return objectBehind(node, rvalueOf(node->operands));
        case eok_dot_field: return objectBehind(node, lvalueOf(node->operands).value);
        case eok_vector_proj: case eok_vector_subscript: return vectorPart(node);
        case eok_real_part: case eok_imag_part: {
          // Part of a mere value: this break leaves the inner switch only, and the part is
          // computed by rvalueOf and put in a temporary.
          if (!node->is_lvalue) break;
          ExprValue part = lvalueOf(node->operands);
          // The address stays that of the whole number; a swizzle of one component says which part
          // is meant, 0 for real and 1 for imaginary.
          part.kind = ExprValue::Swizzle;
          part.componentCount = 1;
          part.components[0] = node->op == eok_imag_part;
          return part;
        }
        case eok_lvalue_cast: case eok_lvalue_adjust: {
          ExprValue object = lvalueOf(node->operands);
          object.value = builder.pointerTo(translator.typeConverter.getLLVMType(node->type), object.value);
          return object;
        }
        case eok_comma:
          rvalueOf(node->operands);
          return lvalueOf(node->operands->next);
        default: break;
      }
      break;
    default: break;
  }
  llvm::Value* value = rvalueOf(node);
  if (isPassedIndirectly(node->type)) return {value, alignmentOf(node->type), false};
  return materializeTemporary(value, node->type);
}

ExprValue T2lExprTranslator::materializeTemporary(llvm::Value* value, const il_type* type) {
  const ExprValue slot(function.createAlloca(type), alignmentOf(type), false);
  builder.storeAligned(value, slot.value, slot.alignment, false);
  return slot;
}

ExprValue T2lExprTranslator::variableObject(il_variable* variable) {
  const bool isVolatile = is_volatile_or_has_volatile_class_type(variable->type);
  switch (variable->storage_class) {
    case sc_extern: case sc_static: case sc_unspecified:
      return {translator.globalForVariable(variable), alignmentOf(variable->type), isVolatile};
    case sc_auto: case sc_register:
      return {function.slotForVariable(variable), alignmentOf(variable->type), isVolatile};
    default: translator.unexpected("a variable of this storage class");
  }
}

// Only what the way to an object shows can be relied on: a member of a packed structure lies anywhere.
static unsigned objectAlignment(const il_expr_node* node);
// Says how far a pointer's target can be relied on to be aligned, following the expression back to
// where the address came from. The calls written with :: take a type, not an expression, and give
// what the type alone promises; max keeps that at 1 or more. This function and objectAlignment
// call each other, each time on a smaller expression.
static unsigned pointeeAlignment(const il_expr_node* pointer) {
  if (pointer->kind == enk_variable && pointer->variable->pointer_target_alignment)
    return pointer->variable->pointer_target_alignment;
  if (pointer->kind == enk_constant && pointer->constant->kind == ck_address &&
      pointer->constant->address_base_kind == abk_variable) {  // a member's, perhaps
    // MinAlign gives the largest power of two that divides both numbers: at offset 4 in an object
    // aligned to 8 the result is 4, at offset 0 it is 8. The promise of the pointer's type can
    // lower this further.
    const il_type* object = pointer->constant->address_variable->type;
    if (is_class_kind(skip_typerefs(innermost_array_element_type(object))->kind))
      return std::min(std::max(1u, ::pointeeAlignment(pointer->type)),
                      unsigned(llvm::MinAlign(alignmentOf(object), uint64_t(pointer->constant->address_offset))));
  }
  if (pointer->kind == enk_operation) {
    if (pointer->op == eok_parens) return pointeeAlignment(pointer->operands);
    if (pointer->op == eok_array_to_pointer || pointer->op == eok_address_of) return objectAlignment(pointer->operands);
    // When both sides point to the same type apart from typerefs, the cast proves nothing new and
    // the smaller of the two counts. A cast to another type is not caught here and takes the
    // alignment of its target type.
    if (pointer->op == eok_cast && is_pointer_type(pointer->operands->type) &&  // perhaps only to add "const"
        skip_typerefs(skip_typerefs(pointer->type)->pointed_type) ==
            skip_typerefs(skip_typerefs(pointer->operands->type)->pointed_type))
      return std::min(pointeeAlignment(pointer->operands), std::max(1u, ::pointeeAlignment(pointer->type)));
    if (pointer->op == eok_padd || pointer->op == eok_psubtract) {  // *(a + i) is a[i]
      // The number of steps is unknown, so only what the element size allows remains: a pointer
      // aligned to 16 with 4-byte elements gives 4. The pointer may be either operand, as in 1 +
      // p.
      const il_expr_node* first = pointer->operands;
      const unsigned alignment = pointeeAlignment(is_pointer_type(first->type) ? first : first->next);
      return unsigned(llvm::MinAlign(alignment, skip_typerefs(skip_typerefs(pointer->type)->pointed_type)->size));
    }
  }
  return std::max(1u, ::pointeeAlignment(pointer->type));
}

// The expression that a statement expression ends with; null for none.
static const il_expr_node* lastExpression(const il_statement* statement) {
  // Goes down through nested blocks to the last statement of each, so { a; { b; } } gives b. An
  // empty block, or one that ends with something other than an expression, gives null.
  while (statement && statement->kind == stmk_block) {
    statement = statement->body;
    while (statement && statement->next) statement = statement->next;
  }
  return statement && statement->kind == stmk_expr ? statement->expr : nullptr;
}

static unsigned objectAlignment(const il_expr_node* node) {
  if (node->kind == enk_variable) return alignmentOf(node->variable->type);
  if (node->kind == enk_statement)
    if (const il_expr_node* last = lastExpression(node->statement)) return objectAlignment(last);
  if (node->kind != enk_operation) return alignmentOf(node->type);
  const il_expr_node* operand = node->operands;
  switch (node->op) {
    case eok_parens: case eok_assign: case eok_lvalue: case eok_lvalue_adjust: case eok_class_rvalue_adjust:
      return objectAlignment(operand);
    case eok_cast: return isPassedIndirectly(node->type) ? objectAlignment(operand) : alignmentOf(node->type);
    case eok_comma: return objectAlignment(operand->next);
    case eok_question: return std::min(objectAlignment(operand->next), objectAlignment(operand->next->next));
    case eok_indirect: case eok_ref_indirect: return pointeeAlignment(operand);
    case eok_subscript: return unsigned(llvm::MinAlign(pointeeAlignment(operand), skip_typerefs(node->type)->size));
    // A member at offset 6 of an object aligned to 4 is sure of 2; offset 0 keeps the object's
    // alignment.
    case eok_dot_field: return unsigned(llvm::MinAlign(objectAlignment(operand), operand->next->field->offset));
    case eok_points_to_field: return unsigned(llvm::MinAlign(pointeeAlignment(operand), operand->next->field->offset));
    default: return alignmentOf(node->type);
  }
}

// Looks along the way to the object as well as at its type, because volatile can come from an
// outer structure while the member's own type does not show it.
static bool isVolatileObject(const il_expr_node* node) {
  if (node->kind == enk_variable) return is_volatile_or_has_volatile_class_type(node->variable->type);
  if (node->kind == enk_statement) {
    const il_expr_node* last = lastExpression(node->statement);
    return last && isVolatileObject(last);
  }
  if (is_volatile_or_has_volatile_class_type(node->type)) return true;
  if (node->kind != enk_operation) return false;
  const il_expr_node* operand = node->operands;
  switch (node->op) {
    case eok_parens: case eok_dot_field: case eok_lvalue: case eok_lvalue_adjust: case eok_class_rvalue_adjust:
    case eok_cast:
      return isVolatileObject(operand);
    case eok_comma: return isVolatileObject(operand->next);
    case eok_indirect: case eok_ref_indirect: case eok_subscript: case eok_points_to_field:
      return isPointerToVolatile(operand->type);
    default: return false;
  }
}

AggregateSource T2lExprTranslator::sourceOf(const il_expr_node* node) {
  if (!isPassedIndirectly(node->type)) return {};
  return {objectAlignment(node), isVolatileObject(node)};
}

// What a pointer points to, an element of an array, a member. `base`: the pointer, or the structure's address.
ExprValue T2lExprTranslator::objectBehind(const il_expr_node* node, llvm::Value* base) {
  const il_expr_node* operand = node->operands;
  const unsigned alignment = objectAlignment(node);
  const auto elementType = [&] {
    llvm::Type* type = translator.typeConverter.getLLVMType(node->type);
    // LLVM has no pointer to void, so a void target is addressed as bytes.
    return type->isVoidTy() ? llvm::Type::getInt8Ty(translator.context) : type;
  };
  switch (node->op) {
    case eok_indirect: case eok_ref_indirect:
      return {builder.pointerTo(elementType(), base), alignment, isPointerToVolatile(operand->type)};
    case eok_subscript: {
      llvm::Type* type = elementType();
      if (type->isFunctionTy())
        return {builder.addToPointer(base, rvalueOf(operand->next), operand->next->type, false), 1, false};
      llvm::Value* index = builder.indexToPointerWidth(rvalueOf(operand->next), operand->next->type);
      return {builder.irBuilder.CreateGEP(type, builder.pointerTo(type, base), index, "arrayidx"), alignment,
              isPointerToVolatile(operand->type)};
    }
    default: break;
  }
  const il_type* classType = node->op == eok_dot_field ? operand->type : skip_typerefs(operand->type)->pointed_type;
  const il_field* field = operand->next->field;
  ExprValue member(builder.fieldAddress(base, classType, field), alignment,
                   is_volatile_or_has_volatile_class_type(classType) ||
                       is_volatile_or_has_volatile_class_type(node->type));
  // The address alone does not say which bits are meant, so loads and stores need the field as
  // well.
  if (field->is_bit_field) {
    member.kind = ExprValue::BitField;
    member.field = field;
  }
  return member;
}

// --- Parts of vectors

ExprValue T2lExprTranslator::vectorPart(const il_expr_node* node) {
  ExprValue object = lvalueOf(node->operands);
  if (node->op == eok_vector_subscript) {
    const il_expr_node* index = node->operands->next;
    object.elementIndex = builder.indexToPointerWidth(rvalueOf(index), index->type);
    if (object.kind == ExprValue::Swizzle) {  // v.zw[i]: the components are a table
      // In v.zw[i] the index counts within zw, so it is first looked up in the constant vector {2,
      // 3}: i = 1 gives element 3 of v.
      const llvm::ArrayRef<uint8_t> components(object.components, object.componentCount);
      const llvm::SmallVector<uint32_t, 16> numbers(components.begin(), components.end());
      object.elementIndex = builder.irBuilder.CreateExtractElement(
          llvm::ConstantDataVector::get(translator.context, numbers), object.elementIndex, "component");
    }
    object.kind = ExprValue::VectorElement;
    return object;
  }
  const vector_selector selection = selectionOf(node);
  // The copy keeps the old components readable while the new ones are written. For v.yx.yx the
  // table {1, 0} must give {0, 1}; written in place, the second step would read the 0 just stored
  // and give {0, 0}.
  ExprValue result = object;
  result.kind = ExprValue::Swizzle;
  result.componentCount = selection.count;
  for (unsigned i = 0; i < selection.count; ++i)  // v.zyx.x is v.z
    result.components[i] =
        object.kind == ExprValue::Swizzle ? object.components[selection.indices[i]] : selection.indices[i];
  return result;
}

// --- Assignments

llvm::Value* T2lExprTranslator::compoundAssignment(const il_expr_node* node) {
  const il_expr_node *left = node->operands, *right = left->next;
  // The place is worked out once and used for both load and store, so side effects in it happen
  // once. The old value is read after the right side has run, so x += f() sees what f stores in x.
  const ExprValue object = lvalueOf(left);
  llvm::Value* operand = rvalueOf(right);
  llvm::Value* old = builder.loadValue(object, left->type);
  const expr_operator_kind op = plainOperatorOf(node->op);
  if (old->getType()->isPointerTy())
    return builder.assign(
        object, builder.addToPointer(old, operand, right->type, op == eok_psubtract || op == eok_subtract), left->type);

  // An imaginary number times or divided by an imaginary one is real and has no imaginary part, so
  // zero is stored. With a real right side the number is only scaled: 3i times 2 is 6i, worked out
  // as ordinary factors in the imaginary type that has the right side's float_kind.
  if (is_imaginary_type(left->type) && !is_complex_type(right->type) && (op == eok_multiply || op == eok_divide)) {
    if (is_imaginary_type(right->type))  // that is a real number
      return builder.assign(object, llvm::Constant::getNullValue(old->getType()), left->type);
    const il_type* type = imaginary_type(skip_typerefs(right->type)->float_kind);
    llvm::Value* result = builder.binary(op, builder.convertValue(old, left->type, type), operand, type);
    return builder.assign(object, builder.convertValue(result, type, left->type), left->type);
  }

  // Both sides meet in a common type, and the result goes back into the left one's.
  const il_type* type = is_vector_type(left->type) ? left->type : compound_assignment_operand_type(node);
  // Shift counts keep their own type, since the result's type does not depend on them. With an
  // unsigned char holding 200, c += 100 is added as int to 300 and goes back as 44. A vector works
  // in its own type throughout.
  if (op != eok_shiftl && op != eok_shiftr) operand = builder.convertValue(operand, right->type, type);
  llvm::Value* result = builder.binary(op, builder.convertValue(old, left->type, type), operand, type);
  return builder.assign(object, builder.convertValue(result, type, left->type), left->type);
}

llvm::Value* T2lExprTranslator::increment(const il_expr_node* node) {
  const il_expr_node* operand = node->operands;
  const bool isDecrement = node->op == eok_post_decr || node->op == eok_pre_decr;
  const ExprValue object = lvalueOf(operand);
  llvm::Value* old = builder.loadValue(object, operand->type);
  llvm::Type* type = old->getType();
  llvm::Value* changed;
  if (type->isPointerTy()) {
    changed = builder.addToPointer(old, builder.irBuilder.getInt32(1), integer_type(ik_int), isDecrement);
  } else if (is_bool_type(operand->type)) {  // SPIR's have one bit, so 1 + 1 would be 0
    // Adding one to a bool gives true whatever it was. Taking one away flips it: true becomes
    // false, and false becomes -1, which is true.
    llvm::Constant* isTrue = llvm::ConstantInt::get(type, 1);
    changed = isDecrement ? builder.irBuilder.CreateXor(old, isTrue, "tmp") : isTrue;
  } else {
    llvm::Value* one = type->isFPOrFPVectorTy() ? llvm::ConstantFP::get(type, 1) : llvm::ConstantInt::get(type, 1);
    // A complex number is a vector, so the plain constant would be 1 in both parts. Converting the
    // integer 1 gives 1 and 0, and the imaginary part stays as it was.
    if (is_complex_type(operand->type))
      one = builder.convertValue(builder.irBuilder.getInt32(1), integer_type(ik_int), operand->type);
    changed = builder.binary(isDecrement ? eok_subtract : eok_add, old, one, operand->type);
  }
  changed = builder.assign(object, changed, operand->type);
  return node->op == eok_post_incr || node->op == eok_post_decr ? old : changed;
}

// --- Others

llvm::Value* T2lExprTranslator::conditionValue(const il_expr_node* node) {
  translator.debugInfo.setLocationFromExpr(builder.irBuilder, node);
  return builder.toBool(rvalueOf(node), node->type);
}

llvm::Value* T2lExprTranslator::statementExpression(const il_expr_node* node) {
  T2lStatementTranslator statements(function);
  statements.translateStatement(node->statement);
  return statements.lastValue;
}

// The address of the next argument in a list of 64-bit hosts, which LLVM's own instruction gets wrong without
// optimisation: { how far the registers for numbers are read; those for floats; the other arguments; the registers }.
llvm::Value* T2lExprTranslator::nextOfOwnList(llvm::Value* list, bool isFloat) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  llvm::Value *readPlace = builder.bytePointer(list, isFloat ? 4 : 0), *othersPlace = builder.bytePointer(list, 8);
  llvm::Value* read = builder.loadScalar(readPlace, ir.getInt32Ty(), 4, false);
  llvm::Value* others = builder.loadScalar(othersPlace, ir.getInt8PtrTy(), 8, false);
  llvm::Value* registers = builder.loadScalar(builder.bytePointer(list, 16), ir.getInt8PtrTy(), 8, false);
  // Traced for a number: at 40 the argument lies at registers + 40 and the counter becomes 48; at
  // 48 the registers are used up, the argument comes from the others and that pointer moves on by
  // 8. For floats the counter moves by 16 and ends at 176.
  llvm::Value* isInRegister = ir.CreateICmpULT(read, ir.getInt32(isFloat ? 176 : 48), "cmp");
  llvm::Value* readNow = ir.CreateAdd(read, ir.getInt32(isFloat ? 16 : 8), "tmp");
  // Both places are written each time, the unused one with its old value, which avoids a branch.
  builder.storeAligned(ir.CreateSelect(isInRegister, readNow, read), readPlace, 4, false);
  builder.storeAligned(ir.CreateSelect(isInRegister, others, builder.bytePointer(others, 8)), othersPlace, 8, false);
  return ir.CreateSelect(isInRegister, ir.CreateGEP(ir.getInt8Ty(), registers, read), others, "argument");
}

// A list is one pointer to the arguments, which lie behind each other in whole words. On 64-bit hosts, whose own lists
// have 24 bytes, it points to one of those. Of structures and vectors it has the addresses of copies.
llvm::Value* T2lExprTranslator::variableArguments(const il_expr_node* node) {
  llvm::IRBuilder<>& ir = builder.irBuilder;
  const bool hasOwnLists = opt.cpu_target && opt.target_is_64bit;
  llvm::Value* list = lvalueOf(node->operands).value;
  llvm::Type* type = translator.typeConverter.getLLVMType(node->type);
  const auto listOf = [&](llvm::Value* variable) {
    // On 64-bit hosts the variable holds a pointer to the 24 bytes and must be loaded; elsewhere
    // the variable's own address is the list.
    return hasOwnLists ? builder.loadScalar(variable, ir.getInt8PtrTy(), 8, false) : builder.bytePointer(variable, 0);
  };
  if (node->op == eok_va_arg) {
    if (!opt.cpu_target) return ir.CreateVAArg(list, type);
    const auto next = [&](llvm::Type* type) -> llvm::Value* {
      if (hasOwnLists)
        return builder.loadScalar(nextOfOwnList(listOf(list), type->isFloatingPointTy()), type, 8, false);
      llvm::Value* argument =
          builder.loadScalar(list, ir.getInt8PtrTy(), 4, false);  // LLVM would align eight bytes to 8
      // An argument takes whole 4-byte words: one of 1 byte moves the pointer by 4, one of 6 by 8.
      const uint64_t size = llvm::alignTo(translator.module.getDataLayout().getTypeStoreSize(type), 4);
      builder.storeAligned(builder.bytePointer(argument, size), list, 4, false);
      return builder.loadScalar(argument, type, 4, false);
    };
    if (!isPassedIndirectly(node->type) && !type->isVectorTy()) return next(type);
    // Here the list holds an address, so a pointer is read from it first. A vector is then loaded,
    // while for a structure the address is already the value.
    llvm::Value* copy = next(llvm::PointerType::get(type, 0));
    return type->isVectorTy() ? builder.loadScalar(copy, type, alignmentOf(node->type), false) : copy;
  }
  const auto call = [&](llvm::Intrinsic::ID intrinsic, llvm::ArrayRef<llvm::Value*> arguments) {
    ir.CreateCall(llvm::Intrinsic::getDeclaration(&translator.module, intrinsic), arguments);
  };
  if (node->op == eok_va_end) {
    call(llvm::Intrinsic::vaend, listOf(list));
    return nullptr;
  }
  if (hasOwnLists) {
    // Starting or copying a list needs 24 bytes for it to point to. The variable must be set
    // before listOf loads it below, or the intrinsic would get the old pointer.
    llvm::Value* own = function.createAlloca(llvm::ArrayType::get(ir.getInt64Ty(), 3), 8, "list");
    builder.storeAligned(builder.bytePointer(own, 0), list, 8, false);
  }
  if (node->op == eok_va_copy)
    call(llvm::Intrinsic::vacopy, {listOf(list), listOf(lvalueOf(node->operands->next).value)});
  else
    call(llvm::Intrinsic::vastart, listOf(list));
  return nullptr;
}
