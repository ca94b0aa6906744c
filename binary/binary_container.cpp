/*
 * Keeps a program binary as a list of sections and a list of symbols that point into the sections'
 * buffers. Lookups by kind go through the cache `found`, which has to be cleared whenever a
 * section comes or goes. A named symbol is reached through its section's map, whose iterators lead
 * into symbolList, so both change together. List nodes keep their addresses when others are added,
 * removed or spliced, and the pointers and iterators held here rely on that. Insertions copy the
 * caller's bytes before they touch what is there, and report a failed allocation as false.
 */
#include "binary/binary_container.h"

#include <elf.h>

#include <algorithm>
#include <new>

// Codes count up from these bases: GPU code 5 is stored as 1006, CPU code 5 as 2006.
constexpr unsigned kLegacyGpuBase = 1001, kLegacyCpuBase = 2001;

// The alignment isn't passed on, so the callback's blocks must suit ordinary types by themselves,
// as malloc's do. Containers don't expect null from a resource, hence the exception.
void* CallbackMemory::do_allocate(size_t size, size_t) {
  void* memory = alloc(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}

// The tables are made while members are initialized, so memory, found and both lists must stay
// declared before the three pointers.
BinaryContainer::BinaryContainer(uint8_t elfClass, uint8_t byteOrder, VtcAllocFunc alloc, VtcFreeFunc free)
    : memory(alloc, free),
      elfClass(elfClass),
      byteOrder(byteOrder),
      sectionList(&memory),
      symbolList(&memory),
      sectionNames(&addSection(VTC_SEC_SHSTRTAB)),
      symbolNames(&addSection(VTC_SEC_STRTAB)),
      symbolEntries(&addSection(VTC_SEC_SYMTAB)) {}

// ---- Sections

const BinaryContainer::Section* BinaryContainer::findSection(VtcSectionKind kind) const {
  if (kind >= VTC_SEC_COUNT) return nullptr;  // the section of symbols that the target doesn't have
  // An empty optional means not searched yet, a null inside it means searched and absent. The
  // search goes by name, so kinds that share a name find the same section.
  if (!found[kind]) {
    const auto first = std::find_if(sectionList.begin(), sectionList.end(),
                                    [&](const Section& section) { return section.name == kSectionKinds[kind].name; });
    found[kind] = first == sectionList.end() ? nullptr : &*first;
  }
  return *found[kind];
}

BinaryContainer::Section& BinaryContainer::addSection(std::string_view name, uint32_t type, uint32_t flags) {
  sectionList.push_back({std::pmr::string(name, &memory), type, flags, std::pmr::list<Buffer>(&memory),
                         decltype(Section::symbols)(&memory), std::pmr::string(&memory)});
  // A remembered null would otherwise hide the new section.
  found = {};
  return sectionList.back();
}

BinaryContainer::Section& BinaryContainer::addSection(VtcSectionKind kind) {
  const SectionKindInfo& info = kSectionKinds[kind];
  return addSection(info.name, info.type, info.flags);
}

// A list of one, ready to be moved to its place once nothing can fail any more.
std::pmr::list<BinaryContainer::Buffer> BinaryContainer::makeBuffer(const void* data, size_t size,
                                                                    uint32_t alignment) {
  std::pmr::list<Buffer> buffer(&memory);
  buffer.push_back({std::pmr::string(static_cast<const char*>(data), size, &memory), alignment});
  return buffer;
}

void BinaryContainer::dropSymbols(Section& section) {
  section.symbols.clear();
  symbolList.remove_if([&](const Symbol& symbol) { return symbol.section == &section; });
}

static void dropJoined(BinaryContainer::Section& section) {
  // Swapping with a new string gives the memory back, which clear() needn't do. Both strings must
  // have the same allocator.
  std::pmr::string(section.joined.get_allocator()).swap(section.joined);
}

// A table is computed anew on each call, a single buffer is handed out without a copy, and several
// are joined once and kept. Size is set only when there are bytes to return, so null comes with 0.
const void* BinaryContainer::getSectionData(VtcSectionKind kind, size_t& size) try {
  size = 0;
  Section* section = findSection(kind);
  if (!section) return nullptr;
  if (isTable(*section)) {
    section->joined = tableBytes(*section);
  } else if (section->buffers.size() < 2) {
    if (section->buffers.empty()) return nullptr;
    size = section->buffers.front().bytes.size();
    return section->buffers.front().bytes.data();
  } else if (section->joined.empty()) {
    for (const Buffer& buffer : section->buffers) {
      // Pads with zero bytes: after 5 bytes, a buffer of alignment 16 starts at 16.
      section->joined.resize(alignTo(section->joined.size(), buffer.alignment));
      section->joined += buffer.bytes;
    }
  }
  size = section->joined.size();
  return section->joined.data();
} catch (const std::bad_alloc&) {
  return nullptr;
}

bool BinaryContainer::insertSection(VtcSectionKind kind, const void* data, size_t size) try {
  if (kind >= VTC_SEC_COUNT) return false;
  // The data may lie in the section that it replaces, so it is copied first.
  std::pmr::list<Buffer> buffer = makeBuffer(data, size, kSectionKinds[kind].alignment);
  Section* section = findSection(kind);
  if (!section) section = &addSection(kind);
  if (isTable(*section)) return false;
  // Symbols hold iterators into the old buffers, so they go first. After the swap the old buffers
  // are freed with the local list.
  dropSymbols(*section);
  dropJoined(*section);
  section->buffers.swap(buffer);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

bool BinaryContainer::removeSection(VtcSectionKind kind) {
  Section* section = findSection(kind);
  if (!section || isTable(*section)) return false;
  dropSymbols(*section);
  sectionList.remove_if([&](const Section& s) { return &s == section; });
  // Several kinds may have remembered the section that is now gone.
  found = {};
  return true;
}

// ---- Symbols

const BinaryContainer::Symbol* BinaryContainer::findSymbol(VtcSectionKind kind, std::string_view name) const {
  const Section* section = findSection(kind);
  if (!section) return nullptr;
  // This `found` is a position in the section's map and hides the member of that name.
  auto found = section->symbols.find(name);
  return found == section->symbols.end() ? nullptr : &*found->second;
}

const void* BinaryContainer::extractSymbol(VtcSectionKind kind, std::string_view name, size_t& size) const {
  const Symbol* symbol = findSymbol(kind, name);
  // An empty symbol gives size 0 too, but with a pointer that isn't null.
  size = symbol ? symbol->size : 0;
  return symbol ? symbol->data() : nullptr;
}

bool BinaryContainer::insertSymbol(VtcSectionKind kind, std::string_view name, const void* data,
                                   size_t size) try {
  if (kind >= VTC_SEC_COUNT) return false;
  // The data may lie in the symbol that it replaces.
  std::pmr::list<Buffer> buffer = makeBuffer(data, size, kSectionKinds[kind].alignment);
  Section* section = findSection(kind);
  if (!section) section = &addSection(kind);
  if (isTable(*section)) return false;

  auto known = section->symbols.find(name);
  std::pmr::list<Symbol>::iterator symbol;
  if (known != section->symbols.end()) {
    symbol = known->second;
    // Its buffer stays if other symbols still use it. The symbol then moves to the end of the
    // list, as if newly inserted, and the map's iterator remains valid.
    releaseBuffer(*symbol);
    symbolList.splice(symbolList.end(), symbolList, symbol);
  } else {
    // Built in a list of its own: if the map can't take it, it vanishes without having entered
    // symbolList. The key must view the symbol's own name, since the caller's text may not last.
    std::pmr::list<Symbol> fresh(&memory);
    fresh.push_back({std::pmr::string(name, &memory), section});
    symbol = fresh.begin();
    section->symbols.emplace(symbol->name, symbol);
    symbolList.splice(symbolList.end(), fresh);
  }
  symbol->buffer = buffer.begin();
  symbol->buffer->symbolCount = 1;
  symbol->offset = 0;
  symbol->size = size;
  // Splicing moves the node itself, so the iterator stored in the symbol stays good.
  section->buffers.splice(section->buffers.end(), buffer);
  dropJoined(*section);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

// May leave symbol.buffer dangling, so the caller must give the symbol another buffer or erase it.
void BinaryContainer::releaseBuffer(const Symbol& symbol) {
  if (--symbol.buffer->symbolCount == 0) symbol.section->buffers.erase(symbol.buffer);
}

bool BinaryContainer::removeSymbol(VtcSectionKind kind, std::string_view name) {
  Section* section = findSection(kind);
  if (!section) return false;
  auto known = section->symbols.find(name);
  if (known == section->symbols.end()) return false;
  auto symbol = known->second;
  // The map's key is a view of the symbol's name, and releaseBuffer reads the symbol, so the
  // symbol itself goes last.
  section->symbols.erase(known);
  releaseBuffer(*symbol);
  symbolList.erase(symbol);
  dropJoined(*section);
  if (section->buffers.empty()) removeSection(kind);
  return true;
}

std::vector<std::string> BinaryContainer::listSymbolNames(VtcSectionKind kind) const {
  std::vector<std::string> names;
  const Section* section = findSection(kind);
  for (const Symbol& symbol : symbolList)
    if (symbol.section == section && !symbol.name.empty()) names.emplace_back(symbol.name);
  return names;
}

// ---- The header

bool BinaryContainer::decodeMachine(MachineKind& kind, uint32_t& value) const {
  constexpr unsigned kCpuCodes = 16, kGpuCodes = 48;
  // Unsigned subtraction checks both bounds at once, as a machine below the base wraps to a huge
  // number. 2001 to 2016 are CPU codes, 1001 to 1048 GPU codes.
  if (machine - kLegacyCpuBase < kCpuCodes) {
    kind = MachineKind::LegacyCpu;
    value = machine - kLegacyCpuBase;
  } else if (machine - kLegacyGpuBase < kGpuCodes) {
    kind = MachineKind::LegacyGpu;
    value = machine - kLegacyGpuBase;
  } else {
    kind = MachineKind::Number;
    value = machine;
    // A number is known if it survives the way to an architecture and back. Kind and value are set
    // even when the answer is false.
    return machineOf(archOf(machine)) == machine;
  }
  return true;
}

void BinaryContainer::setMachine(uint32_t value, MachineKind kind) {
  machine = value + (kind == MachineKind::LegacyGpu   ? kLegacyGpuBase
                     : kind == MachineKind::LegacyCpu ? kLegacyCpuBase
                                                      : 0);
}

void BinaryContainer::detectVersion() {
  MachineKind kind;
  uint32_t value;
  // decodeMachine must run first, as it sets kind. Unknown machines count as current and get 4;
  // version 3 comes only through setVersion.
  bool legacy = decodeMachine(kind, value) && kind != MachineKind::Number;
  containerVersion = !legacy ? 4 : type == ET_REL || type == ET_EXEC ? 2 : 1;
}
