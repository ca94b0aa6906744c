// The optimiser phase: LLVM's pipeline for the optimisation level, over the whole program.
#include <llvm/IR/Module.h>

#include "api/phases/llvm_phase.h"
#include "api/slots.h"
#include "ir_passes/group_slot.h"
#include "ir_passes/kernel_nature.h"
#include "ir_passes/pipeline.h"
#include "platform/host.h"

namespace {

unsigned pipelineLevel(char o) {
  switch (o) {
    case '0':
    case '1':
    case '3':
    case '4':
    case '5': return o - '0';
    case 's': return 5;
    default: return 2;
  }
}

class OptimizerPhase final : public LlvmCompilerPhase {
 public:
  OptimizerPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc logCallback)
      : LlvmCompilerPhase(compiler, binary, logCallback, LibraryIs::Linked) {}
  void optimize(llvm::Module* program);
};

void OptimizerPhase::optimize(llvm::Module* program) {
  module = program;
  if (!compileOptions.gpuTarget) {
    exportKernelNature(*module);
    placeGroupSlot(*module);
  }

  const uint64_t start = host::timerNow();
  const OptionValues& values = options->values;
  optimizeProgram({pipelineLevel(values.O), values.inlineFunctions, &compileOptions}, *module);

  if (values.time)
    appendBuildLog(compiler,
                   "    LLVM Opt time: " + std::to_string((host::timerNow() - start) / 1000) + "us\n");
}

// ---- Loader slots

void* create(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log, VtcError* err) {
  if (isHsailTarget(binary->target)) return setError(err, VTC_SYS_ERROR), nullptr;
  return createPhase<OptimizerPhase>(compiler, binary, log, err);
}

VtcError destroy(void* object) { return object ? destroyPhase(object) : VtcError(VTC_ERROR); }

void* optimize(void* object, void* module, void* context, VtcError* err) {
  if (!object || !module || !context) return setError(err, VTC_INVALID_ARG), nullptr;
  auto* phase = phaseAs<OptimizerPhase>(object);
  const bool done = runLlvmPhase(*phase, context, err, VTC_OPTIMIZER_FAILURE, [&] {
    if (!phase->parseLlvmOptions()) return false;
    runOnForeignModule([&] { phase->optimize(static_cast<llvm::Module*>(module)); });
    return true;
  });
  return done ? phase->module : nullptr;
}

}  // namespace

void builtin::fillOptimizer(OptimizerLoader& loader) {
  if (!loader.create) loader.create = create;
  if (!loader.destroy) loader.destroy = destroy;
  if (!loader.optimize) loader.optimize = optimize;
}
