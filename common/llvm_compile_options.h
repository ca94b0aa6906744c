// What the driver tells LLVM passes and the IL back end about one compile.
//
// An LLVMContext has one place for what belongs to its client, beside the handler of its diagnostics. There lies the
// record's address:
//
//     if (const LlvmCompileOptions* o = compileOptionsOf(module.getContext()); o && o->unsafeMath) ...
#pragma once

#include <llvm/IR/DiagnosticHandler.h>
#include <llvm/IR/LLVMContext.h>

#include <cstdint>
#include <set>
#include <string>

struct LlvmCompileOptions {
  std::string* logText = nullptr;                       // where passes write their warnings; null with -w
  const std::set<std::string>* runtimeNames = nullptr;  // functions that JIT code may call
  bool gpuTarget = false;
  bool optimizing = false;       // -O is not 0
  bool linked = false;           // the built-in library is linked in, or about to be
  bool mayCallLibrary = false;   // calls of its functions may still be added
  uint32_t targetFamilyId = 0;
  bool liveness = true;
  bool printLiveness = false;
  uint32_t livenessRegisterLimit = 128;
  bool simplifyLibCalls = true;
  bool fdivToFmul = true;
  bool mem2reg = true;
  bool useJit = false;
  bool licm = true;
  bool unsafeMath = false;
  bool noSignedZeros = false;
  bool finiteMathOnly = false;
  bool fastRelaxedMath = false;
  uint32_t unrollThreshold = 0;
  uint32_t unrollCount = 0;
  bool unrollAllowPartial = true;
  uint32_t memCombineMaxVecGen = 16;
  uint32_t arrayElemReplThreshold = 1024;
  uint32_t argPromotionMaxElements = 3;
  bool defaultResourceId = false;
  bool keepUnusedArrays = false;  // in local and region memory, on GPUs
  bool uniformWorkGroupSize = false;
  bool correctlyRoundedDivSqrt = false;
  bool denormsAreZero = false;
  std::string fuseNative;  // built-ins to replace by their native versions: "all" or names with commas
};

// Null removes the record. The context never owns it.
inline void setCompileOptions(llvm::LLVMContext& context, LlvmCompileOptions* options) {
  const_cast<llvm::DiagnosticHandler*>(context.getDiagHandlerPtr())->DiagnosticContext = options;
}
inline LlvmCompileOptions* compileOptionsOf(llvm::LLVMContext& context) {
  return static_cast<LlvmCompileOptions*>(context.getDiagnosticContext());
}
