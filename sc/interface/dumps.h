// Listings of what a compile is given, for logs. All text goes to the client's print callback, a line a call.
#pragma once
#include "sc/interface/records.h"

namespace sc {

// Constants, free constant registers, options and scheduling of a stage program.
void SCDumpSourceShader(void* printHandle, const SC_SRCSHADER* source, SCPrintCallback print);

}  // namespace sc
