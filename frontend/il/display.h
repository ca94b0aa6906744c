// The IL as developers and tests read it. `build/fe --il FILE` prints the whole program:
//
//     function f: kernel void (__global int *p, short s)
//       if (p != (__global int *)0)
//         then expr (p[0] = (int)s)
//
// One line of C for each expression, with every conversion that was inserted; or, with show_trees, one
// line for each node, with its type:
//
//     operator: =, result type: int
//       [lvalue] operator: [], result type: __global int
//         variable: name = p, node type: __global int *
//
// The db_ functions print single entries to the debug output, for traces and from a debugger.
#pragma once
#include <string>
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "frontend/il/type.h"

namespace fe {

inline constexpr const char* kAccessNames[] = {"public", "protected", "private", "inaccessible"};  // by access_kind
inline constexpr const char* kStorageNames[] = {"extern",  "static",   "auto", "unspecified",      // by storage_class
                                                "typedef", "register", "asm"};

class il_display {
 public:
  std::string text;                    // everything is appended here
  bool show_trees = false;
  bool show_positions = false;         // of statements, as line/column
  bool show_details = false;           // of classes: functions, static members, using-declarations; of functions: what
                                       // callers have to know besides the types

  void program(const il_header_record& header); // types, variables and functions that the source declares
  void routine(const il_routine* routine, int indent = 0);
  void variable(const il_variable* variable, int indent = 0);
  void statements(const il_statement* first, int indent, const char* prefix = "");

  void expression(const il_expr_node* expr, int indent);       // as a tree
  void constant(const il_constant* constant);
  void aggregate(const il_constant* aggregate, int indent);
  void dynamic_init(const il_dynamic_init* init, int indent);

  // In words: "ptr to __global int", "struct S {", its fields and their places. Abbreviated: tags by name.
  void type(const il_type* type, bool abbreviated = false);
  void scope(const il_scope* scope);                           // "block scope 3"
  void types_of(const il_scope* scope, int indent);
  il_display& lifetime_name(const il_object_lifetime* lifetime); // "block [function scope 2 (f)]"
  void lifetime(const il_object_lifetime* lifetime, int indent); // and those inside it
  void lifetime_stack(const il_object_lifetime* innermost);
  void pending_destructions(const il_object_lifetime* lifetime); // if it ended now, and then those around it
  void entry_in_line(const void* entry, il_entry_kind kind);   // its value, name or kind
  void entry(const void* entry, il_entry_kind kind);           // what it is, and all that it points to
  void source_files(const il_source_file* first, int indent);

 private:
  il_display& add(const char* s) { text += s ? s : "<null>"; return *this; }
  il_display& add(const std::string& s) { text += s; return *this; }
  il_display& add(uint64_t n) { text += std::to_string(n); return *this; }
  il_display& blanks(int count) { text.append(count < 200 ? count : 200, ' '); return *this; }
  il_display& name(const source_corresp* entity, il_entry_kind kind);
  il_display& c_type(const il_type* type);
  il_display& c_expr(const il_expr_node* expr);
  void position(const char* before, const source_position& at);
  void value(const char* label, const il_expr_node* expr, int indent);
  void initialization(const il_dynamic_init* init, int indent); // or that there is none
  void destruction(const il_dynamic_init* init, const char* before);
  void expression_summary(const il_expr_node* expr);           // " (operator +)"
  void base_class(const il_base_class* base);
  void field(const il_field* field);
  void class_type(const il_type* type);
  void members(const il_class_type_supplement* supplement);
  void routine_type(const il_type* type);
  void statement(const il_statement* statement, int indent, const char* prefix);
  void locals(const il_scope* scope, int indent);
  void declarations(const il_scope* scope, int indent);        // with those of its classes and namespaces
};

void db_write(const il_display& display);
void db_scope_lists(const il_scope* scope);              // those that the debug flags dump_... ask for
void db_expression(const il_expr_node* expr);
void db_statement(const il_statement* statement);
void db_type(const il_type* type);
void db_constant(const il_constant* constant);
void db_entry(const void* entry, il_entry_kind kind);

} // namespace fe
