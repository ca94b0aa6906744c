// Older program binaries: read from images that only the converter itself can write, and from headers that
// are set by hand.
#include <elf.h>

#include <cstring>
#include <random>

#include "api/fixture.h"
#include "gpu_backend/sc_image_maker.h"
#include "random_cases.h"

namespace {

constexpr const char kMetadataText[] =
    ";ARGSTART:__OpenCL_f_kernel\n;version:3:1:111\n;device:deverel\n;uniqueid:1024\n;memory:private:16\n"
    ";value:n:i32:1:1:16\n;ARGEND:__OpenCL_f_kernel\n";

void insert(CompilerHandle* compiler, BinaryHandle* binary, VtcSectionKind kind, const char* name,
            const std::string& data) {
  EXPECT_EQ(vtcInsertSymbol(compiler, binary, data.data(), data.size(), kind, name), VTC_SUCCESS);
}

// The image with another machine and ELF type, and no flags.
std::string withHeader(std::string image, uint16_t machine, uint16_t type) {
  auto* header = reinterpret_cast<Elf32_Ehdr*>(image.data());
  header->e_machine = machine;
  header->e_type = type;
  header->e_flags = 0;
  return image;
}

TEST(ContainerVersions, OlderImagesNameTheirChipByACode) {
  const struct {
    uint16_t machine, type;
    VtcArch arch;
    const char* chip;
  } cases[] = {
      {1001 + 8, ET_EXEC, VTC_ARCH_ZORIL, "Kelderm"}, {1001 + 20, ET_NONE, VTC_ARCH_ZORIL, "Deverel"},
      {2001 + 7, ET_REL, VTC_ARCH_X86, "Haswell"},    {2001 + 7, ET_EXEC, VTC_ARCH_X86_64, "Haswell"},
      {2001 + 13, ET_REL, VTC_ARCH_X86, "X86_F13"},   {2001 + 11, ET_EXEC, VTC_ARCH_X86_64, "X86_F9"},
      {2001 + 1, ET_EXEC, VTC_ARCH_X86_64, "Nocona"}, {2001, ET_REL, VTC_ARCH_X86, "i686"},
  };
  const std::string image = Binary(TargetInfo{12, VTC_ARCH_X86, 1}).image();
  for (const auto& c : cases) {
    const std::string older = withHeader(image, c.machine, c.type);
    Binary binary(vtcReadFromMem(older.data(), older.size(), nullptr));
    ASSERT_TRUE(binary);
    EXPECT_EQ(vtcBinaryVersion(binary), 3u);
    EXPECT_EQ(binary->target.arch, c.arch) << c.machine;
    EXPECT_STREQ(vtcGetChip(&binary->target), c.chip);
  }

  // A program without machine code has the type of 32-bit ones, but wide addresses.
  Binary source(TargetInfo{12, VTC_ARCH_X86_64, 1});
  const std::string older = Binary(vtcCreateFromBinary(source, 2)).image();
  Binary binary(vtcReadFromMem(older.data(), older.size(), nullptr));
  ASSERT_TRUE(binary);
  EXPECT_EQ(binary->target.arch, VTC_ARCH_X86_64);
}

// A binary as an older compiler wrote it for Deverel.
std::string olderGpuImage(CompilerHandle* compiler) {
  Binary binary(TargetInfo{12, VTC_ARCH_ZORIL, 1});
  insert(compiler, binary, VTC_SEC_COMMENT, "__OpenCL_compile_options", "-O2");
  insert(compiler, binary, VTC_SEC_RODATA, "__OpenCL_f_metadata", kMetadataText);
  insert(compiler, binary, VTC_SEC_RODATA, "user", "data");
  insert(compiler, binary, VTC_SEC_QALIMAGE, "__OpenCL_f_kernel", makeScImage({{26, 4, {}, "machine code"}}));
  insert(compiler, binary, VTC_SEC_QALIMAGE, "__OpenCL_g_kernel", "no image");
  insert(compiler, binary, VTC_SEC_ZORIL, "__OpenCL_f_zoril", "il text");
  EXPECT_EQ(vtcInsertSection(compiler, binary, "debug il", 8, VTC_SEC_DEBUGIL), VTC_SUCCESS);
  return withHeader(binary.image(), 1001 + 20, ET_EXEC);
}

TEST(ContainerVersions, UpgradeRewritesGpuKernels) {
  Compiler compiler;
  const std::string older = olderGpuImage(compiler);
  Binary binary(vtcReadFromMem(older.data(), older.size(), nullptr));
  ASSERT_TRUE(binary);
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_COMMENT, "__OpenCL_compiler_options"), "-O2");
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_RODATA, "user"), "data");
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_INTERNAL, "__ZORIL_f_text"), "il text");
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_INTERNAL, "__debugil_text"), "debug il");
  EXPECT_EQ(binary.section(compiler, VTC_SEC_DEBUGIL), "");
  EXPECT_EQ(binary.symbol(compiler, VTC_SEC_ISA, "__ISA_g_binary"), "no image");
  const std::string isa = binary.symbol(compiler, VTC_SEC_ISA, "__ISA_f_binary");
  ASSERT_EQ(isa.size(), 2936u + 12);
  EXPECT_EQ(isa.substr(2936), "machine code");
  uint32_t sizes[6] = {};
  size_t size = sizeof sizes;
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_MEMORY_SIZES, "f", sizes, &size), VTC_SUCCESS);
  EXPECT_EQ(sizes[3], 16u);
  std::string name(17, '\0');
  EXPECT_EQ(vtcQueryInfo(compiler, binary, VTC_QUERY_KERNEL_NAME, "f", name.data(), &(size = name.size())), VTC_SUCCESS);
  EXPECT_EQ(name, "__OpenCL_f_kernel");
}

