#include "builtins/builtins.h"

#include <cstdint>
#include <cstring>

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

EMBED(common, "common.archive")
EMBED(memory32, "memory32.archive")
EMBED(memory64, "memory64.archive")
EMBED(gpu, "gpu.archive")
EMBED(gpu32, "gpu32.archive")
EMBED(gpu64, "gpu64.archive")
EMBED(host, "host.archive")
EMBED(host32, "host32.archive")
EMBED(host64, "host64.archive")
EMBED(x86_runtime, "x86_runtime.bc")
EMBED(x86_runtime_object, "x86_runtime.o")
EMBED(x86_64_runtime, "x86_64_runtime.bc")
EMBED(x86_64_dll, "x86_64_dll.bc")

namespace builtins {
#define EMBEDDED(name) {embedded_##name, size_t(embedded_##name##_end - embedded_##name)}

const Bitcode x86Runtime EMBEDDED(x86_runtime);
const std::string_view x86RuntimeObject EMBEDDED(x86_runtime_object);
const Bitcode x86_64Runtime EMBEDDED(x86_64_runtime);
const Bitcode x86_64DllRuntime EMBEDDED(x86_64_dll);

namespace {

using Archives = const std::string_view[];
Archives kGpu32 = {EMBEDDED(gpu32), EMBEDDED(gpu), EMBEDDED(memory32), EMBEDDED(common), {}};
Archives kGpu64 = {EMBEDDED(gpu64), EMBEDDED(gpu), EMBEDDED(memory64), EMBEDDED(common), {}};
Archives kHost32 = {EMBEDDED(host32), EMBEDDED(host), EMBEDDED(memory32), EMBEDDED(common), {}};
Archives kHost64 = {EMBEDDED(host64), EMBEDDED(host), EMBEDDED(memory64), EMBEDDED(common), {}};

#define GPU_LAYOUT(bits)                                                                                  \
  "e-p:" bits ":" bits ":" bits "-i1:8:8-i8:8:8-i16:16:16-i32:32:32-i64:64:64-f32:32:32-f64:64:64-"       \
  "f80:32:32-v16:16:16-v24:32:32-v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-"    \
  "v256:256:256-v512:512:512-v1024:1024:1024-v2048:2048:2048-a0:0:64-n32"
constexpr char kX86Layout[] =
    "e-m:e-p:32:32-p270:32:32-p271:32:32-p272:64:64-i64:64-f80:32-n8:16:32-a:0:32-S32";
constexpr char kX86_64Layout[] = "e-m:e-p270:32:32-p271:32:32-p272:64:64-i64:64-f80:128-n8:16:32:64-S128";

#define GPU32(archives) {"zoril-pc-unknown-zoropencl", GPU_LAYOUT("32"), archives}
#define GPU64(archives) {"zoril64-pc-unknown-zoropencl", GPU_LAYOUT("64"), archives}
#define X86(archives) {"i686-pc-mingw32-zoropencl", kX86Layout, archives}
#define X86_64(archives) {"x86_64-pc-mingw32-zoropencl", kX86_64Layout, archives}

const struct FamilyRow {
  unsigned family;
  LibrarySet set;
} kFamilies[] = {
    // family  set               chips
    {2,        GPU32(kGpu32)},   // Cestra, DV, Rasko, ZV
    {3,        GPU32(kGpu32)},   // EK
    {14,       GPU32(kGpu32)},   // FN, GV, KS, QL
    {12,       GPU64(kGpu64)},   // EK, 64-bit pointers
    {15,       GPU64(kGpu64)},   // FN, GV, KS, QL, 64-bit pointers
    {4,        X86(kHost32)},
    {5,        X86(kHost32)},
    {6,        X86(kHost32)},
    {8,        X86_64(kHost64)},
    {9,        X86_64(kHost64)},
    {10,       X86_64(kHost64)},
};

// clang-format on

// An archive's bytes: see tools/pack.cpp, which writes them.
struct Archive {
  const char* start;

  uint32_t word(size_t offset) const {
    uint32_t value;
    memcpy(&value, start + offset, 4);
    return value;
  }
  uint32_t nameCount() const { return word(0); }
  std::string_view name(size_t i) const { return {start + word(8 + 12 * i), word(12 + 12 * i)}; }
  Bitcode moduleOfName(size_t i) const {
    const size_t row = 8 + 12 * nameCount() + 8 * word(16 + 12 * i);
    return {start + word(row), word(row + 4)};
  }
};

}  // namespace

const LibrarySet* librarySetOf(unsigned targetFamilyId) {
  for (const FamilyRow& row : kFamilies)
    if (row.family == targetFamilyId) return &row.set;
  return nullptr;
}

Bitcode findModule(const LibrarySet& set, std::string_view name) {
  for (const std::string_view* image = set.archives; !image->empty(); ++image) {
    const Archive archive{image->data()};
    size_t from = 0, to = archive.nameCount();
    while (from < to) {
      const size_t middle = (from + to) / 2;
      const int order = archive.name(middle).compare(name);
      if (order == 0) return archive.moduleOfName(middle);
      (order < 0 ? from : to) = order < 0 ? middle + 1 : middle;
    }
  }
  return {};
}

}  // namespace builtins
