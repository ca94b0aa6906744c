#include "api/phases/ir_reader_phase.h"

#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

#include "api/seams.h"

llvm::Module* IrReaderPhase::loadBitcode(std::string_view text) {
  module = loadIR(text);
  if (!module) {
    log += "loadBitcode failed";
    return nullptr;
  }
  llvm::raw_string_ostream messages(log);
  runOnForeignModule([&] { llvm::verifyModule(*module, &messages); });

  if (isHsailTarget(binary->target)) return module;
  const OptionValues& v = options->values;
  std::string problem;
  if ((v.verifyHwspir && !verifySpirModule(*module, SpirCheck::Heavy, problem)) ||
      (v.verifyLwspir && !verifySpirModule(*module, SpirCheck::Light, problem))) {
    messages << problem;
    module = nullptr;
  }
  return module;
}

bool IrReaderPhase::convertToBitcode(std::string_view text, std::string& bitcode) {
  if (!loadBitcode(text)) return false;
  llvm::raw_string_ostream stream(bitcode);
  llvm::WriteBitcodeToFile(*module, stream);
  return true;
}

bool IrReaderPhase::convertToText(std::string_view text, std::string& assembly) {
  if (!loadBitcode(text)) {
    log += "loadSPIR failed";
    return false;
  }
  llvm::raw_string_ostream stream(assembly);
  module->print(stream, nullptr);
  return true;
}
