// Which private arrays become registers, element by element or as a whole, and what the others still cost.
#include <gtest/gtest.h>

#include "sc/judge.h"
#include "tools/gpu_kernel.h"

namespace {

constexpr const char* kOnlyElements[] = {"keep private memory in registers"};
constexpr const char* kOnlyArrays[] = {"refine private memory", "reuse what private memory holds"};

struct Result {
  std::vector<uint32_t> words;            // one a lane
  uint64_t accesses;                      // to private memory, of a wave
  uint32_t dwords, wavesAtOnce;
};

// Runs 64 lanes. r0.x is the lane's number, r1.x the argument, and r9.x in the end the result.
Result Compute(uint32_t family, const std::string& body, uint32_t argument, const sctest::StepNames& without = {}) {
  const std::string il = "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_cb cb1[2]\n"
                         "dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)\n"
                         "dcl_literal l0, 0, 1, 2, 4\ndcl_literal l1, 3, 5, 7, 0xFFFFFFFF\n"
                         "mov r0.x, vAbsTidFlat.x\nmov r1.x, cb1[1].x\nmov r9.x, l0.x\n" + body +
                         "imad r10.x, r0.x, l0.w, cb1[0].x\nuav_raw_store_id(11) mem0.x, r10.x, r9.x\nendmain\nend\n";
  std::vector<Argument> arguments = {Argument("u32[64]:0"), Argument("u32:" + std::to_string(argument))};
  const sctest::Steps steps = sctest::StepsWithout(without);
  GpuKernel kernel(family, il, "-O2", {}, steps.data());
  kernel.run(arguments, {64, 1, 1}, {64, 1, 1});
  const uint32_t* words = reinterpret_cast<const uint32_t*>(arguments[0].data.get());
  EXPECT_EQ(kernel.output().ScratchSize != 0, kernel.output().COMPUTE_PGM_RSRC2 & 1);
  return {{words, words + 64}, kernel.counts.privateMemory, kernel.output().ScratchSize, kernel.wavesAtOnce()};
}

template <size_t n>
sctest::StepNames Names(const char* const (&names)[n]) { return {std::begin(names), std::end(names)}; }

std::string N(uint32_t n) { return std::to_string(n); }
std::string Literal(uint32_t id, uint32_t value) { return "dcl_literal l" + N(id) + ", " + N(value) + ", 0, 0, 0\n"; }

// Runs `round` as often as the argument says.
std::string Loop(const std::string& round) {
  return "whileloop\nbreak_logicalz r1.x\n" + round + "iadd r1.x, r1.x, l1.w\nendloop\n";
}

}  // namespace

// A loop that changes many elements would need as many registers all the time.
TEST(PrivateMemory, LoopsKeepUpTo99ElementsInRegisters) {
  for (uint32_t count : {99u, 100u}) {
    std::string body = "dcl_indexed_temp_array x0[" + N(count) + "]\n", round, sum;
    for (uint32_t i = 0; i < count; ++i) {
      const std::string element = "x0[" + N(i) + "].x";
      body += Literal(100 + i, i) + "mov " + element + ", l" + N(100 + i) + ".x\n";
      round += "iadd " + element + ", " + element + ", l" + N(100 + i) + ".x\n";
      sum += "iadd r9.x, r9.x, " + element + "\n";
    }
    // Nobody knows which element is stored last, so the array is one of memory outside of the loop.
    body += "iand r2.x, r0.x, l0.y\nmov x0[r2.x].x, l0.x\n";
    const Result result = Compute(2, body + Loop(round) + sum, 10, Names(kOnlyElements));
    EXPECT_EQ(count * (count - 1) / 2 * 11, result.words[0]);
    EXPECT_EQ(count * (count - 1) / 2 * 11 - 1, result.words[1]);
    if (count == 99) EXPECT_LE(result.accesses, 3 * 99u + 1);
    else EXPECT_GT(result.accesses, 2 * 10 * 100u);
  }
}
