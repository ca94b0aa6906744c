/*
 * Builds the operation, operand and statement nodes of IL expression trees, rewrites them in
 * place, and answers questions about finished trees. The operands of an operation hang in a list
 * through their next links, so a node put under a new parent loses its old successor. The makers
 * of operations end in init_operation_node, which stores type, operator and operands and then
 * derives operation_class from them. The global il.new_entries_are_lowered changes the rules: more
 * pairs of operations cancel out, and references count as pointers. The searches at the end
 * combine a test of single nodes with a tree walk to decide whether an expression may be dropped
 * or evaluated again.
 */
#include "frontend/il/operation.h"

#include "frontend/base/settings.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/il/walk.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/promotion.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool is_operation(const il_expr_node* expr, expr_operator_kind op) {
  return expr->kind == enk_operation && expr->op == op;
}

// An operation that the front end inserted itself, or any while lowering: nothing is lost by undoing it.
bool can_undo(const il_expr_node* expr, expr_operator_kind op) {
  return is_operation(expr, op) && (expr->is_implicit || il.new_entries_are_lowered);
}

// Cuts the operand out of whatever list it was in. A caller that still needs the old successor has
// to read operand->next before calling, and a second operand is linked only afterwards.
il_expr_node* implicit_operation(expr_operator_kind op, il_type* type, il_expr_node* operand, bool is_lvalue = false) {
  operand->next = nullptr;
  il_expr_node* node = alloc_expr_node(enk_operation);
  init_operation_node(node, op, type, is_lvalue, operand);
  node->is_implicit = true;
  return node;
}

} // namespace

// Also turns an existing node into an operation. A binary operator must have its operands linked
// before the call, since operation_result_kind may look at operands->next.
void init_operation_node(il_expr_node* node, expr_operator_kind op, il_type* type, bool is_lvalue,
                         il_expr_node* operands) {
  // Read before the kind changes and applied again further down, when type, operator and operands
  // are in place: the marking looks at all three to find which operands it has to reach.
  bool was_discarded = node->is_value_discarded;
  set_expr_node_kind(node, enk_operation);
  node->type = type;
  node->op = op;
  node->is_lvalue = is_lvalue;
  node->operands = operands;
  // Only the left operand, the head of the list, loses its value here; the right one supplies the
  // value of the comma.
  if (op == eok_comma) mark_expr_value_discarded(operands);
  if (was_discarded) mark_expr_value_discarded(node);
  node->operation_class = operation_result_kind(node);
}

il_expr_node* make_operation(expr_operator_kind op, il_type* type, il_expr_node* operands) {
  il_expr_node* node = alloc_expr_node(enk_operation);
  init_operation_node(node, op, type, false, operands);
  return node;
}

il_expr_node* make_lvalue_operation(expr_operator_kind op, il_type* type, il_expr_node* operands) {
  il_expr_node* node = make_operation(op, type, operands);
  // Can be set after the node is finished, because operation_class does not depend on it.
  node->is_lvalue = true;
  return node;
}

// The comma takes both its type and its being an lvalue from the right operand.
il_expr_node* make_comma_operation(il_expr_node* left, il_expr_node* right) {
  left->next = right;
  right->next = nullptr;
  return right->is_lvalue ? make_lvalue_operation(eok_comma, right->type, left)
                          : make_operation(eok_comma, right->type, left);
}

// --- Implicit operations ---

il_expr_node* make_cast_operation(il_expr_node* operand, il_type* type) {
  return implicit_operation(eok_cast, type, operand);
}
// When the types already agree the operand itself comes back with its next link untouched.
// Otherwise a new node wraps it and the link is cleared, so callers should relink the result in
// both cases.
il_expr_node* make_cast_if_needed(il_expr_node* operand, il_type* type) {
  return f_identical_types_strict(operand->type, type) ? operand : make_cast_operation(operand, type);
}

