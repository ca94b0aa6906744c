// From IL text to instructions of the old IR.
#include "sc/decode/expansion.h"
#include "sc/decode/steps.h"

#include "sc/compute_shader.h"
#include "sc/core/retry.h"
#include "sc/il_translation.h"

using namespace sc;

namespace {

struct Expanded {
  sctest::ComputeShader shader;
  std::vector<uint32_t> words;
  uint32_t error = 0;
  int32_t detail = 0;

  static std::vector<uint32_t> Translate(const std::string& text) {
    const IlTranslation il("il_cs_2_0\n" + text + "\nend\n");
    EXPECT_TRUE(il.good) << il.messages << text;
    return il.words;
  }
  explicit Expanded(const std::string& text, uint32_t family = 4) : Expanded(Translate(text), family) {}
  explicit Expanded(std::vector<uint32_t> program, uint32_t family = 4) : shader(family), words(std::move(program)) {
    Compiler& compiler = shader.compiler;
    compiler.retry->flags = 3;
    compiler.CreateChip();
    try {
      new (OldIrArena(&compiler)) IRCFG(&compiler);
      ILFunctionState state(words.data(), uint32_t(words.size()), &compiler);
      ExpandILProgram(&state, &compiler);
    } catch (const CompileAborted&) {
      error = compiler.errorCode;
      detail = compiler.errorDetail;
    }
  }
  IRCFG* cfg() { return shader.compiler.oldIr; }

  static std::string Operand(const IRInst* inst, uint32_t i) {
    const IRInstOperand& operand = *inst->GetOperand(i);
    std::string text = operand.flags & IRInstOperand::Negate ? "-" : "";
    if (operand.regType() == regtype::K) {                     // a literal: its values
      for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t s = ChannelOf(operand.swizzle, c);
        char value[16] = "_";
        if (s < 4) snprintf(value, sizeof value, "%X", operand.reg()->GetFirstDef()->GetLiteral(s).value);
        text += (c ? "," : "(") + std::string(value);
      }
      return text + ")";
    }
    text += ILRegTypeTable::Get(operand.regType()).name + std::to_string(operand.regNum());
    if (operand.swizzle != (i ? kIdentitySwizzle : kWriteAll)) {
      text += '.';
      for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t s = ChannelOf(operand.swizzle, c);
        if (i) text += s < 4 ? "xyzw"[s] : '_';
        else if (s != 'D') text += "xyzw"[c];
      }
    }
    return text;
  }

  // The instructions behind the entry block, "|" between blocks that have some.
  std::string Print() {
    if (error) return "error " + std::to_string(error) + ": " + shader.client.printed;
    std::string text;
    for (Block* block : cfg()->blocks) {
      if (block->IsEntry() || !block->GetFirstInst()) continue;
      if (!text.empty()) text += "| ";
      for (IRInst* inst : block->insts) {
        if (inst->resultFlags & IrResultPrecise) text += "exact ";
        if (inst->WritesDst()) text += Operand(inst, 0) + " = ";
        text += inst->opInfo->name();
        for (int32_t i = 1; i <= inst->srcCount; ++i) text += (i > 1 ? ", " : " ") + Operand(inst, i);
        text += "; ";
      }
    }
    return text;
  }
};

}  // namespace

