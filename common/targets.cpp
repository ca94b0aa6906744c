#include "common/targets.h"

namespace {

#define ROW(row, family, chip, codeGen, familyId, revision, features, a, b, hwFamily, variant) \
  {family, chip, codeGen, familyId, revision, features, a, b, hwFamily, variant},
#define GPU_ROW(row, family, chip, codeGen, familyId, revision, features, a, b, hwFamily, variant, wave, setup, fma, \
                kind, limits)                                                                                      \
  {family,  chip, codeGen, familyId,     revision,       features,          a, b, hwFamily,                          \
   variant, wave, setup,   ChipFma::fma, ChipKind::kind, ChipLimits::limits},

constexpr ChipInfo kX86Chips[] = {
#define VTC_X86_CHIP ROW
#include "common/chips.def"
    {}};
constexpr ChipInfo kZorilChips[] = {
#define VTC_ZORIL_CHIP GPU_ROW
#include "common/chips.def"
    {}};
constexpr ChipInfo kHsailChips[] = {
#define VTC_HSAIL_CHIP GPU_ROW
#include "common/chips.def"
    {}};
constexpr bool W = sizeof(void*) == 8;
constexpr ChipInfo kX86_64Chips[] = {
#define VTC_X86_64_CHIP ROW
#include "common/chips.def"
    {}};
constexpr ChipInfo kZoril64Chips[] = {
#define VTC_ZORIL64_CHIP GPU_ROW
#include "common/chips.def"
    {}};
#undef ROW
#undef GPU_ROW

template <size_t rows>
constexpr ArchInfo arch(const ChipInfo (&chips)[rows], const char* name, const char* triple) {
  return {chips, name, triple, rows};
}

}  // namespace

const ArchInfo kArchitectures[VTC_ARCH_COUNT + 1] = {
    {nullptr, "UnknownFamily", "unknown", 0},
    arch(kX86Chips, "x86", "i686-pc-mingw32-zoropencl"),
    arch(kZorilChips, "zoril", "zoril-pc-unknown-zoropencl"),
    arch(kHsailChips, "hsail", "hsail-pc-unknown-zoropencl"),
    arch(kX86_64Chips, "x86-64", "x86_64-pc-mingw32-zoropencl"),
    arch(kHsailChips, "hsail64", "hsail64-pc-unknown-zoropencl"),
    arch(kZoril64Chips, "zoril64", "zoril64-pc-unknown-zoropencl"),
    {}};

bool isValidTarget(const TargetInfo& target) {
  return target.arch < VTC_ARCH_COUNT && target.chip < kArchitectures[target.arch].chipRows;
}

const ChipInfo& chipInfoOf(const TargetInfo& target) {
  // The terminator has a valid number but no names.
  if (!isValidTarget(target) || !kArchitectures[target.arch].chips[target.chip].chip) return kX86Chips[0];
  return kArchitectures[target.arch].chips[target.chip];
}