il_expr_node* make_address_of_operation(il_expr_node* operand) {
  if (operand->kind == enk_error) return operand;
  // &*p is p again. The return comes before the marking, as no further object has its address
  // taken.
  if (can_undo(operand, eok_indirect)) return operand->operands;
  mark_entities_address_taken_in_expr(operand);
  return implicit_operation(eok_address_of, make_pointer_type(operand->type), operand);
}

il_expr_node* make_indirection_operation(il_expr_node* operand) {
  if (operand->kind == enk_error) return operand;
  // *&x is x again. The mark that x received when its address was taken stays set.
  if (can_undo(operand, eok_address_of)) return operand->operands;
  il_type* type = skip_typerefs(operand->type);
  // A reference may be followed like a pointer only once entries are lowered. For any other
  // operand the node is still built, but with the error type.
  bool points = type->kind == tk_pointer && (!type->is_reference || il.new_entries_are_lowered);
  return implicit_operation(eok_indirect, points ? type->pointed_type : error_type(), operand, true);
}

// The translator knows no references: in OpenCL they are pointers from here on.
il_expr_node* make_ref_indirection_operation(il_expr_node* operand) {
  if (operand->kind == enk_error) return operand;
  il_type* type = is_reference_type(operand->type) ? skip_typerefs(operand->type)->pointed_type : error_type();
  if (opt.opencl_level) {
    // The operand is rewritten in place, operator and type together. Its operation_class needs no
    // update, because both operators belong to the pointer class.
    if (is_operation(operand, eok_reference_to)) operand->op = eok_address_of;
    operand->type = make_pointer_type(type);
  }
  return implicit_operation(opt.opencl_level ? eok_indirect : eok_ref_indirect, type, operand, true);
}

il_expr_node* make_reference_to_operation(il_expr_node* operand) {
  if (operand->kind == enk_error) return operand;
  mark_entities_address_taken_in_expr(operand);
  return implicit_operation(eok_reference_to, reference_type(operand->type), operand);
}

// Step by step, as each class knows only its own bases.
il_expr_node* make_base_class_cast(il_expr_node* object, const il_base_class* base) {
  // Each turn wraps the result of the one before. With D derived from B and B from A, a cast from
  // D to A becomes a cast to B inside a cast to A. An empty path returns the object as it came.
  for (const il_derivation_step* step = preferred_path(base); step; step = step->next) {
    bool through_pointer = is_pointer_type(object->type);
    il_type* derived = through_pointer ? skip_typerefs(object->type)->pointed_type : object->type;
    il_type* type = type_of_part(step->base_class->type, derived);
    // A cast of a pointer yields a new pointer value, never an lvalue. A cast of an object
    // designates a part of it and is an lvalue exactly when the object was.
    bool is_lvalue = object->is_lvalue && !through_pointer;
    object =
        implicit_operation(eok_base_class_cast, through_pointer ? make_pointer_type(type) : type, object, is_lvalue);
    // On a base class cast this flag says that the step leads to a virtual base.
    if (object->kind == enk_operation) object->is_virtual_call = step->base_class->is_virtual;
  }
  return object;
}

il_expr_node* make_field_selection(il_expr_node* object, il_field* field) {
  bool replaceable = is_operation(object, eok_address_of) ? is_class_type(object->operands->type)
                   : is_operation(object, eok_indirect) && is_class_type(object->type);
  // In lowered IL (&s)->a becomes s.a and (*p).a becomes p->a, by dropping an inserted operation.
  // The pointer test below must come after this, since the swap changes which of the two
  // selections is right.
  if (il.new_entries_are_lowered && replaceable && object->is_implicit) object = object->operands;
  bool through_pointer = is_pointer_type(object->type);
  il_type* object_type = through_pointer ? skip_typerefs(object->type)->pointed_type : object->type;
  il_expr_node* field_node = alloc_expr_node(enk_field);
  field_node->field = field;
  field_node->type = field->type;
  // The selection carries the qualifiers of the object as well: an int field of a const struct is
  // selected as const int, while the field node keeps the declared type.
  il_type* type = field_type_with_object_qualifiers(field, own_qualifiers(object_type));
  // Marked as an lvalue whatever the object is. Callers that select from a plain value correct the
  // flag themselves, as make_field_selection_rvalue does.
  il_expr_node* node = implicit_operation(through_pointer ? eok_points_to_field : eok_dot_field, type, object, true);
  // Has to follow the call above, which clears object->next.
  object->next = field_node;
  return node;
}

