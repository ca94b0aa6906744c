// The way of one program through the shader compiler, as a list of steps. The list itself, in pipeline.cpp, is the
// page to read first.
//
// A test runs a part of it, or steps of its own: Compiler::pipeline points at the list that a compile takes.
#pragma once

namespace sc {

class Compiler;

struct PipelineStep {
  const char* name;          // unique; null ends a list
  bool (*gate)(Compiler*);   // the step runs when it holds
  bool frees;                // all that the step left in the pass arena goes
  void (*run)(Compiler*);    // null: not built yet, and code is right without it
};

extern const PipelineStep kPipeline[];

// From `step` to the list's end. With Compiler::verifySteps the graph is checked after each one.
void RunSteps(Compiler* compiler, const PipelineStep* step);

}  // namespace sc
