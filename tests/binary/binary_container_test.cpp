#include "binary/binary_container.h"
#include "random_cases.h"

#include <elf.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <random>

namespace {

struct Form {
  uint8_t elfClass, byteOrder;
};
constexpr Form kForms[] = {{1, 1}, {1, 2}, {2, 1}, {2, 2}};

bool insert(BinaryContainer& container, VtcSectionKind kind, const char* name, std::string_view data) {
  return container.insertSymbol(kind, name, data.data(), data.size());
}

std::string symbol(const BinaryContainer& container, VtcSectionKind kind, const char* name) {
  size_t size;
  const char* data = static_cast<const char*>(container.extractSymbol(kind, name, size));
  return data ? std::string(data, size) : "(none)";
}

std::string section(BinaryContainer& container, VtcSectionKind kind) {
  size_t size;
  const char* data = static_cast<const char*>(container.getSectionData(kind, size));
  return data ? std::string(data, size) : "(none)";
}

std::string write(BinaryContainer& container) {
  size_t size;
  char* data = static_cast<char*>(container.writeImage(size));
  std::string image(data, data ? size : 0);
  free(data);
  return image;
}

std::string readelf(const std::string& image) {
  char path[] = "/tmp/vtc-image-XXXXXX";
  int file = mkstemp(path);
  EXPECT_EQ(::write(file, image.data(), image.size()), ssize_t(image.size()));
  close(file);
  FILE* output = popen(("readelf -a " + std::string(path) + " 2>&1").c_str(), "r");
  std::string text;
  for (int c; (c = fgetc(output)) != EOF;) text += char(c);
  EXPECT_EQ(pclose(output), 0);
  unlink(path);
  return text;
}

// A binary with whole sections, symbols, an aligned section and one without symbols of its own.
BinaryContainer& fill(BinaryContainer& container) {
  container.setTarget({sizeof(TargetInfo), VTC_ARCH_ZORIL64, 15});
  container.insertSection(VTC_SEC_SOURCE, "kernel void f() {}", 18);
  insert(container, VTC_SEC_RODATA, "__OpenCL_f_metadata", "12345");
  insert(container, VTC_SEC_RODATA, "__OpenCL_g_metadata", "abcdefg");
  insert(container, VTC_SEC_RODATA, "__OpenCL_h_metadata", "xyz");
  insert(container, VTC_SEC_ISA, "__ISA_f_binary", std::string(100, '\xC3'));
  insert(container, VTC_SEC_BRIG, "__BRIG__f", "odd");
  insert(container, VTC_SEC_BRIG, "__BRIG__g", "even");
  container.insertSection(VTC_SEC_NOTE, std::string(12, 0).data(), 12);  // an empty note
  return container;
}

}  // namespace

TEST(BinaryContainer, WritesAndReadsEveryClassAndByteOrder) {
  for (Form form : kForms) {
    SCOPED_TRACE(testing::Message() << "class " << +form.elfClass << ", byte order " << +form.byteOrder);
    BinaryContainer container(form.elfClass, form.byteOrder, malloc, free);
    fill(container);
    EXPECT_TRUE(container.removeSymbol(VTC_SEC_RODATA, "__OpenCL_g_metadata"));
    const std::string image = write(container);

    const std::string listing = readelf(image);
    EXPECT_EQ(listing.find("arning"), std::string::npos) << listing;
    EXPECT_NE(listing.find("<unknown>: 0x4155"), std::string::npos) << listing;
    EXPECT_NE(listing.find("Flags:                             0xf"), std::string::npos) << listing;

    BinaryContainer back(1, 1, malloc, free);
    ASSERT_TRUE(back.readImage(image.data(), image.size()));
    EXPECT_EQ(back.target().arch, VTC_ARCH_ZORIL64);
    EXPECT_EQ(back.target().chip, 15u);
    EXPECT_EQ(back.version(), 4u);
    EXPECT_EQ(section(back, VTC_SEC_SOURCE), "kernel void f() {}");
    EXPECT_EQ(section(back, VTC_SEC_RODATA), "12345xyz");
    EXPECT_EQ(section(back, VTC_SEC_BRIG), std::string("odd\0even", 8));
    EXPECT_EQ(symbol(back, VTC_SEC_RODATA, "__OpenCL_h_metadata"), "xyz");
    EXPECT_EQ(symbol(back, VTC_SEC_RODATA, "__OpenCL_g_metadata"), "(none)");
    EXPECT_EQ(symbol(back, VTC_SEC_BRIG, "__BRIG__g"), "even");
    EXPECT_EQ(back.listSymbolNames(VTC_SEC_RODATA),
              (std::vector<std::string>{"__OpenCL_f_metadata", "__OpenCL_h_metadata"}));
    EXPECT_EQ(write(back), image);
  }
}

