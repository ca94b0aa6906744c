#include "frontend/operands/expr_stack.h"

#include <exception>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/entity.h"
#include "frontend/il/lifetime.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/types/type_walk.h"

namespace fe {

bool is_beyond_judgement(il_type* type) { return reads_for_errors_alone() && depends_on_error(type); }

static bool is_any_unknown(const symbol* functions) {
  for (const symbol* s : overloads_of(functions))
    if (s->kind == sk_member_function && depends_on_error(s->routine->type)) return true;
  return false;
}

bool is_beyond_judgement(const operand& op) {
  if (!reads_for_errors_alone()) return false;
  if (op.kind == ok_indefinite_function && op.symbol) return is_any_unknown(op.symbol);
  return op.kind == ok_error || (op.type && depends_on_error(op.type));
}

bool has_unknown_argument(const arg_operand_list& arguments) {
  const arg_operand* a = arguments.first;
  while (a && !is_beyond_judgement(a->operand)) a = a->next;
  return a;
}

void push_expr_stack(expr_kind kind, expr_stack_entry& entry) {
  entry = {};
  entry.previous = exprs.expr_stack_top;
  entry.expr_kind = kind;
  entry.saved_pending_refs = exprs.pending_ref_entries;
  exprs.pending_ref_entries = nullptr;
  entry.value_used = entry.potentially_evaluated = true;
  entry.scope_number = scopes.scope_depth < 0 ? -1 : scopes.top().number;
  if (const expr_stack_entry* outer = entry.previous) {
    entry.unevaluated_references = outer->unevaluated_references && kind >= ek_normal;  // constants are needed at once
    entry.entity_list_tail = outer->entity_list_tail;
    entry.value_used = outer->value_used;
    entry.potentially_evaluated = outer->potentially_evaluated;
    entry.in_typeof_operand = outer->in_typeof_operand;
    entry.conditionally_evaluated = outer->conditionally_evaluated;
    entry.suppress_diagnostics = outer->suppress_diagnostics;
    entry.static_init_required = outer->static_init_required;
  }
  exprs.expr_stack_top = &entry;
  if (kind < ek_normal) entry.fold_to_constant = entry.value_used = entry.potentially_evaluated = true;
  if (kind == ek_unevaluated) {
    entry.value_used = entry.potentially_evaluated = false;
    entry.member_refs_allowed = true;
    entry.scope_list_tail_at_push = scopes.scope_depth < 0 ? nullptr : scopes.top().last_entity;
  }
}

// Entities that an operand made which is never evaluated (a compound literal in sizeof) go with it.
static void discard_unevaluated_scope_entries(const expr_stack_entry& entry) {
  scope_stack_entry& scope = scopes.top();
  scope.last_entity = entry.scope_list_tail_at_push;
  if (scope.last_entity) scope.last_entity->next = nullptr;
  else scope.entities = nullptr;
}

namespace {

struct outer_context {                 // is the current one behind this block, whatever happens
  expr_stack_entry* context;
  ~outer_context() { exprs.expr_stack_top = context; }
};

} // namespace

void pop_expr_stack() {
  expr_stack_entry& entry = *exprs.expr_stack_top;
  const outer_context outer_one{entry.previous};
  if (std::uncaught_exceptions()) return;                // the whole run ends here, whatever else is open
  finish_expression_references(nullptr);
  exprs.pending_ref_entries = entry.saved_pending_refs;
  if (entry.expr_kind == ek_unevaluated && !entry.potentially_evaluated && !entry.unevaluated_cleanup_deferred &&
      scopes.scope_depth >= 0)
    discard_unevaluated_scope_entries(entry);
  if (expr_stack_entry* outer = entry.previous) {
    outer->entity_list_tail = entry.entity_list_tail;
    outer->error_suppressed |= entry.error_suppressed;
  }
}

// A statement expression or a compound literal holds whole expressions inside another one: they inherit
// what says whether they are evaluated at all.
static void inherit_outer_expr_context(const expr_stack_entry& outer, expr_stack_entry& inner) {
  if (!outer.nested_inherit && outer.scope_number != inner.scope_number) return;
  inner.unevaluated_references = outer.unevaluated_references && inner.expr_kind >= ek_normal;
  inner.entity_list_tail = outer.entity_list_tail;
  if (!outer.nested_inherit) return;
  inner.value_used = outer.value_used;
  inner.potentially_evaluated = outer.potentially_evaluated;
  inner.in_typeof_operand = outer.in_typeof_operand;
  inner.conditionally_evaluated = outer.conditionally_evaluated;
  inner.suppress_diagnostics |= outer.suppress_diagnostics;
  inner.static_init_required |= outer.static_init_required;
}

full_expr_context::full_expr_context(expr_kind kind, bool is_part)
    : outer_(exprs.expr_stack_top), collects_temporaries_(is_cplusplus() && kind > ek_constant && !is_part) {
  exprs.expr_stack_top = nullptr;
  push_expr_stack(kind, entry_);
  if (outer_) inherit_outer_expr_context(*outer_, entry_);
  if (collects_temporaries_) push_object_lifetime(olk_expr_temporary);
}

full_expr_context::~full_expr_context() noexcept(false) {
  const outer_context outer_one{outer_};
  if (collects_temporaries_ && !std::uncaught_exceptions()) pop_object_lifetime();
  pop_expr_stack();
}

bool diag_in_expr_enabled(int sev, message_id m) {
  expr_stack_entry* context = exprs.expr_stack_top;
  if (!context || !context->suppress_diagnostics) return true;
  if (sev >= sev_error || diag_would_be_error(m, sev)) context->error_suppressed = true;
  return false;
}

} // namespace fe
