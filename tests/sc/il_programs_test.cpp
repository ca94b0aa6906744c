// IL programs, expanded to the old IR and run there.
#include "sc/core/retry.h"
#include "sc/decode/expansion.h"
#include "sc/decode/steps.h"
#include "sc/il_translation.h"
#include "sc/old_ir.h"
#include "sc/old_ir_runner.h"
#include "tools/gpu_kernel.h"

using namespace sc;

namespace {

struct Result {
  std::string error;
  std::vector<uint32_t> memory;      // UAV 0
  bool exact;
};

// After expansion, or after all steps that the level has before translation.
Result Execute(const std::vector<uint32_t>& words, int level = -1, uint32_t family = 4) {
  sctest::OldIr ir(family);
  if (level >= 0) ir.SetLevel(level);
  ir.compiler.retry->flags = 3;
  Result result;
  try {
    ILFunctionState state(words.data(), uint32_t(words.size()), &ir.compiler);
    ExpandILProgram(&state, &ir.compiler);
    if (level >= 0)
      for (const PipelineStep& step : ir.Steps()) step.run(&ir.compiler);
  } catch (const CompileAborted&) {
    result.error = "error " + std::to_string(ir.compiler.errorCode) + ": " + ir.client.printed;
    return result;
  }
  sctest::OldIrRunner runner(ir.cfg);
  runner.memory.resize(256);
  runner.lds.resize(256);
  result.error = runner.Run();
  result.exact = runner.exact;
  result.memory.resize(64);
  memcpy(result.memory.data(), runner.memory.data(), 256);
  return result;
}


using Dwords = std::vector<uint32_t>;
struct Arithmetic {
  const char* name;
  std::vector<Dwords> sources;
  Dwords result;
};
const Arithmetic kArithmetic[] = {
#include "sc/il_arithmetic.inc"
};

// The instruction with sources r1, r2 … and the given destination; it is stored.
std::vector<uint32_t> OneInstruction(const Arithmetic& row, uint32_t dst, uint32_t address = 0) {
  std::vector<uint32_t> words = {0, 0x30200, il::IL_dcl_raw_uav};
  const uint32_t r = il::registerTypeBits(reg::r), l = il::registerTypeBits(reg::l);
  auto literal = [&](uint32_t number, const Dwords& value) {
    words.insert(words.end(), {il::IL_dcl_literal, l | number});
    for (uint32_t c = 0; c < 4; ++c) words.push_back(value[c % value.size()]);
  };
  literal(0, {address});
  for (uint32_t i = 1; i <= row.sources.size(); ++i) {
    literal(i, row.sources[i - 1]);
    words.insert(words.end(), {il::IL_mov, r | i, l | i});
  }
  uint32_t opcode = 0;
  while (opcode < il::kOpcodeCount && il::opcodeRow(opcode).name != row.name) ++opcode;
  EXPECT_EQ(il::opcodeRow(opcode).srcs, row.sources.size()) << row.name;
  words.insert(words.end(), {opcode, r | dst});
  for (uint32_t i = 1; i <= row.sources.size(); ++i) words.push_back(r | i);
  const uint32_t hasMask = 1u << 22, mask = row.result.size() == 1 ? 1 : 5;
  words.insert(words.end(),
               {il::IL_uav_raw_store, il::registerTypeBits(47) | hasMask, mask, l, r | dst, il::IL_end});
  return words;
}

Result Execute(const std::string& text) {
  const IlTranslation il("il_cs_2_0\ndcl_raw_uav_id(0)\ndcl_literal l0, 0, 0, 0, 0\n" + text +
                         "\nuav_raw_store_id(0) mem0, l0.x, r0\nend\n");
  EXPECT_TRUE(il.good) << il.messages;
  return Execute(il.words);
}

}  // namespace

// … also when the destination is one of the sources, and when simplification computes them.
TEST(IlPrograms, Arithmetic) {
  for (const Arithmetic& row : kArithmetic)
    for (uint32_t dst = 0; dst <= row.sources.size(); ++dst)
      for (int level : {-1, 0, 2}) {
        const Result result = Execute(OneInstruction(row, dst), level);
        EXPECT_EQ("", result.error) << row.name;
        Dwords got(result.memory.begin(), result.memory.begin() + row.result.size());
        EXPECT_EQ(row.result, got) << row.name << " into r" << dst << " level " << level;
      }
}

// … and as machine code of each GPU family.
TEST(IlPrograms, ArithmeticOnGpus) {
  constexpr uint32_t kFirstBuffer = 0x1000;
  for (const Arithmetic& row : kArithmetic)
    for (uint32_t family = 1; family <= 7; ++family) {
      const std::string where = std::string(row.name) + " on family " + std::to_string(family);
      std::vector<Argument> memory = {Argument("u32[4]:0")};
      try {
        GpuKernel kernel(family, OneInstruction(row, 1, kFirstBuffer), "-O0");
        kernel.run(memory, {1, 1, 1}, {1, 1, 1});
      } catch (const std::exception& problem) {
        ADD_FAILURE() << where << ": " << problem.what();
        continue;
      }
      const uint32_t* words = reinterpret_cast<const uint32_t*>(memory[0].data.get());
      EXPECT_EQ(row.result, Dwords(words, words + row.result.size())) << where;
    }
}