TEST(Expansion, Instructions) {
  const struct {
    const char *text, *expected;
  } cases[] = {
      {"imad r0.x, r1.y, r2.z, r3.w",
       "R-1.x = IrMulLowInt R1.yyyy, R2.zzzz; R-1.y = IrMulLowInt R1.yyyy, R2.zzzz; "
       "R-1.z = IrMulLowInt R1.yyyy, R2.zzzz; R-1.w = IrMulLowInt R1.yyyy, R2.zzzz; "
       "R-1 = IrAddInt R-1, R3.wwww; R0.x = IrMovFloat R-1; "},
      {"ilt r0, r1, r2", "R0 = IrSetGTInt R2, R1; "},
      {"add_prec(xy) r0, r1, r2", "exact R0.xy = IrAddFloat R1, R2; R0.zw = IrAddFloat R1, R2; "},
      {"add_prec(xy) r0, r0.yzwx, r2",
       "R-1 = IrMovFloat R0; exact R0.xy = IrAddFloat R-1.yzwx, R2; R0.zw = IrAddFloat R-1.yzwx, R2; "},
      {"exn_prec(x) r0, r1",
       "exact R-1 = IrMulFloat R1, (3FB8AA3B,3FB8AA3B,3FB8AA3B,3FB8AA3B); exact R-2.x = IrExp R-1.wwww; "
       "R0 = IrMovFloat R-2.xxxx; "},
      {"dadd_prec(x) r0, r1, r2", "exact R0 = IrAddFlt64 R1, R2; "},
      {"add r0, r1.x1z0, r2", "R-1 = IrMovFloat R1; R-1.yw = IrMovFloat (0,3F800000,0,0); R0 = IrAddFloat R-1, R2; "},
      {"itof_x2 r0.xy, r1",
       "R-1.x = IrInt2F R1; R-1.y = IrInt2F R1; R0.xy = IrMovFloat R-1; "},
      {"mov x0[r1.y + 2].x, x1[3].w",
       "R-3 = IrScratchLoad SMB1, (3,3,3,3); R-1.x = IrMovFloat R-3.wwww; R-2.x = IrAddInt R1.yyyy, (2,2,2,2); "
       "SMB0.x = IrScratchStore R-1, R-2.xxxx; "},
      {"dcl_cb cb1[4]\nmov r0.z, cb1[r1.w + 3].x",
       "R-2.x = IrAddInt R1.wwww, (3,3,3,3); R-1 = IrCbLoad cb1, R-2.xxxx; R0.z = IrMovFloat R-1.xxxx; "},
      {"dcl_literal l3, 1, 2, 1, 7\niadd r0.xy, l3.zyxw, r1_neg(x)",
       "R-1 = IrMovFloat R1; R-1.x = IrSubInt (0,0,0,0), R1; R0.xy = IrAddInt (1,2,1,7), R-1; "},
      {"uav_raw_load_id(11) r33.xy, r1.x",
       "R33.xy = IrUavLoad UAV11, R1.xxxx; "},
      {"uav_raw_store_id(11) mem0.x_zw, r1.x, r33.y",
       "R-1 = IrMovFloat R33.yyyy; UAV11 = IrUavStore R-1.x___, R1.xxxx; R-2 = IrMovFloat R1.xxxx; "
       "R-2.x = IrAddInt R-2.xxxx, (8,8,8,8); UAV11 = IrUavStore R-1.zw__, R-2; "},
      {"uav_read_umin_id(1) r0.y, r1.x, r2.z",
       "R-1.x = IrMovFloat R2.zzzz; UAV1 = IrUavAtomic R-1.x___, R1.xxxx; R-1.x = IrProjection UAV1; "
       "R0.y = IrMovFloat R-1.xxxx; "},
      {"uav_cmp_id(1) r1.x, r2.z, r3.y",
       "R-1.x = IrMovFloat R2.zzzz; R-1.y = IrMovFloat R3.yyyy; UAV1 = IrUavCmpSt R-1.xy__, R1.xxxx; "},
      {"dcl_lds_id(3) 256\ndcl_lds_id(5) 64\nlds_read_add_id(5) r0.x, r1.x, r2.x",
       "R-1.x = IrAddInt R1.xxxx, (100,100,100,100); LDS0 = IrLDSReadAtomicU32 R-1.xxxx, R2.xxxx; "
       "R0.x = IrProjection LDS0; "},
      {"fence_threads_lds",
       "F_T0 = IrFence LDS0; LDS0 = IrProjection F_T0; "},
      {"mov r0.xy, Tmr.xyxy", "R-1.xy = IrTimer TIMER0; | R0.xy = IrMovFloat R-1.xyxy; "},
      {"iadd r0.x, vAbsTidFlat, r1",
       "R0.x = IrAddInt A_TIDF0.xxxx, R1; "},
  };
  for (const auto& c : cases) EXPECT_EQ(c.expected, Expanded(c.text).Print()) << c.text;
}

