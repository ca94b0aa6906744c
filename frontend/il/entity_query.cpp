/*
 * Answers questions about declared entities by following the links and flags of their IL records:
 * where something is declared, how a variable is initialised, which arguments a routine needs,
 * which unit defines a class's virtual tables. Four functions instead write into the record they
 * are given: its inline flag, its defined flag, its declaration ranges or its value range. The two
 * flags feed a later answer: place_of_tables_of reads them, so its result for a class can change
 * while the routines of that class are still being declared and defined.
 */
#include "frontend/il/entity_query.h"

#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/expr.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/display.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {

// The cast from void* adjusts nothing, so source_corresp has to stay at the very start of each
// kind listed here.
source_corresp* source_corresp_of_entry(void* entry, il_entry_kind kind) {
  switch (kind) {
    case iek_constant: case iek_type: case iek_variable: case iek_field: case iek_routine: case iek_label:
    case iek_namespace: case iek_asm_entry: case iek_template:
      return static_cast<source_corresp*>(entry);
    default:
      return nullptr;
  }
}

// --- Scopes and what encloses an entity ---

il_routine* curr_function_scope_routine() {
  return scopes.curr_function_il_scope ? scopes.curr_function_il_scope->assoc_routine : nullptr;
}

// Follows an alias of an alias to its end. A namespace that is no alias comes back unchanged; null
// isn't accepted.
il_namespace* resolve_namespace_alias(il_namespace* entity) {
  while (entity->is_alias) entity = entity->aliased_namespace;
  return entity;
}

// Climbs out of nested classes first: for N::A::B it goes from B to A and then finds N. Null when
// the outermost class lies in a function or directly in the file scope.
il_namespace* enclosing_namespace_of_class(const il_type* class_type) {
  const il_scope* scope = class_type->parent_scope;
  while (scope && scope->kind == sck_class) scope = scope->assoc_type->parent_scope;
  return scope && scope->kind == sck_namespace ? scope->assoc_namespace : nullptr;
}

// Climbs one owner at a time until an unnamed namespace or the file scope is reached. A local
// variable of a member function goes to its routine, then the class, then the namespace. Named
// namespaces don't end the climb, because N inside an unnamed namespace is hidden as well.
bool is_in_unnamed_namespace(const source_corresp* entity) {
  while (entity) {
    const il_scope* parent = entity->parent_scope;
    // Tested first: what is local is reached through its routine, whatever scope it was declared
    // in.
    if (entity->is_local) {
      entity = entity->enclosing_routine;
    } else if (parent && entity->is_class_member) {
      entity = parent->assoc_type;
    } else if (parent && parent->kind == sck_namespace) {
      if (*parent->assoc_namespace->symbol->header->name == '<') return true;            // of any unit
      entity = parent->assoc_namespace;
    } else {
      return false;
    }
  }
  return false;
}

il_scope* function_scope_of_routine(const il_routine* routine) {
  return routine && routine->body_region > 0 ? body_in_region(routine->body_region) : nullptr;
}

// --- Variables ---

il_local_static_variable_init* find_local_static_variable_init(const il_variable* variable, il_scope* scope) {
  // Goes outwards through the parents, so an initialisation listed in an enclosing scope is found
  // from an inner block too. A null scope finds nothing.
  for (; scope; scope = scope->parent)
    for (il_local_static_variable_init* init = scope->local_static_variable_inits; init; init = init->next)
      if (init->variable == variable) return init;
  return nullptr;
}

// Sets at most one of the two results and leaves the other null. The returned kind is never
// initk_local_static: for such a variable the answer is that of its separate record, static or
// dynamic, or none when no record is found.
init_kind get_variable_initializer(il_variable* variable, il_scope* scope, il_constant*& constant,
                                   il_dynamic_init*& dynamic_init) {
  constant = nullptr;
  dynamic_init = nullptr;
  if (variable->init_kind == initk_static) constant = variable->initializer;
  else if (variable->init_kind == initk_dynamic) dynamic_init = variable->dynamic_initializer;
  if (variable->init_kind != initk_local_static) return variable->init_kind;
  il_local_static_variable_init* init =
      find_local_static_variable_init(variable, scope ? scope : local_scope_of(variable));
  if (!init) return initk_none;
  if (init->is_dynamic) dynamic_init = init->dynamic_init;
  else constant = init->constant;
  return init->is_dynamic ? initk_dynamic : initk_static;
}