TEST(BinaryContainer, ANewBinaryHoldsItsThreeTables) {
  BinaryContainer container(2, 1, malloc, free);
  EXPECT_EQ(section(container, VTC_SEC_SHSTRTAB), std::string("\0.shstrtab\0.strtab\0.symtab\0", 27));
  EXPECT_EQ(section(container, VTC_SEC_STRTAB), std::string(1, '\0'));
  EXPECT_EQ(section(container, VTC_SEC_SYMTAB), std::string(sizeof(Elf64_Sym), '\0'));
  for (VtcSectionKind table : {VTC_SEC_SHSTRTAB, VTC_SEC_STRTAB, VTC_SEC_SYMTAB}) {
    EXPECT_FALSE(container.removeSection(table));
    EXPECT_FALSE(container.insertSection(table, "x", 1));
    EXPECT_FALSE(insert(container, table, "x", "x"));
  }
}

TEST(BinaryContainer, EditsSectionsAndSymbols) {
  BinaryContainer container(1, 1, malloc, free);
  // Kinds of one name are one section; replacing it drops the symbols that lay there.
  insert(container, VTC_SEC_QALIMAGE, "old", "image");
  EXPECT_TRUE(container.insertSection(VTC_SEC_ISA, "isa", 3));
  EXPECT_EQ(section(container, VTC_SEC_DLL), "isa");
  EXPECT_FALSE(container.hasSymbol(VTC_SEC_ISA, "old"));

  // One name, two sections. A second insertion replaces, also from the symbol's own data.
  insert(container, VTC_SEC_RODATA, "a", "first");
  insert(container, VTC_SEC_COMMENT, "a", "comment");
  insert(container, VTC_SEC_RODATA, "b", "second");
  size_t size;
  const char* b = static_cast<const char*>(container.extractSymbol(VTC_SEC_RODATA, "b", size));
  const char* a = static_cast<const char*>(container.extractSymbol(VTC_SEC_RODATA, "a", size));
  EXPECT_TRUE(container.insertSymbol(VTC_SEC_RODATA, "a", a + 1, 4));
  EXPECT_EQ(section(container, VTC_SEC_RODATA), "secondirst");
  EXPECT_STREQ(b, "second");  // data stays in place while others change
  const char* joined = static_cast<const char*>(container.getSectionData(VTC_SEC_RODATA, size));
  EXPECT_TRUE(container.insertSection(VTC_SEC_RODATA, joined + 6, 4));
  EXPECT_EQ(section(container, VTC_SEC_RODATA), "irst");
  EXPECT_EQ(symbol(container, VTC_SEC_COMMENT, "a"), "comment");

  // The last symbol takes its section along.
  EXPECT_TRUE(container.removeSymbol(VTC_SEC_COMMENT, "a"));
  EXPECT_FALSE(container.hasSection(VTC_SEC_COMMENT));
  EXPECT_FALSE(container.removeSymbol(VTC_SEC_COMMENT, "a"));
  EXPECT_FALSE(container.removeSection(VTC_SEC_COMMENT));
  EXPECT_TRUE(container.removeSection(VTC_SEC_RODATA));
  EXPECT_FALSE(container.hasSection(VTC_SEC_RODATA));
}

