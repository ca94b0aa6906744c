// Statistics of the records in table_use.def. Whoever makes one notes it:
//
//     new (alloc_record(tr_saved_macro_state, sizeof(saved_macro_state))) saved_macro_state{...}
//     count_records(tr_macro_arg, sizeof(macro_argument));        in a container
#pragma once
#include <type_traits>
#include "frontend/il/region.h"

namespace fe {

enum record_table : uint8_t {
  rt_preprocessing, rt_lexical, rt_macro, rt_declaration, rt_statement, rt_attribute, rt_expression, rt_symbol,
  rt_lowering
};
enum table_record : uint8_t {
#define FE_TABLE_RECORD(table, record, title) tr_##record,
#define FE_HELD_RECORD FE_TABLE_RECORD
#include "frontend/il/table_use.def"
#undef FE_TABLE_RECORD
#undef FE_HELD_RECORD
  tr_last
};
static_assert(tr_last <= std::extent_v<decltype(region_state::records)>);

inline void count_records(table_record record, size_t size, size_t count = 1) {
  regions.records[record].count += uint32_t(count);
  regions.records[record].bytes += uint32_t(size * count);
}
inline void* alloc_record(table_record record, size_t size, size_t count = 1) {          // in region 0
  count_records(record, size, count);
  return alloc_in_region(0, size * count);
}

uint32_t print_records(record_table table, uint32_t total);  // one line each; gives the total with their bytes
uint32_t print_other_tables(uint32_t total);                 // but that of symbols

} // namespace fe
