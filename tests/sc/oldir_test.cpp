// The old IR: its tables, registers, literals and blocks.
#include "sc/core/switch_list.h"
#include "sc/families.h"
#include "sc/oldir/ircfg.h"

#include <sstream>

#include "sc/core/shader_info.h"
#include "sc/old_ir.h"
#include "sc/old_ir_runner.h"
#include "sc/oldir/passes.h"
#include "sc/oldir/text.h"
#include "sc/oldir/verify.h"

using namespace sc;
using sctest::OldIr;

namespace {

// What an opcode is follows from several words of the tables: they must fit together.
TEST(OldIrTables, Opcodes) {
  OldIr ir(1);
  using Question = bool (OpcodeInfo::*)() const;
  const struct { Question is, isAlso; } kImplied[] = {
      {&OpcodeInfo::isTexture, &OpcodeInfo::isTextureUnit},   {&OpcodeInfo::isBufferFetch, &OpcodeInfo::isMemory},
      {&OpcodeInfo::isUavLoad, &OpcodeInfo::isMemory},        
      {&OpcodeInfo::isLdsWrite, &OpcodeInfo::isLds},          {&OpcodeInfo::isLdsReturnAtomic, &OpcodeInfo::isLds},
      {&OpcodeInfo::isGdsRead, &OpcodeInfo::isGds},           {&OpcodeInfo::isGdsReturnAtomic, &OpcodeInfo::isGds},
      {&OpcodeInfo::usesImplicitDerivatives, &OpcodeInfo::isTextureUnit},
  };
  std::vector<uint32_t> counts(std::size(kImplied));
  for (uint32_t i = 0; i < kIrOpcodeCount; ++i) {
    const OpcodeInfo* info = GetOpcodeInfo(&ir.compiler, i);
    if (!info) continue;
    EXPECT_EQ(int32_t(i), FindIrOpcode(info->name()));
    EXPECT_EQ(info, GetOpcodeInfo(&ir.compiler, i));
    EXPECT_LE(info->isWaveReduce() + info->isWaveScan() + info->isTexture() + info->isUavStore() + info->isLds(), 1)
        << info->name();
    for (size_t k = 0; k < std::size(kImplied); ++k) {
      const auto [is, isAlso] = kImplied[k];
      if (!(info->*is)()) continue;
      ++counts[k];
      EXPECT_TRUE((info->*isAlso)()) << info->name() << k;
    }
  }
  for (uint32_t count : counts) EXPECT_LT(0u, count);
  EXPECT_EQ(nullptr, GetOpcodeInfo(&ir.compiler, 0));
}

// One literal serves all that read some of its values.
TEST(OldIrLiterals, AreShared) {
  OldIr ir(1);
  VRegInfo* temp = ir.cfg->NewTemp();
  auto read = [&](uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    IRInst* move = ir.cfg->NewInst(IrMov, temp, kWriteAll);
    move->SetSrcIntConst(1, x, y, z, w);
    ir.cfg->AppendInst(move, ir.cfg->entryBlock);
    return move;
  };
  const IRInst* first = read(1, 2, 1, 2);
  EXPECT_EQ(0x00010001u, first->GetOperand(1)->swizzle);   // yxyx
  const IRInst* second = read(2, 1, 1, 2);
  EXPECT_EQ(first->GetOperand(1)->reg(), second->GetOperand(1)->reg());
  EXPECT_EQ(0x00010100u, second->GetOperand(1)->swizzle);
  EXPECT_EQ(0x01010101u, read(1, 1, 1, 1)->GetOperand(1)->swizzle);
}

// A loop that sums the even numbers up to a bound, which it reads from cb1[0].x.
const char kSum[] = R"(
b0 ENTRY:
  -> b1
b1 SIMPLE:
  R1.xy = IrMovFloat 0
  R2.x = IrCbLoad cb1, 0
  -> b2
b2 LOOP_HEADER footer b11 post b12:
  LOOP0 = IrWhileStart -1
  -> b3, b13
b3 SIMPLE:
  R3.x = IrSetGTUint R1.x, R2.x
  -> b4
b4 IF_HEADER then b5 else b7 footer b8:
  IrCmp1D R3.x {d0=7}
  -> b5, b7
b5 SIMPLE:
  -> b6
b6 BREAK of b2:
  -> b12
b7 SIMPLE:
  -> b8
b8 IF_FOOTER of b4:
  -> b9
b9 SIMPLE:
  R4.x = IrAndInt R1.x, 1
  -> b14
b14 IF_HEADER then b15 else b16 footer b17:
  IrCmp1D R4.x {d0=6}
  -> b15, b16
b15 SIMPLE:
  R1.y = IrAddInt R1.y, R1.x
  -> b17
b16 SIMPLE:
  -> b17
b17 IF_FOOTER of b14:
  -> b18
b18 SIMPLE:
  R1.x = IrAddInt R1.x, 1
  -> b11
b11 LOOP_FOOTER of b2:
  -> b2
b13 SIMPLE:
  -> b12
b12 POST_LOOP_FOOTER of b2:
  -> b10
b10 SIMPLE:
  UAV0 = IrUavStore R1.y___, 0 {d10=32768}
  -> b99
b99 EXIT:
)";

