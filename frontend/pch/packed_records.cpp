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

// Tables are indexed by these.
bool has_known_kind(const void* record, uint8_t kind) {
  if (kind == rk_cached_token) return static_cast<const cached_token*>(record)->kind < tok_last;
  return kind != rk_symbol || static_cast<const symbol*>(record)->kind < sk_last;
}

// Numbers become pointers. A field can be listed twice: `done` has a bit for each word. With all calls in their places
// (flatten) little is left to do at each field.
__attribute__((flatten)) void load_pointers(void* record, uint8_t record_kind, const record_reader& in) {
  static_assert(sizeof(il_scope) + sizeof(il_entry_prefix) <= 64 * sizeof(void*), "the largest record");
  uint64_t done = 0;
  const auto load = [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
    const auto offset = reinterpret_cast<char*>(place) - static_cast<char*>(record);   // known at compile time
    const uint64_t word = uint64_t(1) << (offset + sizeof(il_entry_prefix)) / sizeof(void*);
    if (done & word) return;
    done |= word;
    const uintptr_t number = reinterpret_cast<uintptr_t>(*place);
    switch (form) {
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
      case pointer_form::RECORD: number = number_of(*place, kind, count); break;
      case pointer_form::TEXT: number = place_of_text(static_cast<const char*>(*place)); break;
      case pointer_form::BYTES: number = place_of_bytes(static_cast<const char*>(*place), count); break;
      case pointer_form::TABLE: number = *place != nullptr; break;
      case pointer_form::LEFT: names_unknown_record |= *place != nullptr; break;
      case pointer_form::DROP: break;
    }
    memcpy(&bytes[offset + (reinterpret_cast<char*>(place) - start)], &number, sizeof number);
  };
  for (uint32_t n = 0; n < e.count; ++n) clear_padding(static_cast<char*>(e.record) + n * layout.size, e.kind);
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
      if (!has_known_kind(record, kind)) throw_damaged();
      load_pointers(record, kind, *this);
      if (kind == iek_routine)
        last_body_region_ = std::max(last_body_region_, uint32_t(reinterpret_cast<il_routine*>(record)->body_region));
    }
  }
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
