#include "frontend/declarations/initializer.h"

#include <unordered_set>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/classes/object.h"
#include "frontend/declarations/decl_checks.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/copy.h"
#include "frontend/il/display.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/lexer/token.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

// What can't have an initialiser; 0: this can.
message_id refusal_of(const decl_parse_state& state, bool is_block_extern) {
  const symbol* s = state.symbol;
  const il_variable* variable = s->variable;
  if (opt.vla_enabled && type_contains_vla(variable->type)) return msg_cannot_initialize;
  if (is_block_extern || is_function_type(variable->type)) return msg_cannot_initialize;
  if (is_gnu_mode() && variable->register_code && scopes.function_scope_index < 0)
    return msg_register_mapped_variable_cannot_have_initializer;
  if (variable->init_kind != initk_none) {               // the runtime provides local and region memory
    const address_space_code pointed =
        is_pointer_type(variable->type) ? pointee_address_space(variable->type) : as_none;
    const bool is_provided = is_reference_type(variable->type) || variable->storage_class == sc_auto ||
                             pointed == as_local || pointed == as_region;
    return is_provided ? msg_cannot_initialize : msg_already_initialized;
  }
  bool gets_bound = is_array_type(variable->type) && !is_incomplete_type(skip_typerefs(variable->type)->element_type);
  if (is_incomplete_type(variable->type) && !gets_bound) return msg_incomplete_type_not_allowed;
  return {};
}

void report_refusal(message_id m, const symbol* s, const source_position& position) {
  if (m == msg_incomplete_type_not_allowed) error_at(m, position);
  else error_at(m, position, s);
}

il_constant* lasting_copy(const il_constant* constant) {
  int32_t region;
  switch_to_file_scope_il_region(region);
  il_copy_control control;
  il_constant* copy = copy_constant_with_remap(constant, control);
  switch_to_il_region(region);
  return copy;
}

// A class may contain another along many ways, so each is searched once.
using searched_classes = std::unordered_set<const il_type*>;

// Are there parts that nobody gives a value? Not in struct A { struct { } e; int : 3; }, nor where a constructor does it.
bool has_values(const il_type* class_type, searched_classes& searched) {
  bool has_own = false;                // a constructor that somebody wrote, where S() = default doesn't count
  for (const symbol* s :
       overloads_of(class_type->symbol ? class_type->symbol->class_supplement->constructors : nullptr)) {
    if (s->kind != sk_member_function) return false;
    const bool is_default = routine_can_be_called_without_args(s->routine);
    has_own = !s->routine->is_compiler_generated || (has_own && !is_default);
    if (is_default) break;
  }
  if (has_own) return false;
  const auto has_part = [&](const il_type* part) { return searched.insert(part).second && has_values(part, searched); };
  for (const il_base_class* base = class_type->class_supplement->base_classes; base; base = base->next)
    if (base->is_direct && has_part(skip_typerefs(base->type))) return true;
  for (il_field* field = skip_unnamed_fields(class_type->first_field); field; field = skip_unnamed_fields(field->next)) {
    const il_type* type = skip_typerefs(innermost_array_element_type(field->type));
    if (!is_class_kind(type->kind) || has_part(type)) return true;
  }
  return false;
}

bool has_values(const il_type* class_type) {
  searched_classes searched;
  return has_values(class_type, searched);
}

bool has_lasting_member(const il_type* class_type, bool counts_const, searched_classes& searched) {
  counts_const &= class_type->has_const_member;
  const auto has_part = [&](const il_type* part) {
    return searched.insert(part).second && has_lasting_member(part, counts_const, searched);
  };
  if (is_cplusplus())
    for (const il_base_class* base = class_type->class_supplement->base_classes; base; base = base->next)
      if (base->is_direct && lacks_constructor(base->type) && has_part(skip_typerefs(base->type))) return true;
  for (const il_field* field = class_type->first_field; field; field = field->next) {
    const il_type* type = skip_typerefs(innermost_array_element_type(field->type));
    const bool is_class = is_class_kind(type->kind), is_const = type_qualifiers(field->type, false) & tq_const;
    if (is_reference_type(type) || (counts_const && is_const && (!is_class || has_values(type))) ||
        (is_class && has_part(type)))
      return true;
  }
  return false;
}

} // namespace

void dump_initialization(const il_variable* variable) {
  if (!trace.debug_tracing || !debug_flag_is_set("dump_init")) return;
  il_display display;
  display.variable(variable);
  db_write(display);
}

bool has_lasting_member(const il_type* class_type, bool counts_const) {
  searched_classes searched;
  return has_lasting_member(class_type, counts_const, searched);
}

void check_zero_value(const source_position& at, const il_type* type) {
  il_type* object = skip_typerefs(innermost_array_element_type(const_cast<il_type*>(type)));
  const bool has_reference =
      is_cplusplus() && (is_reference_type(object) ||
                         (is_class_kind(object->kind) && !constructed_class(object) && has_lasting_member(object, false)));
  if (has_reference) soft_error_at(msg_unnamed_object_with_uninitialized_field, at);
}

