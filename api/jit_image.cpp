// x86 objects loaded into this process, where the host calls their functions.
//
// An image is a copy of the object file in which every loaded section's header has its address in memory.
// So whatever a host asks about an image is a question to the file:
//
//     .text  loaded at 0xf7a00000      symbol "add" is at 0x10 in it      the host calls 0xf7a00010
//
// The compiler's objects are complete in themselves and use few kinds of relocation, so loading one takes
// little more than copying. Code comes first and is never writable; data lies behind it and is never
// executable. Objects may come from anywhere: every offset, size and index is checked.
#include <elf.h>
#include <link.h>
#include <llvm/Support/Memory.h>

#include <cstring>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "api/slots.h"
#include "api/x86_listing.h"
#include "common/build_options.h"
#include "common/handles.h"
#include "platform/host.h"

namespace {

// This process loads objects of its own word size. 32-bit ones keep a relocation's addend in its place, 64-bit
// ones in the relocation.
using Header = ElfW(Ehdr);
using Section = ElfW(Shdr);
using Symbol = ElfW(Sym);
using Address = ElfW(Addr);
constexpr bool k64Bit = sizeof(Address) == 8;
using Relocation = std::conditional_t<k64Bit, Elf64_Rela, Elf32_Rel>;
constexpr uint8_t kClass = k64Bit ? ELFCLASS64 : ELFCLASS32;
constexpr uint16_t kMachine = k64Bit ? EM_X86_64 : EM_386;
constexpr uint32_t kRelocationTable = k64Bit ? SHT_RELA : SHT_REL;

// What a relocation stores: S is the symbol's address, A the addend, P the place, G the place of a pointer to S.
struct RelocationKind {
  uint32_t type;
  uint8_t size;
  enum { Absolute, Relative, PointerRelative } value;  // S + A, S + A - P, G + A - P
  bool isUnsigned;                                     // how 4 bytes are extended to 8
};
constexpr RelocationKind kRelocations64[] = {
    {R_X86_64_64, 8, RelocationKind::Absolute},
    {R_X86_64_32, 4, RelocationKind::Absolute, true},
    {R_X86_64_32S, 4, RelocationKind::Absolute},
    {R_X86_64_PC64, 8, RelocationKind::Relative},
    {R_X86_64_PC32, 4, RelocationKind::Relative},
    {R_X86_64_PLT32, 4, RelocationKind::Relative},
    {R_X86_64_GOTPCREL, 4, RelocationKind::PointerRelative},
    {R_X86_64_GOTPCRELX, 4, RelocationKind::PointerRelative},
    {R_X86_64_REX_GOTPCRELX, 4, RelocationKind::PointerRelative},
};
constexpr RelocationKind kRelocations32[] = {
    {R_386_32, 4, RelocationKind::Absolute},
    {R_386_PC32, 4, RelocationKind::Relative},
    {R_386_PLT32, 4, RelocationKind::Relative},
};

const RelocationKind* kindOf(const Relocation& relocation) {
  const auto find = [&](const auto& kinds) -> const RelocationKind* {
    for (const RelocationKind& kind : kinds)
      if (kind.type == (k64Bit ? relocation.r_info & 0xFFFFFFFF : relocation.r_info & 0xFF)) return &kind;
    return nullptr;
  };
  return k64Bit ? find(kRelocations64) : find(kRelocations32);
}

[[maybe_unused]] Address addendOf(const Elf64_Rela& relocation, const char*) { return relocation.r_addend; }
[[maybe_unused]] Address addendOf(const Elf32_Rel&, const char* place) {
  Address addend;
  memcpy(&addend, place, sizeof addend);
  return addend;
}

uint32_t symbolOf(const Relocation& relocation) { return relocation.r_info >> (k64Bit ? 32 : 8); }

// Some compilers begin a main function with a call of __main. Nothing else comes from outside.
constexpr char kReturnZero[] = "\x31\xC0\xC3";  // xor eax, eax; ret

class ObjectImage {
 public:
  explicit ObjectImage(std::string_view object) : file(object) {}
  ~ObjectImage() { llvm::sys::Memory::releaseMappedMemory(memory); }
  ObjectImage(const ObjectImage&) = delete;
  ObjectImage& operator=(const ObjectImage&) = delete;

