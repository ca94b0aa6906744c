// What the chip families answer, as tables: one column a family where they differ.
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/core/text.h"
#include "sc/families.h"
#include "sc/opt/order/scheduler.h"
#include "sc/target/live_ins.h"
#include "sc/target/target_info.h"
#include "sc/test_client.h"

using namespace sc;

namespace {

// One stage about to be compiled for a family.
struct Target {
  sctest::Client client;
  Compiler compiler;
  std::vector<SCShaderDescription> descriptions{SCStageCount};
  SC_SRCSHADER inputs[SCStageCount] = {};
  SCShaderDescription& description;

  explicit Target(uint32_t family, uint32_t stage = SCStageCS, uint32_t hwStageMode = 6)
      : compiler(client.Info(), family), description(descriptions[stage]) {
    for (uint32_t i = 0; i < SCStageCount; ++i) {
      inputs[i].description = &descriptions[i];
      compiler.stageInputs[i] = &inputs[i];
    }
    description.waveSize = 64;
    description.hwStageMode = hwStageMode;
    compiler.switches.currentStage = stage;
    compiler.targetInfo = SCTargetInfo::Create(&compiler);
    compiler.cfg = new (compiler.compileArena()) SCCFG(&compiler);
    compiler.shaderInfo = SCShaderInfo::Create(&compiler);
  }
  SCTargetInfo* operator->() { return compiler.targetInfo; }
  template <class T>
  T* info() { return static_cast<T*>(compiler.shaderInfo); }
};

TEST(Target, UnknownFamiliesEndTheCompile) {
  for (uint32_t family : {0u, kFamilyCount + 1}) {
    sctest::Client client;
    Compiler compiler(client.Info(), 1);
    compiler.family = family;
    EXPECT_THROW(SCTargetInfo::Create(&compiler), CompileAborted);
    EXPECT_EQ(12u, compiler.errorCode);
  }
}

TEST(Target, Opcodes) {
  constexpr int none = int(op::Absent);
  const struct {
    const char* question;
    int answers[7];
    int (*ask)(SCTargetInfo* target);
  } cases[] = {
      // clang-format off
      {"v_cmp_f32 not equal",      { 13,  13,  13,  77,  77,  77,  77}, [](SCTargetInfo* t) { return t->GetCompareOpcode(599, 2); }},
      {"v_cmpx_f64 not less",      { 62,  62,  62, 126, 126, 126, 126}, [](SCTargetInfo* t) { return t->GetCompareOpcode(588, 10); }},
      {"v_cmp_u64 less or equal",  {227, 227, 227, 235, 235, 235, 235}, [](SCTargetInfo* t) { return t->GetCompareOpcode(606, 6); }},
      {"v_cmp_i16 greater",        { -1,  -1,  -1, 164, 164, 164, 164}, [](SCTargetInfo* t) { return t->GetCompareOpcode(601, 3); }},
      {"v_cmp_class_f32",          {136, 136, 136,  16,  16,  16,  16}, [](SCTargetInfo* t) { return t->GetCompareOpcode(596, 13); }},
      {"s_cmp_u64 equal",          { -1,  -1,  -1,  18,  18,  18,  18}, [](SCTargetInfo* t) { return t->GetCompareOpcode(388, 1); }},
      {"s_cmp_u64 less",           { -1,  -1,  -1,  -1,  -1,  -1,  -1}, [](SCTargetInfo* t) { return t->GetCompareOpcode(388, 5); }},
      {"s_cmp_u32 less or equal",  { 11,  11,  11,  11,  11,  11,  11}, [](SCTargetInfo* t) { return t->GetCompareOpcode(391, 6); }},
      {"v_cmp_i32 not greater",    { -1,  -1,  -1,  -1,  -1,  -1,  -1}, [](SCTargetInfo* t) { return t->GetCompareOpcode(602, 8); }},
      {"no condition",             { -1,  -1,  -1,  -1,  -1,  -1,  -1}, [](SCTargetInfo* t) { return t->GetCompareOpcode(599, 0); }},
      {"no such condition",        { -1,  -1,  -1,  -1,  -1,  -1,  -1}, [](SCTargetInfo* t) { return t->GetCompareOpcode(599, 13); }},
      {"no compare",               { -1,  -1,  -1,  -1,  -1,  -1,  -1}, [](SCTargetInfo* t) { return t->GetCompareOpcode(543, 1); }},
      {"the end is encoded",       {  1,   1,   1,   1,   1,   1,   1}, [](SCTargetInfo* t) { return int(t->HasHardwareOpcode(404, false)); }},
      {"add without carry",        {  0,   0,   0,   0,   0,   0,   1}, [](SCTargetInfo* t) { return int(t->HasHardwareOpcode(543, false)); }},
      {"a compare by itself",      {  0,   0,   0,   0,   0,   0,   0}, [](SCTargetInfo* t) { return int(t->HasHardwareOpcode(599, false)); }},
      {"long form alone",          {  1,   1,   1,   1,   1,   1,   1}, [](SCTargetInfo* t) { return int(t->HasHardwareOpcode(571, true)); }},
      {"long form of a short one", {  0,   0,   0,   0,   0,   0,   0}, [](SCTargetInfo* t) { return int(t->HasHardwareOpcode(535, true)); }},
      {"packed add is available",  {  0,   0,   0,   1,   1,   1,   1}, [](SCTargetInfo* t) { return int(t->IsOpcodeAvailable(855)); }},
      {"atomic without buffer",    {none, none, none, 148, 148, 148, 180}, [](SCTargetInfo* t) { return int(t->GetVariantOpcode(0)); }},
      {"typed store likewise",     {none, none, none, 177, 177, 177, 207}, [](SCTargetInfo* t) { return int(t->GetVariantOpcode(530)); }},
      {"no such form",             {none, none, none, none, none, none, none}, [](SCTargetInfo* t) { return int(t->GetVariantOpcode(14)); }},
      {"packed form",              {none, none, none, 878, 878, 878, 878}, [](SCTargetInfo* t) { return int(t->Get32BitOpcode(754, false)); }},
      {"packed form with code",    {none, none, none, none, none, none, 855}, [](SCTargetInfo* t) { return int(t->Get32BitOpcode(951, true)); }},
      {"half of a packed one",     {none, none, none, 762, 762, 762, 762}, [](SCTargetInfo* t) { return int(t->Get16BitOpcode(878)); }},
      {"denormals in conversions", {  0,   0,   0,   1,   1,   1,   1}, [](SCTargetInfo* t) { return int(t->IsSpecialFlagOpcode(648)); }},
      {"denormals in minimums",    {  0,   0,   0,   0,   0,   0,   1}, [](SCTargetInfo* t) { return int(t->HonoursDenormMode(804)); }},
      {"clamped sum",              {  0,   0,   0,   1,   1,   1,   1}, [](SCTargetInfo* t) { return int(t->HonoursClamp(543)); }},
      {"clamped signed sum",       {  0,   0,   0,   0,   0,   0,   1}, [](SCTargetInfo* t) { return int(t->HonoursClamp(541)); }},
      {"mode of halves",           {  1,   1,   1,   2,   2,   2,   2}, [](SCTargetInfo* t) { return int(t->GetFloatModeClasses(537).dst); }},
      {"mode of a conversion",     { 12,  12,  12,  12,  12,  12,  12}, [](SCTargetInfo* t) {
         auto classes = t->GetFloatModeClasses(op::V_CVT_F64_F32);
         return int(classes.src * 10 + classes.dst); }},
      {"lane mask in 64 bits",     {339, 339, 339, 339, 339, 339, 339}, [](SCTargetInfo* t) { return int(t->FindSignatureVariant(60)); }},
      {"no lane mask",             {310, 310, 310, 310, 310, 310, 310}, [](SCTargetInfo* t) { return int(t->FindSignatureVariant(339)); }},
      {"no signature",             {310, 310, 310, 310, 310, 310, 310}, [](SCTargetInfo* t) { return int(t->FindOpcodeBySignature({17, 1, 4, 4})); }},
      // clang-format on
  };
  for (uint32_t family = 1; family <= std::size(cases[0].answers); ++family) {
    Target target(family);
    for (const auto& c : cases)
      EXPECT_EQ(c.answers[family - 1], c.ask(target.compiler.targetInfo)) << c.question << ", family " << family;
  }
}

TEST(Target, CompareTable) {
  struct Entry {
    int hwOpcode, opcode, swapped;
    const char* name;
  };
  const Entry deverel[] = {{20, 20, 17, "v_cmpx_gt_f32"}, {9, 9, 12, "v_cmp_nge_f32"},     {2, 2, 2, "v_cmp_eq_f32"},
                           {243, 243, 246, "v_cmpx_le_u64"}, {136, 0xFFFF, 0xFFFF, nullptr}, {96, 0xFFFF, 0xFFFF, nullptr}};
  const Entry orbeck[] = {{20, 0xFFFF, 0xFFFF, nullptr}, {33, 33, 36, "v_cmp_lt_f16"}, {164, 0xFFFF, 0xFFFF, nullptr},
                          {201, 201, 204, "v_cmp_lt_u32"}, {255, 255, 255, "v_cmpx_t_u64"}};
  auto check = [](uint32_t family, const Entry& e) {
    Target target(family);
    const SCTargetInfo::CompareEntry* entry = target->GetCompareEntry(e.hwOpcode);
    EXPECT_EQ(e.opcode, entry->opcode) << e.hwOpcode;
    EXPECT_EQ(e.swapped, entry->swappedOpcode) << e.hwOpcode;
    EXPECT_STREQ(e.name, entry->name);
  };
  for (const Entry& e : deverel) check(1, e), check(3, e);
  for (const Entry& e : orbeck) check(4, e), check(7, e);

  int entries[kFamilyCount + 1] = {};
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Target target(family);
    for (uint32_t i = 0; i < 256; ++i) {
      const SCTargetInfo::CompareEntry* entry = target->GetCompareEntry(i);
      if (!entry->name) continue;
      ++entries[family];
      EXPECT_EQ(i, target->GetCompareEntry(entry->swappedOpcode)->swappedOpcode);
    }
  }
  EXPECT_EQ(128, entries[2]);
  EXPECT_EQ(160, entries[6]);
}

