#include "frontend/opencl/builtin.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/il/text.h"
#include "frontend/lexer/macro.h"
#include "frontend/opencl/builtin_type.h"
#include "frontend/opencl/generic_builtin.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/predeclared.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

struct opencl_builtin_row {
  const char* name;
  uint8_t minimum_level;
  uint16_t kind;
  uint16_t family;                     // as a kind; 0: none
  int8_t first, second;                // which codes stand for sets; -1: none
  bt::code codes[8];                   // result, parameters, end
};

enum class load : uint8_t { lazy, eager, eager_32, eager_64, by_extension };

struct row_or_group {                  // a group's `when` holds for the rows behind it
  load when;
  opencl_extension extension;          // load::by_extension
  opencl_builtin_row row;              // without a name: opens a group
};

namespace bt {                         // for the names of the codes
constexpr row_or_group kRows[] = {
#define FE_BUILTINS(when) {load::when, {}, {}},
#define FE_EXTENSION_BUILTINS(extension) {load::by_extension, ext_##extension, {}},
#define FE_BUILTIN(name, level, kind, family, way, first, second, ...) \
  {{}, {}, {name, level, kind, family, first, second, {__VA_ARGS__}}},
#include "frontend/opencl/builtins.def"
#undef FE_BUILTINS
#undef FE_EXTENSION_BUILTINS
#undef FE_BUILTIN
};
} // namespace bt

static size_t length_of_source_name(const char* row_name) { return strcspn(row_name, "#@"); }

// The rows of each name, found by its hash. Made when the library is loaded.
struct row_index {
  uint16_t first[1024] = {};           // 0: free, for there a group begins
  uint16_t next[std::size(bt::kRows)] = {};      // of the same name
  uint16_t group[std::size(bt::kRows)] = {};

  row_index() {
    uint16_t opened = 0;
    for (uint16_t row = 0; row < std::size(bt::kRows); ++row) {
      const char* name = bt::kRows[row].row.name;
      if (!name) opened = row;
      group[row] = opened;
      if (!name) continue;
      const size_t length = length_of_source_name(name);
      uint16_t* link = &first[slot_of(hash_name(name, uint32_t(length)), name, length)];
      while (*link) link = &next[*link];
      *link = row;
    }
  }

  size_t slot_of(uint32_t hash, const char* name, size_t length) const {
    for (size_t slot = hash % std::size(first);; slot = (slot + 1) % std::size(first)) {
      const char* known = bt::kRows[first[slot]].row.name;
      if (!known || (length_of_source_name(known) == length && !memcmp(known, name, length))) return slot;
    }
  }
};
static const row_index index_of_rows;

uint32_t opencl_builtin_row_number(const opencl_builtin_row* row) {
  const auto distance = reinterpret_cast<const char*>(row) - reinterpret_cast<const char*>(&bt::kRows[0].row);
  return uint32_t(size_t(distance) / sizeof(row_or_group));
}

const opencl_builtin_row* opencl_builtin_row_of_number(uint32_t number) {
  return number < std::size(bt::kRows) ? &bt::kRows[number].row : nullptr;
}

