// Reads and checks a module for the conversions between bitcode and assembly text, and SPIR for what becomes of it.
#pragma once

#include "api/phases/llvm_phase.h"

class IrReaderPhase : public LlvmCompilerPhase {
 public:
  using LlvmCompilerPhase::LlvmCompilerPhase;

  // Any form that loadIR takes. What LLVM's verifier says goes into the log and doesn't stop the reading;
  // -verify-hwspir and -verify-lwspir do, when the module breaks their rules.
  llvm::Module* loadBitcode(std::string_view text);

  // SPIR in the library's own form, for the binary's target.
  llvm::Module* loadAndPrepare(std::string_view text);

  // False: the module can't be read.
  bool convertToBitcode(std::string_view text, std::string& bitcode);
  bool convertToText(std::string_view text, std::string& assembly);
};

// Makes SPIR a module of the library's own form for `target`.
void adoptSpir(llvm::Module& module, const TargetInfo& target, bool hasImages);
std::string irDataLayout(bool isWide);  // of modules from outside
