// Three small maps that the whole shader compiler shares.
#pragma once

#include <stdint.h>

namespace sc {

// Chip id 11 to 17 → family 1 Deverel, 2 Ilkmar, 3 Jandrel, 4 Orbeck, 5 Pellow, 6 Galvor1, 7 Hestel; else 0.
uint32_t mapChipIdToFamily(uint32_t chipId);

// Family → generation 1 to 5, or 0. From 4 on, two stages run merged in one hardware stage.
uint32_t getChipGeneration(uint32_t family);

// The error code of a compile, 0 to 40, → what SCCompile answers.
uint32_t mapInternalErrorCode(uint32_t internal);

}  // namespace sc
