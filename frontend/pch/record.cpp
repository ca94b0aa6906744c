#include "frontend/pch/record.h"

#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

namespace fe {
namespace {

template <class Record> using plain = std::remove_cv_t<Record>;

template <class Record, class = void> struct has_next : std::false_type {};
template <class Record> struct has_next<Record, std::void_t<decltype(std::declval<Record>().next)>> : std::true_type {};

constexpr size_t kPrefix = sizeof(il_entry_prefix);

class appender {
 public:
  explicit appender(std::vector<record_pointer>& pointers) : pointers_(pointers) {}

  template <class T> void ref(T*& pointer, bool in_use = true) {
    add(record_pointer::RECORD, pointer, record_kind_of<plain<T>>, 1, in_use);
  }
  template <class T> void ref_as(T*& pointer, uint8_t kind, bool in_use = true) {
    add(record_pointer::RECORD, pointer, kind, 1, in_use);
  }
  template <class T> void array(T*& pointer, uint32_t count) {
    add(record_pointer::RECORD, pointer, record_kind_of<T>, count, true);
  }
  template <class T> void text(T*& pointer, bool in_use = true) { add(record_pointer::TEXT, pointer, 0, 0, in_use); }
  template <class T> void bytes(T*& pointer, uint64_t count, bool in_use) {
    add(record_pointer::BYTES, pointer, 0, count, in_use);
  }
  template <class T> void table(T*& pointer) { add(record_pointer::TABLE, pointer, 0, 0, true); }
  template <class T> void left(T*& pointer, bool in_use = true) { add(record_pointer::LEFT, pointer, 0, 0, in_use); }
  template <class T> void drop(T*& pointer, bool in_use = true) { add(record_pointer::DROP, pointer, 0, 0, in_use); }

 private:
  template <class T> void add(record_pointer::form how, T*& pointer, uint8_t kind, uint64_t count, bool in_use) {
    if (in_use) pointers_.push_back({(void**)&pointer, how, kind, count});
  }
  std::vector<record_pointer>& pointers_;
};

template <class Record> void append_il_links(void* record, appender& add) {
  auto* e = static_cast<Record*>(record);
  if constexpr (has_next<Record>::value) add.ref(e->next);
  if constexpr (std::is_base_of_v<source_corresp, Record>) add.ref(e->symbol);
  add.ref_as(prefix_of(e).fs_orphan_ptr, record_kind_of<Record>);
}

} // namespace

// What il/fields.def says, and the links by which others reach the next record.
void record_pointers::add_of_il(void* record, il_entry_kind kind) {
  rows_.clear();
  append_pointers_of(record, kind, rows_);
  void* symbol_place = nullptr;
  appender add(found);
  size_t links = found.size();
  switch (kind) {
#define FE_PLAIN(name) case iek_##name: append_il_links<il_##name>(record, add); break;
#define FE_OWN(name) FE_PLAIN(name)
#define FE_TEXT(name)
#define FE_RECORD(name, region, allocator, title) FE_##allocator(name)
#include "frontend/il/records.def"
#undef FE_RECORD
#undef FE_PLAIN
#undef FE_OWN
#undef FE_TEXT
    default: break;
  }
  for (size_t i = links; i < found.size(); ++i)
    if (found[i].kind == rk_symbol) symbol_place = found[i].place;
  for (const il_pointer& row : rows_) {
    record_pointer pointer{row.place, record_pointer::RECORD, row.kind, 1};
    if (row.how == il_pointer::TEXT) {
      pointer.how = row.kind == iek_string_text ? record_pointer::BYTES : record_pointer::TEXT;
      pointer.count = row.length;
    } else if (row.how == il_pointer::CLEAR) {
      if (row.place == symbol_place) continue;
      pointer.how = record_pointer::LEFT;
    }
    found.push_back(pointer);
  }
}

record_layout layout_of(uint8_t kind) {
  switch (kind) {
#define FE_PLAIN(name) case iek_##name: return {sizeof(il_##name), kPrefix};
#define FE_OWN(name) FE_PLAIN(name)
#define FE_TEXT(name)
#define FE_RECORD(name, region, allocator, title) FE_##allocator(name)
#include "frontend/il/records.def"
#undef FE_RECORD
#undef FE_PLAIN
#undef FE_OWN
#undef FE_TEXT
#define FE_FIELDS(record) case rk_##record: return {sizeof(record), 0};
#include "frontend/pch/fields.def"
    default: return {};
  }
}

const char* record_kind_name(uint8_t kind) {
  static constexpr const char* kNames[] = {
#define FE_FIELDS(record) #record,
#include "frontend/pch/fields.def"
  };
  return kind < iek_last ? il_entry_kind_name(il_entry_kind(kind)) : kNames[kind - rk_il_last - 1];
}

void record_pointers::find(void* record, uint8_t kind, uint32_t count) {
  found.clear();
  const uint32_t size = layout_of(kind).size;
  for (char* r = static_cast<char*>(record); count; --count, r += size) add(r, kind);
}

void record_pointers::add(void* record, uint8_t kind) {
  if (kind < iek_last) return add_of_il(record, il_entry_kind(kind));
  appender add(found);
  switch (kind) {
#define FE_FIELDS(name) case rk_##name: { auto* e = static_cast<name*>(record);
#define FE_REF(...) add.ref(e->__VA_ARGS__);
#define FE_REF_AS(...) add.ref_as(e->__VA_ARGS__);
#define FE_TEXT(...) add.text(e->__VA_ARGS__);
#define FE_BYTES(field, length, in_use) add.bytes(e->field, e->length, in_use);
#define FE_ARRAY(field, count) add.array(e->field, e->count);
#define FE_TABLE(field) add.table(e->field);
#define FE_LEFT(...) add.left(e->__VA_ARGS__);
#define FE_DROP(...) add.drop(e->__VA_ARGS__);
#define FE_END break; }
#include "frontend/pch/fields.def"
    default: break;
  }
}

void record_set::add(void* record, uint8_t kind, uint32_t count) {
  if (!record || !kind || !count) return;
  if (numbers_.try_emplace(record, uint32_t(entries.size() + 1)).second) entries.push_back({record, count, kind});
}

void record_set::add_all_within() {
  record_pointers pointers;
  for (size_t i = 0; i < entries.size(); ++i) {
    pointers.find(entries[i].record, entries[i].kind, entries[i].count);
    for (const record_pointer& p : pointers.found)
      if (p.how == record_pointer::RECORD) add(*p.place, p.kind, uint32_t(p.count));
  }
}

uint32_t record_set::number_of(const void* record) const {
  const auto found = numbers_.find(record);
  return found == numbers_.end() ? 0 : found->second;
}

} // namespace fe
