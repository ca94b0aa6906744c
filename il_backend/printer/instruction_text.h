// Instructions as IL text. llvm-tblgen has made the printer of target/instructions.def; here stands how operands look.
//
//     iadd r33.__z_, r34.x, l11         a register's mask or swizzle tells which of its channels are meant
//     iadd r35, r35.xy0w, r33.00z0      …and how the lanes of sources come together
#pragma once

#include <string>

#include "il_backend/function_info.h"

namespace llvm {

class ZORILInstPrinter {  // the generated code's name for it
 public:
  explicit ZORILInstPrinter(ZORILMachineFunctionInfo& info) : info(info) {}

  void print(const MachineInstr&, raw_ostream&);
  static const char* getRegisterName(unsigned);

 private:
  void printInstruction(const MachineInstr*, uint64_t, raw_ostream&);
  std::pair<const char*, uint64_t> getMnemonic(const MachineInstr*);
  void printOperand(const MachineInstr*, unsigned index, raw_ostream&);
  void printNumber(const MachineInstr*, unsigned index, raw_ostream&);
  void printCall(const MachineInstr&, raw_ostream&);

  ZORILMachineFunctionInfo& info;
};

// A name that can't break the line.
std::string nameForText(StringRef);

// What follows operand `index`: ".__z_", ".xy0w", or nothing.
std::string swizzleOf(const MachineInstr&, unsigned index);

// Gives each constant of the function's instructions its literal, whose number takes its place, and lets loads that
// don't begin in a register's first channel go through a spare one.
void prepareInstructions(MachineFunction&);

}  // namespace llvm
