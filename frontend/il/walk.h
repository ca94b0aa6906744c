// The one traversal of expressions, and of the constants, initialisations and statements inside them.
//
//     expr_walk_control control;
//     control.pre_expr_callback = [](il_expr_node* node, expr_walk_control& walk) {
//       if (node->kind == enk_statement) walk.result = walk.terminate = true;
//     };
//     walk_expr_tree(expr, control);
//     return control.result;
//
// A callback ends the walk with `terminate`; a pre-callback that has dealt with an entry itself sets
// `skip_children`. It may also overwrite the entry: the walk goes on with what it holds then. What an
// expression merely names (variables, routines, types) isn't entered. Long chains of operators, as in
// a + b + c + ..., need no stack: their first operands are followed in a loop.
#pragma once
#include <functional>
#include <vector>
#include "frontend/il/expr.h"

namespace fe {

struct expr_walk_control {
  template <class Entry> using callback = std::function<void(Entry*, expr_walk_control&)>;
  callback<il_expr_node> pre_expr_callback, post_expr_callback;            // before and after what lies below
  callback<il_constant> pre_constant_callback, post_constant_callback;
  callback<il_dynamic_init> pre_dynamic_init_callback, post_dynamic_init_callback;
  callback<il_statement> pre_statement_callback, post_statement_callback;
  callback<il_type> type_callback;     // every type met on the way

  bool terminate = false;
  bool skip_children = false;
  bool result = false;                 // for the callbacks and the caller alone

  bool walk_constants = false;         // enter the constants of nodes, initialisations and case labels
  bool walk_constant_source_exprs = false;   // a folded constant: the expression that it came from instead

  std::vector<il_expr_node*> spine;    // the walk's own: operations whose first operand is being visited
};

void walk_expr_tree(il_expr_node* node, expr_walk_control& control);
void walk_expr_list(il_expr_node* first, expr_walk_control& control);      // linked by next
void walk_constant_tree(il_constant* constant, expr_walk_control& control);
void walk_dynamic_init_tree(il_dynamic_init* init, expr_walk_control& control);
void walk_statement_tree(il_statement* statement, expr_walk_control& control);
void walk_statement_list(il_statement* first, expr_walk_control& control);

} // namespace fe
