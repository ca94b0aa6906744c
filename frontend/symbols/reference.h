#pragma once
#include "frontend/symbols/symbol.h"
namespace fe {
inline void record_symbol_reference(uint32_t, symbol* s, const source_position&, bool) { s->is_referenced = true; }
}