il_expr_node* make_field_selection_rvalue(il_expr_node* object, il_field* field) {
  il_expr_node* node = make_field_selection(object, field);
  node->is_lvalue = false;
  node->type = rvalue_type_of(node->type);
  return node;
}

// s.a, or s->a, where the unnamed member u of s holds a, becomes s.u.a.
void insert_field_selection_level(il_expr_node* selection, il_field* member) {
  // The field node must be fetched first: make_field_selection relinks object->next to the node of
  // the inserted member.
  il_expr_node *object = selection->operands, *field_node = object->next;
  il_expr_node* inner = make_field_selection(object, member);
  // What a pointer leads to is an lvalue even if the pointer is not. With a dot, the member is
  // only as much an lvalue as the object.
  inner->is_lvalue = selection->op == eok_points_to_field || object->is_lvalue;
  inner->next = field_node;
  // The arrow, if there was one, has moved to the inner selection. The outer one now applies to an
  // object, so s->a ends as (s->u).a.
  selection->op = eok_dot_field;
  selection->operands = inner;
}

il_expr_node* make_field_selection_through_anonymous_unions(il_expr_node* object, il_field* field) {
  il_expr_node* selection = make_field_selection(object, field);
  il_expr_node* outermost = selection;
  // Works from the field outwards. For a in unnamed u2 in unnamed u1 of s, s.a first becomes
  // s.u2.a; then outermost moves to the node s.u2, which becomes s.u1.u2. The node returned stays
  // the same throughout, the one that selects a.
  for (const symbol* s = field->symbol; s && s->kind == sk_field && s->anonymous_parent;
       outermost = outermost->operands) {
    s = s->anonymous_parent;
    if (s->kind != sk_field) break;                      // a variable: the object itself is unnamed
    insert_field_selection_level(outermost, s->field);
  }
  return selection;
}

il_expr_node* make_vector_projection_operation(il_expr_node* vector, il_type* type, const char* selector) {
  vector->next = nullptr;
  il_expr_node* node = make_lvalue_operation(eok_vector_proj, type, vector);
  node->vector_selector = copy_string_to_il(true, selector);
  return node;
}

il_expr_node* make_vector_subscript_operation(il_expr_node* vector, il_type* type, il_expr_node* index) {
  // The vector comes first and the index second; lvalue_object_type takes the qualifiers of an
  // element from the first operand.
  vector->next = index;
  index->next = nullptr;
  return make_lvalue_operation(eok_vector_subscript, type, vector);
}

// --- Operands ---

il_expr_node* make_unshared_constant_operand(il_constant* constant) {
  // Stores the pointer as given, so the constant must live as long as the tree.
  il_expr_node* node = alloc_expr_node(enk_constant);
  node->constant = constant;
  node->type = constant->type;
  return node;
}
il_expr_node* make_constant_operand(const il_constant* constant) {
  return make_unshared_constant_operand(shareable_constant(constant));
}

il_expr_node* make_integer_operand(int64_t value, integer_kind kind) {
  il_constant constant{};
  set_integer_constant(&constant, value, kind);
  // The constant is a local of this function and must not go to make_unshared_constant_operand,
  // which would keep a pointer into a dead stack frame.
  return make_constant_operand(&constant);
}

