// Statements. `break` and `continue` are jumps to labels without a name in the intermediate language, and stay that.
#include "frontend/c_text/state.h"
#include "frontend/nesting.h"
#include "frontend/types/type_test.h"

namespace fe {

// Turns a tree of statements into C text by recursion: each statement sets its source position,
// then its kind decides what is written. Blocks and loops with a scope go through open_scope,
// which names and declares the variables, and give the names back with close_names at their end.
// curr_function_scope, curr_return_type and last_statement must be set for the function
// beforehand. Variables that a return needs are left in function_variables, to be declared for the
// whole function.
void c_gen_state::put_statement(const il_statement* s) {
  nesting_level guard;
  if (s->kind == stmk_decl) return;
  set_output_position(s->position);
  const auto put_condition = [&] {
    put_char('(');
    put_expression(s->expr, false);
    put_char(')');
  };
  const auto put_body = [&](const il_statement* body) {
    indent += 2;
    body ? put_statement(body) : put_char(';');
    indent -= 2;
  };
  switch (s->kind) {
    case stmk_expr:
      put_expression(s->expr, false);
      return put_char(';');
    case stmk_if:
      put_str("if ");
      put_condition();
      // An "else" belongs to the nearest "if" without one.
      if (s->else_statement) put_char('{');
      put_body(s->body);
      if (!s->else_statement) return;
      put_str("} else ");
      return put_statement(s->else_statement);
    case stmk_while:
      put_str("while ");
      put_condition();
      return put_body(s->body);
    case stmk_end_test_while:
      put_str("do ");
      put_body(s->body);
      put_str(" while ");
      put_condition();
      return put_char(';');
    case stmk_for: return put_for(s);
    case stmk_goto: return put_str("goto " + label_name(s->label) + ";");
    case stmk_assigned_goto:
      put_str("goto *");
      put_expression(s->expr, true);
      return put_char(';');
    // The semicolon gives the label a statement of its own, as C wants one even before a closing
    // brace.
    case stmk_label: return put_str(label_name(s->label) + ":;");
    case stmk_return: return put_return(s);
    case stmk_block:
      put_char('{');
      indent += 2;
      put_block_contents(s);
      indent -= 2;
      set_output_position(s->block ? s->block->end_position : null_source_position);
      return put_char('}');
    case stmk_switch:
      put_str("switch ");
      put_condition();
      return put_body(s->body);
    case stmk_switch_case: {
      const il_switch_case_entry* entry = s->switch_case;
      if (!entry->case_value) {
        put_str("default:;");
      } else {
        put_str("case " + constant_text(entry->case_value));
        // The spaces matter: "1...5" would be read as a single number.
        if (entry->case_range_end) put_str(" ... " + constant_text(entry->case_range_end));
        put_str(":;");
      }
      return;
    }
    case stmk_init: {
      const il_variable* v = s->dynamic_init->variable;
      // The assignment operators that C++ generates for a class don't accept a volatile object.
      const bool is_volatile_copy = !is_c && is_class_type(innermost_array_element_type(v->type)) &&
                                    is_volatile_or_has_volatile_class_type(v->type);
      return put_assignments(is_volatile_copy ? "zor::removeVolatile(" + variable_name(v) + ")" : variable_text(v),
                             v->type, s->dynamic_init, ";");
    }
    case stmk_asm: return put_asm_entry(s->asm_entry);
    case stmk_empty: return put_char(';');
    default: internal_error("this statement as C text");
  }
}

void c_gen_state::put_for(const il_statement* s) {
  const il_for_loop& loop = *s->for_loop;
  const bool has_start = loop.scope || loop.init_statement;
  // Gives "{ i = 0; for (; i < 3; ++i) ... }". The braces hold the loop's variables and keep it
  // all one statement: after an "if" without braces, only "i = 0;" would depend on the condition.
  if (has_start) put_char('{');
  if (loop.scope) open_scope(loop.scope);
  if (loop.init_statement) put_statement(loop.init_statement);
  put_str("for (; ");
  if (s->expr) put_expression(s->expr, false);
  put_str("; ");
  if (loop.increment) put_expression(loop.increment, false);
  put_str(") ");
  s->body ? put_statement(s->body) : put_char(';');
  if (loop.scope) close_names(loop.scope);
  if (has_start) put_char('}');
}

void c_gen_state::put_return(const il_statement* s) {
  const bool lacks_value = !s->expr && !s->dynamic_init && !is_void_type(curr_return_type);
  if (s == last_statement && !s->expr && !s->dynamic_init) return;     // the function ends anyway
  put_str("return");
  if (lacks_value) {                         // nobody uses it, but a compiler may want one
    // The name is tied to the statement, so the second call returns the same one.
    function_variables.push_back({curr_return_type, generated_name(s)});
    put_str(" " + generated_name(s));
  } else if (s->expr) {
    put_char(' ');
    put_expression(s->expr, true);
  } else if (s->dynamic_init) {              // an aggregate in braces
    // Becomes one comma expression, such as "return (__T3.a = 1, __T3.b = 2, __T3);", whose value
    // is the filled variable.
    const std::string name = generated_name(s->dynamic_init);
    function_variables.push_back({curr_return_type, name});
    put_str(" (");
    put_assignments(name, curr_return_type, s->dynamic_init, ", ");
    put_str(name + ")");
  }
  put_char(';');
}

void c_gen_state::open_scope(const il_scope* scope) {
  open_names(scope);
  put_scope_pragmas(scope);                // some may stand at the start of a block only
  // GNU C wants these before any declaration in the block, so declarations_place comes after them.
  for (const il_label* label = scope->labels; label; label = label->next)
    if (label->is_block_local) put_str("__label__ " + label_name(label) + ";");
  // This is an offset into the text, so a flush before it is used would make it wrong.
  if (scope == curr_function_scope) declarations_place = text.size();
  // The same tests as in open_names: what is declared here must have got its name there.
  for (il_variable* v = scope->variables; v; v = v->next)
    if (!is_of_file(v)) declare_variable(v, true, true);
  for (il_variable* v = scope->variables_2; v; v = v->next)
    if (!is_of_function(v)) declare_variable(v, true, true);
}

void c_gen_state::put_block_contents(const il_statement* block) {
  const il_scope* scope = curr_function_scope->statement == block ? curr_function_scope
                          : block->block                          ? block->block->scope
                                                                  : nullptr;
  if (scope) open_scope(scope);
  for (const il_statement* s = block->body; s; s = s->next) put_statement(s);
  // Lets a later block use the names again, except those of variables that is_of_function accepts.
  // Two successive blocks with an automatic "x" both say "x" in C, but "x" and "x__1" in programs
  // that were C++.
  if (scope) close_names(scope);
}

} // namespace fe