TEST(BinaryContainer, OverlappingSymbolsOfAStoredImageKeepTheirBytes) {
  BinaryContainer container(1, 1, malloc, free);
  insert(container, VTC_SEC_RODATA, "one", "abcd");
  insert(container, VTC_SEC_RODATA, "two", "efgh");
  insert(container, VTC_SEC_RODATA, "three", "ijkl");
  insert(container, VTC_SEC_RODATA, "four", "mnop");
  std::string image = write(container);
  auto* header = reinterpret_cast<Elf32_Ehdr*>(&image[0]);
  auto* sections = reinterpret_cast<Elf32_Shdr*>(&image[header->e_shoff]);
  auto* symbols = reinterpret_cast<Elf32_Sym*>(&image[sections[3].sh_offset]);
  symbols[2].st_value = 2;       // "cdef"
  symbols[4].st_value = 13;      // its end lies outside the section
  BinaryContainer back(1, 1, malloc, free);
  ASSERT_TRUE(back.readImage(image.data(), image.size()));
  EXPECT_EQ(symbol(back, VTC_SEC_RODATA, "two"), "cdef");
  EXPECT_TRUE(back.removeSymbol(VTC_SEC_RODATA, "one"));
  EXPECT_EQ(symbol(back, VTC_SEC_RODATA, "two"), "cdef");
  EXPECT_EQ(symbol(back, VTC_SEC_RODATA, "three"), "ijkl");
  EXPECT_EQ(symbol(back, VTC_SEC_RODATA, "four"), "(none)");
  EXPECT_EQ(section(back, VTC_SEC_RODATA), "abcdefghijklmnop");
}

TEST(BinaryContainer, TellsMachineAndVersion) {
  struct {
    uint16_t machine, type;
    bool known;
    MachineKind kind;
    uint32_t value, version;
    VtcArch arch;
  } const cases[] = {
      {3, ET_REL, true, MachineKind::Number, 3, 4, VTC_ARCH_X86},
      {7, ET_REL, false, MachineKind::Number, 7, 4, VTC_ARCH_X86_64},
      {0xAF5B, ET_REL, true, MachineKind::Number, 0xAF5B, 4, VTC_ARCH_HSAIL64},
      {1001 + 47, ET_REL, true, MachineKind::LegacyGpu, 47, 2, VTC_ARCH_X86_64},
      {1001 + 48, ET_REL, false, MachineKind::Number, 1049, 4, VTC_ARCH_X86_64},
      {2001 + 15, ET_EXEC, true, MachineKind::LegacyCpu, 15, 2, VTC_ARCH_X86_64},
      {2001, ET_NONE, true, MachineKind::LegacyCpu, 0, 1, VTC_ARCH_X86_64},
      {2001 + 16, ET_NONE, false, MachineKind::Number, 2017, 4, VTC_ARCH_X86_64},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.machine);
    BinaryContainer container(1, 1, malloc, free);
    container.setElfType(c.type);
    container.setMachine(c.machine, MachineKind::Number);
    container.detectVersion();
    MachineKind kind;
    uint32_t value;
    EXPECT_EQ(container.decodeMachine(kind, value), c.known);
    EXPECT_EQ(kind, c.kind);
    EXPECT_EQ(value, c.value);
    EXPECT_EQ(container.version(), c.version);
    EXPECT_EQ(container.target().arch, c.arch);
  }
}

// ---- Damaged images

