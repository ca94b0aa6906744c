// The GPU families by the names that the test tools take.
#pragma once

#include <ctype.h>

#include <string>
#include <vector>

#include "sc/interface/chip_ids.h"

using sc::chip::kFamilyCount;

// Small letters; the first one is family 1.
inline const std::vector<std::string> kFamilies = [] {
  std::vector<std::string> names;
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    names.push_back(sc::kChipFamilies[family].name);
    for (char& c : names.back()) c = tolower(c);
  }
  return names;
}();
