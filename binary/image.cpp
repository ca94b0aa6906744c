/*
 * Turns a container into an ELF image and an ELF image back into a container. For writing,
 * ImageLayout computes the offsets and builds the names and symbols; writeImage then copies the
 * buffers into place and encodes the records for the class and byte order. For reading, readImage
 * takes sections and symbols through libelf, and splitData cuts each section's data into buffers
 * for the symbols to refer to. The name and symbol tables are rebuilt from the container for each
 * layout. Building a layout writes section.index and buffer.position into the container, which the
 * copying in writeImage then uses.
 */
#include "binary/image.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <tuple>

namespace {

// An ELF class: its records, and the encoder for the file's byte order.
struct Elf32 {
  using Ehdr = Elf32_Ehdr;
  using Shdr = Elf32_Shdr;
  using Sym = Elf32_Sym;
  static constexpr auto encode = elf32_xlatetof;
};
struct Elf64 {
  using Ehdr = Elf64_Ehdr;
  using Shdr = Elf64_Shdr;
  using Sym = Elf64_Sym;
  static constexpr auto encode = elf64_xlatetof;
};

// The 32-bit fields keep the low half of the 64-bit ones, so addresses and offsets must fit in 32
// bits.
void convert(const GElf_Ehdr& from, Elf32_Ehdr& to) {
  memcpy(to.e_ident, from.e_ident, EI_NIDENT);
  to.e_type = from.e_type;
  to.e_machine = from.e_machine;
  to.e_version = from.e_version;
  to.e_entry = from.e_entry;
  to.e_phoff = from.e_phoff;
  to.e_shoff = from.e_shoff;
  to.e_flags = from.e_flags;
  to.e_ehsize = from.e_ehsize;
  to.e_phentsize = from.e_phentsize;
  to.e_phnum = from.e_phnum;
  to.e_shentsize = from.e_shentsize;
  to.e_shnum = from.e_shnum;
  to.e_shstrndx = from.e_shstrndx;
}

void convert(const GElf_Shdr& from, Elf32_Shdr& to) {
  to.sh_name = from.sh_name;
  to.sh_type = from.sh_type;
  to.sh_flags = from.sh_flags;
  to.sh_addr = from.sh_addr;
  to.sh_offset = from.sh_offset;
  to.sh_size = from.sh_size;
  to.sh_link = from.sh_link;
  to.sh_info = from.sh_info;
  to.sh_addralign = from.sh_addralign;
  to.sh_entsize = from.sh_entsize;
}

// Goes field by field because the two classes also order the fields differently: the 64-bit entry
// has st_info, st_other and st_shndx before the value and size.
void convert(const GElf_Sym& from, Elf32_Sym& to) {
  to.st_name = from.st_name;
  to.st_value = from.st_value;
  to.st_size = from.st_size;
  to.st_info = from.st_info;
  to.st_other = from.st_other;
  to.st_shndx = from.st_shndx;
}

// Serves the 64-bit class, whose records are the same types as the GElf ones. For 32-bit targets
// the two types differ, so the overloads above are chosen.
template <class Record>
void convert(const Record& from, Record& to) {
  to = from;
}

template <class To, class From>
std::vector<To> convertAll(const std::vector<From>& records) {
  std::vector<To> converted(records.size());
  for (size_t i = 0; i < records.size(); ++i) convert(records[i], converted[i]);
  return converted;
}

template <class Class, class Record>
void encode(char* to, const Record* records, size_t count, Elf_Type type, unsigned byteOrder) {
  // Elf_Data has no const buffer pointer, hence the cast; the source is just read. Both sides have
  // the same size because a record takes as many bytes in the file as in memory.
  Elf_Data source{const_cast<Record*>(records), type, EV_CURRENT, count * sizeof(Record), 0, 1};
  Elf_Data target{to, type, EV_CURRENT, count * sizeof(Record), 0, 1};
  Class::encode(&target, &source, byteOrder);
}

// The three kinds of record that depend on class and byte order.
template <class Class>
void encodeRecords(const ImageLayout& layout, char* image) {
  const unsigned byteOrder = layout.header.e_ident[EI_DATA];
  typename Class::Ehdr header;
  convert(layout.header, header);
  encode<Class>(image, &header, 1, ELF_T_EHDR, byteOrder);
  const auto sections = convertAll<typename Class::Shdr>(layout.sections);
  encode<Class>(image + layout.header.e_shoff, sections.data(), sections.size(), ELF_T_SHDR, byteOrder);
  const auto symbols = convertAll<typename Class::Sym>(layout.symbols);
  encode<Class>(image + layout.sections[layout.symbolTable].sh_offset, symbols.data(), symbols.size(),
                ELF_T_SYM, byteOrder);
}

}  // namespace