TEST(Target, Constants) {
  Target deverel(1), orbeck(4), hestel(7);
  const struct {
    uint32_t bits;
    uint32_t deverel16, deverel32, orbeck16, orbeck32;
  } cases[] = {
      {0, 255, 128, 128, 128},          {64, 255, 192, 192, 192},         {65, 255, 255, 255, 255},
      {0xFFFFFFF0, 255, 208, 255, 208}, {0xFFFFFFFF, 255, 193, 255, 193}, {0xFFFFFFEF, 255, 255, 255, 255},
      {0xFFF0, 255, 255, 208, 255},     {0x3C00, 255, 255, 242, 255},     {0xC400, 255, 255, 247, 255},
      {0x3118, 255, 255, 248, 255},     {0x3F000000, 255, 240, 255, 240}, {0x3E22F983, 255, 255, 255, 248},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.deverel16, deverel->InlineConstantCode16(c.bits)) << std::hex << c.bits;
    EXPECT_EQ(c.deverel32, deverel->InlineConstantCode32(c.bits)) << std::hex << c.bits;
    EXPECT_EQ(c.orbeck16, orbeck->InlineConstantCode16(c.bits)) << std::hex << c.bits;
    EXPECT_EQ(c.orbeck32, orbeck->InlineConstantCode32(c.bits)) << std::hex << c.bits;
  }
  EXPECT_EQ(243u, deverel->InlineConstantCode64(0, 0xBFF00000));
  EXPECT_EQ(255u, deverel->InlineConstantCode64(1, 0x3FF00000));
  EXPECT_EQ(194u, deverel->InlineConstantCode64(0xFFFFFFFE, 0xFFFFFFFF));
  EXPECT_EQ(255u, deverel->InlineConstantCode64(0x6DC9C882, 0x3FC45F30));
  EXPECT_EQ(248u, orbeck->InlineConstantCode64(0x6DC9C882, 0x3FC45F30));

  EXPECT_EQ(0x80000000, deverel->GetLiteral32Of64(5, 0x80000000, 0xFFFFFFFF));
  EXPECT_EQ(0u, deverel->GetLiteral32Of64(5, 0x80000000, 0));
  EXPECT_EQ(0x80000000, deverel->GetLiteral32Of64(4, 0x80000000, 0));
  EXPECT_EQ(0x3FF80000u, deverel->GetLiteral32Of64(2, 0, 0x3FF80000));
  EXPECT_EQ(0u, deverel->GetLiteral32Of64(2, 1, 0x3FF80000));
}

