// The bytes:
//     what records a new unit has; number of function bodies
//     records   of the file scope, then of each body (packed_records.h)
//     state     the rows of state.def, then what has containers in it: templates and their like, field by field
//     texts
#include "frontend/pch/snapshot.h"

#include <algorithm>
#include <memory>
#include <type_traits>
#include <utility>

#include "frontend/base/settings.h"
#include "frontend/classes/state.h"
#include "frontend/declarations/pack_alignment.h"
#include "frontend/declarations/pending_attributes.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/constant.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/opencl/builtin.h"
#include "frontend/opencl/kernel_info.h"
#include "frontend/opencl/kernel_rules.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/pch/packed_records.h"
#include "frontend/pch/visit.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/symbols/due_table.h"
#include "frontend/templates/state.h"

namespace fe {
namespace {

// --- Archives: each goes through state.def and the fields below ---

// Finds the records that are named.
struct pointer_finder {
  static constexpr bool loads = false, finds = true;
  std::vector<record_set::entry>& found;

  void bytes(const void*, size_t) {}
  void text(const char*&) {}
  void record(void*& pointer, uint8_t kind) {
    if (pointer) found.push_back({pointer, 1, kind});
  }
  void table(scope_symbol_list&) {}
};

struct state_saver {
  static constexpr bool loads = false, finds = false;
  const record_set& records;
  record_writer& writer;
  std::string state;

  void bytes(const void* value, size_t size) { state.append(static_cast<const char*>(value), size); }
  void text(const char*& text) { append_number(state, writer.place_of_text(text)); }
  void record(void*& pointer, uint8_t kind) { append_number(state, writer.number_of(pointer, kind, 1)); }
  void table(scope_symbol_list& list) { append_number(state, uint8_t(list.by_name != nullptr)); }
};

struct state_loader {
  static constexpr bool loads = true, finds = false;
  record_reader& records;
  byte_reader state;

