// Machine words as the emitter writes them.
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/emit/emitter.h"
#include "sc/target/target_info.h"
#include "sc/test_client.h"

using namespace sc;

namespace {

// A compiler with an emitter that writes into words and reports to this object. The members depend
// on each other in the order of their declaration: the compiler takes the client's info, words the
// compiler's arena, and the emitter the compiler.
struct Stream : SCEmitListener {
  sctest::Client client;
  Compiler compiler;
  Vector<uint32_t> words;
  SCEmitter emitter;
  uint32_t hazardSteps = 0;

  explicit Stream(uint32_t family)
      : compiler(client.Info(), family), words(compiler.passArena()), emitter(&compiler, this) {
    emitter.SetWords(&words);
  }
  // Adds up what the emitter reports, which the tests compare with the number of instructions.
  void AdvanceHazardHistory(uint32_t instructions) override { hazardSteps += instructions; }
  std::vector<uint32_t> All() const { return {words.begin(), words.end()}; }
  using Words = std::vector<uint32_t>;
};

// Makes the same calls for two families and compares whole words, since opcodes, fields and even
// the length of an instruction differ between them.
TEST(Emitter, OneProgramOnTwoFamilies) {
  for (uint32_t family : {1, 4}) {
    Stream s(family);
    SCEmitter& e = s.emitter;
    // Typed buffer instructions also need a data and a number format, so the format of the opcode
    // decides which fields are filled.
    auto buffer = [&](hw::Inst inst, uint32_t data) {
      HwCode code = e.Begin(inst);
      if (kHwInsts[inst].format == HwFormat::MTBUF)
        return code.Put(fld::MTBUF_offen, 1)
            .Put(fld::MTBUF_vdata, data)
            .Put(fld::MTBUF_srsrc, 2)
            .Put(fld::MTBUF_soffset, 128)
            .Put(fld::MTBUF_dfmt, SCEmitter::GetBufferDataFormat(0, op::TBUFFER_STORE_FORMAT_X))
            .Put(fld::MTBUF_nfmt, SCEmitter::GetBufferNumFormat(0));
      return code.Put(fld::MUBUF_offen, 1).Put(fld::MUBUF_offset, 16).Put(fld::MUBUF_vdata, data)
          .Put(fld::MUBUF_srsrc, 2).Put(fld::MUBUF_soffset, 128);
    };
    e.Emit(buffer(hw::buffer_load_dword, 1));
    e.EncodeSOPP(hw::s_waitcnt, e.GetWaitcntImmediate(0, 7, 15));
    e.EncodeVOP2(hw::v_add_co_u32, 2, 256 + 1, 0);
    e.Emit(buffer(hw::tbuffer_store_format_x, 2));
    e.EncodeSOPP(hw::s_endpgm, 0);
    // 32767 is the largest number that fits the signed 16 bits of s_movk_i32. The next one, 32768,
    // needs a literal.
    e.EncodeSOPK(hw::s_movk_i32, 5, 32767);
    // The literal is set before its instruction. Source 255 stands for it, and its word 0x00008000
    // follows that of the s_mov_b32.
    e.SetLiteral(32768);
    e.EncodeSOP1(hw::s_mov_b32, 5, 255);
    e.EncodeSOP2(hw::s_add_i32, 5, 4, 135);
    // The same address on both: family 1 counts it in dwords, 2, and family 4 in bytes, 8.
    e.Emit(e.Begin(hw::s_load_dwordx2).Put(fld::SMEM_sdata, 4).Put(fld::SMEM_sbase, 1).Put(fld::SMEM_imm, 1)
               .Put(fld::SMEM_offset, family == 1 ? 2 : 8));
    e.Emit(e.Begin(hw::v_add_co_u32, HwFormat::VOP3).Put(fld::VOP3_vdst, 2).Put(fld::VOP3_sdst, 106)
               .Put(fld::VOP3_src0, 256).Put(fld::VOP3_src1, 3));
    // Family 4 has 15 words instead of 14, because its s_load_dwordx2 has the offset in a second
    // word.
    const Stream::Words expected[2] = {
        {0xE0301010, 0x80020100, 0xBF8C0F70, 0x4A040101, 0xEBA41000, 0x80020200, 0xBF810000, 0xB0057FFF, 0xBE8503FF,
         0x00008000, 0x81058704, 0xC0420302, 0xD24A6A02, 0x00000700},
        {0xE0501010, 0x80020100, 0xBF8C0F70, 0x32040101, 0xEBA21000, 0x80020200, 0xBF810000, 0xB0057FFF, 0xBE8500FF,
         0x00008000, 0x81058704, 0xC0060101, 0x00000008, 0xD1196A02, 0x00000700}};
    EXPECT_EQ(expected[family == 4], s.All()) << family;
    // Ten instructions; second words and literals are no steps.
    EXPECT_EQ(10u, s.hazardSteps);
  }
}

TEST(Emitter, StreamAndPatches) {
  Stream s(7);
  SCEmitter& e = s.emitter;
  e.SetLiteral(7);
  e.Emit(e.Begin(hw::v_add3_u32));
  // Two words of the instruction and one for the literal, which is used up with it.
  EXPECT_EQ(3u, s.words.size());
  EXPECT_EQ(0u, e.startIndex);
  EXPECT_FALSE(e.IsLiteralPending());
  // Four waits fit into one s_nop, so there is one more word but four more steps: 1 + 4 = 5.
  e.EncodeNops(4);
  EXPECT_EQ(3u, e.startIndex);
  EXPECT_EQ(4u, e.endIndex);
  EXPECT_EQ(5u, s.hazardSteps);
  // Offsets count from the word behind the branch: from 0 to 5 is 5 - 1 = 4, and from 3 back to 0
  // is 0 - 4, or 0xFFFC in 16 bits. The upper half of the word stays as it was.
  e.PatchBranchOffset(0, 5);
  EXPECT_EQ(4u, s.words[0] & 0xFFFF);
  e.PatchBranchOffset(3, 0);
  EXPECT_EQ(0xBF80FFFC, s.words[3]);

  uint32_t raw[2] = {}, steps = s.hazardSteps;
  // With rawOutput set, words go there and the pointer moves on, while neither the stream nor the
  // hazard steps change.
  e.rawOutput = raw;
  e.EncodeVOP1(hw::v_mov_b32, 2, 256);
  EXPECT_EQ(0x7E040300u, raw[0]);
  EXPECT_EQ(raw + 1, e.rawOutput);
  EXPECT_EQ(4u, s.words.size());
  EXPECT_EQ(steps, s.hazardSteps);

  Stream old(1);
  // Family 1 has no such instruction: the emitter throws, and the reason is left in errorCode.
  EXPECT_THROW(old.emitter.EncodeVOP2(hw::v_add_u32, 0, 0, 0), CompileAborted);
  EXPECT_EQ(SCFatalUnsupportedInst, old.compiler.errorCode);
}

TEST(Emitter, Counters) {
  Stream s(4);
  s.compiler.switches.currentStage = SCStageCS;
  SCShaderOutputCS output = {};
  s.compiler.stageOutputs[3] = &output;
  std::vector<SCShaderDescription> description(1);
  SC_SRCSHADER input = {};
  input.description = description.data();
  s.compiler.stageInputs[SCStageCS] = &input;
  s.compiler.shaderInfo = SCShaderInfo::Create(&s.compiler);
  SCEmitter& e = s.emitter;
  for (hw::Inst inst : {hw::s_getpc_b64, hw::s_mov_b32, hw::s_movk_i32, hw::s_add_u32, hw::s_cbranch_scc0, hw::s_nop,
                        hw::v_mov_b32, hw::v_fma_f32, hw::buffer_load_dword, hw::flat_load_dword, hw::ds_read_b32,
                        hw::s_load_dword, hw::exp})
    e.Emit(e.Begin(inst));
  // SALU, control flow, VALU, vector memory, DS, scalar memory and export add up to the 13
  // instructions: 3 + 3 + 2 + 2 + 1 + 1 + 1. Moves and branches are counted in addition to these.
  const ShaderStats& n = output.stats;
  EXPECT_EQ(13u, n.NumInst);
  EXPECT_EQ(3u, n.uNumSALUInst);
  EXPECT_EQ(2u, n.uNumSMovInst);
  EXPECT_EQ(3u, n.uNumMovInst);
  EXPECT_EQ(3u, n.uNumCFlowInst);
  EXPECT_EQ(2u, n.uNumBranchInst);
  EXPECT_EQ(2u, n.uNumVALUInst);
  EXPECT_EQ(2u, n.uNumVMemInst);
  EXPECT_EQ(1u, n.uNumDSInst);
  EXPECT_EQ(1u, n.uNumSMemInst);
  EXPECT_EQ(1u, n.uNumExportInst);
}

TEST(Emitter, Immediates) {
  Stream old(1), hestel(7);
  // Family 1 has four bits for the first count, so 63 is held at 15. Family 7 has six, with the
  // upper two at bits 14 and 15: 16 becomes 0x4000.
  EXPECT_EQ(0xF7Fu, old.emitter.GetWaitcntImmediate(63, 7, 15));
  EXPECT_EQ(0xCF7Fu, hestel.emitter.GetWaitcntImmediate(-1, -1, -1));
  EXPECT_EQ(0x4000u, hestel.emitter.GetWaitcntImmediate(16, 0, 0));

  auto* message = SCInst::Create(&old.compiler, op::S_SENDMSG)->As<SCInstScalarOppMisc>();
  message->stream = 2;
  // A row for each mode, with family 1 on the left and family 7 on the right. Stream 2 shows up as
  // 0x200 in modes 2 to 4.
  const uint32_t words[][2] = {{0, 0}, {3, 3}, {0x222, 0x222}, {0x212, 0x212}, {0x232, 0x232},
                               {1, 1}, {0, 7}, {0, 8},         {0, 9}};
  for (message->mode = 0; message->mode < 9; ++message->mode) {
    EXPECT_EQ(words[message->mode][0], old.emitter.GetSendMsgImmediate(message));
    EXPECT_EQ(words[message->mode][1], hestel.emitter.GetSendMsgImmediate(message));
  }

  auto* dpp = SCInst::Create(&old.compiler, op::V_DPP_OP1_B32)->As<SCInstVectorAluDPP>();
  // A row for each controlKind and a column for each direction, with an amount of 4. In the third
  // row, 300 is 288 + 12: a rotation by 4 one way is one by 16 - 4 the other way. Kind 7 has no
  // control and gives -1.
  const int32_t controls[][4] = {{4, 4, 4, 4}, {304, 312, 308, 316}, {260, 276, 300, 292}, {320, 320, 320, 320},
                                 {321, 321, 321, 321}, {322, 322, 322, 322}, {323, 323, 323, 323}, {-1, -1, -1, -1}};
  for (dpp->controlKind = 0; dpp->controlKind < 8; ++dpp->controlKind)
    for (dpp->direction = 0; dpp->direction < 4; ++dpp->direction)
      EXPECT_EQ(controls[dpp->controlKind][dpp->direction], SCEmitter::GetDPPControl(dpp, 4));
}

}  // namespace
