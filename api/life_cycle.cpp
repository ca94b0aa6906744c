// The life of a compiler, and what all compilers of the process share: LLVM's registries and its pass timing.
#include <llvm/IR/PassTimingInfo.h>
#include <llvm/Support/Signals.h>
#include <llvm/Support/TargetSelect.h>

#include <atomic>

#include "api/compile.h"
#include "api/guard.h"
#include "api/llvm_process.h"
#include "api/loaders.h"
#include "api/slots.h"
#include "il_backend/zoril_target.h"
#include "ir_passes/passes.h"
#include "platform/fork.h"

namespace {

std::atomic<uint32_t> liveCompilers{0};

void release(CompilerHandle* compiler) {
  emptyLoaders(*compiler);
  VtcFreeFunc free = freeFuncOf(compiler);
  if (compiler->buildLog) free(compiler->buildLog);
  free(compiler);
  if (--liveCompilers == 0 && wantsPassTiming()) {  // the last one out prints the pass times
    const LlvmRun llvm(/*alone=*/true);
    llvm::reportAndResetTimings();
  }
}

}  // namespace

CompilerHandle* vtcCompilerInit(const CompilerOptions* options, VtcError* err) {
  bool callbacks = options && options->structSize != kSizeWithoutCallbacks<CompilerOptions>;
  VtcAllocFunc alloc = callbacks && options->allocFunc ? options->allocFunc : malloc;
  VtcFreeFunc free = callbacks && options->freeFunc ? options->freeFunc : ::free;

  auto* compiler = static_cast<CompilerHandle*>(alloc(sizeof(CompilerHandle)));
  if (!compiler) {
    setError(err, VTC_OUT_OF_MEM);
    return nullptr;
  }
  *compiler = {};
  compiler->structSize = sizeof(CompilerHandle);
  compiler->allocFunc = alloc;
  compiler->freeFunc = free;
  ++liveCompilers;

  VtcError error = guarded([&]() -> VtcError {
    if (!fillLoaders(*compiler, options)) return VTC_SYS_ERROR;
    VtcError error = VTC_SUCCESS;
    compiler->initResult = compiler->clLoader.init(compiler, 0, 0, &error);
    return error ? VTC_SYS_ERROR : VTC_SUCCESS;
  });
  setError(err, error);
  if (error) {
    release(compiler);
    return nullptr;
  }
  return compiler;
}

VtcError vtcCompilerFini(CompilerHandle* compiler) {
  if (!compiler) return VTC_INVALID_ARG;
  if (compiler->structSize != sizeof(CompilerHandle)) return VTC_INVALID_COMPILER;
  return guarded([&]() -> VtcError {
    compiler->clLoader.fini(compiler->initResult);
    release(compiler);
    return VTC_SUCCESS;
  });
}

// ---- Built-in slots

void* builtin::init(CompilerHandle* compiler, uint32_t, uint32_t, VtcError* err) {
  const host::Sharing lock;
  static const bool stackTrace = [] {
    bool wanted = getenv("ZOR_DUMP_STACK_TRACE");
    if (wanted) llvm::sys::PrintStackTraceOnErrorSignal("");
    return wanted;
  }();
  (void)stackTrace;

  // Where memory ends while LLVM registers something, its registry stays locked for ever. So there has to be enough.
  static const bool hasMemory = (operator delete(operator new(1 << 20)), true);
  (void)hasMemory;

  // All of these do their work once, however often they are called.
  LLVMInitializeX86TargetInfo();
  LLVMInitializeX86Target();
  LLVMInitializeX86TargetMC();
  LLVMInitializeX86AsmPrinter();
  LLVMInitializeX86AsmParser();  // inline assembly
  LLVMInitializeX86Disassembler();
  registerZorilTarget();

  initializeOpenCLPasses();
  setError(err, VTC_SUCCESS);
  return compiler;
}

VtcError builtin::fini(void* initResult) { return initResult ? VTC_SUCCESS : VTC_INVALID_ARG; }

const char* builtin::getLog(CompilerHandle* compiler) { return compiler->buildLog ? compiler->buildLog : ""; }
