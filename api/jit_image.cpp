#include "api/slots.h"

namespace builtin {

void* jitCreate(const void* object, size_t size, BinaryHandle*, VtcError*) { return {}; }
void* jitCopy(const void* object, size_t size, VtcError*) { return {}; }
VtcError jitDestroy(void* image) { return VTC_UNSUPPORTED; }
size_t jitSize(void* image, VtcError*) { return {}; }
const void* jitData(void* image, VtcError*) { return {}; }
VtcError jitFinalize(void* image) { return VTC_UNSUPPORTED; }
size_t jitGlobalsSize(void* image, VtcError*) { return {}; }
VtcError jitIterateSymbols(void* image, VtcSymbolFunc, void* user) { return VTC_UNSUPPORTED; }
char* jitDisassembleKernel(void* image, const char* kernel, VtcError*) { return {}; }

}  // namespace builtin
