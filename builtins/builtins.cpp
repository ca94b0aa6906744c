#include "builtins/builtins.h"

// clang-format off

// Bitcode is read in units of 4 bytes.
#define EMBED(name, file)                                            \
  asm("  .section .rodata\n"                                         \
      "  .balign 16\n"                                               \
      "embedded_" #name ":\n"                                        \
      "  .incbin \"" BUILTINS_DIR "/" file "\"\n"                    \
      "embedded_" #name "_end:\n"                                    \
      "  .previous\n");                                              \
  extern "C" const char embedded_##name[], embedded_##name##_end[];

EMBED(gpu_32, "gpu_32.bc")
EMBED(gpu_64, "gpu_64.bc")
EMBED(x86_32, "x86_32.bc")
EMBED(x86_64, "x86_64.bc")
EMBED(x86_runtime, "x86_runtime.bc")
EMBED(x86_runtime_object, "x86_runtime.o")

namespace builtins {
#define EMBEDDED(name) {embedded_##name, size_t(embedded_##name##_end - embedded_##name)}

const Bitcode x86Runtime EMBEDDED(x86_runtime);
const std::string_view x86RuntimeObject EMBEDDED(x86_runtime_object);

namespace {

const Bitcode kGpu32[] = {EMBEDDED(gpu_32)};
const Bitcode kGpu64[] = {EMBEDDED(gpu_64)};
const Bitcode kX86[] = {EMBEDDED(x86_32)};
const Bitcode kX86_64[] = {EMBEDDED(x86_64)};

struct FamilyRow {
  unsigned family;
  LibrarySet set;
};
#define SET(modules) {modules, sizeof modules / sizeof *modules}
const FamilyRow kFamilies[] = {
    // family  modules         chips
    {2,        SET(kGpu32)},   // Cestra, DV, Rasko, ZV
    {3,        SET(kGpu32)},   // EK
    {14,       SET(kGpu32)},   // FN, GV, KS, QL
    {12,       SET(kGpu64)},   // EK, 64-bit pointers
    {15,       SET(kGpu64)},   // FN, GV, KS, QL, 64-bit pointers
    {4,        SET(kX86)},
    {5,        SET(kX86)},
    {6,        SET(kX86)},
    {8,        SET(kX86_64)},
    {9,        SET(kX86_64)},
    {10,       SET(kX86_64)},
};

}  // namespace

LibrarySet librarySetOf(unsigned targetFamilyId) {
  for (const FamilyRow& row : kFamilies)
    if (row.family == targetFamilyId) return row.set;
  return {nullptr, 0};
}

}  // namespace builtins
