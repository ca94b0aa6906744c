#pragma once

#include "sc/oldir/ircfg.h"

namespace sc {

// A register that a function takes from its callers, and hands back.
struct SharedRegister {
  VRegInfo* reg;
  bool isWritten;  // by the function, or by what it calls
};

// By the id of a function's entry; null elsewhere. Some registers become private memory: see the other file's head.
// `unwritten` gives what registers hold at first; null: anything.
Vector<Vector<SharedRegister>*> FindSharedRegisters(IRCFG* cfg, const IRInst* unwritten);

}  // namespace sc