namespace {

void trace_declaration(int32_t level, const char* what, const char* name) {
  if (trace.debug_level >= level) fprintf(diag.debug_output_file, "%s%s\n", what, name);
}

il_type* routine_type_of(il_type* const* types, size_t count) { // the result, then the parameters
  il_type* type = make_routine_type(types[0]);
  for (size_t i = 1; i < count; ++i) append_param_type(type, types[i]);
  return type;
}

symbol* enter_opencl_builtin_routine(const char* name, il_type* type, uint16_t kind) {
  locator where = null_locator;
  find_symbol(name, strlen(name), where.header);
  const auto joins = [](const symbol* s) {       // what the program has in other scopes stays alone
    return s->scope_number == symbols.file_scope_number &&
           (s->kind == sk_routine || s->kind == sk_overloaded_function || s->kind == sk_function_template);
  };
  symbol *existing = where.header->symbols, *overloaded;
  while (existing && !joins(existing)) existing = existing->next_homonym;
  if (existing && existing->lazy_builtin_pending) {        // its other overloads come first
    declare_lazybuiltin_remaining(existing);
    return enter_opencl_builtin_routine(name, type, kind);
  }
  symbol* s = existing ? add_overload_of(sk_routine, where, existing, overloaded)
                       : enter_symbol(sk_routine, where, file_scope_index, true);
  il_routine* routine = alloc_routine();
  set_library_convention(type);
  routine->type = type;
  routine->storage_class = sc_extern;
  routine->builtin_function_kind = kind;
  s->routine = routine;
  link_entity_to_symbol(routine, s);
  add_to_routine_list(routine, file_scope_index);
  return s;
}

// Without overloads: `name` takes any arguments, a call finds the function that is meant (overloading/generic_call.h).
symbol* enter_generic_instance(const char* name, const char* link_name, il_type* type, uint16_t kind) {
  symbol_header* header;
  find_symbol(name, strlen(name), header);
  std::vector<symbol*>& instances = opencl_builtins.generic_instances[header];
  if (instances.empty())
    enter_opencl_builtin_ellipsis(name, make_routine_type(skip_typerefs(type)->return_type), kind);
  instances.push_back(enter_opencl_builtin_nonoverloaded(link_name, type, kind));
  return instances.back();
}

// --- Rows ---

// The family by whose rules the row's functions are named and called; 0: by the table's.
uint16_t generic_kind_of(const opencl_builtin_row& row, load when) {
  const bool by_table = when != load::by_extension ? opt.table_builtin_mode : opt.overload_builtin_mode;
  return by_table ? 0 : row.family;
}

// Calls `declare(name, external name, routine type)` for each overload of a row until it returns false.
template <class Declare>
void for_each_overload(const opencl_builtin_row& row, uint16_t generic_kind, Declare declare) {
  const std::string source(row.name, length_of_source_name(row.name));
  const char* infix = strchr(row.name, '#');
  const char* suffix = strchr(row.name, '@');
  std::vector<il_type*> firsts, seconds;
  opencl_builtin_types_for_code(row.codes[row.first], nullptr, firsts);
  for (il_type* first : firsts) {
    seconds.clear();
    if (row.second >= 0) opencl_builtin_types_for_code(row.codes[row.second], first, seconds);
    else seconds.push_back(nullptr);
    for (il_type* second : seconds) {
      il_type* types[8] = {};
      size_t count = 0;
      bool is_complete = true;         // a type that this program doesn't have leaves the overload out
      for (; row.codes[count] != bt::end; ++count) {
        types[count] = int(count) == row.first ? first : int(count) == row.second ? second
                       : opencl_builtin_derived_type(row.codes[count], first, second);
        is_complete &= types[count] != nullptr;
      }
      if (!is_complete) {
        trace_declaration(1, "enter_opencl_builtin_table_verload: skip ", source.c_str());
        continue;
      }
      std::string name = "__" + source + "_" + (infix ? infix + 1 : "") + format_opencl_pointer_type_code(first);
      if (second && row.codes[row.second] != bt::packet_pointer) name += "_" + format_opencl_pointer_type_code(second);
      if (suffix) name += suffix + 1;
      if (generic_kind) {
        const std::string own = generic_builtin_link_name(source, generic_kind, {types + 1, types + count});
        if (own != name) opencl_builtins.library_names[own] = std::exchange(name, own);
      }
      if (!declare(source.c_str(), name.c_str(), routine_type_of(types, count))) return;
    }
  }
}

void declare_single(const opencl_builtin_row& row) {
  il_type* types[8] = {};
  size_t count = 0;
  for (; row.codes[count] != bt::end; ++count)
    if (!(types[count] = opencl_builtin_type_for_code(row.codes[count])))
      return trace_declaration(1, "enter_opencl_builtin_table_nonoverload: skip ", row.name);
  il_type* type = routine_type_of(types, count);
  const std::string name(row.name, strcspn(row.name, "@"));
  if (!row.name[name.size()]) enter_opencl_builtin_nonoverloaded(row.name, type, row.kind);
  else opencl_make_predefine_builtin(name.c_str(), ("__" + name).c_str(), type, row.kind);
}

// The rows of this name that are still to be completed, or null.
std::vector<const opencl_builtin_row*>* lazy_rows_named(const char* name) {
  symbol_header* header;
  find_symbol(name, length_of_source_name(name), header);
  auto rows = opencl_builtins.lazy_rows.find(header);
  if (rows == opencl_builtins.lazy_rows.end()) return nullptr;
  const symbol* s = header->symbols;
  while (s && !(s->kind == sk_routine && s->lazy_builtin_pending)) s = s->next_homonym;
  return s ? &rows->second : nullptr;
}

// What the program has declared in front of an extension's pragma stays: in C the name, in C++ functions one by one.
bool is_taken(const opencl_builtin_row& row, il_type* type = nullptr) {
  symbol_header* header;
  find_symbol(row.name, length_of_source_name(row.name), header);
  for (symbol* s = header->symbols; s; s = s->next_homonym) {
    if (s->scope_number != symbols.file_scope_number) continue;
    const symbol_kind kind = underlying_symbol(s)->kind;   // perhaps by "using N::popcnt;"
    if (kind == sk_variable || kind == sk_constant || kind == sk_class_template || kind == sk_namespace ||
        is_type_name_kind(kind))
      return true;
    for (const symbol* f : overloads_of(s))
      if (f->kind == sk_routine && f->routine && !is_builtin_routine(f->routine) &&
          (!is_cplusplus() || (type && f_types_are_compatible(f->routine->type, type, cf_unqualified_return))))
        return true;
  }
  return false;
}

void declare_row(const opencl_builtin_row& row, bool is_lazy, load when) {
  if (opt.opencl_level < row.minimum_level || (when == load::by_extension && is_taken(row))) return;
  if (row.first < 0) return declare_single(row);
  if (row.codes[row.first] == bt::pipe) is_lazy = false; // that set changes with the program
  if (const uint16_t kind = generic_kind_of(row, when)) {
    for_each_overload(row, kind, [&](const char* name, const char* link_name, il_type* type) {
      if (opt.overload_builtin_mode) opencl_make_predefine_builtin(name, link_name, type, kind);
      else enter_generic_instance(name, link_name, type, kind);
      return true;
    });
    return;
  }
  if (is_lazy)
    if (auto* rows = lazy_rows_named(row.name)) return rows->push_back(&row);
  for_each_overload(row, 0, [&](const char* name, const char* link_name, il_type* type) {
    if (is_cplusplus() && when == load::by_extension && is_taken(row, type)) return true;
    symbol* s = opencl_make_predefine_builtin(name, link_name, type, row.kind);
    if (!is_lazy || s->is_overload_member) return true;
    s->lazy_builtin_pending = true;
    opencl_builtins.lazy_rows[s->header] = {&row};
    return false;
  });
}

// The source has had the name: what comes now isn't declared together with it.
bool is_known(const opencl_builtin_row& row) {
  return is_known_name(row.name, uint32_t(length_of_source_name(row.name)));
}

// In which turn the rows of a group are declared; 0: not in this program, or not yet.
uint32_t turn_of(const row_or_group& group) {
  if (group.when == load::by_extension) return extensions.rows[group.extension].enabled_as;
  return group.when != (target.size_t_int_kind == ik_unsigned_int ? load::eager_64 : load::eager_32);
}

// In C++ the functions of a program stand beside these, so all are there from the start.
bool declares_first_alone() { return opt.lazy_builtin_mode && !is_cplusplus(); }

void declare_rows_named(const symbol_header* name) {
  uint16_t row = index_of_rows.first[index_of_rows.slot_of(name->hash, name->name, name->length)];
  std::vector<std::pair<uint32_t, uint16_t>> wanted;
  for (; row; row = index_of_rows.next[row])
    if (const uint32_t turn = turn_of(bt::kRows[index_of_rows.group[row]])) wanted.push_back({turn, row});
  std::sort(wanted.begin(), wanted.end());
  for (auto [turn, row] : wanted) {
    const load when = bt::kRows[index_of_rows.group[row]].when;
    const bool is_lazy = when == load::lazy || when == load::by_extension;
    declare_row(bt::kRows[row].row, is_lazy && declares_first_alone(), when);
  }
}

// --- Conversions ---

// Those of a result's conversions whose numbers are asked for; the first is the one from char.
symbol* declare_conversions(const char* name, il_type* result, const std::vector<il_type*>& sources, size_t begin,
                            size_t end) {
  int32_t width = std::max(vector_type_element_count(result), 1);
  symbol* last = nullptr;
  size_t number = 0;
  for (il_type* source : sources) {
    if (number >= end) break;
    if (std::max(vector_type_element_count(source), 1) != width) continue;
    if (number >= begin) {
      std::string link_name = "__" + std::string(name) + "_" + format_opencl_type_code(source);
      il_type* type = make_routine_type(result, {source});
      last = opt.overload_builtin_mode ? opencl_make_predefine_builtin(name, link_name.c_str(), type, bfk_convert)
                                       : enter_generic_instance(name, link_name.c_str(), type, bfk_convert);
    }
    ++number;
  }
  return last;
}

// The rounding that a conversion has by itself is a macro: convert_int_rtz is convert_int.
constexpr const char* kRoundings[] = {"_rte", "_rtz", "_rtp", "_rtn", ""};

// "as_float4", "convert_uchar4_sat_rte"
void declare_conversion_named(const symbol_header* header) {
  const char* name = header->name;
  const bool converts = !strncmp(name, "convert_", 8);
  if (!converts && strncmp(name, "as_", 3)) return;
  const char* type_name = name + (converts ? 8 : 3);
  const size_t length = strcspn(type_name, "_");
  std::vector<il_type*> types;
  opencl_builtin_types_for_code(bt::any, nullptr, types);
  const auto found = std::find_if(types.begin(), types.end(), [&](il_type* type) {
    return opencl_value_type_name(type) == std::string_view(type_name, length);
  });
  if (found == types.end()) return;
  il_type* result = *found;
  const char* rest = type_name + length;
  if (!converts) {
    if (!*rest) enter_opencl_builtin_ellipsis(name, make_routine_type(result), bfk_as);
    return;
  }
  const bool is_integer = is_integral_type(is_vector_type(result) ? skip_typerefs(result)->element_type : result);
  if (is_integer && !strncmp(rest, "_sat", 4)) rest += 4;
  const auto is_rest = [&](const char* rounding) { return !strcmp(rest, rounding); };
  if (std::none_of(std::begin(kRoundings), std::end(kRoundings), is_rest)) return;
  if (is_rest(is_integer ? "_rtz" : "_rte")) {
    define_predefined_macro(std::string(name, rest).c_str(), name, true);
    return;
  }
  const bool is_lazy = declares_first_alone() && opt.overload_builtin_mode;
  symbol* s = declare_conversions(name, result, types, 0, is_lazy ? 1 : ~size_t(0));
  s->lazy_builtin_pending = is_lazy;
}

il_type* void_pointer_in(address_space_code space) {
  return make_pointer_type(make_qualified_type(void_type(), address_space_qualifier(space)));
}

} // namespace