TEST(OldIrValues, Loop) {
  OldIr ir(1);
  std::string error;
  ASSERT_TRUE(ReadOldIr(ir.cfg, kSum, &error)) << error;
  ASSERT_EQ("", VerifyOldIr(ir.cfg));
  auto sum = [&](IRCFG* cfg) {
    sctest::OldIrRunner run(cfg);
    run.memory.resize(4);
    run.buffers[1] = {{{10, 0, 0, 0}}};
    EXPECT_EQ("", run.Run()) << PrintOldIr(cfg);
    return run.memory[0];
  };
  EXPECT_EQ(30, sum(ir.cfg));
  LinkValues(&ir.compiler);
  EXPECT_EQ("", VerifyOldIr(ir.cfg));
  EXPECT_EQ(30, sum(ir.cfg));

  // The printed graph is the same program.
  OldIr other(1);
  const std::string text = PrintOldIr(ir.cfg);
  ASSERT_TRUE(ReadOldIr(other.cfg, text, &error)) << error << text;
  EXPECT_EQ("", VerifyOldIr(other.cfg));
  EXPECT_EQ(30, sum(other.cfg)) << text;
}

// Each step leaves a sound graph that does what the program did before.
TEST(OldIrValues, KernelFromIL) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    OldIr ir(family);
    ir.Expand(R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 4, 4, 4
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
iadd r1.x___, r1.x, cb1[1].x
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
end
)");
    for (void (*step)(Compiler*) : {+[](Compiler*) {}, &LowerJumps, &LinkValues, &DropUnread, &SimplifyOldIr, &DropUnread}) {
      step(&ir.compiler);
      ASSERT_EQ("", VerifyOldIr(ir.cfg)) << PrintOldIr(ir.cfg);
      sctest::OldIrRunner run(ir.cfg);
      run.localId = {2, 0, 0, 0};
      run.memory = {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0};
      run.buffers[1] = {{{0, 0, 0, 0}}, {{10, 0, 0, 0}}};
      EXPECT_EQ("", run.Run()) << PrintOldIr(ir.cfg);
      EXPECT_EQ(13, run.memory[8]);
    }
  }
}

// A client that knows some of a buffer's constants. It can't name buffers beyond 255.
TEST(OldIrValues, KnownConstants) {
  const SCKnownConst known[] = {{1 | 1 << 8 | 1 << 22, 70}, {1 | 2 << 8, 7}, {2 | 1 << 8, 7}};
  OldIr ir(4);
  ir.input.knownConsts = known;
  ir.input.knownConstCount = 3;
  ir.Expand("il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_cb cb1[2]\ndcl_cb cb513[1]\ndcl_raw_uav_id(0)\n"
            "dcl_literal l0, 0, 16, 0, 0\nuav_raw_store_id(0) mem0, l0.x, cb1[1]\n"
            "uav_raw_store_id(0) mem0.x, l0.y, cb513[0]\nendmain\nend\n");
  sctest::OldIrRunner run(ir.cfg);
  run.memory.resize(20);
  run.buffers[1] = {{{0, 0, 0, 0}}, {{1, 2, 3, 4}}};
  run.buffers[513] = {{{5, 0, 0, 0}}};
  EXPECT_EQ("", run.Run()) << PrintOldIr(ir.cfg);
  EXPECT_EQ((std::vector<uint8_t>{1, 0, 0, 0, 70, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0, 5, 0, 0, 0}), run.memory);
}

