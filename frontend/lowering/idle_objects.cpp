// Constructors and destructors that do nothing, as most classes have them: nobody calls them. So an object of such a
// class costs nothing, and has no region that tells the run-time library of exceptions what to destroy.
//
//     struct S { ~S() {} };    void f() { S s; g(); }        void f() { S s; g(); }      and no region for s
//
// What a constructor or destructor does is known before the first body is lowered, so it doesn't matter in which order
// the program has them.
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/trace_line.h"
#include "frontend/il/alloc.h"
#include "frontend/il/display.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/lifetime.h"
#include "frontend/il/operation.h"
#include "frontend/lowering/body_lowering.h"
#include "frontend/lowering/state.h"
#include "frontend/nesting.h"

namespace fe {

bool does_nothing(const il_statement* s) {
  nesting_level guard;
  for (; s; s = s->next) {
    const bool is_idle = s->kind == stmk_label || s->kind == stmk_decl || s->kind == stmk_empty ||
                         (s->kind == stmk_block && does_nothing(s->body)) ||
                         (s->kind == stmk_return && !s->expr && !s->dynamic_init);
    if (!is_idle) return false;
  }
  return true;
}

static bool has_effects(const il_expr_node* arguments) {
  while (arguments && !walk_expr_for_side_effects(arguments)) arguments = arguments->next;
  return arguments;
}

// Without a constructor of the source's own, T() is zero first.
static bool clears_object(const il_dynamic_init* init) {
  return init->is_value_init && init->constructor->is_compiler_generated;
}

static bool is_idle(const il_routine* routine);

static bool is_idle_part(const il_dynamic_init* init, bool ends) {
  if (ends) return !init->destructor || is_idle(init->destructor);
  return init->kind == dik_none || (init->kind == dik_constructor && is_idle(init->constructor) && !clears_object(init) &&
                                    !has_effects(init->ctor_args));
}

static bool has_no_effect(const il_routine* routine) {
  nesting_level guard;
  const il_scope* body = function_scope_of_routine(routine);
  const il_type* class_type = routine_supplement_of(routine).this_class;
  const bool has_pointers = class_type->has_virtual_functions || class_type->has_virtual_bases;
  if (!body || !body->statement || routine->is_weak || has_pointers || body->local_static_variable_inits) return false;
  for (const il_constructor_init* part = body->constructor_inits; part; part = part->next)
    if (!is_idle_part(part->dynamic_init, routine->special_kind == sfk_destructor)) return false;
  return does_nothing(body->statement->body);
}

static bool is_idle(const il_routine* routine) {
  if (routine->special_kind != sfk_constructor && routine->special_kind != sfk_destructor) return false;
  const auto [known, is_new] = lowering.idle_routines.try_emplace(routine, false);
  if (!is_new) return known->second;
  const bool result = has_no_effect(routine);
  if (is_traced("remove_ctors_dtors"))
    fprintf(diag.debug_output_file, "%s has %s effect.\n", routine->name, result ? "no" : "an");
  return lowering.idle_routines[routine] = result;
}

void find_idle_routines() {
  for_each_body([](const il_scope* body) { is_idle(body->assoc_routine); });
}

static void trace_removal(const char* kind, const char* what, const il_dynamic_init* init) {
  if (!is_traced("remove_ctors_dtors")) return;
  il_display display;
  display.dynamic_init(init, 0);
  fprintf(diag.debug_output_file, "Removing %s%s for: %s", kind, what, display.text.c_str());
}

void remove_idle_destruction(il_dynamic_init* init, const char* kind) {
  if (!init->destructor || !is_idle(init->destructor)) return;
  trace_removal(kind, "destruction", init);
  init->destructor = nullptr;
}

void remove_idle_calls(il_dynamic_init* init, const char* kind) {
  if (init->kind == dik_constructor && is_idle(init->constructor) && !has_effects(init->ctor_args)) {
    trace_removal(kind, "construction", init);
    set_dynamic_init_kind(init, clears_object(init) ? dik_zero : dik_none);
  }
  remove_idle_destruction(init, kind);
}

static void prune_lifetime_destructions(il_object_lifetime* lifetime) {
  nesting_level guard;
  for (il_object_lifetime* child = lifetime->child_lifetime; child; child = child->next)
    prune_lifetime_destructions(child);
  for (il_dynamic_init *d = lifetime->destructions, *next; d; d = next) {
    next = d->next_destruction;
    if (is_idle(d->destructor)) unlink_destruction_from_lifetime(d);
  }
}

static void trace_destructions(const il_scope* body, bool is_before) {
  if (!is_traced("remove_ctors_dtors")) return;
  il_display display;
  if (is_before) display.scope(body);
  display.text += is_before ? "\nBefore: lifetime = " : "After: lifetime = ";
  display.lifetime(body->object_lifetime, 0);
  if (body->constructor_inits) display.text += "ctor_inits:\n";
  for (const il_constructor_init* part = body->constructor_inits; part; part = part->next)
    display.dynamic_init(part->dynamic_init, 2);
  db_write(display);
}

void prune_ctor_dtor_lifetimes(il_scope* body) {
  trace_destructions(body, true);
  for (il_constructor_init* part = body->constructor_inits; part; part = part->next)
    remove_idle_calls(part->dynamic_init);
  if (body->object_lifetime) prune_lifetime_destructions(body->object_lifetime);
  trace_destructions(body, false);
}

} // namespace fe
