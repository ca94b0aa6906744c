// Macros. A definition is analysed once, so that an expansion only copies pieces:
//
//     #define f(x, y)  x + g(y ## 1, #x)
//     expanded x | "+ g(" | argument y | ## | "1" | "," | stringized x | ")"
#pragma once
#include "frontend/base/settings.h"
#include "frontend/lexer/lexer.h"

namespace fe {

struct macro_param {
  const char* name;                    // "__VA_ARGS__" for "..."
  bool needs_expansion : 1;            // used other than as an operand of # and ##
};

enum replacement_kind : uint8_t {
  rk_text,
  rk_paste,
  rk_raw_argument,
  rk_stringized,
  rk_charized,
  rk_expanded_argument
};
struct replacement_item {
  replacement_kind kind;
  uint32_t param;                      // arguments: from 0
  const char* text;                    // rk_text
  uint32_t length;
};

enum special_macro : uint8_t {
  sm_none,
  sm_line,
  sm_file,
  sm_base_file,
  sm_defined,
  sm_pragma,
  sm_microsoft_pragma,
  sm_counter,
  sm_timestamp,
  sm_date,
  sm_time,
  sm_stdc
};

struct macro_def {
  bool is_object_like : 1, is_variadic : 1;
  bool is_protected : 1;               // may not be redefined
  bool is_predefined : 1;
  bool no_pch : 1;                     // differs from run to run; not listed
  special_macro special;               // its text is computed
  uint32_t param_count, item_count;
  macro_param* params;
  replacement_item* items;
  uint32_t active;                     // expansions being read: while there are any it isn't expanded
};

// Microsoft's compilers expand __VA_ARGS__ beside ##, too, and drop a comma in front of an empty one without any ##.
inline bool expands_variadic_arguments() { return opt.microsoft_mode && opt.microsoft_version >= 1400; }

struct macro_state {                   // of a translation unit
  uint32_t counter = 0;                // __COUNTER__
  int stdc_value = 1;
  const char* command_line_text = nullptr; // definition being processed
  bool collects_arguments = false;         // of an invocation: its ")" is still to come
};
extern thread_local macro_state& macros;

// `name` was just read. True: its expansion comes next. False: it stays an identifier.
bool expand_macro(symbol* macro, pp_token& name);
bool is_defined_macro(const symbol_header* header, const source_position& at); // for #ifdef and defined

void proc_define();                                      // the rest of a #define line
symbol* define_predefined_macro(const char* value, const char* name, bool is_protected,
                                bool no_pch = false);    // a catastrophe when it had another
std::string without_marks(const char* text, size_t length);          // of a macro, for traces
bool is_macro_defined(const char* name);                 // defines it when it isn't
void define_predefined_macros();
void list_macro_definitions();

} // namespace fe
