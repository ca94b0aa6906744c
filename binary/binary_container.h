// The program binary in memory: sections of bytes, and symbols that name pieces of them.
//
// A section's data is a list of buffers. Every inserted item gets a buffer of its own, so inserting and
// removing cost nothing for the items around it, and data that a caller has extracted stays in place until
// that very item goes:
//
//     .rodata   [metadata of foo][metadata of bar]
//                ^ symbol "__OpenCL_foo_metadata": buffer 0, size
//
// Offsets, indexes and the three tables of an ELF file (section names, symbol names, symbols) don't exist
// here: they follow from the lists and are made when the image is written.
//
// All memory comes from the two callbacks that the container is made with. One thread uses it at a time.
#pragma once

#include <list>
#include <memory_resource>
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
  void* do_allocate(size_t size, size_t alignment) override;
  void do_deallocate(void* memory, size_t, size_t) override { free(memory); }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

// How e_machine names the target: a machine number in the current format, a code in versions 1 and 2.
enum class MachineKind : uint32_t { LegacyGpu = 0, LegacyCpu = 1, Number = 2 };

class BinaryContainer {
 public:
  struct Buffer {
    std::pmr::string bytes;   // a NUL follows the last one
    uint32_t alignment;       // of its offset in the section
    uint32_t symbolCount = 0; // how many symbols lie in it; the last one takes it along
  };

  struct Symbol;

  struct Section {
    std::pmr::string name;
    uint32_t type, flags;  // sh_type, sh_flags
    uint32_t dataType;     // of the buffers: see SectionKindInfo
    std::pmr::list<Buffer> buffers;
    std::pmr::unordered_map<std::string_view, std::pmr::list<Symbol>::iterator> symbols;  // by name
    std::pmr::string joined;  // all buffers in one, made when asked for and dropped by the next change
  };

  struct Symbol {
    std::pmr::string name;
    Section* section;                            // null: it names no data
    std::pmr::list<Buffer>::iterator buffer;     // valid with a section
    size_t offset;                               // in the buffer
    size_t size;
    uint8_t info, other;                         // st_info, st_other
    uint32_t value;                              // st_value of a symbol without data
    uint16_t sectionIndex;                       // st_shndx of a symbol without data

    const char* data() const { return section ? buffer->bytes.data() + offset : nullptr; }
  };

  // A new, empty binary: ELF class 1 or 2, byte order 1 (little-endian) or 2.
  BinaryContainer(uint8_t elfClass, uint8_t byteOrder, VtcAllocFunc alloc, VtcFreeFunc free);
  BinaryContainer(const BinaryContainer&) = delete;
  BinaryContainer& operator=(const BinaryContainer&) = delete;

  // Fills a new container from an ELF image, which isn't needed afterwards. False: not a sound image.
  bool readImage(const void* image, size_t size);
  // The image, in memory from the alloc callback and the caller's to free. Null and size 0 on failure.
  void* writeImage(size_t& size);

  // ---- Sections. Kinds with the same name (".text") are one section. False and null: absent, or no
  // memory. The string and symbol tables can be read but not changed.
  bool hasSection(VtcSectionKind kind) const;
  const void* getSectionData(VtcSectionKind kind, size_t& size);     // valid until the section changes
  bool insertSection(VtcSectionKind kind, const void* data, size_t size);  // replaces the old content
  bool removeSection(VtcSectionKind kind);                           // and the symbols in it

  // ---- Symbols, by section and full name (symbolName in kinds.h makes it).
  bool hasSymbol(VtcSectionKind kind, std::string_view name) const;
  const void* extractSymbol(VtcSectionKind kind, std::string_view name, size_t& size) const;
  bool insertSymbol(VtcSectionKind kind, std::string_view name, const void* data, size_t size);  // replaces
  bool removeSymbol(VtcSectionKind kind, std::string_view name);  // the last one takes its section along
  const std::pmr::list<Symbol>& symbols() const { return symbolList; }  // in the symbol table's order
  std::vector<std::string> listSymbolNames(VtcSectionKind kind) const;  // unnamed ones are left out
  std::vector<std::pair<std::string, std::string>> collectSymbolNames() const;  // (section, symbol)

  // Both do nothing, and succeed, when source and destination are the same. An empty new name makes the
  // data the whole new section.
  bool moveSymbol(VtcSectionKind from, std::string_view oldName, VtcSectionKind to, std::string_view newName);
  bool moveSection(VtcSectionKind from, VtcSectionKind to, std::string_view newName);

  // ---- The header fields that carry the target and the container's version.
  bool decodeMachine(MachineKind& kind, uint32_t& value) const;  // false: no known machine
  void setMachine(uint32_t value, MachineKind kind);
  void setTarget(const TargetInfo& target);  // machine number, and chip in the low half of the flags
  TargetInfo target() const;
  uint16_t elfType() const { return type; }
  void setElfType(uint16_t value) { type = value; }
  uint32_t elfFlags() const { return flags; }
  void setElfFlags(uint32_t value) { flags = value; }

  // 4: the current format; 3: the same, upgraded from an older image; 1 and 2: the older formats.
  uint32_t version() const { return containerVersion; }
  void setVersion(uint32_t value) { containerVersion = value; }
  void detectVersion();  // from the header

  CallbackMemory memory;
  const uint8_t elfClass, byteOrder;

 private:
  uint16_t type = 1, machine = 0;
  uint32_t flags = 0;
  uint32_t containerVersion = 4;
  std::pmr::list<Section> sections;  // without the null section, in file order
  std::pmr::list<Symbol> symbolList;  // without the null entry
};
