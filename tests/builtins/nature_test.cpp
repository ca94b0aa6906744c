// A program tells which of its kernels have work-items that wait for each other.
#include "builtins/kernel_test.h"

namespace {

struct KernelNature : KernelTest {
  KernelNature()
      : KernelTest(
            "void wait(void) { barrier(CLK_LOCAL_MEM_FENCE); }"
            "kernel void direct(global int* p) { barrier(CLK_GLOBAL_MEM_FENCE); *p = 1; }"
            "kernel void throughFunction(global int* p) { wait(); *p = 1; }"
            "kernel void throughCopy(global int* p, local int* l) {"
            "  event_t e = async_work_group_copy(l, p, (size_t)4, (event_t)0); wait_group_events(1, &e); }"
            "kernel void free(global int* p) { *p = get_local_id(0); }") {}
};

TEST_F(KernelNature, FollowsCalls) {
  for (const char* kernel : {"direct", "throughFunction", "throughCopy"}) {
    const uintptr_t nature = program->symbol("__OpenCL_" + std::string(kernel) + "_nature");
    ASSERT_TRUE(nature) << kernel;
    EXPECT_EQ(*reinterpret_cast<uint32_t*>(nature), 1u);
  }
  EXPECT_FALSE(program->symbol("__OpenCL_free_nature"));
}

}  // namespace
