// What a run was asked to do besides the settings: modules read it here, the command line fills it in.
#pragma once
#include <cstdio>
#include <string>
#include <vector>
#include "frontend/state.h"

namespace fe {

struct run_job {
  // Texts belong to the caller's arguments.
  struct macro { const char* text; bool undefine; };
  std::vector<macro> macros;           // in the order given
  std::vector<const char*> preincludes, macro_preincludes;
  const std::string* source = nullptr; // the first one's text, when no file has it. Its name then means nothing

  std::vector<idle_unit> other_units;  // read behind the first one

  // Open while the run lasts; null: not asked for.
  FILE* raw_listing_file = nullptr;
  FILE* xref_file = nullptr;
  FILE* pp_output_file = nullptr;

  int64_t start_time = 0;              // seconds since 1970 (time_text)
  bool display_address_spaces = false; // types show them: from the first source line to the end

  run_job() = default;
  run_job(const run_job&) = delete;
  ~run_job() {
    for (FILE* file : {raw_listing_file, xref_file, pp_output_file})
      if (file) file == stdout ? fflush(file) : fclose(file);
  }
};
extern thread_local run_job& job;

} // namespace fe
