// What a compile found out about a stage program: its interface, the registers and memory that it needs, what it
// uses, statistics, and the hardware registers that the driver must set.
#pragma once
#include "sc/interface/records.h"

namespace sc {

void SCDumpShaderData(void* printHandle, const SCShaderOutput* output, SCPrintCallback print);

// Where the client finds the user data: 1 in registers and tables, 2 the registers that there are, 3 for a vertex
// shader that is called with a batch of vertices.
void SCDumpConstants(void* printHandle, const SCShaderDescription* description, uint32_t mode,
                     SCPrintCallback print);

}  // namespace sc
