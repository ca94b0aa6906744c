// Random arithmetic on floats that rules are wary of: no step may change a bit, and machine code must give the same.
#include <random>

#include "sc/old_ir.h"
#include "sc/old_ir_runner.h"
#include "sc/oldir/text.h"
#include "sc/oldir/verify.h"
#include "tools/gpu_kernel.h"

using namespace sc;

namespace {

constexpr uint32_t kRegisters = 5, kWords = 4 * kRegisters;
constexpr uint32_t kSpecial[] = {0,          0x80000000, 0x3F800000, 0xBF800000, 0x3F000000, 0x40000000, 0xC0800000, 0x3E800000,
                                 0x00000001, 0x807FFFFF, 0x00800000, 0x80800000, 0x7F7FFFFF, 0x7F800000, 0xFF800000, 0x7FC00001,
                                 0xFFC00002, 0x40490FDB, 0xBEAAAAAB, 0x4B000001};

std::string Hex(uint32_t value) {
  char text[12];
  sprintf(text, "0x%08X", value);
  return text;
}

struct Program {
  std::string text;
  std::vector<uint32_t> memory;      // the registers' first values; the last ones go there, too

  // The buffer lies at `address`.
  Program(uint32_t seed, uint32_t address) {
    std::mt19937 random(seed);
    auto pick = [&](uint32_t count) { return uint32_t(random() % count); };
    const std::string channels = "xyzw";
    for (uint32_t i = 0; i < kWords; ++i) memory.push_back(kSpecial[pick(std::size(kSpecial))]);
    text = "il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_raw_uav_id(0)\n";
    for (uint32_t i = 0; i < 4; ++i) {
      text += "dcl_literal l" + std::to_string(i);
      for (uint32_t c = 0; c < 4; ++c) text += ", " + Hex(kSpecial[i < 2 ? 4 * i + c : pick(std::size(kSpecial))]);
      text += "\n";
    }
    auto place = [&](uint32_t i) { return "dcl_literal l" + std::to_string(10 + i) + ", " + std::to_string(address + 16 * i) + ", 0, 0, 0\n"; };
    for (uint32_t i = 0; i < kRegisters; ++i) text += place(i);
    for (uint32_t i = 0; i < kRegisters; ++i)
      text += "uav_raw_load_id(0) r" + std::to_string(i) + ", l" + std::to_string(10 + i) + ".x\n";

    auto source = [&] {
      std::string name = pick(3) ? "r" + std::to_string(pick(kRegisters)) : "l" + std::to_string(pick(4));
      name += ".";
      const char all = channels[pick(4)];                    // often the same in all: rules want that
      for (int c = 0; c < 4; ++c) name += pick(4) ? all : channels[pick(4)];
      if (!pick(5)) name += "_abs";
      if (!pick(5)) name += "_neg(xyzw)";
      return name;
    };
    const struct {
      const char* name;
      int sources;
    } kOps[] = {{"add", 2}, {"mul", 2}, {"mul_ieee", 2}, {"mul_ieee", 2}, {"mad", 3}, {"mad_ieee", 3}, {"fma", 3}, {"max", 2}, {"min", 2},
                {"max_ieee", 2}, {"min_ieee", 2}, {"itof", 1}, {"utof", 1}, {"flr", 1}, {"ge", 2}, {"lt", 2}, {"eq", 2}, {"ne", 2},
                {"cmov_logical", 3}, {"mov", 1}};
    uint32_t open = 0;
    for (uint32_t left = 30; left; --left) {
      if (!pick(8)) {
        text += "if_logicalnz r" + std::to_string(pick(kRegisters)) + "." + channels[pick(4)] + "\n", ++open;
      } else if (open && !pick(4)) {
        text += "endif\n", --open;
      }
      const auto& op = kOps[pick(std::size(kOps))];
      const bool isFloat = op.sources > 1 && op.name[1] != 'e' && op.name[1] != 't' && op.name[0] != 'c' && op.name[0] != 'e' && op.name[0] != 'n';
      const std::string same = source();
      text += op.name + std::string(isFloat && !pick(6) ? "_sat" : isFloat && !pick(8) ? "_x2" : "") + " r" + std::to_string(pick(kRegisters)) + ".";
      const uint32_t mask = 1 + pick(15);
      for (uint32_t c = 0; c < 4; ++c) text += mask >> c & 1 ? channels[c] : '_';
      for (int i = 0; i < op.sources; ++i) text += ", " + (pick(3) ? source() : same);
      text += "\n";
    }
    while (open--) text += "endif\n";
    for (uint32_t i = 0; i < kRegisters; ++i)
      text += "uav_raw_store_id(0) mem0, l" + std::to_string(10 + i) + ".x, r" + std::to_string(i) + "\n";
    text += "endmain\nend\n";
  }
};

std::vector<uint32_t> Execute(IRCFG* cfg, const std::vector<uint32_t>& memory, std::string* error) {
  sctest::OldIrRunner runner(cfg);
  runner.memory.resize(4 * kWords);
  memcpy(runner.memory.data(), memory.data(), 4 * kWords);
  *error = runner.Run();
  std::vector<uint32_t> words(kWords);
  memcpy(words.data(), runner.memory.data(), 4 * kWords);
  return words;
}

}  // namespace

