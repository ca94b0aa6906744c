/*
 * Assembles debug lines into the bytes of a section and compares them with bytes written out by
 * hand, lowest byte first. The lines of a case go into one debug block behind a fixed program, so
 * that labels on code have known values. One test goes through directives, labels and expressions;
 * the other through the choice of section, the messages for unreadable lines and very deep
 * nesting.
 */
#include "gpu_backend/debug_sections.h"

#include <gtest/gtest.h>

#include "gpu_backend/il_program.h"

namespace {

// Section 0 of a program with two functions and these debug lines.
std::string assemble(const std::string& lines, unsigned section = 0) {
  // A comment behind func or endfunc counts as a line of its own. So the three lines of func 1
  // take five places, 3 to 7, and func 2 begins at 8 and ends before 14, the values that
  // .func_begin0 and .func_end0 get below.
  auto program = parseZorilProgram(
      "il_cs_2_0\ndcl\nendmain\n"                                            // lines 0 to 2
      "func 1 ;__OpenCL_foo_kernel\ncall 2\nendfunc ;__OpenCL_foo_kernel\n"  // 3 to 7
      "func 2 ;foo\nmov\nret\nendfunc ;foo\n"                                // 8 to 13
      ";DEBUGSTART\n" +
      lines + "\n;DEBUGEND\n");
  // Holds for the cases with unreadable debug lines too: those are reported when the section is
  // assembled, not by the parser.
  EXPECT_FALSE(program->parseError);
  return program->getDebugSectionAssembler().section(section);
}

std::string bytes(std::initializer_list<int> values) { return std::string(values.begin(), values.end()); }

}  // namespace

TEST(DebugSections, Directives) {
  // Values are cut to the width of their directive: 300 - 256 = 44. In .sleb128, 64 takes two
  // bytes, since bit 6 of the last byte is the sign.
  const struct {
    const char* lines;
    std::string expected;
  } cases[] = {
      {".byte\t300", bytes({44})},
      {".short\t-2", bytes({254, 255})},
      {".long\t-2", bytes({254, 255, 255, 255})},
      {".quad\t18446744073709551615", std::string(8, '\xff')},
      {".uleb128 0\n.uleb128 127\n.uleb128 128", bytes({0, 0x7f, 0x80, 1})},
      {".sleb128 -1\n.sleb128 64\n.sleb128 -129", bytes({0x7f, 0xc0, 0, 0xff, 0x7e})},
      {".ascii\t\"two  words ;\\302\\\\\\\"\\n\"", "two  words ;\302\\\"\n"},
      {".asciz\t\t\"a\\x41\"", bytes({'a', 0x41, 0, 0, 0, 0})},
      {".zero\t8\n.align 4\n; note\n;.align\t4", ""},
      // Labels, known before or after.
      {".byte 0\n;.a:\n.long ;.b\n;.b:\n.quad ;.a\n.offset;.a",
       bytes({0, 5, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0})},
      {".long ;.info_end-;.info_begin\n;.info_begin:\n.short 0\n;.info_end:", bytes({2, 0, 0, 0, 0, 0})},
      {".long 1-2+5", bytes({5, 0, 0, 0})},
      {".long (3-1)+(4", bytes({6, 0, 0, 0})},
      // Code: the kernel's name stands for the function behind it.
      {";.func_begin0: ; @__OpenCL_foo_kernel\n;.func_end0:\n.long ;.func_begin0\n.long ;.func_end0",
       bytes({8, 0, 0, 0, 14, 0, 0, 0})},
      {";.func_begin0: ; @foo\n.global@__OpenCL_foo_kernel\n.global@n:7\n.long n\n.long __OpenCL_foo_kernel",
       bytes({7, 0, 0, 0, 8, 0, 0, 0})},
  };
  for (const auto& c : cases) EXPECT_EQ(assemble(c.lines), c.expected) << c.lines;
}

TEST(DebugSections, SectionsAndErrors) {
  const std::string lines =
      ".byte 1\n.section .debug_str,\"MS\"\n.byte 2\n.section .other\n.byte 3\n.section x\n.byte 4";
  EXPECT_EQ(assemble(lines), "\1");
  // The bytes under .other and x are expected in section 9 as well, behind that of .debug_str.
  EXPECT_EQ(assemble(lines, 9), "\2\3\4");

  const struct {
    const char *lines, *message;
  } cases[] = {
      {".byte 1\n.word 2\n.byte 3", "Unknown Token: .word\n"},
      {".byte 1\n  \n.byte 3", "Token:  Value: \n"},
      {".byte 1\n.long ;.none", "Token: ;.none\n"},
      {".byte 1\n.long .debug_abbrev", ""},   // its beginning
  };
  for (const auto& c : cases) {
    testing::internal::CaptureStderr();
    // Only the first byte is compared: a line that can't be read must not cost what stands before
    // it.
    EXPECT_EQ(assemble(c.lines)[0], '\1');
    EXPECT_EQ(testing::internal::GetCapturedStderr(), c.message);
  }
  // Nesting has an end.
  EXPECT_EQ(assemble(".long +" + std::string(100000, '(')).size(), 4u);
}
