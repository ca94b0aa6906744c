#include "api/pipeline.h"

#include <llvm/IR/Constants.h>
#include <llvm/IR/DiagnosticInfo.h>
#include <llvm/IR/DiagnosticPrinter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Metadata.h>
#include <llvm/Support/raw_ostream.h>

#include "api/llvm_process.h"
#include "api/phases/llvm_phase.h"
#include "common/handles.h"
#include "platform/crash.h"
#include "platform/stack.h"

namespace {

// Errors go into the build log.
class Listener final : public llvm::DiagnosticHandler {
 public:
  explicit Listener(PipelineRun& run) : run(run) {}

  bool handleDiagnostics(const llvm::DiagnosticInfo& info) override {
    if (info.getSeverity() != llvm::DS_Error) return true;
    run.failed = true;
    std::string text;
    llvm::raw_string_ostream stream(text);
    llvm::DiagnosticPrinterRawOStream printer(stream);
    info.print(printer);
    appendBuildLog(run.compiler, stream.str());
    return true;
  }

 private:
  PipelineRun& run;
};

}  // namespace

static VtcError runOnThisStack(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log,
                               const std::function<VtcError(PipelineRun&)>& work) {
  const host::CrashHandlers handlers;
  const LlvmRun llvm(wantsPassTiming() || (binary->buildOptions && !llvmOptionWords(binary).empty()));
  std::unique_ptr<llvm::LLVMContext> context;  // without memory for it, LLVM ends the process
  if (!host::survives([&] { context = std::make_unique<llvm::LLVMContext>(); })) throw std::bad_alloc();
  PipelineRun run{compiler, binary, log, *context};
  context->setDiagnosticHandler(std::make_unique<Listener>(run));
  try {
    const VtcError error = work(run);
    // It still has the metadata of a damaged module, on which this may crash. Then the rest of it stays. Metadata with
    // "token none" LLVM would free twice: this constant ends after all others.
    host::survives([&] {
      llvm::ValueAsMetadata::handleDeletion(llvm::ConstantTokenNone::get(*context));
      context.reset();
    });
    return error || !run.failed ? error : run.failure;
  } catch (const LlvmFatalError& fatal) {
    // The frames that we left still have pointers into the context: it can't be taken apart any more.
    context.release();
    appendBuildLog(compiler, "LLVM ERROR: " + fatal.message);
    return run.failure;
  } catch (...) {  // no memory, found out anywhere
    context.release();
    throw;
  }
}

VtcError runPipeline(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log,
                     const std::function<VtcError(PipelineRun&)>& work) {
  VtcError error = VTC_SUCCESS;
  host::withRoomOnStack([&] { error = runOnThisStack(compiler, binary, log, work); });
  return error;
}
