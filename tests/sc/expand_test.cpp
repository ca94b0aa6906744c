// Operations that become several: the builders of new instructions, and the stages' frame.
#include "sc/compute_shader.h"
#include "sc/expand/expander.h"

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

}  // namespace