// refused-initializer: '=' initializer-value
void refuse_initializer(const symbol* s) {
  if (scopes.stack[scopes.decl_scope_index].kind == sck_class) error_here(msg_member_initializer_not_allowed);
  else error_here(msg_cannot_initialize, s);
  get_token();
  il_type* type = error_type();
  scan_initializer(type, false);
}

// initializer: initializer-value
void initializer(decl_parse_state& state, const source_position& position, bool is_block_extern, bool in_parentheses) {
  traced t(3, "initializer");
  il_variable* variable = state.symbol->variable;
  bool is_automatic = variable->storage_class == sc_auto || variable->storage_class == sc_register;
  message_id refusal = state.symbol->is_error ? message_id{} : refusal_of(state, is_block_extern);
  if (refusal) report_refusal(refusal, state.symbol, position);

  // What a static variable begins with stays when the function's body is gone. Only plain C++ computes it at run time.
  const bool may_be_computed = is_automatic || (is_cplusplus() && !opt.opencl_level);
  const bool lasts = !is_automatic && !(may_be_computed && scopes.function_scope_index >= 0);
  int32_t region = 0;
  if (lasts) switch_to_file_scope_il_region(region);
  il_type* type = refusal ? error_type() : variable->type;
  scanned_initializer value = scan_initializer(type, !may_be_computed, in_parentheses, !is_automatic);
  switch_to_il_region(region);
  if (refusal == msg_incomplete_type_not_allowed) variable->type = state.declared_type = error_type(); // told once
  if (refusal || state.symbol->is_error) return;

  if (is_incomplete_type(type) && is_array_type(type)) {
    if (value.constant->kind != ck_error) error_at(msg_bad_initializer_for_array_with_unspecified_bound, position);
    variable->type = state.declared_type = error_type();
    return;
  }
  // Nobody misses the value of a constant that has an error.
  if (value.constant && value.constant->kind == ck_error && own_qualifiers(type) & tq_const) type = error_type();
  variable->type = state.declared_type = type;
  if (!is_automatic && value.has_dynamic_parts) {
    int32_t own = 0;
    if (lasts) switch_to_file_scope_il_region(own);
    begin_with(variable, make_dynamic_init(value), position);
    switch_to_il_region(own);
    return dump_initialization(variable);
  }
  if (!is_automatic) {
    variable->init_kind = initk_static;
    variable->initializer = lasts ? value.constant : lasting_copy(value.constant);
    return dump_initialization(variable);
  }
  warn_if_unreachable(msg_initialization_not_reachable, position);
  il_dynamic_init* init = make_dynamic_init(value);
  init->variable = variable;
  variable->init_kind = initk_dynamic;
  variable->dynamic_initializer = init;
  if (scopes.top().kind != sck_condition) add_statement_at_stmt_pos(stmk_init, position)->dynamic_init = init;
  note_initialization(variable);
  dump_initialization(variable);
}

// Of a const object that nobody gives a value. A constructor of the compiler's own makes it, but sets nothing.
static int severity_of_unset_const(il_type* type, int severity) {
  if (lacks_constructor(type)) return severity;
  return opt.microsoft_mode || in_cfront_mode() ? int(sev_remark) : strict_or(sev_warning);
}

// What can't get a value later. A class with constructors of its own sees to it itself.
void check_for_missing_initializer(const source_position& at, il_type* type) {
  if (is_error_type(type)) return;
  const il_type* object = skip_typerefs(innermost_array_element_type(type));
  const bool is_class = is_class_kind(object->kind), is_const = type_qualifiers(type, false) & tq_const;
  if (is_const && !is_class) soft_error_at(msg_missing_initializer_on_unnamed_const, at);
  else if (is_const && has_values(object))
    diag_at(severity_of_unset_const(type, sev_soft_error), msg_missing_default_constructor_on_unnamed_const, at,
            object);
  else if (lacks_constructor(type) && has_lasting_member(object))
    soft_error_at(msg_unnamed_object_with_uninitialized_field, at);
}

void check_for_missing_initializer(symbol* s, il_type* type) {
  if (s->variable->init_kind != initk_none || is_error_type(type)) return;
  const il_type* object = skip_typerefs(innermost_array_element_type(type));
  const bool is_class = is_class_kind(object->kind), is_const = type_qualifiers(type, false) & tq_const;
  if (!is_cplusplus()) {               // static ones begin with zeros
    const bool has_value = s->variable->storage_class != sc_auto && s->variable->storage_class != sc_register;
    if (is_class && !has_value && has_lasting_member(object))
      warning_at(msg_var_with_uninitialized_field, s->position, s);
    return;
  }
  if (lacks_constructor(type) && object->class_supplement->is_lambda_closure)
    return error_at(msg_no_default_constructor, s->position, object);
  if (is_reference_type(type)) return error_at(msg_missing_initializer_on_reference, s->position, s);
  if (is_const && !is_class)
    return diag_at(opt.microsoft_mode ? sev_warning : sev_error, msg_missing_initializer_on_const, s->position, s);
  if (is_const && has_values(object))
    return diag_at(severity_of_unset_const(type, sev_error), msg_missing_default_constructor_on_const, s->position, s,
                   object);
  if (lacks_constructor(type) && has_lasting_member(object))
    soft_error_at(msg_var_with_uninitialized_member, s->position, s);
}

} // namespace fe
