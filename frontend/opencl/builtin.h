// The built-in functions of OpenCL C.
//
// A function has two names: `sqrt` is what a program calls, `__sqrt_4f32` the overload that the translator
// calls in the built-in library. Most functions are rows of opencl/builtins.def.
//
// There are thousands, and a program calls a few. So they are declared in the file scope, as if they had been there
// before the source began, when its first token of that name is read (find_symbol). That is only the first overload
// of a row: programs have variables called `step` and `length`. Look-up asks for the others. In C++ all are declared at
// once, for functions and templates of the program stand beside them.
#pragma once
#include <cstdio>
#include <string>
#include <unordered_map>
#include <vector>
#include "frontend/il/entity.h"
#include "frontend/opencl/extension.h"
#include "frontend/symbols/symbol.h"

namespace fe {

enum : uint16_t {                      // il_routine::builtin_function_kind
  bfk_prefetch = 344, bfk_as = 450, bfk_convert = 451, bfk_row = 452, bfk_row_of_two_sets = 453,
  bfk_select = 472, bfk_shuffle = 475, bfk_shuffle2, bfk_shufflevector, bfk_async_copy = 491, bfk_printf = 498,
  bfk_misc = 500, bfk_other,
  bfk_first = bfk_as, bfk_last = bfk_other,
  bfk_isnan = 1281, bfk_isinf, bfk_isfinite, bfk_isnormal, bfk_fpclassify, bfk_gnu = 1292, bfk_gnu_text,
};

struct opencl_builtin_row;
uint32_t opencl_builtin_row_number(const opencl_builtin_row* row);
const opencl_builtin_row* opencl_builtin_row_of_number(uint32_t number);       // null: there is none

struct opencl_builtin_state {          // of a translation unit
  bool types_are_made = false;         // those of the functions' parameters
  std::vector<symbol_header*> early_names;       // that were read before
  // Rows whose overloads are still to come, all but the first of the first one.
  std::unordered_map<const symbol_header*, std::vector<const opencl_builtin_row*>> lazy_rows;
  // Without overloads: the functions that a name can mean which is declared for any arguments. With them: those of
  // select, which "?:" on vectors calls even where the program's own functions hide them.
  std::unordered_map<const symbol_header*, std::vector<symbol*>> generic_instances;
  std::unordered_map<std::string, std::string> library_names;      // by those of families, where they differ
  il_routine *local_memory = nullptr, *region_memory = nullptr;    // tell a host's kernels where that is
};
extern thread_local opencl_builtin_state& opencl_builtins;

void declare_gnu_builtins();           // of GNU C and the host's processor, in every dialect
symbol* gnu_builtin_named(const symbol_header* name);    // __builtin_clz and its like, declared now; null: none
void declare_opencl_shufflevector();   // with the latter
void declare_opencl_builtins();        // behind opencl_type_init: what the names so far stand for, and the special ones
void declare_opencl_builtins_named(symbol_header* name); // which is new
void declare_extension_builtins(opencl_extension extension); // those that come with it
void declare_pending_pipe_builtins();  // for the packets that record_pipe_element_type got since
void declare_lazybuiltin_remaining(symbol* first);       // unless they are there
// float sqrt(float);    is the built-in function when the program, all of which is read, doesn't define it.
void settle_redeclared_builtins(il_scope* file_scope);
// int __sqrt_f32(int x) { ... }    is called otherwise outside when the program also has sqrt(x).
void name_apart_from_builtins(il_scope* file_scope);

// A function of one signature, under its own name.
symbol* enter_opencl_builtin_nonoverloaded(const char* name, il_type* routine_type, uint16_t kind);
symbol* enter_opencl_builtin_ellipsis(const char* name, il_type* routine_type, uint16_t kind); // takes more arguments
// An overload of `name` that is called `link_name` outside.
symbol* opencl_make_predefine_builtin(const char* name, const char* link_name, il_type* routine_type, uint16_t kind);

const char* library_name_of(const il_routine* builtin);  // by which the translator calls it

// select(value, value, condition), of these very types. Null: there is none.
symbol* opencl_select_function(il_type* value, il_type* condition);

// A line for each overload of each function: source name, external name, type.
void list_opencl_builtins(FILE* out);

} // namespace fe
