// The debug object: a small ELF file that leads from places in the code to places in the IL.
//
// It has the three sections of DWARF that a debugger needs to find lines. The unit's entry names nothing but its line
// table, the "lines" are four times the position in the IL, and the only file is "<shader>":
//
//     address 0    line 12      code from there on stems from the IL's fourth token
//     address 16   line 40
//     address 48   end
#pragma once

#include "sc/core/arena.h"

namespace sc {

struct SCDebugRow {
  uint32_t address;   // bytes
  int32_t line;
};

// The bytes of the object.
Vector<uint8_t> WriteDebugObject(Arena* arena, const Vector<SCDebugRow>& rows, uint32_t codeBytes);

}  // namespace sc
