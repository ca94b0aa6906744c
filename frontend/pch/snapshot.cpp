// The bytes:
//     number of records, of those that a new unit has; their kinds; for those that stand in a row, how many there are
//     size of the records in memory; sizes of the three parts that follow
//     records   as in memory, with numbers for pointers. Two thirds of them are zero, and left out: see pack()
//     state     the rows of state.def, then what has containers in it: templates and their like, field by field
//     texts
#include "frontend/pch/snapshot.h"

#include <algorithm>
#include <string_view>
#include <type_traits>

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
#include "frontend/pch/visit.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/symbols/due_table.h"
#include "frontend/templates/state.h"

namespace fe {
namespace {

constexpr bool stands_in_row(uint8_t kind) { return kind == rk_macro_param || kind == rk_replacement_item; }
constexpr uint64_t round_up(uint64_t size) { return (size + 7) & ~uint64_t(7); }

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
  std::string state, texts;
  std::unordered_map<const char*, uint64_t> known_texts; // texts that end with a zero byte: their places
  std::unordered_map<std::string_view, uint64_t> known_bytes;  // and others: a token's text comes again and again
  bool names_unknown_record = false;

  void bytes(const void* value, size_t size) { state.append(static_cast<const char*>(value), size); }
  void text(const char*& text) { append_number(state, place_of_text(text)); }
  void record(void*& pointer, uint8_t kind) { append_number(state, number_of(pointer, kind, 1)); }
  void table(scope_symbol_list& list) { append_number(state, uint8_t(list.by_name != nullptr)); }

  uintptr_t number_of(const void* pointer, uint8_t kind, uint64_t count) {
    if (!pointer || !count) return 0;
    const uint32_t number = records.number_of(pointer);
    names_unknown_record |= !number || !records.entries[number - 1].is(kind, count);
    return number;
  }
  uintptr_t place_of_text(const char* text) {            // from 1 on; 0: null
    if (!text) return 0;
    auto [known, is_new] = known_texts.try_emplace(text, texts.size() + 1);
    if (is_new) texts.append(text, strlen(text) + 1);
    return uintptr_t(known->second);
  }
  uintptr_t place_of_bytes(const char* bytes, uint64_t count) {
    if (!bytes) return 0;
    auto [known, is_new] = known_bytes.try_emplace(std::string_view(bytes, count), texts.size() + 1);
    if (is_new) texts.append(bytes, count) += '\0';
    return uintptr_t(known->second);
  }
};

// Where the records of a file lie. Looking one up is what takes most of the time, so it touches little memory.
class record_places {
 public:
  uint32_t total = 0, of_new_unit = 0;
  const record_set::entry* known = nullptr;              // those of the new unit
  char* bytes = nullptr;                                 // all of them, as the file has them

  void reserve(uint32_t count) {         // in a region, whose large pages cost less than many small ones
    places_ = static_cast<uint64_t*>(alloc_in_region(0, (uint64_t(count) + 1) * sizeof(uint64_t)));
    places_[0] = 0;
  }
  void add(uint32_t number, void* record, uint8_t kind, uint32_t count) {
    places_[number] = uint64_t(kind) << kKindShift | reinterpret_cast<uintptr_t>(record);
    if (stands_in_row(kind)) rows_.push_back({number, count});
  }
  uint8_t kind_of(uint32_t number) const { return uint8_t(places_[number] >> kKindShift); }
  char* record(uint32_t number) const {
    return reinterpret_cast<char*>(uintptr_t(places_[number] & ((uint64_t(1) << kKindShift) - 1)));
  }
  uint32_t count_of(uint32_t number) const {
    if (!stands_in_row(kind_of(number))) return 1;
    return std::lower_bound(rows_.begin(), rows_.end(), std::make_pair(number, 0u))->second;
  }
  void* find(uintptr_t number, uint8_t kind, uint64_t count) const {
    if (number > total) throw_damaged();
    const uint64_t place = places_[number] ^ uint64_t(kind) << kKindShift;
    if (place >> kKindShift || (stands_in_row(kind) && count_of(uint32_t(number)) != count)) throw_damaged();
    return reinterpret_cast<void*>(uintptr_t(place));
  }

 private:
  [[noreturn]] static void throw_damaged() { throw damaged_precompiled_header{}; }

