// A shader-compiler library for the tests: it records how it was asked, and refuses when told to.
#pragma GCC visibility push(default)
#include "sc/interface/export_table.h"
#pragma GCC visibility pop

#include <cstdio>
#include <cstdlib>

namespace {

char lastCheck[64];

uint32_t mapChipId(uint32_t, uint32_t, uint32_t) { return 17; }
const char* errorString(uint32_t) { return lastCheck; }

}  // namespace

uint32_t SCCheckCompatibility(uint32_t version, uint32_t tableSize) {
  snprintf(lastCheck, sizeof lastCheck, "version %x, table %u", version, tableSize);
  return getenv("REFUSE_SHADER_COMPILER") ? 4 : 0;
}

uint32_t SCGetExportFunctions(SCExportTable* table) {
  table->SCMapChipId = mapChipId;
  table->SCGetErrorString = errorString;
  return 0;
}
