/*
 * Pins the exact text that the dump functions of the shader compiler's export table print for
 * source shaders, shader outputs and constants. A test fills a record by hand, one of the dump()
 * overloads passes it to the matching table entry, and printed() gathers the callback's output
 * into one string to compare. Short dumps are compared whole, while the long shader data dumps are
 * mostly searched for fragments. Many inputs are packed words, so the expected text also fixes
 * which bits feed which printed value.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "sc/interface/export_table.h"

namespace {

// What a dump of the export table prints; it gets the table, the print handle and the callback.
template <class Dump>
std::string printed(const Dump& dump) {
  SCExportTable table;
  SCGetExportFunctions(&table);
  std::string text;
  // The lambda captures nothing, so it can serve as a plain callback; the string it appends to
  // travels through the handle instead. Each call is formatted into 1024 bytes, and vsnprintf cuts
  // off anything longer.
  dump(table, &text, [](void* handle, const char*, const char* format, va_list arguments) -> uint32_t {
    char line[1024];
    vsnprintf(line, sizeof line, format, arguments);
    static_cast<std::string*>(handle)->append(line);
    return 0;
  });
  return text;
}

std::string dump(const SC_SRCSHADER& source) {
  return printed(
      [&](SCExportTable& sc, void* handle, SCPrintCallback print) { sc.SCDumpSourceShader(handle, &source, print); });
}

std::string dump(const SCShaderOutput& output) {
  return printed(
      [&](SCExportTable& sc, void* handle, SCPrintCallback print) { sc.SCDumpShaderData(handle, &output, print); });
}

std::string dump(const SCShaderDescription& description, uint32_t mode) {
  return printed([&](SCExportTable& sc, void* handle, SCPrintCallback print) {
    sc.SCDumpConstants(handle, &description, mode, print);
  });
}

// The dump receives just the common base of the record, so size and shaderKind must describe the
// real type. make_unique value-initializes the object, and the tests count on fields they don't
// set being printed as zero.
template <class Output>
std::unique_ptr<Output> record(SCStage stage, uint32_t chipId) {
  auto output = std::make_unique<Output>();
  output->size = sizeof(Output);
  output->shaderKind = stage;
  output->chipId = chipId;
  return output;
}

const std::string kHeader = "; ------------- SC_SRCSHADER Dump ------------------\n";

}  // namespace

TEST(SourceShaderDump, EmptyProgram) {
  std::string expected = kHeader;
  // Constant kind is the outer loop and stage the inner one: the three Int counts come first, then
  // Bool, then Float.
  for (const char* kind : {"Int", "Bool", "Float"})
    for (const char* stage : {"VS", "PS", "GS"})
      expected += std::string("SC_SHADERSTATE: u32Num") + kind + stage + "Const = 0\n";
  expected += "u32SCOptions[0] = 0x00000000";
  for (int i = 0; i < 6; i++) expected += ",0x00000000";
  EXPECT_EQ(dump(SC_SRCSHADER{}), expected + "\n");
}

TEST(SourceShaderDump, EverythingSet) {
  const SCIntConst ints[] = {{3, 1, 2, 0}, {4, 0, 1, 0}};
  const uint32_t bools[] = {1, 0};
  SCFloatConst real{};
  const float values[4] = {1, -0.5f, 0, 100};
  memcpy(real.xyzw, values, sizeof values);
  SCShaderDescription description{};
  description.scheduleStrategy = 13;
  // Fills the rows with 1,2,3 and 4,5,6. The dump pairs them by column, hence vmem=(1,4),
  // smem=(2,5), lds=(3,6).
  for (int i = 0; i < 6; i++) description.scheduleWindows[i / 3][i % 3] = i + 1;
  description.minVgprStrategy = 0x11;

  SC_SRCSHADER source{};
  source.u32NumIntConst[0] = 2;
  source.intConsts[0] = ints;
  source.u32NumBoolConst[1] = 2;
  source.boolConsts[1] = bools;
  source.u32NumFloatConst[2] = 1;
  source.floatConsts[2] = &real;
  // One bit per constant, 32 to a word: word 0 bit 0 is 0, word 1 bit 1 is 32+1=33, and word 7 bit
  // 31 is 7*32+31=255.
  source.fConstantsAvailable[0] = 1;
  source.fConstantsAvailable[1] = 2;
  source.fConstantsAvailable[7] = 1u << 31;
  // Bits 0 and 1 come out as SCOption_C0 and SCOption_C1. The top bit of word 6 shows up in the
  // hex list but adds no name.
  source.u32SCOptions[0] = 3;
  source.u32SCOptions[6] = 1u << 31;  // no option
  source.description = &description;
  // A constants heading ends without a newline, so the first constant follows it on the same line.
  EXPECT_EQ(dump(source), kHeader + R"(SC_SHADERSTATE: u32NumIntVSConst = 2
SC_SHADERSTATE: u32NumIntPSConst = 0
SC_SHADERSTATE: u32NumIntGSConst = 0

SC_SHADERSTATE: *** Integer VS ConstantsSC_SHADERSTATE: i0 = Count(3), LoopStart(1), LoopStep(2)
SC_SHADERSTATE: i1 = Count(4), LoopStart(0), LoopStep(1)
SC_SHADERSTATE: u32NumBoolVSConst = 0
SC_SHADERSTATE: u32NumBoolPSConst = 2
SC_SHADERSTATE: u32NumBoolGSConst = 0

SC_SHADERSTATE: *** Bool PS ConstantsSC_SHADERSTATE: b0 = TRUE
SC_SHADERSTATE: b1 = FALSE
SC_SHADERSTATE: u32NumFloatVSConst = 0
SC_SHADERSTATE: u32NumFloatPSConst = 0
SC_SHADERSTATE: u32NumFloatGSConst = 1

SC_SHADERSTATE: *** Float GS ConstantsSC_SHADERSTATE: c0 = (1.0,-0.5,0.0,100.0)
fConstantsAvailable = [0, 33, 255]
u32SCOptions[0] = 0x00000003,0x00000000,0x00000000,0x00000000,0x00000000,0x00000000,0x80000000
SCOption_C0,SCOption_C1
ScheduleStrategy = 13(listuser), vmem=(1,4), smem=(2,5), lds=(3,6)
MinVGPR strategy = 0x11
)");
}

// Streams the whole dump on failure. When the argument is a call such as dump(*vertex), that call
// is then made a second time.
#define EXPECT_TEXT(part, text) EXPECT_NE(text.find(part), std::string::npos) << text

TEST(ShaderDataDump, Compute) {
  // The third and fourth fields are a register offset and a count. With firstUserSgpr 8, {2, 4}
  // becomes s[10:13] and {0, 1} becomes s8. The size in the top byte is stored minus one, so 7
  // prints as 8 dwords.
  UserDataElement direct[] = {{4, 3, 2, 4, 0}, {15, 7, 0, 1, 0}}, extended[] = {{17, 7u << 24, 2, 1 | 1 << 24, 0}};
  auto output = record<SCShaderOutputCS>(SCStageCS, 14);
  output->codeLenInByte = 64;
  output->launchModeFlags = 0x2400;
  output->firstUserSgpr = 8;
  output->userElements = direct, output->userElementCount = 2;
  output->extUserElements = extended, output->extUserElementCount = 1;
  output->NumVgprs = 7;
  output->fConstantUsage[1] = 2;
  output->stats.scheduleScores[0] = 1.5;
  // 2 << 1 | 1 << 7 is 0x84, which decodes to USER_SGPR 2 and TGID_X_EN 1.
  output->COMPUTE_PGM_RSRC2 = 2 << 1 | 1 << 7;
  output->NumThreadX = 64;
  const std::string text = dump(*output);
  // Position 0 ties the heading to the very start of the dump, which a plain fragment search would
  // not.
  EXPECT_EQ(text.find("; ----------------- CS Data ------------------------\n\ncodeLenInByte        = 64 bytes;\n\n"),
            0u);
  EXPECT_TEXT(
      "; launchModeFlags    = 0x00002400\nreserved             = 0x00000001;\nexternalLogicalBinding = TRUE;\n\n",
      text);
  EXPECT_TEXT("userElementCount     = 2;\n"
              ";  userElements[0]      = IMM_UAV, rangeId=0, descriptorId=3, elementSize=1, s[10:13]\n"
              ";  userElements[1]      = IMM_KERNEL_ARG, DirectiveOffset=7, s8\n"
              "extUserElementCount  = 1;\n"
              ";  extUserElements 1[0] = PTR_RESOURCE_TABLE, Element=8 dwords, offset 2 dwords\n"
              "NumVgprs             = 7;\nNumSgprs             = 0;\nFloatMode ", text);
  EXPECT_TEXT(";fConstantUsage[c32 to c63]  = 0x00000002\n\n; Shader Stats\nNumInst         = 0\n", text);
  EXPECT_TEXT("blocks: \n                = 1.50 \n\n"
              ";COMPUTE_PGM_RSRC2       = 0x00000084\n"
              "COMPUTE_PGM_RSRC2:USER_SGPR      = 2\n"
              "COMPUTE_PGM_RSRC2:TGID_X_EN      = 1\n"
              "NumThreadX                       = 64\n", text);

  // A record that is smaller than its stage's: only what all have.
  output->shaderKind = SCStageVS;
  // Position 0 here means that no stage heading comes before the common part.
  EXPECT_EQ(dump(*output).find("\ncodeLenInByte "), 0u);
}

TEST(ShaderDataDump, GraphicsStages) {
  auto vertex = record<SCShaderOutputVS>(SCStageVS, 16);
  vertex->inputCount = 1, vertex->inputMapping[0] = 6 | 2 << 8 | 3 << 16 | 4 << 20 | 1 << 28;
  // Five mappings are declared but the list ends after [2], so the smaller export count limits it.
  vertex->outputMappingCount = 5, vertex->paramExportCount = 3;
  // On chip 16, bit 28 adds 32 to the count held from bit 1 up: 32+3=35. With chip 11 below, the
  // same word gives 3.
  vertex->SPI_SHADER_PGM_RSRC2_VS = 1 << 28 | 3 << 1;
  std::string text = dump(*vertex);
  EXPECT_TEXT(";   [0] generic, usageIdx  2, channelMask  3, v[4:5]\n", text);
  EXPECT_TEXT("\n;   [2] position,  usageIdx 0, paramIdx 0, paramSlot 0\n\ncodeLen", text);
  EXPECT_TEXT("; SPI_SHADER_PGM_RSRC2_VS = 0x10000006\nSSPRV:USER_SGPR             = 35\n; PA_CL_VS_OUT_CNTL ", text);
  vertex->chipId = 11;
  EXPECT_TEXT("\nSSPRV:USER_SGPR             = 3\n", dump(*vertex));

  auto pixel = record<SCShaderOutputPS>(SCStagePS, 14);
  // Kind 2 is color and the mask 15 sits at bit 16. The two highest fields account for
  // DefaultVal={1,1,1,1} and FlatShade.
  pixel->inputCount = 1, pixel->inputMapping[0][0] = 2 | 15 << 16 | 3 << 28 | 1 << 30;
  pixel->SPI_SHADER_Z_FORMAT = 4;
  pixel->DB_SHADER_CONTROL = 2 << 13;
  text = dump(*pixel);
  EXPECT_TEXT(";   [0] color,  usageIdx 0, channelMask 15, param0, paramSlot0, DefaultVal={1,1,1,1} FlatShade\n", text);
  EXPECT_TEXT("SPZF:Z_EXPORT_FORMAT        = 4; SPI_SHADER_FP16_ABGR\n", text);
  EXPECT_TEXT("DB:CONSERVATIVE_Z_EXPORT    = 2; EXPORT_GREATER_THAN_Z\n", text);

  auto geometry = record<SCShaderOutputGS>(SCStageGS, 14);
  geometry->geometry.inputs.unknown = 1;
  text = dump(*geometry);
  EXPECT_TEXT("; Input Usage\n;   Unknown usage\n", text);
  EXPECT_TEXT("; maxOutputVertexCount     = 0\n\n; ----------------- VS Data ", text);

  auto hull = record<SCShaderOutputHS>(SCStageHS, 14);
  // Vertex index 2 is in the low byte, element index 3 at bit 8 and channel mask 1 at bit 16.
  hull->hull.controlPoints.count = 1, hull->hull.controlPoints.entries[0] = 2 | 3 << 8 | 1 << 16;
  EXPECT_TEXT(";   [0] vertexIdx  2, elementIdx  3, channelMask  1\n", dump(*hull));
}

// Records of two programs that run as one, whichever of them the client calls it by.
TEST(ShaderDataDump, Pairs) {
  // The stage is the same as for the plain hull record above, so the kind alone can't tell the two
  // apart; record() also stores the size and chip id.
  auto local = record<SCShaderOutputLsHs>(SCStageHS, 16);
  local->inputCount = 1, local->inputMapping[0] = 6 | 2 << 8 | 3 << 16 | 4 << 20;
  local->hull.numInputCP = 5, local->lsStride = 7;
  std::string text = dump(*local);
  EXPECT_TEXT("VS Data ------------------------\n; Input Semantic Mappings\n;   [0] generic, ", text);
  EXPECT_TEXT("\n; numInputCP                = 5\n; lsStride                  = 7\n", text);

  auto geometry = record<SCShaderOutputEsGs>(SCStageVS, 16);
  geometry->geometry.copyShader.outputMappingCount = geometry->geometry.copyShader.paramExportCount = 1;
  geometry->geometry.maxOutputVertexCount = 3, geometry->esGsRingItemSize = 4;
  text = dump(*geometry);
  EXPECT_TEXT(";    No input mappings\n; Output Semantic Mappings\n;   [0] position,  usageIdx 0", text);
  EXPECT_TEXT("; maxOutputVertexCount     = 3\n\n; PA_CL_VS_OUT_CNTL ", text);
  EXPECT_TEXT("; esGsRingItemSize          = 4\n", text);
  // Equal first and last positions mean the heading isn't repeated. Once the copy shader has code,
  // a second VS section appears and the positions differ.
  EXPECT_EQ(text.find("VS Data"), text.rfind("VS Data"));
  geometry->geometry.copyShader.codeLenInByte = 8;
  text = dump(*geometry);
  EXPECT_NE(text.find("VS Data"), text.rfind("VS Data"));
}

TEST(ConstantsDump, Modes) {
  const uint32_t words[8] = {1, 2, 3, 4, 5, 6, 7, 8};
  SCStaticDescriptor descriptors[] = {{0, 5, words}, {1, 5, words}};
  // The first element's 7 << 24 prints as size 8. The second packs 1, 2 and 3 at bits 20, 2 and 0.
  // Type 40 yields no line, although the capacity of 3 includes it.
  UserDataElement elements[] = {{0, 3 | 7u << 24, 2, 8, 5}, {5, 1u << 20 | 2 << 2 | 3, 4, 1, 0}, {40, 0, 0, 0, 0}};
  auto description = std::make_unique<SCShaderDescription>();
  description->userElements = elements, description->userElementCapacity = 3;
  description->staticDescriptors = descriptors, description->staticDescriptorCount = 2;
  EXPECT_EQ(dump(*description, 1), "//! constants:\n//! user_data = IMM_RESOURCE, 3, 8, 0, 2, 8\n"
                                   "//! user_data = IMM_ALU_FLOAT_CONST, 1, 2, 3, 4, 1\n");
  // The flag changes the keyword, appends each element's last field (5 and 0) and adds the static
  // descriptors. Of the two descriptors, just the one of type 0 is printed.
  description->launchModeFlags = SCLaunchExternalLogicalBinding;
  EXPECT_EQ(dump(*description, 1), "//! constants:\n//! user_data_logical_id = IMM_RESOURCE, 3, 8, 0, 2, 8, 5\n"
                                   "//! user_data_logical_id = IMM_ALU_FLOAT_CONST, 1, 2, 3, 4, 1, 0\n"
                                   "//! static_descriptor = IMM_RESOURCE, 5, 0x1,0x2,0x3,0x4,0x5,0x6,0x7,0x8,\n");
  description->numSGPRsAvailable = 102;
  EXPECT_EQ(dump(*description, 2),
            "\n;numVGPRsAvailable    = 0\n;numVGPRsReserved     = 0\n;numSGPRsAvailable    = 102\n"
            ";numSGPRsReserved     = 0\n;numUserDataAvailable = 0\n\n");
  // Mode 3 reads the transform's own element list. Its lines leave out the logical id even though
  // the launch flag is still set.
  description->transform.userElements = elements, description->transform.userElementCount = 1;
  description->transform.dataInVgpr = 3;
  const std::string text = dump(*description, 3);
  EXPECT_TEXT(
      "//! ts_desc_scratch_offset = 0\n//! ts_desc_user_data = IMM_RESOURCE, 3, 8, 0, 2, 8\n//! ts_desc_data_in = 3, "
      "0\n",
      text);
  // A mode past the three above prints nothing at all.
  EXPECT_EQ(dump(*description, 4), "");
}