// ---- Writing

ImageLayout::ImageLayout(BinaryContainer& container) : sectionNames(1, '\0'), symbolNames(1, '\0') {
  const bool is64 = container.elfClass == ELFCLASS64;

  // With the null section at 0, real sections count from 1. The name tables likewise start with a
  // NUL, so name offset 0 means the empty string.
  sections.push_back({});
  for (BinaryContainer::Section& section : container.sectionList) {
    // Taken before the push_back below, so it equals the place of this section's header.
    section.index = sections.size();
    GElf_Shdr header{};
    header.sh_name = sectionNames.size();
    header.sh_type = section.type;
    header.sh_flags = section.flags;
    header.sh_addralign = 1;
    for (BinaryContainer::Buffer& buffer : section.buffers) {
      // Example: after a 5-byte buffer, one of 8 bytes with alignment 4 goes to 8, and the section
      // grows to 16. The section takes the largest alignment of its buffers, so that positions
      // aligned within it are also aligned in the file.
      buffer.position = alignTo(header.sh_size, buffer.alignment);
      header.sh_size = buffer.position + buffer.bytes.size();
      header.sh_addralign = std::max<GElf_Xword>(header.sh_addralign, buffer.alignment);
    }
    sections.push_back(header);
    sectionNames.append(section.name).push_back('\0');
  }

  // Symbols need section.index and buffer.position, so this loop has to follow the one over the
  // sections.
  symbols.push_back({});
  for (const BinaryContainer::Symbol& symbol : container.symbolList) {
    GElf_Sym entry{};
    if (!symbol.name.empty()) {
      entry.st_name = symbolNames.size();
      symbolNames.append(symbol.name).push_back('\0');
    }
    entry.st_info = GELF_ST_INFO(STB_LOCAL, symbol.section->flags & SHF_EXECINSTR ? STT_FUNC : STT_OBJECT);
    entry.st_shndx = symbol.section->index;
    // The value is relative to the start of the section, not an address.
    entry.st_value = symbol.buffer->position + symbol.offset;
    entry.st_size = symbol.size;
    symbols.push_back(entry);
  }

  symbolTable = container.symbolEntries->index;
  // The tables' sizes are known only now that all names and symbols are collected, and they have
  // to be set before the offsets are assigned below.
  sections[container.sectionNames->index].sh_size = sectionNames.size();
  sections[container.symbolNames->index].sh_size = symbolNames.size();
  GElf_Shdr& table = sections[symbolTable];
  table.sh_entsize = is64 ? sizeof(Elf64_Sym) : sizeof(Elf32_Sym);
  // The null entry counts too: three symbols in a 64-bit file take 4 * 24 = 96 bytes.
  table.sh_size = symbols.size() * table.sh_entsize;
  table.sh_addralign = 8;
  table.sh_link = container.symbolNames->index;
  table.sh_info = symbols.size();  // all of them are local

  header.e_ehsize = is64 ? sizeof(Elf64_Ehdr) : sizeof(Elf32_Ehdr);
  header.e_shentsize = is64 ? sizeof(Elf64_Shdr) : sizeof(Elf32_Shdr);
  size = header.e_ehsize;
  // Size is the end of what has been placed so far. After a 64-byte ELF header, a section of 10
  // bytes with alignment 1 lies at 64, and the next with alignment 8 at 80. The null section keeps
  // offset 0.
  for (size_t i = 1; i < sections.size(); ++i) {
    sections[i].sh_offset = alignTo(size, sections[i].sh_addralign);
    size = sections[i].sh_offset + sections[i].sh_size;
  }

  memcpy(header.e_ident, ELFMAG, SELFMAG);
  header.e_ident[EI_CLASS] = container.elfClass;
  header.e_ident[EI_DATA] = container.byteOrder;
  header.e_ident[EI_VERSION] = header.e_version = EV_CURRENT;
  header.e_type = container.type;
  header.e_machine = container.machine;
  header.e_flags = container.flags;
  // The section headers come last, so their offset depends on the final end of the sections. The
  // program header fields stay 0.
  header.e_shoff = alignTo(size, 8);
  header.e_shnum = sections.size();
  header.e_shstrndx = container.sectionNames->index;
  size = header.e_shoff + sections.size() * header.e_shentsize;
}

