// Vectors of three take three elements of memory: not one byte of the next page.
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>

#include "builtins/kernel_test.h"

namespace {

struct VectorsOfThree : KernelTest, testing::WithParamInterface<const char*> {
  VectorsOfThree()
      : KernelTest(
            "kernel void twice(global float* p) { vstore3(vload3(0, p) * 2.0f, 0, p); }"
            "kernel void halves(global half* h, global float* p) { vstore_half3(vload_half3(0, h) * 2.0f, 0, h); }",
            GetParam()) {}
};

TEST_P(VectorsOfThree, StayOnTheirPage) {
  const size_t page = sysconf(_SC_PAGESIZE);
  char* memory =
      static_cast<char*>(mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(memory, MAP_FAILED);
  ASSERT_EQ(munmap(memory + page, page), 0);

  const float numbers[] = {1, 2, 3}, doubled[] = {2, 4, 6};
  float* last = reinterpret_cast<float*>(memory + page - sizeof numbers);
  memcpy(last, numbers, sizeof numbers);
  run("twice", 1, last);
  EXPECT_EQ(memcmp(last, doubled, sizeof doubled), 0);

  const uint16_t halves[] = {0x3C00, 0x4000, 0x4200}, more[] = {0x4000, 0x4400, 0x4600};
  uint16_t* end = reinterpret_cast<uint16_t*>(memory + page - sizeof halves);
  memcpy(end, halves, sizeof halves);
  run("halves", 1, end, last);
  EXPECT_EQ(memcmp(end, more, sizeof more), 0);
  munmap(memory, page);
}

INSTANTIATE_TEST_SUITE_P(Levels, VectorsOfThree, testing::Values("-O0", "-O3"));

}  // namespace
