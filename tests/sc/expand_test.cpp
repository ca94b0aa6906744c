// Operations that become several: the builders of new instructions, and the stages' frame.
#include "sc/compute_shader.h"
#include "sc/expand/expander.h"
#include "sc/one_operation.h"

using namespace sc;

namespace {

TEST(Expand, InstructionsAreBuiltFromWhatTheyWriteAndRead) {
  sctest::ComputeShader shader(4);
  Compiler* c = &shader.compiler;
  c->cfg = shader.Read("v1 = V_ADD_U32 v0, 7\nS_ENDPGM");
  SCInst* add = c->cfg->GetMainEntryBlock()->GetFirstInst();

  InstList list(c->passArena());
  SCInst* wide = list.Append(op::MERGE, VectorTemp(2), add, SrcOf(add, 1));
  SCInst* high = list.Append(op::V_SUB_U32, VectorTemp(), Part(wide, 4, 4), Negated{add});
  SCInst* less = list.Append(op::V_CMP_U32, MaskTemp(), high, -1, CondLess);
  SCInst* last = list.Append(op::V_MOV_B64, To(wide), uint64_t(5) << 32, Set(&SCInstVectorAlu::clamp, 1));
  EXPECT_EQ(8u, less->GetDst()->size);
  EXPECT_EQ(uint32_t(CondLess), less->GetCondition());
  EXPECT_EQ(0xFFFFFFFF, less->GetSrc(1)->immLow);
  EXPECT_EQ(7u, wide->GetSrc(1)->immLow);
  EXPECT_TRUE(high->GetSrcNeg(1));
  EXPECT_EQ(0u, wide->GetNumDsts());
  EXPECT_EQ(last, high->GetSrcDefInst(0));   // reads what the new one writes now
  EXPECT_EQ(4u, high->src(0).subloc);
  EXPECT_EQ(5u, last->GetSrc(0)->immHigh);
  list.InsertAllAfter(add);
  EXPECT_EQ(wide, add->GetNextInst());
}

TEST(Expand, AnExpansionMayMakeWhatAnotherExpands) {
  sctest::ComputeShader shader(4);
  Compiler* c = &shader.compiler;
  c->cfg = shader.Read("v1 = V_ADD_U32 v0, 7\nv2 = V_XOR_B32 v1, v0\nS_ENDPGM");
  static constexpr ExpansionRow kRows[] = {
      {op::V_ADD_U32,
       [](Expander& e, SCInst* inst) {
         SCInst* negative = e.list.Append(op::V_SUB_U32, VectorTemp(), 0, SrcOf(inst, 1));
         e.list.Append(op::V_SUB_U32, To(inst), SrcOf(inst, 0), negative);
         e.Replace(inst);
       }},
      {op::V_SUB_U32,
       [](Expander& e, SCInst* inst) {
         if (!inst->GetSrc(0)->IsImm()) return;
         e.list.Append(op::V_NOT_B32, To(inst), SrcOf(inst, 1));
         e.Replace(inst);
       }},
  };
  static constexpr ExpansionTable kTable(kRows);
  Expander(c, kTable).Run();
  std::string opcodes;
  for (SCInst* inst : c->cfg->GetMainEntryBlock()->insts) opcodes += std::string(inst->row().name) + " ";
  EXPECT_EQ("V_NOT_B32 V_SUB_U32 V_XOR_B32 S_ENDPGM ", opcodes);
  SCInst* user = c->cfg->GetMainEntryBlock()->GetLastInst()->GetPrevInst();
  EXPECT_EQ(op::V_SUB_U32, user->GetSrcDefInst(0)->opcode);
}

// Buffers of 8192 bytes, whose dwords count from 0. Offsets from 4096 up don't fit into an instruction.
TEST(Expand, ThreeDwordsAtAnyOffset) {
  for (uint32_t family = 1; family <= 7; ++family)
    for (uint32_t offset : {0, 4088, 4092}) {
      const std::string place = ", 0, s[16]:16 {immOffset=" + std::to_string(offset);
      for (const std::string& form : {"%0" + place + "}", "0" + place + " offen=0}", "%0" + place + " idxen=1 offen=0}"}) {
        sctest::OneOperation load(family, "BUFFER_LOAD_DWORDX3 " + form, {4}, 12);
        load.prepare = [](sctest::Executor& run) {
          run.memory.Map(0x1000, 8192);
          for (uint32_t i = 0; i < 2048; ++i) run.memory.Word(0x1000 + 4 * i) = i;
          uint32_t* s = run.waves[0].scalar;
          s[16] = 0x1000, s[17] = 4 << 16, s[18] = 8192, s[19] = 0;              // elements of 4 bytes
        };
        const bool indexed = form.find("idxen") != std::string::npos, fixed = form[0] == '0';
        const std::vector<uint64_t> results = load.Run({{0, 64, 512}});
        const uint32_t unit = indexed ? 1 : 4, first = offset / 4 + 2;
        EXPECT_EQ((std::vector<uint64_t>{first, first + (fixed ? 0 : 64 / unit), first + (fixed ? 0 : 512 / unit)}), results)
            << family << " " << form;
      }
    }
}

TEST(Expand, LanesReadEachOther) {
  for (uint32_t family = 1; family <= 7; ++family) {
    std::vector<uint64_t> values(64), lanes(64), expected(64);
    for (uint32_t i = 0; i < 64; ++i) values[i] = 100 + i, lanes[i] = i * 7 % 64;
    sctest::OneOperation receive(family, "V_RECEIVELANE_B32 %0, %1, 5, 0:8", {4, 4}, 4);
    receive.running = 0xFFFF0000FFFFFFF0;
    for (uint32_t i = 0; i < 64; ++i) expected[i] = receive.running >> lanes[i] & 1 ? values[lanes[i]] : 5;
    receive.prepare = [](sctest::Executor& run) { run.GiveZeros(); };      // what others hold is read, and dropped
    const std::vector<uint64_t> results = receive.Run({values, lanes});
    ASSERT_EQ(64u, results.size());
    for (uint32_t i = 0; i < 64; ++i) ASSERT_TRUE(!(receive.running >> i & 1) || results[i] == expected[i]) << family << " " << i;
  }
}

}  // namespace
