#include <cstring>

#include "api/fixture.h"

namespace {

// The word at each offset of the ISA image is the offset itself, with its highest bits set.
std::string isaImage(size_t size) {
  std::string isa(size, 0);
  for (uint32_t at = 0; at + 4 <= size; at += 4) {
    uint32_t word = at | 0xFFFF0000;
    memcpy(&isa[at], &word, 4);
  }
  return isa;
}

TEST(KernelStatistics, OneRecordInTheChipsLayout) {
  constexpr uint32_t top = 0xFFFF0000;
  const struct {
    const char* chip;
    uint32_t words[16];
  } cases[] = {
      {"Ossary", {2648 | top, 0, 0, 0, 0, 0, 32768, 2896, 256, (2888 | top) >> 8 & 0xFF, 0, 1, 2908 | top, 2912 | top,
                  2916 | top, 2920 | top}},
      {"Kelderm", {2648 | top, 0, 0, 0, 0, 0, 32768, 2896, 512, (2888 | top) >> 8 & 0xFF, 0, 1, 2908 | top, 2912 | top,
                   2916 | top, 2920 | top}},
      {"Deverel", {0, 2724 | top, 256, 102, 2672 | top, 2676 | top, 32768, 0x1FE * 256, 0, 0, 0, 1, 0, 2920 | top,
                   2924 | top, 2928 | top}},
  };
  Compiler compiler;
  for (const auto& c : cases) {
    TargetInfo target{12, VTC_ARCH_ZORIL, 0};
    while (strcmp(vtcGetChip(&target), c.chip)) ++target.chip;
    Binary binary(target);
    EXPECT_EQ(vtcInsertKernelStatistics(compiler, binary), VTC_ELF_ERROR);  // no ISA
    for (size_t size : {2931, 2932, 5000}) {
      const std::string isa = isaImage(size);
      ASSERT_EQ(vtcInsertSection(compiler, binary, isa.data(), isa.size(), VTC_SEC_ISA), VTC_SUCCESS);
      EXPECT_EQ(vtcInsertKernelStatistics(compiler, binary), size < 2932 ? VTC_ELF_ERROR : VTC_SUCCESS);
    }
    EXPECT_EQ(binary.section(compiler, VTC_SEC_KERNEL_STATS), std::string((const char*)c.words, 64)) << c.chip;
    EXPECT_EQ(binary.symbol(compiler, VTC_SEC_KERNEL_STATS, "__HSAIL__kernel_statistics").size(), 64u);
  }
  Binary x86("x86", "Generic");
  ASSERT_EQ(vtcInsertSection(compiler, x86, "code", 4, VTC_SEC_ISA), VTC_SUCCESS);
  EXPECT_EQ(vtcInsertKernelStatistics(compiler, x86), VTC_SUCCESS);
  EXPECT_EQ(x86.section(compiler, VTC_SEC_KERNEL_STATS), "");
}

TEST(Dump, ShowsHeaderSectionsAndItems) {
  Compiler compiler;
  Binary binary(TargetInfo{12, VTC_ARCH_ZORIL64, 15});
  vtcInsertSymbol(compiler, binary, "code", 4, VTC_SEC_ISA, "__ISA_f_binary");
  testing::internal::CaptureStdout();
  vtcDumpBinary(binary);
  const std::string dump = testing::internal::GetCapturedStdout();
  size_t at = 0;
  for (const char* expected :
       {" Status: Ok Elf: ", " Version: 4 shstrtab: 1 strtab: 2\n", " Class: 2 Command: ELF_C_RDWR FD: -1 Kind: 3 ",
        " SectionCount: 5 String table index: 2\n", " Magic: 127 69 76 70 2 1 1 0 ", "\n\tMachine: 16725\n",
        "\n\tFlags: ELF_F_LAYOUT ELF_F_DIRTY unk4unk8\n", "SHeader:              1 SHT_STRTAB 0 ",
        " SHT_PROGBITS 0 ", " ELF_F_DIRTY unk4\n", "\n4:", "SData #:", "0) \n", "0) .shstrtab\n", "0) .text\n", "0) \n",
        "0) __ISA_f_binary\n", "   ELF_T_SYM           1", " 1 2 0 4 0 4 0x", "      __ISA_f_binary\n"}) {
    size_t found = dump.find(expected, at);
    ASSERT_NE(found, std::string::npos) << "missing: " << expected << "\n" << dump.substr(at);
    at = found + strlen(expected) - (expected[strlen(expected) - 1] == '\n');
  }
}

}  // namespace