  static constexpr unsigned kKindShift = 56;             // addresses have fewer bits
  uint64_t* places_ = nullptr;                           // by number, from 1 on: kind and address
  std::vector<std::pair<uint32_t, uint32_t>> rows_;      // numbers of those that stand in a row, and how many they are
};

struct state_loader {
  static constexpr bool loads = true, finds = false;
  byte_reader state;
  const char* texts;
  uint64_t text_size;
  record_places records;
  int32_t last_body_region = 0;

  void bytes(void* value, size_t size) { memcpy(value, state.take(size), size); }
  void text(const char*& text) { text = text_at(state.number<uintptr_t>(), 0); }
  void record(void*& pointer, uint8_t kind) { pointer = record_of(state.number<uintptr_t>(), kind, 1); }
  void table(scope_symbol_list& list) {
    list.by_name = state.number<uint8_t>() ? table_is_due : nullptr;
  }

  void* record_of(uintptr_t number, uint8_t kind, uint64_t count) const {
    return number ? records.find(number, kind, count) : nullptr;
  }
  const char* text_at(uintptr_t place, uint64_t count) const {   // all texts end with a zero byte
    if (!place) return nullptr;
    if (place > text_size || count > text_size - place) throw damaged_precompiled_header{};
    return texts + place - 1;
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
  if (byte > 1) throw damaged_precompiled_header{};
  value = byte;
}
template <class A> void keep(A& a, const char*& text) { a.text(text); }
template <class A> void keep(A& a, source_position& at) { a.bytes(&at, sizeof at); }
template <class A> void keep(A& a, diag_state::message_control& control) { a.bytes(&control, sizeof control); }
template <class A> void keep(A& a, opencl_extension_state::row& row) { a.bytes(&row, sizeof row); }

template <class A> void keep(A& a, const opencl_builtin_row*& row) {
  uint32_t number = A::loads ? 0 : opencl_builtin_row_number(row);
  a.bytes(&number, sizeof number);
  if constexpr (A::loads)
    if (!(row = opencl_builtin_row_of_number(number))) throw damaged_precompiled_header{};
}

template <class A> void keep(A& a, diag_state::said& said) { a.bytes(&said, sizeof said); }
template <class A> void keep(A& a, std::tuple<uint32_t, uint16_t, uint16_t>& said) {
  keep(a, std::get<0>(said));
  keep(a, std::get<1>(said));
  keep(a, std::get<2>(said));
}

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
template <class A> void keep(A& a, include_history& history) {
  keep(a, history.is_guarded);
  keep(a, history.is_once);
  keep(a, history.guard_is_ifndef);
  keep(a, history.guard_macro);
}
template <class A> void keep(A& a, pack_state::entry& entry) {
  keep(a, entry.name);
  keep(a, entry.alignment);
}
template <class A> void keep(A& a, attribute_state::alias& alias) {
  keep(a, alias.kind);
  a.record((void*&)alias.entity, alias.kind);
  keep(a, alias.target);
  keep(a, alias.position);
}
template <class A> void keep(A& a, scope_stack_state::inline_reference& reference) {
  keep(a, reference.routine);
  keep(a, reference.position);
  keep(a, reference.is_static_variable);
}
template <class A> void keep(A& a, needed_instance& needed) {
  keep(a, needed.symbol);
  keep(a, needed.at);
}
template <class A> void keep(A& a, class_state::implicit_function& function) {
  keep(a, function.routine);
  keep(a, function.needed_at);
}
template <class A> void keep(A& a, class_state::waiting_copy& waiting) {
  keep(a, waiting.copy);
  keep(a, waiting.original);
}
template <class A> void keep(A& a, std::set<std::tuple<uint32_t, uint16_t, uint16_t>>& set) {
  std::vector<std::tuple<uint32_t, uint16_t, uint16_t>> all(set.begin(), set.end());
  keep(a, all);
  set.insert(all.begin(), all.end());
}
template <class A> void keep(A& a, KernelInfo& info) {
  keep(a, info.reqdWorkGroupSize);
  keep(a, info.hasReqdWorkGroupSize);
  keep(a, info.workGroupSizeHint);
  keep(a, info.hasWorkGroupSizeHint);
  keep(a, info.reqdWorkRegionSize);
  keep(a, info.wavesPerSimdHint);
  keep(a, info.hasWavesPerSimdHint);
  keep(a, info.vecTypeHint);
  keep(a, info.vecTypeHintSigned);
  keep(a, info.hasVecTypeHint);
  keep(a, info.maxConstantSizes);
  keep(a, info.coarse);
  keep(a, info.localVariableNames);
  keep(a, info.regionVariableNames);
  keep(a, info.localMemorySize);
  keep(a, info.regionMemorySize);
}

// --- Templates ---

template <class A> void keep(A& a, token_cache& tokens) {
  keep(a, tokens.first);
  keep(a, tokens.last);
}

// A parameter's symbol leads back to what the declarator knows of it.
void link_parameters(declarator_params& params) {
  for (param_id* id = params.ids; id; id = id->next)
    if (id->symbol && id->symbol->kind == sk_parameter) id->symbol->parameter = id;
}

template <class A> void keep(A& a, waiting_function& f) {
  keep(a, f.routine);
  keep(a, f.class_type);
  keep(a, f.position);
  keep(a, f.params.ids);
  keep(a, f.params.scope_number);
  keep(a, f.params.symbols);
  keep(a, f.params.has_unnamed);
  keep(a, f.params.is_identifier_list);
  keep(a, f.body);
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
  keep(a, param.kind);
  keep(a, param.name.header);
  keep(a, param.name.position);
  keep(a, param.position);
  keep(a, param.is_pack);
  keep(a, param.has_default);
  keep(a, param.own);
  keep(a, param.type);
  keep(a, param.type_tokens);
  keep(a, param.default_arg);
}
template <class A> void keep(A& a, outside_member& member) {
  keep(a, member.params);
  keep(a, member.inner);
  keep(a, member.tokens);
  keep(a, member.is_class);
}
template <class A> void keep(A& a, template_text& text) {
  keep(a, text.outer_params);
  keep(a, text.params);
  keep(a, text.tokens);
  keep(a, text.in_class);
}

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
  keep(a, t.is_alias);
  keep(a, t.is_stand_in);
  keep(a, t.stand_in_position);
  keep(a, t.is_variadic);
  std::unordered_set<template_instance*> instances;
  for (auto& [hash, instance] : t.instances) instances.insert(instance);
  keep_listed(a, instances);
  if constexpr (A::loads)
    for (template_instance* instance : instances) t.instances.emplace(hash_template_args(instance->args), instance);
  keep_listed(a, t.befriending_classes);
  keep(a, t.partial_specializations);
  keep(a, t.primary);
  keep(a, t.pattern_args);
  keep(a, t.pattern_tokens);
  keep(a, t.own_class);
  keep(a, t.checked_class);
  keep(a, t.outside_members);
  keep(a, t.definition);
  keep(a, t.pattern);
  keep(a, t.special_kind);
  keep(a, t.access);
  keep(a, t.is_static);
}

template <class A> void keep(A& a, kept_parameter& parameter) {
  keep(a, parameter.name);
  keep(a, parameter.type);
  keep(a, parameter.storage);
  keep(a, parameter.position);
}
template <class A> void keep_object(A& a, kept_body& body) {
  keep(a, body.tokens);
  keep(a, body.name_position);
  keep(a, body.parameters);
  keep(a, body.said);
}

template <class A> void keep_object(A& a, void* object, uint8_t kind) {
  if (kind == rk_kept_body) keep_object(a, *static_cast<kept_body*>(object));
  else keep_object(a, *static_cast<template_symbol_supplement*>(object));
}

void* new_object(uint8_t kind) {
  if (kind == rk_kept_body) return &classes.kept_bodies.emplace_back();
  return &templates.all.emplace_back();
}

// Function bodies, each in its own memory region.
template <class A> void keep_bodies(A& a) {
  constexpr uint32_t kFirst = 2;
  const uint32_t end = kFirst + keep_count(a, regions.table.size() - kFirst);
  for (uint32_t region = kFirst; region < end; ++region) {
    if constexpr (A::loads)
      if (region == regions.table.size()) check_for_done_with_memory_region(new_memory_region());
    keep(a, regions.table[region].scope);
  }
}

template <class A> void keep_state(A& a) {
#define FE_STATE(variable) keep(a, variable);
#include "frontend/pch/state.def"
#undef FE_STATE
  keep_bodies(a);
}

// --- Packing ---

// Eight words of four bytes at a time: a byte that tells which of them aren't zero, and these.
constexpr uint64_t kWord = sizeof(uint32_t), kGroup = 8 * kWord;

// Takes whole groups from the front of `records`.
void pack(std::string& records, std::string& packed) {
  uint64_t group = 0;
  for (; group + kGroup <= records.size(); group += kGroup) {
    char words[1 + kGroup] = {}, *end = words + 1;
    for (int word = 0; word < 8; ++word) {
      uint32_t value;
      memcpy(&value, &records[group + word * kWord], kWord);
      if (!value) continue;
      words[0] |= char(1 << word);
      memcpy(end, &value, kWord);
      end += kWord;
    }
    packed.append(words, end);
  }
  records.erase(0, group);
}

// Goes from record to record, while these are at hand for whoever reads them next. Behind the last there is room for a
// group.
struct unpacker {
  const char *from, *end;
  char* to;

