// Hosts that do something out of the ordinary while they compile.
#include <cfenv>
#include <cstring>
#include <thread>
#include <vector>

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xmmintrin.h>

#include "api/fixture.h"

namespace {

std::string compile(const char* source) {
  Compiler compiler;
  Binary binary("zoril", "Deverel");
  vtcInsertSection(compiler, binary, source, strlen(source), VTC_SEC_SOURCE);
  size_t size = 0;
  if (vtcCompile(compiler, binary, "", VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr)) return compiler.log();
  const void* code = vtcGetDeviceBinary(compiler, binary, "k", &size, nullptr);
  return {static_cast<const char*>(code), size};
}

// How the calling thread computes says nothing about the program, and it computes the same way afterwards.
TEST(Host, StateOfFloats) {
  const char source[] =
      "kernel void k(global float* x) {\n"
      "  x[0] = 0.1f; x[1] = 1e-40f; x[2] = 1.0f / 3; x[3] = 1.0f / 0; x[4] = 1.0f / 3 * 3; }";
  const std::string usual = compile(source);
  fenv_t before;
  fegetenv(&before);
  for (void (*change)() : {+[] { _mm_setcsr(_mm_getcsr() | 0x8040); },  // small numbers become 0, as with -ffast-math
                           +[] { fesetround(FE_UPWARD); },
                           +[] { feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW); }}) {
    change();
    const unsigned state = _mm_getcsr();
    EXPECT_TRUE(compile(source) == usual);
    EXPECT_EQ(_mm_getcsr(), state);
    fesetenv(&before);
  }
}

// Threads may go on compiling until the process is gone.
TEST(Host, EndsDuringACompile) {
  for (int i = 0; i < 20; ++i) {
    const pid_t child = fork();
    if (!child) {
      if (!freopen("/dev/null", "w", stderr)) _exit(1);
      const auto compileForEver = [] {
        const FatalErrorsLeak leak;  // what the thread has when the process ends is no leak either
        for (;;) compile("kernel void k(global float4* x) { x[0] = pow(x[1], x[2]) + lgamma(x[4]); }");
      };
      for (int t = 0; t < 2; ++t) std::thread(compileForEver).detach();
      usleep(50000 + i * 3000);
      exit(0);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
}

// Each thread catches its own, however many there are at a time or have been: each waits for all others inside "try".
struct ThrowingThreads {
  static constexpr int kAtATime = 1100, kLater = 20000;

  void* run(int n) {
    const int wait = n < kAtATime;
    const long sum = plain(wait ? waitForOthers : pass, n) + variable(wait ? waitForOthers : pass, 1, n);
    return reinterpret_cast<void*>(sum);
  }
  static int pass(int n) { return n; }
  static int waitForOthers(int n) {
    pthread_barrier_wait(&barrier);
    return n;
  }

  static inline pthread_barrier_t barrier;
  int (*plain)(int (*)(int), int) = nullptr;
  int (*variable)(int (*)(int), int, ...) = nullptr;
};

TEST(Host, ThreadsThatThrow) {
  static constexpr char kSource[] =
      "#include <stdarg.h>\n"
      "struct Ends { int &n; ~Ends() { ++n; } };\n"
      "static int thrown(int (*pass)(int), int n) { int ends = 0; Ends e = {ends}; throw pass(n); }\n"
      "extern \"C\" int plain(int (*pass)(int), int n) { try { return thrown(pass, n); } catch (int x) { return x; } "
      "}\n"
      "extern \"C\" int variable(int (*pass)(int), int count, ...) {\n"
      "  va_list all; va_start(all, count);\n"
      "  try { thrown(pass, va_arg(all, int)); } catch (int x) { return x + count; } return 0; }\n";
  Compiler compiler;
  Binary binary(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic");
  vtcInsertSection(compiler, binary, kSource, strlen(kSource), VTC_SEC_SOURCE);
  ASSERT_EQ(vtcCompile(compiler, binary, "-w -Wf,--opencl=0,--no_gcc,--exceptions -x vuz++", VTC_TYPE_OPENCL,
                       VTC_TYPE_ISA, nullptr),
            0)
      << compiler.log();
  const std::string object = binary.section(compiler, VTC_SEC_ISA);
  void* image = vtcJITObjectImageCreate(compiler, object.data(), object.size(), binary, nullptr);
  static ThrowingThreads threads;
  vtcJITObjectImageIterateSymbols(
      compiler, image,
      [](const char* name, uintptr_t address, void*) {
        if (!strcmp(name, "plain")) threads.plain = reinterpret_cast<decltype(threads.plain)>(address);
        if (!strcmp(name, "variable")) threads.variable = reinterpret_cast<decltype(threads.variable)>(address);
      },
      nullptr);

  pthread_barrier_init(&ThrowingThreads::barrier, nullptr, ThrowingThreads::kAtATime);
  pthread_attr_t small;
  pthread_attr_init(&small);
  pthread_attr_setstacksize(&small, 1 << 17);
  const auto start = [&](pthread_t& thread, int n) {
    const auto run = [](void* n) { return threads.run(int(reinterpret_cast<intptr_t>(n))); };
    ASSERT_EQ(pthread_create(&thread, &small, run, reinterpret_cast<void*>(intptr_t(n))), 0);
  };
  const auto end = [](pthread_t thread, int n) {
    void* result;
    pthread_join(thread, &result);
    ASSERT_EQ(reinterpret_cast<intptr_t>(result), 2 * n + 1);
  };
  constexpr int kAtATime = ThrowingThreads::kAtATime, kAll = kAtATime + ThrowingThreads::kLater;
  std::vector<pthread_t> running(kAtATime);
  for (int n = 0; n < kAtATime; ++n) start(running[size_t(n)], n);
  for (int n = kAtATime; n < kAll + kAtATime; ++n) {  // each of the later ones takes the place of one before it
    pthread_t& place = running[size_t(n % kAtATime)];
    end(place, n - kAtATime);
    if (n < kAll) start(place, n);
  }
  vtcJITObjectImageDestroy(compiler, image);
}

}  // namespace
