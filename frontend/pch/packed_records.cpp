#include "frontend/pch/packed_records.h"

#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/region.h"
#include "frontend/pch/visit.h"
#include "frontend/symbols/due_table.h"

namespace fe {
namespace {

// --- Packing ---

// Eight words of four bytes at a time: a byte that tells which of them aren't zero, and these.
constexpr uint64_t kWord = sizeof(uint32_t), kBlock = 8 * kWord;

// Takes whole blocks from the front of `records`.
void pack(std::string& records, std::string& packed) {
  uint64_t block = 0;
  for (; block + kBlock <= records.size(); block += kBlock) {
    char words[1 + kBlock] = {}, *end = words + 1;
    for (int word = 0; word < 8; ++word) {
      uint32_t value;
      memcpy(&value, &records[block + word * kWord], kWord);
      if (!value) continue;
      words[0] |= char(1 << word);
      memcpy(end, &value, kWord);
      end += kWord;
    }
    packed.append(words, end);
  }
  records.erase(0, block);
}

// Goes from record to record, while these are at hand for whoever reads them next. Behind the last there is room for a
// block.
struct unpacker {
  const char *from, *end;
  char* to;

  void unpack_until(const char* place) {
    for (; to < place; to += kBlock) {
      if (uint64_t(end - from) <= kBlock) throw_damaged();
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
bool stays_as_it_is(const void* record, uint8_t kind) {
  return kind == rk_macro_def && static_cast<const macro_def*>(record)->no_pch;
}

char* start_of(const record_set::entry& e) { return static_cast<char*>(e.record) - layout_of(e.kind).prefix; }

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

bool is_whole(const symbol& s) {
  if (!s.header) return false;
  switch (s.kind) {
    case sk_macro: return s.macro;
    case sk_constant: return s.constant;
    case sk_type: return s.type;
    case sk_class_or_struct: case sk_union: return s.type && s.class_supplement;
    case sk_enum: return s.type && s.enum_supplement;
    case sk_variable: case sk_static_data_member: return s.variable;
    case sk_field: return s.field;
    case sk_label: return s.label;
    case sk_extern_variable: case sk_extern_routine: return s.extern_descr;
    case sk_projection: return s.projection;
    case sk_overloaded_function: return s.overloads;
    case sk_class_template: case sk_function_template: return s.template_supplement;
    case sk_namespace: return s.assoc_namespace && s.namespace_supplement;
    case sk_namespace_projection: return s.projected_symbol;
    default: return s.kind < sk_last;
  }
}

bool is_whole(const il_type& t) {
  switch (t.kind) {
    case tk_pointer: return t.pointed_type;
    case tk_routine: return t.return_type && t.routine_supplement;
    case tk_array: case tk_vector: return t.element_type;
    case tk_class: case tk_struct: case tk_union: return t.class_supplement && t.symbol;
    case tk_typeref: return t.referenced_type;
    default: return true;
  }
}

bool is_whole(const il_constant& c) {
  switch (c.kind) {
    case ck_string: return c.string_text;
    case ck_complex: return c.complex_value;
    case ck_label_difference: return c.label_subtrahend && c.label_minuend;
    case ck_dynamic_init: return c.dynamic_init;
    case ck_init_repeat: return c.repeated_constant;
    case ck_address:
      switch (c.address_base_kind) {
        case abk_routine: return c.address_routine;
        case abk_variable: return c.address_variable;
        case abk_constant: return c.address_constant;
        case abk_label: return c.address_label;
        case abk_typeid: case abk_uuidof: return c.address_type;
        default: return true;
      }
    default: return true;
  }
}

bool is_whole(const il_dynamic_init& init) {
  switch (init.kind) {
    case dik_constant: case dik_nonconstant_aggregate: return init.constant;
    case dik_expression: case dik_call_returning_class_via_cctor: return init.expr;
    case dik_constructor: return init.constructor;
    default: return true;
  }
}

bool is_whole(const il_variable& v) {
  return v.type && (v.init_kind != initk_static || v.initializer) && (v.init_kind != initk_dynamic || v.dynamic_initializer);
}

bool is_whole(const il_statement& s) {
  switch (s.kind) {
    case stmk_if: case stmk_while: case stmk_end_test_while: return s.expr;
    case stmk_goto: case stmk_label: return s.label;
    case stmk_block: return s.block;
    case stmk_for: return s.for_loop;
    case stmk_switch_case: return s.switch_case;
    case stmk_switch: return s.expr && s.switch_descr;
    case stmk_init: return s.dynamic_init;
    case stmk_asm: return s.asm_entry;
    case stmk_try_block: return s.try_supplement;
    default: return true;
  }
}

bool is_whole(const il_expr_node& e) {
  if (!e.type) return false;
  switch (e.kind) {
    case enk_constant: return e.constant;
    case enk_variable: return e.variable;
    case enk_field: return e.field;
    case enk_routine: return e.routine;
    case enk_temp_init: return e.dynamic_init;
    default: return true;
  }
}

// Whether a record has what all who read it count on: a kind that there is, and what belongs to that kind. Pointers may
// still be numbers.
bool is_whole(const void* record, uint8_t kind) {
  switch (kind) {
    case rk_cached_token: return static_cast<const cached_token*>(record)->kind < tok_last;
    case rk_symbol: return is_whole(*static_cast<const symbol*>(record));
    case iek_type: return is_whole(*static_cast<const il_type*>(record));
    case iek_expr_node: return is_whole(*static_cast<const il_expr_node*>(record));
    case iek_constant: return is_whole(*static_cast<const il_constant*>(record));
    case iek_dynamic_init: return is_whole(*static_cast<const il_dynamic_init*>(record));
    case iek_statement: return is_whole(*static_cast<const il_statement*>(record));
    case iek_variable: return is_whole(*static_cast<const il_variable*>(record));
    case iek_field: return static_cast<const il_field*>(record)->type;
    case iek_routine: return static_cast<const il_routine*>(record)->type;
    case iek_param_type: return static_cast<const il_param_type*>(record)->type;
    default: return true;
  }
}

// Finds lists that lead back into themselves. Only records of one group are looked at: no list leads out of the file
// scope, and so none through it into a body again.
struct list_checker {
  uint32_t first[rk_last], count[rk_last];               // the numbers in front of the group's, and how many these are

  void note(uint8_t kind, uint32_t field, uint64_t from, uint64_t to) {
    if (to <= first[kind] || to - first[kind] > count[kind]) return;
    links& of = links_of(kind, field);
    of.next[from - first[kind]] = uint32_t(to - first[kind]);
  }
  void check() const;

 private:
  struct links {
    uint32_t field;                      // symbols are in several lists
    std::vector<uint32_t> next;          // 0: the last one
  };
  links& links_of(uint8_t kind, uint32_t field) {
    for (links& known : links_[kind])
      if (known.field == field) return known;
    links_[kind].push_back({field, std::vector<uint32_t>(count[kind] + size_t(1))});
    return links_[kind].back();
  }
  std::vector<links> links_[rk_last];
};

void list_checker::check() const {
  std::vector<uint32_t> seen;            // on the way from which record
  for (const std::vector<links>& of_kind : links_)
    for (const links& of : of_kind) {
      seen.assign(of.next.size(), 0);
      for (uint32_t from = 1; from < of.next.size(); ++from) {
        uint32_t at = from;
        for (; at && !seen[at]; at = of.next[at]) seen[at] = from;
        if (at && seen[at] == from) throw_damaged();
      }
    }
}

// Numbers become pointers. A field can be listed twice: `done` has a bit for each word. With all calls in their places
// (flatten) little is left to do at each field.
__attribute__((flatten)) void load_pointers(void* record, uint8_t record_kind, uint64_t own_number, const record_reader& in,
                                            list_checker& lists) {
  static_assert(sizeof(il_scope) + sizeof(il_entry_prefix) <= 64 * sizeof(void*), "the largest record");
  uint64_t done = 0;
  const auto load = [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
    const auto offset = reinterpret_cast<char*>(place) - static_cast<char*>(record);   // known at compile time
    const uint64_t word = uint64_t(1) << (offset + sizeof(il_entry_prefix)) / sizeof(void*);
    if (done & word) return;
    done |= word;
    const uintptr_t number = reinterpret_cast<uintptr_t>(*place);
    switch (form) {
      case pointer_form::NEXT: lists.note(kind, uint32_t(offset), own_number, number); [[fallthrough]];
      case pointer_form::RECORD: *place = in.find(number, kind, count); break;
      case pointer_form::TEXT: *place = const_cast<char*>(in.text_at(number, 0)); break;
      case pointer_form::BYTES: *place = const_cast<char*>(in.text_at(number, count)); break;
      case pointer_form::TABLE: *place = table_is_due; break;
      default: *place = nullptr;
    }
  };
  visit_pointers_of(record, record_kind, load);
}

} // namespace

// --- Writing ---

record_writer::record_writer(const record_set& records, const std::vector<uint32_t>& ends)
    : records_(records), ends_(ends), numbers_(records.entries.size()) {
  uint32_t of_file_scope[rk_last] = {}, last[rk_last] = {};
  uint32_t i = 0;
  for (uint32_t end : ends) {
    for (; i < end; ++i) {
      const record_set::entry& e = records.entries[i];
      numbers_[i] = last[e.kind] + 1;
      last[e.kind] += e.count;
    }
    if (end == ends[0]) std::copy(last, std::end(last), of_file_scope);
    std::copy(of_file_scope, std::end(of_file_scope), last);
  }
}

uintptr_t record_writer::number_of(const void* pointer, uint8_t kind, uint64_t count) {
  if (!pointer || !count) return 0;
  const uint32_t entry = records_.number_of(pointer);
  const bool is_within_reach = entry && (entry <= ends_[0] || (entry > first_ && entry <= end_));
  if (is_within_reach && records_.entries[entry - 1].is(kind, count)) return numbers_[entry - 1];
  names_unknown_record = true;
  return 0;
}

uintptr_t record_writer::place_of_text(const char* text) {
  if (!text) return 0;
  auto [known, is_new] = known_texts_.try_emplace(text, texts.size() + 1);
  if (is_new) texts.append(text, strlen(text) + 1);
  return uintptr_t(known->second);
}

uintptr_t record_writer::place_of_bytes(const char* text, uint64_t count) {
  if (!text) return 0;
  auto [known, is_new] = known_bytes_.try_emplace(std::string_view(text, count), texts.size() + 1);
  if (is_new) texts.append(text, count) += '\0';
  return uintptr_t(known->second);
}

// A pointer that no table lists would lead nowhere in another run.
bool record_writer::has_unlisted_pointer(const char* bytes, uint64_t size) const {
  if (sizeof(void*) < 8) return false;                   // there, numbers look like addresses
  for (uint64_t at = 0; at + sizeof(void*) <= size; at += sizeof(void*)) {
    uintptr_t value;
    memcpy(&value, bytes + at, sizeof value);
    if (value > records_.entries.size() && records_.number_of(reinterpret_cast<const void*>(value))) return true;
  }
  return false;
}

bool record_writer::append_record(const record_set::entry& e, std::string& bytes, std::string& reason) {
  const record_layout layout = layout_of(e.kind);
  const char* start = start_of(e);
  const size_t offset = bytes.size();
  const auto save = [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
    uintptr_t number = 0;
    switch (form) {
      case pointer_form::NEXT:
      case pointer_form::RECORD: number = number_of(*place, kind, count); break;
      case pointer_form::TEXT: number = place_of_text(static_cast<const char*>(*place)); break;
      case pointer_form::BYTES: number = place_of_bytes(static_cast<const char*>(*place), count); break;
      case pointer_form::TABLE: number = *place != nullptr; break;
      case pointer_form::LEFT: names_unknown_record |= *place != nullptr; break;
      case pointer_form::DROP: break;
    }
    memcpy(&bytes[offset + (reinterpret_cast<char*>(place) - start)], &number, sizeof number);
  };
  for (uint32_t n = 0; n < e.count; ++n) {
    char* record = static_cast<char*>(e.record) + n * layout.size;
    clear_padding(record, e.kind);
    if (is_whole(record, e.kind)) continue;
    reason = std::string("missing part of a record of kind ") + record_kind_name(e.kind);
    return false;
  }
  bytes.append(start, layout.prefix + size_t(layout.size) * e.count);
  bytes.resize(offset + size_t(layout.stride) * e.count);
  for (uint32_t n = 0; n < e.count; ++n)
    visit_pointers_of(static_cast<char*>(e.record) + n * layout.size, e.kind, save);
  if (e.kind == rk_macro_def) reinterpret_cast<macro_def*>(&bytes[offset])->active = 0;
  if (!names_unknown_record && !has_unlisted_pointer(&bytes[offset], bytes.size() - offset)) return true;
  reason = std::string("unknown pointer in a record of kind ") + record_kind_name(e.kind);
  return false;
}

bool record_writer::append_group(std::string& bytes, std::string& reason) {
  const size_t place_of_size = bytes.size();
  append_number(bytes, uint64_t(0));
  std::vector<const record_set::entry*> of_kind[rk_last];
  for (uint32_t i = first_; i < end_; ++i) of_kind[records_.entries[i].kind].push_back(&records_.entries[i]);
  for (int kind = 1; kind < rk_last; ++kind) {
    uint32_t count = 0;
    for (const record_set::entry* e : of_kind[kind]) count += e->count;
    if (!count) continue;
    bytes += char(kind);
    append_number(bytes, count);
  }
  bytes += '\0';

  constexpr size_t kMostUnpacked = 1 << 16;              // stays in a cache
  std::string unpacked;
  for (int kind = 1; !is_object(kind); ++kind)
    for (const record_set::entry* e : of_kind[kind]) {
      if (!append_record(*e, unpacked, reason)) return false;
      if (unpacked.size() >= kMostUnpacked) pack(unpacked, bytes);
    }
  unpacked.append(kBlock, '\0');
  pack(unpacked, bytes);
  bytes.append(kBlock, '\0');            // so that each block may be read as if it were the largest
  const uint64_t size = bytes.size() - place_of_size - sizeof size;
  memcpy(&bytes[place_of_size], &size, sizeof size);
  return true;
}

// What a new unit begins with: others could have the same numbers, and mean something else.
static uint64_t signature_of(const record_set& of_new_unit) {
  uint64_t sum = 0;
  for (const record_set::entry& e : of_new_unit.entries)
    sum = (sum ^ e.kind ^ uint64_t(e.count) << 8) * 0x9e3779b97f4a7c15 + 1;
  return sum;
}

bool record_writer::append_groups(const record_set& of_new_unit, std::string& bytes, std::string& reason) {
  append_number(bytes, signature_of(of_new_unit));
  append_number(bytes, uint32_t(ends_.size() - 1));
  for (uint32_t end : ends_) {
    first_ = std::exchange(end_, end);
    if (!append_group(bytes, reason)) return false;
  }
  return true;
}

// --- Reading ---

void record_reader::group::begin(byte_reader in) {
  constexpr uint64_t kMostBytes = PTRDIFF_MAX - kBlock;  // where addresses are short, a large file could ask for more
  while (const uint8_t kind = in.number<uint8_t>()) {
    if (kind >= rk_last || rows[kind].count) throw_damaged();
    const uint32_t count = rows[kind].count = in.number<uint32_t>();
    const record_layout layout = layout_of(kind);
    size += uint64_t(count) * layout.stride;
    if (size > kMostBytes || (is_object(kind) ? count > in.left() : !layout.size)) throw_damaged();
  }
  packed = in;
  if (size / kBlock > packed.left()) throw_damaged();
  // In a region, whose large pages cost less than many small ones.
  unpacked = static_cast<char*>(alloc_in_region(0, size_t(size) + kBlock));
  char* start = unpacked;
  for (int kind = 1; !is_object(kind); ++kind) {
    rows[kind].start = start + layout_of(kind).prefix;
    start += rows[kind].count * size_t(layout_of(kind).stride);
  }
}

bool record_reader::begin(byte_reader& in, const record_set& of_new_unit) {
  if (in.number<uint64_t>() != signature_of(of_new_unit)) return false;
  const uint32_t bodies = in.count();
  file_scope_.begin(in.part(in.number<uint64_t>()));
  for (uint32_t i = 0; i < bodies; ++i) bodies_.push_back(in.part(in.number<uint64_t>()));
  for (const record_set::entry& e : of_new_unit.entries)
    for (uint32_t n = 0; n < e.count; ++n)
      known_[e.kind].push_back(static_cast<char*>(e.record) + n * layout_of(e.kind).size);
  for (int kind = 1; kind < rk_last; ++kind) {
    row& here = file_scope_[kind];
    while (is_object(kind) && known_[kind].size() < here.count) known_[kind].push_back(new_object(kind));
    here.known = uint32_t(known_[kind].size());
    if (here.known > here.count) throw_damaged();
  }
  return true;
}

void record_reader::set_texts(byte_reader texts) {
  if (!texts.left() || texts.at()[texts.left() - 1]) throw_damaged();
  texts_ = texts;
}

void record_reader::read_file_scope() { load(file_scope_); }

void record_reader::load(const group& records) {
  list_checker lists;
  for (int kind = 0; kind < rk_last; ++kind) {
    lists.first[kind] = &records == &body_ ? file_scope_[uint8_t(kind)].count : 0;
    lists.count[kind] = records[uint8_t(kind)].count;
  }
  unpacker packed{records.packed.at(), records.packed.at() + records.packed.left(), records.unpacked};
  for (int kind = 1; !is_object(kind); ++kind) {
    const record_layout layout = layout_of(kind);
    for (uint32_t before = 0; before < records[kind].count; ++before) {
      char* record = records[kind].record(before, kind);
      packed.unpack_until(record + layout.size);
      if (before < records[kind].known) {
        char* known = static_cast<char*>(known_[kind][before]);
        if (stays_as_it_is(known, kind)) continue;
        memcpy(known - layout.prefix, record - layout.prefix, layout.prefix + layout.size);
        record = known;
      }
      if (!is_whole(record, kind)) throw_damaged();
      load_pointers(record, kind, lists.first[kind] + uint64_t(before) + 1, *this, lists);
      if (kind == iek_routine)
        last_body_region_ = std::max(last_body_region_, uint32_t(reinterpret_cast<il_routine*>(record)->body_region));
    }
  }
  lists.check();
}

// What find() hasn't found: records of a new unit, and of the body that is being read.
__attribute__((noinline)) void* record_reader::find_elsewhere(uint64_t before, uint8_t kind, uint64_t count) const {
  const std::vector<void*>& known = known_[kind];
  if (before < known.size() && count - 1 < known.size() - before) {
    const uint64_t size = (count - 1) * layout_of(kind).size;
    if (known[before + count - 1] != static_cast<char*>(known[before]) + size) throw_damaged();
    return known[before];
  }
  before -= file_scope_[kind].count;
  const row& own = body_[kind];
  if (before >= own.count || count > own.count - before) throw_damaged();
  return own.record(before, kind);
}

void record_reader::check_regions() const {
  if (last_body_region_ >= regions.table.size()) throw_damaged();
}

il_scope* record_reader::read(uint32_t body) {
  try {
    if (body > bodies_.size()) throw_damaged();
    body_ = {};
    body_.begin(bodies_[body - 1]);
    for (int kind = rk_last_record + 1; kind < rk_last; ++kind)
      if (body_[kind].count) throw_damaged();
    load(body_);
    check_regions();
    if (!body_[iek_scope].count) throw_damaged();
    return reinterpret_cast<il_scope*>(body_[iek_scope].start);
  } catch (const damaged_precompiled_header&) {          // what leads to it is in use
    catastrophe_at(msg_bad_pch_file_contents, null_source_position);
  }
}

} // namespace fe
