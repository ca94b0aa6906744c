// The names of registers and instructions (ZORIL::Rx33, ZORIL::ADDi32rr), which llvm-tblgen makes of the tables beside
// this file, and what their operands and flags mean.
#pragma once

#include <llvm/CodeGen/MachineInstr.h>
#include <llvm/MC/MCInstrDesc.h>

#define GET_REGINFO_ENUM
#include "il_backend/tables/registers.inc"
#define GET_INSTRINFO_ENUM
#include "il_backend/tables/instructions.inc"

namespace llvm {
class TargetRegisterInfo;

namespace ZORIL {

enum OperandType : unsigned {
  OPERAND_LITERAL32 = MCOI::OPERAND_FIRST_TARGET,  // a constant; the IL declares it: see printer/instruction_text.h
  OPERAND_LITERAL64,
  OPERAND_NUMBER,                                  // stands in the text as it is
};

// Which lanes of the sources an instruction's result consists of.
enum class Lanes {
  Same,     // lane by lane; a single value goes to all
  Extract,  // those from the number on that the last operand gives
  Insert,   // the vector's, but one of the element: the last operand tells which
  Concat,   // those of the first source, then those of the second
};
inline Lanes lanesOf(const MachineInstr& instruction) {
  return static_cast<Lanes>(instruction.getDesc().TSFlags & 15);
}

// Memories, by the address spaces of the pointers to them.
enum Space : unsigned { Private = 0, Global = 1, Constant = 2, Local = 3, Region = 4, Flat = 7, Buffer0 = 9, Buffer14 = 23 };

// What part of a four-channel register a register is.
struct Channels {
  unsigned first = 0, count = 4;
};
Channels channelsOf(MCRegister);
bool isSpecial(MCRegister);                    // one value in all channels: the stack pointer, …

}  // namespace ZORIL
}  // namespace llvm
