#include "frontend/il/table_use.h"

#include <cinttypes>

#include "frontend/diagnostics/diag_state.h"

namespace fe {

uint32_t print_records(record_table table, uint32_t total) {
  static constexpr struct { record_table table; const char* title; } kRows[] = {
#define FE_TABLE_RECORD(table, record, title) {rt_##table, title},
#include "frontend/il/table_use.def"
#undef FE_TABLE_RECORD
  };
  for (size_t i = 0; i < std::size(kRows); ++i) {
    if (kRows[i].table != table) continue;
    const auto [count, bytes] = regions.records[i];
    fprintf(diag.debug_output_file, "%25s %8" PRIu32 " %8" PRIu32 " %8" PRIu32 "\n", kRows[i].title, count,
            count ? bytes / count : 0, bytes);
    total += bytes;
  }
  return total;
}

uint32_t print_other_tables(uint32_t total) {
  static constexpr const char* kTitles[] = {"Lexical table use:", "Macro table use:", "Expression table use:"};
  for (size_t table = 0; table < std::size(kTitles); ++table) {
    fprintf(diag.debug_output_file, "\n%s\n%25s %8s %8s %8s\n", kTitles[table], "Table", "Number", "Each", "Total");
    const uint32_t own = print_records(record_table(table), 0);
    fprintf(diag.debug_output_file, "%25s %8s %8s %8" PRIu32 "\n", "Total", "", "", own);
    total += own;
  }
  return total;
}

} // namespace fe
