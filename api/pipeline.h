// One run of phases over LLVM modules: a fresh context, phase objects that live for one call, and somewhere
// for LLVM to report to.
//
//     return runPipeline(compiler, binary, log, [&](PipelineRun& run) {
//       return run.phase(compiler->optimizerLoader, VTC_OPTIMIZER_FAILURE, [&](void* phase, VtcError* err) {
//         module = compiler->optimizerLoader.optimize(phase, module, &run.context, err);
//       });
//     });
//
// Without a listener LLVM ends the process on an error. Here an error in the program (bad inline assembly,
// modules that don't fit together) goes into the build log and fails the phase, and so does a fatal error,
// such as an instruction that the target doesn't know: it leaves LLVM's frames as an exception. Runs of several
// threads go on side by side, but for those that set LLVM's options: see llvm_process.h.
#pragma once

#include <functional>
#include <memory>

#include "vtc.h"

namespace llvm {
class LLVMContext;
}

struct PipelineRun {
  CompilerHandle* compiler;
  BinaryHandle* binary;
  VtcLogFunc log;
  llvm::LLVMContext& context;
  VtcError failure = VTC_ERROR;  // what an error that LLVM reports means now
  bool failed = false;           // LLVM has reported one

  // Makes a phase object and calls use(object, err).
  template <class Loader, class Use>
  VtcError phase(const Loader& loader, VtcError failureOfPhase, Use use) {
    failure = failureOfPhase;
    VtcError error = VTC_SUCCESS;
    const std::unique_ptr<void, VtcPhaseDestroy> object(loader.create(compiler, binary, log, &error),
                                                        loader.destroy);
    if (!object) return error ? error : failure;
    use(object.get(), &error);
    return error || !failed ? error : failure;
  }
};

VtcError runPipeline(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log,
                     const std::function<VtcError(PipelineRun&)>& work);