  VtcError load();
  std::set<std::string> missing;  // why it didn't load: functions and variables that lie nowhere

  std::string_view data() const { return file; }
  size_t globalsSize() const;
  std::string_view codeOf(const Symbol& symbol) const;  // its bytes in memory

  // Calls visit(name, address, symbol) for each, until it returns false.
  template <class Visit>
  void forEachSymbol(Visit visit) const {
    for (size_t i = 1; i < symbols.size(); ++i)
      if (!visit(nameOf(symbols[i]), addressOf(symbols[i]), symbols[i])) return;
  }

 private:
  bool findTables();
  bool place();
  bool relocate();
  Address resolve(const Symbol& symbol);
  template <class Visit>
  bool forEachRelocation(Visit visit);

  // `count` records in the file, or null when they don't lie in it.
  template <class T>
  T* tableAt(size_t offset, size_t count) {
    const bool fits = offset <= file.size() && count <= (file.size() - offset) / sizeof(T);
    return fits && offset % alignof(T) == 0 ? reinterpret_cast<T*>(file.data() + offset) : nullptr;
  }
  bool isLoaded(uint32_t section) const {
    return section < sectionCount && sections[section].sh_flags & SHF_ALLOC;
  }
  bool isCode(uint32_t section) const { return sections[section].sh_flags & SHF_EXECINSTR; }
  const char* nameOf(const Symbol& symbol) const {
    return symbol.st_name < namesSize ? names + symbol.st_name : "";
  }
  Address addressOf(const Symbol& symbol) const {
    return symbol.st_value + (isLoaded(symbol.st_shndx) ? sections[symbol.st_shndx].sh_addr : 0);
  }

  // The binary is not to blame for what the system refuses.
  bool succeeds(std::error_code error) {
    if (error) problem = error == std::errc::not_enough_memory ? VTC_OUT_OF_MEM : VTC_SYS_ERROR;
    return !error;
  }