void* BinaryContainer::writeImage(size_t& size) try {
  // Set first, and to the real size just before the return, so that a null result comes with a
  // size of 0.
  size = 0;
  ImageLayout layout(*this);
  // One zero byte follows the image; the reported size leaves it out.
  char* image = static_cast<char*>(memory.alloc(layout.size + 1));
  if (!image) return nullptr;

  // Clears the gaps that alignment leaves between the parts, so they hold zeros and not old
  // memory.
  memset(image, 0, layout.size + 1);
  auto put = [&](size_t position, std::string_view bytes) {
    memcpy(image + position, bytes.data(), bytes.size());
  };
  for (const Section& section : sectionList)
    for (const Buffer& buffer : section.buffers)
      put(layout.sections[section.index].sh_offset + buffer.position, buffer.bytes);
  // The plain sectionNames and symbolNames are the container's sections; those of the layout are
  // the bytes that belong in them.
  put(layout.sections[sectionNames->index].sh_offset, layout.sectionNames);
  put(layout.sections[symbolNames->index].sh_offset, layout.symbolNames);
  (elfClass == ELFCLASS64 ? encodeRecords<Elf64> : encodeRecords<Elf32>)(layout, image);
  size = layout.size;
  return image;
} catch (const std::bad_alloc&) {
  return nullptr;
}

std::string BinaryContainer::tableBytes(const Section& table) {
  // Lays out everything anew, so the bytes reflect the container as it is now. A table other than
  // the two for names is taken for the symbol table. Its entries have the container's class but
  // the host's byte order, unlike in writeImage.
  ImageLayout layout(*this);
  if (&table == sectionNames) return layout.sectionNames;
  if (&table == symbolNames) return layout.symbolNames;
  auto bytes = [](const auto& records) {
    return std::string(reinterpret_cast<const char*>(records.data()), records.size() * sizeof(records[0]));
  };
  return elfClass == ELFCLASS64 ? bytes(layout.symbols) : bytes(convertAll<Elf32_Sym>(layout.symbols));
}

// ---- Reading

namespace {

constexpr size_t kMostSections = 0xF000;  // leaves room for ours below the reserved numbers

// A table of NUL-terminated strings, cut after its last NUL.
struct StringTable {
  // Points into data held by libelf, so a table must not outlive the Elf handle.
  std::string_view bytes;

