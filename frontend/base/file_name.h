// File names, the directories that are searched for included files, and the module id: a text that is
// unique to one translation unit and goes into the names of internal entities.
//
// The search list holds, in order: the directory of the file being read (when its neighbours are searched),
// the directories of the command line, the default system directory. <name> starts behind the first kind.
#pragma once
#include <list>
#include <string>
#include <unordered_set>
#include "frontend/fe.h"

namespace fe {

// The final separator belongs to the directory: "a/b.h" is "a/" and "b.h".
const char* base_file_name(const char* name);
const char* file_name_suffix(const char* name);          // the last '.' of the base name, or the end
inline bool is_absolute_file_name(const char* name) { return *name == '/'; }
std::string compose_file_name(const std::string& directory, const char* name);
std::string derive_file_name(const char* name, const char* suffix); // "dir/src.cl", ".ll" -> "src.ll"
std::string normalize_file_name(const char* name, bool keep_relative = false); // absolute, without "." and ".."
bool is_primary_source_file(const char* name);
const char* intern_dir_name(const char* file_name);  // equal directories are the same text, until the end of the run

struct include_dir {
  const char* name;                    // "" or without a final separator, as given
  bool is_system;
};
using include_dir_list = std::list<include_dir>;

void add_include_search_dir(const char* name, bool is_system);
void add_default_include_dir();
void remove_duplicate_include_dirs();    // non-system entries that name a system directory
void push_primary_include_search_dir(const char* directory, bool is_system); // entering a file
void trace_search_path(const std::string& what);                      // under a flag, with the list
void pop_primary_include_search_dir(const char* directory, bool is_system);  // back in the file of `directory`

uint32_t crc32_of_string(const char* text, uint32_t previous = 0);
const char* make_module_id(const char* seed = nullptr);

struct file_name_state {
  include_dir_list include_search_list;
  include_dir_list::iterator angle_bracket_search_start = include_search_list.end();
  bool search_including_file_dir = true;
  const char* primary_source_dir = "";
  std::unordered_set<std::string> dir_names;
  std::string module_id;

  file_name_state() = default;
  file_name_state(const file_name_state&) = delete;
};
extern thread_local file_name_state& file_names;

} // namespace fe
