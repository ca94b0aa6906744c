#include "api/slots.h"

namespace builtin {

VtcError compile(CompilerHandle*, BinaryHandle*, const char* options, VtcBinaryType from, VtcBinaryType to, VtcLogFunc) { return VTC_UNSUPPORTED; }

}  // namespace builtin
