// The way of a whole program through the optimiser.
#pragma once

#include "common/llvm_compile_options.h"

namespace llvm {
class Module;
}

struct PipelineRequest {
  unsigned level;                     // 0 to 5
  bool inlines;                       // false: calls stay
  const LlvmCompileOptions* options;  // gpuTarget says whose pipeline it is
};

void optimizeProgram(const PipelineRequest& request, llvm::Module& program);
