/*
 * Converts program containers between the older format, versions 1 and 2, and the newer one,
 * versions 3 and 4. The two differ in where a kind of data stands and what its symbol is called,
 * so a conversion walks one naming table, looks up the same kind in the other and moves the data.
 * On the way up, ZORIL metadata and machine code are also re-encoded; on the way down, data only
 * moves. An older header's machine number tells the chip, so it is decoded before the new target
 * is stored. createFromBinary converts a copy, while upgradeContainer changes the container it is
 * given.
 */
#include "api/container_versions.h"

#include <elf.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "api/binaries.h"
#include "binary/binary_container.h"
#include "binary/kernel_metadata_record.h"
#include "common/build_options.h"
#include "common/handles.h"
#include "common/targets.h"
#include "gpu_backend/il_program.h"
#include "gpu_backend/legacy_isa.h"

namespace {

// ---- Moving data to another section or name

// An empty new name makes the data the whole new section.
void moveSymbol(BinaryContainer& container, VtcSectionKind from, std::string_view oldName, VtcSectionKind to,
                const std::string& newName, const std::string* newData = nullptr) {
  const bool sameSection = !strcmp(kSectionKinds[from].name, kSectionKinds[to].name);
  if (sameSection && oldName == newName && !newData) return;
  size_t size;
  const void* data = container.extractSymbol(from, oldName, size);
  if (!data) return;
  if (newData) data = newData->data(), size = newData->size();
  const bool moved = newName.empty() ? container.insertSection(to, data, size)
                                     : container.insertSymbol(to, newName, data, size);
  // The old symbol goes only after the new one is stored, so a failed insert loses nothing. When
  // section and name stay the same and just the data is new, removing by that name would delete
  // what was just stored.
  if (moved && !(sameSection && oldName == newName)) container.removeSymbol(from, oldName);
}

// The data arrives as one symbol of the other section, not as a section of its own. Kinds that
// share a section name need no move.
void moveSection(BinaryContainer& container, VtcSectionKind from, VtcSectionKind to, const char* symbolName) {
  if (!strcmp(kSectionKinds[from].name, kSectionKinds[to].name)) return;
  size_t size;
  const void* data = container.getSectionData(from, size);
  if (data && container.insertSymbol(to, symbolName, data, size)) container.removeSection(from);
}

// ---- The two ways to name symbols

struct Naming {
  const SymbolKindInfo* rows;
  unsigned count;
  bool x86;

