/*
 * Prints a container as text by computing the layout its file would have and then walking that
 * layout. dumpBinary builds an ImageLayout, which also numbers the container's sections and sets
 * the positions of their buffers; the later loops depend on both. The text goes from the ELF
 * header through the section headers to the data, and the contents of the name and symbol tables
 * come from the layout. Addresses printed for headers and symbols point into that local layout, so
 * they mean nothing once the call returns.
 */
#include "binary/dump.h"

#include <cstring>
#include <iomanip>
#include <ostream>

#include "binary/image.h"

namespace {

constexpr unsigned kElfKind = 3;  // the dump's number for an ELF object

// Prints the flags of a word by name; bits without one as "unk" and their value. The names are those of
// the layout's flags, also where the word is another one.
struct Flags {
  // Wide enough for sh_flags as well as e_flags; the loop below tests the low 32 bits.
  uint64_t word;
};
std::ostream& operator<<(std::ostream& out, Flags flags) {
  struct {
    uint32_t bit;
    const char* name;
  } const names[] = {
      {0x1, "ELF_F_LAYOUT"},
      {0x2, "ELF_F_DIRTY"},
      {0x100, "ELF_F_ARCHIVE"},
      {0x200, "ELF_F_ARCHIVE_SYSV"},
      {0x10000, "LIBELF_F_AR_HEADER"},
      {0x20000, "LIBELF_F_AR_VARIANT_SVR4"},
      {0x40000, "LIBELF_F_DATA_MALLOCED"},
      {0x80000, "LIBELF_F_RAWFILE_MALLOC"},
      {0x100000, "LIBELF_F_RAWFILE_MMAP"},
      {0x200000, "LIBELF_F_SHDRS_LOADED"},
      {0x400000, "LIBELF_F_SPECIAL_FILE"},
  };
  // Shifting 0x80000000 once more gives 0, which ends the loop. A word of 0x6 prints "ELF_F_DIRTY
  // unk4", a word of 0 nothing.
  for (uint32_t bit = 1; bit; bit <<= 1) {
    if (!(flags.word & bit)) continue;
    const char* name = nullptr;
    for (const auto& row : names)
      if (row.bit == bit) name = row.name;
    if (name)
      out << name << " ";
    else
      out << "unk" << bit;
  }
  return out;
}

const char* sectionTypeName(uint32_t type) {
  switch (type) {
    case SHT_PROGBITS: return "SHT_PROGBITS";
    case SHT_SYMTAB: return "SHT_SYMTAB";
    case SHT_STRTAB: return "SHT_STRTAB";
    case SHT_NOTE: return "SHT_NOTE";
    default: return "unknown";
  }
}

const char* dataTypeName(uint32_t sectionType) {
  return sectionType == SHT_SYMTAB ? "ELF_T_SYM" : sectionType == SHT_NOTE ? "ELF_T_NOTE" : "ELF_T_BYTE";
}

void dumpHeader(const GElf_Ehdr& header, std::ostream& out) {
  out << "Elf Header:\n\tPointer: " << &header << " Magic: ";
  // Without the cast, an unsigned char would go out as a character instead of a number.
  for (unsigned char byte : header.e_ident) out << unsigned(byte) << " ";
  out << "\n\tType: " << header.e_type << "\n\tMachine: " << header.e_machine
      << "\n\tVersion: " << header.e_version << "\n\tStart Address: " << header.e_entry
      << "\n\tPHDR File Offset: " << header.e_phoff << "\n\tSHDR File Offset: " << header.e_shoff
      << "\n\tEH Size: " << header.e_ehsize << "\n\tPHDR Entry Size: " << header.e_phentsize
      << "\n\tPHDR Count: " << header.e_phnum << "\n\tSHDR Entry Size: " << header.e_shentsize
      << "\n\tSHDR Count: " << header.e_shnum
      << "\n\tSection Header String Table Index: " << header.e_shstrndx
      << "\n\tFlags: " << Flags{header.e_flags} << "\n";
}

}  // namespace

