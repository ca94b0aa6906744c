#include "api/pipeline.h"

#include <llvm/IR/DiagnosticInfo.h>
#include <llvm/IR/DiagnosticPrinter.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/Support/ErrorHandling.h>
#include <llvm/Support/raw_ostream.h>

#include "api/compile.h"
#include "common/handles.h"

namespace {

struct FatalError {
  std::string message;
};

void throwFatalError(void*, const char* reason, bool) { throw FatalError{reason}; }

unsigned depth;  // of runs inside runs; guarded by the driver lock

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

class ProcessState {
 public:
  ProcessState() : lock(driverLock()) {
    if (!depth++) llvm::install_fatal_error_handler(throwFatalError);
  }
  ~ProcessState() {
    if (!--depth) llvm::remove_fatal_error_handler();
  }

 private:
  std::lock_guard<std::recursive_mutex> lock;
};

}  // namespace

VtcError runPipeline(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log,
                     const std::function<VtcError(PipelineRun&)>& work) {
  ProcessState state;
  auto context = std::make_unique<llvm::LLVMContext>();
  PipelineRun run{compiler, binary, log, *context};
  context->setDiagnosticHandler(std::make_unique<Listener>(run));
  try {
    const VtcError error = work(run);
    return error || !run.failed ? error : run.failure;
  } catch (const FatalError& fatal) {
    // The frames that we left still have pointers into the context: it can't be taken apart any more.
    context.release();
    appendBuildLog(compiler, "LLVM ERROR: " + fatal.message);
    return run.failure;
  }
}
