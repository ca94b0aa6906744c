#include "api/slots.h"

namespace builtin {

VtcError queryInfo(CompilerHandle*, BinaryHandle*, VtcQueryType, const char* kernel, void* out, size_t* size) { return VTC_UNSUPPORTED; }
VtcError disassemble(CompilerHandle*, BinaryHandle*, const char* kernel, VtcLogFunc) { return VTC_UNSUPPORTED; }

}  // namespace builtin