void dumpBinary(BinaryContainer& container, std::ostream& out) {
  const ImageLayout layout(container);
  const GElf_Ehdr& header = layout.header;
  // A width holds for just the next item written, so each column has to set its own.
  const auto width = [](int n) { return std::setw(n); };
  // The symbol table's link is the number of the section with its strings, set by ImageLayout.
  const unsigned stringTable = layout.sections[layout.symbolTable].sh_link;

  // The reference count, command, descriptor, parent, raw fields and program header count are
  // fixed text and reflect no state of the container.
  out << " Status: Ok Elf: " << &container << " Version: " << container.version()
      << " shstrtab: " << header.e_shstrndx << " strtab: " << stringTable << "\n"
      << "Elf Container Contents:\n Ref count: 1 Endian: " << unsigned(header.e_ident[EI_DATA])
      << " Class: " << unsigned(header.e_ident[EI_CLASS]) << " Command: ELF_C_RDWR FD: -1 Kind: " << kElfKind
      << " Parent: 0 raw: 0 rawsize: 0 version: " << header.e_version << " Flags: \n"
      << "ELF Kind data:\n number phdr: 0 SectionCount: " << header.e_shnum
      << " String table index: " << stringTable << "\n";
  dumpHeader(header, out);
  out << "\n";

  for (size_t i = 1; i < layout.sections.size(); ++i) {
    const GElf_Shdr& s = layout.sections[i];
    out << "SHeader:  " << width(12) << " " << s.sh_name << " " << sectionTypeName(s.sh_type) << " "
        << s.sh_addr << " " << s.sh_offset << " " << s.sh_size << " " << s.sh_link << " " << s.sh_info << " "
        << s.sh_addralign << " " << s.sh_entsize << " Pointer: " << &s << " " << Flags{s.sh_flags} << "\n";
  }

  out << "#:" << width(12) << "Offset" << width(12) << "RawOff" << width(12) << "Size" << width(12)
      << "Pointer"
      << " Flags\n";
  // i is the section's number in the file, so the list starts at 1, past the null section.
  for (size_t i = 1; i < layout.sections.size(); ++i) {
    const GElf_Shdr& s = layout.sections[i];
    out << i << ":" << width(12) << s.sh_offset << width(12) << 0 << width(12) << s.sh_size << width(12) << &s
        << " \n";
  }

  out << "SData #:" << width(12) << "Buffer" << width(12) << "Align" << width(12) << "Size" << width(12)
      << "Offset" << width(12) << "Type" << width(12) << "Version" << width(12) << "Section " << width(15)
      << "Flags\n";
  // Both pointers are void so that the stream prints addresses. A char pointer would print the
  // string itself, and the string tables below pass one.
  auto buffer = [&](const void* item, const void* bytes, const GElf_Shdr& s, uint64_t alignment, size_t size,
                    size_t offset) {
    out << item << width(12) << bytes << width(12) << alignment << width(12) << size << width(12) << offset
        << width(12) << dataTypeName(s.sh_type) << width(12) << EV_CURRENT << width(12) << &s << " \n";
  };
  // The tables hold one item a buffer.
  auto strings = [&](const GElf_Shdr& s, const std::string& table) {
    // Relies on the table ending in a NUL: without one, npos + 1 would be 0 and the loop would
    // start over. For "\0.text\0" it visits 0 (the empty string, size 1) and 1 (".text", size 6),
    // then stops at 7.
    for (size_t at = 0; at < table.size(); at = table.find('\0', at) + 1) {
      const char* text = &table[at];
      buffer(text, text, s, 1, strlen(text) + 1, at);
      out << "0) " << text << "\n";
    }
  };
  for (const BinaryContainer::Section& section : container.sections()) {
    const GElf_Shdr& s = layout.sections[section.index];
    for (const BinaryContainer::Buffer& data : section.buffers)
      buffer(&data, data.bytes.data(), s, data.alignment, data.bytes.size(), data.position);
    if (section.index == header.e_shstrndx) strings(s, layout.sectionNames);
    if (section.index == stringTable) strings(s, layout.symbolNames);
    if (section.index != layout.symbolTable) continue;
    size_t offset = 0;
    for (const GElf_Sym& symbol : layout.symbols) {
      // Offsets advance by the entry size of the file's class, 16 or 24 bytes, although the
      // entries in memory have the 64-bit form. The null entry comes first, at 0.
      buffer(&symbol, &symbol, s, s.sh_addralign, s.sh_entsize, offset);
      offset += s.sh_entsize;
      // The name printed last is found by its offset in symbolNames. An unnamed symbol has offset
      // 0, where the table holds an empty string.
      out << " " << symbol.st_name << " " << unsigned(symbol.st_info) << " " << unsigned(symbol.st_other)
          << " " << symbol.st_shndx << " " << symbol.st_value << " " << symbol.st_size << " " << &symbol
          << " " << width(20) << &layout.symbolNames[symbol.st_name] << "\n";
    }
  }
  out << "\n";
  out.flush();
}
