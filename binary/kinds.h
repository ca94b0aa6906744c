// What the sections and symbols of a program binary are called, and where each kind of symbol lives.
#pragma once

#include <string>
#include <string_view>

#include "vtc.h"

struct SectionKindInfo {
  VtcSectionKind kind;
  const char* name;
  uint32_t dataType;  // the buffers' type: 1 bytes, 9 notes, 18 symbols
  uint32_t alignment;
  uint32_t type;   // sh_type
  uint32_t flags;  // sh_flags
  const char* description;
};

struct SymbolKindInfo {
  VtcSymbolKind kind;
  const char* prefix;
  const char* suffix;
  VtcSectionKind gpuSection;  // VTC_SEC_COUNT: this kind does not occur for the target
  VtcSectionKind x86Section;

  std::string nameFor(std::string_view kernel) const { return prefix + std::string(kernel) + suffix; }
};

extern const SectionKindInfo kSectionKinds[VTC_SEC_COUNT];
const SymbolKindInfo* findSymbolKind(VtcSymbolKind kind);  // null: no such kind

// The symbol's full name: "__OpenCL_foo_metadata" for the metadata of kernel foo.
std::string symbolName(VtcSymbolKind kind, std::string_view kernel = {});
