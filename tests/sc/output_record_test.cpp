// What the driver learns about a compute shader.
#include "sc/compute_shader.h"
#include "sc/core/pipeline.h"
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

}  // namespace