// Each call makes new states of the memories that its function writes, also where many share one.
TEST(OldIrValues, CallsChangeUavs) {
  constexpr uint32_t kFunctions = 400, kUavs = 64;
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_literal l0, 0, 0, 0, 0\n", stores;
  for (uint32_t i = 0; i < kUavs; ++i) {
    const std::string id = "_id(" + std::to_string(i) + ")";
    text += "dcl_raw_uav" + id + "\n";
    stores += "uav_raw_store" + id + " mem0.x, l0.x, l0.x\n";
  }
  text += "call 1\nuav_raw_store_id(0) mem0.x, l0.x, l0.x\nendmain\n";
  for (uint32_t i = 1; i <= kFunctions; ++i)
    text += "func " + std::to_string(i) + "\n" + (i < kFunctions ? "call " + std::to_string(i + 1) + "\n" : stores) +
            "ret\nendfunc\n";
  OldIr ir(4);
  ir.compiler.switches.ClearSwitch(Switch::InlineCalls);
  ir.compiler.switches.SetSwitch(Switch::SelectiveInline);
  ir.Expand(text + "end\n");
  LowerJumps(&ir.compiler);
  LinkValues(&ir.compiler);
  uint32_t withState = 0;
  for (const Block* block : ir.cfg->blocks) withState += block->IsCall() && !block->insts.IsEmpty();
  EXPECT_EQ(kFunctions, withState);
}

