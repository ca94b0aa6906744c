// What each pragma does when its time comes. pragmas.def says which function does which.
#pragma once
#include "frontend/lexer/pragma.h"

namespace fe {

struct pragma_target { void* entity; il_entry_kind kind; il_statement* statement; }; // all null: it stands alone

namespace pragma_handlers {

using function = void(const pending_pragma& pragma, const pragma_target& target);
function format_arguments, pack, ident, once, stdc, stdc_state, opencl, unroll, gcc, diagnostics, debug, macro_stack,
    map_region, comment, conform, include_alias;

} // namespace pragma_handlers

} // namespace fe
