// Symbols and the symbol table. Headers are interned: a name seen again gives the same header, which
// moves to the front of its bucket.
#include "frontend/symbols/symbol.h"

#include <cctype>
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/il/text.h"
#include "frontend/opencl/builtin.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/due_table.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

// Symbols and what belongs to them live as long as the run.
template <class T> T* alloc_permanent(uint32_t& count) {
  ++count;
  return new (alloc_in_region(0, sizeof(T))) T{};
}

symbol_header* make_header(const char* name, uint32_t length) {
  symbol_header* header = alloc_symbol_header();
  // An IL entry, since the entities of this name will point to it.
  auto* text = static_cast<char*>(alloc_in_primary_file_scope_region(length + 1));
  memcpy(text, name, length);
  symbols.name_bytes += length + 1;
  header->name = text;
  header->length = length;
  header->hash = hash_name(name, length);
  return header;
}

symbol_header* shared_header(symbol_header*& slot, const char* name) {
  if (!slot) slot = make_header(name, strlen(name));
  return slot;
}

} // namespace

const char* symbol_kind_name(symbol_kind kind) {
  static constexpr const char* kNames[] = {
      "keyword", "macro", "constant", "type", "class or struct", "union", "enum", "variable", "field",
      "static data member", "member function", "routine", "label", "undefined", "extern variable", "extern routine",
      "projection", "overloaded function", "parameter", "class template", "function template", "namespace",
      "namespace projection", "named address space", "property set", "last"};
  return kNames[kind < sk_last ? kind : sk_last];
}

uint8_t symbol_kind_name_space(symbol_kind kind) {
  enum : uint8_t { labels, tags, ordinary, macros, keywords, externs, members };
  switch (kind) {
    case sk_keyword: return keywords;
    case sk_macro: return macros;
    case sk_label: return labels;
    case sk_extern_variable: case sk_extern_routine: return externs;
    case sk_class_or_struct: case sk_union: case sk_enum: return is_cplusplus() ? ordinary : tags;
    case sk_field: case sk_static_data_member: case sk_member_function: return is_cplusplus() ? ordinary : members;
    default: return ordinary;
  }
}

// Eight bytes at a time, the last eight of a long name whole; a short name is one word, filled up with zeros.
uint32_t hash_name(const char* name, uint32_t length) {
  constexpr uint64_t kFactor = 0x9e3779b97f4a7c15;
  uint64_t hash = length, word = 0;
  auto mix = [&](const char* from, size_t count) {
    memcpy(&word, from, count);
    hash = (hash ^ word) * kFactor;
    hash ^= hash >> 32;
  };
  if (length <= 8) {
    mix(name, length);
  } else {
    const char* last = name + length - 8;
    for (; name < last; name += 8) mix(name, 8);
    mix(last, 8);
  }
  return uint32_t(hash);
}

symbol_header* alloc_symbol_header() { return alloc_permanent<symbol_header>(symbols.allocated.symbol_header); }

static void grow_symbol_table() {
  std::vector<symbol_header*> old(symbols.symbol_table.size() * 2);
  old.swap(symbols.symbol_table);
  for (symbol_header* header : old)
    while (header) {
      symbol_header* next = header->next_in_bucket;
      symbol_header*& bucket = symbols.symbol_table[header->hash & (symbols.symbol_table.size() - 1)];
      header->next_in_bucket = bucket;
      bucket = header;
      header = next;
    }
}

bool is_known_name(const char* name, uint32_t length) {
  const uint32_t hash = hash_name(name, length);
  const symbol_header* header = symbols.symbol_table[hash & (symbols.symbol_table.size() - 1)];
  while (header && (header->hash != hash || header->length != length || memcmp(header->name, name, length)))
    header = header->next_in_bucket;
  return header;
}

symbol* find_symbol(const char* name, uint32_t length, symbol_header*& header) {
  uint32_t hash = hash_name(name, length);
  symbol_header** bucket = &symbols.symbol_table[hash & (symbols.symbol_table.size() - 1)];
  ++symbols.num_searches;
  for (symbol_header** link = bucket; *link; link = &(*link)->next_in_bucket) {
    symbol_header* found = *link;
    ++symbols.num_compares;
    if (found->hash != hash || found->length != length || memcmp(found->name, name, length)) continue;
    *link = found->next_in_bucket;
    found->next_in_bucket = *bucket;
    *bucket = found;
    header = found;
    return found->symbols;
  }
  header = make_header(name, length);
  header->next_in_bucket = *bucket;
  *bucket = header;
  if (++symbols.names_in_table > symbols.symbol_table.size()) grow_symbol_table();
  if (opt.opencl_level) declare_opencl_builtins_named(header);
  return header->symbols;
}