// --- Declaring ---

symbol* enter_opencl_builtin_nonoverloaded(const char* name, il_type* routine_type, uint16_t kind) {
  trace_declaration(1, "enter_opencl_builtin_nonoverloaded: ", name);
  return enter_opencl_builtin_routine(name, routine_type, kind);
}

symbol* enter_opencl_builtin_ellipsis(const char* name, il_type* routine_type, uint16_t kind) {
  trace_declaration(2, "enter_opencl_builtin_ellipsis:  ", name);
  skip_typerefs(routine_type)->routine_supplement->has_ellipsis = true;
  return enter_opencl_builtin_routine(name, routine_type, kind);
}

symbol* opencl_make_predefine_builtin(const char* name, const char* link_name, il_type* routine_type, uint16_t kind) {
  if (trace.debug_level >= 1)
    fprintf(diag.debug_output_file, "opencl_make_predefine_builtin: %s, %s\n", name, link_name);
  skip_typerefs(routine_type)->routine_supplement->linkage = lk_cplusplus;
  symbol* s = enter_opencl_builtin_routine(name, routine_type, kind);
  set_routine_link_name(link_name, s->routine);
  if (kind == bfk_select) opencl_builtins.generic_instances[s->header].push_back(s);
  return s;
}

const char* library_name_of(const il_routine* builtin) {
  const auto known = opencl_builtins.library_names.find(builtin->name);
  return known == opencl_builtins.library_names.end() ? builtin->name : known->second.c_str();
}

