// #pragma.
#pragma once
#include "frontend/lexer/lexer.h"

namespace fe {

void pragma_directive(const source_position& at);        // "#pragma" was read

} // namespace fe