static il_expr_node* variable_node(il_variable* variable, il_type* type, bool is_lvalue) {
  il_expr_node* node = alloc_expr_node(enk_variable);
  node->variable = variable;
  node->type = type;
  node->is_lvalue = is_lvalue;
  return node;
}
il_expr_node* make_variable_operand(il_variable* variable) {
  // The node stands for the value read from the variable. Its type is the rvalue type, so the
  // declared type has to be taken from the variable, as lvalue_object_type does.
  return variable_node(variable, rvalue_type_of(variable->type), false);
}
il_expr_node* make_variable_lvalue_operand(il_variable* variable) {
  return variable_node(variable, variable->type, true);
}
il_expr_node* make_variable_address_operand(il_variable* variable) {
  // Goes through the general maker so that the variable is marked as having its address taken.
  return make_address_of_operation(make_variable_lvalue_operand(variable));
}

static il_expr_node* routine_node(il_routine* routine, il_type* type, bool is_lvalue) {
  il_expr_node* node = alloc_expr_node(enk_routine);
  node->routine = routine;
  node->type = type;
  node->is_lvalue = is_lvalue;
  return node;
}
// Leaves is_address_taken as it is; make_routine_operand_marked is the form that sets it.
il_expr_node* make_routine_address_operand(il_routine* routine) {
  return routine_node(routine, make_pointer_type(routine->type), false);
}
il_expr_node* make_routine_operand_marked(il_routine* routine) {
  routine->is_address_taken = true;
  return make_routine_address_operand(routine);
}
il_expr_node* make_routine_lvalue_operand(il_routine* routine) { return routine_node(routine, routine->type, true); }

// The makers of addresses, indirections and references return such a node unchanged, so one error
// is not wrapped in further operations.
il_expr_node* make_error_operand() {
  il_expr_node* node = alloc_expr_node(enk_error);
  node->type = error_type();
  return node;
}

// --- Statements ---

il_statement* make_expression_statement(il_expr_node* expr) {
  il_statement* statement = alloc_statement(stmk_expr);
  mark_expr_value_discarded(expr);
  statement->expr = expr;
  return statement;
}

il_statement* make_bitwise_copy_statement(il_expr_node* destination, il_expr_node* source) {
  destination->next = source;
  source->next = nullptr;
  // The bitwise copy has no value, hence void; the ordinary assignment below has the type of its
  // source. Both need destination and source linked before the operation is made.
  return make_expression_statement(make_operation(eok_bassign, void_type(), destination));
}

il_statement* make_assignment_statement(il_expr_node* destination, il_expr_node* source) {
  destination->next = source;
  source->next = nullptr;
  return make_expression_statement(make_operation(eok_assign, source->type, destination));
}

// --- Changing a tree ---

void overwrite_expr_node(il_expr_node* target, const il_expr_node* source) {
  // The next link and the two use flags belong to the place in the tree, not to the expression,
  // and survive the copy. Operands are not cloned: afterwards both nodes refer to the same ones.
  il_expr_node* next = target->next;
  bool was_discarded = target->is_value_discarded, is_truth_value_use = target->is_truth_value_use;
  *target = *source;
  target->next = next;
  target->is_truth_value_use = is_truth_value_use;
  // Cleared and then marked afresh, because the operands that came with the copy have to learn
  // about the discarding too.
  target->is_value_discarded = false;
  if (was_discarded) mark_expr_value_discarded(target);
}

// Passes the mark on to the operands that supply the result, but through operations only when they
// are void. A discarded (a, b) of type int marks just the comma here; in a void c ? f() : g() both
// calls are marked.
void mark_expr_value_discarded(il_expr_node* expr) {
  expr->is_value_discarded = true;
  if (expr->kind == enk_object_lifetime) return mark_expr_value_discarded(expr->lifetime_expr);
  if (expr->kind != enk_operation || !is_void_type(expr->type)) return;
  if (expr->op == eok_cast) {
    mark_expr_value_discarded(expr->operands);
  } else if (expr->op == eok_comma) {
    mark_expr_value_discarded(expr->operands->next);
  } else if (expr->op == eok_question) {
    // The operands are condition, second and third. The condition is left out because its value is
    // still used to choose.
    mark_expr_value_discarded(expr->operands->next);
    mark_expr_value_discarded(expr->operands->next->next);
  }
}

