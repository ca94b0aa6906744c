#include "api/slots.h"

namespace builtin {

void* init(CompilerHandle*, uint32_t, uint32_t, VtcError*) { return {}; }
VtcError fini(void* initResult) { return VTC_UNSUPPORTED; }
const char* getLog(CompilerHandle*) { return ""; }
VtcError setupPhaseDefaults(CompilerHandle*) { return VTC_UNSUPPORTED; }

}  // namespace builtin