TEST(ContainerVersions, DamagedOlderImages) {
  Compiler compiler;
  const std::string image = olderGpuImage(compiler);
  for (uint32_t seed : RandomCases(3000)) {
    std::mt19937 random(seed);
    std::vector<char> damaged(image.begin(), image.end() - (seed % 3 ? 0 : random() % image.size()));
    for (int changes = 1 + random() % 4; changes; --changes) damaged[random() % damaged.size()] = random();
    VtcError error;
    Binary binary(vtcReadFromMem(damaged.data(), damaged.size(), &error));
    EXPECT_EQ(error, binary.handle ? VTC_SUCCESS : VTC_OUT_OF_MEM);
    EXPECT_EQ(binary.image().empty(), !binary.handle);
  }
}

// Thousands of symbols that name the same data would each have it converted.
TEST(ContainerVersions, SymbolsThatShareTheirData) {
  Compiler compiler;
  Binary binary(TargetInfo{12, VTC_ARCH_ZORIL, 1});
  std::string text = kMetadataText;
  while (text.size() < 100000) text.insert(text.find(";ARGEND"), ";value:n:i32:1:1:16\n");
  insert(compiler, binary, VTC_SEC_RODATA, "__OpenCL_f_metadata", text);
  for (int i = 0; i < 5000; ++i)
    insert(compiler, binary, VTC_SEC_RODATA, ("__OpenCL_f" + std::to_string(i) + "_metadata").c_str(), "x");
  std::string image = withHeader(binary.image(), 1001 + 20, ET_NONE);
  const auto* header = reinterpret_cast<const Elf32_Ehdr*>(image.data());
  const auto* sections = reinterpret_cast<const Elf32_Shdr*>(image.data() + header->e_shoff);
  for (int i = 0; i < header->e_shnum; ++i) {
    if (sections[i].sh_type != SHT_SYMTAB) continue;
    auto* symbols = reinterpret_cast<Elf32_Sym*>(image.data() + sections[i].sh_offset);
    for (unsigned k = 2; k < sections[i].sh_size / sizeof *symbols; ++k)
      symbols[k].st_value = symbols[1].st_value, symbols[k].st_size = symbols[1].st_size;
  }
  EXPECT_FALSE(Binary(vtcReadFromMem(image.data(), image.size(), nullptr)));
}

struct Item {
  VtcSectionKind section;
  const char* symbol;  // null: the section starts with the data
  std::string data;
};