  const SymbolKindInfo* begin() const { return rows; }
  const SymbolKindInfo* end() const { return rows + count; }
  VtcSectionKind section(const SymbolKindInfo& row) const { return x86 ? row.x86Section : row.gpuSection; }
  // A kind whose section is VTC_SEC_COUNT has no place in this naming and counts as not found.
  const SymbolKindInfo* find(VtcSymbolKind kind) const {
    auto row = std::find_if(begin(), end(), [&](const SymbolKindInfo& r) { return r.kind == kind; });
    return row == end() || section(*row) == VTC_SEC_COUNT ? nullptr : row;
  }
  // The first row whose section, prefix and suffix fit.
  const SymbolKindInfo* classify(std::string_view sectionName, std::string_view name) const {
    // The first match wins, so a row with a looser pattern has to stand after the stricter ones
    // for the same section.
    for (const SymbolKindInfo& row : *this)
      if (section(row) != VTC_SEC_COUNT && sectionName == kSectionKinds[section(row)].name && row.names(name))
        return &row;
    return nullptr;
  }
};

Naming currentNaming(bool x86) { return {kSymbolKinds, kSymbolKindCount, x86}; }
Naming legacyNaming(bool x86) { return {kLegacySymbolKinds, kLegacySymbolKindCount, x86}; }

// Kinds without prefix and suffix are whole sections.
void moveWholeSections(BinaryContainer& container, const Naming& from, const Naming& to) {
  for (const SymbolKindInfo& row : from) {
    // The naming being left decides what is a whole section. The other may know the same kind as a
    // symbol, whose name is then its prefix.
    if (*row.prefix || *row.suffix || from.section(row) == VTC_SEC_COUNT) continue;
    if (const SymbolKindInfo* other = to.find(row.kind))
      moveSection(container, from.section(row), to.section(*other), other->prefix);
  }
}

// `convert` gives the data in its new form, or false to keep it.
template <class Convert>
void renameSymbols(BinaryContainer& container, const Naming& from, const Naming& to, Convert convert) {
  // Copied out first, because moveSymbol inserts and removes symbols while the loop below runs.
  std::vector<std::pair<std::string, std::string>> names;  // section and symbol, as they stand now
  for (const BinaryContainer::Symbol& symbol : container.symbols())
    if (!symbol.name.empty()) names.emplace_back(symbol.section->name, symbol.name);
  for (const auto& [sectionName, name] : names) {
    const SymbolKindInfo* row = from.classify(sectionName, name);
    const SymbolKindInfo* other = row ? to.find(row->kind) : nullptr;
    if (!other) continue;
    // The part between prefix and suffix carries over: with a prefix of 4 and a suffix of 2
    // characters, a 10-character name keeps the 4 from index 4. If the new name comes out empty,
    // moveSymbol makes the data the whole new section.
    const size_t prefix = strlen(row->prefix), suffix = strlen(row->suffix);
    size_t size;
    const char* data = static_cast<const char*>(container.extractSymbol(from.section(*row), name, size));
    std::string converted;
    const bool changed = data && convert(row->kind, std::string_view(data, size), converted);
    moveSymbol(container, from.section(*row), name, to.section(*other),
               other->nameFor(std::string_view(name).substr(prefix, name.size() - prefix - suffix)),
               changed ? &converted : nullptr);
  }
}

// ---- Up

// As vtcGetTargetInfo finds it; when no chip of that name is enabled, the first one.
TargetInfo findChip(VtcArch arch, const char* name) {
  const ChipInfo* chips = kArchitectures[arch].chips;
  const ChipInfo* found = nullptr;
  // A chip's number is its index in the table. The search starts at row 1, and an unknown name
  // gives 0.
  for (const ChipInfo* chip = chips + 1; chip->chip; ++chip) {
    if (strcmp(chip->chip, name)) continue;
    if (!found) found = chip;
    if (chip->enabled()) return {sizeof(TargetInfo), arch, uint32_t(chip - chips)};
  }
  return {sizeof(TargetInfo), arch, found ? uint32_t(found - chips) : 0};
}

// A CPU code is the set of the chip's features. The first row whose features are all there names the chip.
TargetInfo chipOfCpuCode(VtcArch arch, uint32_t features) {
  constexpr struct {
    uint32_t features;
    const char* chip;
  } rows[] = {{0xD, "X86_F13"},   {0x9, "X86_F9"}, {0x7, "Haswell"},
              {0x3, "IvyBridge"}, {0x1, "Nocona"}, {0x0, "i686"}};
  // The order decides when several rows fit: 0xF holds both 0xD and 0x7 and becomes X86_F13. 0x5
  // lacks a bit of each of the first four rows and becomes Nocona. The 0x0 row fits everything, so
  // it must stay last.
  for (const auto& row : rows)
    if ((features & row.features) == row.features) return findChip(arch, row.chip);
  return {};
}

bool convertMetadata(std::string_view text, const TargetInfo& target, std::string& record) {
  if (StoredKernelMetadata().read(text)) return false;  // a downgrade leaves records as they are
  const std::unique_ptr<ILProgram> program = parseZorilProgram(std::string(text));
  if (program->parseError) return false;
  const KernelMetadata metadata = program->getFirstBlockMetadata();
  uint32_t size;
  // With a null buffer the first call is there for the size; the second fills the record.
  encodeKernelMetadata(&target, metadata, nullptr, &size);
  record.resize(size);
  encodeKernelMetadata(&target, metadata, record.data(), &size);
  return true;
}

bool convertIsa(std::string_view image, const TargetInfo& target, std::string& isa) {
  ScImageReader reader;
  // renameSymbols passes isa in empty. If the image can't be parsed it stays empty, and the false
  // result lets the old image move unchanged.
  if (scImageParse(reader, image)) isa = convertLegacyIsaImage(reader, target);
  return !isa.empty();
}

// ---- Down

// Chips that came after the older format are stored as the one they resemble.
const char* chipNameForLegacyCode(const char* chip) {
  constexpr const char* rows[][2] = {
      {"Jessop", "Fardel"}, {"Ilsted", "Fardel"}, {"Sarnet", "Wendal"}, {"Corrin", "Quenby"}};
  for (const auto& row : rows)
    if (!strcmp(chip, row[0])) return row[1];
  return chip;
}

// A chip without a code keeps its architecture's machine number, which no older chip can be taken for.
void storeLegacyMachine(BinaryContainer& container) {
  const TargetInfo target = container.target();
  if (isX86Target(target)) {
    // ELF's machine field has 16 bits, so higher feature bits are dropped: 0x1000D is stored as
    // 0xD.
    container.setMachine(chipFeatures(target) & 0xFFFF, MachineKind::LegacyCpu);
  } else if (isZorilTarget(target)) {
    const char* name = chipNameForLegacyCode(chipInfoOf(target).chip);
    // The code is an index into kLegacyChips, and upgradeContainer looks it up in the same table,
    // so the table's order is part of the format.
    for (uint32_t code = 0; code < kLegacyChipCount; ++code) {
      if (strcmp(name, kLegacyChips[code])) continue;
      container.setMachine(code, MachineKind::LegacyGpu);
      break;
    }
  }
}

void downgradeContainer(BinaryContainer& container) {
  const bool x86 = isX86Target(container.target());
  // Symbols first: on x86 they share ".cg" with the assembly text, which then moves without them.
  renameSymbols(container, currentNaming(x86), legacyNaming(x86), [](auto&&...) { return false; });
  moveWholeSections(container, currentNaming(x86), legacyNaming(x86));
  storeLegacyMachine(container);
  // This type stays for version 1; for version 2 createFromBinary sets another one afterwards.
  container.setElfType(ET_NONE);
  container.setElfFlags(0);
}

// ---- A new handle

// All but the container.
OwnedBinary cloneBinaryHandle(BinaryHandle* source) {
  OwnedBinary binary(createBinaryHandle(source->structSize, &source->target, &source->options));
  if (!binary) return nullptr;
  flagsOf(binary.get()) = flagsOf(source);
  BuildOptions& options = buildOptionsOf(binary.get());
  // The build options are parsed again from the source's text, not copied.
  if (source->buildOptions) parseBuildOptions(source->buildOptions->optionText.c_str(), options, false);
  return binary;
}

}  // namespace

