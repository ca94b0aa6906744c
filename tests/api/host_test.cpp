// Hosts that do something out of the ordinary while they compile.
#include <cfenv>
#include <cstring>
#include <thread>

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

}  // namespace
