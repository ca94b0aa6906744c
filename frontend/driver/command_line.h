// The command line: options as a table (options.def), the parser that walks them, and what a run keeps of
// them besides the settings.
//
//     --opencl=1.2  --opencl 1.2  --ope=1.2      one option: a name may be cut short while it stays unique
//     -Pw -Idir -I dir                           letters may be joined; an argument may follow directly
//     -- -file.cl                                "--" ends the options
#pragma once
#include <bitset>
#include <string>
#include <string_view>
#include <vector>
#include "frontend/base/settings.h"

namespace fe {

enum option_id : uint8_t {
#define FE_OPTION(id, name, on_text, on_letter, off_text, off_letter, flags, effect) option_##name = id,
#include "frontend/driver/options.def"
#undef FE_OPTION
};
constexpr uint32_t option_end = [] {
  uint32_t end = 0;
#define FE_OPTION(id, ...) end = id < end ? end : id + 1;
#include "frontend/driver/options.def"
#undef FE_OPTION
  return end;
}();

// One spelling of an option.
struct option_row {
  enum row_flag : uint8_t { ARG = 1, NO_PCH = 2, INVALID = 4 };

  option_id id;
  uint8_t flags;
  bool on;                             // the value that this spelling gives
  char letter;                         // after a single dash; 0: none
  std::string_view name;
  bool settings::*setting;             // one of these three
  const char* settings::*text;
  void (*apply)(option_id id, bool on, const char* argument);
};

struct command_line_state {
  std::bitset<option_end> given;       // either spelling of the option
  bool printed_information = false;    // version or configuration: no source file needed
  size_t quoted_only_dirs = 0;         // include directories before "-I -"
  std::string module_file_name;        // empty: the module only goes to the caller
  const char* option_argument = nullptr;
  const char* const* last_argument = nullptr; // element of the option just read, or of its argument
  const char* const* source_argument = nullptr; // element that must be the source: the last
  int option_index = 1;                // next element to read
  const char* option_cursor = nullptr; // next letter of a cluster
};
extern thread_local command_line_state& command_line;

inline bool given(option_id id) { return command_line.given[id]; }
bool& setting_of(option_id id);        // of an option that only sets one

void process_command_line(int argc, const char* const* argv);
const option_row* get_next_option(int argc, const char* const* argv); // null: operands follow

void resolve_language_modes();         // makes the settings fit the dialect; language_modes.cpp

const char* emit_kind_output_file(uint32_t emit_kind);   // null: none

} // namespace fe
