// The expression stack: what kind of expression is being read, and what its operators may do. Entries
// live in the frames of the routines that push them; exprs.expr_stack_top is the current one.
#pragma once
#include "frontend/operands/operand.h"

namespace fe {

enum expr_kind : uint8_t {           // below ek_normal a constant expression is required
  ek_pp_expression, ek_integral_constant, ek_template_argument, ek_constant, ek_normal, ek_unevaluated
};

struct destructor_fixup;
struct rescan_context;
struct advance_operand;

struct expr_stack_entry {
  expr_stack_entry* previous;        // enclosing context
  enum expr_kind expr_kind;
  ref_entry* saved_pending_refs;
  bool value_used;                   // value diagnostics are issued
  bool potentially_evaluated;        // names count as referenced
  bool member_refs_allowed;          // a member may be named without an object
  bool member_ref_seen;
  bool in_typeof_operand;
  bool unevaluated_references;
  bool in_template_argument_list;    // ">" ends the operand
  bool array_bound_operand;
  bool in_return_or_throw;
  bool fold_to_constant;
  bool conditionally_evaluated;      // an arm of "?:", the second operand of "&&" or "||"
  bool unevaluated_cleanup_deferred;
  bool sfinae_context;               // a substitution probe
  bool suppress_diagnostics;         // errors only set error_suppressed
  bool error_suppressed;
  bool record_rescan_info;
  bool static_init_required;         // of a compound literal
  bool nested_inherit;               // a nested full expression inherits everything
  destructor_fixup* dtor_fixups;
  uint32_t paren_depth;
  il_object_lifetime* object_lifetime; // of the full expression's temporaries
  int32_t scope_number;              // current at push
  il_object_lifetime* lifetime_children_at_push;
  il_entity_list_entry* scope_list_tail_at_push;
  source_position member_ref_position;
  il_lambda* lambda_in_progress;
  il_entity_list_entry** entity_list_tail;
  expr_rescan_info* default_rescan_info;
  advance_operand* advance_operand_queue;
  fe::rescan_context* rescan_context;
};

struct expr_stack_state {            // of a translation unit
  expr_stack_entry* expr_stack_top = nullptr;            // null outside any expression
  ref_entry* pending_ref_entries = nullptr;              // references not yet recorded
  ref_entry* avail_ref_entries = nullptr;
  arg_operand* avail_arg_operands = nullptr;
};
extern expr_stack_state& exprs;

} // namespace fe