// What is left of small programs; that it does the same is for the random ones to show.
TEST(OldIrSimplify, Rules) {
  const struct {
    const char *il, *expected;
    bool isRelaxed = false;
  } kCases[] = {
      // In the if, r0.x is 0 and the sum is 1.
      {"ieq r1.x, r0.x, l0.x\nif_logicalnz r1.x\niadd r2.x, r0.x, l0.y\nuav_raw_store_id(0) mem0.x, r0.x, r2.x\nendif",
       "IrCmp1D IrMovFloat IrUavStore"},
      // Addresses: ((x << 4) >> 2) + 16 is (x << 2) + 16.
      {"ishl r1.x, r0.x, l1.x\nushr r1.x, r1.x, l0.z\niadd r1.x, r1.x, l0.w\nuav_raw_store_id(0) mem0.x, r1.x, r0.x",
       "IrLshlInt IrAddInt IrUavStore"},
      // Private arrays with known indices are registers.
      {"mov x0[1], r0\nmov x0[2], l1\nmov r1, x0[1]\nuav_raw_store_id(0) mem0.x, r0.x, r1.x", "IrUavStore"},
      // … also when each channel comes from a store of its own.
      {"mov x0[1].x___, r0.y\nmov x0[2].x___, r0.z\nmov x0[1]._y__, r0.x\nmov r1.xy__, x0[1]\niadd r1.x, r1.x, r1.y\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r1.x", "IrAddInt IrUavStore"},
      // Powers of two.
      {"umod r1.x, r0.x, l0.w\nudiv r2.x, r0.x, l0.w\nimul r2.x, r2.x, l1.x\niadd r1.x, r1.x, r2.x\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r1.x",
       "IrAndInt IrLshrInt IrLshlInt IrAddInt IrUavStore"},
      // The same sum twice, and so a branch that is always taken.
      {"iadd r1.x, r0.x, l0.y\niadd r2.x, l0.y, r0.x\nixor r3.x, r1.x, r2.x\nif_logicalz r3.x\nmov r4.x, r1.x\nelse\n"
       "mov r4.x, l0.x\nendif\nuav_raw_store_id(0) mem0.x, r0.x, r4.x",
       "IrAddInt IrUavStore"},
      // A loop that is left in its first round; ifs around nothing.
      {"whileloop\nif_logicalnz r0.x\nif_logicalnz r0.y\nmov r5.x, r0.y\nendif\nendif\nbreak\nendloop\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r0.x",
       "IrUavStore"},
      // Exclusive ors and sums tell what x is, …
      {"ixor r1.x, r0.x, l0.w\nif_logicalz r1.x\nuav_raw_store_id(0) mem0.x, r0.x, r0.x\nendif", "IrXorInt IrCmp1D IrMovFloat IrUavStore"},
      // … and constants behind an if which of its parts ran: there r0.x is 0, and x + 1 is 1.
      {"if_logicalnz r0.x\nmov r1.x, l0.y\nelse\nmov r1.x, l0.z\nendif\nieq r2.x, r1.x, l0.z\nif_logicalnz r2.x\n"
       "iadd r3.x, r0.x, l0.y\nuav_raw_store_id(0) mem0.x, r0.y, r3.x\nendif",
       "IrCmp1D IrMovFloat IrMovFloat IrSetEInt IrCmp1D IrMovFloat IrUavStore"},
      // In the if, r0.x isn't 0.
      {"if_logicalnz r0.x\nif_logicalz r0.x\nmov r0.y, r0.z\nendif\nuav_raw_store_id(0) mem0.x, r0.z, r0.y\nendif",
       "IrCmp1D IrMovFloat IrUavStore"},
      // What was a number without sign can be multiplied by 1 and added to 0 for nothing, and is its own absolute value.
      {"utof r1.x, r0.x\nmul_ieee r1.x, r1.x, l2.x\nadd r1.x, r1.x_abs, l0.x\nmax r1.x, r1.x, l0.x\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r1.x",
       "IrUInt2F IrUavStore"},
      // It may be a denormal, which arithmetic flushes.
      {"mul_ieee r1.x, r0.x, l2.x\nuav_raw_store_id(0) mem0.x, r0.x, r1.x", "IrMulIEEE IrUavStore"},
      // A square is never below 0; twice a sum without sign is one operation.
      {"mul_ieee r1.x, r0.x, r0.x\nlt r2.x, r1.x, l2.z\nif_logicalnz r2.x\nmov r0.x, r0.y\nendif\nmul_ieee r3.x, r1.x, l2.y\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r3.x",
       "IrMulIEEE IrUavStore"},
      // A vector with a single unknown channel; a product of constants in a sum.
      {"mov r1, l2\nmov r1.x___, r0.x\nmul_ieee r2, r1, r1\nmad_ieee r2.x___, l2.y, l2.y, r2.x\n"
       "uav_raw_store_id(0) mem0, r0.x, r2",
       "IrMovFloat IrMulIEEE IrAddFloat IrUavStore"},
      // What the lane itself stored in local memory, past another place, but not past an atomic.
      {"lds_store_id(1) r0.x, r0.y\niadd r1.x, r0.x, l0.w\nlds_store_id(1) r1.x, r0.z\nlds_load_id(1) r2.x, r0.x\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r2.x",
       "IrLDSWrite IrAddInt IrLDSWrite IrMovFloat IrUavStore"},
      {"lds_store_id(1) r0.x, r0.y\nlds_add_id(1) r0.x, r0.y\nlds_load_id(1) r2.x, r0.x\nuav_raw_store_id(0) mem0.x, r0.x, r2.x",
       "IrLDSWrite IrLDSAtomicU32 IrLDSRead IrUavStore"},
      // x is x, read directly or by way of a copy.
      {"uav_raw_load_id(0) r1, r0.x\nmov r2, r1.yxzw\nixor r1.x, r1.x, r2.y\nuav_raw_store_id(0) mem0.x, r0.x, r1.x",
       "IrMovFloat IrUavStore"},
      // Who wants no exact results has x · 0 + y = y, -1 · x = -x and x - x = 0 for any x.
      {"mad r1.x, r0.x, l0.x, r0.y\nmul r1.x, r1.x, l2.w\nsub r2.x, r0.z, r0.z\nadd r1.x, r1.x, r2.x\n"
       "uav_raw_store_id(0) mem0.x, r0.x, r1.x",
       "IrMovFloat IrUavStore", true},
  };
  for (const auto& test : kCases) {
    OldIr ir(4);
    ir.SetLevel(2);
    if (test.isRelaxed) ir.compiler.switches.SetSwitch(Switch::NonIeee);
    ir.Expand("il_cs_2_0\ndcl_cb cb0[1]\ndcl_raw_uav_id(0)\ndcl_indexed_temp_array x0[4]\ndcl_lds_id(1) 64\ndcl_literal l0, 0, 1, 2, 16\n"
              "dcl_literal l1, 4, 0, 0, 0\ndcl_literal l2, 1.0, 2.0, 0, -1.0\nmov r0, cb0[0]\n" + std::string(test.il) + "\nendmain\nend\n");
    for (const PipelineStep& step : ir.Steps()) step.run(&ir.compiler);
    std::string left;
    for (const Block* block : ir.cfg->blocks)
      for (const IRInst* inst : block->insts)
        if (inst->srcCount && inst->opcode() != IrCbLoad && inst->opcode() != IrPhi)
          left += (left.empty() ? "" : " ") + std::string(inst->opInfo->name());
    EXPECT_EQ(test.expected, left) << test.il << PrintOldIr(ir.cfg);
  }
}

