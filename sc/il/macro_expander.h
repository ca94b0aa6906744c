// Macros of the IL: a token stream whose calls of macros, and of functions that can be inlined, are
// replaced by what they call.
//
//     mdef(1)_out(1)_in(2)            il_cs_2_0
//     add r0, in0, in1                mov r3, r0          the arguments, in new registers
//     mov out0, r0                    mov r4, r1
//     mend                            add r6, r3, r4      the body: in0 = r3, in1 = r4, out0 = r5,
//     il_cs_2_0               ─▶      mov r5, r6          and its own r0 = r6
//     mcall(1)(r2),(r0, r1)           mov r2, r5          the result
//     end                             endmain
//                                     end
//
// A macro defined with "_outline" becomes a function, once, behind the program; its calls become calls.
#pragma once
#include <cstdint>
#include <vector>

namespace sc::il {

enum class Expansion : int32_t {
  Done = 0,
  UndefinedMacro = 2,  // the detail is the macro's id
  WrongArguments = 3,  // likewise
  OutOfMemory = 4,
  Unreadable = 5,  // an opcode that can't be expanded, a cut stream, or an expansion without end
};

struct ExpandedProgram {
  Expansion result = Expansion::Done;
  uint32_t detail = 0;
  std::vector<uint32_t> tokens;  // of no use after a failure
};

ExpandedProgram ExpandMacroProgram(const uint32_t* tokens, uint32_t count);

}  // namespace sc::il
