// The link phase, for tools that give it a library of their own. All others reach it through its loader.
#pragma once

#include <memory>
#include <vector>

#include "api/phases/llvm_phase.h"
#include "builtins/builtins.h"

class LinkerPhase final : public LlvmCompilerPhase {
 public:
  LinkerPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc logCallback)
      : LlvmCompilerPhase(compiler, binary, logCallback, LibraryIs::BeingLinked) {}
  using Modules = std::vector<std::unique_ptr<llvm::Module>>;

  // Makes `program` the phase's module and links `inputs` and the built-in library into it. Consumes the
  // inputs. False: the log says why.
  bool link(llvm::Module* program, const std::vector<llvm::Module*>& inputs);

  bool replacesLibrary = false;  // by these modules
  Modules libraryReplacement;

 private:
  bool adjustTargetToModule();
  bool suitsTarget(const llvm::Module& input);
  void translateSpir(std::vector<llvm::Module*> modules);
  bool linkInputModules(const std::vector<llvm::Module*>& inputs);
  bool linkLibrary(const builtins::LibrarySet& set, Modules generated);
  void defineDeviceQueryFunctions();
  void dropUnusedDeviceQueryFunctions();
  bool fail(std::string_view message) {
    log += message;
    return false;
  }
};