void declare_lazybuiltin_remaining(symbol* first) {
  if (!first->lazy_builtin_pending) return;
  first->lazy_builtin_pending = false;
  traced t(4, "declare_lazybuiltin_remaining");
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  uint16_t kind = first->routine->builtin_function_kind;
  if (kind == bfk_convert) {
    std::vector<il_type*> types;
    opencl_builtin_types_for_code(bt::any, nullptr, types);
    declare_conversions(first->header->name, first->routine->type->return_type, types, 1, ~size_t(0));
  } else if (auto row = opencl_builtins.lazy_rows.find(first->header); row != opencl_builtins.lazy_rows.end()) {
    const std::vector<const opencl_builtin_row*> rows = std::move(row->second);
    bool is_first = true;
    for (const opencl_builtin_row* r : rows)
      for_each_overload(*r, 0, [&](const char* name, const char* link_name, il_type* type) {
        if (!is_first) opencl_make_predefine_builtin(name, link_name, type, r->kind);
        is_first = false;
        return true;
      });
  }
  switch_to_il_region(saved);
}

symbol* opencl_select_function(il_type* value, il_type* condition) {
  symbol_header* name;
  find_symbol("select", 6, name);
  const std::vector<symbol*>& functions = opencl_builtins.generic_instances[name];
  if (!functions.empty()) declare_lazybuiltin_remaining(functions[0]);
  for (symbol* s : functions) {
    const il_param_type* param = skip_typerefs(s->routine->type)->routine_supplement->param_types;
    if (f_types_are_compatible(param->type, value, cf_ignore_qualifiers) &&
        f_types_are_compatible(param->next->next->type, condition, cf_ignore_qualifiers))
      return s;
  }
  return nullptr;
}