TEST(Target, Offsets) {
  enum { Flat = 1, Global = 2, Scratch = 4, Scalar = 8 };
  const struct {
    int32_t offset;
    int legal[7];
  } cases[] = {
      {0, {Scalar, Flat + Scalar, Flat + Scalar, Flat + Scalar, Flat + Scalar, Flat + Scalar, 15}},
      {1020, {Scalar, Scalar, Scalar, Scalar, Scalar, Scalar, 15}},
      {1023, {Scalar, Scalar, Scalar, Scalar, Scalar, Scalar, 15}},
      {1024, {0, 0, 0, Scalar, Scalar, Scalar, 15}},
      {4096, {0, 0, 0, Scalar, Scalar, Scalar, Scalar}},
      {0xFFFFF, {0, 0, 0, Scalar, Scalar, Scalar, Scalar}},
      {0x100000, {0, 0, 0, 0, 0, 0, 0}},
      {-4, {0, 0, 0, 0, 0, 0, Global + Scalar}},
      {-4096, {0, 0, 0, 0, 0, 0, Global + Scalar}},
      {-4097, {0, 0, 0, 0, 0, 0, Scalar}},
      {-0x100001, {0, 0, 0, 0, 0, 0, 0}},
  };
  for (uint32_t family = 1; family <= std::size(cases[0].legal); ++family) {
    Target target(family);
    for (const auto& c : cases) {
      int legal = target->IsLegalFlatOffset(c.offset) * Flat + target->IsLegalGlobalOffset(c.offset) * Global +
                  target->IsLegalScratchOffset(c.offset) * Scratch + target->IsLegalScalarMemOffset(c.offset) * Scalar;
      EXPECT_EQ(c.legal[family - 1], legal) << c.offset << " " << family;
    }
  }
}