void expectItems(CompilerHandle* compiler, const Binary& binary, const std::vector<Item>& items) {
  for (const Item& item : items) {
    const std::string data = item.symbol ? binary.symbol(compiler, item.section, item.symbol)
                                         : binary.section(compiler, item.section).substr(0, item.data.size());
    EXPECT_EQ(data, item.data) << item.section << " " << (item.symbol ? item.symbol : "");
  }
}

// From each version to each other one: the content has that version's names, and nothing is lost.
TEST(ContainerVersions, AllSixteenConversions) {
  Compiler compiler;
  const std::string gpuImage = olderGpuImage(compiler);
  Binary gpu(vtcReadFromMem(gpuImage.data(), gpuImage.size(), nullptr));
  const std::string record = gpu.symbol(compiler, VTC_SEC_RODATA, "__OpenCL_f_metadata");
  const std::string isa = gpu.symbol(compiler, VTC_SEC_ISA, "__ISA_f_binary");

  Binary x86("x86", "Haswell");
  vtcInsertSection(compiler, x86, "assembly", 8, VTC_SEC_CG);
  vtcInsertSection(compiler, x86, "library", 7, VTC_SEC_ISA);
  insert(compiler, x86, VTC_SEC_COMMENT, "__OpenCL_compiler_options", "-O2");
  insert(compiler, x86, VTC_SEC_CG, "__OpenCL_f_metadata", "metadata");

  const struct {
    const Binary& binary;
    uint16_t machine, legacyMachine;
    std::vector<Item> current, older;
  } cases[] = {
      {gpu, 0x4154, 1001 + 20,
       {{VTC_SEC_COMMENT, "__OpenCL_compiler_options", "-O2"}, {VTC_SEC_RODATA, "__OpenCL_f_metadata", record},
        {VTC_SEC_ISA, "__ISA_f_binary", isa}, {VTC_SEC_INTERNAL, "__debugil_text", "debug il"}},
       {{VTC_SEC_COMMENT, "__OpenCL_compile_options", "-O2"}, {VTC_SEC_RODATA, "__OpenCL_f_metadata", record},
        {VTC_SEC_QALIMAGE, "__OpenCL_f_kernel", isa}, {VTC_SEC_DEBUGIL, nullptr, "debug il"}}},
      {x86, 3, 2001 + 7,
       {{VTC_SEC_COMMENT, "__OpenCL_compiler_options", "-O2"}, {VTC_SEC_CG, nullptr, "assembly"},
        {VTC_SEC_CG, "__OpenCL_f_metadata", "metadata"}, {VTC_SEC_ISA, nullptr, "library"}},
       {{VTC_SEC_COMMENT, "__OpenCL_compile_options", "-O2"}, {VTC_SEC_ASTEXT, nullptr, "assembly"},
        {VTC_SEC_DLL, "__OpenCL_f_metadata", "metadata"}, {VTC_SEC_DLL, nullptr, "library"}}},
  };
  for (const auto& c : cases) {
    for (uint32_t from = 1; from <= 4; ++from) {
      Binary source(vtcCreateFromBinary(c.binary, from));
      ASSERT_TRUE(source);
      const std::string sourceImage = source.image();
      for (uint32_t to = 1; to <= 4; ++to) {
        SCOPED_TRACE(testing::Message() << "machine " << c.machine << ", version " << from << " to " << to);
        Binary binary(vtcCreateFromBinary(source, to));
        ASSERT_TRUE(binary);
        EXPECT_EQ(vtcBinaryVersion(binary), to);
        expectItems(compiler, binary, to < 3 ? c.older : c.current);
        const std::string image = binary.image();
        Elf32_Ehdr header;
        memcpy(&header, image.data(), sizeof header);
        EXPECT_EQ(header.e_machine, to < 3 ? c.legacyMachine : c.machine);
        if (to < 3) {
          EXPECT_EQ(header.e_type, to == 1 ? ET_NONE : ET_EXEC);
        }
        EXPECT_EQ(source.image(), sourceImage);
      }
    }
  }
  EXPECT_EQ(vtcCreateFromBinary(gpu, 5), nullptr);
}

}  // namespace
