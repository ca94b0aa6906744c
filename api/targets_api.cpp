// The exported functions that translate between names and targets.
#include <cstring>

#include "common/handles.h"
#include "common/targets.h"

namespace {

// Row 0 of every table is the unknown chip; a null name ends it.
template <class Visit>
bool anyEnabledChip(const ArchInfo& arch, Visit visit) {
  // An architecture may have no chip table, and stepping past row 0 of a null one would be
  // undefined. The walk ends at the first visit that returns true, so a visitor returns false to
  // see more chips.
  if (!arch.chips) return false;
  for (const ChipInfo* chip = arch.chips + 1; chip->chip; ++chip)
    if (chip->enabled() && visit(*chip)) return true;
  return false;
}

// The row numbers come from the caller, so isValidTarget has to pass before they index the tables.
// A null or invalid target gives null.
const ChipInfo* namedChip(const TargetInfo* target) {
  return target && isValidTarget(*target) ? &kArchitectures[target->arch].chips[target->chip] : nullptr;
}

}  // namespace

// Without an architecture's name the first enabled chip of that name wins, in the table's order.
TargetInfo vtcGetTargetInfo(const char* archName, const char* chipName, VtcError* err) {
  TargetInfo target = {sizeof(TargetInfo), 0, 0};
  if (!archName && !chipName) {
    setError(err, VTC_INVALID_ARG);
    return target;
  }
  for (const ArchInfo* arch = kArchitectures; arch->name; ++arch) {
    if (archName && strcmp(archName, arch->name)) continue;
    // Without a chip's name nothing is found, so an architecture's name alone ends in
    // VTC_INVALID_TARGET.
    bool found = chipName && anyEnabledChip(*arch, [&](const ChipInfo& chip) {
      // Set before the names are compared, so a failed search leaves the last enabled chip's row
      // here.
      target.chip = &chip - arch->chips;
      return !strcmp(chipName, chip.chip);
    });
    if (found) {
      target.arch = arch - kArchitectures;
      setError(err, VTC_SUCCESS);
      return target;
    }
  }
  setError(err, VTC_INVALID_TARGET);
  // A fresh value, because target.chip may hold the row of a chip that didn't match.
  return {sizeof(TargetInfo), 0, 0};
}

VtcError vtcGetArchInfo(const char** names, uint32_t* count) {
  // Row 0 isn't reported: names[0] is the name in row 1.
  constexpr uint32_t known = VTC_ARCH_COUNT - 1;
  if (!names && !count) return VTC_INVALID_ARG;
  if (!names) {
    *count = known;
    return VTC_SUCCESS;
  }
  // With both pointers, *count is the room in names and stays as it is. Without count, names needs
  // room for all the known ones.
  for (uint32_t i = 0; i < known && (!count || i < *count); ++i) names[i] = kArchitectures[i + 1].name;
  return VTC_SUCCESS;
}

const char* vtcGetArchitecture(const TargetInfo* target) {
  // The chip isn't checked, so a target with a bad chip still gets its architecture's name.
  return target && target->arch < VTC_ARCH_COUNT ? kArchitectures[target->arch].name : nullptr;
}

const char* vtcGetChip(const TargetInfo* target) {
  const ChipInfo* chip = namedChip(target);
  return chip ? chip->chip : nullptr;
}

const char* vtcGetFamily(const TargetInfo* target) {
  const ChipInfo* chip = namedChip(target);
  return chip ? chip->family : nullptr;
}

VtcError vtcGetDeviceInfo(const char* archName, const char** names, uint32_t* count) {
  if (!archName || (!names && !count)) return VTC_INVALID_ARG;
  uint32_t found = 0;
  for (const ArchInfo* arch = kArchitectures; arch->name; ++arch) {
    if (strcmp(archName, arch->name)) continue;
    anyEnabledChip(*arch, [&](const ChipInfo& chip) {
      if (names) names[found] = chip.chip;
      ++found;
      // False keeps the walk going to the table's end.
      return false;
    });
  }
  // An unknown architecture counts 0 chips and is still a success.
  if (!names) *count = found;
  return VTC_SUCCESS;
}
