#include "api/phases/llvm_phase.h"

#include <llvm/AsmParser/Parser.h>
#include <llvm/BinaryFormat/Magic.h>
#include <llvm/Bitcode/BitcodeReader.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>
#include <llvm/Support/CommandLine.h>
#include <llvm/Support/SourceMgr.h>

#include <algorithm>

LlvmCompilerPhase::LlvmCompilerPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc logCallback)
    : CompilerPhase(compiler, binary, logCallback) {
  const OptionValues& v = options->values;
  LlvmCompileOptions& o = compileOptions;
  o.logText = v.w ? nullptr : &log;
  o.targetFamilyId = chipTargetFamily(binary->target);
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
  o.srThreshold = v.srt;
  if (isHsailTarget(binary->target)) return;
  o.printLiveness = v.prtOptLiveness;
  o.mem2reg = v.mem2reg;
  o.useJit = v.useJit;
  o.aaForBarrier = v.aaForBarrier;
  o.effectiveUnrollThreshold = 500;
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

llvm::Module* LlvmCompilerPhase::loadIR(std::string_view text) {
  const llvm::StringRef data(text.data(), text.size());
  if (llvm::identify_magic(data) == llvm::file_magic::bitcode) {
    auto loaded = llvm::parseBitcodeFile(llvm::MemoryBufferRef(data, "input.bc"), *context);
    if (loaded) return loaded->release();
    llvm::consumeError(loaded.takeError());
    return nullptr;
  }
  llvm::SMDiagnostic diagnostic;
  const std::string terminated(text);  // the assembly lexer stops at a NUL
  return llvm::parseAssemblyString(terminated, diagnostic, *context).release();
}

// ---- LLVM's command-line options

namespace {

// The driver always sets it; LLVM itself no longer has it.
llvm::cl::opt<unsigned> binomialLimit("binomial-coefficient-limit-bitwidth", llvm::cl::Hidden,
                                      llvm::cl::init(64));

const char* const kDriverOptions[] = {"-loop-unswitch-threshold=0",
                                      "-binomial-coefficient-limit-bitwidth=64"};

// These print to the standard output and end the process.
bool endsProcess(llvm::StringRef word) {
  const llvm::StringRef name = word.ltrim('-').split('=').first;
  for (const char* refused : {"h", "help", "help-hidden", "help-list", "help-list-hidden", "version"})
    if (name == refused) return true;
  return false;
}

}  // namespace

bool LlvmCompilerPhase::parseLlvmOptions() {
  std::vector<const char*> words = {"llvmOptCodegen"};
  words.insert(words.end(), std::begin(kDriverOptions), std::end(kDriverOptions));
  if (!options->llvmArgv.empty())
    words.insert(words.end(), options->llvmArgv.begin() + 1, options->llvmArgv.end());

  const auto refused = std::find_if(words.begin() + 1, words.end(), endsProcess);
  if (refused != words.end()) {
    log += std::string(words[0]) + ": Unknown command line argument '" + *refused + "'.\n";
    return false;
  }

  const bool timing = llvm::TimePassesIsEnabled;  // is an option too, and may be on without it
  llvm::cl::ResetAllOptionOccurrences();
  std::string problem;
  llvm::raw_string_ostream messages(problem);
  const bool parsed = llvm::cl::ParseCommandLineOptions(int(words.size()), words.data(), "OpenCL", &messages);
  llvm::TimePassesIsEnabled |= timing;
  if (!parsed && messages.str().empty())  // LLVM tells the standard error which value it was
    problem = std::string(words[0]) + ": Wrong value in" + options->llvmOptions + "\n";
  log += problem;
  return parsed;
}
