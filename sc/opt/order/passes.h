// Scheduling. Each is a row of the list in sc/driver/pipeline.cpp; the comment of a step's file tells how it works.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void SCSchedulePreRA(Compiler* compiler);    // each block gets the best order that the registers allow: schedule.cpp
void RaisePriority(Compiler* compiler);      // until the first loads are on their way
void SCSchedulePostRA(Compiler* compiler);   // once more, when each value has its registers: schedule.cpp
void RemoveRepeatedCopies(Compiler* compiler);   // that operands needed which can't be encoded: one for several readers

}  // namespace sc
