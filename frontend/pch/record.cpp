#include "frontend/pch/record.h"

#include "frontend/pch/visit.h"

namespace fe {
constexpr size_t kPrefix = sizeof(il_entry_prefix);

record_layout layout_of(uint8_t kind) {
  switch (kind) {
#define FE_EACH(name) case iek_##name: return {sizeof(il_##name), kPrefix};
#include "frontend/il/each_record.def"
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

void record_set::add(void* record, uint8_t kind, uint32_t count) {
  if (!record || !kind || !count) return;
  if (numbers_.try_emplace(record, uint32_t(entries.size() + 1)).second) entries.push_back({record, count, kind});
}

void record_set::add_all_within() {
  for (size_t i = 0; i < entries.size(); ++i) {
    const entry e = entries[i];
    for (uint32_t n = 0; n < e.count; ++n)
      visit_pointers_of(static_cast<char*>(e.record) + n * layout_of(e.kind).size, e.kind,
                        [&](void** place, pointer_form form, uint8_t kind, uint64_t count) {
                          if (form == pointer_form::RECORD) add(*place, kind, uint32_t(count));
                        });
  }
}

uint32_t record_set::number_of(const void* record) const {
  const auto found = numbers_.find(record);
  return found == numbers_.end() ? 0 : found->second;
}

} // namespace fe
