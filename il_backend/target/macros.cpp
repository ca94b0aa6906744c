#include "il_backend/target/macros.h"

using namespace llvm;

namespace {
struct Macro {
  StringRef name;
  unsigned channels;
  const char* body;
};
const Macro kMacros[] = {
#define ZORIL_MACRO(...) {__VA_ARGS__},
#include "il_backend/target/macros.def"
#undef ZORIL_MACRO
};
}  // namespace

int llvm::macroNumber(StringRef name) {
  for (const Macro& macro : kMacros)
    if (macro.name == name) return &macro - kMacros;
  return -1;
}

// The registers are those that a call of an ordinary function would use.
void llvm::writeMacroCall(unsigned number, raw_ostream& out) {
  const Macro& macro = kMacros[number];
  const char* registers = macro.channels == 4   ? "r1),(r1, r2"
                          : macro.channels == 2 ? "r1.xy__),(r1.xy00, r1.zw00"
                                                : "r1.x),(r1.x, r1.y";
  out << "\tmcall(" << number << ")(" << registers << ") ;" << macro.name;
}

void llvm::writeMacroDefinition(unsigned number, raw_ostream& out) {
  out << "mdef(" << number << ")_out(1)_in(2)\nmov r0, in0\nmov r1, in1\n"
      << kMacros[number].body << "mov out0, r0\nmend\n";
}
