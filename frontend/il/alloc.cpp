// Making IL records.
//
// A record is all zero but for what init_new sets. The hidden prefix in front of it says where it lies;
// records of the file scope of a secondary translation unit have one word more.
#include "frontend/il/alloc.h"

#include <cinttypes>
#include <cstring>
#include <new>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/constant.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/scopes/scope_stack.h"

namespace fe {
namespace {

void* alloc_entry(int32_t region, bool is_file_scope, bool is_primary, size_t size) {
  size_t slot = is_file_scope && !is_primary ? 2 * sizeof(il_entry_prefix) : sizeof(il_entry_prefix);
  char* memory = static_cast<char*>(alloc_in_region(region, slot + size));
  memset(memory, 0, slot + size);
  void* entry = memory + slot;
  il_entry_prefix& prefix = prefix_of(entry);
  prefix.is_file_scope = is_file_scope;
  prefix.is_secondary = !is_primary;
  prefix.made_while_lowering = il.new_entries_are_lowered;
  ++il.num_il_entry_prefixes_allocated;
  il.num_fs_orphan_pointers_allocated += is_file_scope;
  il.num_trans_unit_copy_address_pointers_allocated += is_file_scope && !is_primary;
  return entry;
}

enum record_region { CURRENT, FILE_SCOPE, PRIMARY };

void* alloc_record(il_entry_kind kind, record_region region, size_t size) {
  ++il.allocated[kind];
  switch (region) {
    case CURRENT: return alloc_il_entry(size);
    case FILE_SCOPE: return alloc_file_scope_il_entry(size);
    case PRIMARY: return alloc_in_primary_file_scope_region(size);
  }
  return nullptr;
}

// Start values other than zero.
template <class T> void init_new(T* record) {
  if constexpr (std::is_base_of_v<source_corresp, T>) init_source_corresp(record);
}
template <> void init_new(il_source_file* f) { f->last_seq = ~0u; }
template <> void init_new(il_seq_number_lookup_entry* e) { e->last_seq = ~0u; }
template <> void init_new(il_routine_type_supplement* s) {
  s->linkage = is_cplusplus() ? lk_cplusplus : lk_c;
  s->fixed_arg_count = -1;
}
template <> void init_new(il_class_type_supplement* s) { s->alignment_without_virtual_bases = 1; }
template <> void init_new(il_label* l) {
  init_source_corresp(l);
  l->is_local = true;
}
template <> void init_new(il_routine* r) {
  init_source_corresp(r);
  r->storage_class = sc_unspecified;
}
template <> void init_new(il_new_delete_supplement* s) { s->is_new = true; }
template <> void init_new(il_for_loop* l) { l->unroll_factor = -1; }

template <class T> T* make(il_entry_kind kind, record_region region) {
  T* record = static_cast<T*>(alloc_record(kind, region, sizeof(T)));
  init_new(record);
  return record;
}

// The fields that depend on the kind are a record's last.
template <class T> void clear_kind_part(T* record) {
  char* begin = reinterpret_cast<char*>(record->kind_part);
  memset(begin, 0, reinterpret_cast<char*>(record + 1) - begin);
}

} // namespace

#define FE_PLAIN(name, region) il_##name* alloc_##name() { return make<il_##name>(iek_##name, region); }
#define FE_OWN(name, region)
#define FE_TEXT(name, region)
#define FE_RECORD(name, region, allocator, title) FE_##allocator(name, region)
#include "frontend/il/records.def"
#undef FE_RECORD
#undef FE_PLAIN
#undef FE_OWN
#undef FE_TEXT

void* alloc_il_entry(size_t size) {
  return alloc_entry(il.curr_il_region, il.curr_il_region == il.file_scope_region_number, il.is_primary_trans_unit,
                     size);
}
void* alloc_file_scope_il_entry(size_t size) {
  return alloc_entry(il.file_scope_region_number, true, il.is_primary_trans_unit, size);
}
void* alloc_in_primary_file_scope_region(size_t size) { return alloc_entry(1, true, true, size); }

void* alloc_in_same_region_as(const void* entry, size_t size) {
  if (!entry) return alloc_file_scope_il_entry(size);
  if (!prefix_of(entry).is_file_scope) return alloc_il_entry(size);
  return prefix_of(entry).is_secondary ? alloc_file_scope_il_entry(size) : alloc_in_primary_file_scope_region(size);
}

void init_source_corresp(source_corresp* header) {
  *header = {};
  header->is_referenced = true;
}

// --- Types ---

void set_type_kind(il_type* type, type_kind kind) {
  type->kind = kind;
  clear_kind_part(type);
  switch (kind) {
    case tk_integer:
      type->integer_kind = ik_int;
      type->integer_supplement = alloc_integer_type_supplement();
      break;
    case tk_float: case tk_imaginary: case tk_complex:
      type->float_kind = fk_float;
      break;
    case tk_routine:
      type->routine_supplement = alloc_routine_type_supplement();
      break;
    case tk_class: case tk_struct: case tk_union:
      type->class_supplement = alloc_class_type_supplement();
      type->class_supplement->original_kind = kind;
      break;
    case tk_typeref:
      type->size = 0;
      type->alignment = 1;
      break;
    case tk_template_param:
      type->template_param_supplement = alloc_template_param_type_supplement();
      break;
    default:
      break;
  }
}

void init_type(il_type* type, type_kind kind) {
  *type = {};
  init_source_corresp(type);
  type->alignment = 1;
  type->is_incomplete = kind == tk_void || kind == tk_array || is_class_kind(kind);
  set_type_kind(type, kind);
}

il_type* alloc_type(type_kind kind) {
  auto* type = static_cast<il_type*>(alloc_record(iek_type, FILE_SCOPE, sizeof(il_type)));
  init_type(type, kind);
  return type;
}

void reset_class_type_to_declaration(il_type* type) {
  il_class_type_supplement* supplement = type->class_supplement;
  supplement->base_classes = nullptr;
  supplement->size_without_virtual_bases = supplement->vtbl_pointer_offset = 0;
  supplement->alignment_without_virtual_bases = 1;
  supplement->highest_virtual_function_number = 0;
  supplement->primary_base = nullptr;
  supplement->operator_delete_routine = nullptr;
  type->first_field = nullptr;
  type->has_const_member = type->has_volatile_member = type->has_mutable_member = false;
  type->is_empty_class = type->has_non_class_data = type->has_flexible_array_member = false;
  type->size = 0;
  type->alignment = 1;
  type->is_incomplete = true;
}

il_param_type* alloc_param_type(il_type* type) {
  auto* param = make<il_param_type>(iek_param_type, FILE_SCOPE);
  param->type = type;
  return param;
}

il_based_type_list_member* alloc_based_type_list_member(derivation_kind kind, il_type* base) {
  ++il.allocated[iek_based_type_list_member];
  auto* member =
      static_cast<il_based_type_list_member*>(alloc_in_same_region_as(base, sizeof(il_based_type_list_member)));
  member->derivation_kind = kind;
  return member;
}

// --- Constants ---

void set_constant_kind(il_constant* constant, constant_kind kind) {
  constant->kind = kind;
  clear_kind_part(constant);
  if (kind == ck_complex) constant->complex_value = alloc_internal_complex_value();
  if (kind == ck_address) constant->address_base_kind = abk_variable;
}

void init_constant(il_constant* constant, constant_kind kind) {
  *constant = {};
  init_source_corresp(constant);
  set_constant_kind(constant, kind);
}

il_constant* alloc_constant(constant_kind kind) {
  auto* constant = make<il_constant>(iek_constant, CURRENT);
  set_constant_kind(constant, kind);
  return constant;
}

il_constant* alloc_file_scope_constant(constant_kind kind) {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  il_constant* constant = alloc_constant(kind);
  switch_to_il_region(saved);
  return constant;
}

// --- Expressions ---

void set_expr_node_kind(il_expr_node* node, expr_node_kind kind) {
  node->kind = kind;
  clear_kind_part(node);
  switch (kind) {
    case enk_operation:
      node->op = eok_last;
      node->operation_class = kMixedOperationClass;
      break;
    case enk_new_delete: node->new_delete = alloc_new_delete_supplement(); break;
    case enk_gcnew: node->gcnew = alloc_gcnew_supplement(); break;
    case enk_throw: node->throw_supplement = alloc_throw_supplement(); break;
    case enk_condition: node->condition = alloc_condition_supplement(); break;
    case enk_sizeof: node->operand_is_type = true; break;
    case enk_builtin_operation: node->builtin_operation_kind = bok_last; break;
    default: break;
  }
}

il_expr_node* alloc_expr_node(expr_node_kind kind) {
  auto* node = make<il_expr_node>(iek_expr_node, CURRENT);
  set_expr_node_kind(node, kind);
  return node;
}

void set_dynamic_init_kind(il_dynamic_init* init, dynamic_init_kind kind) {
  init->kind = kind;
  init->constant_or_expr = nullptr;
  init->ctor_args = nullptr;
  init->is_value_init = false;
}

il_dynamic_init* alloc_dynamic_init(dynamic_init_kind kind) {
  auto* init = make<il_dynamic_init>(iek_dynamic_init, CURRENT);
  init->kind = kind;
  return init;
}

// --- Statements and scopes ---

void set_statement_kind(il_statement* statement, statement_kind kind) {
  statement->kind = kind;
  statement->expr = nullptr;
  clear_kind_part(statement);
  switch (kind) {
    case stmk_block: statement->block = alloc_block(); break;
    case stmk_for: statement->for_loop = alloc_for_loop(); break;
    case stmk_switch: statement->switch_descr = alloc_switch_stmt_descr(); break;
    case stmk_try_block: statement->try_supplement = alloc_try_supplement(); break;
    case stmk_microsoft_try: statement->microsoft_try = alloc_microsoft_try_supplement(); break;
    default: break;
  }
}

il_statement* alloc_statement(statement_kind kind) {
  auto* statement = make<il_statement>(iek_statement, CURRENT);
  set_statement_kind(statement, kind);
  return statement;
}

void set_scope_kind(il_scope* scope, scope_kind kind, void* assoc) {
  scope->kind = kind;
  scope->assoc = assoc;
}

il_scope* alloc_scope(scope_kind kind, int32_t number, void* assoc) {
  auto* scope = make<il_scope>(iek_scope, CURRENT);
  scope->number = number;
  scope->scope_stack_index = -1;
  set_scope_kind(scope, kind, assoc);
  return scope;
}

// Lifetimes are reused within a function: the scope that owns them keeps the free ones.
il_object_lifetime* alloc_object_lifetime(object_lifetime_kind kind) {
  bool in_file_scope = il.curr_il_region == il.file_scope_region_number;
  int32_t owner = in_file_scope ? 0 : scopes.function_scope_index;
  il_object_lifetime* lifetime = nullptr;
  if (owner >= 0 && owner <= scopes.scope_depth) {
    il_object_lifetime*& free = scopes.stack[owner].avail_object_lifetimes;
    if ((lifetime = free)) {
      free = lifetime->next;
      *lifetime = {};
    }
  }
  if (!lifetime) lifetime = make<il_object_lifetime>(iek_object_lifetime, CURRENT);
  lifetime->kind = kind;
  return lifetime;
}

// --- Entities and the small records ---

void init_variable(il_variable* variable) {
  *variable = {};
  init_source_corresp(variable);
  variable->storage_class = sc_unspecified;
  variable->is_new = true;
}

il_variable* alloc_variable(storage_class storage) {
  bool is_static = storage == sc_extern || storage == sc_static || storage == sc_unspecified;
  auto* variable =
      static_cast<il_variable*>(alloc_record(iek_variable, is_static ? FILE_SCOPE : CURRENT, sizeof(il_variable)));
  init_variable(variable);
  variable->storage_class = storage;
  return variable;
}

void set_routine_special_kind(il_routine* routine, special_function_kind kind) {
  routine->special_kind = kind;
}

il_namespace* alloc_namespace(bool is_alias) {
  auto* result = make<il_namespace>(iek_namespace, FILE_SCOPE);
  result->is_alias = is_alias;
  return result;
}

il_constructor_init* alloc_constructor_init(uint8_t kind) {
  auto* init = make<il_constructor_init>(iek_constructor_init, CURRENT);
  init->kind = kind;
  return init;
}

il_pragma* alloc_pragma(uint8_t kind) {
  ++il.allocated[iek_pragma];
  auto* pragma = static_cast<il_pragma*>(alloc_il_entry(sizeof(il_pragma)));
  pragma->pragma_kind = kind;
  return pragma;
}

il_decl_position_supplement* alloc_decl_position_supplement(bool in_file_scope) {
  return make<il_decl_position_supplement>(iek_decl_position_supplement, in_file_scope ? FILE_SCOPE : CURRENT);
}

il_template_arg* alloc_template_arg(template_arg_kind kind) {
  auto* arg = make<il_template_arg>(iek_template_arg, FILE_SCOPE);
  arg->kind = kind;
  return arg;
}

// --- Texts ---

const char* copy_counted_string_to_il(bool in_file_scope, const char* bytes, size_t count) {
  auto* copy = static_cast<char*>(in_file_scope ? alloc_file_scope_il_entry(count + 1) : alloc_in_region(0, count + 1));
  memcpy(copy, bytes, count);
  copy[count] = 0;
  return copy;
}

const char* copy_string_to_il(bool in_file_scope, const char* text) {
  return copy_counted_string_to_il(in_file_scope, text, strlen(text));
}

char* alloc_string_literal_text(size_t size) {
  il.allocated[iek_string_text] += size;
  return static_cast<char*>(alloc_file_scope_il_entry(size));
}

// --- Statistics ---

uint32_t print_il_table_use() {
  uint32_t total = 0;
  FILE* out = diag.debug_output_file;
  auto row = [&](const char* title, uint32_t count, uint32_t each) {
    fprintf(out, "%25s %8" PRIu32 " %8" PRIu32 " %8" PRIu32 "\n", title, count, each, count * each);
    total += count * each;
  };
  struct table { il_entry_kind kind; uint32_t each; const char* title; };
  static constexpr table kTables[] = {
#define FE_PLAIN(name) sizeof(il_##name)
#define FE_OWN(name) sizeof(il_##name)
#define FE_TEXT(name) 1
#define FE_RECORD(name, region, allocator, title) {iek_##name, FE_##allocator(name), title},
#include "frontend/il/records.def"
#undef FE_RECORD
#undef FE_PLAIN
#undef FE_OWN
#undef FE_TEXT
  };
  fprintf(out, "\nIL table use:\n%25s %8s %8s %8s\n", "Table", "Number", "Each", "Total");
  for (const table& t : kTables) {
    if (!t.title) continue;
    if (t.kind == iek_attribute) {     // after the records proper: the hidden words
      row("fs orphan pointers", il.num_fs_orphan_pointers_allocated, 4);
      row("trans. unit copy addr.", il.num_trans_unit_copy_address_pointers_allocated, 4);
      row("IL entry prefix", il.num_il_entry_prefixes_allocated, 4);
      fprintf(out, "%25s %8s %8s %8" PRIu32 " %s\n", "asm function bodies", "", "",
              il.asm_function_body_space_allocated, "");
    }
    row(t.title, il.allocated[t.kind], t.each);
  }
  fprintf(out, "%25s %8s %8s %8" PRIu32 "\n", "Total", "", "", total);
  return total;
}

uint32_t print_il_statistics() {
  uint32_t total = print_il_table_use();
  FILE* out = diag.debug_output_file;
  const constant_table& shared = shared_constants;
  auto row = [&](const char* title, uint32_t value) {
    fprintf(out, "%25s %8s %8s %8" PRIu32 " %s\n", title, "", "", value, "");
  };
  auto average = [&](const char* title, uint32_t sum, uint32_t count) {
    if (count) fprintf(out, "%25s %8s %8s %8.2f %s\n", title, "", "", double(sum) / count, "");
  };
  row("get_based_type_calls", cached_types.num_get_based_type_calls);
  row("num_shareable_constants", shared.num_shareable_constants);
  row("Percent of buckets used", shared.num_used_buckets * 100 / kSharedConstantBuckets);
  average("Avg non-empty bucket len", shared.num_shareable_constants, shared.num_used_buckets);
  row("num func shareable consts", shared.num_func_shareable_constants);
  row("Number of searches", shared.num_searches);
  average("Avg compares/search", shared.num_compares, shared.num_searches);
  return total;
}

const char* il_entry_kind_name(il_entry_kind kind) {
  switch (kind) {                      // the values have gaps
#define FE_ENTRY(value, name, text) case iek_##name: return text;
#include "frontend/il/entry_kinds.def"
#undef FE_ENTRY
    default: return "last";
  }
}

} // namespace fe