  void unpack_until(const char* place) {
    for (; to < place; to += kGroup) {
      if (uint64_t(end - from) <= kGroup) throw damaged_precompiled_header{};
      const uint32_t mask = uint8_t(*from++);
#pragma GCC unroll 8
      for (int word = 0; word < 8; ++word) {             // without jumps, which nothing could predict
        const uint32_t is_kept = mask >> word & 1;
        uint32_t value;
        memcpy(&value, from, kWord);
        value &= -is_kept;
        memcpy(to + kWord * word, &value, kWord);
        from += kWord * is_kept;
      }
    }
  }
};

// --- Records ---

// Values of a run that its own records keep: __DATE__ and its like.
bool stays_as_it_is(const record_set::entry& e) {
  return e.kind == rk_macro_def && static_cast<const macro_def*>(e.record)->no_pch;
}

char* start_of(const record_set::entry& e) { return static_cast<char*>(e.record) - layout_of(e.kind).prefix; }
uint64_t size_of(const record_set::entry& e) {
  const record_layout layout = layout_of(e.kind);
  return layout.prefix + uint64_t(layout.size) * e.count;
}

// A pointer that no table lists would lead nowhere in another run.
bool has_unlisted_pointer(const char* bytes, uint64_t size, const record_set& records) {
  if (sizeof(void*) < 8) return false;                   // there, numbers look like addresses
  for (uint64_t at = 0; at + sizeof(void*) <= size; at += sizeof(void*)) {
    uintptr_t value;
    memcpy(&value, bytes + at, sizeof value);
    if (value > records.entries.size() && records.number_of(reinterpret_cast<const void*>(value))) return true;
  }
  return false;
}

// Between fields lies what was there before, and the same unit has to give the same file.
void clear_padding(void* record, uint8_t kind) {
  switch (kind) {
#define FE_EACH(name) case iek_##name: __builtin_clear_padding(static_cast<il_##name*>(record)); break;
#include "frontend/il/each_record.def"
#define FE_FIELDS(name) case rk_##name: __builtin_clear_padding(static_cast<name*>(record)); break;
#include "frontend/pch/fields.def"
    default: break;
  }
}

bool save_record(const record_set::entry& e, state_saver& saver, std::string& bytes, std::string& reason) {
  for (uint32_t n = 0; n < e.count; ++n)
    clear_padding(static_cast<char*>(e.record) + n * layout_of(e.kind).size, e.kind);
  const char* start = start_of(e);
  const uint64_t size = size_of(e), offset = bytes.size();
  bytes.append(start, size);
  bytes.resize(round_up(bytes.size()));
  const auto save = [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
    uintptr_t number = 0;
    switch (form) {
      case pointer_form::RECORD: number = saver.number_of(*place, kind, count); break;
      case pointer_form::TEXT: number = saver.place_of_text(static_cast<const char*>(*place)); break;
      case pointer_form::BYTES: number = saver.place_of_bytes(static_cast<const char*>(*place), count); break;
      case pointer_form::TABLE: number = *place != nullptr; break;
      case pointer_form::LEFT: saver.names_unknown_record |= *place != nullptr; break;
      case pointer_form::DROP: break;
    }
    memcpy(&bytes[offset + (reinterpret_cast<char*>(place) - start)], &number, sizeof number);
  };
  for (uint32_t n = 0; n < e.count; ++n)
    visit_pointers_of(static_cast<char*>(e.record) + n * layout_of(e.kind).size, e.kind, save);
  if (e.kind == rk_macro_def) reinterpret_cast<macro_def*>(&bytes[offset])->active = 0;
  if (!saver.names_unknown_record && !has_unlisted_pointer(&bytes[offset], size, saver.records)) return true;
  reason = std::string("unknown pointer in a record of kind ") + record_kind_name(e.kind);
  return false;
}

struct unit_parts {
  record_places records;
  const char *state, *packed, *texts;
  uint64_t state_size, packed_size, text_size;
};

// The records of a new unit have their place, the others get theirs behind each other.
bool read_parts(byte_reader& in, const record_set& of_new_unit, unit_parts& parts) {
  record_places& records = parts.records;
  records.total = in.count();
  records.of_new_unit = in.number<uint32_t>();
  records.known = of_new_unit.entries.data();
  const char* kinds = in.take(records.total);
  const uint64_t size_of_counts = sizeof(uint32_t) * uint64_t(in.number<uint32_t>());
  const char* first_count = in.take(size_of_counts);
  byte_reader counts(first_count, first_count + size_of_counts);
  const uint64_t byte_count = in.number<uint64_t>();
  parts.packed_size = in.number<uint64_t>();
  parts.state_size = in.number<uint64_t>();
  parts.text_size = in.number<uint64_t>();
  parts.packed = in.take(parts.packed_size);
  parts.state = in.take(parts.state_size);
  parts.texts = in.take(parts.text_size);
  constexpr uint64_t kMostBytes = PTRDIFF_MAX - kGroup;  // where addresses are short, a large file could ask for more
  if (records.of_new_unit > records.total || !parts.text_size || parts.texts[parts.text_size - 1] ||
      byte_count / kGroup > parts.packed_size || byte_count > kMostBytes ||
      records.total * uint64_t(sizeof(uint64_t)) > kMostBytes)
    throw damaged_precompiled_header{};
  if (records.of_new_unit != of_new_unit.entries.size()) return false;

  records.bytes = static_cast<char*>(alloc_in_region(0, byte_count + kGroup));
  records.reserve(records.total);
  uint64_t offset = 0;
  for (uint32_t i = 0; i < records.total; ++i) {
    record_set::entry e{nullptr, 1, uint8_t(kinds[i])};
    if (stands_in_row(e.kind)) e.count = counts.number<uint32_t>();
    const record_layout layout = layout_of(e.kind);
    const uint64_t size = round_up(size_of(e));
    if ((!layout.size && !is_object(e.kind)) || !e.count || size > byte_count - offset)
      throw damaged_precompiled_header{};
    const bool is_known = i < records.of_new_unit;
    if (is_known && !of_new_unit.entries[i].is(e.kind, e.count)) return false;
    records.add(i + 1,
                is_known            ? of_new_unit.entries[i].record
                : is_object(e.kind) ? new_object(e.kind)
                                    : records.bytes + offset + layout.prefix,
                e.kind, e.count);
    offset += size;
  }
  if (offset != byte_count) throw damaged_precompiled_header{};
  return true;
}

// Numbers become pointers. A field can be listed twice: `done` has a bit for each word. With all calls in their places
// (flatten) little is left to do at each field.
__attribute__((flatten)) void load_pointers(void* record, uint8_t record_kind, const state_loader& loader) {
  static_assert(sizeof(il_scope) + sizeof(il_entry_prefix) <= 64 * sizeof(void*), "the largest record");
  uint64_t done = 0;
  const auto load = [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
    const auto offset = reinterpret_cast<char*>(place) - static_cast<char*>(record);   // known at compile time
    const uint64_t word = uint64_t(1) << (offset + sizeof(il_entry_prefix)) / sizeof(void*);
    if (done & word) return;
    done |= word;
    const uintptr_t number = reinterpret_cast<uintptr_t>(*place);
    switch (form) {
      case pointer_form::RECORD: *place = loader.records.find(number, kind, count); break;
      case pointer_form::TEXT: *place = const_cast<char*>(loader.text_at(number, 0)); break;
      case pointer_form::BYTES: *place = const_cast<char*>(loader.text_at(number, count)); break;
      case pointer_form::TABLE: *place = table_is_due; break;
      default: *place = nullptr;
    }
  };
  visit_pointers_of(record, record_kind, load);
}

void add_all_records(record_set& records) {
  std::vector<record_set::entry> found;
  pointer_finder finder{found};
  keep_state(finder);
  for (const record_set::entry& e : found) records.add(e.record, e.kind, e.count);
  records.add_all_within();
}

// Tables are indexed by these.
bool has_known_kind(const void* record, uint8_t kind) {
  if (kind == rk_cached_token) return static_cast<const cached_token*>(record)->kind < tok_last;
  return kind != rk_symbol || static_cast<const symbol*>(record)->kind < sk_last;
}

} // namespace

