// The constructs on the statement stack, for those who read them.
#pragma once
#include "frontend/statements/statement.h"

namespace fe {

inline stmt_stack_entry& curr_construct() { return statements.stack.back(); }
inline bool is_loop(const stmt_stack_entry& entry) { return entry.kind >= ssk_while; }

// Opens a construct at its keyword, which is skipped: its statement is appended and the entry pushed.
il_statement* open_construct(stmt_stack_kind kind, statement_kind statement);
// Closes it: control goes on from every way out that there is.
void close_construct();

// In C99 such statements are scopes, for what they declare in passing: `if (sizeof(enum { a, b }))`. The statements
// added meanwhile get a block only when something was declared. `before`: what the opening answered.
il_statement* open_statement_scope();
void close_statement_scope(il_statement* before);
void put_declaration_before_loop(il_statement* before);  // of a for statement without a scope of its own
bool holds_statement_list();                             // the construct's statements stand in a block

source_position statement_start();     // of the one being read, its label included
// refusal: of jumps from outside into it.
void push_stmt_stack(stmt_stack_kind kind, il_statement* statement, message_id refusal = message_id(0));
void pop_stmt_stack();

// Labels. A name's label belongs to the whole function, one of "__label__" to its block.
il_label* scan_label(bool is_definition, bool is_local_declaration);
il_statement* define_label(il_label* label);
il_label* make_label(const source_position& at);         // without a name
// what: for the trace of the control flow.
void jump_to_construct_label(il_label*& label, const char* what, const source_position& at, const source_position& end);
void define_construct_label(il_label* label, const char* what);        // null: nobody jumps there

// The statements, each at its keyword.
void if_statement();
void switch_statement();
void while_statement();
void do_statement();
void for_statement(bool has_element = false);            // has_element: the body begins with what a step takes
bool is_for_each();
void for_each_statement();
void loop_over_range();                                  // the block that it becomes
void range_declaration();
void goto_statement();
void break_statement();
void continue_statement();
void return_statement();
void try_block_statement();
void guarded_statement();              // Microsoft's __try { } __except (1) { }
void leave_statement();
bool in_handler_of_function();         // f() try { } catch (int) { here }
void throw_again_without_object();     // at the end of a constructor's or destructor's
void check_end_of_function_part();     // f() try { } catch (int) { }: each block needs its return
void case_label();
void default_label();
void expression_statement();
void declaration_statement(bool extension_seen);
void dependent_statement();
void report_bypassed_initializations(size_t first, const source_position& switch_position);

// At `return;` and, with at_end, where the function's end is reached. Gives the value that main returns by itself.
il_expr_node* check_missing_return_value(bool at_end);
void check_noreturn();                                   // a function that never returns, at a return

bool condition_is_known_true(const il_expr_node* condition);

} // namespace fe