void mark_variable_address_taken(il_variable* variable) {
  variable->is_address_taken = true;
  // C forbids taking the address of a register variable, but lowering can create such an address
  // where the source had none, so the storage class gives way.
  if (il.new_entries_are_lowered && variable->storage_class == sc_register) variable->storage_class = sc_auto;
}

void mark_entities_address_taken_in_expr(il_expr_node* expr) {
  if (!expr->is_lvalue) return;
  if (expr->kind == enk_variable) mark_variable_address_taken(expr->variable);
  if (expr->kind == enk_routine) expr->routine->is_address_taken = true;
}

// --- The class of an operation: which kind of arithmetic it is ---

type_kind operation_type_kind(expr_operator_kind op, const il_type* left, const il_type* right) {
  if (op == eok_land || op == eok_lor) return tk_integer;
  type_kind a = skip_typerefs(left)->kind, b = skip_typerefs(right)->kind;
  auto either = [&](type_kind kind) { return a == kind || b == kind; };
  if (a == b) {
    // Two imaginaries add, compare or divide like their float parts, but 2i * 3i is -6. The sign
    // turns, so multiplication has a class of its own.
    if (a == tk_imaginary) return op == eok_multiply ? tk_imaginary : tk_float;
    return is_class_kind(a) ? tk_struct : a;
  }
  // The kinds differ from here on, and the order of the tests is their precedence: a vector with a
  // float is a vector operation, a pointer with a null pointer constant of its own type a pointer
  // operation.
  if (either(tk_error)) return tk_error;
  if (either(tk_template_param)) return tk_template_param;
  if (either(tk_vector)) return tk_vector;               // a scalar is widened
  if (either(tk_pointer)) return tk_pointer;
  if (either(tk_ptr_to_member)) return tk_ptr_to_member;
  // A real plus an imaginary, as in 1.0 + 2i, is complex although neither operand is. The operator
  // must be asked before the tests below, which would answer float.
  if (either(tk_complex) || (op >= eok_fjadd && op <= eok_jfsubtract)) return tk_complex;
  // Dividing by an imaginary turns the sign as well: 6 / 2i is -3i. A real times an imaginary
  // needs no more than a float multiplication.
  if (b == tk_imaginary) return op == eok_divide || op == eok_divide_assign ? tk_imaginary : tk_float;
  if (either(tk_imaginary) || either(tk_float)) return tk_float;
  if (either(tk_nullptr)) return tk_nullptr;
  return a;
}

// The type in which a compound assignment computes, which need not be that of its left side: with
// an int i, i += 1.5 is computed as double.
il_type* compound_assignment_operand_type(const il_expr_node* operation) {
  il_type* left = rvalue_type_of(operation->operands->type);
  il_type* right = operation->operands->next->type;
  switch (operation->op) {
    case eok_shiftl_assign: case eok_shiftr_assign:
      // A shift follows its promoted left operand: for a char c, c <<= 2L gives int. In the old C
      // dialect the right operand decides, which gives long.
      return opt.source_dialect == dialect_old_c ? right : type_after_integral_promotion(left);
    case eok_padd_assign: case eok_psubtract_assign: return is_bool_type(left) ? right : left;
    default: return right;
  }
}

