// What an instruction gives when all its sources are constants, so that a constant can take its place.
//
//     v3 = V_ADD_F32 -(0x3F800000), 0x40000000       EvaluateConstant: 0x3F800000
#pragma once

#include "sc/core/inst_classes.h"
#include "sc/eval/evaluate.h"

namespace sc {

// False: a source is no constant, or what the chip would make of them isn't known exactly. Compares leave their
// outcome in `cond`; the same in all lanes.
bool EvaluateConstant(const SCInst* inst, SCValue* result);

// The modes that an instruction runs in.
SCFloatModes FloatModesOf(const SCInstVectorAlu* inst);

}  // namespace sc
