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
  // Values that are read as one lie side by side from the start. So the merge costs nothing, and each of them can be
  // changed in its place.
  struct Place {
    uint32_t whole;        // which merge: 1 more than its place in the list; 0: none
    uint32_t offset;       // dwords
  };
  void FindWholes();
  bool IsFree(const SCOperand* value, int32_t reg) const;
  int32_t Find(const SCOperand* value, int32_t wanted);
  void Take(const SCOperand* value, const SCOperand* owner);

  Expander& e_;
  const uint32_t first_;   // in the list
  uint32_t end_ = 0;
  // While registers are given:
  static constexpr uint32_t kMost = 64;
  const SCOperand* owners_[kMost] = {};
  HashMap<const SCOperand*, Place, IdTraits> places_;
  Vector<int32_t> starts_;   // of wholes: their first register; -1: not known yet
};

}  // namespace sc