// Finds the value for operation_class. The class kinds are folded into tk_struct, and
// kMixedOperationClass stands where no single kind describes the operation.
uint8_t operation_result_kind(const il_expr_node* node) {
  auto normal = [](type_kind kind) -> uint8_t { return is_class_kind(kind) ? tk_struct : kind; };
  auto kind_of = [&](const il_expr_node* expr) { return normal(skip_typerefs(expr->type)->kind); };
  const il_expr_node* first = node->operands;
  expr_operator_kind op = node->op;
  switch (op) {
    case eok_address_of:
    case eok_reference_to:
    case eok_handle_to:
    case eok_indirect:
    case eok_ref_indirect:
    case eok_box:
    case eok_handle_to_box:
    case eok_unbox:
    case eok_unbox_lvalue:
    case eok_dynamic_cast:
    case eok_padd:
    case eok_psubtract:
    case eok_pdiff: case eok_padd_assign: case eok_psubtract_assign: case eok_subscript:
      return tk_pointer;
    case eok_cast: case eok_lvalue_cast: case eok_ref_cast: case eok_lvalue_adjust:
      // A cast between two types of one kind has that kind; one from int to float crosses kinds
      // and is mixed.
      return kind_of(node) == kind_of(first) ? kind_of(node) : kMixedOperationClass;
    case eok_class_rvalue_adjust: return tk_struct;
    case eok_array_to_pointer: return tk_array;
    case eok_assume: case eok_land: case eok_lor: return tk_integer;
    case eok_jmultiply: case eok_jdivide: return tk_imaginary;
    case eok_fjadd: case eok_jfadd: case eok_fjsubtract: case eok_jfsubtract: return tk_complex;
    case eok_eq: case eok_ne: case eok_gt: case eok_lt: case eok_ge: case eok_le:
      // The operands decide, not the result: comparing two floats is float arithmetic whatever
      // type the answer has.
      return normal(operation_type_kind(op, first->type, first->next->type));
    case eok_pm_base_class_cast:
    case eok_pm_derived_class_cast:
    case eok_bool_cast:
    case eok_not:
    case eok_shiftl:
    case eok_shiftr:
    case eok_assign:
      // The last operand decides: the right one of an assignment or shift, the only one of a
      // negation or cast.
      return kind_of(first->next ? first->next : first);
    case eok_vector_proj: case eok_vector_subscript: return kind_of(first);
    case eok_dot_vacuous_destructor_call: case eok_points_to_vacuous_destructor_call: case eok_bassign: case eok_comma:
    case eok_virtual_function_ptr: case eok_question: case eok_cli_subscript:
      return kMixedOperationClass;
    case eok_error: return tk_error;
    default:
      // These ranges, like those in the helpers below, depend on the order of the enumerators. An
      // operator added inside one silently joins it.
      if (op >= eok_dot_field && op <= eok_points_to_static) return kMixedOperationClass;
      if (op >= eok_call && op <= eok_va_start_single_operand) return kMixedOperationClass;
      if (is_compound_assignment_operator(op))
        return normal(skip_typerefs(compound_assignment_operand_type(node))->kind);
      return kind_of(node);
  }
}

// --- Questions about operators ---

il_type* called_type(const il_expr_node* callee) {
  // Strips at most one pointer and then one pointer to member, looking through typedefs at each
  // step, so f and a pointer to f give the same function type.
  il_type* type = skip_typerefs(callee->type);
  if (type->kind == tk_pointer) type = skip_typerefs(type->pointed_type);
  if (type->kind == tk_ptr_to_member) type = skip_typerefs(type->member_type);
  return type;
}

bool is_compound_assignment_operator(expr_operator_kind op) {
  return op >= eok_add_assign && op <= eok_psubtract_assign;
}

bool is_cast_operation(const il_expr_node* expr) {
  if (expr->kind != enk_operation) return false;
  expr_operator_kind op = expr->op;
  return op == eok_cast || op == eok_lvalue_cast || op == eok_ref_cast || op == eok_lvalue_adjust || op == eok_box ||
         op == eok_unbox || (op >= eok_base_class_cast && op <= eok_bool_cast);
}

