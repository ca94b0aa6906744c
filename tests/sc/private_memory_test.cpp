// Which private arrays become registers, element by element or as a whole, and what the others still cost.
#include <gtest/gtest.h>

#include "sc/families.h"
#include "sc/judge.h"
#include "tools/gpu_kernel.h"

namespace {

constexpr const char* kOnlyElements[] = {"keep private memory in registers"};
constexpr const char* kNone[] = {"refine private memory", "reuse what private memory holds",
                                 "keep private memory in registers"};
constexpr const char* kOnlyArrays[] = {"refine private memory", "reuse what private memory holds"};

struct Result {
  std::vector<uint32_t> words;  // one a lane
  uint64_t accesses;            // to private memory, of a wave
  uint64_t copies;              // between registers
  uint64_t alone;               // cycles
  uint32_t dwords, wavesAtOnce;
};

// Runs 64 lanes. r0.x is the lane's number, r1.x the argument, and r9.x in the end the result.
Result Compute(uint32_t family, const std::string& body, uint32_t argument, const sctest::StepNames& without = {},
               const char* options = "-O2", uint32_t selectLimit = 0, const char* option = nullptr) {
  const std::string il =
      "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_cb cb1[2]\n"
      "dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)\n"
      "dcl_literal l0, 0, 1, 2, 4\ndcl_literal l1, 3, 5, 7, 0xFFFFFFFF\n"
      "mov r0.x, vAbsTidFlat.x\nmov r1.x, cb1[1].x\nmov r9.x, l0.x\n" +
      body + "imad r10.x, r0.x, l0.w, cb1[0].x\nuav_raw_store_id(11) mem0.x, r10.x, r9.x\nendmain\nend\n";
  std::vector<Argument> arguments = {Argument("u32[64]:0"), Argument("u32:" + std::to_string(argument))};
  sctest::Steps steps = sctest::StepsWithout(without);
  // Clients may say in which arrays indexes are compared with those of all elements. In others, lanes take turns.
  const auto select = [](sc::Compiler* c) {
    const_cast<SCShaderDescription*>(c->description())->scratchSelectLimit = 16;
  };
  const auto takeTurns = [](sc::Compiler* c) {
    const_cast<SCShaderDescription*>(c->description())->scratchSelectLimit = 1;
  };
  if (selectLimit)
    steps.insert(steps.begin(), {"limit selects", [](sc::Compiler*) { return true; }, false,
                                 selectLimit == 1 ? +takeTurns : +select});
  sctest::NamedSwitches switches;
  if (option) switches.TurnOn(option);
  GpuKernel kernel(family, il, options, switches, steps.data());
  kernel.run(arguments, {64, 1, 1}, {64, 1, 1});
  const uint32_t* words = reinterpret_cast<const uint32_t*>(arguments[0].data.get());
  EXPECT_EQ(kernel.output().ScratchSize != 0, kernel.output().COMPUTE_PGM_RSRC2 & 1);
  return {{words, words + 64},
          kernel.counts.privateMemory,
          kernel.counts.copies,
          kernel.counts.alone,
          kernel.output().ScratchSize,
          kernel.wavesAtOnce()};
}

template <size_t n>
sctest::StepNames Names(const char* const (&names)[n]) {
  return {std::begin(names), std::end(names)};
}

std::string N(uint32_t n) { return std::to_string(n); }
std::string Literal(uint32_t id, uint32_t value) { return "dcl_literal l" + N(id) + ", " + N(value) + ", 0, 0, 0\n"; }

// Runs `round` as often as the argument says.
std::string Loop(const std::string& round) {
  return "whileloop\nbreak_logicalz r1.x\n" + round + "iadd r1.x, r1.x, l1.w\nendloop\n";
}

}  // namespace

// A loop that changes many elements would need as many registers all the time. One that it only reads needs one.
TEST(PrivateMemory, LoopsKeepUpTo99ElementsInRegisters) {
  for (uint32_t count : {99u, 100u}) {
    const std::string only = "x0[" + N(count) + "].x";
    std::string body = "dcl_indexed_temp_array x0[" + N(count + 1) + "]\nmov " + only + ", l0.x\n", sum;
    std::string round = "iadd r9.x, r9.x, " + only + "\n";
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
    else EXPECT_NEAR(2 * 11 * 100, result.accesses, 5);
  }
}

