// The machine code of a compiled stage, printed to the client.
#pragma once

#include "sc/interface/records.h"

namespace sc {

// The code of the stage that the record describes. False: there is none.
bool ListStage(void* printHandle, const SCShaderOutput* output, const void* code, const SCPrintCallback* printRecord);

// The second program of a geometry shader, which moves vertices from the ring to where they are exported.
bool ListCopyShader(void* printHandle, const SCShaderOutput* output, uint32_t size, const void* code,
                    const SCPrintCallback* printRecord);

// Code that loads vertices for another shader.
bool ListFetchShader(void* printHandle, const void* code, uint32_t size, uint32_t family,
                     const SCPrintCallback* printRecord);

}  // namespace sc
