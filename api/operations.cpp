#include "api/slots.h"

namespace builtin {

const void* retrieveType(CompilerHandle*, BinaryHandle*, const char* kernel, size_t* size, VtcBinaryType, VtcError*) { return {}; }
VtcError setType(CompilerHandle*, BinaryHandle*, const char* kernel, VtcBinaryType, const void* data, size_t size) { return VTC_UNSUPPORTED; }
VtcError convertType(CompilerHandle*, BinaryHandle*, const char* kernel, VtcBinaryType) { return VTC_UNSUPPORTED; }
const void* getDeviceBinary(CompilerHandle*, BinaryHandle*, const char* kernel, size_t* size, VtcError*) { return {}; }
VtcError insertSection(CompilerHandle*, BinaryHandle*, const void* data, size_t size, VtcSectionKind) { return VTC_UNSUPPORTED; }
const void* extractSection(CompilerHandle*, BinaryHandle*, size_t* size, VtcSectionKind, VtcError*) { return {}; }
VtcError removeSection(CompilerHandle*, BinaryHandle*, VtcSectionKind) { return VTC_UNSUPPORTED; }
VtcError insertSymbol(CompilerHandle*, BinaryHandle*, const void* data, size_t size, VtcSectionKind, const char* name) { return VTC_UNSUPPORTED; }
const void* extractSymbol(CompilerHandle*, BinaryHandle*, size_t* size, VtcSectionKind, const char* name, VtcError*) { return {}; }
VtcError removeSymbol(CompilerHandle*, BinaryHandle*, VtcSectionKind, const char* name) { return VTC_UNSUPPORTED; }

}  // namespace builtin