#define SINT "_fmtx(sint)_fmty(sint)_fmtz(sint)_fmtw(sint)\n"
TEST(Expansion, Images) {
  const struct {
    const char *text, *expected;
  } cases[] = {
      {"dcl_resource_id(3)_type(2d)" SINT "sample_resource(3)_sampler(1) r0.xy, r1",
       "R-1 = IrMovFloat R1; R-2 = IrCbLoad cb4096, (3,3,3,3); R-3 = IrCbLoad cb4097, (1,1,1,1); "
       "R-4 = IrFetchTextureMap R-1, R-2, R-3; R0.xy = IrMovFloat R-4; "},
      {"dcl_resource_id(3)_type(2d)" SINT "fetch4_resource(3)_sampler(1) r0, r1",
       "R-1 = IrMovFloat R1; R-3 = IrCbLoad cb4096, (3,3,3,3); R-2 = IrGetResource (0,0,0,0), R-3; "
       "R-2.x = IrInt2F R-2.xxxx; R-2.y = IrInt2F R-2.yyyy; R-2.x = IrRecipIEEE R-2.xxxx; "
       "R-2.y = IrRecipIEEE R-2.yyyy; R-1.xy = IrMulAddFloat R-2, (BF000000,BF000000,BF000000,BF000000), R-1; "
       "R-4 = IrCbLoad cb4096, (3,3,3,3); R-5 = IrCbLoad cb4097, (1,1,1,1); R-6 = IrFetch4 R-1, R-4, R-5; "
       "R0 = IrMovFloat R-6; "},
      {"dcl_resource_id(3)_type(2darray)" SINT "load_resource(3) r0, r1",
       "R-1 = IrMovFloat R1; R-2 = IrCbLoad cb4096, (3,3,3,3); R-3 = IrFetchLoad R-1, R-2; R0 = IrMovFloat R-3; "},
      {"dcl_resource_id(3)_type(2darray)" SINT "sample_c_l_resource(3)_sampler(2) r0, r1, r2.x, r3.y",
       "R-1 = IrMovFloat R1; R-2 = IrMovFloat R2.xxxx; R-3 = IrMovFloat R3.yyyy; "
       "R-1.z = IrRoundNearestEven R-1; R-4 = IrCbLoad cb4096, (3,3,3,3); R-5 = IrCbLoad cb4097, (2,2,2,2); "
       "R-6 = IrSampleCL_EK R-1, R-3.xxxx, R-2.xxxx, R-4, R-5; R0 = IrMovFloat R-6; "},
      {"dcl_resource_id(3)_type(2d)" SINT "resinfo_resource(3) r0, r1.x",
       "R-1 = IrMovFloat R1.xxxx; R-3 = IrCbLoad cb4096, (3,3,3,3); R-2 = IrGetResource R-1, R-3; "
       "R-2.z = IrMovFloat (0,0,0,0); R-2.x = IrInt2F R-2; R-2.y = IrInt2F R-2; R-2.w = IrInt2F R-2; "
       "R0 = IrMovFloat R-2; "},
      {"dcl_resource_id(3)_type(cubemap)" SINT "sample_resource(3)_sampler(1) r0, r1",
       "R-1 = IrMovFloat R1; R-2 = IrCube R-1.zzxy; R-2.z = IrRecipIEEE R-2.zzzz; "
       "R-2.xy = IrMulAddIEEE R-2, R-2.zzzz, (3FC00000,3FC00000,3FC00000,3FC00000); "
       "R-1.xyz = IrMovFloat R-2.yxwx; R-3 = IrCbLoad cb4096, (3,3,3,3); R-4 = IrCbLoad cb4097, (1,1,1,1); "
       "R-5 = IrFetchTextureMap R-1, R-3, R-4; R0 = IrMovFloat R-5; "},
  };
  for (const auto& c : cases) EXPECT_EQ(c.expected, Expanded(c.text).Print()) << c.text;
  // Hestel takes the texels itself that the coordinates mean.
  EXPECT_EQ("R-1 = IrMovFloat R1; R-2 = IrCbLoad cb4096, (3,3,3,3); R-3 = IrCbLoad cb4097, (1,1,1,1); "
            "R-4 = IrFetch4 R-1, R-2, R-3; R0 = IrMovFloat R-4; ",
            Expanded("dcl_resource_id(3)_type(2d)" SINT "fetch4_resource(3)_sampler(1) r0, r1", 7).Print());
}

// Each opcode that has a list of steps, with plain registers.
TEST(Expansion, EveryListOfSteps) {
  for (uint32_t opcode = 1; opcode < il::kOpcodeCount; ++opcode) {
    if (!FindSteps(opcode).first) continue;
    const il::OpcodeRow& row = il::GetOpcodeRow(opcode);
    std::vector<uint32_t> words = {0, 0x30200, il::IL_dcl_lds, 64, il::IL_dcl_wavesize | 64 << 16, opcode};
    for (uint32_t i = 0; i < row.dsts + row.srcs; ++i) words.push_back(il::RegisterTypeBits(reg::r) | i);
    Expanded expanded(words);
    const bool ofPixels = opcode == il::IL_kill || opcode == il::IL_discard_logicalz || opcode == il::IL_discard_logicalnz;
    EXPECT_EQ(expanded.error, opcode == il::IL_noise || ofPixels ? SCFatalProgram : 0u) << row.name;
    if (!ofPixels) {
      EXPECT_NE(expanded.Print(), "") << row.name;
    }
  }
}

// Two branches that both leave the loop share one jump, behind their if.
TEST(Expansion, JumpsBehindIfs) {
  Expanded loop("whileloop\nif_logicalnz r0.x\nmov r1, r2\nbreak\nelse\nmov r1, r3\nbreak\nendif\nendloop\nendmain");
  const Block* last = nullptr;
  uint32_t breaks = 0;
  for (const Block* block : loop.cfg()->blocks) {
    if (block->IsBreak()) {
      ++breaks;
      EXPECT_TRUE(last->IsSimple() && last->preds[0]->IsIfFooter());
    }
    last = block;
  }
  EXPECT_EQ(1u, breaks);
}

TEST(Expansion, GroupsOfUnknownSize) {
  EXPECT_EQ(128u, Expanded("dcl_max_thread_per_group 100").cfg()->threadsPerGroup);
}

TEST(Expansion, Flags) {
  const struct {
    const char* text;
    uint32_t operation;
    bool isSigned;
  } cases[] = {{"uav_read_min_id(1) r0.x, r1.x, r2.x", 2, true}, {"uav_read_umin_id(1) r0.x, r1.x, r2.x", 2, false},
               {"uav_read_add_id(1) r0.x, r1.x, r2.x", 3, false}};
  for (const auto& c : cases) {
    Expanded atomic(c.text);
    for (const Block* block : atomic.cfg()->blocks)
      for (const IRInst* inst : block->insts)
        if (inst->opcode() == IrUavAtomic) {
          EXPECT_EQ(c.operation, (inst->opData[10] & IrUavOperation) >> 22) << c.text;
          EXPECT_EQ(c.isSigned, (inst->opData[10] & IrUavSigned) != 0) << c.text;
        }
  }
}
