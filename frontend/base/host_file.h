// Files of the host: opening with a reason when it fails, dates, directories. What a failed open means to the user is said
// by diagnostics/file_errors.h.
#pragma once
#include <cstdio>
#include <string>
#include <vector>
#include "frontend/fe.h"

namespace fe {

struct file_open_status {
  enum problem_flag : uint8_t { not_found = 1, other_error = 2, not_regular = 4, directory = 8, invalid_name = 16 };
  uint8_t problems = 0;                // 0: the file is open
  int error_number = 0;                // of the system, when it refused
};

FILE* open_file_with_status(const char* name, const char* mode, file_open_status& status);
FILE* open_source_file(const char* name, file_open_status& status);
FILE* open_input_file(const char* name, file_open_status& status);
FILE* open_output_file(const char* name, bool binary, file_open_status& status);            // never the primary source
bool close_file_with_status(FILE* file, int& error_number);  // true: something wasn't written; leaves stdout open
void remove_file(const char* name);                                  // a catastrophe when it can't be done

bool is_regular_file(const char* name);
bool is_directory(const char* name);
bool is_same_file(const char* name, const char* other_name);
bool file_modification_time(const char* name, int64_t& time);        // false and 0: no regular file
int64_t file_change_stamp(const char* name);  // differs when the file was written since; 0: no regular file
std::string file_modification_time_text(const char* name);  // "Wed Jun 30 21:49:08 1993"; empty: no regular file
std::string time_text(int64_t time);
std::vector<std::string> files_in_directory(const char* directory, const char* suffix); // names, in order
std::string current_directory();

struct host_file_state {
  std::string current_directory_name = current_directory();          // at the start of the run

  host_file_state() = default;
  host_file_state(const host_file_state&) = delete;
};
extern thread_local host_file_state& host_files;

} // namespace fe