void append_pointers_of_object(void* object, uint8_t kind, std::vector<record_set::entry>& found) {
  pointer_finder finder{found};
  keep_object(finder, object, kind);
}

record_set records_of_new_unit() {
  record_set records;
  add_all_records(records);
  return records;
}

bool save_unit(const record_set& of_new_unit, std::string& bytes, std::string& reason) {
  record_set records = of_new_unit;
  add_all_records(records);

  state_saver saver{records, {}, {}, {}, {}};
  keep_state(saver);
  for (const record_set::entry& e : records.entries)
    if (is_object(e.kind)) keep_object(saver, e.record, e.kind);
  if (saver.names_unknown_record) {
    reason = "unknown pointer in the state";
    return false;
  }
  append_number(bytes, uint32_t(records.entries.size()));
  append_number(bytes, uint32_t(of_new_unit.entries.size()));
  std::string counts;
  uint64_t size = 0;
  for (const record_set::entry& e : records.entries) {
    bytes += char(e.kind);
    size += round_up(size_of(e));
    if (stands_in_row(e.kind)) append_number(counts, e.count);
  }
  append_number(bytes, uint32_t(counts.size() / sizeof(uint32_t)));
  bytes += counts;
  append_number(bytes, size);

  const size_t sizes = bytes.size();
  bytes.append(3 * sizeof(uint64_t), '\0');
  const size_t first = bytes.size();
  bytes.reserve(first + size / 2);       // a third is usual
  constexpr size_t kMostUnpacked = 1 << 16;              // stays in a cache
  std::string unpacked;
  for (const record_set::entry& e : records.entries) {
    if (is_object(e.kind)) continue;
    if (!save_record(e, saver, unpacked, reason)) return false;
    if (unpacked.size() >= kMostUnpacked) pack(unpacked, bytes);
  }
  unpacked.append(kGroup, '\0');
  pack(unpacked, bytes);
  bytes.append(kGroup, '\0');            // so that each group may be read as if it were the largest
  saver.texts += '\0';
  const uint64_t part_sizes[] = {bytes.size() - first, saver.state.size(), saver.texts.size()};
  memcpy(&bytes[sizes], part_sizes, sizeof part_sizes);
  bytes += saver.state;
  bytes += saver.texts;
  return true;
}

