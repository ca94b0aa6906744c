#include "frontend/pch/record.h"

#include <algorithm>

#include "frontend/pch/visit.h"

namespace fe {
static constexpr record_layout find_layout(uint8_t kind) {
  const auto layout = [](size_t size, size_t prefix) {
    const size_t stride = (prefix + size + sizeof(void*) - 1) & -sizeof(void*);
    return record_layout{uint32_t(size), uint32_t(prefix), uint32_t(stride)};
  };
  switch (kind) {
#define FE_EACH(name) case iek_##name: return layout(sizeof(il_##name), sizeof(il_entry_prefix));
#include "frontend/il/each_record.def"
#define FE_FIELDS(record) case rk_##record: return layout(sizeof(record), 0);
#include "frontend/pch/fields.def"
    default: return {};
  }
}

static constexpr layout_table find_layouts() {
  layout_table table{};
  for (int kind = 0; kind < 256; ++kind) table.rows[kind] = find_layout(uint8_t(kind));
  return table;
}
constexpr layout_table record_layouts = find_layouts();

const char* record_kind_name(uint8_t kind) {
  static constexpr const char* kNames[] = {
#define FE_FIELDS(record) #record,
#include "frontend/pch/fields.def"
    "",
#define FE_OBJECT(record) #record,
#include "frontend/pch/fields.def"
  };
  return kind < iek_last ? il_entry_kind_name(il_entry_kind(kind)) : kNames[kind - rk_il_last - 1];
}

// The slot of a record, or the free one that it would get.
uint32_t& record_set::slot_of(const void* record) {
  const size_t mask = slots_.size() - 1;
  uint64_t hash = reinterpret_cast<uintptr_t>(record) * 0x9e3779b97f4a7c15;
  size_t at = size_t(hash >> 32) & mask;
  while (slots_[at] && entries[slots_[at] - 1].record != record) at = (at + 1) & mask;
  return slots_[at];
}

bool record_set::add(void* record, uint8_t kind, uint32_t count) {
  constexpr size_t kSlotsOfNewUnit = 1 << 15;
  if (!record || !kind || !count) return false;
  if (entries.size() >= slots_.size() / 2) {
    slots_.assign(std::max(slots_.size() * 2, kSlotsOfNewUnit), 0);
    entries.reserve(slots_.size() / 2);
    for (uint32_t i = 0; i < entries.size(); ++i) slot_of(entries[i].record) = i + 1;
  }
  uint32_t& number = slot_of(record);
  if (number) return false;
  entries.push_back({record, count, kind});
  number = uint32_t(entries.size());
  return true;
}

// What belongs together gets numbers close to each other, and so lies close together when it is read: each record is
// followed by what hangs from it, and only then by the next one of its list, which its first pointers lead to.
void record_set::add_all_within(size_t first) {
  std::vector<entry> open;
  const auto open_all = [&](const entry& e) {
    const auto open_one = [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
      if (is_record(form)) open.push_back({*place, uint32_t(count), kind});
    };
    if (is_object(e.kind)) append_pointers_of_object(e.record, e.kind, open);
    for (uint32_t n = 0; n < e.count && !is_object(e.kind); ++n)
      visit_pointers_of(static_cast<char*>(e.record) + n * layout_of(e.kind).size, e.kind, open_one);
  };
  for (size_t i = first, roots = entries.size(); i < roots; ++i) {
    open_all(entry(entries[i]));
    while (!open.empty()) {
      const entry e = open.back();
      open.pop_back();
      if (add(e.record, e.kind, e.count)) open_all(e);
    }
  }
}

uint32_t record_set::number_of(const void* record) const {
  return record && !slots_.empty() ? const_cast<record_set*>(this)->slot_of(record) : 0;
}

} // namespace fe
