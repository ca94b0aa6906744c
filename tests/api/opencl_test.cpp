// OpenCL C through the exported functions.
#include "api/fixture.h"

static VtcError compile(Compiler& compiler, Binary& binary, const std::string& source) {
  vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
  return vtcCompile(compiler, binary, "", VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
}

TEST(Opencl, AnErrorIsInTheLogAndTheNextCompileIsRight) {
  Compiler compiler;
  Binary binary(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic");
  EXPECT_NE(compile(compiler, binary, "kernel void k(global int* p) {\n  p[0] = x;\n}\n"), VTC_SUCCESS);
  EXPECT_NE(compiler.log().find("line 2: error: identifier \"x\" is undefined"), std::string::npos) << compiler.log();
  EXPECT_EQ(compile(compiler, binary, "kernel void k(global int* p) {\n  p[0] = 1;\n}\n"), VTC_SUCCESS) << compiler.log();
  EXPECT_NE(binary.section(compiler, VTC_SEC_ISA), "");
}
