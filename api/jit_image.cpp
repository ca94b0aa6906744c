// x86 objects loaded into this process, where the host calls their functions.
//
// An image is a copy of the object file in which every loaded section's header has its address in memory.
// So whatever a host asks about an image is a question to the file:
//
//     .text  loaded at 0xf7a00000      symbol "add" is at 0x10 in it      the host calls 0xf7a00010
//
// The compiler's objects are complete in themselves and use two kinds of relocation, so loading one takes
// little more than copying. Objects may come from anywhere: every offset, size and index is checked.
#include <elf.h>
#include <llvm/Support/Memory.h>

#include <cstring>
#include <memory>
#include <vector>

#include "api/slots.h"
#include "api/x86_listing.h"
#include "common/build_options.h"
#include "platform/host.h"

namespace {

class ObjectImage {
 public:
  explicit ObjectImage(std::string_view object) : file(object) {}
  ~ObjectImage() { llvm::sys::Memory::releaseMappedMemory(memory); }
  ObjectImage(const ObjectImage&) = delete;
  ObjectImage& operator=(const ObjectImage&) = delete;

  // False: no sound i386 object, no memory, or it calls what it doesn't define.
  bool load() { return findTables() && place() && relocate(); }

  std::string_view data() const { return file; }
  size_t globalsSize() const;
  std::string_view codeOf(const Elf32_Sym& symbol) const;  // its bytes in memory

  // Calls visit(name, address, symbol) for each, until it returns false.
  template <class Visit>
  void forEachSymbol(Visit visit) const {
    for (uint32_t i = 1; i < symbols.size(); ++i)
      if (!visit(nameOf(symbols[i]), addressOf(symbols[i]), symbols[i])) return;
  }

 private:
  bool findTables();
  bool place();
  bool relocate();
  bool resolve(const Elf32_Sym& symbol, uint32_t& address) const;

  // `count` records in the file, or null when they don't lie in it.
  template <class T>
  T* tableAt(uint32_t offset, uint32_t count) {
    const bool fits = offset <= file.size() && count <= (file.size() - offset) / sizeof(T);
    return fits && offset % alignof(T) == 0 ? reinterpret_cast<T*>(file.data() + offset) : nullptr;
  }
  bool isLoaded(uint32_t section) const {
    return section < sectionCount && sections[section].sh_flags & SHF_ALLOC && sections[section].sh_size;
  }
  const char* nameOf(const Elf32_Sym& symbol) const {
    return symbol.st_name < namesSize ? names + symbol.st_name : "";
  }
  uint32_t addressOf(const Elf32_Sym& symbol) const {
    return symbol.st_value + (isLoaded(symbol.st_shndx) ? sections[symbol.st_shndx].sh_addr : 0);
  }

