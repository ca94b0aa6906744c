#include "api/phases/llvm_phase.h"

#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

#include "api/read_module.h"
#include "ir_passes/pass_options.h"
#include "ir_passes/passes.h"
#include "spir/verifier.h"

namespace {

// Functions that x86 code may call although the program doesn't name them.
const std::set<std::string> kRuntimeNames = {
    "__zorrt_div_i64", "__zorrt_div_u64",        "__zorrt_mod_i64",
    "__zorrt_mod_u64", "__zorrt_cvt_f64_to_u64", "__zorrt_cvt_f32_to_u64",
};

}  // namespace

LlvmCompilerPhase::LlvmCompilerPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc logCallback,
                                     LibraryIs library)
    : CompilerPhase(compiler, binary, logCallback), library(library) {
  fillCompileOptions();
}

void LlvmCompilerPhase::fillCompileOptions() {
  const TargetInfo& target = binary->target;
  const OptionValues& v = options->values;
  LlvmCompileOptions& o = compileOptions;
  o.logText = v.w ? nullptr : &log;
  o.runtimeNames = v.useJit ? &kRuntimeNames : nullptr;
  o.gpuTarget = isGpuTarget(target);
  o.optimizing = v.O != '0';
  o.linked = library != LibraryIs::Missing;
  o.mayCallLibrary = library != LibraryIs::Linked;
  o.targetFamilyId = chipTargetFamily(target);
  o.liveness = v.liveness;
  o.simplifyLibCalls = v.slc;
  o.fdivToFmul = v.fdiv2fmul;
  o.licm = v.licm;
  o.unsafeMath = v.clUnsafeMathOptimizations;
  o.noSignedZeros = v.clNoSignedZeros;
  o.finiteMathOnly = v.clFiniteMathOnly;
  o.fastRelaxedMath = v.clFastRelaxedMath;
  o.unrollThreshold = v.unrollThreshold;
  o.unrollCount = v.unrollCount;
  o.unrollAllowPartial = v.unrollAllowPartial;
  o.memCombineMaxVecGen = v.memcombineMaxVecGen;
  o.uniformWorkGroupSize = v.clUniformWorkGroupSize;
  o.correctlyRoundedDivSqrt = v.clFp32CorrectlyRoundedDivideSqrt;
  o.denormsAreZero = v.clDenormsAreZero;
  o.fuseNative = v.fuseNative ? v.fuseNative : "";
  if (isHsailTarget(target)) return;
  o.printLiveness = v.prtOptLiveness;
  o.mem2reg = v.mem2reg;
  o.useJit = v.useJit;
  o.argPromotionMaxElements = v.apt;
  o.defaultResourceId = v.defResId;
}

LlvmCompilerPhase::~LlvmCompilerPhase() {
  if (context) setCompileOptions(*context, nullptr);
}

void LlvmCompilerPhase::attachContext(llvm::LLVMContext* newContext) {
  context = newContext;
  if (context) setCompileOptions(*context, &compileOptions);
}

llvm::Module* LlvmCompilerPhase::loadIR(std::string_view text) { return readModule(text, *context, log); }

std::vector<const char*> llvmOptionWords(const BinaryHandle* binary) {
  std::vector<const char*> words = binary->buildOptions->llvmArgv;
  if (!words.empty()) words.erase(words.begin());  // the program's name
  return words;
}

bool LlvmCompilerPhase::verifySpir() {
  const OptionValues& v = options->values;
  if (isHsailTarget(binary->target)) return true;
  const auto isBroken = [&](bool isLight) {
    return verifySPIRModule(*module, SPIRVerifierFailureAction::ReturnStatus, {}, isLight, log);
  };
  return !(v.verifyHwspir && isBroken(false)) && !(v.verifyLwspir && isBroken(true));
}

bool LlvmCompilerPhase::hasImages() const {
  return hasFlag(binary, VTC_BIF_HAS_IMAGES) || options->values.imageSupport;
}

bool LlvmCompilerPhase::parseLlvmOptions() {
  std::string problem = llvmOptions.set(llvmOptionWords(binary));
  if (const std::string unknown = findUnknownPass(pass_options::leaveOut); problem.empty() && !unknown.empty())
    problem = "There is no pass '" + unknown + "'.";
  if (!problem.empty()) log += "llvmOptCodegen: " + problem + "\n";
  compileOptions.keepUnusedArrays = !pass_options::optLocal;
  return problem.empty();
}
