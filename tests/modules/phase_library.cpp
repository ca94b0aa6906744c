// A phase library for the tests: it takes the compiler library's log and the front end's first slot, leaves
// the others, and refuses the code generator when asked to. It writes down each call.
#include <cstdlib>
#include <string>

#include "vtc.h"

namespace {

std::string& calls() {
  static std::string text;
  return text;
}

const char* ownLog(CompilerHandle*) { return "the phase library's log"; }

void* noPhase(CompilerHandle*, BinaryHandle*, VtcLogFunc, VtcError* err) {
  *err = VTC_LIBRARY_ERROR;
  return nullptr;
}

}  // namespace

extern "C" {

VTC_API const char* phaseLibraryCalls() { return calls().c_str(); }

VTC_API uint32_t vtcLoader_OnLoad(void* record, VtcLoaderKind kind) {
  calls() += "+" + std::to_string(kind);
  if (kind == VTC_LOADER_COMPILER_LIBRARY) static_cast<CompilerLibraryLoader*>(record)->getLog = ownLog;
  if (kind == VTC_LOADER_FRONT_END) static_cast<FrontEndLoader*>(record)->create = noPhase;
  return kind == VTC_LOADER_CODE_GEN && getenv("REFUSE_CODE_GEN");
}

VTC_API uint32_t vtcLoader_OnUnload(void*, VtcLoaderKind kind) {
  calls() += "-" + std::to_string(kind);
  return 0;
}

}