  std::string file;
  Elf32_Shdr* sections = nullptr;
  uint32_t sectionCount = 0;
  std::vector<Elf32_Sym> symbols;
  const char* names = nullptr;  // ends with a NUL
  uint32_t namesSize = 0;
  llvm::sys::MemoryBlock memory;
};

bool ObjectImage::findTables() {
  const auto* header = tableAt<Elf32_Ehdr>(0, 1);
  if (!header || memcmp(header->e_ident, ELFMAG "\1\1", SELFMAG + 2) != 0 || header->e_type != ET_REL ||
      header->e_machine != EM_386 || header->e_shentsize != sizeof(Elf32_Shdr))
    return false;
  sectionCount = header->e_shnum;
  sections = tableAt<Elf32_Shdr>(header->e_shoff, sectionCount);
  if (!sections) return false;

  for (uint32_t i = 0; i < sectionCount; ++i) {
    const Elf32_Shdr& s = sections[i];
    if (s.sh_type == SHT_NOBITS || !s.sh_size) continue;
    // Nothing may lie in the headers, which are about to change.
    const char* content = tableAt<char>(s.sh_offset, s.sh_size);
    const char *headers = reinterpret_cast<char*>(sections),
               *end = reinterpret_cast<char*>(sections + sectionCount);
    if (!content || (content < end && headers < content + s.sh_size)) return false;

    if (s.sh_type != SHT_SYMTAB) continue;
    const uint32_t count = s.sh_size / sizeof(Elf32_Sym);
    const auto* table = tableAt<Elf32_Sym>(s.sh_offset, count);
    if (!table || s.sh_link >= sectionCount || sections[s.sh_link].sh_type == SHT_NOBITS) return false;
    symbols.assign(table, table + count);
    namesSize = sections[s.sh_link].sh_size;
    names = tableAt<char>(sections[s.sh_link].sh_offset, namesSize);
    if (!names || !namesSize || names[namesSize - 1]) return false;
  }
  return true;
}

// Gives each section that the program needs, and each common symbol, its place in one block of memory.
bool ObjectImage::place() {
  constexpr uint32_t kPage = 4096, kLargest = 1u << 30;
  uint32_t size = 0;
  const auto reserve = [&](uint32_t bytes, uint32_t alignment, uint32_t& offset) {
    if (alignment & (alignment - 1) || alignment > kPage || bytes > kLargest) return false;
    offset = alignment ? (size + alignment - 1) & -alignment : size;
    size = offset + bytes;
    return size <= kLargest;
  };
  for (uint32_t i = 0; i < sectionCount; ++i)
    if (isLoaded(i) && !reserve(sections[i].sh_size, sections[i].sh_addralign, sections[i].sh_addr))
      return false;
  for (Elf32_Sym& symbol : symbols)
    if (symbol.st_shndx == SHN_COMMON && !reserve(symbol.st_size, symbol.st_value, symbol.st_value))
      return false;
  if (!size) return true;

  using llvm::sys::Memory;
  std::error_code error;
  memory = Memory::allocateMappedMemory(size, nullptr, Memory::MF_READ | Memory::MF_WRITE | Memory::MF_EXEC,
                                        error);
  if (error) return false;
  const uint32_t base = reinterpret_cast<uintptr_t>(memory.base());
  for (uint32_t i = 0; i < sectionCount; ++i) {
    if (!isLoaded(i)) continue;
    Elf32_Shdr& s = sections[i];
    s.sh_addr += base;
    if (s.sh_type != SHT_NOBITS)
      memcpy(reinterpret_cast<void*>(s.sh_addr), file.data() + s.sh_offset, s.sh_size);
  }
  for (Elf32_Sym& symbol : symbols)
    if (symbol.st_shndx == SHN_COMMON) symbol.st_value += base, symbol.st_shndx = SHN_ABS;
  return true;
}

int doNothing() { return 0; }

bool ObjectImage::resolve(const Elf32_Sym& symbol, uint32_t& address) const {
  address = addressOf(symbol);
  if (symbol.st_shndx != SHN_UNDEF || &symbol == &symbols[0] || ELF32_ST_BIND(symbol.st_info) == STB_WEAK)
    return true;
  // Some compilers begin a main function with this call. Nothing else comes from outside.
  address = reinterpret_cast<uintptr_t>(doNothing);
  return strcmp(nameOf(symbol), "__main") == 0;
}

bool ObjectImage::relocate() {
  for (uint32_t i = 0; i < sectionCount; ++i) {
    const Elf32_Shdr& table = sections[i];
    if ((table.sh_type != SHT_REL && table.sh_type != SHT_RELA) || !isLoaded(table.sh_info)) continue;
    const uint32_t count = table.sh_size / sizeof(Elf32_Rel);
    const auto* relocations = tableAt<Elf32_Rel>(table.sh_offset, count);
    if (!relocations || table.sh_type == SHT_RELA) return false;

    const Elf32_Shdr& target = sections[table.sh_info];
    for (uint32_t k = 0; k < count; ++k) {
      const Elf32_Rel& r = relocations[k];
      const uint32_t symbol = ELF32_R_SYM(r.r_info), type = ELF32_R_TYPE(r.r_info);
      uint32_t value, place = target.sh_addr + r.r_offset;
      if (target.sh_size < 4 || r.r_offset > target.sh_size - 4 || symbol >= symbols.size() ||
          !resolve(symbols[symbol], value))
        return false;
      if (type == R_386_PC32 || type == R_386_PLT32)
        value -= place;
      else if (type != R_386_32)
        return false;

      uint32_t addend;
      memcpy(&addend, reinterpret_cast<void*>(place), 4);
      value += addend;
      memcpy(reinterpret_cast<void*>(place), &value, 4);
    }
  }
  return true;
}

size_t ObjectImage::globalsSize() const {
  size_t size = 0;
  for (uint32_t i = 0; i < sectionCount; ++i)
    if (isLoaded(i) && !(sections[i].sh_flags & SHF_EXECINSTR)) size += sections[i].sh_size;
  return size;
}

std::string_view ObjectImage::codeOf(const Elf32_Sym& symbol) const {
  if (!isLoaded(symbol.st_shndx)) return {};
  const Elf32_Shdr& section = sections[symbol.st_shndx];
  if (symbol.st_value > section.sh_size || symbol.st_size > section.sh_size - symbol.st_value) return {};
  return {reinterpret_cast<const char*>(addressOf(symbol)), symbol.st_size};
}

ObjectImage* imageOf(void* image) { return static_cast<ObjectImage*>(image); }

}  // namespace

namespace builtin {

void* jitCopy(const void* object, size_t size, VtcError*) {
  if (!object) return nullptr;
  auto image = std::make_unique<ObjectImage>(std::string_view(static_cast<const char*>(object), size));
  return image->load() ? image.release() : nullptr;
}

void* jitCreate(const void* object, size_t size, BinaryHandle* binary, VtcError* err) {
  void* image = jitCopy(object, size, err);
  const BuildOptions* options = binary ? binary->buildOptions : nullptr;
  if (image && options && options->values.dumpFlags & DUMP_OBJECT)
    host::writeFile(options->dumpFileName(".elf"), imageOf(image)->data().data(),
                    imageOf(image)->data().size());
  return image;
}

VtcError jitDestroy(void* image) {
  delete imageOf(image);
  return VTC_SUCCESS;
}

size_t jitSize(void* image, VtcError*) { return image ? imageOf(image)->data().size() : 0; }
const void* jitData(void* image, VtcError*) { return image ? imageOf(image)->data().data() : nullptr; }
VtcError jitFinalize(void*) { return VTC_SUCCESS; }
size_t jitGlobalsSize(void* image, VtcError*) { return image ? imageOf(image)->globalsSize() : 0; }

VtcError jitIterateSymbols(void* image, VtcSymbolFunc callback, void* user) {
  if (!image || !callback) return VTC_INVALID_ARG;
  imageOf(image)->forEachSymbol([&](const char* name, uint32_t address, const Elf32_Sym&) {
    callback(name, address, user);
    return true;
  });
  return VTC_SUCCESS;
}

char* jitDisassembleKernel(void* image, const char* kernel, VtcError*) {
  char* text = nullptr;
  if (image && kernel)
    imageOf(image)->forEachSymbol([&](const char* name, uint32_t, const Elf32_Sym& symbol) {
      if (strcmp(name, kernel) != 0) return true;
      text = strdup(listX86Code(imageOf(image)->codeOf(symbol)).c_str());
      return false;
    });
  return text;
}

}  // namespace builtin
