// A kernel can be called in two ways, by its parameters and by its stub, with a block of them.
#include "builtins/kernel_test.h"

namespace {

typedef float Float4 __attribute__((vector_size(16)));
struct Record {
  int32_t v[5];
};
using Kernel = void(float* out, int8_t c, int64_t l, Record r, Float4 f, int, int, int, int, int);

struct KernelCalls : KernelTest {
  KernelCalls()
      : KernelTest(
            "typedef struct { int v[5]; } Record;"
            "kernel void k(global float* out, char c, long l, Record r, float4 f, int a, int b, int d, int e, int g) {"
            "  r.v[a] += 100;"  // in the work-item's own copy
            "  for (int i = 0; i < 5; ++i) out[i] = r.v[i];"
            "  out[5] = c, out[6] = l >> 32, out[7] = f.x - f.w, out[8] = a + 10 * b + 100 * d + 1000 * e + 10000 * g;"
            "}") {}
};

TEST_F(KernelCalls, GiveTheSame) {
  const Record record = {{1, 2, 3, 4, 5}};
  const std::vector<float> expected = {1, 102, 3, 4, 5, -7, 3, -3, 54321};
  std::vector<float> out(9);
  auto* kernel = reinterpret_cast<Kernel*>(program->symbol("__OpenCL_k_kernel"));
  ASSERT_TRUE(kernel);
  kernel(out.data(), -7, 3ll << 32, record, Float4{1, 2, 3, 4}, 1, 2, 3, 4, 5);
  EXPECT_EQ(out, expected);

  ArgumentBlock block;
  float* const place = out.data();
  const int8_t c = -7;
  const int64_t l = 3ll << 32;
  const Float4 f = {1, 2, 3, 4};
  block.add(&place, sizeof place);
  block.add(&c, sizeof c);
  block.add(&l, sizeof l);
  block.add(&record, sizeof record);
  block.add(&f, sizeof f);
  for (const int i : {1, 2, 3, 4, 5}) block.add(&i, sizeof i);
  out.assign(9, 0);
  program->run("k", block, {{2}, {}});  // the second work-item finds the same block
  EXPECT_EQ(out, expected);
  EXPECT_TRUE(program->symbol("__OpenCL_k_metadata"));
}

}  // namespace
