// What opcodes do to values: one lane of a vector instruction, or a scalar one. Bit for bit as the chip does it.
//
// The compiler folds instructions with constant sources through this (constant_evaluator.h), and tests run machine
// code with it. Where the chip's own approximations aren't known exactly, the answer is no.
//
//     SCOperation add = {op::V_ADD_F32, {0x3F800000, 0x40000000}};
//     SCValue sum;
//     EvaluateVector(add, &sum)                            true, sum.bits 0x40400000
#pragma once

#include "sc/core/opcode_table.h"
#include "sc/eval/float.h"

namespace sc {

class SCTargetInfo;

struct SCFloatModes {
  FloatRules f16, f32, f64;
  bool minMaxFlushes = false;      // minimum and maximum return flushed denormals
  // Of what the chip hasn't itself, but other operations give:
  bool widensHalves = false;       // functions of halves are those of floats, which hold the denormals
  bool boundsBehind = false;       // finite reciprocals and roots come from a median, which takes a NaN for the lowest,
                                   // and what is 0 for a zero is so without a sign

  // As the chip's mode register says: 2 bits a rounding mode, 0 nearest even, 1 up, 2 down, 3 toward zero; 2 bits for
  // denormals, 1 keeps inputs, 2 results.
  void SetRounding(uint32_t single, uint32_t others);
  void SetDenormals(uint32_t single, uint32_t others);
  void AdaptTo(const SCTargetInfo* target);
};

struct SCOperation {
  uint32_t opcode;
  uint64_t src[3] = {};            // low bits first; narrow values in the low bits
  bool lane = false;               // the lane's bit of a mask among the sources: condition, or carry in
  uint8_t neg = 0, abs = 0;        // one bit a source
  bool clamp = false;
  int8_t outputModifier = 0;       // -1 halves, 1 doubles, 2 quadruples
  SCFloatModes modes = {};
};

struct SCValue {
  uint64_t bits = 0;
  bool cond = false;               // carry out, or SCC
};

// False: unknown, or different from lane to lane.
bool EvaluateVector(SCOperation operation, SCValue* result);
bool EvaluateScalar(uint32_t opcode, uint64_t a, uint64_t b, bool carryIn, SCValue* result);

// How a compares to b: form::Less, Equal, Greater or Unordered. For tests of a class: Class when one of the classes in
// b holds a, else 0. -1: not a compare.
int32_t CompareValues(SCOperation operation);

// A part of a register, widened; and a register with a part written.
uint32_t ExtractPart(uint32_t value, uint32_t byte, uint32_t bytes, bool isSigned);
uint32_t InsertPart(uint32_t old, uint32_t value, uint32_t byte, uint32_t bytes);

}  // namespace sc
