/*
 * Copies expression trees together with the initialisations and constants inside them.
 * copy_il_subtree_with_remap leads: it copies nodes one by one with copy_expr_node, leaves what
 * hangs below a node that is no operation to copy_parts, and calls fix_up on each finished node.
 * The functions for lists, initialisations and constants call each other and come back to it. All
 * share one il_copy_control, whose remapped_inits must already hold a temporary's initialisation
 * when a node that reads it is copied, so parts are copied in the order of evaluation.
 */
#include "frontend/il/copy.h"

#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/lifetime.h"
#include "frontend/il/operation.h"
#include "frontend/nesting.h"

namespace fe {

// Whoever needs more than the node replaces the pointers afterwards, as copy_parts does. Without
// next cleared, the copy would bring along the operands that follow the original.
il_expr_node* copy_expr_node(const il_expr_node* expr) {
  il_expr_node* copy = alloc_expr_node(enk_error);
  *copy = *expr;
  copy->next = nullptr;
  copy->is_value_discarded = copy->is_pack_expansion = false;    // these belong to the place, not to the value
  return copy;
}

// What lies below a node that is no operation.
static void copy_parts(il_expr_node* copy, il_copy_control& control) {
  switch (copy->kind) {
    case enk_constant:
      // A constant can be shared with the original unless it lies in a body that the copy leaves
      // behind.
      if (control.leaves_body && !prefix_of(copy->constant).is_file_scope)
        copy->constant = copy_constant_with_remap(copy->constant, control);
      return;
    case enk_temp_init: copy->dynamic_init = copy_dynamic_init_with_remap(copy->dynamic_init, control); return;
    case enk_reuse_value:
      // If the initialisation isn't in the list, the temporary is made outside the copied tree,
      // and the copy goes on reading the original one.
      for (auto [from, to] : control.remapped_inits)
        if (from == copy->dynamic_init) copy->dynamic_init = to;
      return;
    case enk_builtin_operation:
      copy->builtin_operands = copy_expr_list_with_remap(copy->builtin_operands, control);
      return;
    case enk_sizeof:
      if (!copy->operand_is_type) copy->expr_operand = copy_il_subtree_with_remap(copy->expr_operand, control);
      return;
    case enk_new_delete: {
      const il_new_delete_supplement& from = *copy->new_delete;
      // Gives the copy a supplement of its own. The reference to the old one has to be taken
      // before this, as the pointer in the copy changes here.
      set_expr_node_kind(copy, enk_new_delete);
      il_new_delete_supplement& to = *copy->new_delete;
      to = from;
      to.args = copy_expr_list_with_remap(from.args, control);
      if (from.dynamic_init) to.dynamic_init = copy_dynamic_init_with_remap(from.dynamic_init, control);
      if (from.cleanup_init) to.cleanup_init = copy_dynamic_init_with_remap(from.cleanup_init, control);
      return;
    }
    case enk_throw: {
      const il_throw_supplement* from = copy->throw_supplement;
      // A rethrow has no supplement, and the plain copy of the node is complete.
      if (!from) return;
      set_expr_node_kind(copy, enk_throw);
      *copy->throw_supplement = *from;
      if (from->dynamic_init)
        copy->throw_supplement->dynamic_init = copy_dynamic_init_with_remap(from->dynamic_init, control);
      return;
    }
    case enk_typeid:
      if (copy->expr_operand) copy->expr_operand = copy_il_subtree_with_remap(copy->expr_operand, control);
      return;
    case enk_object_lifetime: {        // the temporaries go with those of the expression around the copy
      il_expr_node* value = copy_il_subtree_with_remap(copy->lifetime_expr, control);
      overwrite_expr_node(copy, value);
      return;
    }
    case enk_error: case enk_variable: case enk_field: case enk_routine: case enk_type_operand: case enk_operation:
    case enk_address_of_ellipsis:
      return;
    // Kinds such as enk_statement, enk_condition and enk_gcnew end here, so callers must not pass
    // a tree that contains them.
    default: internal_error("copying an expression that stands only once");
  }
}

// For (a + b) + c the loop goes down to a and leaves the two additions on the spine; then the
// inner one is popped and b copied, then the outer one and c. Recursion is needed only for
// operands after the first.
il_expr_node* copy_il_subtree_with_remap(const il_expr_node* expr, il_copy_control& control) {
  nesting_level guard;
  auto finish = [&](il_expr_node* copy) { if (control.fix_up) control.fix_up(copy); };
  // Nested calls use the same spine. Each call unwinds only to the height it found, so the entries
  // of its callers stay.
  size_t bottom = control.spine.size();
  il_expr_node *result = nullptr, **link = &result;
  for (;; expr = expr->operands) {     // down the first operands: a sum of ten thousand terms is a tree that deep
    il_expr_node* copy = *link = copy_expr_node(expr);
    if (copy->kind != enk_operation || !copy->operands) {
      copy_parts(copy, control);
      finish(copy);
      break;
    }
    control.spine.push_back({expr, copy});
    link = &copy->operands;
  }
  while (control.spine.size() > bottom) {
    // Taken by value and popped before the recursion below, which may push onto the vector and
    // move its storage.
    auto [from, copy] = control.spine.back();
    control.spine.pop_back();
    copy->operands->next = copy_expr_list_with_remap(from->operands->next, control);
    // copy_expr_node cleared this mark, and the left side of a comma needs it again.
    if (copy->op == eok_comma) mark_expr_value_discarded(copy->operands);
    finish(copy);
  }
  return result;
}

il_expr_node* copy_expr_list_with_remap(const il_expr_node* first, il_copy_control& control) {
  il_expr_node *list = nullptr, **link = &list;
  for (; first; first = first->next) {
    *link = copy_il_subtree_with_remap(first, control);
    link = &(*link)->next;
  }
  return list;
}

// Variable, constructor and destructor stay those of the original; expressions, arguments and
// constants are copied as far as they can't be shared.
il_dynamic_init* copy_dynamic_init_with_remap(const il_dynamic_init* init, il_copy_control& control) {
  il_dynamic_init* copy = alloc_dynamic_init(init->kind);
  *copy = *init;
  copy->next = copy->next_destruction = nullptr;
  // Recorded before the parts are copied, so that a node inside the initialisation that reads its
  // temporary finds the copy.
  control.remapped_inits.push_back({init, copy});
  switch (init->kind) {
    case dik_constant: case dik_nonconstant_aggregate:
      // A nonconstant aggregate is copied wherever it lies, because its elements can hold
      // initialisations that need remapping.
      if (init->kind == dik_nonconstant_aggregate || !prefix_of(init->constant).is_file_scope)
        copy->constant = copy_constant_with_remap(init->constant, control);
      break;
    case dik_expression: copy->expr = copy_il_subtree_with_remap(init->expr, control); break;
    case dik_constructor: copy->ctor_args = copy_expr_list_with_remap(init->ctor_args, control); break;
    case dik_call_returning_class_via_cctor: copy->expr = copy_il_subtree_with_remap(init->expr, control); break;
    case dik_none: case dik_zero: break;
    default: internal_error("copying an initialisation that stands only once");
  }
  // The copy belongs to no lifetime yet. The links of the original must go before the copy is
  // recorded for destruction, or it would seem to stand in the original's lifetime.
  copy->object_lifetime = copy->destruction_lifetime = nullptr;
  if (!copy->destroys_on_exception_only) record_end_of_lifetime_destruction(copy, false, false);
  return copy;
}

// Copies to the full depth, unlike copy_constant. Elements are linked through their own next, so
// even an element in file scope needs a new record to stand in a second list.
il_constant* copy_constant_with_remap(const il_constant* constant, il_copy_control& control) {
  il_constant* copy = alloc_constant(ck_error);
  copy_constant_contents(constant, copy);
  copy->expr = nullptr;
  switch (copy->kind) {
    case ck_aggregate: {
      il_constant** link = &copy->first_element;
      for (const il_constant* element = constant->first_element; element; element = element->next) {
        copy->last_element = *link = copy_constant_with_remap(element, control);
        link = &copy->last_element->next;
      }
      break;
    }
    case ck_init_repeat:
      copy->repeated_constant = copy_constant_with_remap(constant->repeated_constant, control);
      break;
    case ck_dynamic_init: copy->dynamic_init = copy_dynamic_init_with_remap(constant->dynamic_init, control); break;
    case ck_address:
      if (copy->address_base_kind == abk_constant && !prefix_of(copy->address_constant).is_file_scope)
        copy->address_constant = copy_constant_with_remap(copy->address_constant, control);
      break;
    default: break;
  }
  return copy;
}

} // namespace fe
