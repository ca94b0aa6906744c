#include "binary/kinds.h"

namespace {

constexpr VtcSectionKind NONE = VTC_SEC_COUNT;

}  // namespace

constexpr SectionKindInfo kSectionKinds[VTC_SEC_COUNT] = {
    // kind                  name               alignment, sh_type, sh_flags
    {VTC_SEC_LLVMIR,         ".llvmir",         1, 1, 0,    "ASIC-independent LLVM IR"},
    {VTC_SEC_SOURCE,         ".source",         1, 1, 0,    "OpenCL source"},
    {VTC_SEC_ZORIL,          ".zoril",          1, 1, 0,    "Zor IL text"},
    {VTC_SEC_ASTEXT,         ".astext",         1, 1, 0,    "X86 assembly text"},
    {VTC_SEC_QALIMAGE,       ".text",           1, 1, 0x6,  "Zor QalImage"},
    {VTC_SEC_DLL,            ".text",           1, 1, 0x6,  "x86 dll"},
    {VTC_SEC_STRTAB,         ".strtab",         1, 3, 0x20, "String table"},
    {VTC_SEC_SYMTAB,         ".symtab",         8, 2, 0,    "Symbol table"},
    {VTC_SEC_RODATA,         ".rodata",         1, 1, 0x2,  "Read-only data"},
    {VTC_SEC_SHSTRTAB,       ".shstrtab",       1, 3, 0x20, "Section names"},
    {VTC_SEC_NOTE,           ".note",           1, 7, 0,    "used by loader for notes"},
    {VTC_SEC_COMMENT,        ".comment",        1, 1, 0,    "Version string"},
    {VTC_SEC_DEBUGIL,        ".debugil",        1, 1, 0,    "Zor Debug IL"},
    {VTC_SEC_DEBUG_INFO,     ".debug_info",     1, 1, 0,    "Dwarf debug info"},
    {VTC_SEC_DEBUG_ABBREV,   ".debug_abbrev",   1, 1, 0,    "Dwarf debug abbrev"},
    {VTC_SEC_DEBUG_LINE,     ".debug_line",     1, 1, 0,    "Dwarf debug line"},
    {VTC_SEC_DEBUG_PUBNAMES, ".debug_pubnames", 1, 1, 0,    "Dwarf debug pubnames"},
    {VTC_SEC_DEBUG_PUBTYPES, ".debug_pubtypes", 1, 1, 0,    "Dwarf debug pubtypes"},
    {VTC_SEC_DEBUG_LOC,      ".debug_loc",      1, 1, 0,    "Dwarf debug loc"},
    {VTC_SEC_DEBUG_ARANGES,  ".debug_aranges",  1, 1, 0,    "Dwarf debug aranges"},
    {VTC_SEC_DEBUG_RANGES,   ".debug_ranges",   1, 1, 0,    "Dwarf debug ranges"},
    {VTC_SEC_DEBUG_MACINFO,  ".debug_macinfo",  1, 1, 0,    "Dwarf debug macinfo"},
    {VTC_SEC_DEBUG_STR,      ".debug_str",      1, 1, 0,    "Dwarf debug str"},
    {VTC_SEC_DEBUG_FRAME,    ".debug_frame",    1, 1, 0,    "Dwarf debug frame"},
    {VTC_SEC_JITBINARY,      ".text",           1, 1, 0x6,  "x86 JIT Binary"},
    {VTC_SEC_CG,             ".cg",             1, 1, 0,    "Target dependent IL"},
    {VTC_SEC_ISA,            ".text",           1, 1, 0x6,  "Device specific ISA"},
    {VTC_SEC_INTERNAL,       ".internal",       1, 1, 0,    "Internal usage"},
    {VTC_SEC_SPIR,           ".spir",           1, 1, 0,    "Vendor/Device-independent LLVM IR"},
    {VTC_SEC_HEADER,         ".header",         1, 1, 0,    "header"},
    {VTC_SEC_BRIG,           ".brig",           4, 1, 0,    "BRIG section"},
    {VTC_SEC_BRIG_XXX1,      ".brig_xxx1",      4, 1, 0,    "this should never be used"},
    {VTC_SEC_BRIG_XXX2,      ".brig_xxx2",      4, 1, 0,    "this should never be used"},
    {VTC_SEC_BRIG_XXX3,      ".brig_xxx3",      4, 1, 0,    "this should never be used"},
    {VTC_SEC_DEBUG_HSA,      ".debug_hsa",      4, 1, 0,    "debug info for HSA (BRIG or ISA)"},
    {VTC_SEC_KERNEL_STATS,   ".kernel_stats",   1, 1, 0,    "Kernel statistics"},
    {VTC_SEC_SPIRV,          ".spirv",          1, 1, 0,    "SPIR-V section"},
};

