// The expression stack: what kind of expression is being read, and what its operators may do. Whoever reads
// an expression of another kind opens a context, which closes itself:
//
//     expr_context context{ek_unevaluated};             // sizeof x: x isn't used
//     scan_expr(op, prec_unary);
//
// A whole expression (a statement, a condition, an array's bound) opens a full_expr_context, which doesn't
// see the one around it.
//
// Every message about an expression is reported through the calls below: a context in which an alternative
// is only tried keeps them back.
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/operands/operand.h"

namespace fe {

enum expr_kind : uint8_t {           // below ek_normal a constant expression is required
  ek_pp_expression, ek_integral_constant, ek_template_argument, ek_constant, ek_normal, ek_unevaluated
};

struct expr_stack_entry {
  expr_stack_entry* previous;          // enclosing context
  enum expr_kind expr_kind;
  ref_entry* saved_pending_refs;
  bool value_used;                     // value diagnostics are issued
  bool potentially_evaluated;          // names count as referenced
  bool member_refs_allowed;            // a member may be named without an object
  bool in_typeof_operand;
  bool unevaluated_references;         // of a default argument: what it names is needed by the calls that take it
  bool array_bound_operand;
  bool fold_to_constant;
  bool conditionally_evaluated;        // an arm of "?:", the second operand of "&&" or "||"
  bool unevaluated_cleanup_deferred;
  bool suppress_diagnostics;           // errors only set error_suppressed
  bool error_suppressed;
  bool static_init_required;           // of a compound literal
  bool nested_inherit;                 // a nested full expression inherits everything
  int32_t scope_number;                // current at push
  il_entity_list_entry* scope_list_tail_at_push;
  il_entity_list_entry** entity_list_tail;
};

struct expr_stack_state {            // of a translation unit
  expr_stack_entry* expr_stack_top = nullptr;            // null outside any expression
  ref_entry* pending_ref_entries = nullptr;              // references not yet recorded
  ref_entry* avail_ref_entries = nullptr;
  arg_operand* avail_arg_operands = nullptr;
  bool in_lasting = false;             // a default argument is read, which outlives …
  const il_scope* without_locals_of = nullptr;           // … this function; null: it's of a class's member
  type_qualifier_set own_object_qualifiers = 0;          // of *this, behind the declarator of a member function
  bool in_trailing_return = false;     // it may use what its class has so far …
  bool lacks_object = false;           // … but for `this`: the function is called without
  bool names_own_object = false;       // the type of a member names another one
};
extern thread_local expr_stack_state& exprs;

void push_expr_stack(expr_kind kind, expr_stack_entry& entry);
void pop_expr_stack();

// What an expression refers to is judged at its end, and an error may be the last one of the run.
class expr_context : public expr_stack_entry {
 public:
  explicit expr_context(fe::expr_kind kind) { push_expr_stack(kind, *this); }
  ~expr_context() noexcept(false) { pop_expr_stack(); }
  expr_context(const expr_context&) = delete;
};

// The temporaries of a part, like a value in braces, end with those of the whole.
class full_expr_context {
 public:
  explicit full_expr_context(expr_kind kind, bool is_part = false);
  ~full_expr_context() noexcept(false);
  full_expr_context(const full_expr_context&) = delete;
  expr_stack_entry* operator->() { return &entry_; }

 private:
  expr_stack_entry* outer_;
  expr_stack_entry entry_;
  bool collects_temporaries_;
};

// Statements know nothing of the expression that holds them.
class outside_expressions {
 public:
  outside_expressions() { exprs.expr_stack_top = nullptr, exprs.pending_ref_entries = nullptr; }
  ~outside_expressions() { exprs.expr_stack_top = context_, exprs.pending_ref_entries = references_; }
  outside_expressions(const outside_expressions&) = delete;

 private:
  expr_stack_entry* context_ = exprs.expr_stack_top;
  ref_entry* references_ = exprs.pending_ref_entries;
};

// Not in sizeof f(1): what is called there needs no body.
inline bool may_be_evaluated() {
  const expr_stack_entry* context = exprs.expr_stack_top;
  return !context || (context->potentially_evaluated && !context->unevaluated_references);
}
inline bool in_constant_context() { return exprs.expr_stack_top->expr_kind < ek_normal; }
inline bool constant_is_required() { return in_constant_context() && exprs.expr_stack_top->value_used; }
inline bool in_expression_of(expr_kind kind) { return exprs.expr_stack_top->expr_kind == kind; }
inline bool value_is_used() { return exprs.expr_stack_top->value_used; }

// --- Messages about expressions ---

bool diag_in_expr_enabled(int sev, message_id m);        // false: kept back, and noted in the context

template <class... Inserts>
void diag_in_expr_at(int sev, message_id m, const source_position& at, const Inserts&... inserts) {
  if (diag_in_expr_enabled(sev, m)) diag_at(sev, m, at, inserts...);
}
template <class... Inserts>
void error_in_expr_at(message_id m, const source_position& at, const Inserts&... inserts) {
  diag_in_expr_at(sev_error, m, at, inserts...);
}
template <class... Inserts>
void warning_in_expr_at(message_id m, const source_position& at, const Inserts&... inserts) {
  diag_in_expr_at(sev_warning, m, at, inserts...);
}
// While a template is read for its errors alone: does the operand depend on its parameters?
bool is_beyond_judgement(const operand& op);
bool is_beyond_judgement(il_type* type);
bool has_unknown_argument(const arg_operand_list& arguments);            // which is

// At the operand, which becomes an error operand.
template <class... Inserts> void error_on_operand(message_id m, operand& op, const Inserts&... inserts) {
  if (!is_beyond_judgement(op)) error_in_expr_at(m, op.start_position, inserts...);
  convert_operand_to_error(op);
}

} // namespace fe
