#include "api/phases/ir_reader_phase.h"

#include <llvm/ADT/Triple.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

#include "api/read_module.h"
#include "common/targets.h"
#include "spir/loader.h"

llvm::Module* IrReaderPhase::loadBitcode(std::string_view text) {
  module = loadIR(text);
  if (!module) {
    log += "loadBitcode failed";
    return nullptr;
  }
  bool isSpir = false;
  runOnForeignModule([&] {
    llvm::raw_string_ostream messages(log);
    llvm::verifyModule(*module, &messages);
    messages.flush();
    isSpir = verifySpir();
  });
  return isSpir ? module : nullptr;
}

// A module with 32-bit pointers stays one: compiles from it choose the 32-bit form of the binary's target.
llvm::Module* IrReaderPhase::loadAndPrepare(std::string_view text) {
  if (!loadBitcode(text)) return nullptr;
  static constexpr VtcArch kNarrow[][2] = {
      {VTC_ARCH_ZORIL64, VTC_ARCH_ZORIL}, {VTC_ARCH_X86_64, VTC_ARCH_X86}, {VTC_ARCH_HSAIL64, VTC_ARCH_HSAIL}};
  TargetInfo target = binary->target;
  if (llvm::Triple(module->getTargetTriple()).getArch() == llvm::Triple::spir) {
    for (const auto& [wide, narrow] : kNarrow)
      if (target.arch == wide) target.arch = narrow;
  }
  runOnForeignModule([&] { adoptSpir(*module, target, hasImages()); });
  return module;
}

void adoptSpir(llvm::Module& module, const TargetInfo& target, bool hasImages) {
  module.setTargetTriple(kArchitectures[target.arch].triple);
  module.setDataLayout(irDataLayout(isWideTarget(target)));
  spir::load(module, hasImages);
}

std::string irDataLayout(bool isWide) {
  const std::string pointer = isWide ? "64:64:64" : "32:32:32";
  return "e-p:" + pointer +
         "-i1:8:8-i8:8:8-i16:16:16-i32:32:32-i64:64:64-f32:32:32-f64:64:64-f80:32:32-v16:16:16-v24:32:32-v32:32:32-"
         "v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024-"
         "v2048:2048:2048-a0:0:64-n32";
}

bool IrReaderPhase::convertToBitcode(std::string_view text, std::string& bitcode) {
  if (!loadBitcode(text)) return false;
  bitcode = writeModule(*module, /*asText=*/false);
  return true;
}

bool IrReaderPhase::convertToText(std::string_view text, std::string& assembly) {
  if (!loadBitcode(text)) {
    log += "loadSPIR failed";
    return false;
  }
  assembly = writeModule(*module, /*asText=*/true);
  return true;
}