  explicit StringTable(Elf_Scn* section) {
    const Elf_Data* data = section ? elf_rawdata(section, nullptr) : nullptr;
    if (data && data->d_buf) bytes = {static_cast<const char*>(data->d_buf), data->d_size};
    // "ab\0cd" is cut to "ab\0". Without any NUL, npos + 1 is 0 and the table becomes empty. This
    // lets at() measure a string by its NUL without running past the end.
    bytes = bytes.substr(0, bytes.rfind('\0') + 1);
  }
  std::string_view at(size_t offset) const {  // empty: no string there
    return offset < bytes.size() ? bytes.data() + offset : std::string_view();
  }
};

// Bytes begin up to but not including end, relative to the section's data. The symbol pointer has
// to stay valid while readImage adds more symbols.
struct Range {
  size_t begin, end;
  BinaryContainer::Symbol* symbol;
};

// The alignment that keeps a buffer where it is.
uint32_t alignmentAt(size_t position, uint32_t sectionAlignment) {
  while (position & (sectionAlignment - 1)) sectionAlignment /= 2;
  // Position 24 in a section aligned to 16 gives 8; position 0 keeps the full 16. ImageLayout then
  // adds no gap before the buffer and puts it back at its old offset. The section alignment must
  // be a power of two, at least 1.
  return sectionAlignment;
}

// Splits a section's data: each symbol gets a buffer of its own, or shares one with those it overlaps.
void splitData(BinaryContainer::Section& section, std::string_view data, uint32_t alignment,
               std::vector<Range>& ranges) {
  // Data before done already has a buffer. Example: 20 bytes with symbols at [4,8), [6,12) and
  // [12,16) give the buffers [0,4), [4,12), [12,16) and [16,20). The second symbol shares [4,12)
  // and gets offset 2.
  size_t done = 0;
  auto addBuffer = [&](size_t end) {
    section.buffers.push_back({std::pmr::string(data.substr(done, end - done), section.name.get_allocator()),
                               alignmentAt(done, alignment)});
    done = end;
  };
  // Sorted by start, overlapping ranges are neighbours and one forward pass can merge them. An
  // empty range sorts before a longer one with the same start and gets an empty buffer of its own.
  std::sort(ranges.begin(), ranges.end(), [](const Range& a, const Range& b) {
    return std::tie(a.begin, a.end) < std::tie(b.begin, b.end);
  });
  for (size_t i = 0; i < ranges.size();) {
    const size_t begin = ranges[i].begin;
    size_t end = ranges[i].end, next = i + 1;
    while (next < ranges.size() && ranges[next].begin < end) end = std::max(end, ranges[next++].end);
    // Bytes that no symbol covers still get a buffer, or they would be lost and later data would
    // move.
    if (begin > done) addBuffer(begin);
    addBuffer(end);
    for (; i < next; ++i) {
      BinaryContainer::Symbol& symbol = *ranges[i].symbol;
      symbol.buffer = std::prev(section.buffers.end());
      symbol.buffer->symbolCount++;
      symbol.offset = ranges[i].begin - begin;
    }
  }
  // Takes the bytes after the last symbol. A section without data ends up with one empty buffer.
  if (done < data.size() || section.buffers.empty()) addBuffer(data.size());
}

}  // namespace