  VtcError problem = VTC_INVALID_BINARY;
  std::string file;
  Section* sections = nullptr;
  uint32_t sectionCount = 0;
  std::vector<Symbol> symbols;
  const char* names = nullptr;  // ends with a NUL
  size_t namesSize = 0;
  llvm::sys::MemoryBlock memory;
  size_t codeSize = 0;         // whole pages at the memory's start
  Address returnZero = 0;      // the function that stands for __main
  Address* pointers = nullptr; // for code that finds symbols through pointers: one for each such relocation
};

VtcError ObjectImage::load() {
  const auto* header = tableAt<Header>(0, 1);
  if (!header || memcmp(header->e_ident, ELFMAG, SELFMAG) != 0 || header->e_type != ET_REL)
    return VTC_INVALID_BINARY;
  if (header->e_ident[EI_CLASS] != kClass || header->e_machine != kMachine) return VTC_INVALID_TARGET;
  return findTables() && place() && relocate() ? VtcError(VTC_SUCCESS) : problem;
}

bool ObjectImage::findTables() {
  const auto* header = tableAt<Header>(0, 1);
  if (header->e_ident[EI_DATA] != ELFDATA2LSB || header->e_shentsize != sizeof(Section)) return false;
  sectionCount = header->e_shnum;
  sections = tableAt<Section>(header->e_shoff, sectionCount);
  if (!sections) return false;

  for (uint32_t i = 0; i < sectionCount; ++i) {
    const Section& s = sections[i];
    if (s.sh_type == SHT_NOBITS || !s.sh_size) continue;
    // Nothing may lie in the headers, which are about to change.
    const char* content = tableAt<char>(s.sh_offset, s.sh_size);
    const char *headers = reinterpret_cast<char*>(sections),
               *end = reinterpret_cast<char*>(sections + sectionCount);
    if (!content || (content < end && headers < content + s.sh_size)) return false;

    if (s.sh_type != SHT_SYMTAB) continue;
    const size_t count = s.sh_size / sizeof(Symbol);
    const auto* table = tableAt<Symbol>(s.sh_offset, count);
    if (!table || s.sh_link >= sectionCount || sections[s.sh_link].sh_type == SHT_NOBITS) return false;
    symbols.assign(table, table + count);
    namesSize = sections[s.sh_link].sh_size;
    names = tableAt<char>(sections[s.sh_link].sh_offset, namesSize);
    if (!names || !namesSize || names[namesSize - 1]) return false;
  }
  return true;
}

// Calls visit(relocation, kind, target section) for those of loaded sections, until it returns false.
template <class Visit>
bool ObjectImage::forEachRelocation(Visit visit) {
  for (uint32_t i = 0; i < sectionCount; ++i) {
    const Section& table = sections[i];
    if ((table.sh_type != SHT_REL && table.sh_type != SHT_RELA) || !isLoaded(table.sh_info)) continue;
    const size_t count = table.sh_size / sizeof(Relocation);
    const auto* relocations = tableAt<Relocation>(table.sh_offset, count);
    if (!relocations || table.sh_type != kRelocationTable) return false;
    for (size_t k = 0; k < count; ++k) {
      const RelocationKind* kind = kindOf(relocations[k]);
      if (!kind || !visit(relocations[k], *kind, sections[table.sh_info])) return false;
    }
  }
  return true;
}

// Gives each section that the program needs, and each common symbol, its place in one block of memory.
bool ObjectImage::place() {
  constexpr size_t kPage = 4096, kLargest = 1u << 30;
  size_t size = 0;
  const auto reserve = [&](auto bytes, auto alignment, auto& offset) {
    if (alignment & (alignment - 1) || alignment > kPage || bytes > kLargest) return false;
    if (alignment) size = (size + alignment - 1) & -size_t(alignment);
    offset = size;
    size += bytes;
    return size <= kLargest;
  };
  const auto reserveSections = [&](bool code) {
    for (uint32_t i = 0; i < sectionCount; ++i)
      if (isLoaded(i) && isCode(i) == code &&
          !reserve(sections[i].sh_size, sections[i].sh_addralign, sections[i].sh_addr))
        return false;
    return true;
  };
  if (!reserveSections(true) || !reserve(sizeof kReturnZero, size_t(1), returnZero)) return false;
  codeSize = (size + kPage - 1) & -kPage;
  size = codeSize;
  if (!reserveSections(false)) return false;
  for (Symbol& symbol : symbols)
    if (symbol.st_shndx == SHN_COMMON && !reserve(symbol.st_size, symbol.st_value, symbol.st_value))
      return false;
  size_t pointerCount = 0, pointersAt;
  const bool known = forEachRelocation([&](const Relocation&, const RelocationKind& kind, const Section&) {
    pointerCount += kind.value == RelocationKind::PointerRelative;
    return true;
  });
  if (!known || !reserve(pointerCount * sizeof(Address), sizeof(Address), pointersAt)) return false;

  using llvm::sys::Memory;
  std::error_code error;
  memory = Memory::allocateMappedMemory(size, nullptr, Memory::MF_READ | Memory::MF_WRITE, error);
  if (!succeeds(error)) return false;
  char* start = static_cast<char*>(memory.base());
  const Address base = reinterpret_cast<Address>(start);
  for (uint32_t i = 0; i < sectionCount; ++i) {
    if (!isLoaded(i)) continue;
    Section& s = sections[i];
    if (s.sh_type != SHT_NOBITS && s.sh_size) memcpy(start + s.sh_addr, file.data() + s.sh_offset, s.sh_size);
    s.sh_addr += base;
  }
  for (Symbol& symbol : symbols)
    if (symbol.st_shndx == SHN_COMMON) symbol.st_value += base, symbol.st_shndx = SHN_ABS;
  memcpy(start + returnZero, kReturnZero, sizeof kReturnZero);
  returnZero += base;
  pointers = reinterpret_cast<Address*>(start + pointersAt);
  return true;
}

Address ObjectImage::resolve(const Symbol& symbol) {
  const bool isChosenLater = ELF32_ST_TYPE(symbol.st_info) == STT_GNU_IFUNC;  // by a call when the system's linker runs
  if (!isChosenLater &&
      (symbol.st_shndx != SHN_UNDEF || &symbol == &symbols[0] || ELF32_ST_BIND(symbol.st_info) == STB_WEAK))
    return addressOf(symbol);
  const char* name = nameOf(symbol);
  if (strcmp(name, "__main") != 0) missing.insert(name);
  return returnZero;
}

bool ObjectImage::relocate() {
  const bool done = forEachRelocation([&](const Relocation& r, const RelocationKind& kind, const Section& target) {
    if (target.sh_size < kind.size || r.r_offset > target.sh_size - kind.size || symbolOf(r) >= symbols.size())
      return false;
    Address value = resolve(symbols[symbolOf(r)]);
    const Address address = target.sh_addr + r.r_offset;
    char* place = reinterpret_cast<char*>(address);
    if (kind.value == RelocationKind::PointerRelative) {
      *pointers = value;
      value = reinterpret_cast<Address>(pointers++);
    }
    if (kind.value != RelocationKind::Absolute) value -= address;
    value += addendOf(r, place);
    const bool fits = kind.size == sizeof value ||
                      (kind.isUnsigned ? value == uint32_t(value) : value == Address(int32_t(value)));
    memcpy(place, &value, kind.size);
    return fits;
  });
  // Only now, since code has relocations too.
  using llvm::sys::Memory;
  return done && missing.empty() &&
         succeeds(Memory::protectMappedMemory({memory.base(), codeSize}, Memory::MF_READ | Memory::MF_EXEC));
}

size_t ObjectImage::globalsSize() const {
  size_t size = 0;
  for (uint32_t i = 0; i < sectionCount; ++i)
    if (isLoaded(i) && !isCode(i)) size += sections[i].sh_size;
  return size;
}

std::string_view ObjectImage::codeOf(const Symbol& symbol) const {
  if (!isLoaded(symbol.st_shndx)) return {};
  const Section& section = sections[symbol.st_shndx];
  if (symbol.st_value > section.sh_size || symbol.st_size > section.sh_size - symbol.st_value) return {};
  return {reinterpret_cast<const char*>(addressOf(symbol)), symbol.st_size};
}

ObjectImage* imageOf(void* image) { return static_cast<ObjectImage*>(image); }

}  // namespace

