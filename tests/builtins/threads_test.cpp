// Atomics of OpenCL 2.0, while several threads run a kernel's groups.
#include <gtest/gtest.h>

#include <thread>

#include "builtins/kernel_test.h"

namespace {

const char kSource[] = R"(
kernel void count(volatile global atomic_int* o, global atomic_float* token, global int* tokens) {
  local atomic_int l;
  if (!get_local_id(0)) atomic_init(&l, 0);
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = 0; i < 100; ++i) {
    atomic_fetch_add(o, 1);
    atomic_fetch_add_explicit(o, 1, memory_order_relaxed, memory_scope_device);
    atomic_fetch_add_explicit(&l, 2, memory_order_acq_rel, memory_scope_work_group);
    int known = atomic_load(o + 1);
    while (!atomic_compare_exchange_weak(o + 1, &known, known + 3)) {}
  }
  // Each float that somebody leaves, one other finds.
  float found = atomic_exchange(token, (float)get_global_id(0) + 1);
  atomic_inc(tokens + (int)found);
  barrier(CLK_LOCAL_MEM_FENCE);
  if (!get_local_id(0)) atomic_fetch_add(o + 2, atomic_load(&l));
}
)";

struct Threads : KernelTest {
  Threads() : KernelTest(kSource, "-cl-std=CL2.0") {}
};

TEST_F(Threads, AtomicsLoseNothing) {
  constexpr int kThreads = 4, kItems = 64, kAll = kThreads * kItems;
  int32_t sums[3] = {}, tokens[kAll + 1] = {};
  float token = 0;
  void* const pointers[] = {sums, &token, tokens};
  ArgumentBlock arguments;
  for (void* const& p : pointers) arguments.add(&p, sizeof p);
  std::vector<std::thread> threads;
  for (size_t t = 0; t < kThreads; ++t)
    threads.emplace_back([&, t] { program->run("count", arguments, {{kItems}, {kItems / 2}, {t * kItems}}); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(sums[0], 200 * kAll);
  EXPECT_EQ(sums[1], 300 * kAll);
  EXPECT_EQ(sums[2], 200 * kAll);
  ++tokens[int(token)];
  for (int count : tokens) EXPECT_EQ(count, 1);
}

}  // namespace
