// Statements. A function's body is read into a tree of il_statement records.
//
// A stack holds the constructs that are open. Its top entry knows where the next statement goes:
//
//     if (c) a(); else { b(); return; }
//     ^ entry "if"                         a() goes to its then part
//                      ^ entry "compound"  b() and return go to the block
//
// Beside it goes the question whether control can reach the current point, for warnings.
#pragma once
#include <map>
#include <vector>
#include "frontend/base/settings.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/stmt.h"
#include "frontend/statements/goto_checks.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/int_value.h"

namespace fe {

enum stmt_stack_kind : uint8_t { ssk_compound, ssk_if, ssk_switch, ssk_try_block, ssk_while, ssk_do, ssk_for };

struct reachability {
  bool reachable;                      // control can reach the current point
  bool falls_through;                  // by ordinary flow; not behind a call that never returns
  bool reported;                       // "statement is unreachable" was given here, or must not be

  void merge(const reachability& other) {
    reachable |= other.reachable;
    falls_through |= other.falls_through;
    reported |= other.reported;
  }
};

struct stmt_stack_entry {
  stmt_stack_kind kind;
  il_statement* statement;             // of the construct; the block of a compound statement

  // The list that the next statement goes to.
  il_statement* list_block;            // a block made to hold it; null: none
  il_statement* last_statement;
  il_statement* decl_statement;        // whose declaration is being read
  il_statement* before;                // the last one of the construct around it, when this one began

  bool in_else_part : 1;
  bool in_for_init : 1;
  bool is_statement_expression : 1;    // the body of one, or inside it
  bool contains_label : 1;
  bool contains_case_label : 1;
  bool condition_is_true : 1;          // always, as far as the source tells
  bool is_inside_switch : 1;
  bool has_no_scope : 1;               // of a for statement that declares in the block around it

  reachability at_start, merged;       // merged: from every way out
  il_label *break_label, *continue_label;      // made by the first jump to them
  uint32_t outer_loop_start;           // of a loop: the function's loop_start around it
  il_entity_list_entry* last_declared; // the last entity of decl_statement
  source_position start;               // of the statement that is being read, its label included
};

struct case_value_order {
  bool operator()(const il_constant* a, const il_constant* b) const { return compare_integer_constants(a, b) < 0; }
};
using case_table = std::map<const il_constant*, il_switch_case_entry*, case_value_order>;

struct bypassed_initialization { il_variable* variable; size_t block; bool is_bypassed; };

struct pending_cleanup { il_variable* variable; size_t construct; };   // index in the stack

// Where "for (int i = 0; ...)" declares i: for the loop alone, or, as of old, for the rest of the block.
struct for_scope_state {
  enum rule : uint8_t { by_option, standard, old };
  struct entry { const symbol_header* label; rule saved; };
  rule curr = by_option;
  std::vector<entry> stack;            // #pragma conform(forScope, push)
  bool is_old() const { return curr == by_option ? opt.old_for_init : curr == old; }
};

struct statement_state {               // of a translation unit
  std::vector<stmt_stack_entry> stack;
  std::vector<pending_cleanup> cleanups; // of the open constructs (statements/cleanup.h), in source order
  reachability reach{true, true, false};
  std::vector<case_table> switches;    // the cases of the open ones
  // Initialised variables of the blocks inside open switches, in source order.
  std::vector<bypassed_initialization> switch_initializations;
  goto_checks gotos;
  std::vector<il_statement*> jumps_and_labels; // of C++: they know their lifetimes
  std::vector<il_scope*> value_blocks;  // the scopes of this body's statement expressions
  bool begins_function_try_block = false;        // the next "try" stands for the whole body
  for_scope_state for_scope;
  uint32_t open_guards = 0;            // up to here in the stack, "__leave" has a "__try" to end; 0: none is open
  il_variable* caught_object_address = nullptr;  // of the run-time library: where a handler finds the exception
};
extern thread_local statement_state& statements;

enum compound_kind : uint8_t { cs_nested, cs_function_body, cs_statement_expression, cs_try_block, cs_handler,
                              cs_declaration,            // if (f()) T t; has a scope of its own
                              cs_for_each, cs_element }; // a loop's range, and what each step takes from it

// Reads "{ ... }" and gives its block. Of a function's body the "}" stays the current token.
il_statement* compound_statement(compound_kind kind);
// Around a statement expression in C() : n(({ ... })) {}
void begin_statements_before_body();
void end_statements_before_body();
void statement(bool is_dependent = false, bool extension_seen = false);
// Folding, sizeof and typeof drop expressions. Blocks in them lie in no statement then: their scopes go, too.
void drop_unused_value_blocks(const il_scope* function_scope);
inline bool in_statement_expression() {
  return !statements.stack.empty() && statements.stack.back().is_statement_expression;
}
inline bool in_for_init() { return !statements.stack.empty() && statements.stack.back().in_for_init; }

// Appends a statement where the parser is.
il_statement* add_statement_at_stmt_pos(statement_kind kind, const source_position& position);
void add_statement_list(il_statement* list);

// Lists what a declaration inside a function declared in its statement.
void add_entity_to_decl_statement(const symbol* s);

// A switch or goto that jumps over the initialisation of this variable is reported.
void note_initialization(il_variable* variable);

// Says that the statement here can't be reached, once for each stretch.
void warn_if_unreachable(message_id m, const source_position& position);

} // namespace fe
