#include "api/compile.h"

#include "api/slots.h"

std::recursive_mutex& driverLock() {
  static std::recursive_mutex lock;
  return lock;
}

namespace builtin {

VtcError compile(CompilerHandle*, BinaryHandle*, const char* options, VtcBinaryType from, VtcBinaryType to, VtcLogFunc) { return VTC_UNSUPPORTED; }

}  // namespace builtin