void settle_redeclared_builtins(il_scope* file_scope) {
  const auto source_name = [](const il_routine* r) { return r->has_external_name ? r->alt_name : r->name; };
  std::unordered_multimap<std::string_view, il_routine*> undefined;
  for (il_routine* r = file_scope->routines; r; r = r->next)
    if (r->is_referenced && !r->is_defined && !r->has_external_name && !r->alias_target && !r->alias_target_name &&
        r->special_kind == sfk_none && !r->builtin_function_kind)
      undefined.emplace(r->name, r);
  if (undefined.empty()) return;
  for (il_routine* r = file_scope->routines; r; r = r->next) {
    if (!is_builtin_routine(r) || !source_name(r)) continue;
    const auto [first, last] = undefined.equal_range(source_name(r));
    if (first != last && r->symbol) declare_lazybuiltin_remaining(r->symbol);        // the loop comes to them later
    for (auto own = first; own != last; ++own) {
      il_routine* declared = own->second;
      if (declared->builtin_function_kind || !f_types_are_compatible(r->type, declared->type, cf_unqualified_return))
        continue;
      declared->builtin_function_kind = r->builtin_function_kind;
      set_routine_link_name(r->name, declared);
    }
  }
}

void name_apart_from_builtins(il_scope* file_scope) {
  std::unordered_set<std::string_view> taken;
  for (const il_routine* r = file_scope->routines; r; r = r->next)
    if (is_builtin_routine(r) && r->is_referenced && r->name) taken.insert(r->name);
  const auto name_apart = [&](source_corresp* own) {
    if (!own->name || own->has_external_name) return;
    const bool is_looked_for = !strncmp(own->name, "__zor", 5) || !strncmp(own->name, "___", 3);      // by later phases
    if (!taken.count(own->name) && !is_looked_for) return;
    own->alt_name = own->name;
    own->name = copy_string_to_il(true, ("own." + std::string(own->name)).c_str());
    own->has_external_name = true;
  };
  for (il_routine* r = file_scope->routines; r; r = r->next)
    if (r->is_defined && !r->is_kernel && !is_builtin_routine(r) && (!is_cplusplus() || r->linkage == lk_c))
      name_apart(r);
  for (il_variable* v = file_scope->variables; v; v = v->next) name_apart(v);
}

// What SPIR leaves open until the program is loaded.
static void declare_spir_functions() {
  const auto declare = [](const std::string& name, il_type* result) {
    enter_opencl_builtin_nonoverloaded(name.c_str(), make_routine_type(result), bfk_other);
  };
  il_type* pointers[6];
  for (int space = 0; space < 6; ++space) {
    pointers[space] = make_pointer_type(
        make_qualified_type(integer_type(ik_char), address_space_qualifier(address_space_code(space))));
    declare("__spir_get_null_ptr" + std::to_string(space), pointers[space]);
  }
  declare("__spir_eventt_null", opencl_types.event_type);
  for (const char* name : {"__spir_opencl_version", "__spir_endian_little", "__spir_image_support"})
    declare(name, integer_type(ik_int));
  il_type* number = integer_type(ik_int);
  for (int to = 0; to < 6; ++to)
    for (int from = 0; from < 6; ++from)
      opencl_make_predefine_builtin(
          "__spir_memcpy", ("__spir_memcpy" + std::to_string(to) + "_" + std::to_string(from)).c_str(),
          make_routine_type(void_type(), {pointers[to], pointers[from], number, number, bool_type()}), bfk_other);
}

void declare_opencl_builtins_named(symbol_header* name) {
  if (!opencl_builtins.types_are_made) return opencl_builtins.early_names.push_back(name);
  if (scopes.scope_depth < 0) return;  // the source has ended
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  declare_rows_named(name);
  declare_conversion_named(name);
  switch_to_il_region(saved);
}