TEST(Target, RegistersAndWaves) {
  Target target(1);
  SCShaderDescription& d = target.description;
  SCShaderInfoCS* info = target.info<SCShaderInfoCS>();
  EXPECT_EQ(10u, target->WavesForVgprs(0));
  d.numVGPRsAvailable = 256;
  d.numSGPRsAvailable = 104;
  EXPECT_EQ(10u, target->WavesForVgprs(24));
  EXPECT_EQ(9u, target->WavesForVgprs(25));
  EXPECT_EQ(2u, target->WavesForVgprs(100));
  EXPECT_EQ(5u, target->WavesForSgprs(90));             // 92 with those of the hardware: 96 a wave
  EXPECT_EQ(2u, target->WavesForRegisters(10, 100));
  EXPECT_EQ(256u, target->GetVgprBudget());
  EXPECT_EQ(64u, target->VgprBudgetForWaves(4));
  EXPECT_EQ(24u, target->VgprBudgetForWaves(99));
  EXPECT_EQ(102u, target->GetSgprBudget());
  EXPECT_EQ(46u, target->SgprBudgetForWaves(10));
  d.numVGPRsReserved = 3;
  EXPECT_EQ(252u, target->GetVgprBudget());
  d.numVGPRsReserved = 300;
  EXPECT_EQ(0u, target->GetVgprBudget());
  d.numVGPRsReserved = 0;

  info->numThreadX = 1024;                              // 16 waves, 4 a unit
  EXPECT_EQ(64u, target->GetVgprBudget());
  info->ldsByteSize = 8192;                             // 4 groups of 16 waves
  EXPECT_EQ(10u, target->WavesForLds());
  info->numThreadX = 64;
  EXPECT_EQ(1u, target->WavesForLds());
  info->ldsByteSize = 32768;
  EXPECT_EQ(10u, target->WavesForLds());

  SCScheduler* limits = target->CreateRegisterLimits();
  EXPECT_EQ(128u, limits->vgprLimit);
  EXPECT_EQ(102u, limits->sgprLimit);
}

TEST(Target, ScalarRegisterBudget) {
  const struct {
    uint32_t family, available, reserved;
    std::vector<Switch> switches;
    int budget;                                         // -1: the compile ends
  } cases[] = {
      {1, 104, 0, {}, 102},    {1, 200, 0, {}, 102},       {1, 10, 9, {}, -1},        {4, 104, 0, {}, 102},
      {4, 100, 0, {Switch::SgprWrapWorkaround}, -1},
      {4, 90, 0, {Switch::SgprWrapWorkaround}, 88},
      {4, 90, 0, {Switch::SgprWrapWorkaround, Switch::TrapSgprs}, -1},
      {4, 104, 0, {Switch::Xnack}, 100},
      {4, 104, 6, {}, 96}, {4, 4, 8, {}, -1},          {7, 0xFFFFFFFF, 0, {}, -1},
  };
  for (const auto& c : cases) {
    Target target(c.family);
    target.description.numSGPRsAvailable = c.available;
    target.description.numSGPRsReserved = c.reserved;
    for (Switch s : c.switches) {
      target.compiler.switches.SetSwitch(s);
      ASSERT_TRUE(target.compiler.IsSwitchOn(s));
    }
    int budget = -1;
    try {
      budget = target->GetSgprBudget();
    } catch (const CompileAborted&) {
      EXPECT_EQ(SCFatalRegisters, target.compiler.errorCode);
    }
    EXPECT_EQ(c.budget, budget) << c.family << " " << c.available;
  }
}