// The inner loop changes too many. In the outer one, a variable index keeps half of them in memory, but not the others.
TEST(PrivateMemory, ElementsAreInMemoryInAllLoopsAround) {
  std::string body = "dcl_indexed_temp_array x0[50]\ndcl_indexed_temp_array x1[50]\n", changes;
  for (uint32_t i = 0; i < 50; ++i)
    for (const std::string& element : {"x0[" + N(i) + "].x", "x1[" + N(i) + "].x"}) {
      body += "mov " + element + ", r1.x\n";
      changes += "iadd " + element + ", " + element + ", l0.y\n";
    }
  const std::string round = "iand r2.x, r0.x, l1.x\nmov x0[r2.x].x, r0.x\niadd x1[1].x, x1[1].x, l0.z\nmov r3.x, r1.x\n"
                            "whileloop\nbreak_logicalz r3.x\n" + changes + "iadd r3.x, r3.x, l1.w\nendloop\n";
  const std::string sum = "iadd r9.x, x1[1].x, x0[r2.x].x\n";
  const Result result = Compute(2, body + Loop(round) + sum, 3, Names(kOnlyElements));
  EXPECT_EQ(3 + 3 * 2 + 3 + 2 + 1 + 1, result.words[0]);
}

namespace {

// Fills rows of four words, all by constant indexes, and reads one word at `index`.
std::string Table(const std::string& name, uint32_t rows) {
  std::string text = "dcl_indexed_temp_array " + name + "[" + N(rows) + "]\n";
  for (uint32_t i = 0; i < rows; ++i)
    text += Literal(200 + i, 10 * i) + "mov " + name + "[" + N(i) + "], l" + N(200 + i) + ".x\n";
  return text;
}

}  // namespace

// Each case leaves its result in r9.x. r2.x is a place of the lane's own, r3.x one that all lanes share.
TEST(PrivateMemory, ArraysBecomeRegistersWhenTheyFitAndSaveTime) {
  const std::string fetches = [] {  // every fifth instruction loads from other memory
    std::string text = "mov r6.x, l0.x\n";
    for (uint32_t i = 0; i < 40; ++i)
      text +=
          "ishl r5.x, r3.x, l0.z\niadd r5.x, r5.x, r6.x\niand r5.x, r5.x, l0.w\niadd r5.x, r5.x, cb1[0].x\n"
          "uav_raw_load_id(11) r6.x, r5.x\n";
    return text + "iadd r9.x, r9.x, r6.x\n";
  }();
  std::string words = "dcl_typeless_uav_id(8)_stride(4)_length(256)_access(private)\n";
  for (uint32_t i = 0; i < 64; i += 4)
    words += Literal(100 + i, 4 * i) + "uav_raw_store_id(8) mem0, l" + N(100 + i) + ".x, l1\n";
  const struct {
    const char* name;
    std::string body;
    uint32_t accesses;  // to what stays in memory
  } cases[] = {
      {"8 words", Table("x0", 2) + "iand r2.x, r0.x, l0.y\nmov r9.x, x0[r2.x].y\n", 0},
      {"8 words beside 300",
       Table("x0", 2) + Table("x1", 75) +
           "mov r2.x, x1[r0.x].x\niand r2.x, r2.x, l0.y\n"
           "mov r9.x, x0[r2.x].y\n",
       301},
      {"64 words, each read by a lane", words + "ishl r2.x, r0.x, l0.z\nuav_raw_load_id(8) r9.x, r2.x\n", 65},
      {"a shared place", Table("x0", 16) + "mov r9.x, x0[r3.x].x\n", 0},
      {"a shared place, and other memory", Table("x0", 16) + fetches + "mov r8.x, x0[r3.x].x\niadd r9.x, r9.x, r8.x\n",
       65},
  };
  for (const auto& c : cases) {
    const std::string body = "mov r3.x, r1.x\n" + c.body;
    for (uint32_t family = 1; family <= kFamilyCount; ++family) {
      const Result result = Compute(family, body, 1, Names(kOnlyArrays));
      EXPECT_EQ(c.accesses, result.accesses) << c.name << " on family " << family << ", waves " << result.wavesAtOnce;
      EXPECT_EQ(c.accesses != 0, result.dwords != 0) << c.name << " on family " << family;
      const Result without = Compute(family, body, 1, Names(kNone));
      EXPECT_EQ(without.words, result.words) << c.name << " on family " << family;
      EXPECT_LE(result.alone, without.alone) << c.name << " on family " << family;
      EXPECT_EQ(without.words, Compute(family, body, 1, Names(kOnlyArrays), "-O2", true).words)
          << c.name << " on family " << family;
    }
  }
}