// An else part alone becomes the then part.
TEST(OldIrSimplify, IfsWithoutThenPartTurnRound) {
  OldIr ir(4);
  ir.SetLevel(2);
  ir.Expand("il_cs_2_0\ndcl_cb cb0[1]\ndcl_raw_uav_id(0)\ndcl_literal l0, 0, 0, 0, 0\nif_logicalnz cb0[0].x\nelse\n"
            "uav_raw_store_id(0) mem0, l0.x, cb0[0]\nendif\nendmain\nend\n");
  for (const PipelineStep& step : ir.Steps()) step.run(&ir.compiler);
  EXPECT_EQ("", VerifyOldIr(ir.cfg));
  for (Block* block : ir.cfg->blocks) {
    const IfHeader* header = block->As<IfHeader>();
    if (!header) continue;
    EXPECT_EQ(6u, header->condition->GetCompareCode());
    EXPECT_FALSE(header->thenBlock->insts.IsEmpty());
    EXPECT_TRUE(header->elseBlock->insts.IsEmpty());
  }
}

// A whole compile up to translation, on a handle that may lack memory.
struct Compile {
  sctest::Client client;
  Compiler compiler{client.Info(), 4};
  std::vector<SCShaderDescription> description{1};
  std::vector<PipelineStep> steps;
  std::string graph;

  Compile() {
    if (!compiler.errorCode) compiler.CreateChip();
    for (const PipelineStep* step = kPipeline; strcmp(step->name, "translate"); ++step) steps.push_back(*step);
    steps.push_back({"print", [](Compiler*) { return true; }, false, [](Compiler* c) {
                       std::istringstream lines(PrintOldIr(c->oldIr));
                       for (std::string line; std::getline(lines, line);) c->Print("%s\n", line.c_str());
                     }});
    steps.push_back({});
    compiler.pipeline = steps.data();
    description[0].waveSize = 64;
  }
  uint32_t Run(const std::vector<uint32_t>& il) {
    SC_SRCSHADER source = {};
    source.description = description.data();
    source.il = il.data();
    source.ilSize = uint32_t(4 * il.size());
    source.u32SCOptions[0] = 1 << 2;
    SCShaderOutputCS output = {};
    client.printed.clear();
    const uint32_t error = compiler.Compile(&output, &source);
    graph = client.printed;
    return error;
  }
};

// Whichever allocation fails, the client is told, and the next compile is right: the same graph to the last number.
TEST(OldIr, RunsOutOfMemoryAnywhere) {
  std::string text = "il_cs_2_0\ndcl_num_thread_per_group 4\ndcl_raw_uav_id(0)\ndcl_literal l0, 1, 2, 3, 4\nmov r0, vAbsTid.x\n";
  for (int i = 0; i < 60; ++i)
    text += "if_logicalnz r0.x\nmul r" + std::to_string(i + 1) + ", r0, l0\niadd r0.x, r" + std::to_string(i + 1) + ".y, l0.x\nendif\n";
  const std::vector<uint32_t> il = IlTranslation(text + "uav_raw_store_id(0) mem0, l0.w, r0\nendmain\nend\n").words;
  Compile first;
  ASSERT_EQ(0u, first.Run(il)) << first.client.printed;
  const std::string expected = first.graph;
  ASSERT_FALSE(expected.empty());
  int failed = 0;
  for (int failAt = 0;; ++failAt, ++failed) {
    Compile other;
    other.client.failAt = failAt;
    const uint32_t error = other.Run(il);
    if (other.client.failAt >= 0) break;         // nothing failed
    ASSERT_EQ(uint32_t(SCFatalMemory), error) << failAt;
    ASSERT_EQ(0u, other.Run(il));
    ASSERT_EQ(expected, other.graph) << failAt;
  }
  EXPECT_GT(failed, 10);
}

}  // namespace
