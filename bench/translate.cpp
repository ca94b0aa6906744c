// From OpenCL C to LLVM bitcode, beside clang's -O0, each less what an empty source takes. The time for a kernel
// should be the same whether a program has 100 or 10,000. Processor time counts, for the machine may be busy.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "translator/compile.h"

static std::string makeSource(int kernels) {
  std::string text;
  for (int i = 0; i < kernels; ++i) {
    const std::string n = std::to_string(i);
    text += "int step" + n + "(int a, int b) {\n  int c = a * " + n + " + b;\n  for (int j = 0; j < b; j += 1)\n"
            "    if (c & 1) c = c / 2; else c = 3 * c + 1;\n  return c;\n}\n"
            "kernel void k" + n + "(global int* p, global const float* f, int n, int i) {\n"
            "  if (i < n && f[i] > 0.5f) p[i] = step" + n + "(p[i], i) + f[i] * 2.0f;\n}\n";
  }
  return text;
}

static double processorTime() {  // of this process and those it started
  double sum = 0;
  for (int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage usage;
    getrusage(who, &usage);
    for (const timeval& t : {usage.ru_utime, usage.ru_stime}) sum += double(t.tv_sec) + double(t.tv_usec) * 1e-6;
  }
  return sum;
}

template <class Run> static double seconds(Run run) {
  double best = 1e9;
  for (int i = 0; i < 3; ++i) {
    const double start = processorTime();
    if (run() != 0) return 0;
    best = std::min(best, processorTime() - start);
  }
  return best;
}

int main() {
  setbuf(stdout, nullptr);  // or each child would write it again
  const std::string source = "/tmp/bench_translate_" + std::to_string(getpid()) + ".cl";
  const auto ours = [&] {  // in a process of its own, like clang: fresh memory is a good part of the price
    const pid_t child = fork();
    if (!child) {
      std::string module;
      _exit(tav2llvmCompile("vuz -w --emit=llvmbc --march=x86-64 " + source, module));
    }
    int status = 1;
    waitpid(child, &status, 0);
    return status;
  };
  const auto clang = [&] {
    return system(("clang-14 -x cl -cl-std=CL1.2 -w -O0 --target=x86_64 -emit-llvm -c -o /dev/null " + source).c_str());
  };
  std::ofstream(source) << "";
  const double oursEmpty = seconds(ours), clangEmpty = seconds(clang);
  for (int kernels : {100, 1000, 4000, 10000}) {
    std::ofstream(source) << makeSource(kernels);
    const double a = seconds(ours) - oursEmpty, b = seconds(clang) - clangEmpty;
    printf("%6d kernels: %6.1f us each, clang %6.1f us\n", kernels, a / kernels * 1e6, b / kernels * 1e6);
  }
  unlink(source.c_str());
}
