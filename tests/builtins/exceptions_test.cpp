// Exceptions of C++ on hosts that run several threads: each work-item, and each thread outside, has its own.
#include <thread>

#include "builtins/kernel_test.h"

namespace {

template <class Work>
void onThreads(int count, const Work& work) {
  std::vector<std::thread> threads;
  for (int t = 0; t < count; ++t) threads.emplace_back(work, t);
  for (std::thread& thread : threads) thread.join();
}

struct WorkItems : KernelTest {
  WorkItems()
      : KernelTest(R"(
struct End { global int *n; End(global int *p) : n(p) {} ~End() { *n += 100; } };
kernel void k(global int *results, int start) {
  int n = get_global_id(0);
  results[n] = 0;
  for (int i = 0; i < 3; ++i)
    try {
      End end(results + n);
      barrier(CLK_LOCAL_MEM_FENCE);
      if (n >= 2) throw start + n;
    } catch (int x) { results[n] += x; }
})",
                   "-x vuz++ -Wf,--exceptions") {}
};

TEST_F(WorkItems, KeepTheirOwnExceptions) {
  onThreads(6, [&](int thread) {
    for (int round = 0; round < 200; ++round) {
      int results[8] = {}, start = thread * 1000 + round;
      ArgumentBlock block;
      int* place = results;
      block.add(&place, sizeof place);
      block.add(&start, sizeof start);
      program->run("k", block, {{8}, {4}});
      for (int n = 0; n < 8; ++n) ASSERT_EQ(results[n], 300 + (n < 2 ? 0 : 3 * (start + n)));
    }
  });
}

struct PlainFunctions : KernelTest {
  PlainFunctions()
      : KernelTest(R"(
struct End { int *n; End(int *p) : n(p) {} ~End() { *n += 1; } };
static void thrower(int depth, int *ends) { End end(ends); if (!depth) throw ends; thrower(depth - 1, ends); }
extern "C" int f(int depth) {
  int ends = 0;
  try { thrower(depth, &ends); } catch (int *p) { return p == &ends ? ends : -1; }
  return -2;
})",
                   "-Wf,--opencl=0 -x vuz++ -Wf,--exceptions") {}
};

TEST_F(PlainFunctions, KeepTheExceptionsOfTheirThread) {
  const auto f = reinterpret_cast<int (*)(int)>(program->symbol("f"));
  onThreads(12, [&](int thread) {
    for (int round = 0; round < 2000; ++round) ASSERT_EQ(f(thread + round % 7), thread + round % 7 + 1);
  });
}

}  // namespace
