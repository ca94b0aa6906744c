// Variables with the attribute "cleanup": a function gets their address when control leaves their block.
//
//     {
//       struct file f __attribute__((cleanup(close))) = open(1);
//       if (f.is_empty) return f.size;   becomes   { long r = f.size; close(&f); return r; }
//       read(&f);
//     }                                  becomes   close(&f); }
//
// Each way out gets its calls as statements, those of the latest variable first. Which variables a goto leaves is known
// at the function's end.
#pragma once
#include "frontend/statements/statement.h"

namespace fe {

void note_cleanup(il_variable* variable);                // at the end of its declaration
// C's "__try { } __finally { }": jumps out of its first block run the second one.
size_t open_guard(const source_position& at);            // in front of the first, which forget_cleanups closes
void scan_finally_block(size_t guard);                   // at its "{"
// At a jump or the end of a construct: the calls for variables of the statement stack's entries from `outermost` on.
void add_cleanup_calls(size_t outermost, const source_position& at);
void forget_cleanups(size_t outermost);                  // their constructs are closed
void add_cleanup_calls_of_gotos();
// Evaluates what a function returns before its variables are gone.
il_expr_node* value_before_cleanup(il_expr_node* value, const source_position& at);

} // namespace fe
