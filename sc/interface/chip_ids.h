// The chip families, and what clients and dumps call them.
#pragma once

#include <stdint.h>

namespace sc {

// Kinds of machine code, each named after the first family that has it. A later one has what the one before it has,
// unless a table says otherwise.
namespace isa {
enum : uint8_t { Deverel, Ilkmar, Orbeck, Galvor1, Hestel, Count, Newest = Count - 1 };
}

// The chip families, from 1 on; 0: an unknown chip.
namespace chip {
enum : uint32_t {
  Unknown,
#define SC_FAMILY(name, ...) name,
#include "sc/target/target_constants.def"
  End
};
constexpr uint32_t kFamilyCount = End - 1;
constexpr bool IsKnown(uint32_t family) { return family - 1 < kFamilyCount; }
}  // namespace chip

struct ChipFamily {
  const char* name;
  uint8_t chipId, isa, generation;
};
inline constexpr ChipFamily kChipFamilies[] = {
    {},
#define SC_FAMILY(name, chipId, itsIsa, generation) {#name, chipId, isa::itsIsa, generation},
#include "sc/target/target_constants.def"
};
constexpr uint32_t IsaOf(uint32_t family) { return kChipFamilies[family].isa; }

// Chip id → family; Unknown for others.
uint32_t mapChipIdToFamily(uint32_t chipId);

// Family → generation 1 to 4, or 0. From 4 on, two stages run merged in one hardware stage.
uint32_t getChipGeneration(uint32_t family);

// The error code of a compile, 0 to 40, → what SCCompile answers.
uint32_t mapInternalErrorCode(uint32_t internal);

}  // namespace sc
