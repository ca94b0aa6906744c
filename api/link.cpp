#include "api/slots.h"

namespace builtin {

VtcError link(CompilerHandle*, BinaryHandle*, uint32_t count, BinaryHandle**, VtcBinaryType, const char* options, VtcLogFunc) { return VTC_UNSUPPORTED; }

}  // namespace builtin
