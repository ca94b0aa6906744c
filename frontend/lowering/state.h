// What lowering keeps while it rewrites a program to what the translator takes.
#pragma once
#include <map>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>
#include "frontend/fe.h"

namespace fe {

// int f(int a = []{ return 1; }(), int b = 2): its type, f, and the second parameter from the end.
struct default_argument_closure { const il_type* type; const il_routine* routine; uint32_t place; };

struct lowering_state {                // of a translation unit
  std::unordered_map<const source_corresp*, const il_scope*> homes; // with -g: see lowering/source_view.h
  std::unordered_map<const il_routine*, std::string> spir_names;       // of functions in C++
  std::vector<default_argument_closure> default_argument_closures;     // for SPIR's names
  std::unordered_map<const il_type*, std::string> signature_codes;     // of function templates, by their patterns
  uint32_t unnamed_types = 0;            // that have got a name
  std::unordered_map<const void*, uint32_t> numbers;       // of blocks and unnamed types where they are, see names.cpp
  il_variable* last_static_object = nullptr; // the start of the list of those with destructors
  il_routine* recording_routine = nullptr;   // puts one into that list
  uint32_t static_objects = 0;           // that have a guard or an entry in that list
  il_type *type_info_type = nullptr, *base_entry_type = nullptr; // records of lowering/type_info.cpp
  std::map<std::string, il_variable*> type_infos; // by the type's code
  il_type* table_entry_type = nullptr;   // {d, i, f}, see lowering/virtual_functions.cpp
  std::map<std::pair<const il_type*, const il_base_class*>, il_variable*> tables;
  std::map<std::pair<const il_type*, const il_base_class*>, il_variable*> table_lists;
  std::map<std::vector<std::pair<int64_t, const void*>>, il_variable*> equal_tables;       // by their numbers and addresses
  std::map<std::pair<const il_routine*, const il_routine*>, il_routine*> result_adjusters;
  il_type *stack_entry_type = nullptr, *catch_entry_type = nullptr, *region_entry_type = nullptr,
          *array_entry_type = nullptr;   // see lowering/exceptions.cpp
  std::map<const il_type*, std::string> shortened_codes;               // of classes whose arguments are endless
  il_type* guid_type = nullptr;
  std::map<std::string, il_variable*> guids; // by their text
  uint32_t exception_tables = 0;
  uint32_t freeing_routines = 0;         // see lowering/objects.cpp
  std::unordered_map<const il_routine*, bool> idle_routines;           // see lowering/idle_objects.cpp
  std::map<std::string, il_variable*> runtime_variables;
  std::map<std::string, il_routine*> runtime_routines;
};
extern thread_local lowering_state& lowering;

} // namespace fe
