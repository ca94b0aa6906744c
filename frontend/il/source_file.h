// Sequence numbers. The lexer numbers every line it reads, across all files; a position holds that
// number. This module maps it back:
//
//     a.c: 1 2 3 #include "b.h"     seq 1-4  a.c from line 1
//     b.h:       1 2                    5-6  b.h from line 1
//     a.c: 5 6                          7-8  a.c from line 5
#pragma once
#include <vector>
#include "frontend/il/entity.h"

namespace fe {

struct source_file_state {             // of a translation unit
  std::vector<il_seq_number_lookup_entry*> lookup;       // ascending
  il_seq_number_lookup_entry* curr_seq_number_lookup_entry = nullptr;
  il_source_file* primary_source_file = nullptr;
  // The last conversion, since the next is usually near by.
  il_source_file* cached_file = nullptr;
  uint32_t cached_first_seq = 0, cached_last_seq = 0;
  int32_t cached_line_offset = 0;
  bool cached_is_physical = false;
};
extern thread_local source_file_state& source_files;

struct source_file_flags { bool is_pseudo_file, is_never_primary, is_system_header; }; // as in il_source_file

il_source_file* record_start_of_source_file(il_source_file* including_file, uint32_t first_seq, uint32_t first_line,
                                            const char* file_name, const char* full_name, const char* display_name,
                                            const source_file_flags& flags);
void record_end_of_source_file(il_source_file* file, uint32_t last_seq);
void add_seq_number_lookup_entry(il_source_file* file, uint32_t first_seq,
                                 uint32_t line);  // also when the includer resumes

struct source_line {
  il_source_file* file;                // null: outside all source
  uint32_t line;
  bool at_end_of_source;               // just behind the last line
};
// Physical: lines of the file on disk, whatever #line says.
source_line source_file_for_seq(uint32_t seq, bool physical = false);
void db_source_file_seq_info();                          // how all lines are mapped, and the ends of the source
void conv_seq_to_file_and_line(uint32_t seq, const char*& file_name, const char*& full_name, uint32_t& line,
                               bool& at_end_of_source);
il_source_file* top_level_source_file_for_seq(uint32_t seq);
bool seq_is_outside_primary_source_file(uint32_t seq);
bool seq_is_in_system_header(uint32_t seq);
il_source_file* primary_source_file();

} // namespace fe