static_assert([] {
  for (unsigned kind = 0; kind < VTC_SEC_COUNT; ++kind)
    if (kSectionKinds[kind].kind != kind) return false;
  return true;
}(), "a row stands at the place of its number");

const SymbolKindInfo kSymbolKinds[kSymbolKindCount] = {
    // kind                          prefix              suffix                GPU section           x86 section
    {VTC_SYM_COMPILER_OPTIONS,       "__OpenCL_",        "compiler_options",   VTC_SEC_COMMENT,      VTC_SEC_COMMENT},
    {VTC_SYM_ZORIL_COMPILER_OPTIONS, "__ZORIL_",         "_compiler_options",  VTC_SEC_COMMENT,      NONE},
    {VTC_SYM_HSAIL_COMPILER_OPTIONS, "__HSAIL_",         "_compiler_options",  VTC_SEC_COMMENT,      NONE},
    {VTC_SYM_LINKER_OPTIONS,         "__OpenCL_",        "linker_options",     VTC_SEC_COMMENT,      VTC_SEC_COMMENT},
    {VTC_SYM_KERNEL_METADATA,        "__OpenCL_",        "_metadata",          VTC_SEC_RODATA,       VTC_SEC_CG},
    {VTC_SYM_KERNEL,                 "__OpenCL_",        "_kernel",            NONE,                 VTC_SEC_CG},
    {VTC_SYM_KERNEL_STUB,            "__OpenCL_",        "_stub",              NONE,                 VTC_SEC_CG},
    {VTC_SYM_GLOBAL,                 "__OpenCL_",        "_global",            VTC_SEC_RODATA,       VTC_SEC_RODATA},
    {VTC_SYM_ISA_METADATA,           "__ISA_",           "_metadata",          VTC_SEC_RODATA,       NONE},
    {VTC_SYM_ISA_BINARY,             "__ISA_",           "_binary",            VTC_SEC_ISA,          NONE},
    {VTC_SYM_ZORIL_TEXT,             "__ZORIL_",         "_text",              VTC_SEC_INTERNAL,     NONE},
    {VTC_SYM_ZORIL_BINARY,           "__ZORIL_",         "_binary",            VTC_SEC_INTERNAL,     NONE},
    {VTC_SYM_HSAIL_TEXT,             "__HSAIL_",         "_text",              VTC_SEC_CG,           NONE},
    {VTC_SYM_BRIG,                   "__BRIG__",         "",                   VTC_SEC_BRIG,         NONE},
    {VTC_SYM_ZORIL_FMETADATA,        "__ZORIL_",         "_fmetadata",         VTC_SEC_INTERNAL,     NONE},
    {VTC_SYM_ISA_TEXT,               "__ISA_",           "_text",              VTC_SEC_INTERNAL,     NONE},
    {16,                             "",                 "",                   NONE,                 NONE},
    {17,                             "",                 "",                   NONE,                 NONE},
    {18,                             "",                 "",                   NONE,                 NONE},
    {VTC_SYM_X86_BARRIER,            "__X86_",           "_barrier",           NONE,                 NONE},
    {VTC_SYM_ZORIL_HEADER,           "__ZORIL_",         "_header",            VTC_SEC_INTERNAL,     NONE},
    {VTC_SYM_DEBUG_INFO,             "__debug_brig__",   "__debug_isa__",      VTC_SEC_DEBUG_HSA,    NONE},
    {VTC_SYM_DEBUGIL_TEXT,           "__debugil_text",   "",                   VTC_SEC_INTERNAL,     NONE},
    {VTC_SYM_DEBUGIL_BINARY,         "__debugil_binary", "",                   VTC_SEC_INTERNAL,     NONE},
    {24,                             "",                 "",                   NONE,                 VTC_SEC_CG},
    {25,                             "",                 "",                   NONE,                 VTC_SEC_ISA},
    {VTC_SYM_KERNEL_STATISTICS,      "__HSAIL_",         "_kernel_statistics", VTC_SEC_KERNEL_STATS, NONE},
    {VTC_SYM_LOADER_MAP,             "__Loader_Map",     "",                   VTC_SEC_CG,           NONE},
};

