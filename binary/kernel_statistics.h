// Resource figures of a compiled GPU kernel, in a record that a runtime can read without knowing the ISA
// image that they come from.
#pragma once

#include <string_view>

#include "vtc.h"

struct KernelStatistics {
  uint32_t words[16];
};

// The two layouts, by the chip's hardware family.
bool hasKernelStatistics(const TargetInfo& target);

// Reads the ISA section's first image. False: it is too short to be one.
bool readKernelStatistics(std::string_view isa, const TargetInfo& target, KernelStatistics& statistics);
