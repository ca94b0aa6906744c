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
  int32_t Find(uint32_t dwords, int32_t wanted) const;

  Expander& e_;
  const uint32_t first_;   // in the list
  uint32_t end_ = 0;
  uint64_t taken_ = 0;     // registers, while they are given
};

}  // namespace sc
