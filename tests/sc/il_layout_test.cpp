// The tables of the IL agree with each other, and token streams are walked as they are written.
#include <gtest/gtest.h>
#include <map>
#include <set>
#include <vector>
#include "sc/il/layout.h"

using namespace sc::il;

namespace {

struct Operands { uint32_t dsts, srcs, data; };

// What the token class of an opcode word promises to the parser.
const std::map<int, Operands> kPromised = {
    {OPCODE00, {0, 0, 0}},   {OPCODE01, {0, 1, 0}},   {OPCODE02, {0, 2, 0}},   {OPCODE03, {0, 3, 0}},
    {OPCODE04, {0, 4, 0}},   {OPCODE10, {1, 0, 0}},   {OPCODE11, {1, 1, 0}},   {OPCODE12, {1, 2, 0}},
    {OPCODE13, {1, 3, 0}},   {OPCODE14, {1, 4, 0}},   {OPCODE00L, {0, 0, 1}},  {OPCODE01L, {0, 1, 1}},
    {OPCODE00INT, {0, 0, 0}}, {OPCODE00FMT4, {0, 0, 1}}, {IOOPCODE10, {1, 0, 0}}, {IOOPCODE11, {1, 1, 0}},
    {IOOPCODE12, {1, 2, 0}}, {IOOPCODE13, {1, 3, 0}}, {IOOPCODE14, {1, 4, 0}}, {IOOPCODE15, {1, 5, 0}},
    {IOOPCODE16, {1, 6, 0}}, {IOOPCODE17, {1, 7, 0}}};

TEST(IlTables, EveryOpcodeWordHasTheOperandsOfItsClass) {
  std::set<int> checked;
  for (const OpcodeWord& word : xlt_opcode_table) {
    auto promised = kPromised.find(word.parser_class);
    if (promised == kPromised.end()) continue;
    const uint32_t stream[16] = {word.il_token};
    InstructionLayout layout;
    ASSERT_TRUE(ReadLayout(stream, stream + 16, false, layout)) << word.name;
    EXPECT_EQ(layout.dsts, promised->second.dsts) << word.name;
    EXPECT_EQ(layout.srcs, promised->second.srcs) << word.name;
    EXPECT_EQ(layout.data, promised->second.data) << word.name;
    checked.insert(word.parser_class);
  }
  EXPECT_EQ(checked.size(), kPromised.size());
}

TEST(IlTables, Opcodes) {
  EXPECT_EQ(GetOpcodeRow(0xac).name, "iand");
  EXPECT_TRUE(IsUavOpcode(0x100000e0));
  EXPECT_FALSE(IsUavOpcode(0xe7));
  EXPECT_FALSE(IsFetch4Opcode(0x3aa));
  EXPECT_TRUE(IsPackedFetchOpcode(0x3aa));
}

TEST(IlLayout, FindsTheEndOfAnInstructionAndRefusesToReadPastTheStream) {
  const struct { const char* what; std::vector<uint32_t> words; bool arena; } cases[] = {
      {"mov r0.x___, r1", {0x47, 0x440000, 1, 0x40001}, false},
      {"mov r70000, r0", {0x47, 0x80041170, 1, 0x40000}, false},
      {"mov r0, cb0[r1.x+2]", {0x47, 0x40000, 0x51f0000, 0x440001, 0, 2}, false},
      {"mov r0, cb[1][a0.x+2]", {0x47, 0x40000, 0x21f0001, 0x9f0002, 0}, false},
      {"sample_ext with id words", {0xb0000088, 0x60000, 2, 0x010101, 300, 20, 0x40000, 0x40001, 0x40002, 0x40003}, false},
      {"uav_add with 64-bit data", {0x800300e9, 0x1000, 0x40000, 0x40001}, false},
      {"uav_add on an arena", {0x800300e9, 0x40000, 0x40001}, true},
      {"dcl_cb with its data", {0x80000076, 3, 1, 2, 3}, false},
      {"dcl_interface_ptr", {0x13b, 1, 2, 2, 8, 9}, false},
      {"mcall(1)(r0),(r1,r2)", {0x1015b, 0x10002, 0x40000, 0x40001, 0x40002}, false},
      {"comment", {0x0f, 2, 0x3b3b3b3b, 0}, false},
  };
  for (const auto& c : cases) {
    std::vector<uint32_t> words = c.words;
    words.push_back(0x2b);
    const uint32_t* end = words.data() + words.size();
    EXPECT_EQ(SkipInstruction(words.data(), end, c.arena), end - 1) << c.what;
    for (size_t length = 0; length < c.words.size(); ++length) {
      const std::vector<uint32_t> cut(c.words.begin(), c.words.begin() + length);
      EXPECT_EQ(SkipInstruction(cut.data(), cut.data() + length, c.arena), nullptr) << c.what << ", " << length;
    }
  }
  const std::vector<uint32_t> nested(1000, 0x1040000);      // an index inside an index inside ...
  EXPECT_EQ(SkipOperand(nested.data(), nested.data() + nested.size()), nullptr);
}

}  // namespace
