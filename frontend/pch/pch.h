// Precompiled headers. What a unit has after the directives at its start is kept in a file, so that a later one that
// begins alike need not read its headers:
//
//     #include "types.h"       recorded, then run
//     #define N 8              recorded, then run: the header stop
//                              the next line: here the file is written
//     kernel void f() ...
//
// The next run with the same options, in the same directory, with the same headers, records its directives, finds them
// in the file, takes the unit from there and goes on behind the last one that the file covers.
//
//   this header        which file is used, and when one is made
//   snapshot.h         a unit as bytes
//   packed_records.h   its records, of which function bodies are read when somebody asks for them
#pragma once
#include <string>
#include <vector>
#include "frontend/lexer/directive.h"
#include "frontend/pch/record.h"

namespace fe {

struct pch_event {
  enum event_kind : uint32_t { none, command_line, pp_directive };
  event_kind kind = none;
  uint32_t option = 0;                   // command_line: its number
  bool option_value = false;
  uint32_t directive = dk_not_valid;     // pp_directive: a directive_kind
  std::string text;
  source_position position{};            // the line in its file
  // Where reading goes on behind the directive: the text, and the lines before it.
  const char* next_line = nullptr;
  uint32_t lines = 0;
};

struct pch_state {
  std::vector<pch_event> command_line_events;            // options that a header depends on, in order
  std::vector<pch_event> source_events;                  // the directives before the first token
  source_position first_token{};                         // behind them; its line in the file
  bool hdrstop_seen = false;
  bool header_stop_pending = false;                      // a file is to be written at the first token
  bool changes_behind_header_stop = false;               // directives there do
  bool declarations_seen = false;
  struct { bool cannot_create_file; uint32_t counter; } at_header_stop{}; // what the next line could change
  record_set of_new_unit;                                // the records before the source is read
  pending_pragma* pragmas_before_first_token = nullptr;  // from the file in use
};
extern thread_local pch_state& pch;

void add_command_line_pch_event(uint32_t option, bool value, const char* text);

// Once, when the primary source is open and nothing of it was read. True: what comes before the header stop is there.
bool precompiled_header_processing();

// In front of each declaration of the file scope: at the first one of the primary source the file is written, unless
// that is done.
void continue_precompiled_header();

uint32_t print_pch_event_statistics(uint32_t total);     // adds the bytes that they take

} // namespace fe
