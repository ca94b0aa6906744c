// Listings of what a compile is given and what it makes, for logs. All text goes to the client's print callback.
#pragma once
#include "sc/interface/records.h"

namespace sc {

// Constants, free constant registers, options and scheduling of a stage program.
void SCDumpSourceShader(void* printHandle, const SC_SRCSHADER* source, SCPrintCallback print);

// The machine code of a compiled stage; for a geometry shader also its copy shader's. Either may be null.
void SCDumpHwState(void* printHandle, const SCShaderOutput* output, const void* code, const void* copyShaderCode,
                   SCPrintCallback print);

}  // namespace sc
