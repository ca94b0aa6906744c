// The state of one text, and all that writes it.
//
//   output.cpp        characters, lines, and where they stood in the source
//   names.cpp         what everything is called
//   types.cpp         types, and structures with the layout that they have here
//   values.cpp        constants and initial values
//   expressions.cpp   expressions
//   statements.cpp    statements and local variables
//   declarations.cpp  the file scope: types, functions, variables, pragmas; the text from start to end
//   kernels.cpp       what OpenCL's built-in functions, vectors and kernels become in C++
#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>
#include "frontend/base/trace.h"
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"
#include "frontend/lexer/pragma.h"

namespace fe {

bool is_va_list_type(const il_type* type);                // "va_list", which no program defines
bool is_va_list(const il_type* type);                     // that, or called otherwise; an array for many compilers

struct c_gen_state {
  c_gen_state();
  void gen_c_translation_unit(const char* file_name);

  // --- Output. No line grows beyond 300 columns unless a single word does; it is broken between two words. ---
  void put_char(char c);
  void put_str(std::string_view word);
  void put_directive(std::string_view line);              // on a line of its own
  void break_output_line();
  void end_output_line();
  void write_line_directive(uint32_t line, const il_source_file* file);
  void set_output_position(const source_position& at);    // what follows stands there in the source
  void put_note(const std::string& note);                 // for readers alone: " /* offset = 4 bytes */ "
  bool keeps(const void* entity) const;
  bool begin_entity(bool is_needed);                      // false: it isn't written
  void end_entity(bool is_needed);
  void put_source_files(const il_source_file* first);
  void flush();
  void flush_when_large();

  // --- Names ---
  void claim_file_scope_names(il_scope* file_scope);
  void claim_name(const source_corresp* entity, const std::string& name);
  std::string entity_name(const source_corresp* entity);
  std::string generated_name(const void* entity);         // "__T3"
  std::string member_name(const il_field* field);
  bool is_keyword(const std::string& name) const;
  std::string without_keyword(const std::string& name) const;         // "__xint"; for "t#1", "t__1"
  void add_local_name(const il_variable* variable);       // which hides nothing
  void open_names(const il_scope* scope);
  void close_names(const il_scope* scope);
  std::string label_name(const il_label* label);

  // --- Types ---
  std::string declaration(const il_type* type, std::string declarator, bool drops_const = false);
  std::string type_name(const il_type* type) { return declaration(type, ""); }
  std::string cast_text(const il_type* type) { return "(" + type_name(type) + ")"; }
  std::string pointer_cast_text(const il_type* type) { return "(" + declaration(type, "*") + ")"; }
  std::string base_type_name(const il_type* type);
  std::string parameter_list(const il_type* routine_type, const il_scope* body);
  static std::string convention_text(const il_type* routine_type);       // "__stdcall "; as declared
  void declare_type(const il_type* type, bool must_be_complete);
  void put_enum_definition(const il_type* type);
  void put_class_definition(const il_type* type);
  std::string bit_field_type_name(const il_field* field);  // empty: its own type's
  void put_typedef(const il_type* type);
  bool prints_as_enum(const il_type* type) const;
  std::string integer_kind_text(integer_kind kind) const;

  // --- Values ---
  std::string constant_text(const il_constant* constant);
  std::string integer_text(const il_constant* constant, const il_type* type);
  std::string float_text(double value, float_kind kind);
  std::string string_text(const il_constant* constant);
  std::string address_text(const il_constant* constant);
  std::string wide_string_array(const il_constant* constant);
  void put_initializer(const il_type* type, const il_constant* constant);
  void put_vector(const il_type* type, const il_constant* constant, bool is_initializer = false);
  void put_elements_in_order(const il_type* type, const il_constant* constant);
  void put_dynamic_value(const il_dynamic_init* init);
  // Initialises an object by assignments, each followed by `end`.
  void put_assignments(const std::string& object, const il_type* type, const il_dynamic_init* init, const char* end);
  void put_assignments(const std::string& object, const il_type* type, const il_constant* constant, const char* end,
                       bool is_clear = false);                     // is_clear: it holds zeros
  void put_zero_fill(const std::string& object, const char* end);