static void read_name(const std::string& name) {
  symbol_header* header;
  find_symbol(name.c_str(), uint32_t(name.size()), header);
}

static void declare_all_opencl_builtins() {
  for (const row_or_group& entry : bt::kRows)
    if (const char* name = entry.row.name) read_name(std::string(name, length_of_source_name(name)));
  std::vector<il_type*> types;
  opencl_builtin_types_for_code(bt::any, nullptr, types);
  for (il_type* type : types) {
    const std::string name = opencl_value_type_name(type);
    for (const char* saturation : {"_sat", ""})
      for (const char* rounding : kRoundings) read_name("convert_" + name + saturation + rounding);
    read_name("as_" + name);
  }
}

// For lists of what there is, and where programs can call functions by external names.
static bool wants_all_builtins() {
  return !opt.lazy_builtin_mode || !opt.overload_builtin_mode || !opt.table_builtin_mode ||
         !opt.remove_unneeded_entities || opt.list_macros;
}

void declare_opencl_builtins() {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  opencl_builtins.types_are_made = true;
  for (symbol_header* name : std::exchange(opencl_builtins.early_names, {})) declare_opencl_builtins_named(name);
  if (wants_all_builtins()) declare_all_opencl_builtins();
  if (opt.x86_simd_level == 9) {       // what a 256-bit register holds
    il_type* bytes = make_opencl_typedef("char32", integer_vector_type(ik_char, 32));
    enter_opencl_builtin_ellipsis("as_char32", make_routine_type(bytes), bfk_as);
  }
  if (opt.spir_mode) declare_spir_functions();
  bool is_gpu = opt.target_kind == 1 || opt.target_kind == 2 || opt.target_kind == 5 || opt.target_kind == 6;
  if (is_gpu) {
    il_type* type = make_routine_type(integer_type(ik_unsigned_long));
    enter_opencl_builtin_nonoverloaded("__zor_get_gpu_cycle_count", type, bfk_misc);
  } else {
    il_type* size = integer_type(target.size_t_int_kind);
    il_type *local = make_routine_type(void_pointer_in(as_local), {size}),
            *region = make_routine_type(void_pointer_in(as_region), {size});
    const auto enter = [](const char* name, il_type* type) {
      return enter_opencl_builtin_nonoverloaded(name, type, bfk_misc)->routine;
    };
    opencl_builtins.local_memory = enter("__zor_get_local_mem_addr", local);
    opencl_builtins.region_memory = enter("__zor_get_region_mem_addr", region);
    enter_opencl_builtin_nonoverloaded("debug_break", make_routine_type(void_type()), bfk_other);
  }
  switch_to_il_region(saved);
}

void declare_extension_builtins(opencl_extension extension) {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  bool is_wanted = false;
  for (const row_or_group& entry : bt::kRows) {
    if (!entry.row.name) is_wanted = entry.when == load::by_extension && entry.extension == extension;
    else if (is_wanted && is_known(entry.row))
      declare_row(entry.row, declares_first_alone(), load::by_extension);
  }
  extensions.rows[extension].enabled_as = ++extensions.enabled_so_far;
  switch_to_il_region(saved);
}

void declare_pending_pipe_builtins() {
  std::vector<il_type*>& packets = opencl_types.new_packet_types;
  if (packets.empty()) return;
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  bool is_wanted = false;
  for (const row_or_group& entry : bt::kRows) {
    if (!entry.row.name) is_wanted = entry.when != load::by_extension || extension_is_enabled(entry.extension);
    else if (is_wanted && entry.row.first >= 0 && entry.row.codes[entry.row.first] == bt::pipe && is_known(entry.row))
      declare_row(entry.row, false, load::eager);
  }
  opencl_types.packet_types.insert(opencl_types.packet_types.end(), packets.begin(), packets.end());
  packets.clear();
  switch_to_il_region(saved);
}

void list_opencl_builtins(FILE* out) {
  for (il_routine* routine = il.header.primary_scope->routines.first; routine; routine = routine->next)
    if (routine->symbol) declare_lazybuiltin_remaining(routine->symbol);
  for (il_routine* routine = il.header.primary_scope->routines.first; routine; routine = routine->next) {
    uint16_t kind = routine->builtin_function_kind;
    if (!routine->symbol || kind < bfk_first || kind > bfk_last) continue;
    text_output_control type;
    type_to_text(routine->type, type);
    fprintf(out, "%s %s %s\n", routine->symbol->header->name, routine->name, type.text.c_str());
  }
}

} // namespace fe
