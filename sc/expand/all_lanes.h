// Code for all lanes of a wave, whichever run.
//
// Lanes that are off keep values in their registers: those of an if's other side, or of a loop that they have left. So
// this code has registers of its own, the same ones wherever it stands, and only it writes them:
//
//     AllLanes all(e);                                   s5 = S_MOV_B64 exec; exec = S_MOV_B64 -1
//     SCInst* x = e.list.Append(DS_BPERMUTE_B32, …);     fixed 0 = DS_BPERMUTE_B32 …
//     all.End();                                         exec = S_MOV_B64 s5
//     e.list.Append(V_MOV_B32, To(inst), x);             v7 = V_MOV_B32 fixed 0
//     all.GiveRegisters();
#pragma once

#include "sc/expand/expander.h"

namespace sc {

class AllLanes {
 public:
  explicit AllLanes(Expander& expander);
  void End();
  // When everything stands in the list that reads the results.
  void GiveRegisters();

  SCInst* const running;   // the lanes that did

 private:
  // Of a value of this code. Those that lie in one register share a place: a part and the whole that it's merged to, what
  // an instruction changes and what it was before.
  static constexpr uint32_t kNone = ~0u;
  struct Dword {
    uint32_t in;                               // its place: itself, or another one
    uint32_t written, lastRead;                // by which instructions of the list
    uint32_t before = kNone, behind = kNone;   // what lies beside it, for they are read as one
    int32_t reg = -1;
    bool isPaired() const { return before != kNone || behind != kNone; }
  };
  uint32_t PlaceOf(uint32_t dword) const;
  bool LiesInParts(const SCInst* merge, uint32_t* low, uint32_t* high) const;
  void FindDwords();

  Expander& e_;
  const uint32_t first_;   // in the list
  uint32_t end_ = 0;
  Vector<Dword> dwords_;
};

}  // namespace sc
