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
