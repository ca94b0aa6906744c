#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "sc/interface/export_table.h"

namespace {

std::string dump(const SC_SRCSHADER& source) {
  SCExportTable table;
  SCGetExportFunctions(&table);
  std::string text;
  table.SCDumpSourceShader(&text, &source,
                           [](void* handle, const char*, const char* format, va_list arguments) -> uint32_t {
                             char line[1024];
                             vsnprintf(line, sizeof line, format, arguments);
                             static_cast<std::string*>(handle)->append(line);
                             return 0;
                           });
  return text;
}

const std::string kHeader = "; ------------- SC_SRCSHADER Dump ------------------\n";

}  // namespace

TEST(SourceShaderDump, EmptyProgram) {
  std::string expected = kHeader;
  for (const char* kind : {"Int", "Bool", "Float"})
    for (const char* stage : {"VS", "PS", "GS"})
      expected += std::string("SC_SHADERSTATE: u32Num") + kind + stage + "Const = 0\n";
  expected += "u32SCOptions[0] = 0x00000000";
  for (int i = 0; i < 6; i++) expected += ",0x00000000";
  EXPECT_EQ(dump({}), expected + "\n");
}

TEST(SourceShaderDump, EverythingSet) {
  const SCIntConst ints[] = {{3, 1, 2, 0}, {4, 0, 1, 0}};
  const uint32_t bools[] = {1, 0};
  SCFloatConst real{};
  const float values[4] = {1, -0.5f, 0, 100};
  memcpy(real.xyzw, values, sizeof values);
  SCShaderDescription description{};
  description.scheduleStrategy = 13;
  for (int i = 0; i < 6; i++) description.scheduleWindows[i / 3][i % 3] = i + 1;
  description.minVgprStrategy = 0x11;

  SC_SRCSHADER source{};
  source.u32NumIntConst[0] = 2;
  source.intConsts[0] = ints;
  source.u32NumBoolConst[1] = 2;
  source.boolConsts[1] = bools;
  source.u32NumFloatConst[2] = 1;
  source.floatConsts[2] = &real;
  source.fConstantsAvailable[0] = 1;
  source.fConstantsAvailable[1] = 2;
  source.fConstantsAvailable[7] = 1u << 31;
  source.u32SCOptions[0] = 3;
  source.u32SCOptions[6] = 1u << 31;  // no option
  source.description = &description;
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