void upgradeContainer(BinaryContainer& container, uint32_t version) {
  MachineKind kind;
  uint32_t value;
  container.decodeMachine(kind, value);
  TargetInfo target = container.target();
  if (kind == MachineKind::LegacyGpu) target = findChip(VTC_ARCH_ZORIL, kLegacyChips[value]);
  if (kind == MachineKind::LegacyCpu) {
    // Only a 32-bit ET_REL file is taken for 32-bit code. One with ET_NONE becomes X86_64 whatever
    // its class, until createFromBinary puts back the target its handle knows.
    const bool is32Bit = container.elfType() == ET_REL && !container.isElf64();
    target = chipOfCpuCode(is32Bit ? VTC_ARCH_X86 : VTC_ARCH_X86_64, value);
  }

  const bool x86 = isX86Target(target);
  moveWholeSections(container, legacyNaming(x86), currentNaming(x86));
  renameSymbols(container, legacyNaming(x86), currentNaming(x86),
                [&](VtcSymbolKind symbol, std::string_view data, std::string& converted) {
                  if (target.arch != VTC_ARCH_ZORIL) return false;
                  if (symbol == VTC_SYM_KERNEL_METADATA) return convertMetadata(data, target, converted);
                  return symbol == VTC_SYM_ISA_BINARY && convertIsa(data, target, converted);
                });
  container.setTarget(target);
  container.setVersion(version);
}

BinaryHandle* createFromBinary(BinaryHandle* source, uint32_t version) {
  if (!source->container || version < 1 || version > 4) return nullptr;
  const uint32_t oldVersion = source->container->version();
  OwnedBinary binary = cloneBinaryHandle(source);
  if (!binary) return nullptr;

  size_t size;
  // The copy is made by writing the source out and reading the image back, so the conversion never
  // touches the source's own container.
  std::unique_ptr<void, VtcFreeFunc> image(source->container->writeImage(size), freeFuncOf(source));
  // Stored in the handle at once, so that an early return or a throw below destroys it with the
  // handle.
  BinaryContainer& container = *(binary->container = createContainer(*binary));
  if (!image || !container.readImage(image.get(), size)) return nullptr;

  // Data moves only when the border between 2 and 3 is crossed. From 1 to 2 or 3 to 4 the layout
  // stays and just header fields change.
  const bool wasLegacy = oldVersion < 3, becomesLegacy = version < 3;
  if (wasLegacy && !becomesLegacy) {
    upgradeContainer(container, version);
    // The older header knows neither word size nor the newest chips, but the handle does.
    if (source->target.arch) container.setTarget(source->target);
  }
  if (!wasLegacy && becomesLegacy) downgradeContainer(container);
  if (version == 1 && oldVersion == 2) container.setElfType(ET_NONE);
  // Without a VTC_SEC_DLL section the type is ET_REL, which upgradeContainer later needs to
  // recognise 32-bit x86.
  if (version == 2 && oldVersion != 2)
    container.setElfType(container.hasSection(VTC_SEC_DLL) ? ET_EXEC : ET_REL);
  container.setVersion(version);
  return binary.release();
}