  // --- Expressions ---
  // parenthesised: an operation, that is. is_whole: not for a member or the address alone
  void put_expression(const il_expr_node* node, bool parenthesised, bool is_whole = true);
  void put_operand(const il_expr_node* operation, const il_expr_node* operand);
  bool is_volatile_copy(const il_expr_node* node) const;
  bool put_object_behind_comma(const il_expr_node* node);
  void put_operation(const il_expr_node* node);
  bool put_changed_bool(const il_expr_node* node);
  void put_infix_operation(const il_expr_node* node);
  void put_cast(const il_expr_node* node);
  void put_imaginary_cast(const il_expr_node* operand, const il_type* to);
  void put_imaginary_operation(const il_expr_node* node);
  void put_address_of(const il_expr_node* node);
  void put_field_access(const il_expr_node* node);
  void put_lvalue_cast(const il_expr_node* node);
  void put_constant_object(const il_expr_node* node);
  void put_temporary(const il_expr_node* node);
  void put_call(const il_expr_node* node);
  void put_arguments(const il_expr_node* first);
  static bool is_of_function(const il_variable* variable);               // declared at its start, not in a block
  static bool is_of_file(const il_variable* local);                      // or outside
  std::string variable_name(const il_variable* variable);
  std::string variable_text(const il_variable* variable);
  std::string routine_text(const il_routine* routine);

  // --- Statements ---
  void put_statement(const il_statement* statement);
  void put_for(const il_statement* loop);
  void put_return(const il_statement* statement);
  void open_scope(const il_scope* scope);                 // its names and declarations; close_names ends it
  void put_block_contents(const il_statement* block);

  // --- Declarations ---
  void put_scope_pragmas(const il_scope* scope);
  void put_entity_pragmas(const void* entity);
  void put_pragma(const il_pragma* pragma);
  void put_stdc_pragma(uint8_t kind, uint8_t state);
  void find_hoisted(const il_scope* file_scope);
  void declare_types(il_scope* scope);
  void declare_routine(const il_routine* routine);
  std::string local_declaration(const il_type* type, const std::string& name);
  std::string register_text(const il_variable* variable) const;
  static std::string register_name(const il_variable* variable);           // of one that has its own
  void define_routine(il_routine* routine);
  template <class Entity> void put_linker_words(const Entity& entity, bool may_be_repeated);
  void put_routine_words(const il_routine* routine, bool is_definition);
  void declare_variables(il_scope* file_scope);
  void declare_variable(il_variable* variable, bool declares, bool defines);
  void put_asm_entry(const il_asm_entry* entry);
  void put_asm_block(const il_asm_entry* entry);

  // --- Kernels ---
  static bool is_builtin_of_opencl(const il_routine* routine);
  std::string builtin_name(const il_routine* routine);
  std::string element_text(const il_expr_node* projection);
  std::string swizzle_text(const il_expr_node* projection);
  void add_kernel_metadata(const std::string& name, const il_scope* body);
  void put_guard(bool begins);                            // of C++ functions that C calls

  std::string text;                      // not written yet
  FILE* output_file = nullptr;
  // While the front end is traced: each thing on a line of its own, with notes, and what nobody needs, too.
  const bool annotates = trace.debug_tracing;
  uint32_t indent = 0;
  uint32_t column = 0, no_break_depth = 0;
  bool line_directive_active = false;
  uint32_t directive_line = 0, default_line = 0;
  const il_source_file *directive_file = nullptr, *default_file = nullptr;

  bool is_c;                             // else C++
  std::unordered_set<std::string> file_names;                          // taken by the file scope
  std::unordered_map<const void*, std::string> given_names;            // of entities that can't have their own
  std::unordered_set<const il_type*> named_typedefs;                   // the others are members of classes
  std::unordered_map<const void*, uint32_t> numbers;                   // for generated names
  std::unordered_set<std::string> tag_names, visible_names;            // of types; of variables in the open blocks
  std::unordered_map<const void*, std::string> local_names;            // variables and labels of this function
  std::unordered_set<std::string> label_names;
  std::vector<std::pair<const il_type*, std::string>> hoisted_types;   // of functions, with what their names get
  std::vector<std::pair<il_variable*, std::string>> hoisted_variables;
  std::unordered_set<const il_type*> declared_types;
  std::unordered_set<const il_constant*> declared_strings;             // wide ones, in this function

  const il_scope* curr_function_scope = nullptr;
  const il_type* curr_return_type = nullptr;
  const il_statement* last_statement = nullptr;                        // of that function, in whatever blocks it lies
  // Variables of the whole function: temporaries, and in programs that were C++ all others, too.
  std::vector<std::pair<const il_type*, std::string>> function_variables;
  std::string needed_declarations;       // of string arrays and named registers, for the function or the variable
  size_t declarations_place = 0;         // where all these go
  bool calls_setjmp = false;
  std::string metadata;                  // of all kernels so far
  uint8_t stdc_states[4] = {0, 3, 3, 3}; // of the file: FP_CONTRACT, FENV_ACCESS, CX_LIMITED_RANGE
};

} // namespace fe
