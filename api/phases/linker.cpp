#include "api/slots.h"

void builtin::fillLinker(LinkerLoader&) {}