static bool is_assignment(expr_operator_kind op) { return op >= eok_assign && op <= eok_bassign; }
static bool is_increment(expr_operator_kind op) { return op >= eok_post_incr && op <= eok_pre_decr; }

// The type of the object behind an expression, with the qualifiers that an rvalue node has lost:
// for a volatile int v read as a value, the node says int and this says volatile int. Null when
// the expression designates no object that can be named this way.
il_type* lvalue_object_type(const il_expr_node* expr) {
  switch (expr->kind) {
    case enk_variable: return expr->variable->type;
    case enk_temp_init: return expr->type;
    case enk_operation: break;
    default: return nullptr;
  }
  const il_expr_node* first = expr->operands;
  auto pointee = [](const il_expr_node* pointer) { return skip_typerefs(pointer->type)->pointed_type; };
  // If the search ends in null, as for a struct returned by a call, the type of the expression
  // itself has to do.
  auto object = [](const il_expr_node* e) { il_type* type = lvalue_object_type(e); return type ? type : e->type; };
  auto field_of = [&](const il_type* type) {
    return field_type_with_object_qualifiers(first->next->field, own_qualifiers(type));
  };
  switch (expr->op) {
    case eok_indirect: case eok_ref_indirect: return pointee(first);
    // C allows both p[i] and i[p], so either operand may be the pointer.
    case eok_subscript: return pointee(is_pointer_type(first->type) ? first : first->next);
    case eok_dot_field: return field_of(object(first));
    case eok_points_to_field: return field_of(pointee(first));
    case eok_vector_proj:
    case eok_vector_subscript: return make_qualified_type(expr->type, own_qualifiers(object(first)));
    default: return nullptr;
  }
}

// A routine appears either as its own node or as an address constant. Anything else, such as a
// call through a pointer variable, gives null, which callers must expect.
il_routine* routine_of_call_operand(const il_expr_node* expr) {
  if (expr->kind == enk_routine) return expr->routine;
  bool is_address = expr->kind == enk_constant && expr->constant->kind == ck_address &&
                    expr->constant->address_base_kind == abk_routine;
  return is_address ? expr->constant->address_routine : nullptr;
}

// --- Searching a tree ---

