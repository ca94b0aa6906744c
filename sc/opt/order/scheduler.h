// What both runs of the instruction scheduler, before and after register allocation, go by.
#pragma once

#include "sc/core/compiler.h"

namespace sc {

struct SCScheduler {
  explicit SCScheduler(Compiler* compiler);

  Compiler* compiler;
  uint32_t sgprLimit, vgprLimit;     // registers that a schedule may need
  uint32_t sgprFloor = 0, vgprFloor = 0;  // up to the last one that the program has from the start
};

}  // namespace sc
