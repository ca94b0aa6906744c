// Operations that no chip has, or that this chip hasn't, become several that it has.
//
// Three stages do this, each with a table from opcode to expansion:
//
//     early       before memory has addresses and the peephole rules run       early.cpp
//     late        before operands become legal                                 late.cpp
//     lanes       behind the lane masks: what needs to know which lanes run    lanes.cpp
//
// An expansion builds the new instructions in a list and lets the stage put them in the place of the old one:
//
//     void ExpandNegate(Expander& e, SCInst* inst) {
//       e.list.Append(op::V_SUB_U32, To(inst), 0, SrcOf(inst, 0));
//       e.Replace(inst);
//     }
//
// It may make what another one expands: the stage then visits that, too. One that has nothing to do on this chip leaves
// the instruction alone.
#pragma once

#include <array>

#include "sc/core/build.h"

namespace sc {

class Expander;
using Expansion = void(Expander& e, SCInst* inst);

struct ExpansionRow {
  uint32_t first, last;   // opcodes
  Expansion* expand;
  constexpr ExpansionRow(uint32_t a, uint32_t b, Expansion* f) : first(a), last(b), expand(f) {}
  constexpr ExpansionRow(uint32_t opcode, Expansion* f) : ExpansionRow(opcode, opcode, f) {}
};

// By opcode; null: none.
struct ExpansionTable {
  std::array<Expansion*, kOpcodeCount> byOpcode = {};
  constexpr ExpansionTable() {}
  template <size_t... counts>
  constexpr explicit ExpansionTable(const ExpansionRow (&... lists)[counts]) {
    (Add(lists, counts), ...);
  }

 private:
  constexpr void Add(const ExpansionRow* rows, size_t count) {
    for (size_t i = 0; i < count; ++i)
      for (uint32_t opcode = rows[i].first; opcode <= rows[i].last; ++opcode) byOpcode[opcode] = rows[i].expand;
  }
};

class Expander {
 public:
  Expander(Compiler* c, const ExpansionTable& t)
      : compiler(c), target(c->targetInfo), list(c->passArena()), table_(t), now_(c->passArena()),
        next_(c->passArena()) {}

  // Visits every instruction that the table names, in the blocks' order; then what this made, round by round.
  void Run();

  Compiler* const compiler;
  const SCTargetInfo* const target;
  InstList list;                 // of the expansion that runs; the stage empties it
  bool changedGraph = false;     // set by who makes blocks or edges

  // The list goes before the instruction (After: behind it). Only the one that is visited may be removed.
  void Insert(SCInst* inst);
  void InsertAfter(SCInst* inst);
  // … and the instruction goes. The one that took over its first destination is now what the source line means.
  void Replace(SCInst* inst);
  // The mask of running lanes as a register; behind the lane masks.
  SCOperand* RunningLanes();
  // For an instruction that was changed in place, or put into a block by other means.
  void VisitLater(SCInst* inst) { if (table_.byOpcode[inst->opcode]) next_.PushBack(inst); }

 private:
  void Place(SCInst* inst, bool after);

  const ExpansionTable& table_;
  Vector<SCInst*> now_, next_;
};

// The rows of the pipeline.
void ExpandEarly(Compiler* compiler);
void ExpandLate(Compiler* compiler);
void ExpandLaneOperations(Compiler* compiler);

}  // namespace sc
