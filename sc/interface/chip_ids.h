// Three small maps that the whole shader compiler shares.
#pragma once

#include <stdint.h>

namespace sc {

// The chip families.
namespace chip {
enum : uint32_t { Deverel = 1, Ilkmar, Jandrel, Orbeck, Pellow, Galvor1, Hestel };
}

// Chip ids 11 to 17 → Deverel to Pellow, Hestel, Galvor1; others → 0.
uint32_t mapChipIdToFamily(uint32_t chipId);

// Family → generation 1 to 5, or 0. From 4 on, two stages run merged in one hardware stage.
uint32_t getChipGeneration(uint32_t family);

// The error code of a compile, 0 to 40, → what SCCompile answers.
uint32_t mapInternalErrorCode(uint32_t internal);

}  // namespace sc