  void bytes(void* value, size_t size) { memcpy(value, state.take(size), size); }
  void text(const char*& text) { text = records.text_at(state.number<uintptr_t>(), 0); }
  void record(void*& pointer, uint8_t kind) {
    const uintptr_t number = state.number<uintptr_t>();
    pointer = number ? records.find(number, kind, 1) : nullptr;
  }
  void table(scope_symbol_list& list) {
    list.by_name = state.number<uint8_t>() ? table_is_due : nullptr;
  }
};

// --- Fields ---

template <class A, class T> void keep(A& a, T& value) {
  if constexpr (std::is_pointer_v<T>) {
    using record = std::remove_cv_t<std::remove_pointer_t<T>>;
    static_assert(record_kind_of<record> != 0);
    a.record((void*&)value, record_kind_of<record>);
  } else if constexpr (std::is_array_v<T>) {
    for (auto& element : value) keep(a, element);
  } else {
    static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
    a.bytes(&value, sizeof value);
  }
}

template <class A> void keep(A& a, bool& value) {
  uint8_t byte = value;
  a.bytes(&byte, 1);
  if (byte > 1) throw_damaged();
  value = byte;
}
template <class A> void keep(A& a, const char*& text) { a.text(text); }
template <class A> void keep(A& a, source_position& at) { a.bytes(&at, sizeof at); }
template <class A> void keep(A& a, diag_state::message_control& control) {
  a.bytes(&control, sizeof control);
  if constexpr (A::loads) control.issued = false;        // this run hasn't said it
}
template <class A> void keep(A& a, opencl_extension_state::row& row) { a.bytes(&row, sizeof row); }

template <class A> void keep(A& a, const opencl_builtin_row*& row) {
  uint32_t number = A::loads ? 0 : opencl_builtin_row_number(row);
  a.bytes(&number, sizeof number);
  if constexpr (A::loads)
    if (!(row = opencl_builtin_row_of_number(number))) throw_damaged();
}

template <class A> void keep(A& a, diag_state::said& said) { a.bytes(&said, sizeof said); }

template <class A> uint32_t keep_count(A& a, size_t count) {
  if constexpr (A::loads) return a.state.count();
  uint32_t number = uint32_t(count);
  a.bytes(&number, sizeof number);
  return number;
}

template <class A> void keep(A& a, std::string& text) {
  const uint32_t length = keep_count(a, text.size());
  if constexpr (A::loads) text.assign(a.state.take(length), length);
  else a.bytes(text.data(), length);
}

template <class A, class T> void keep(A& a, std::vector<T>& elements) {
  const uint32_t count = keep_count(a, elements.size());
  if constexpr (A::loads) elements.assign(count, T{});
  for (T& element : elements) keep(a, element);
}

bool comes_before(const std::string& a, const std::string& b) { return a < b; }
bool comes_before(const symbol_header* a, const symbol_header* b) { return strcmp(a->name, b->name) < 0; }

// Sets and maps, in an order that doesn't depend on addresses.
template <class A, class Container, class Element> void keep_all(A& a, Container& container, Element* element) {
  const uint32_t count = keep_count(a, container.size());
  if constexpr (A::loads) {
    container.clear();
    for (uint32_t i = 0; i < count; ++i) {
      Element e{};
      keep(a, e);
      container.insert(std::move(e));
    }
  } else {
    std::vector<Element> sorted(container.begin(), container.end());
    auto key = [](const Element& e) -> const auto& {
      if constexpr (std::is_same_v<Element, std::string>) return e;
      else return e.first;
    };
    std::sort(sorted.begin(), sorted.end(), [&](auto& x, auto& y) { return comes_before(key(x), key(y)); });
    for (Element& e : sorted) keep(a, e);
  }
  (void)element;
}
template <class A, class K, class V> void keep(A& a, std::pair<K, V>& pair) {
  keep(a, pair.first);
  keep(a, pair.second);
}
template <class A> void keep(A& a, std::set<std::string>& set) { keep_all(a, set, (std::string*)nullptr); }
template <class A> void keep(A& a, std::unordered_set<std::string>& set) { keep_all(a, set, (std::string*)nullptr); }
template <class A, class K, class V> void keep(A& a, std::map<K, V>& map) {
  keep_all(a, map, (std::pair<K, V>*)nullptr);
}
template <class A, class K, class V> void keep(A& a, std::unordered_map<K, V>& map) {
  keep_all(a, map, (std::pair<K, V>*)nullptr);
}

template <class A, class T> void keep(A& a, il_list<T>& list) {
  keep(a, list.first);
  keep(a, list.last);
}
template <class A> void keep(A& a, orphaned_list (&lists)[iek_last]) {
  for (int kind = 1; kind < iek_last; ++kind) {
    a.record(lists[kind].first, uint8_t(kind));
    a.record(lists[kind].last, uint8_t(kind));
  }
}
template <class A> void keep(A& a, scope_symbol_list& list) {
  keep(a, list.first);
  keep(a, list.last);
  a.table(list);
}

// Records whose members are all kept, in their order. A list that lacks one doesn't compile.
#define FE_KEEP_ALL(record, ...)                    \
  template <class A> void keep(A& a, record& all) { \
    auto& [__VA_ARGS__] = all;                      \
    keep_each(a, __VA_ARGS__);                      \
  }
template <class A, class... T> void keep_each(A& a, T&... members) { (keep(a, members), ...); }

FE_KEEP_ALL(include_history, is_guarded, is_once, guard_is_ifndef, guard_macro)
FE_KEEP_ALL(pack_state::entry, name, alignment)
FE_KEEP_ALL(for_scope_state::entry, label, saved)
FE_KEEP_ALL(scope_stack_state::inline_reference, routine, position, is_static_variable)
FE_KEEP_ALL(needed_instance, symbol, at, depth)
FE_KEEP_ALL(class_state::implicit_function, routine, needed_at)
FE_KEEP_ALL(class_state::waiting_copy, copy, original, needed_at)
FE_KEEP_ALL(KernelInfo, reqdWorkGroupSize, hasReqdWorkGroupSize, workGroupSizeHint, hasWorkGroupSizeHint,
            reqdWorkRegionSize, wavesPerSimdHint, hasWavesPerSimdHint, vecTypeHint, vecTypeHintSigned, hasVecTypeHint,
            maxConstantSizes, coarse, localVariableNames, regionVariableNames, localMemorySize, regionMemorySize)

template <class A> void keep(A& a, attribute_state::alias& alias) {
  auto& [entity, kind, target, position] = alias;
  keep(a, kind);
  a.record((void*&)entity, kind);
  keep(a, target);
  keep(a, position);
}

// --- Templates ---

FE_KEEP_ALL(token_cache, first, last)
FE_KEEP_ALL(declarator_params, ids, scope_number, symbols, has_unnamed, is_identifier_list)
FE_KEEP_ALL(waiting_function, routine, class_type, position, params, body, pack_alignment)

// A parameter's symbol leads back to what the declarator knows of it.
void link_parameters(declarator_params& params) {
  for (param_id* id = params.ids; id; id = id->next)
    if (id->symbol && id->symbol->kind == sk_parameter) id->symbol->parameter = id;
}

// Those that still wait.
template <class A> void keep(A& a, std::deque<waiting_function>& functions) {
  std::vector<waiting_function> waiting;
  for (const waiting_function& f : functions)
    if (f.routine) waiting.push_back(f);
  keep(a, waiting);
  if constexpr (A::loads)
    for (const waiting_function& f : waiting) {
      functions.push_back(f);
      templates.member_bodies[f.routine] = &functions.back();
      link_parameters(functions.back().params);
    }
}

template <class A> void keep(A& a, template_param& param) {
  auto& [kind, name, position, is_pack, has_default, own, type, type_tokens, default_arg, default_names] = param;
  keep_each(a, kind, name.header, name.position, position, is_pack, has_default, own, type, type_tokens, default_arg,
            default_names);
}
FE_KEEP_ALL(outside_member::qualifier, name, args)
FE_KEEP_ALL(outside_member, outer, inner, path, tokens, is_class, is_specialization, pack_alignment)
FE_KEEP_ALL(qualified_pattern, qualifier, name)
FE_KEEP_ALL(template_symbol_supplement::friend_member, path, of)
FE_KEEP_ALL(template_text, outer_params, params, tokens, in_class, pack_alignment, pragmas)

// Sets of records that others list, too, in the order of these.
template <class A, class Set> void keep_listed(A& a, Set& set) {
  if constexpr (!A::finds) {
    std::vector<typename Set::value_type> all(set.begin(), set.end());
    if constexpr (!A::loads)
      std::sort(all.begin(), all.end(),
                [&](auto* x, auto* y) { return a.records.number_of(x) < a.records.number_of(y); });
    keep(a, all);
    if constexpr (A::loads) set.insert(all.begin(), all.end());
  }
}

template <class A> void keep_object(A& a, template_symbol_supplement& t) {
  keep(a, static_cast<template_text&>(t));
  keep(a, t.symbol);
  keep(a, t.entity);
  keep(a, t.position);
  keep(a, t.gnu_attributes);
  keep(a, t.class_kind);
  keep(a, t.is_interface);
  keep(a, t.is_alias);
  keep(a, t.is_stand_in);
  keep(a, t.stand_in_position);
  keep(a, t.is_variadic);
  keep(a, t.is_specialized);
  keep(a, t.visibility);
  keep(a, t.head_attributes);
  keep(a, t.ms_attributes);
  std::unordered_set<template_instance*> instances;
  for (auto& [hash, instance] : t.instances) instances.insert(instance);
  keep_listed(a, instances);
  if constexpr (A::loads)
    for (template_instance* instance : instances) t.instances.emplace(0, instance);
  keep_listed(a, t.befriending_classes);
  keep(a, t.partial_specializations);
  keep(a, t.primary);
  keep(a, t.pattern_args);
  keep(a, t.pattern_tokens);
  keep(a, t.own_class);
  keep(a, t.checked_class);
  keep(a, t.compared_class);
  keep(a, t.defined_members);
  keep(a, t.outside_members);
  keep(a, t.outside_specializations);
  keep(a, t.friend_members);
  keep(a, t.definition);
  keep(a, t.pattern);
  keep(a, t.special_kind);
  keep(a, t.access);
  keep(a, t.is_static);
  keep(a, t.is_inline);
}

FE_KEEP_ALL(kept_parameter, name, type, storage, position)
template <class A> void keep_object(A& a, kept_body& body) {
  auto& [tokens, name_position, parameters, place, pack_alignment, headers, said] = body;
  keep_each(a, tokens, name_position, parameters, place, pack_alignment, headers, said);
}

template <class A> void keep_object(A& a, void* object, uint8_t kind) {
  if (kind == rk_kept_body) keep_object(a, *static_cast<kept_body*>(object));
  else keep_object(a, *static_cast<template_symbol_supplement*>(object));
}

// Arguments can name templates that are loaded after those that they are for.
void hash_instances() {
  for (template_symbol_supplement& t : templates.all)
    for (const auto& [hash, instance] : std::exchange(t.instances, {}))
      t.instances.emplace(hash_template_args(instance->args), instance);
}

// Function bodies, each in its own memory region.
constexpr uint32_t kFirstBody = 2;

void keep_bodies(pointer_finder&) {}
void keep_bodies(state_saver& a) {
  const uint32_t count = keep_count(a, regions.table.size() - kFirstBody);
  for (uint32_t region = kFirstBody; region < kFirstBody + count; ++region) {
    il_scope* scope = regions.table[region].scope;
    bool is_read_later = a.writer.is_in_body(scope);
    keep(a, is_read_later);
    if (!is_read_later) keep(a, scope);
  }
}
void keep_bodies(state_loader& a) {
  const uint32_t end = kFirstBody + keep_count(a, 0);
  uint32_t body = 0;
  for (uint32_t region = kFirstBody; region < end; ++region) {
    if (region == regions.table.size()) check_for_done_with_memory_region(new_memory_region());
    bool is_read_later = false;
    keep(a, is_read_later);
    if (is_read_later) regions.table[region].unread_body = ++body;
    else keep(a, regions.table[region].scope);
  }
}

template <class A> void keep_state(A& a) {
#define FE_STATE(variable) keep(a, variable);
#include "frontend/pch/state.def"
#undef FE_STATE
  keep_bodies(a);
}

void add_records_of_file_scope(record_set& records, const std::vector<bool>& read_at_once) {
  std::vector<record_set::entry> found;
  pointer_finder finder{found};
  keep_state(finder);
  for (size_t region = 0; region < read_at_once.size(); ++region)
    if (read_at_once[region]) found.push_back({regions.table[region].scope, 1, iek_scope});
  for (const record_set::entry& e : found) records.add(e.record, e.kind, e.count);
  records.add_all_within(0);
}

bool has_classes(const il_scope* scope) {
  for (const il_type* type = scope->types; type; type = type->next)
    if (is_class_kind(type->kind)) return true;
  for (const il_scope* nested = scope->nested_scopes; nested; nested = nested->next)
    if (has_classes(nested)) return true;
  return false;
}

// Finds all records: those of the file scope, then those of each body, and where each group ends. Some bodies count as
// part of the file scope: those with classes, so that who visits all classes need not ask for the other bodies, and
// those that others lead into.
std::vector<uint32_t> find_groups(const record_set& of_new_unit, record_set& records) {
  std::vector<bool> read_at_once(regions.table.size());
  for (size_t region = kFirstBody; region < regions.table.size(); ++region)
    if (const il_scope* body = regions.table[region].scope) read_at_once[region] = has_classes(body);
  while (true) {
    records = of_new_unit;
    add_records_of_file_scope(records, read_at_once);
    std::vector<uint32_t> ends{uint32_t(records.entries.size())};
    std::vector<size_t> bodies{0};       // their regions
    bool again = false;
    for (size_t region = kFirstBody; region < regions.table.size(); ++region) {
      const uint32_t first = ends.back();
      if (!records.add(regions.table[region].scope, iek_scope)) continue;
      records.add_all_within(first);
      ends.push_back(uint32_t(records.entries.size()));
      bodies.push_back(region);
      const auto note_other_body = [&](void** place, pointer_form form, uint8_t, uint64_t) {
        const uint32_t to = is_record(form) ? records.number_of(*place) : 0;
        if (to > first || to <= ends[0]) return;
        const size_t body = std::lower_bound(ends.begin(), ends.end(), to) - ends.begin();
        read_at_once[bodies[body]] = again = true;
      };
      for (uint32_t i = first; i < ends.back(); ++i) {
        const record_set::entry& e = records.entries[i];
        if (e.kind == iek_class_type_supplement || is_object(e.kind)) read_at_once[region] = again = true;
        else visit_pointers_of(e.record, e.kind, note_other_body);
      }
    }
    if (!again) return ends;
  }
}

} // namespace

void append_pointers_of_object(void* object, uint8_t kind, std::vector<record_set::entry>& found) {
  pointer_finder finder{found};
  keep_object(finder, object, kind);
}

void* new_object(uint8_t kind) {
  if (kind == rk_kept_body) return &classes.kept_bodies.emplace_back();
  return &templates.all.emplace_back();
}

record_set records_of_new_unit() {
  record_set records;
  add_records_of_file_scope(records, {});
  return records;
}

bool save_unit(const record_set& of_new_unit, std::string& bytes, std::string& reason) {
  read_all_bodies();
  record_set records;
  const std::vector<uint32_t> ends = find_groups(of_new_unit, records);
  record_writer writer(records, ends);
  state_saver saver{records, writer, {}};
  keep_state(saver);
  for (int kind = rk_last_record + 1; kind < rk_last; ++kind)
    for (const record_set::entry& e : records.entries)
      if (e.kind == kind) keep_object(saver, e.record, e.kind);
  if (writer.names_unknown_record) {
    reason = "unknown pointer in the state";
    return false;
  }
  if (!writer.append_groups(of_new_unit, bytes, reason)) return false;
  append_number(bytes, uint64_t(saver.state.size()));
  bytes += saver.state;
  bytes += writer.texts += '\0';
  return true;
}

bool load_unit(byte_reader in, const record_set& of_new_unit) {
  auto reader = std::make_unique<record_reader>();
  if (!reader->begin(in, of_new_unit)) return false;
  state_loader loader{*reader, in.part(in.number<uint64_t>())};
  reader->set_texts(in);
  reader->read_file_scope();
  keep_state(loader);
  for (int kind = rk_last_record + 1; kind < rk_last; ++kind)
    for (void* object : reader->known(kind)) keep_object(loader, object, kind);
  hash_instances();
  if (loader.state.left()) throw_damaged();
  reader->check_regions();
  regions.unread_bodies = std::move(reader);
  if (!opt.remove_unneeded_entities) read_all_bodies();  // each is part of the program
  return true;
}

} // namespace fe