TEST(Target, StagesOfMergedHardware) {
  const struct {
    uint32_t stage, mode;
    uint32_t offset, offset185, inputs;                 // offset with switch 185 on
    int places[3];                                      // of system values 0, 3 and 18
  } cases[] = {
      {SCStageVS, 0, 8, 8, 6, {2, 2, -1}},  {SCStageVS, 2, 8, 8, 9, {2, 5, -1}}, {SCStageVS, 7, 8, 8, 9, {2, 5, -1}},
      {SCStageVS, 4, 0, 0, 4, {2, 0, -1}},  {SCStageHS, 1, 8, 24, 4, {0, -1, 0}}, {SCStageGS, 3, 8, 24, 5, {2, -1, -1}},
      {SCStageDS, 2, 8, 8, 9, {3, -1, 8}},   {SCStageDS, 4, 0, 0, 4, {3, -1, 3}},  {SCStagePS, 5, 0, 0, 4, {-1, -1, -1}},
  };
  for (const auto& c : cases) {
    Target target(7, c.stage, c.mode);
    EXPECT_EQ(c.offset, target->GetMergedStageOffset());
    EXPECT_EQ(c.inputs, target->GetInputVgprCount());
    EXPECT_EQ(c.places[0], target->LocateSystemValue(0).reg);
    EXPECT_EQ(c.places[1], target->LocateSystemValue(3).reg);
    EXPECT_EQ(c.places[2], target->LocateSystemValue(18).reg);
    target.compiler.switches.SetSwitch(Switch::SplitUserData);
    EXPECT_EQ(c.offset185, target->GetMergedStageOffset());
    EXPECT_EQ(0u, Target(6, c.stage, c.mode)->GetMergedStageOffset());
  }
  SCTargetInfo::Place place = Target(7, SCStageGS, 3)->LocateSystemValue(12);
  EXPECT_EQ(1, place.reg);
  EXPECT_EQ(16u, place.offset);
  EXPECT_EQ(5, Target(6, SCStageGS, 3)->LocateSystemValue(13).reg);
}

TEST(Target, HardwareRegisters) {
  Target old(4, SCStageVS, 4), hestel(7, SCStageVS, 4);
  SCShaderInfoVS* vs = old.info<SCShaderInfoVS>();
  vs->clipDistanceMask = 0x03;
  vs->cullDistanceMask = 0x40;
  vs->writesPointSize = true;
  vs->usesMiscVector = 1;
  vs->writesObjPrimId = true;
  EXPECT_EQ(0x01E14003u, old->PackVsOutControl(vs));
  EXPECT_EQ(0x09E14003u, hestel->PackVsOutControl(vs));

  SCTargetInfo::VsResources r = {};
  r.scratch = r.streamOut = r.paramSlots = true;
  r.userSgprs = 33;
  r.streamOutBuffers = 5;
  EXPECT_EQ(0x00001503u, old->PackVsResources(r));
  EXPECT_EQ(0x10401503u, hestel->PackVsResources(r));
  EXPECT_EQ(0x00000183u, old->PackHsResources(true, 33, true, true));
  EXPECT_EQ(0x10000003u, hestel->PackHsResources(true, 33, true, true));
  EXPECT_EQ(0x10000003u, hestel->PackGsResources(true, 33, 2, true));
  EXPECT_EQ(0x10060003u, Target(7, SCStageVS, 7)->PackGsResources(true, 33, 2, true));
  EXPECT_EQ(0x1F9u << 15 | 0x1F9D, SCTargetInfo::PackCsResources({true, true, true, 3, true, 14, 0x3F9, true}));

  const uint32_t positions[] = {0, 4, 0x44, 0x444, 0x4444, 0x4444};
  for (uint32_t i = 0; i < 6; ++i) EXPECT_EQ(positions[i], SCTargetInfo::PackPositionFormat(i));
  EXPECT_EQ(0x45u, SCTargetInfo::PackPsInputControl(true, false, 0, 5));
  EXPECT_EQ(0x185u, SCTargetInfo::PackPsInputControl(false, true, 3, 5));
  EXPECT_EQ(0x286u, SCTargetInfo::PackPsInputControl(false, true, -1, 5));
  EXPECT_EQ(0u, SCTargetInfo::PackGsInstanceCount(0));
  EXPECT_EQ(0x15u, SCTargetInfo::PackGsInstanceCount(5));

  SCTargetInfo::DepthControl depth = {};
  depth.depthExport = depth.kill = depth.execOnHierFail = depth.depthGreater = depth.pops = true;
  EXPECT_EQ(0x4241u, old->PackDepthControl(depth));
  depth.earlyDepthStencil = true;
  EXPECT_EQ(0x15451u, hestel->PackDepthControl(depth));
}

