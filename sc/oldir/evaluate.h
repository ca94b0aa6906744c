// What an instruction of the old IR computes, bit for bit as the chip will once the instruction is translated.
//
// Constants fold through this, and the tests' runner executes programs with it.
#pragma once

#include "sc/eval/evaluate.h"
#include "sc/oldir/inst.h"

namespace sc {

// A comparison in the old IR's opcodes: how source 1 must compare with source 2, or with 0.
struct IrComparison {
  uint32_t machine = 0;              // 0: it is none
  uint32_t holds = 0;                // form::…
  bool withZero = false, selects = false;
  // Of one that selects: the source that it gives.
  uint32_t Chosen(bool outcome) const { return withZero ? (outcome ? 2 : 3) : outcome ? 4 : 3; }
};
IrComparison ComparisonOf(uint32_t opcode);

class IrEvaluator {
 public:
  explicit IrEvaluator(Compiler* compiler);

  // sources[i][c]: what source i + 1 reads for channel c of the result, before its modifiers.
  // Writes the result's channels.
  // False: no arithmetic, or the chip's result isn't known exactly.
  bool Evaluate(const IRInst* inst, const uint32_t (*sources)[4], uint32_t (&result)[4]);

  // For what the chip approximates, tests have something of their own.
  bool (*evaluateVector)(SCOperation, SCValue*) = EvaluateVector;

 private:
  bool EvaluateChannel(const IRInst* inst, uint32_t opcode, const uint64_t* sources, uint32_t count, uint64_t* result);
  SCFloatModes ModesOf(uint32_t machineOpcode, const IRInst* inst);

  Compiler* compiler_;
  Vector<SCFloatModes*> modes_;      // by machine opcode
};

}  // namespace sc
