// The program binary in memory: sections of bytes, and symbols that name pieces of them.
//
// A section's data is a list of buffers. Every inserted item gets a buffer of its own, so inserting and
// removing cost nothing for the items around it, and data that a caller has extracted stays in place until
// that very item goes:
//
//     .rodata   [metadata of foo][metadata of bar]
//                ^ symbol "__OpenCL_foo_metadata": first buffer, all of it
//
// Offsets, indexes and the three tables of an ELF file (section names, symbol names, symbols) don't exist
// here. They follow from the lists, and image.cpp makes them when the image is written.
//
// All memory comes from the two callbacks that the container is made with. One thread uses it at a time.
#pragma once

#include <array>
#include <list>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "binary/kinds.h"

// A host's allocation callbacks as a memory resource. Throws std::bad_alloc when they give nothing.
class CallbackMemory final : public std::pmr::memory_resource {
 public:
  CallbackMemory(VtcAllocFunc alloc, VtcFreeFunc free) : alloc(alloc), free(free) {}
  const VtcAllocFunc alloc;
  const VtcFreeFunc free;

 private:
  void* do_allocate(size_t size, size_t) override;
  void do_deallocate(void* memory, size_t, size_t) override { free(memory); }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

// What e_machine holds: a machine number, or in container versions 1 and 2 a code above its kind's base.
enum class MachineKind : uint32_t { LegacyGpu = 0, LegacyCpu = 1, Number = 2 };

inline size_t alignTo(size_t position, size_t alignment) { return (position + alignment - 1) & -alignment; }

class BinaryContainer {
 public:
  struct Buffer {
    std::pmr::string bytes;    // a NUL follows the last one
    uint32_t alignment;        // of its place in the section
    uint32_t symbolCount = 0;  // the last symbol in it takes it along
    size_t position = 0;       // in the section, as of the last layout
  };
  struct Symbol;
  struct Section {
    std::pmr::string name;
    uint32_t type, flags;  // sh_type, sh_flags
    std::pmr::list<Buffer> buffers;
    std::pmr::unordered_map<std::string_view, std::pmr::list<Symbol>::iterator> symbols;  // by name
    std::pmr::string joined;  // all buffers in one: made when asked for, dropped by the next change
    uint32_t index = 0;       // in the file, as of the last layout
  };
  struct Symbol {
    std::pmr::string name;
    Section* section;
    std::pmr::list<Buffer>::iterator buffer;
    size_t offset, size;  // in the buffer

    const char* data() const { return buffer->bytes.data() + offset; }
  };

  // A new, empty binary. ELF class 1 or 2, byte order 1 (little-endian) or 2.
  BinaryContainer(uint8_t elfClass, uint8_t byteOrder, VtcAllocFunc alloc, VtcFreeFunc free);
  BinaryContainer(const BinaryContainer&) = delete;
  BinaryContainer& operator=(const BinaryContainer&) = delete;

  // Fills a new container from an ELF image, which isn't needed afterwards. False: not a sound image.
  bool readImage(const void* image, size_t size);
  // The image, from the alloc callback and the caller's to free. Null and size 0: no memory.
  void* writeImage(size_t& size);

  // ---- Sections. Kinds of the same name (".text") are one section. False or null: there is none, or no
  // memory. The tables of names and symbols can be read but not changed.
  const std::pmr::list<Section>& sections() const { return sectionList; }  // in the file's order
  bool hasSection(VtcSectionKind kind) const { return findSection(kind); }
  const void* getSectionData(VtcSectionKind kind, size_t& size);           // valid until the section changes
  bool insertSection(VtcSectionKind kind, const void* data, size_t size);  // replaces data and symbols
  bool removeSection(VtcSectionKind kind);                                 // with the symbols in it

  // ---- Symbols, by section and full name (see symbolName).
  bool hasSymbol(VtcSectionKind kind, std::string_view name) const { return findSymbol(kind, name); }
  const void* extractSymbol(VtcSectionKind kind, std::string_view name, size_t& size) const;
  bool insertSymbol(VtcSectionKind kind, std::string_view name, const void* data, size_t size);  // replaces
  bool removeSymbol(VtcSectionKind kind, std::string_view name);  // the last one takes the section along
  const std::pmr::list<Symbol>& symbols() const { return symbolList; }
  std::vector<std::string> listSymbolNames(VtcSectionKind kind) const;  // without the empty name

  // ---- The header fields that carry the target and the container's version.
  bool decodeMachine(MachineKind& kind, uint32_t& value) const;  // false: no machine that we know
  void setMachine(uint32_t value, MachineKind kind);
  void setMachineForArch(const TargetInfo& target) { machine = machineOf(target.arch); }
  void setChipInFlags(const TargetInfo& target) { flags = (flags & 0xFFFF0000) | (target.chip & 0xFFFF); }
  void setTarget(const TargetInfo& target) { setMachineForArch(target), setChipInFlags(target); }
  TargetInfo target() const { return {sizeof(TargetInfo), archOf(machine), flags & 0xFFFF}; }
  uint16_t elfType() const { return type; }
  bool isElf64() const { return elfClass == 2; }
  void setElfType(uint16_t value) { type = value; }
  void setElfFlags(uint32_t value) { flags = value; }

  // 4: the current format; 3: the same, upgraded from an older image; 1 and 2: the older formats.
  uint32_t version() const { return containerVersion; }
  void setVersion(uint32_t value) { containerVersion = value; }
  void detectVersion();  // from the header

 private:
  friend struct ImageLayout;

  const Section* findSection(VtcSectionKind kind) const;
  Section* findSection(VtcSectionKind kind) {
    return const_cast<Section*>(std::as_const(*this).findSection(kind));
  }
  const Symbol* findSymbol(VtcSectionKind kind, std::string_view name) const;
  bool isTable(const Section& s) const {
    return &s == sectionNames || &s == symbolNames || &s == symbolEntries;
  }
  Section& addSection(std::string_view name, uint32_t type, uint32_t flags);
  Section& addSection(VtcSectionKind kind);
  std::pmr::list<Buffer> makeBuffer(const void* data, size_t size, uint32_t alignment);
  static void releaseBuffer(const Symbol& symbol);
  void dropSymbols(Section& section);
  std::string tableBytes(const Section& table);

  CallbackMemory memory;
  uint8_t elfClass, byteOrder;
  uint16_t type = 1, machine = 0;  // e_type, e_machine
  uint32_t flags = 0;              // e_flags
  uint32_t containerVersion = 4;
  // What findSection found, null for a section that isn't there; forgotten when one comes or goes.
  mutable std::array<std::optional<const Section*>, VTC_SEC_COUNT> found;
  std::pmr::list<Section> sectionList;                  // without the null section
  std::pmr::list<Symbol> symbolList;                    // without the null entry
  Section *sectionNames, *symbolNames, *symbolEntries;  // the first three sections: without buffers
};
