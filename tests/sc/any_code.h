// Random machine code: real instructions with operands that make no sense, and now and then no instruction at all.
#pragma once

#include <random>
#include <vector>

#include "sc/target/hw_tables.h"

namespace sctest {

inline std::vector<uint32_t> AnyCode(uint32_t family, std::mt19937& random, uint32_t words) {
  using namespace sc;
  std::vector<uint32_t> code(words);
  for (uint32_t& word : code) {
    word = random();
    const HwInstRow& row = kHwInsts[1 + random() % (hw::Count - 1)];
    const int32_t number = row.Number(family);
    if (number < 0) continue;
    const HwFormat format = row.format == HwFormat::VOP2 && number >= 64 ? HwFormat::VOP3 : row.format;
    word = (word & ~kHwFormats[uint32_t(format)].mask[HasLateFormats(family)]) | HwMatch(family, format);
    if (fld::Field field = HwFieldAt(format, Op); field != fld::Count)
      word = (word & ~HwPut(family, field, ~0u)) | HwPut(family, field, number);
  }
  return code;
}

}  // namespace sctest
