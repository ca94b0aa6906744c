// A fixture with a program in OpenCL C, whose kernels tests run in this process.
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string_view>

#include "tools/host_kernel.h"
#include "vtc.h"

class KernelTest : public testing::Test {
 protected:
  explicit KernelTest(std::string_view source, const char* options = "") {
    VtcError error;
    const TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", &error);
    compiler = vtcCompilerInit(nullptr, nullptr);
    binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
    vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
    EXPECT_EQ(vtcCompile(compiler, binary, options, VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr), VTC_SUCCESS)
        << vtcGetCompilerLog(compiler);
    size_t size = 0;
    const void* object = vtcExtractSection(compiler, binary, &size, VTC_SEC_ISA, &error);
    program = std::make_unique<HostProgram>(compiler, object, size, binary);
  }
  ~KernelTest() {
    program.reset();
    vtcBinaryFini(binary);
    vtcCompilerFini(compiler);
  }

  template <class... Pointers>
  void run(const char* kernel, size_t items, const Pointers&... arguments) {
    ArgumentBlock block;
    (block.add(&arguments, sizeof arguments), ...);
    program->run(kernel, block, {{items}, {}});
  }

  CompilerHandle* compiler;
  BinaryHandle* binary;
  std::unique_ptr<HostProgram> program;
};
