// Architectures and chips: what a TargetInfo names. The rows stand in chips.def.
#pragma once

#include <string>

#include "vtc.h"

// Fused multiply-adds of floats. Fast ones cost no more than multiplications.
enum class ChipFma : uint8_t { No, Slow, Fast };
// What the built-in library may ask: __zoril_is_qel and its like.
enum class ChipKind : uint8_t { Other, Kelderm, Dv, Qel, Hestel };
// What the shader compiler is told of registers and of the chip's faults: rows in gpu_backend/sc_generations.cpp.
enum class ChipLimits : uint8_t {
  Borrin, BorrinSmall, BorrinLarge, Cestra, Kelderm, Vessick, Ulverin, Tobberly, Zenvik, Qel, QelFewSgprs
};

struct ChipInfo {
  const char* family;
  const char* chip;         // null ends a table
  const char* codeGen;      // the code generator's processor name
  uint32_t targetFamilyId;  // selects the built-in library set and the IL back end's family
  uint32_t revision;
  uint64_t features;        // bit names: see the code-generation phase
  bool enabledA, enabledB;  // a chip can be asked for by name when both are set
  uint32_t hwFamily;        // 1 x86, 2 x86-64, 81 to 143 GPUs
  uint32_t variant;
  uint32_t waveSize = 64;   // work-items that run together
  uint32_t setupValue = 1;  // the shader compiler's
  ChipFma fma32 = ChipFma::No;
  ChipKind kind = ChipKind::Other;
  ChipLimits limits = ChipLimits::Borrin;

  bool enabled() const { return enabledA && enabledB; }
};

struct ArchInfo {
  const ChipInfo* chips;  // null: no chip table
  const char* name;       // null ends the table
  const char* triple;
  uint32_t chipRows;  // with row 0 and the terminator: a chip number is valid when below
};

extern const ArchInfo kArchitectures[VTC_ARCH_COUNT + 1];

// Never null: the unknown chip for an architecture or chip that has no row.
const ChipInfo& chipInfoOf(const TargetInfo& target);
bool isValidTarget(const TargetInfo& target);

inline uint32_t chipRevision(const TargetInfo& t) { return chipInfoOf(t).revision; }
inline uint32_t chipHardwareFamily(const TargetInfo& t) { return chipInfoOf(t).hwFamily; }
inline uint32_t chipTargetFamily(const TargetInfo& t) { return chipInfoOf(t).targetFamilyId; }
inline uint64_t chipFeatures(const TargetInfo& t) { return chipInfoOf(t).features; }

inline bool isX86Target(const TargetInfo& t) { return t.arch == VTC_ARCH_X86 || t.arch == VTC_ARCH_X86_64; }
inline bool isZorilTarget(const TargetInfo& t) {
  return t.arch == VTC_ARCH_ZORIL || t.arch == VTC_ARCH_ZORIL64;
}
inline bool isHsailTarget(const TargetInfo& t) {
  return t.arch == VTC_ARCH_HSAIL || t.arch == VTC_ARCH_HSAIL64;
}
inline bool isWideTarget(const TargetInfo& t) {  // its pointers have 64 bits
  return t.arch == VTC_ARCH_X86_64 || t.arch == VTC_ARCH_ZORIL64 || t.arch == VTC_ARCH_HSAIL64;
}
inline bool isGpuTarget(const TargetInfo& t) { return isZorilTarget(t) || isHsailTarget(t); }
