// Macros of the IL with a name: a call of a function of that name, which the program only declares, becomes a call of
// the macro. Its definition comes with the text, or, without the feature "macrodb", from whoever reads it.
#pragma once

#include <llvm/ADT/StringRef.h>
#include <llvm/Support/raw_ostream.h>

namespace llvm {

int macroNumber(StringRef name);                      // -1: there is none
void writeMacroCall(unsigned number, raw_ostream&);   // "mcall(6)(r1.x),(r1.x, r1.y) ;__smod_i32"
void writeMacroDefinition(unsigned number, raw_ostream&);

}  // namespace llvm