// Changes of elements copy nothing. The array is filled before, which needs fewer copies where elements change at once.
TEST(PrivateMemory, ElementsAreComputedWhereTheyLie) {
  std::string changes;
  for (const char* element : {"x0[0].x", "x0[1].y", "x0[2].z", "x0[3].w"})
    changes += std::string("iadd ") + element + ", " + element + ", r0.x\nixor r9.x, r9.x, " + element + "\n";
  const std::string read = "iand r3.x, r1.x, l1.x\nmov r8.x, x0[r3.x].w\niadd r9.x, r9.x, r8.x\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result result = Compute(family, Table("x0", 4) + changes + read, 3, Names(kOnlyArrays));
    EXPECT_EQ(Compute(family, Table("x0", 4) + changes + read, 3, Names(kNone)).words, result.words);
    EXPECT_LT(result.copies, Compute(family, Table("x0", 4) + read, 3, Names(kOnlyArrays)).copies) << family;
  }
}

// Both want M0 on older chips.
TEST(PrivateMemory, SharedIndexesStandBetweenAccessesToLocalMemory) {
  const std::string body = "dcl_lds_id(1) 256\n" + Table("x0", 4) +
                           "ishl r4.x, r0.x, l0.z\nlds_store_id(1) r4.x, r0.x\nmov r5.x, x0[r1.x].x\n"
                           "lds_load_id(1) r6.x, r4.x\niadd r5.x, r5.x, r6.x\nmov x0[r1.x].y, r5.x\n"
                           "lds_store_id(1) r4.x, r5.x\nlds_load_id(1) r7.x, r4.x\nmov r8.x, x0[r1.x].y\n"
                           "iadd r9.x, r7.x, r8.x\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result result = Compute(family, body, 3);
    EXPECT_EQ(0u, result.dwords);
    for (uint32_t lane = 0; lane < 64; ++lane) EXPECT_EQ(2 * (30 + lane), result.words[lane]) << "family " << family;
  }
}

// Else it is what costs less. An index that steps over elements has fewer to choose from.
TEST(PrivateMemory, ClientsMayWantSelects) {
  const std::string body = Table("x0", 8) +
                           "iand r2.x, r0.x, l1.z\nmov x0[r2.x].x, r0.x\niadd r2.x, r2.x, l0.y\n"
                           "iand r2.x, r2.x, l1.z\nmov r9.x, x0[r2.x].x\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Result loop = Compute(family, body, 0, Names(kOnlyArrays), "-O2", 1),
                 select = Compute(family, body, 0, Names(kOnlyArrays), "-O2", 16),
                 cheaper = Compute(family, body, 0, Names(kOnlyArrays));
    EXPECT_EQ(loop.words, select.words);
    EXPECT_EQ(select.alone, cheaper.alone);
    EXPECT_EQ(0u, select.dwords);
    EXPECT_LT(select.alone, loop.alone);
  }
}

// x0[3] = lane; if (lane & 1) x0[3] = 3: which of them it holds then is no question for memory.
TEST(PrivateMemory, ElementsAreKnownWhereWaysMeet) {
  const std::string body =
      "dcl_indexed_temp_array x0[8]\niand r2.x, r0.x, l1.z\nmov x0[r2.x].x, l0.w\nmov x0[3].x, r0.x\n"
      "iand r3.x, r0.x, l0.y\nif_logicalnz r3.x\nmov x0[3].x, l1.x\nendif\nmov r9.x, x0[3].x\n";
  const Result result = Compute(2, body, 1, Names(kOnlyElements));
  for (uint32_t lane = 0; lane < 64; ++lane) EXPECT_EQ(lane & 1 ? 3 : lane, result.words[lane]);
  EXPECT_EQ(0u, result.accesses);
}