namespace {

// Does `test` hold for a node that is evaluated with the expression?
template <class Test> bool any_node(const il_expr_node* expr, const Test& test) {
  expr_walk_control control;
  control.pre_expr_callback = [&](il_expr_node* node, expr_walk_control& walk) {
    // The first hit ends the whole walk. The node is tested before its children are skipped, so
    // sizeof(f()) is itself asked about but the call inside it is not.
    if (test(node)) walk.result = walk.terminate = true;
    if (node->kind == enk_sizeof || node->kind == enk_typeid) walk.skip_children = true;
  };
  walk_expr_tree(const_cast<il_expr_node*>(expr), control);
  return control.result;
}

// In C99 a floating operation can set flags that the program reads, unless FENV_ACCESS is off.
bool is_floating_operation(const il_expr_node* node) {
  switch (node->op) {
    case eok_cast: return is_floating_type(node->type) || is_floating_type(node->operands->type);
    case eok_negate:
    case eok_add:
    case eok_subtract:
    case eok_multiply:
    case eok_divide:
    case eok_eq:
    case eok_ne:
    case eok_gt:
    case eok_lt:
    case eok_ge: case eok_le: case eok_gnu_min: case eok_gnu_max:
      // Asks the class rather than the type, so that a comparison of two doubles counts although
      // its result is no floating value.
      return node->operation_class >= tk_float && node->operation_class <= tk_complex;
    default: return false;
  }
}

bool operation_has_side_effects(const il_expr_node* node) {
  expr_operator_kind op = node->op;
  if (is_increment(op) || is_assignment(op) || is_call_operator(op)) return true;
  if (op >= eok_va_start && op <= eok_va_copy) return true;
  if (op == eok_box || op == eok_handle_to_box || op == eok_unbox || op == eok_unbox_lvalue) return true;
  if (op == eok_ref_dynamic_cast) return true;             // throws when the object is of another class
  return opt.c99_mode && is_floating_operation(node) &&
         (il.new_entries_are_lowered || il.curr_fenv_access_state != stdc_off);
}

// Judges this one node and not its operands; any_node brings it to each evaluated node in turn.
bool has_side_effects(const il_expr_node* node) {
  switch (node->kind) {
    case enk_error:
    case enk_temp_init:
    case enk_new_delete:
    case enk_throw:
    case enk_condition:
    case enk_statement:
    case enk_result_of_overriding_function:
      return true;
    case enk_operation:
      if (operation_has_side_effects(node)) return true;
      break;
    case enk_constant: return node->constant->kind == ck_error;
    default: break;
  }
  // An lvalue node only designates its object, while an rvalue node reads it. Reading a volatile
  // object is an effect, so v used as a value counts and the v in &v does not.
  const il_type* object = node->is_lvalue ? nullptr : lvalue_object_type(node); // the value is read
  return object && (own_qualifiers(object) & tq_volatile);
}

// An lvalue that can be evaluated twice.
bool is_stable_lvalue(const il_expr_node* expr) {
  // The recursion must end in variables: p->a passes for a variable p, and p[i] for variables p
  // and i. A call or an increment on the way gives false.
  if (expr->kind == enk_variable) return true;
  if (expr->kind != enk_operation) return false;
  switch (expr->op) {
    case eok_dot_field:
    case eok_points_to_field:
    case eok_vector_proj:
    case eok_indirect: return is_stable_lvalue(expr->operands);
    case eok_subscript: return is_stable_lvalue(expr->operands) && is_stable_lvalue(expr->operands->next);
    default: return false;
  }
}

} // namespace

bool walk_expr_for_side_effects(const il_expr_node* expr) {
  // a, b, c, ...: each comma asks again what was known at the one before.
  for (; expr->kind == enk_operation && expr->op == eok_comma; expr = expr->operands) {
    // The chain a, b, c is the tree ((a, b), c), so this looks at c, then b, and the loop leaves a
    // for the last line. The right operand must be checked before the shortcut below, which speaks
    // only for the left one.
    if (any_node(expr->operands->next, has_side_effects)) return true;
    if (expr->left_has_no_effect) return false;
  }
  return any_node(expr, has_side_effects);
}

bool dynamic_init_has_side_effects(const il_dynamic_init* init) {
  // A destructor or constructor counts without a look at what it does. An initialization by
  // constant counts only if the constant is an error, and kinds not named here count as having no
  // effect.
  if (init->destructor || init->kind == dik_constructor) return true;
  if (init->kind == dik_constant) return init->constant->kind == ck_error;
  return (init->kind == dik_expression || init->kind == dik_call_returning_class_via_cctor) &&
         walk_expr_for_side_effects(init->expr);
}

bool expr_is_side_effect_free(const il_expr_node* expr, bool address_mode, bool rvalue) {
  // Without address_mode this is the plain search for effects, and rvalue plays no part.
  if (!address_mode) return !walk_expr_for_side_effects(expr);
  if (expr->kind == enk_constant || expr->kind == enk_routine) return true;
  // In address mode the question is whether the expression has a simple, repeatable form. An
  // lvalue must be stable; with rvalue set, or for a value, only an unnamed variable or the
  // address of a stable lvalue passes.
  if (expr->is_lvalue && !rvalue) return is_stable_lvalue(expr);
  if (expr->kind == enk_variable) return !expr->variable->name;
  return expr->kind == enk_operation && (expr->op == eok_address_of || expr->op == eok_array_to_pointer) &&
         is_stable_lvalue(expr->operands);
}

} // namespace fe
