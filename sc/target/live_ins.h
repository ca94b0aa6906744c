// Numbers the registers that the hardware fills before a program starts.
#pragma once

#include "sc/core/inst.h"

namespace sc {

// More of SCHwValue: what a vertex wave needs to write its outputs to memory.
enum SCStreamOutValue : uint8_t {
  HwStreamOutInfo = 17,          // bits 16 to 22: how many of the wave's vertices there is room for
  HwStreamOutIndex = 18,         // the place of the first one
  HwStreamOutOffset = 19,        // dwords, of each of four buffers
};

// … and buffers of a group that rejects triangles.
enum SCGroupValue : uint8_t {
  HwGroupPositions = 29,
  HwGroupTriangles = 30,         // that are left …
  HwGroupCounts = 31,            // … and how many
  HwGroupParameters = 32,        // of the vertices that are left, when they go through memory
};

class SCLiveInList {
 public:
  explicit SCLiveInList(uint32_t firstFreeSgpr) : next(firstFreeSgpr) {}

  // The definition's destination gets the next registers.
  void Append(SCInst* definition) {
    SCOperand* value = definition->GetDst();
    value->reg = next;
    next += value->Dwords();
  }
  void Skip() { ++next; }   // a register that is filled, but not used

  uint32_t next;
};

}  // namespace sc