bool load_unit(byte_reader bytes, const record_set& of_new_unit) {
  unit_parts parts;
  if (!read_parts(bytes, of_new_unit, parts)) return false;
  state_loader loader{{parts.state, parts.state + parts.state_size}, parts.texts, parts.text_size, {}};
  loader.records = std::move(parts.records);
  const record_places& records = loader.records;
  unpacker packed{parts.packed, parts.packed + parts.packed_size, records.bytes};
  const char* end = records.bytes;       // of the record, as the file has it
  for (uint32_t number = 1; number <= records.total; ++number) {
    const uint8_t kind = records.kind_of(number);
    const record_layout layout = layout_of(kind);
    const uint32_t count = records.count_of(number);
    const char* start = std::exchange(end, end + round_up(layout.prefix + uint64_t(layout.size) * count));
    packed.unpack_until(end);
    char* record = records.record(number);
    if (is_object(kind)) continue;
    if (number <= records.of_new_unit) {
      const record_set::entry& known = records.known[number - 1];
      if (stays_as_it_is(known)) continue;
      memcpy(start_of(known), start, size_of(known));
    }
    if (!has_known_kind(record, kind)) throw damaged_precompiled_header{};
    for (uint32_t n = 0; n < count; ++n) load_pointers(record + n * layout.size, kind, loader);
    if (kind == iek_routine)
      loader.last_body_region = std::max(loader.last_body_region, reinterpret_cast<il_routine*>(record)->body_region);
  }
  keep_state(loader);
  for (uint32_t number = 1; number <= records.total; ++number)
    if (is_object(records.kind_of(number))) keep_object(loader, records.record(number), records.kind_of(number));
  if (!loader.state.at_end() || uint32_t(loader.last_body_region) >= regions.table.size())
    throw damaged_precompiled_header{};
  return true;
}

} // namespace fe
