// Checks a graph between two steps: what every pass may count on, and must leave behind.
//
//   - edges stand in both blocks' lists, once; a phi has a source for each predecessor (in a function's entry
//     block: for each block that calls it) and stands before everything else
//   - up to register allocation, a block with several successors ends in a branch, but for loop headers
//   - a branch leads to a successor
//   - each operand lists the sources that read it, and no others
//   - an instruction is in the block that it names, has the class of its opcode, and isn't removed
//   - regions lie in functions, hold their entries and exits, and are entered there
//   - hardware registers have numbers that some chip has
//   - up to register allocation: a temporary is defined once, its definition dominates its readers, and they read no
//     more than it has
//   - behind "legalise operands": the chip can hold all operands (legal_operands.cpp)
#pragma once

#include <string>

#include "sc/core/cfg.h"

namespace sc {

enum class CodeForm {
  Ssa,         // temporaries are single definitions
  Registers,   // hardware registers, written as often as needed
};

// Empty when the graph is sound; else the first ten problems, one a line.
std::string VerifyCFG(const SCCFG* cfg, CodeForm form);

// What is wrong with an operand, in the chip's eyes; null: nothing.
const char* WhyNotEncodable(const SCInst* inst);

}  // namespace sc
