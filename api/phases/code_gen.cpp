#include "api/slots.h"

void builtin::fillCodeGen(CodeGenLoader&) {}
