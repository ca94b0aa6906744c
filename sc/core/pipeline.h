// The way of one program through the shader compiler, as a list of steps. The list itself, in pipeline.cpp, is the
// page to read first.
//
// A test runs a part of it, or steps of its own: Compiler::pipeline points at the list that a compile takes.
#pragma once

#include <stdint.h>

namespace sc {

class Compiler;

// What else holds of a step.
enum StepTrait : uint8_t {
  RemovesStores = 1,         // or merges them, also atomics, exports and fences: a checked compile lets it
  DenseNumbers = 2,          // it keeps tables by instruction or block, so these have no gaps in their numbers
  ForgetsFacts = 4,          // it is the last one that reads what steps before it have found (Compiler::facts)
  OfOldIrValues = 8,         // the direct route goes past it: there the old IR has no values
  Needed = 16,               // no program becomes machine code without it; every other step may be left out
};

struct PipelineStep {
  const char* name;          // unique; null ends a list
  bool (*gate)(Compiler*);   // the step runs when it holds
  bool frees;                // all that the step left in the pass arena goes
  void (*run)(Compiler*);
  uint8_t traits = 0;        // StepTrait
  const PipelineStep* inner = nullptr;   // the steps of which it consists, if it does
};

extern const PipelineStep kPipeline[];

// What must come before what, and why. A list that breaks a rule is a mistake in the code.
struct StepOrder {
  const char *first, *then, *reason;
};
extern const StepOrder kStepOrder[];
const StepOrder* FindBrokenOrder(const PipelineStep* steps);   // null: all rules hold

const PipelineStep* FindStep(const char* name);                // inner ones, too; null: there is none

// Who watches a compile sees each step, inner ones within theirs.
class StepWatcher {
 public:
  virtual void Begins(Compiler* compiler, const PipelineStep& step) = 0;
  virtual void Ended(Compiler* compiler, const PipelineStep& step) = 0;
};

// From `step` to the list's end. With Compiler::verifySteps the graph is checked after each one.
void RunSteps(Compiler* compiler, const PipelineStep* step);

}  // namespace sc
