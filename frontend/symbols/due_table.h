// A list of symbols that comes from a precompiled header has no table by name yet: its `by_name` is table_is_due, and
// the table is made when somebody looks for a name. Most lists, those of structures, are never asked.
#pragma once
#include "frontend/symbols/symbol.h"

namespace fe {

extern hash_table* const table_is_due;

} // namespace fe
