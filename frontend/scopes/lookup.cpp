#include "frontend/scopes/lookup.h"

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/trace_line.h"
#include "frontend/il/expr.h"
#include "frontend/opencl/builtin.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/scopes/using_directive.h"
#include "frontend/symbols/display.h"
#include "frontend/symbols/symbol_entry.h"

namespace fe {
namespace {

symbol* first_accepted(symbol* s, const lookup_state& state) {
  while (s && !state.accepts(s)) s = s->next_homonym;
  return s;
}

symbol* first_of_scope(symbol* s, int32_t scope_number, const lookup_state& state) {
  while (s && (s->scope_number != scope_number || !state.accepts(s))) s = s->next_homonym;
  return s;
}

symbol* file_scope_symbol(const symbol_header* header, const lookup_state& state) {
  symbol* s = first_of_scope(header->symbols, symbols.file_scope_number, state);
  while (s && is_behind(s, state.last)) s = first_of_scope(s->next_homonym, symbols.file_scope_number, state);
  if (s) return s;
  s = scope_list_first_symbol_of_name(scopes.file_scope_symbols, header);
  while (s && (!state.accepts(s) || is_behind(s, state.last))) s = s->next_in_hash_entry;
  return s;
}

bool is_open_above(int32_t scope_number, int32_t depth) {
  int32_t i = scopes.scope_depth;
  while (i > depth && scopes.stack[i].number != scope_number) --i;
  return i > depth;
}

// A template's instance doesn't see the scopes in which it's needed.
symbol* first_visible(symbol* s, const lookup_state& state) {
  s = first_accepted(s, state);
  const int32_t context = scopes.instantiation_context;
  const auto is_hidden = [&](const symbol* s) {
    return s->scope_number == symbols.file_scope_number ? is_behind(s, state.last)
                                                        : !is_open_above(s->scope_number, context) || is_later_member(s, state);
  };
  if (context >= 0)
    while (s && is_hidden(s)) s = first_accepted(s->next_homonym, state);
  return s;
}

// Members of bases, and of classes and namespaces that are open again, are in no name's own list. So these scopes are
// asked when nothing further in declares the name.
symbol* innermost_symbol(const symbol_header* header, const lookup_state& state) {
  symbol* s = first_visible(header->symbols, state);
  if (scopes.scope_depth < 0) return s;
  for (int32_t depth = scopes.top().member_scope; depth >= 0;
       depth = depth ? scopes.stack[depth - 1].member_scope : -1) {
    if (s && is_open_above(s->scope_number, depth)) return s;
    const scope_stack_entry& entry = scopes.stack[depth];
    if (entry.assoc_type && state.options & lo_no_member) continue;
    symbol* member = entry.assoc_type ? find_own_class_member(entry.assoc_type, header, state)
                                      : find_namespace_member(entry.assoc_namespace, header, state);
    if (member) return member;
  }
  return s;
}

symbol* find_visible_declaration(const symbol_header* header, lookup_state state) {
  look_from_template(state);
  symbol* s = scopes.has_using_directives ? find_through_directives(header, state) : innermost_symbol(header, state);
  if (scopes.instantiation_context >= 0)
    trace_line("instantiation_lookup", 5, s ? "doing instantiation lookup of %s: found %nd"
                                            : "doing instantiation lookup of %s: <NULL>", header->name, s);
  return s;
}

// Long ago classes kept no types to themselves:
//
//     struct A { struct B { }; };  B b;
symbol* find_nested_type_symbol(const symbol_header* header, const lookup_state& state) {
  symbol* found = nullptr;
  int32_t innermost = -1;
  for (symbol* s = header->inactive_symbols; s; s = s->next_homonym) {
    if (!s->is_class_member || !is_type_name_kind(s->kind) || !state.accepts(s)) continue;
    const symbol* outer = s;
    while (outer->is_class_member) outer = outer->parent_class->symbol;
    int32_t depth = scopes.scope_depth;
    while (depth >= 0 && scopes.stack[depth].number != outer->scope_number) --depth;
    if (outer->parent_namespace || depth < innermost || depth < 0) continue;
    found = depth == innermost ? nullptr : s;
    innermost = depth;
  }
  return found;
}

bool finds_nested_types() { return is_cplusplus() && (opt.cfront_2_1_mode || opt.cfront_3_0_mode); }

void note_name_of_instance(const symbol* s) {
  if (!s->is_class_member && (s->parent_namespace || s->scope_number == symbols.file_scope_number)) return;
  scopes.names.types += s->type_may_differ;
  scopes.names.values += s->value_may_differ;
}

void note_joined_name(const locator& name) {
  scopes.names.types += name.is_of_instance;
  scopes.names.values += name.is_of_instance;
}

symbol* find_declaration(const symbol_header* header, const lookup_state& state) {
  symbol* s = find_visible_declaration(header, state);
  if (s) note_name_of_instance(s);
  return s || !finds_nested_types() || (state.options & lo_invisible) ? s : find_nested_type_symbol(header, state);
}

// A block that is closed declared the name extern: the declaration counts here too.
symbol* out_of_scope_declaration(const locator& name, const lookup_state& state) {
  locator found;
  if (state.name_space != lookup_state::kOrdinary || !find_external_symbol(name, nullptr, found) ||
      (found.symbol->extern_descr->flags & 1))
    return nullptr;
  symbol* declared = found.symbol;
  warning_here(msg_out_of_scope_decl_used, declared);
  locator copy = name;
  bool is_routine = declared->kind == sk_extern_routine;
  symbol* s = enter_symbol(is_routine ? sk_routine : sk_variable, copy, scopes.decl_scope_index, true);
  if (is_routine) s->routine = static_cast<il_routine*>(declared->extern_descr->entity);
  else s->variable = static_cast<il_variable*>(declared->extern_descr->entity);
  return s;
}

symbol* final_symbol(locator& name, const char* lookup) {
  symbol* s = name.symbol;
  if (!s) return nullptr;
  s = underlying_symbol(s);
  if (s->kind == sk_routine && s->lazy_builtin_pending) {
    declare_lazybuiltin_remaining(s);
    name.symbol = s = file_scope_symbol(name.header, lookup_state(0));  // the set that it became a member of
    if (trace.debug_level >= 4) fprintf(diag.debug_output_file, "%s lazybuiltin: %s\n", lookup, s->header->name);
  }
  return s;
}

} // namespace

symbol* normal_id_lookup(locator& name, uint32_t options) {
  traced t(4, "normal_id_lookup");
  if (is_traced("normal_id_lookup")) fprintf(diag.debug_output_file, "Normal lookup of %s\n", name.header->name);
  if (!name.symbol && !name.is_error && !name.is_qualified) {
    lookup_state state(options);
    name.symbol = find_declaration(name.header, state);
    if (!name.symbol && opt.source_dialect == dialect_c && !(options & (lo_invisible | lo_no_fallback)))
      name.symbol = out_of_scope_declaration(name, state);
  } else if (name.is_qualified) {
    note_joined_name(name);
  } else if (name.symbol) {
    note_name_of_instance(name.symbol);
  }
  symbol* found = final_symbol(name, "normal_id_lookup");
  if (trace.debug_level >= 4) {
    write_trace_line(found ? "normal_id_lookup: found %nd" : "normal_id_lookup: not found", {found});
    if (found && trace.debug_level >= 5) db_symbol(found, "found: ", 2);
  }
  return found;
}

void report_nested_type(const symbol* named, const source_position& at) {
  if (finds_nested_types() && named->is_class_member && !find_visible_declaration(named->header, lookup_state(0)))
    diag_at(diag.anachronism_severity, msg_nested_class_anachronism, at, named);
}

symbol* visible_symbol(const symbol_header* header) { return find_declaration(header, lookup_state(0)); }

symbol* visible_operator(const symbol_header* header) {
  symbol* s = find_declaration(header, lookup_state(lo_no_member));
  return s ? underlying_symbol(s) : nullptr;
}

symbol* visible_symbol(const locator& name) {
  symbol* s = visible_declaration(name);
  return s ? underlying_symbol(s) : nullptr;
}

symbol* visible_declaration(const locator& name, uint32_t options) {
  if (name.is_error) return nullptr;
  if (!name.is_qualified) return find_declaration(name.header, lookup_state(options));
  note_joined_name(name);
  return name.symbol;
}

symbol* file_scope_id_lookup(locator& name) {
  if (!name.symbol && !name.is_error) name.symbol = file_scope_symbol(name.header, lookup_state(0));
  if (trace.debug_level >= 4)
    fprintf(diag.debug_output_file, "file_scope_id_lookup: id = %s, %s\n", name.header->name,
            name.symbol ? "found" : "not found");
  return final_symbol(name, "file_scope_id_lookup");
}

} // namespace fe
