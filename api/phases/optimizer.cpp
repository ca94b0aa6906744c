#include "api/slots.h"

void builtin::fillOptimizer(OptimizerLoader&) {}
