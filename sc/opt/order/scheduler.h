// What the two runs of the instruction scheduler, before and after register allocation, go by.
#pragma once

#include "sc/core/compiler.h"

namespace sc {

class SCScheduler {
 public:
  SCScheduler(Compiler* compiler, bool postAllocation);

  enum Flag : uint8_t {
    LivenessBased = 1 << 0,          // ScheduleByLiveness
    LatencyGroups = 1 << 1,          // ScheduleByGroups; always after allocation
    PostAllocation = 1 << 2,
    Switch142 = 1 << 3,
    Switch122 = 1 << 4,
    Switch203 = 1 << 5,
    PixelOrCompute = 1 << 6,
  };

  Compiler* compiler;
  uint32_t lastIssue = 1;            // cycle in which the last block's last instruction is issued
  uint32_t sgprLimit, vgprLimit;     // registers that a schedule may need
  uint8_t flags = 0;
  uint32_t sgprFloor = 0, vgprFloor = 0;   // registers that live across blocks
};

}  // namespace sc