// An instruction finds its sources as they were, also where it writes one of them, and puts the same into a private array
// as into a register. The destination's other channels stay.
TEST(IlPrograms, DestinationsOfAllKinds) {
  constexpr uint32_t kMask = 1u << 22, kImmediate = 1u << 26, kRotated = 0x0321;  // yzwx
  const uint32_t r = il::registerTypeBits(reg::r), l = il::registerTypeBits(reg::l), x = il::registerTypeBits(reg::x);
  enum Form { Plain, OwnSource, Array };
  const Dwords kValues[][4] = {{{0x3FC00000, 0xC0100000, 0x40400000, 0x3F000000},
                                {0x40000000, 0x3E800000, 0xBF800000, 0x40A00000},
                                {0xC0400000, 0x3F800000, 0x40C00000, 0xBF000000},
                                {0x41200000, 0xBF800000, 0x3F400000, 0x40000000}},
                               {{7, 0xFFFFFFF9, 1, 2}, {3, 5, 0xFFFFFFFE, 2}, {0, 1, 0x12345678, 9}, {1, 0, 3, 2}}};
  uint32_t compared = 0;
  for (uint32_t opcode = 1; opcode < il::kOpcodeCount; ++opcode) {
    const il::OpcodeRow& row = il::opcodeRow(opcode);
    if (row.dsts != 1 || !row.srcs || row.srcs > 4) continue;
    for (const auto& values : kValues) {
      auto run = [&](Form form, uint32_t source) {
        std::vector<uint32_t> words = {0,
                                       0x30200,
                                       il::IL_dcl_raw_uav,
                                       il::IL_dcl_wavesize | 64 << 16,
                                       il::IL_dcl_indexed_temp_array,
                                       x | kImmediate,
                                       4};
        for (uint32_t i = 0; i < 4; ++i) {
          words.insert(words.end(), {il::IL_dcl_literal, l | i});
          words.insert(words.end(), values[i].begin(), values[i].end());
          words.insert(words.end(), {il::IL_mov, r | (1 + i), l | i});
        }
        words.insert(words.end(), {il::IL_dcl_literal, l | 4, 0, 0, 0, 0, il::IL_mov, r | 9, r | (1 + source)});
        words.insert(words.end(), {il::IL_mov, x | kImmediate, 2, r | (1 + source), opcode});
        if (form == Array) words.insert(words.end(), {x | kImmediate, 2});
        else words.push_back(r | (form == OwnSource ? 1 + source : 9));
        for (uint32_t i = 0; i < row.srcs; ++i)
          words.insert(words.end(), {r | kMask | (1 + i), i == source ? kRotated : uint32_t(ILOperand::kIdentity)});
        if (form == Array) words.insert(words.end(), {il::IL_mov, r | 9, x | kImmediate, 2});
        words.insert(words.end(), {il::IL_uav_raw_store, il::registerTypeBits(47), l | 4,
                                   r | (form == OwnSource ? 1 + source : 9), il::IL_end});
        return Execute(words);
      };
      for (uint32_t source = 0; source < row.srcs; ++source) {
        const Result plain = run(Plain, source);
        if (!plain.error.empty()) continue;  // of other chips, or of several lanes
        ++compared;
        for (Form form : {OwnSource, Array}) {
          const Result other = run(form, source);
          EXPECT_EQ("", other.error) << row.name;
          EXPECT_EQ(Dwords(&plain.memory[0], &plain.memory[4]), Dwords(&other.memory[0], &other.memory[4]))
              << row.name << (form == Array ? " into an array" : " into source ") << source;
        }
      }
    }
  }
  EXPECT_GT(compared, 500u);
}

TEST(IlPrograms, ResultModifiers) {
  const std::string halves = "dcl_literal l1, 0x4200, 0x3800, 0xC200, 0x3C00\nmov r1, l1\n",  // 3.0, 0.5, -3.0, 1.0
      floats = "dcl_literal l1, 0x40400000, 0x3F000000, 0xC0400000, 0x3F800000\nmov r1, l1\n",
                    doubles = "dcl_literal l1, 0, 0x40080000, 0, 0x3FE00000\nmov r1, l1\n";  // 3.0, 0.5
  const struct {
    std::string text;
    Dwords result;
  } cases[] = {
      {halves + "f16sub_sat r0, r1, r1.y", {0x3C00, 0, 0, 0x3800}},
      {halves + "f16sub_x2 r0, r1, r1.y", {0x4500, 0, 0xC700, 0x3C00}},
      {halves + "f16sub_d4 r0, r1, r1.y", {0x3900, 0, 0xBB00, 0x3000}},
      {floats + "sub_sat r0, r1, r1.y", {0x3F800000, 0, 0, 0x3F000000}},
      {floats + "sub_x4 r0, r1, r1.y", {0x41200000, 0, 0xC1600000, 0x40000000}},
      {doubles + "dsub_sat r0, r1.xyxy, r1.zwzw", {0, 0x3FF00000, 0, 0x3FF00000}},
      {doubles + "dsub_x8 r0, r1.xyxy, r1.zwzw", {0, 0x40340000, 0, 0x40340000}},
      {floats + "mov r0, l1\ncrs_x2 r0, r1, r1", {0, 0, 0, 0x3F800000}},
      {floats + "mov r0, l1\nmov r0._01_, r1.x", {0x40400000, 0, 0x3F800000, 0x3F800000}},
      {floats + "mov r0, l1\ncmov_x2 r0, r1.yyxx, l0", {0, 0, 0, 0}},
      {floats + "mov r0, l1\ncmov_x2 r0, l0, l0", {0x40C00000, 0x3F800000, 0xC0C00000, 0x40000000}},
  };
  for (const auto& c : cases) {
    const Result result = Execute(c.text);
    EXPECT_EQ("", result.error) << c.text;
    EXPECT_EQ(c.result, Dwords(&result.memory[0], &result.memory[4])) << c.text;
  }
}