// Knows only the function that is open now, and compares types by address, so a typedef of the
// array type doesn't match. A record that has an original gives that one instead.
il_vla_dimension* vla_dimension_of_type(const il_type* type) {
  il_scope* function = scopes.curr_function_il_scope;
  il_vla_dimension* dimension = function ? function->vla_dimensions.first : nullptr;
  while (dimension && dimension->type != type) dimension = dimension->next;
  return dimension && dimension->original ? dimension->original : dimension;
}

// Passes over padding such as "int : 3": in { int a; int : 3; int b; } the field after a gives b.
// An unnamed field that is an anonymous parent object is kept.
il_field* skip_unnamed_fields(il_field* field) {
  while (field && !field->name && field->is_bit_field && !field->is_anon_parent_object) field = field->next;
  return field;
}

// --- Routines ---

bool is_main_function(const il_routine* routine) {
  // The null test must come first, since strcmp can't take a null name; its nonzero result means
  // that the names differ.
  if (!routine->name || strcmp(routine->name, "main")) return false;
  return !routine->parent_scope || routine->parent_scope->kind == sck_file;
}

bool is_asked_for(const il_routine* routine) {
  return routine->is_kernel || (routine->symbol && routine->symbol->is_explicit_instance);
}

bool is_builtin_routine(const il_routine* routine) {
  return routine->special_kind == sfk_none && routine->builtin_function_kind;
}

// The first parameter decides. Without a default it must be one that can stand for no arguments at
// all; with a default, those after it are checked in turn, so (int a = 1, int b = 2) gives true.
bool routine_can_be_called_without_args(const il_routine* routine) {
  const il_param_type* param = skip_typerefs(routine->type)->routine_supplement->param_types;
  if (!param) return true;
  if (!param->has_default_arg) return param->is_pack_expansion || (param->is_pack && !param->next);
  for (; param; param = param->next)
    if (!param->has_default_arg) return false;
  return true;
}

// A null class_type means the class that the constructor belongs to. With rvalue_allowed a move
// constructor passes too. The qualifiers are written only when the answer is true.
bool is_copy_constructor(const il_routine* routine, const il_type* class_type, type_qualifier_set* qualifiers,
                         bool rvalue_allowed, bool ignore_defaults) {
  if (routine->special_kind != sfk_constructor) return false;
  const il_routine_type_supplement* supplement = skip_typerefs(routine->type)->routine_supplement;
  const il_param_type* param = supplement->param_types;
  if (!param || !(rvalue_allowed ? is_reference_type(param->type) : is_lvalue_reference_type(param->type)))
    return false;
  const il_type* referenced = skip_typerefs(param->type)->pointed_type;
  // Typerefs are removed on both sides, so that a parameter written with a typedef of the class
  // still matches.
  if (skip_typerefs(referenced) != skip_typerefs(class_type ? class_type : supplement->this_class)) return false;
  const il_param_type* second = param->next;
  // X(const X&, int = 0) still copies, X(const X&, int) doesn't. ignore_defaults lifts the check
  // only from the third parameter on.
  if (second && !second->has_default_arg) return false;
  for (const il_param_type* p = second; p && !ignore_defaults; p = p->next)
    if (!p->has_default_arg) return false;
  // Taken from the type as written, before its typerefs are skipped: const for X(const X&).
  if (qualifiers) *qualifiers = own_qualifiers(referenced);
  return true;
}

// The conflict only warns; the flag is set as asked in any case.
void set_routine_inline_flag(il_routine* routine, bool is_inline) {
  if (is_inline && routine->is_noinline && (opt.gnu_c_mode || opt.gnu_cplusplus_mode))
    warning_here(msg_inline_gnu_noinline_conflict);
  routine->is_inline = is_inline;
}