TEST(IlPrograms, RandomFloats) {
  const uint32_t first = getenv("SEED") ? atoi(getenv("SEED")) : 0, programs = getenv("N") ? atoi(getenv("N")) : 400;
  for (uint32_t seed = first; seed < first + programs; ++seed) {
    const Program program(seed, 0);
    sctest::OldIr ir(1 + seed % 7);
    ir.SetLevel(2);
    if (seed / 7 % 3 == 0) ir.compiler.switches.SetSwitch(Switch::KeepF32Denorms);
    ir.Expand(program.text);
    std::string error;
    const std::vector<uint32_t> expected = Execute(ir.cfg, program.memory, &error);
    ASSERT_EQ("", error) << program.text;
    for (const PipelineStep& step : ir.Steps()) {
      const std::string before = PrintOldIr(ir.cfg);
      step.run(&ir.compiler);
      ASSERT_EQ("", VerifyOldIr(ir.cfg)) << seed << " " << step.name;
      ASSERT_EQ(expected, Execute(ir.cfg, program.memory, &error)) << "seed " << seed << " " << step.name << " " << error << "\n"
                                                               << before << PrintOldIr(ir.cfg);
    }
  }
}

TEST(IlPrograms, RandomFloatsOnGpus) {
  constexpr uint32_t kFirstBuffer = 0x1000;
  const uint32_t first = getenv("SEED") ? atoi(getenv("SEED")) : 0, programs = getenv("N") ? atoi(getenv("N")) : 140;
  for (uint32_t seed = first; seed < first + programs; ++seed) {
    const Program program(seed, kFirstBuffer);
    std::vector<uint32_t> results[2];
    for (int optimises = 0; optimises < 2; ++optimises) {
      std::string words = "u32[" + std::to_string(kWords) + "]:";
      for (uint32_t i = 0; i < kWords; ++i) words += (i ? "," : "") + std::to_string(program.memory[i]);
      std::vector<Argument> arguments = {Argument(words.c_str())};
      try {
        GpuKernel kernel(1 + seed % 7, program.text, optimises ? "-O2" : "-O0");
        kernel.run(arguments, {1, 1, 1}, {1, 1, 1});
      } catch (const std::exception& problem) {
        ADD_FAILURE() << "seed " << seed << ": " << problem.what();
        break;
      }
      const uint32_t* result = reinterpret_cast<const uint32_t*>(arguments[0].data.get());
      for (uint32_t i = 0; i < kWords; ++i)          // of two NaNs, either may come out
        results[optimises].push_back((result[i] & 0x7FFFFFFF) > 0x7F800000 ? 0x7FC00000 : result[i]);
    }
    EXPECT_EQ(results[0], results[1]) << "seed " << seed << "\n" << program.text;
  }
}