bool BinaryContainer::readImage(const void* image, size_t size) try {
  // libelf requires this call before the others.
  if (elf_version(EV_CURRENT) == EV_NONE) return false;
  // The handle reads the caller's image in place, and elf_end runs on each way out of the
  // function.
  std::unique_ptr<Elf, int (*)(Elf*)> elf(elf_memory(static_cast<char*>(const_cast<void*>(image)), size),
                                          elf_end);
  GElf_Ehdr header;
  size_t count, namesIndex;
  if (!elf || elf_kind(elf.get()) != ELF_K_ELF || !gelf_getehdr(elf.get(), &header) ||
      elf_getshdrnum(elf.get(), &count) || elf_getshdrstrndx(elf.get(), &namesIndex) || !count ||
      count > kMostSections)
    return false;  // no sections: their table lies outside the image, or it isn't a program binary
  // From here on the container is being filled, so a false result can leave part of an image in
  // it.
  elfClass = header.e_ident[EI_CLASS];
  byteOrder = header.e_ident[EI_DATA];
  type = header.e_type;
  machine = header.e_machine;
  flags = header.e_flags;
  detectVersion();

  // A damaged image can name the same bytes over and over. What we copy stays within a few times its size, and so
  // does the data of all symbols, each of which may be converted.
  uint64_t budget = uint64_t(size) * 4;
  // Deducts only what still fits. A 1000-byte image allows 4000 bytes: after 3000 are spent, a
  // request for 1001 is refused and the read fails.
  auto spend = [&](size_t bytes) { return bytes <= budget && (budget -= bytes, true); };

  struct Source {
    Section* section = nullptr;  // null: a table, which follows from the rest
    std::string_view data;
    uint32_t alignment = 1;
    std::vector<Range> ranges;
  };
  // Indexed by the section numbers of the image, which the symbols use. Entry 0 keeps a null
  // section, so undefined symbols are dropped later.
  std::vector<Source> sources(count);
  const StringTable sectionNameTable(elf_getscn(elf.get(), namesIndex));
  Elf_Scn *symbolNameSection = nullptr, *symbolSection = nullptr;
  for (size_t i = 1; i < count; ++i) {
    Elf_Scn* scn = elf_getscn(elf.get(), i);
    GElf_Shdr info;
    const Elf_Data* data;
    if (!scn || !gelf_getshdr(scn, &info) || !(data = elf_rawdata(scn, nullptr))) return false;
    const std::string_view name = sectionNameTable.at(info.sh_name);
    // The first section with the name of a table is taken as that table; another of the same name
    // is kept as ordinary data.
    if (!symbolNameSection && name == symbolNames->name)
      symbolNameSection = scn;
    else if (!symbolSection && name == symbolEntries->name)
      symbolSection = scn;
    else if (i != namesIndex) {
      Source& source = sources[i];
      if (data->d_buf) source.data = {static_cast<const char*>(data->d_buf), data->d_size};
      if (!spend(name.size() + source.data.size())) return false;
      // Alignments that are no power of two, such as 24 (24 & 23 is 16), or above 4096 fall back
      // to 1. So does 0, through the max.
      if (info.sh_addralign <= 4096 && !(info.sh_addralign & (info.sh_addralign - 1)))
        source.alignment = std::max<uint32_t>(info.sh_addralign, 1);
      // Other types tie sections together, and a program binary has no such ties.
      source.section = &addSection(name, info.sh_type == SHT_NOTE ? SHT_NOTE : SHT_PROGBITS, info.sh_flags);
    }
  }

  // Older writers leave the symbols of removed sections behind. Symbols that name no data are dropped.
  const StringTable symbolNameTable(symbolNameSection);
  // Unlike elf_rawdata, this converts the entries to the host's byte order, as gelf_getsym
  // expects. An image without a symbol table is accepted.
  Elf_Data* entries = symbolSection ? elf_getdata(symbolSection, nullptr) : nullptr;
  if (symbolSection && !entries) return false;
  GElf_Sym entry;
  for (int i = 1; entries && gelf_getsym(entries, i, &entry); ++i) {
    // Also drops reserved section numbers such as SHN_ABS, which lie above the largest accepted
    // count.
    if (entry.st_shndx >= count || !sources[entry.st_shndx].section) continue;
    Source& source = sources[entry.st_shndx];
    // Subtracts instead of adding because value + size could wrap around. With 16 bytes of data, a
    // symbol at 12 of size 8 is dropped, as 8 > 4.
    if (entry.st_value > source.data.size() || entry.st_size > source.data.size() - entry.st_value) continue;
    const std::string_view name = symbolNameTable.at(entry.st_name);
    if (!spend(name.size() + entry.st_size)) return false;
    // The first symbol of a name in a section wins. Repeated ones have been charged to the budget
    // by then.
    if (source.section->symbols.count(name)) continue;
    symbolList.push_back({std::pmr::string(name, &memory), source.section});
    Symbol& symbol = symbolList.back();
    symbol.size = entry.st_size;
    // The key comes from the container's copy of the name, not from the view into the image.
    source.section->symbols.emplace(symbol.name, std::prev(symbolList.end()));
    source.ranges.push_back({size_t(entry.st_value), size_t(entry.st_value + entry.st_size), &symbol});
  }
  // Waits until all symbols are read, because the cuts depend on every range in the section. This
  // is also where the symbols get their buffers.
  for (Source& source : sources)
    if (source.section) splitData(*source.section, source.data, source.alignment, source.ranges);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}
