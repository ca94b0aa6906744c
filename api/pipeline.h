// One run of LLVM phases: a fresh context, and somewhere for LLVM to report to.
//
//     return runPipeline(compiler, [&](PipelineRun& run) -> VtcError {
//       run.failure = VTC_LINKER_FAILURE;
//       ...
//     });
//
// Without a listener LLVM ends the process on an error. Here an error in the program (bad inline assembly,
// modules that don't fit together) goes into the build log and fails the run, and so does a fatal error,
// such as an instruction that the target doesn't know: it leaves LLVM's frames as an exception. LLVM keeps
// options, targets and pass timing for the whole process, so only one run at a time goes on.
#pragma once

#include <functional>

#include "vtc.h"

namespace llvm {
class LLVMContext;
}

struct PipelineRun {
  llvm::LLVMContext& context;
  VtcError failure = VTC_ERROR;  // what an error that LLVM reports means now
  bool failed = false;           // LLVM has reported one
};

VtcError runPipeline(CompilerHandle* compiler, const std::function<VtcError(PipelineRun&)>& work);
