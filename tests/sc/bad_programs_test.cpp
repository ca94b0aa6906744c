// Damaged IL, instructions that no compute program has, and memory that runs out: an error, and everything is given back.
#include <random>

#include "sc/compile_il.h"
#include "sc/decode/instruction.h"
#include "sc/il/layout.h"
#include "sc/il_translation.h"

using namespace sctest;

namespace {

const char kProgram[] = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_resource_id(0)_type(2d,unnorm)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_lds_id(1) 400
dcl_indexed_temp_array x0[4]
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov x0[0], r1.x
mov r3, l1.x
whileloop
  ige r2.x, r3.x, r1.x
  break_logicalnz r2.x
  iadd r3.x, r3.x, l0.y
  if_logicalnz r2.x
     udiv r4.x, r4.x, r3.x
     continue
  endif
  switch r3.x
    case 1
      dadd r5.xy, r5.xy, r3.xy
    case 2
      branch_logicalnz r3.x, 7
      break
    default
      call 3
  endswitch
  iand r2.x, r3.x, l0.y
  mov x0[r2.x].x, r4.x
endloop
label 7
imul r2.x___, vTidInGrpFlat.x, l0.x
lds_store_id(1) r2.x, r5.x
fence_threads_lds
lds_load_id(1) r4.x___, r2.x
sample_resource(0)_sampler(1) r6, r4
uav_read_add_id(11) r4.x, r0.x, r6.x
uav_raw_store_id(11) mem0.x___, r0.x, r4.x
endmain
func 3
iadd r4.x, r4.x, l0.x
ret_logicalnz r4.x
imul r4.x, r4.x, l0.x
ret
endfunc
end
)";

std::vector<uint32_t> Words() {
  const IlTranslation il(kProgram);
  EXPECT_TRUE(il.good) << il.messages;
  return il.words;
}

}  // namespace

// With few registers, what doesn't fit is spilled; with kept calls, functions get registers of their own.
TEST(BadPrograms, MemoryRunsOut) {
  const std::vector<uint32_t> words = Words();
  const struct {
    uint32_t level, registers;
    bool keepsCalls;
  } cases[] = {{0, 256, false}, {2, 8, false}, {2, 8, true}};
  for (const auto& c : cases) {
    auto run = [&](int failAt, IlCompile&& compile) {
      compile.client.failAt = failAt;
      compile.description[0].numVGPRsAvailable = c.registers;
      if (c.keepsCalls) compile.SetOption(SCOption_KEEP_CALLS), compile.SetOption(SCOption_SELECTIVE_INLINE);
      const uint32_t error = compile.Run(4, words, c.level);
      EXPECT_EQ(0, compile.client.live) << failAt;
      return std::make_pair(error, int(compile.client.sizes.size()));
    };
    const auto [error, allocations] = run(-1, {});
    ASSERT_EQ(0u, error);
    for (int i = 0; i < allocations; ++i) EXPECT_EQ(uint32_t(sc::SCFatalMemory), run(i, {}).first) << i;
  }
}

TEST(BadPrograms, DamagedWords) {
  const std::vector<uint32_t> words = Words();
  std::mt19937 random(5);
  const uint32_t count = getenv("N") ? atoi(getenv("N")) : 3000;
  uint32_t compiled = 0;
  for (uint32_t i = 0; i < count; ++i) {
    std::vector<uint32_t> damaged = words;
    for (uint32_t k = 1 + random() % 2; k; --k) {
      uint32_t& word = damaged[2 + random() % (damaged.size() - 2)];
      switch (random() % 4) {
        case 0: word = random(); break;
        case 1: word ^= 1u << random() % 32; break;
        case 2: word = damaged[2 + random() % (damaged.size() - 2)]; break;
        case 3: word += random() % 16; break;
      }
    }
    IlCompile compile;
    compile.verifies = false;
    if (getenv("SHOW")) fprintf(stderr, "%u\n", i);
    compiled += compile.Run(1 + i % 7, damaged, i % 2 * 2) == 0;
    EXPECT_EQ(0, compile.client.live) << i;
  }
  EXPECT_GT(compiled, count / 10);
}

// Each instruction of the IL alone. What is still missing for compute programs stands here by name.
TEST(BadPrograms, AllInstructions) {
  using namespace sc;
  const std::string open[] = {"cut",         "emit",      "eval_",
                              "interp_",     "hs_",       "endphase",
                              "ps_ordered_", "stream_id", "transform_vertices",  // graphics
                              "kill",        "discard_",  "mdef",
                              "mend",        "opcode_79"};
  const IlTranslation head("il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_lds_id(1) 1024\n"
                           "dcl_literal l0, 4096, 1, 2, 3\nmov r0, vTidInGrp\nmov r1, r0\nmov r2, r0\nmov r3, r0\nend\n");
  const uint32_t r = il::registerTypeBits(reg::r), l = il::registerTypeBits(reg::l), memory = il::registerTypeBits(47);
  for (uint32_t opcode = 1; opcode < il::kOpcodeCount; ++opcode) {
    const std::string name(il::opcodeRow(opcode).name);
    const auto begins = [&](const std::string& start) { return name.compare(0, start.size(), start) == 0; };
    if (begins("dcl") || std::any_of(std::begin(open), std::end(open), begins)) continue;
    std::vector<uint32_t> words(head.words.begin(), head.words.end() - 1);
    const il::OperandCounts counts = il::operandCounts(opcode);
    words.push_back(opcode | (begins("lds") ? 1 << 16 : 0));
    for (uint32_t i = 0; i < counts.dsts; ++i) words.push_back(r | (5 + i));
    for (uint32_t i = 0; i < counts.srcs; ++i) words.push_back(r | i);
    for (uint32_t i = 0; i < counts.data; ++i) words.push_back(1);
    words.insert(words.end(), {il::IL_uav_raw_store, memory, l, r | 5, il::IL_end});
    for (uint32_t family : {1, 4, 7}) {
      IlCompile compile;
      EXPECT_NE(SCFatalInternal, compile.Run(family, words, 0)) << name << ", " << compile.step << ": " << compile.client.printed;
    }
  }
}
