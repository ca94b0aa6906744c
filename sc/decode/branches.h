#pragma once

#include "sc/core/compiler.h"

namespace sc {

// A program whose branches lead to labels, said with ifs and loops (branches.cpp). One without any stays as it is.
struct ILWords {
  const uint32_t* il;
  uint32_t count;
  bool hasFunctions = true;          // or may have some
};
ILWords StructureBranches(const uint32_t* il, uint32_t count, Compiler* compiler);

// Calls through tables become switches over plain calls (function_tables.cpp).
ILWords ReplaceTableCalls(ILWords program, Compiler* compiler);

// Functions that call each other in a circle become many that don't (recursion.cpp).
ILWords UnrollRecursion(ILWords program, Compiler* compiler);

}  // namespace sc
