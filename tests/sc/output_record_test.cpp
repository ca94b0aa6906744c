// What the driver learns about a compute shader.
#include "sc/compile_il.h"
#include "sc/compute_shader.h"
#include "sc/core/pipeline.h"
#include "sc/il_translation.h"
#include "sc/target/target_info.h"

using namespace sc;

namespace {

TEST(OutputRecord, ComputeShaders) {
  for (uint32_t family : {uint32_t(chip::Deverel), uint32_t(chip::Orbeck)}) {
    sctest::ComputeShader shader(family);
    std::vector<UserDataElement> elements(3);
    shader.description[0].userElements = elements.data();
    shader.description[0].userElementCapacity = elements.size();
    Compiler* c = &shader.compiler;
    c->cfg = shader.Read("s[12]:16 = INPUT_REGISTER {markerKind=3 markerValue=1}\n"
                         "s[0]:32 = INPUT_REGISTER {markerKind=5 markerValue=11}\n"
                         "s[4] = S_MOV_B32 s[0]\nS_ENDPGM");
    c->cfg->CreateScratchGlobalDescriptorSized(5, 1);
    auto* info = static_cast<SCShaderInfoCS*>(c->shaderInfo);
    info->usesGroupIdX = info->usesGroupIdY = info->usesGroupIdZ = true;
    info->threadIdComponents = 2;
    info->ldsByteSize = 10000;
    c->cfg->known.fromHardware[HwGroupSize] = c->cfg->GetMainEntryBlock()->GetFirstInst();
    ASSERT_TRUE(shader.Assemble()) << c->errorCode;
    ASSERT_EQ(0u, info->FillOutput(&shader.output));
    EXPECT_EQ(family == chip::Orbeck ? 0xA17A1u : 0x1417A1u, shader.output.COMPUTE_PGM_RSRC2);
    EXPECT_EQ(8u, shader.output.ScratchSize);
    EXPECT_EQ(8u, shader.output.codeLenInByte);
    EXPECT_EQ(8u, shader.output.pm4CrcCodeLength);
    ASSERT_EQ(2u, shader.output.userElementCount);
    EXPECT_EQ(4u, elements[0].dataClass);    // IMM_UAV
    EXPECT_EQ(11u, elements[0].id);
    EXPECT_EQ(12u, elements[1].start);

    shader.description[0].userElementCapacity = 1;   // the client has no room for the second
    EXPECT_EQ(uint32_t(SCFatalUserDataLayout), info->FillOutput(&shader.output));
  }
}

// The record is compile.output then.
void Compile(sctest::IlCompile& compile, const char* program) {
  const IlTranslation il(program);
  ASSERT_TRUE(il.good) << il.messages;
  ASSERT_EQ(0u, compile.Run(4, il.words, 2)) << compile.client.printed;
}

}  // namespace

// Buffers that are only read are told apart. What a register chooses may be any, from the instruction's number on.
TEST(OutputRecord, NamesUavs) {
  sctest::IlCompile compile;
  Compile(compile, R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_raw_uav_id(1)
dcl_uav_id(2)_type(2d)_fmtx(float)
dcl_raw_uav_id(4)
dcl_raw_uav_id(5)
uav_raw_load_id(1) r1.x, vTidInGrp0.x
uav_load_id(2) r2, vTidInGrp0
uav_raw_load_ext_id(4) r3.x, vTidInGrp0.x, r1.x
iadd r1, r1.x, r2
iadd r1, r1, r3.x
uav_raw_store_id(0) mem0, vTidInGrp0.x, r1
end
)");
  EXPECT_EQ(0x37u, compile.output.uavResourceUsage[0]);
  EXPECT_EQ(0x32u, compile.output.uavReadOnlyUsage[0]);
}

// Float constants lie in a buffer that has a number, too: the client gives some of its rows to the program's own.
TEST(OutputRecord, NamesFloatConstants) {
  sctest::IlCompile compile;
  Compile(compile, R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb20[64]
dcl_raw_uav_id(0)
dcl_literal l0, 2, 0, 0, 0
mov r2, l0
mov r3, c8 ; nobody reads it
add r1, c3, cb20[34]
add r1, r1, cb20[r2.x+9]
add r1, r1, cb20[vTidInGrp0.x+5]
add r1, r1, cb19[7]
uav_raw_store_id(0) mem0, vTidInGrp0.x, r1
end
)");
  EXPECT_EQ(1u << 3 | 1u << 11, compile.output.fConstantUsage[0]);
  EXPECT_EQ(1u << 2, compile.output.fConstantUsage[1]);
  EXPECT_EQ(1u << 5, compile.output.fArrayConstantUsage[0]);
}

// Who knows the word that ends a loop can tell it to the next compile, which then counts the rounds.
TEST(OutputRecord, NamesConstantsThatEndLoops) {
  sctest::IlCompile compile;
  Compile(compile, R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 4, 0
mov r1, l0.x
whileloop
  ige r1.z, r1.x, cb1[2].y
  break_logicalnz r1.z
  ixor r1.y, r1.y, cb1[3].x
  iadd r1.x, r1.x, l0.y
endloop
mov r2.x, vTidInGrp0.x
whileloop
  ige r1.z, r2.x, cb1[1].x
  break_logicalnz r1.z
  ixor r1.y, r1.y, r2.x
  iadd r2.x, r2.x, l0.y
endloop
uav_raw_store_id(0) mem0.x, l0.x, r1.y
end
)");
  ASSERT_EQ(2u, compile.output.userDataRequestCount);
  EXPECT_EQ(1u | 2 << 8 | 1 << 22, compile.output.userDataRequests[0]);
  EXPECT_EQ(1u | 1 << 8, compile.output.userDataRequests[1]);

  // The record tells nothing of the program that it was used for before.
  sctest::IlCompile fresh;
  for (sctest::IlCompile* other : {&compile, &fresh}) {
    other->elements.resize(other->description[0].userElementCapacity);
    ASSERT_EQ(0u, other->Run(4, IlTranslation("il_cs_2_0\ndcl_num_thread_per_group 64\nend\n").words, 2));
    other->output.code = nullptr, other->output.userElements = nullptr;
  }
  EXPECT_EQ(0, memcmp(&compile.output, &fresh.output, sizeof fresh.output));
}
