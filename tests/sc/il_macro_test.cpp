// Macros are expanded through the export table; what comes out is compared with the translation of the text
// that one would write by hand.
#include <gtest/gtest.h>

#include <random>

#include "il_translation.h"
#include "random_cases.h"

namespace {

struct MacroExpansion {
  SCExpandResult result{-1, 0, nullptr, 0};
  std::vector<uint32_t> words;

  explicit MacroExpansion(const std::vector<uint32_t>& program, bool hasMemory = true) {
    SCExportTable table;
    SCGetExportFunctions(&table);
    const auto allocate = hasMemory ? [](void*, uint32_t size) { return calloc(1, size); }
                                    : [](void*, uint32_t) -> void* { return nullptr; };
    table.SCExpandIlMacros(nullptr, program.data(), program.size(), allocate, 0, &result);
    words.assign(result.il, result.il + result.size / 4);
    free(result.il);
  }
};

std::vector<uint32_t> translate(const std::string& text) {
  IlTranslation translation(text);
  EXPECT_TRUE(translation.good) << translation.messages << text;
  return translation.words;
}

const std::string kMain = "il_cs_2_0\n", kEnd = "endmain\nend\n";
const std::string kAdd = "mdef(1)_out(1)_in(2)\nadd r9, in0, in1_neg(x)\nmov out0.x___, r9\nmend\n";
const std::string kOutlined =
    "mdef(2)_out(1)_in(1)_outline\ndcl_literal l3, 1, 2, 3, 4\niadd out0, in0, l3\nmend\n";

TEST(IlMacros, Expansion) {
  const struct {
    const char* what;
    std::string text, expected;
  } cases[] = {
      {"never called", kAdd + kMain + "mov r0, r1\nend\n", kMain + "mov r0, r1\n" + kEnd},
      {"inlined twice, each with its own registers",
       kAdd + kMain + "mcall(1)(r2),(r0, r1.x)\nmcall(1)(r3.x___),(r2, r2)\nend\n",
       kMain +
           "mov r4, r0\nmov r5, r1.x\nadd r7, r4, r5_neg(x)\nmov r6.x___, r7\nmov r2, r6\n"
           "mov r8, r2\nmov r9, r2\nadd r11, r8, r9_neg(x)\nmov r10.x___, r11\nmov r3.x___, r10\n" +
           kEnd},
      {"a macro calls one that is defined behind it; indexes are renamed too",
       "mdef(7)_out(1)_in(1)\nmov r2, x1[r5.x+3]\nmcall(1)(out0),(r2, in0)\nmend\n" + kAdd + kMain +
           "mcall(7)(r0),(r0)\nend\n",
       kMain +
           "mov r1, r0\nmov r3, x1[r4.x+3]\nmov r5, r3\nmov r6, r1\nadd r8, r5, r6_neg(x)\nmov r7.x___, r8\n"
           "mov r2, r7\nmov r0, r2\n" +
           kEnd},
      {"outlined: one function, and calls",
       kOutlined + kMain + "dcl_literal l0, 9, 9, 9, 9\nmcall(2)(r0),(r1)\nmcall(2)(r1),(r0)\nendmain\nend\n",
       kMain + "dcl_literal l0, 9, 9, 9, 9\nmov r2, r1\ncall 1\nmov r0, r3\nmov r2, r0\ncall 1\nmov r1, "
               "r3\nendmain\n"
               "func 1\ndcl_literal l1, 1, 2, 3, 4\niadd r3, r2, l1\nret_dyn\nendfunc\nend\n"},
      {"outlined and never called", kOutlined + kMain + "end\n",
       kMain + "endmain\nfunc 1\ndcl_literal l0, 1, 2, 3, 4\niadd r1, r0, l0\nret_dyn\nendfunc\nend\n"},
      {"functions are inlined, unless they return early",
       kAdd + kMain +
           "call 5\ncall 6\ncall 7\ncall 8\nendmain\nfunc 5\nmov r0, r1\nret_dyn\nendfunc\n"
           "func 6\nif_logicalnz r0\nret_dyn\nendif\nret_dyn\nendfunc\n"
           "func 7\nif_logicalnz r0\nret\nendif\nret\nendfunc\n"
           "func 8\nret_logicalz r0\nret\nendfunc\nend\n",
       kMain + "mov r0, r1\ncall 6\ncall 7\ncall 8\nendmain\nfunc 5\nmov r0, r1\nret_dyn\nendfunc\n"
               "func 6\nif_logicalnz r0\nret_dyn\nendif\nret_dyn\nendfunc\n"
               "func 7\nif_logicalnz r0\nret\nendif\nret\nendfunc\nfunc 8\nret_logicalz r0\nret\nendfunc\nend\n"},
      {"labels are renamed where the code stands more than once, but for those of the caller",
       "mdef(1)_out(0)_in(0)\nbranch_logicalz r0.x, 0\nbranch 5\nlabel 0\nmend\n" + kMain +
           "mcall(1)(),()\ncall 2\ncall 2\nlabel 5\nendmain\nfunc 2\nbranch 5\nlabel 5\nret\nendfunc\nend\n",
       kMain + "branch_logicalz r0.x, 1\nbranch 5\nlabel 1\nbranch 2\nlabel 2\nbranch 3\nlabel 3\nlabel 5\nendmain\n"
               "func 2\nbranch 5\nlabel 5\nret\nendfunc\nend\n"},
      {"an arena's atomics have no extended word",
       kAdd + kMain + "dcl_arena_uav_id(3)\nuav_add_id(3)_arena r0, r1\nmcall(1)(r0),(r0, r0)\nend\n",
       kMain +
           "dcl_arena_uav_id(3)\nuav_add_id(3)_arena r0, r1\nmov r2, r0\nmov r3, r0\nadd r5, r2, r3_neg(x)\n"
           "mov r4.x___, r5\nmov r0, r4\n" +
           kEnd},
      {"a macro may declare the arena itself",
       kAdd + kMain +
           "mcall(2)(),()\nendmain\n"
           "mdef(2)_out(0)_in(0)_outline\ndcl_arena_uav_id(8)\nuav_add_id(8)_arena r0, r1\nmend\nend\n",
       kMain + "call 1\nendmain\nfunc 1\ndcl_arena_uav_id(8)\nuav_add_id(8)_arena r0, "
               "r1\nret_dyn\nendfunc\nend\n"},
  };
  for (const auto& c : cases) {
    const MacroExpansion expansion(translate(c.text));
    EXPECT_EQ(expansion.result.status, 0) << c.what;
    EXPECT_EQ(hexWords(expansion.words), hexWords(translate(c.expected))) << c.what;
  }
}

TEST(IlMacros, Failures) {
  const std::string itself = "mdef(1)_out(0)_in(0)\nmcall(1)(),()\nmend\n";
  std::string doublings;
  for (int i = 1; i < 60; i++) {
    const std::string next = "mcall(" + std::to_string(i + 1) + ")(),()\n";
    doublings += "mdef(" + std::to_string(i) + ")_out(0)_in(0)\n" + next + next + "mend\n";
  }
  const struct {
    std::string text;
    int status, detail;
  } cases[] = {
      {kAdd + kMain + "mcall(9)(r0),(r1)\nend\n", 2, 9},
      {kAdd + kMain + "mcall(1)(r0),(r1)\nend\n", 3, 1},
      {"mdef(4)_out(0)_in(0)\nmcall(9)(),()\nmend\n" + kMain + "mcall(4)(),(r1)\nend\n", 2, 9},
      {kAdd + kMain + "wakeup\nend\n", 5, 0},
      {itself + kMain + "mcall(1)(),()\nend\n", 5, 0},
      {doublings + "mdef(60)_out(0)_in(0)\nmend\n" + kMain + "mcall(1)(),()\nend\n", 5, 0},
      {kAdd + kMain + "call 1\nendmain\nfunc 1\ncall 1\nret\nendfunc\nend\n", 5, 0},
      {kAdd, 5, 0},
  };
  for (const auto& c : cases) {
    const MacroExpansion expansion(translate(c.text));
    EXPECT_EQ(expansion.result.status, c.status) << c.text.substr(0, 200);
    EXPECT_EQ(expansion.result.detail, c.detail) << c.text.substr(0, 200);
  }
  const MacroExpansion noMemory(translate(kAdd + kMain + "end\n"), false);
  EXPECT_EQ(noMemory.result.status, 4);
  EXPECT_EQ(noMemory.result.size, 0u);
}

// Registers from 65536 on take a word more.
TEST(IlMacros, ManyCallsHaveManyRegisters) {
  std::string calls;
  for (int i = 0; i < 20000; i++) calls += "mcall(1)(r0),(r0, r0)\n";
  const MacroExpansion expansion(translate(kAdd + kMain + calls + "end\n"));
  EXPECT_EQ(expansion.result.status, 0);
  const std::vector<uint32_t> last = translate("mov r0, r79999\n" + kEnd);
  EXPECT_EQ(hexWords({expansion.words.end() - last.size(), expansion.words.end()}), hexWords(last));
}

TEST(IlMacros, SurviveDamagedStreams) {
  const std::vector<uint32_t> good =
      translate(kAdd + kOutlined + kMain +
                "dcl_raw_uav_id(1)\nmcall(1)(r2),(r0, r1.x)\nmcall(2)(r0),(x1[r1.x+1])\ncall 5\nendmain\n"
                "func 5\nuav_raw_load_id(1) r0, r1\nret\nendfunc\nend\n");
  for (uint32_t seed : RandomCases(20000)) {
    std::mt19937 random(seed);
    std::vector<uint32_t> words(good.begin(), good.begin() + random() % (good.size() + 1));
    for (int i = random() % 4; i-- && !words.empty();) {
      uint32_t& word = words[random() % words.size()];
      word = random() % 2 ? random() : word ^ 1u << random() % 32;
    }
    MacroExpansion expansion(words);
  }
}

}  // namespace
