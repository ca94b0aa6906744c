// Scheduling. Each is a row of the list in sc/driver/pipeline.cpp; the comment of a step's file tells how it works.
// Below its line stands what a step needs of others, and what it leaves for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void SCSchedulePreRA(Compiler* compiler);        // each block gets the best order: schedule.cpp
    // leaves marks around clauses: what is inserted later stays out of these
void RaisePriority(Compiler* compiler);          // until the first loads are on their way
    // needs the final order of instructions
void SCSchedulePostRA(Compiler* compiler);       // once more, when each value has its registers: schedule.cpp
void RemoveRepeatedCopies(Compiler* compiler);   // that operands needed which can't be encoded: one for several readers
    // needs the copies of LegalizeOperands

}  // namespace sc
