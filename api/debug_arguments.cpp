#include "api/slots.h"

namespace builtin {

VtcError dbgAddArgument(CompilerHandle*, BinaryHandle*, const char* kernel, const char* name, uint8_t flag) { return VTC_UNSUPPORTED; }
VtcError dbgRemoveArgument(CompilerHandle*, BinaryHandle*, const char* kernel, const char* name) { return VTC_UNSUPPORTED; }

}  // namespace builtin
