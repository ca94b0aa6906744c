// Prints an IL token stream as text, a line an instruction, in the words that the translator reads.
//
//     3FFF0159 102 …                mdef(16383)_out(1)_in(2)
//     50034 40000 40001        ─▶   ifc_relop(eq) r0, r1
//     47 40002 40003                    mov r2, r3
//
// It never fails: what it can't read it marks with "!!" and goes on.
#pragma once
#include <cstdint>

#include "sc/interface/records.h"

namespace sc::il {

// Each finished line goes to the client as the argument of "%s".
void DisassembleIlTokens(void* printHandle, const uint32_t* tokens, uint32_t sizeInBytes,
                         const SCPrintCallback* printRecord);

}  // namespace sc::il
