// What the sections and symbols of a program binary are called, where each kind of symbol lives, and how
// the file names its target.
#pragma once

#include <string>
#include <string_view>

#include "vtc.h"

struct SectionKindInfo {
  VtcSectionKind kind;
  const char* name;
  uint32_t alignment;  // of each item in it
  uint32_t type;       // sh_type
  uint32_t flags;      // sh_flags
  const char* description;
};

struct SymbolKindInfo {
  VtcSymbolKind kind;
  const char* prefix;
  const char* suffix;
  VtcSectionKind gpuSection;  // VTC_SEC_COUNT: this kind does not occur for the target
  VtcSectionKind x86Section;

  std::string nameFor(std::string_view kernel) const { return prefix + std::string(kernel) + suffix; }
  bool names(std::string_view symbol) const;  // it is nameFor something
};

extern const SectionKindInfo kSectionKinds[VTC_SEC_COUNT];
constexpr unsigned kSymbolKindCount = 28;
extern const SymbolKindInfo kSymbolKinds[kSymbolKindCount];
const SymbolKindInfo* findSymbolKind(VtcSymbolKind kind);  // null: no such kind

// The symbol's full name: "__OpenCL_foo_metadata" for the metadata of kernel foo.
std::string symbolName(VtcSymbolKind kind, std::string_view kernel = {});

// e_machine in the current format. Architectures and machines without a row are x86-64.
enum : uint16_t {
  MACHINE_X86 = 3,
  MACHINE_X86_64 = 62,
  MACHINE_ZORIL = 0x4154,
  MACHINE_ZORIL64 = 0x4155,
  MACHINE_HSAIL = 0xAF5A,
  MACHINE_HSAIL64 = 0xAF5B,
};
uint16_t machineOf(VtcArch arch);
VtcArch archOf(uint16_t machine);

// Container versions 1 and 2: their symbols' names, and the chips by the code in e_machine.
constexpr unsigned kLegacySymbolKindCount = 13;
extern const SymbolKindInfo kLegacySymbolKinds[kLegacySymbolKindCount];
constexpr unsigned kLegacyChipCount = 51;
extern const char* const kLegacyChips[kLegacyChipCount];
