// asm("..."), in GNU's long form with operands, and Microsoft's __asm { ... }.
//
//     asm volatile ("addl %[by], %0" : "+r"(x) : [by] "r"(5) : "cc");
//                    text              outputs    inputs       clobbered registers
#pragma once
#include "frontend/il/stmt.h"

namespace fe {

enum asm_place : uint8_t { ap_file, ap_statement, ap_nowhere };

// Reads it with its ";". Null: it isn't allowed there, which is reported.
il_asm_entry* asm_declaration(asm_place place, il_attribute* leading_attributes);

} // namespace fe