namespace {

// Memory whose end is the end of what may be read.
class GuardedCopy {
 public:
  explicit GuardedCopy(size_t capacity) : length((capacity + kPage - 1) / kPage * kPage + kPage) {
    base = static_cast<char*>(mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(base + length - kPage, kPage, PROT_NONE);
  }
  ~GuardedCopy() { munmap(base, length); }
  const void* put(std::string_view bytes) {
    char* start = base + length - kPage - bytes.size();
    memcpy(start, bytes.data(), bytes.size());
    return start;
  }

 private:
  static constexpr size_t kPage = 4096;
  size_t length;
  char* base;
};

// What an image that was accepted must stand: everything can be read, changed and written again.
void exercise(BinaryContainer& container) {
  std::string bytes;
  for (const auto& symbol : container.symbols()) bytes.append(symbol.data(), symbol.size);
  for (VtcSectionKind kind = 0; kind < VTC_SEC_COUNT; ++kind) {
    bytes += section(container, kind);
    for (const std::string& name : container.listSymbolNames(kind)) {
      EXPECT_TRUE(insert(container, kind, name.c_str(), "new"));
      EXPECT_TRUE(container.removeSymbol(kind, name));
    }
  }
  const std::string image = write(container);
  BinaryContainer back(1, 1, malloc, free);
  EXPECT_TRUE(back.readImage(image.data(), image.size()));
}

}  // namespace

TEST(BinaryContainer, RefusesOrRepairsDamagedImages) {
  for (Form form : kForms) {
    BinaryContainer original(form.elfClass, form.byteOrder, malloc, free);
    const std::string image = write(fill(original));
    GuardedCopy memory(image.size());
    auto tryImage = [&](const std::string& bytes) {
      BinaryContainer container(1, 1, malloc, free);
      bool read = container.readImage(memory.put(bytes), bytes.size());
      if (read) exercise(container);
      return read;
    };
    for (size_t size = 0; size < image.size(); ++size) EXPECT_FALSE(tryImage(image.substr(0, size))) << size;
    for (uint32_t seed : RandomCases(20000)) {
      std::mt19937 random(seed);
      std::string damaged = image;
      for (int changes = 1 + random() % 4; changes; --changes) {
        // Half of the changes hit the headers and tables, where they matter most.
        size_t at = random() % damaged.size();
        if (random() % 2) at = damaged.size() - 1 - random() % (damaged.size() / 2);
        damaged[at] = random() % 3 ? random() : "\0\x01\xff\x7f"[random() % 4];
      }
      tryImage(damaged);
    }
    std::string noise(300, 0);
    for (uint32_t seed : RandomCases(1000)) {
      std::mt19937 random(seed);
      for (char& c : noise) c = random();
      noise.replace(0, 7, image, 0, 7);
      tryImage(noise);
    }
  }
}

namespace {

int allocationsLeft, blocks;
void* failingAlloc(size_t size) {
  if (allocationsLeft-- <= 0) return nullptr;
  ++blocks;
  return malloc(size);
}
void countingFree(void* memory) {
  blocks -= memory != nullptr;
  free(memory);
}

}  // namespace

TEST(BinaryContainer, LosesNothingWithoutMemory) {
  const std::string text(100, 'n');
  bool done = false;
  for (int allocations = 0; !done; ++allocations) {
    ASSERT_LT(allocations, 200);
    blocks = 0;
    {
      allocationsLeft = 1000;
      BinaryContainer container(1, 1, failingAlloc, countingFree);
      insert(container, VTC_SEC_RODATA, "a", "first");
      insert(container, VTC_SEC_SOURCE, "b", "source");
      allocationsLeft = allocations;
      done = container.insertSymbol(VTC_SEC_RODATA, text, text.data(), text.size()) &&
             insert(container, VTC_SEC_RODATA, "a", text) && insert(container, VTC_SEC_COMMENT, "c", text) &&
             container.insertSection(VTC_SEC_SOURCE, text.data(), text.size());
      size_t size;
      void* image = container.writeImage(size);
      done &= image != nullptr;
      countingFree(image);
      const std::string a = symbol(container, VTC_SEC_RODATA, "a");
      EXPECT_TRUE(a == "first" || a == text);
      EXPECT_NE(section(container, VTC_SEC_SOURCE), "(none)");
    }
    EXPECT_EQ(blocks, 0);
  }
}