namespace builtin {

void* jitCopy(const void* object, size_t size, VtcError* err) {
  if (!object) return setError(err, VTC_INVALID_ARG), nullptr;
  auto image = std::make_unique<ObjectImage>(std::string_view(static_cast<const char*>(object), size));
  const VtcError error = image->load();
  setError(err, error);
  return error ? nullptr : image.release();
}

void* jitCreate(const void* object, size_t size, BinaryHandle* binary, VtcError* err) {
  void* image = jitCopy(object, size, err);
  const BuildOptions* options = binary ? binary->buildOptions : nullptr;
  if (image && options && options->values.dumpFlags & DUMP_OBJECT)
    host::writeFile(options->dumpFileName(".elf"), imageOf(image)->data().data(),
                    imageOf(image)->data().size());
  return image;
}

std::string missingInObject(std::string_view object) {
  ObjectImage image(object);
  image.load();
  std::string text;
  for (const std::string& name : image.missing) text += "'" + name + "' is called but not defined.\n";
  return text;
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
  imageOf(image)->forEachSymbol([&](const char* name, uintptr_t address, const Symbol&) {
    callback(name, address, user);
    return true;
  });
  return VTC_SUCCESS;
}

char* jitDisassembleKernel(void* image, const char* kernel, VtcError*) {
  char* text = nullptr;
  if (image && kernel)
    imageOf(image)->forEachSymbol([&](const char* name, uintptr_t, const Symbol& symbol) {
      if (strcmp(name, kernel) != 0) return true;
      text = strdup(listX86Code(imageOf(image)->codeOf(symbol)).c_str());
      return false;
    });
  return text;
}

}  // namespace builtin
