// What happens to a scope's symbols when it closes: those that nobody uses or defines are reported, and
// all leave the look-up.
#pragma once
#include "frontend/scopes/scope_stack.h"

namespace fe {

// `first` and the symbols behind it. The file scope and namespaces are wrapped up twice: when they end, and at the end
// of the unit, which is when their symbols are checked.
void wrapup_scope(scope_kind kind, symbol* first, bool end_of_unit, bool check_symbols = true);
void wrapup_file_scope();                                // at the end of the unit

void finish_function_body_processing(il_scope* function_scope);

// A C99 inline definition with external linkage may neither refer to what is internal to the unit nor
// define a modifiable static variable. Whether it stays an inline definition shows at the end of the file.
void note_reference_in_inline_definition(const source_corresp* entity, const source_position& at);
void note_static_variable_in_inline_definition(const il_variable* variable, const source_position& at);
void report_c99_inline_definitions();

} // namespace fe