// The first row that matches a symbol names its kind, so the order counts.
const SymbolKindInfo kLegacySymbolKinds[kLegacySymbolKindCount] = {
    {VTC_SYM_COMPILER_OPTIONS, "__OpenCL_compile_options", "",           VTC_SEC_COMMENT,  VTC_SEC_COMMENT},
    {VTC_SYM_LINKER_OPTIONS,   "__OpenCL_linker_options",  "",           VTC_SEC_COMMENT,  VTC_SEC_COMMENT},
    {VTC_SYM_KERNEL,           "__OpenCL_",                "_kernel",    NONE,             VTC_SEC_DLL},
    {VTC_SYM_ISA_BINARY,       "__OpenCL_",                "_kernel",    VTC_SEC_QALIMAGE, NONE},
    {VTC_SYM_KERNEL_METADATA,  "__OpenCL_",                "_metadata",  VTC_SEC_RODATA,   VTC_SEC_DLL},
    {VTC_SYM_ZORIL_HEADER,     "__OpenCL_",                "_header",    VTC_SEC_RODATA,   NONE},
    {VTC_SYM_GLOBAL,           "__OpenCL_",                "_global",    VTC_SEC_RODATA,   NONE},
    {VTC_SYM_ZORIL_TEXT,       "__OpenCL_",                "_zoril",     VTC_SEC_ZORIL,    NONE},
    {VTC_SYM_ZORIL_FMETADATA,  "__OpenCL_",                "_fmetadata", VTC_SEC_RODATA,   NONE},
    {VTC_SYM_KERNEL_STUB,      "__OpenCL_",                "_stub",      NONE,             VTC_SEC_DLL},
    {VTC_SYM_DEBUGIL_TEXT,     "",                         "",           VTC_SEC_DEBUGIL,  NONE},
    {24,                       "",                         "",           NONE,             VTC_SEC_ASTEXT},
    {25,                       "",                         "",           NONE,             VTC_SEC_DLL},
};

const char* const kLegacyChips[kLegacyChipCount] = {
    "Brellan", "Cadwen", "Dorrick", "Elsmark", "Fardel", "Fardel", "Gelvin", "Harrowby", "Kelderm",
    "Lorrimer", "Marrack", "Nethery", "Ossary", "Pennow", "Quenby", "Tobberly", "Ulverin",
    "Vessick", "Wendal", "Ystrel", "Deverel", "Emberly", "Fosset", "Aldrum", "Bostel", "Garrant",
    "Ilkmar", "Lunden", "Mervale", "Kessock", "Hobard", "Jandrel", "Orbeck", "Pellow", "Norling",
    "Rendle", "Quessel", "Torvane", "Uskarn", "hestel00", "Stavel", "galvor04", "hestel01",
    "hestel02", "hestel03", "hestel04", "hestel05", "hestel06", "hestel07", "ivrel00", "ivrel01",
};

bool SymbolKindInfo::names(std::string_view symbol) const {
  const std::string_view start = prefix, end = suffix;
  return symbol.size() >= start.size() + end.size() && symbol.substr(0, start.size()) == start &&
         symbol.substr(symbol.size() - end.size()) == end;
}

const SymbolKindInfo* findSymbolKind(VtcSymbolKind kind) {
  for (const SymbolKindInfo& row : kSymbolKinds)
    if (row.kind == kind) return &row;
  return nullptr;
}

std::string symbolName(VtcSymbolKind kind, std::string_view kernel) {
  const SymbolKindInfo* row = findSymbolKind(kind);
  return row ? row->nameFor(kernel) : std::string(kernel);
}

uint16_t machineOf(VtcArch arch) {
  switch (arch) {
    case VTC_ARCH_X86: return MACHINE_X86;
    case VTC_ARCH_ZORIL: return MACHINE_ZORIL;
    case VTC_ARCH_ZORIL64: return MACHINE_ZORIL64;
    case VTC_ARCH_HSAIL: return MACHINE_HSAIL;
    case VTC_ARCH_HSAIL64: return MACHINE_HSAIL64;
    default: return MACHINE_X86_64;
  }
}

VtcArch archOf(uint16_t machine) {
  switch (machine) {
    case MACHINE_X86: return VTC_ARCH_X86;
    case MACHINE_ZORIL: return VTC_ARCH_ZORIL;
    case MACHINE_ZORIL64: return VTC_ARCH_ZORIL64;
    case MACHINE_HSAIL: return VTC_ARCH_HSAIL;
    case MACHINE_HSAIL64: return VTC_ARCH_HSAIL64;
    default: return VTC_ARCH_X86_64;
  }
}
