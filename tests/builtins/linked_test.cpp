// Programs whose parts were compiled apart: what the library needs is known only when they are linked.
#include <gtest/gtest.h>

#include <array>

#include "tools/host_kernel.h"
#include "vtc.h"

namespace {

// Both have local memory, barriers and texts for the host; only the second one's functions exchange something.
constexpr const char* kSources[] = {
    R"(int sum(int);
       kernel void k(global int* x) {
         local char c;
         local long16 own[4];
         const int i = get_local_id(0);
         own[i] = i * 3, c = 7;
         barrier(CLK_LOCAL_MEM_FENCE);
         x[i] = sum(i * 3) * 100 + (int)own[i ^ 1].s7 * 10 + ((size_t)own % 128 ? 0 : c);
         if (x[i] < 0) printf("%d", i);
       })",
    R"(int sum(int x) {
       #if __OPENCL_C_VERSION__ >= 200
         return work_group_reduce_add(x);
       #else
         return 18;
       #endif
       }
       kernel void z(global int* x) {
         local int own[4];
         const int i = get_local_id(0);
         own[i] = i;
         barrier(CLK_LOCAL_MEM_FENCE);
         x[i] = own[i ^ 1];
         if (x[i] < 0) printf("%d", i);
       })"};

struct Way {
  bool throughSpir, eachLinkedBefore, secondFirst;
};

class LinkedPrograms : public testing::TestWithParam<Way> {
 protected:
  ~LinkedPrograms() {
    for (BinaryHandle* binary : binaries) vtcBinaryFini(binary);
    vtcCompilerFini(compiler);
  }

  // The binary with the machine code.
  BinaryHandle* make(const char* arch, const char* chip, const char* secondOptions) {
    const TargetInfo target = vtcGetTargetInfo(arch, chip, nullptr);
    const VtcBinaryType type = GetParam().throughSpir ? VTC_TYPE_SPIR_BINARY : VTC_TYPE_LLVMIR_BINARY;
    for (int i = 0; i < 2; ++i) {
      binaries[i] = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
      vtcInsertSection(compiler, binaries[i], kSources[i], strlen(kSources[i]), VTC_SEC_SOURCE);
      succeeds(vtcCompile(compiler, binaries[i], i ? secondOptions : "", VTC_TYPE_OPENCL, type, nullptr));
      if (GetParam().eachLinkedBefore)
        succeeds(vtcLink(compiler, binaries[i], 0, nullptr, VTC_TYPE_LLVMIR_BINARY, "", nullptr));
    }
    const bool second = GetParam().secondFirst;
    succeeds(vtcLink(compiler, binaries[second], 1, &binaries[!second], VTC_TYPE_LLVMIR_BINARY, "", nullptr));
    succeeds(vtcCompile(compiler, binaries[second], "", VTC_TYPE_LLVMIR_BINARY, VTC_TYPE_ISA, nullptr));
    return binaries[second];
  }
  void succeeds(VtcError error) { ASSERT_EQ(error, VTC_SUCCESS) << vtcGetCompilerLog(compiler); }

  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* binaries[2] = {};
};

TEST_P(LinkedPrograms, RunOnHosts) {
  BinaryHandle* whole = make(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", "-cl-std=CL2.0");
  size_t size = 0;
  const void* object = vtcExtractSection(compiler, whole, &size, VTC_SEC_ISA, nullptr);
  ASSERT_TRUE(object);
  HostProgram program(compiler, object, size, whole);
  std::array<int, 4> x = {};
  int* const pointer = x.data();
  ArgumentBlock block;
  block.add(&pointer, sizeof pointer);
  program.run("k", block, {{4}, {4}});
  EXPECT_EQ(x, (std::array{1837, 1807, 1897, 1867}));
  program.run("z", block, {{4}, {4}});
  EXPECT_EQ(x, (std::array{1, 0, 3, 2}));
}

TEST_P(LinkedPrograms, AreMadeForGpus) { make(sizeof(void*) == 8 ? "zoril64" : "zoril", "Deverel", ""); }

INSTANTIATE_TEST_SUITE_P(, LinkedPrograms,
                         testing::Values(Way{false, false, false}, Way{false, true, true}, Way{true, false, true},
                                         Way{true, true, false}));

}  // namespace
