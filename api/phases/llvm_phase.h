// The base of the phases that work on an LLVM module, and what their loader slots have in common.
//
// A module belongs to its context, which deletes what is left when the pipeline run ends; nobody else
// has to. A slot that runs such a phase reads:
//
//     void* optimize(void* object, void* module, void* context, VtcError* err) {
//       if (!object || !module || !context) return setError(err, VTC_INVALID_ARG), nullptr;
//       auto* phase = phaseAs<OptimizerPhase>(object);
//       bool done = runLlvmPhase(*phase, context, err, VTC_OPTIMIZER_FAILURE, [&] {
//         return phase->parseLlvmOptions() && phase->optimize(static_cast<llvm::Module*>(module));
//       });
//       return done ? phase->module : nullptr;
//     }
#pragma once

#include <new>
#include <string_view>

#include "api/llvm_process.h"
#include "common/llvm_compile_options.h"
#include "common/phase.h"

namespace llvm {
class LLVMContext;
class Module;
}  // namespace llvm

// How far the built-in library is when a phase works on the program.
enum class LibraryIs { Missing, BeingLinked, Linked };

class LlvmCompilerPhase : public CompilerPhase {
 public:
  LlvmCompilerPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc logCallback,
                    LibraryIs library = LibraryIs::Missing);
  ~LlvmCompilerPhase() override;  // the context forgets compileOptions

  // From here on LLVM passes find compileOptions through the context.
  void attachContext(llvm::LLVMContext* context);

  // Bitcode or LLVM assembly. Null when the text is neither.
  virtual llvm::Module* loadIR(std::string_view text);

  // The module by the rules that -verify-hwspir and -verify-lwspir name. False: the reasons are in the log.
  bool verifySpir();

  // Sets LLVM's options as the words of -Wb say, for as long as the phase lives. False, with a message in the
  // log: an unknown option or a wrong value.
  bool parseLlvmOptions();

  llvm::Module* module = nullptr;  // what the phase works on
  llvm::LLVMContext* context = nullptr;
  LlvmCompileOptions compileOptions;

 protected:
  bool hasImages() const;  // whether programs are told that the device has them

  // From the binary's target and build options. A phase that changes these calls it again.
  void fillCompileOptions();

 private:
  const LibraryIs library;
  LlvmOptions llvmOptions;
};

// The options of LLVM that a compile of the binary sets. While it does, it must be alone.
std::vector<const char*> llvmOptionWords(const BinaryHandle* binary);

// ---- Loader slots

// Slots pass phase objects as void*, and always the address of the CompilerPhase in them.
template <class Phase>
Phase* phaseAs(void* object) {
  return static_cast<Phase*>(static_cast<CompilerPhase*>(object));
}

template <class Phase>
void* createPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log, VtcError* err) {
  try {
    setError(err, VTC_SUCCESS);
    return static_cast<CompilerPhase*>(new Phase(compiler, binary, log));
  } catch (const std::bad_alloc&) {
    setError(err, VTC_OUT_OF_MEM);
    return nullptr;
  }
}

inline VtcError destroyPhase(void* object) {
  if (!object) return VTC_INVALID_ARG;
  delete static_cast<CompilerPhase*>(object);
  return VTC_SUCCESS;
}

// Runs `work`, which returns true on success, in the context; its log goes into the build log.
template <class Work>
bool runLlvmPhase(LlvmCompilerPhase& phase, void* context, VtcError* err, VtcError failure, Work work) {
  phase.attachContext(static_cast<llvm::LLVMContext*>(context));
  const bool done = work();
  phase.flushLog();
  setError(err, done ? VtcError(VTC_SUCCESS) : failure);
  return done;
}
