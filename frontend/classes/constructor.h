// What constructors do beside their body.
#pragma once
#include "frontend/fe.h"

namespace fe {

// ": a(1), b(x)" behind the parameters, in the function's scope.
void scan_constructor_initializers(il_routine* constructor);

} // namespace fe
