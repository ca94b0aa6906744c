// What an instruction gives when all its sources are constants, so that a constant can take its place.
//
//     v3 = V_ADD_F32 -(0x3F800000), 0x40000000       EvaluateConstant: 0x3F800000
//     v4 = V_ADD_F32 v3, 0x40000000                  … 0x40400000, for who knows the value of v3
#pragma once

#include "sc/core/inst_classes.h"
#include "sc/eval/evaluate.h"

namespace sc {

// What the caller knows of registers.
class SCKnownValues {
 public:
  // The value's first 16 bytes, low ones first; the same in all lanes. False: they aren't known.
  virtual bool GetValue(const SCOperand* value, uint32_t (&words)[4]) const = 0;
};

// False: a source is no constant and not known either, or what the chip would make of them isn't known exactly.
// Compares leave their outcome in `cond`; the same in all lanes.
bool EvaluateConstant(const SCInst* inst, SCValue* result, const SCKnownValues* known = nullptr);

// Clients may have multiply-adds that round once: what the assembler writes for the opcode.
uint32_t FusedOpcode(const Compiler* compiler, uint32_t opcode);

// The modes that an instruction runs in.
SCFloatModes FloatModesOf(const SCInstVectorAlu* inst);

}  // namespace sc