// The instructions that the target writes itself, as text.
TEST(Target, FloatModeChange) {
  const struct {
    uint32_t family;
    SCTargetInfo::FloatMode now, old;
    bool skipEqual, half;
    const char* code;                                   // nothing: no change
  } cases[] = {
      {1, {0x1C0, 0}, {0x1C0, 0}, true, false, ""},
      {1, {0x1C0, 0}, {0x1F0, 0}, true, false, "s0 = S_MOV_B32 448\n%8.1 = S_SETREG_B32 0x4801, s0\n"},
      {2, {0xFC0, 0}, {0x3C0, 0}, true, false, ""},
      {2, {0x1C0, 0}, {0x1C0, 0}, false, true, "%8.1 = S_SETREG_IMM32_B32 0x3801, 448\n"},
      {7, {0x1C0, 0x2000}, {0x1C0, 0}, true, false, "%8.1 = S_SETREG_IMM32_B32 1473, 1\n"},
      {7, {0x1C0, 0}, {0x1F0, 0x2000}, true, false,
       "%8.1 = S_SETREG_IMM32_B32 0x4801, 448\nS_NOP 0\n%8.1 = S_SETREG_IMM32_B32 1473, 0\n"},
  };
  for (const auto& c : cases) {
    Target target(c.family);
    SCBlock* block = target.compiler.cfg->NewBlock();
    SCInst* end = SCInst::Create(&target.compiler, op::S_ENDPGM);
    block->Append(end);
    EXPECT_EQ(c.code[0] != 0, target->EmitFloatModeChange(end, c.now, c.old, c.skipEqual, c.half));
    std::string code;
    for (SCInst* inst : block->insts)
      if (inst != end) code += PrintInst(inst) + "\n";
    EXPECT_EQ(c.code, code);
  }
}

TEST(Target, ScratchAccess) {
  Target target(7);
  std::string error;
  ASSERT_TRUE(ReadCFG(&target.compiler,
                      "func main b0 b0\n"
                      "b0 in main:\n"
                      "  s0:16 = INPUT_REGISTER\n"
                      "  s1 = INPUT_REGISTER\n"
                      "  v0 = BUFFER_LOAD_DWORD 8, 0, 0\n"
                      "  S_ENDPGM\n"
                      "known scratchResource = s0\n"
                      "known scratchOffset = s1\n",
                      &error))
      << error;
  EXPECT_EQ(op::BUFFER_LOAD_SSHORT, target->GetScratchLoadOpcode(2, true));
  EXPECT_EQ(op::BUFFER_STORE_BYTE, target->GetScratchStoreOpcode(1));
  for (SCInst* inst : target.compiler.cfg->GetMainEntryBlock()->insts)
    if (inst->opcode == op::BUFFER_LOAD_DWORD) {
      target->SetupScratchLoad(inst);
      EXPECT_EQ("v0 = BUFFER_LOAD_DWORD 8, s1, s0 {addTid=1}", PrintInst(inst));
    }
}

TEST(Target, ComputeInputs) {
  Target target(4);
  std::string error;
  ASSERT_TRUE(ReadCFG(&target.compiler,
                      "func main b0 b0\n"
                      "b0 in main:\n"
                      "  s0:12 = INPUT_REGISTER\n"
                      "  s1 = INPUT_REGISTER\n"
                      "  s2 = INPUT_REGISTER\n"
                      "known 28 = s0\n"
                      "known 27 = s1\n"
                      "known scratchOffset = s2\n",
                      &error))
      << error;
  const SCWellKnownValues& known = target.compiler.cfg->known;
  SCLiveInList liveIns(5);
  target->CollectLiveIns(SCModeCompute, liveIns);
  EXPECT_EQ(5, known.fromHardware[HwGroupIds]->GetDst()->reg);
  EXPECT_EQ(8, known.fromHardware[HwGroupSize]->GetDst()->reg);
  EXPECT_EQ(9, known.scratchOffset->GetDst()->reg);
  EXPECT_EQ(10u, liveIns.next);
}

}  // namespace