void mark_routine_defined(il_routine* routine) {
  // Comes before the assignment, so that only the change from undefined to defined is traced, not
  // repeated calls.
  if (!routine->is_defined && trace.debug_tracing && debug_flag_is_set_for_entity("needed_flags", routine, iek_routine))
    fprintf(diag.debug_output_file, "Setting defined on rout %s\n", routine->name ? routine->name : "<unnamed>");
  routine->is_defined = true;
}

// --- Where an entity is declared ---

void record_decl_positions(source_corresp* entity, const il_decl_position_supplement& ranges) {
  // An entity without a supplement keeps no ranges. Otherwise the whole supplement is replaced,
  // its value range included, so record_value_range has to come after this.
  if (!entity->decl_position_supplement) return;
  *entity->decl_position_supplement = ranges;
  // From here on there is only trace output, for members defined outside their class, such as void
  // X::f() {}.
  const symbol* s = entity->is_class_member && is_traced("dump_decl_pos_info", 3) ? entity->symbol : nullptr;
  if (!s || s->parent_class->is_incomplete) return;      // else its class has ended, and shown what it had
  fprintf(diag.debug_output_file, "decl-pos info for %s def\n",
          s->kind == sk_static_data_member ? "static data member"
          : s->kind == sk_member_function  ? "member function"
                                           : "delayed nested class");
  db_decl_positions(s);
}

void record_value_range(source_corresp* entity, const source_range& range) {
  if (entity->decl_position_supplement) entity->decl_position_supplement->value = range;
}

// Silent when any open class or function around the use is itself deprecated, however far out it
// lies.
void warn_if_deprecated(const source_corresp* entity, const source_position& position) {
  if (!entity->is_deprecated) return;
  for (const scope_stack_entry& scope : scopes.stack) {  // deprecated code may use deprecated things
    const bool is_class = scope.kind == sck_class || scope.kind == sck_class_reactivation;
    const source_corresp* around = is_class ? static_cast<source_corresp*>(scope.assoc_type)
                                 : scope.kind == sck_function ? scope.il_scope->assoc_routine : nullptr;
    if (around && around->is_deprecated) return;
  }
  constexpr uint8_t kDeprecatedAttribute = 9;
  // The first deprecated attribute with a plain string gives its text to the message. One without
  // arguments, or with a wide string, leaves the general message below.
  for (const il_attribute* attribute = entity->attributes; attribute; attribute = attribute->next)
    if (attribute->kind == kDeprecatedAttribute && attribute->args && attribute->args->constant &&
        attribute->args->constant->kind == ck_string && attribute->args->constant->char_kind == chk_plain)
      return warning_at(msg_deprecated_entity_with_text, position, attribute->args->constant->string_text,
                                   entity->symbol);
  warning_at(msg_deprecated_entity, position, entity->symbol);
}

// The first match in the order of the routine list. Given a pure a(), an inline b() and an
// ordinary virtual c(), it is c(). Null when there is none.
static const il_routine* key_function(const il_type* class_type) {
  const il_routine* r = class_type->class_supplement->class_scope->routines;
  while (r && !(r->is_virtual && !r->is_pure_virtual && !r->is_inline && !r->is_compiler_generated)) r = r->next;
  return r;
}

// The order of the tests is the rule: linkage and the dll attributes win over the key function,
// and the option counts only for a class without one. Internal linkage comes first because no
// other unit can refer to such a class.
table_place place_of_tables_of(const il_type* class_type) {
  if (class_type->linkage == lk_internal) return tables_here;
  if (class_type->class_supplement->is_dllimport) return tables_elsewhere;
  if (class_type->class_supplement->is_dllexport) return tables_for_all;
  if (const il_routine* key = key_function(class_type)) return key->is_defined ? tables_for_all : tables_elsewhere;
  return opt.vtbl_mode == settings::vtbl_forced       ? tables_for_all
         : opt.vtbl_mode == settings::vtbl_suppressed ? tables_elsewhere
                                                      : tables_here;
}

// The column counts only within the same seq: (5, 3) is before (5, 7), and (6, 1) is after both.
int compare_positions(const source_position& a, const source_position& b) {
  if (a.seq != b.seq) return a.seq < b.seq ? -1 : 1;
  // The last comparison gives 0 or 1 as an int, so equal columns give 0.
  return a.column < b.column ? -1 : a.column > b.column;
}

} // namespace fe