// Many values that all lanes share fill the scalar registers. Some are left for the array's indexes.
TEST(PrivateMemory, IndexesHaveRegistersLeft) {
  std::string body = "dcl_indexed_temp_array x0[2]\nmov x0[0], l0.y\nmov x0[1], l1.x\n";
  std::string round = "iadd r3.x, r3.x, l1.w\niand r2.x, r0.x, l0.y\n";
  for (uint32_t i = 0; i < 3; ++i) round += "mov r8.x, x0[r2.x].y\niand r2.x, r8.x, l0.y\n";
  round += "mov r8.x, x0[r2.x].y\niadd r9.x, r9.x, r8.x\niadd r8.x, r8.x, r9.x\nmov x0[r2.x].y, r8.x\n";
  for (uint32_t i = 0; i < 90; ++i) {
    body += Literal(300 + i, 1001 + 2 * i) + "imul r" + N(100 + i) + ".x, r1.x, l" + N(300 + i) + ".x\n";
    round += "ixor r9.x, r9.x, r" + N(100 + i) + ".x\nimul r9.x, r9.x, l0.z\n";
  }
  body += "mov r3.x, l0.w\nwhileloop\nbreak_logicalz r3.x\n" + round + "endloop\n";
  EXPECT_EQ(0u, Compute(3, body, 1, {}, "-O2 -limit-scalar-registers=64").dwords);
}

// Who orders instructions for many waves at once counts what the array will take.
TEST(PrivateMemory, OrdersLeaveItRoom) {
  constexpr uint32_t kElements = 18, kLoads = 70, kSteps = 100;
  std::string body = "dcl_indexed_temp_array x0[" + N(kElements) + "]\n", loads, sum, round;
  body += Literal(2, 63);
  for (uint32_t i = 0; i < kLoads; ++i) {
    body += Literal(100 + i, i * i);
    loads += "ixor r2.x, r0.x, l" + N(100 + i) + ".x\niand r2.x, r2.x, l2.x\nimad r2.x, r2.x, l0.w, cb1[0].x\n"
             "uav_raw_load_id(11) r3.x, r2.x\nimad r9.x, r9.x, l1.x, r3.x\n";
  }
  for (uint32_t i = 0; i < kElements; ++i) sum += "mov x0[" + N(i) + "].x, r9.x\n";
  for (uint32_t i = 0; i < kSteps; ++i) round += "imad r9.x, r9.x, l1.x, l0.y\nixor r9.x, r9.x, r0.x\n";
  body += loads + sum + Loop("mov r9.x, x0[r1.x].x\n" + round + "mov x0[r1.x].x, r9.x\n");
  const Result plain = Compute(7, body, 17), ordered = Compute(7, body, 17, {}, "-O2 -fsc-live-sched");
  EXPECT_EQ(plain.words, ordered.words);
  EXPECT_EQ(0u, ordered.accesses);
  EXPECT_LE(ordered.alone, plain.alone * 1.01);
}

// Elements that nobody has written are zero if the client wants that, whichever they are.
TEST(PrivateMemory, UnwrittenElementsMayBeZero) {
  const std::string bodies[] = {"", "mov x0[r2.x].y, r0.x\n"};
  for (const std::string& body : bodies)
    for (uint32_t family = 1; family <= kFamilyCount; ++family) {
      const Result result =
          Compute(family, "dcl_indexed_temp_array x0[8]\niand r2.x, r0.x, l1.x\n" + body + "mov r9.x, x0[r2.x].x\n", 0,
                  {}, "-O2", 0, "UNDEF_ZERO");
      EXPECT_EQ(std::vector<uint32_t>(64), result.words) << family << body;
      EXPECT_EQ(0u, result.dwords);
    }
}
