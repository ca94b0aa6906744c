// What the reading of expressions keeps between its functions, beside the stack of operands/expr_stack.h.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct expression_state {              // of a translation unit
};
extern thread_local expression_state& expressions;

} // namespace fe
