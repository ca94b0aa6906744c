// What build options ask of the shader compiler, as its own options.
#pragma once

#include <vector>

#include "common/build_options.h"
#include "sc/interface/export_table.h"

struct ScOptionValue {
  SCOption option;
  bool value;
};

std::vector<ScOptionValue> scOptionsOf(const OptionValues& values);
// Those that only the chips know for which the library generates code.
std::vector<ScOptionValue> qelScOptionsOf(const OptionValues& values);
