// From sequence numbers to files and lines.
//
// Two records are kept. Runs of lines as the source counts them (after #line and includes) stand in
// `lookup`, ascending, and are found by binary search. Physical lines come from the tree of files: the
// lines of a file are its own sequence numbers less those of the files it includes.
#include "frontend/il/source_file.h"

#include <algorithm>
#include <cstring>

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/alloc.h"
#include "frontend/il/il_state.h"
#include "frontend/lexer/token.h"

namespace fe {
namespace {

constexpr uint32_t kOpen = ~0u;        // last line not known yet

void remember(il_source_file* file, uint32_t first, uint32_t last, uint32_t line_of_first, bool physical) {
  source_files.cached_file = file;
  source_files.cached_first_seq = first;
  source_files.cached_last_seq = last;
  source_files.cached_line_offset = int32_t(line_of_first - first);
  source_files.cached_is_physical = physical;
}

bool is_logical_region(const il_source_file* file) { return !file->full_name; } // made by #line, no file of its own

uint32_t own_lines(const il_source_file* file) { return file->last_seq - file->first_seq + 1; }

// Sequence numbers that a closed inner file takes from the lines of the file around it.
uint32_t lines_taken(const il_source_file* file) {
  if (!is_logical_region(file)) return own_lines(file);
  uint32_t taken = 0;
  for (const il_source_file* inner = file->included_files; inner; inner = inner->next) taken += lines_taken(inner);
  return taken;
}

source_line physical_line(uint32_t seq, bool at_end) {
  il_source_file* file = top_level_source_file_for_seq(seq);
  if (!file) return {};
  il_source_file* physical = file;
  uint32_t taken = 0;                  // numbers between the physical file's first line and seq that aren't its own
  uint32_t run_start = file->first_seq;
  for (il_source_file* inner = file->included_files; inner && inner->first_seq <= seq;) {
    if (inner->last_seq < seq) {
      taken += lines_taken(inner);
      run_start = inner->last_seq + 1;
      inner = inner->next;
      continue;
    }
    run_start = inner->first_seq;
    if (!is_logical_region(inner)) {
      physical = inner;
      taken = 0;
    }
    inner = inner->included_files;
  }
  uint32_t line = seq + (physical->first_line_number - physical->first_seq) - taken;
  if (!at_end) remember(physical, run_start, seq, line - (seq - run_start), true);
  return {physical, line, at_end};
}

source_line logical_line(uint32_t seq, bool at_end) {
  auto& lookup = source_files.lookup;
  auto after =
      std::upper_bound(lookup.begin(), lookup.end(), seq, [](uint32_t s, auto* entry) { return s < entry->first_seq; });
  if (after == lookup.begin()) return {};
  il_seq_number_lookup_entry* entry = after[-1];
  if (seq > entry->last_seq) return {};
  if (!at_end) remember(entry->source_file, entry->first_seq, entry->last_seq, entry->line, false);
  return {entry->source_file, entry->line + (seq - entry->first_seq), at_end};
}

} // namespace

il_source_file* record_start_of_source_file(il_source_file* including_file, uint32_t first_seq, uint32_t first_line,
                                            const char* file_name, const char* full_name, const char* display_name,
                                            const source_file_flags& flags) {
  if (trace.debug_level >= 5) fprintf(diag.debug_output_file, "file = \"%s\", seq = %u\n", file_name, first_seq);
  il_source_file* file = alloc_source_file();
  file->file_name = file_name;
  file->full_name = full_name;
  file->display_name = display_name;
  file->first_seq = first_seq;
  file->first_line_number = first_line;
  file->is_pseudo_file = flags.is_pseudo_file;
  file->is_never_primary = flags.is_never_primary;
  file->is_system_header = flags.is_system_header;
  if (including_file) {
    including_file->included_files.append(file);
    if (including_file == il.header.source_files.first) including_file->last_seq = kOpen;
  } else {
    file->is_top_level = true;
    il.header.source_files.append(file);
  }
  add_seq_number_lookup_entry(file, first_seq, first_line);
  return file;
}

void add_seq_number_lookup_entry(il_source_file* file, uint32_t first_seq, uint32_t line) {
  if (is_traced("seq_number_lookup"))
    fprintf(diag.debug_output_file, "Created seq lookup %u for file %s seq %u line %u\n",
            il.header.seq_number_lookup_count, file->file_name, first_seq, line);
  il_seq_number_lookup_entry* entry = source_files.curr_seq_number_lookup_entry;
  if (!entry || entry->first_seq != first_seq) {
    if (entry && entry->last_seq == kOpen) entry->last_seq = first_seq - 1;
    entry = alloc_seq_number_lookup_entry();
    il.header.seq_number_lookup_entries.append(entry);
    ++il.header.seq_number_lookup_count;
    source_files.lookup.push_back(entry);
    source_files.curr_seq_number_lookup_entry = entry;
  }
  entry->line = line;
  entry->source_file = file;
  entry->first_seq = first_seq;
  entry->last_seq = kOpen;
  remember(file, first_seq, kOpen, line, false);
}

void record_end_of_source_file(il_source_file* file, uint32_t last_seq) {
  if (trace.debug_level >= 5) fprintf(diag.debug_output_file, "seq = %u\n", last_seq);
  file->last_seq = last_seq;
  source_files.curr_seq_number_lookup_entry->last_seq = last_seq;
  source_files.cached_file = nullptr;
}

static source_line find_line(uint32_t seq, bool physical) {
  if (seq == 0 || !il.header.source_files) return {};
  const source_file_state& s = source_files;
  if (s.cached_file && s.cached_is_physical == physical && s.cached_first_seq <= seq && seq <= s.cached_last_seq)
    return {s.cached_file, seq + s.cached_line_offset, false};
  // Just behind the last line of a top-level file: at its end.
  const il_source_file* top = top_level_source_file_for_seq(seq);
  if (!top) return {};
  bool at_end = top->last_seq == seq - 1;
  if (at_end) --seq;
  return physical ? physical_line(seq, at_end) : logical_line(seq, at_end);
}

source_line source_file_for_seq(uint32_t seq, bool physical) {
  source_line found = find_line(seq, physical);
  if (is_traced("source_file_for_seq", 5))
    fprintf(diag.debug_output_file, "File=%s, Line=%u, sequence number=%u\n",
            found.file ? found.file->file_name : "<NULL>", found.line, seq);
  return found;
}

void db_source_file_seq_info() {
  uint32_t count = 0;
  for (const auto* e = il.header.seq_number_lookup_entries.first; e; e = e->next, ++count)
    fprintf(diag.debug_output_file, "  first=%8u, last=%8u, line=%8u, file=%s\n", e->first_seq, e->last_seq, e->line,
            e->source_file->file_name);
  if (count != il.header.seq_number_lookup_count)
    fprintf(diag.debug_output_file, "  *** Sequence number count mismatch ***\n  il_header=%u, list=%u\n",
            il.header.seq_number_lookup_count, count);

  const source_file_state& s = source_files;
  if (s.cached_file)
    fprintf(diag.debug_output_file,
            "Cached source sequence conversion information:\n  file=%s\n  first_seq_number: %u\n  last_seq_number: %u\n"
            "  line_offset: %d\n  physical_line: %d\n",
            s.cached_file->file_name, s.cached_first_seq, s.cached_last_seq, s.cached_line_offset,
            s.cached_is_physical);
  static constexpr struct { const char* title; uint32_t behind_last; } kPlaces[] = {{"End of source", 1},
                                                                                    {"Last line of file", 0}};
  for (const auto& place : kPlaces)
    for (bool physical : {false, true}) {
      const source_line found = source_file_for_seq(lex.curr_seq_number + place.behind_last, physical);
      fprintf(diag.debug_output_file, "%s, physical_line=%s\nfile=%s, line=%u, end-of-source=%d\n", place.title,
              physical ? "TRUE" : "FALSE", found.file ? found.file->file_name : "<NULL>", found.line,
              found.at_end_of_source);
    }
}

void conv_seq_to_file_and_line(uint32_t seq, const char*& file_name, const char*& full_name, uint32_t& line,
                               bool& at_end_of_source) {
  source_line found = source_file_for_seq(seq);
  file_name = found.file ? found.file->file_name : "";
  full_name = found.file && found.file->full_name ? found.file->full_name : "";
  line = found.line;
  at_end_of_source = found.at_end_of_source;
  if (trace.debug_level < 5) return;
  if (!found.file) fprintf(diag.debug_output_file, "seq %u is outside of all source.\n", seq);
  else fprintf(diag.debug_output_file, "seq %u maps into line %u of file \"%s\".\n%s", seq, line, file_name,
               at_end_of_source ? "(really: at end of source)\n" : "");
}

il_source_file* top_level_source_file_for_seq(uint32_t seq) {
  il_source_file* file = seq ? il.header.source_files.first : nullptr;
  while (file && file->last_seq < seq - 1) file = file->next;
  return file;
}

bool seq_is_in_system_header(uint32_t seq) {
  const il_source_file* file = source_file_for_seq(seq).file;
  return file && file->is_system_header;
}

bool seq_is_outside_primary_source_file(uint32_t seq) {
  const il_source_file* file = source_file_for_seq(seq).file;
  if (!file) return false;
  if (file->is_pseudo_file) return true;
  return is_logical_region(file) && strcmp(file->file_name, primary_source_file()->file_name);
}

// The first top-level file, unless it only wraps the file that the user named: then a region that starts
// on its second line stands for that.
il_source_file* primary_source_file() {
  il_source_file*& primary = source_files.primary_source_file;
  if (!primary && (primary = il.header.source_files)) {
    il_source_file* inner = primary->included_files;
    while (inner && inner->is_never_primary) inner = inner->next;
    if (inner && is_logical_region(inner) && inner->first_seq == 2 && inner->first_line_number == 1) primary = inner;
  }
  return primary;
}

} // namespace fe