symbol* alloc_symbol(symbol_kind kind, symbol_header* header, const source_position& position) {
  auto* s = alloc_permanent<symbol>(symbols.allocated.symbol);
  s->scope_number = -1;
  s->header = header ? header : error_symbol_header();
  s->position = position;
  s->first_seq = position.seq;
  s->first_column = position.column;
  s->type_may_differ = s->value_may_differ = scopes.instantiation_context >= 0;          // until more is known
  set_symbol_kind(s, kind);
  return s;
}

void set_symbol_kind(symbol* s, symbol_kind kind) {
  s->kind = kind;
  if (kind == sk_undefined) return;
  memset(s->kind_part, 0, reinterpret_cast<char*>(s + 1) - reinterpret_cast<char*>(s->kind_part));
  switch (kind) {
    case sk_class_or_struct: case sk_union:
      s->class_supplement = alloc_permanent<class_symbol_supplement>(symbols.allocated.class_symbol_supplement);
      break;
    case sk_enum: s->enum_supplement = alloc_permanent<enum_symbol_supplement>(symbols.allocated.enum_symbol_supplement); break;
    case sk_extern_variable: case sk_extern_routine: s->extern_descr = alloc_permanent<extern_symbol_descr>(symbols.allocated.extern_symbol_descr); break;
    case sk_projection: s->projection = alloc_permanent<projection_descr>(symbols.allocated.projection_descr); break;
    case sk_class_template: case sk_function_template: s->header->names_template = true; break;
    case sk_namespace:
      s->namespace_supplement = alloc_permanent<namespace_symbol_supplement>(symbols.allocated.namespace_symbol_supplement);
      break;
    default: break;
  }
}

symbol* scope_list_first_symbol_of_name(const scope_symbol_list& list, const symbol_header* header) {
  if (list.by_name == table_is_due) make_table_by_name(const_cast<scope_symbol_list&>(list));
  void** place = list.by_name ? hash_table_lookup(list.by_name, header, false) : nullptr;
  return place ? static_cast<symbol_header_lookup_entry*>(*place)->symbols : nullptr;
}

// --- Headers of names that no source text spells ---

symbol_header* error_symbol_header() { return shared_header(symbols.error_header, "<error>"); }
symbol_header* unnamed_tag_symbol_header() { return shared_header(symbols.unnamed_tag_header, "<unnamed>"); }
symbol_header* anonymous_parent_object_symbol_header() {
  return shared_header(symbols.anonymous_parent_object_header, "<unnamed>");
}
symbol_header* unnamed_field_symbol_header() { return shared_header(symbols.unnamed_field_header, "<unnamed>"); }
symbol_header* unnamed_namespace_symbol_header() {
  return shared_header(symbols.unnamed_namespace_header, "<unnamed>");
}

static constexpr const char* kOperatorTexts[] = {
    "",
#define FE_OPERATOR_NAME(kind, text, ...) text,
#include "frontend/symbols/operator_names.def"
#undef FE_OPERATOR_NAME
};

static_assert(std::string_view(kOperatorTexts[assignment_operator]) == "=");

uint8_t operator_kind_of_text(const char* text) {
  for (uint8_t kind = 1; kind < std::size(kOperatorTexts); ++kind)
    if (!strcmp(text, kOperatorTexts[kind])) return kind;
  return 0;
}

const char* operator_text(uint8_t operator_kind) { return kOperatorTexts[operator_kind]; }

symbol_header* opname_symbol_header(uint8_t operator_kind) {
  symbol_header*& slot = symbols.opname_symbol_table[operator_kind];
  if (slot) return slot;
  const char* text = kOperatorTexts[operator_kind];
  char name[24] = "operator";
  if (isalpha(static_cast<unsigned char>(text[0]))) strcat(name, " ");
  strcat(name, text);
  slot = make_header(name, strlen(name));
  slot->operator_kind = operator_kind;
  return slot;
}

symbol_header* destructor_symbol_header(const symbol_header* class_name) {
  std::string text = std::string("~") + class_name->name;
  symbol_header* header;
  find_symbol(text.c_str(), uint32_t(text.size()), header);
  return header;
}

symbol_header* conversion_symbol_header(il_type* type) {
  text_output_control text;
  text.expand_typedefs = !depends_on_error(type);  // `operator Number()` may be defined as `operator int()`
  text.text = "operator ";
  type_to_text(type, text);
  symbol_header* header;
  find_symbol(text.text.c_str(), uint32_t(text.text.size()), header);
  return header;
}

void add_to_dependent_type_fixup_list(il_type* incomplete, dependent_type_fixup_kind kind, il_type* type,
                                      const source_position& position) {
  traced t(5, "add_to_dependent_type_fixup_list");
  symbol* s = incomplete->symbol;
  if (!s) return;
  auto& fixups =
      s->kind == sk_enum ? s->enum_supplement->dependent_type_fixups : s->class_supplement->dependent_type_fixups;
  ++symbols.allocated.dependent_type_fixup;
  fixups.append(new (alloc_in_region(0, sizeof(dependent_type_fixup)))
                    dependent_type_fixup{nullptr, position, kind, type});
}

} // namespace fe
