// Machine code as text: one line an instruction, a label where a branch goes.
//
//     label_0000:
//       v_add_f32     v2, s3, v1                              // 000000000000: 06040203
//       s_branch      label_0000                              // 000000000004: BF82FFFE
//
// It knows instructions from the tables alone (sc/target/hw_tables.h).
#ifndef SC_LISTING_MACHINE_CODE_H
#define SC_LISTING_MACHINE_CODE_H

#include <string>

#include "sc/interface/records.h"

namespace sc {

enum ListedKind { ListedPixel, ListedVertex, ListedGeometry, ListedExport, ListedHull, ListedLocal, ListedCompute };

// "shader NAME", the chip and the kind, the instructions, "end". Empty when there are no words.
std::string ListMachineCode(uint32_t family, const uint32_t* code, uint32_t words, const char* name, ListedKind kind);

// The same through the client's print callback, under a title. False: there is nothing to list.
bool PrintMachineCode(void* printHandle, const SCPrintCallback* print, uint32_t family, const uint32_t* code,
                      uint32_t bytes, const char* title, ListedKind kind);

// The code of a compiled stage; and a further program that a geometry shader comes with.
void PrintStageCode(void* printHandle, const SCPrintCallback* print, uint32_t family, const SCShaderOutput* output,
                    const uint32_t* code, const uint32_t* copyShader);

}  // namespace sc

#endif
