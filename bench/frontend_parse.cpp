// Parsing: time and memory for a function, in programs of 100 to 10,000 of them, beside `clang-14 -fsyntax-only`.
// Both numbers should stay flat.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>

#include "frontend/driver/run.h"

static std::string makeSource(int functions) {
  std::string text;
  for (int i = 0; i < functions; ++i) {
    std::string n = std::to_string(i);
    text += "int step" + n + "(int a, int b) {\n  int r = 0;\n  for (int k = 0; k < b; k = k + 1) {\n"
            "    if (k < a) r = r + k * b; else r = r - 1;\n  }\n"
            "  switch (r) { case 1: return a; case 2: r = b; break; default: r = " + n + "; }\n  return r;\n}\n"
            "kernel void work" + n + "(global int *p, int n) {\n  int i = n;\n  while (i > 0) { i = i - 1; p[i] = step" + n +
            "(i, n); }\n}\n";
  }
  return text;
}

struct Cost { double seconds; long kilobytes; };

// In a process of its own, so that memory is this run's.
template <class F> static Cost measure(F run) {
  Cost best{1e9, 0};
  for (int i = 0; i < 3; ++i) {
    auto start = std::chrono::steady_clock::now();
    pid_t child = fork();
    if (!child) _exit(run());
    int status;
    rusage used;
    wait4(child, &status, 0, &used);
    double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (status) return {-1, 0};
    if (seconds < best.seconds) best = {seconds, used.ru_maxrss};
  }
  return best;
}

int main() {
  std::string source = "/tmp/bench_parse_" + std::to_string(getpid()) + ".cl";
  auto frontEnd = [&] {
    const char* arguments[] = {"fe", "--no_warnings", source.c_str()};
    return fe::fe_run_compilation_guarded(3, arguments);
  };
  auto clang = [&] {
    return execlp("clang-14", "clang-14", "-fsyntax-only", "-cl-std=CL1.2", "-target", "spir", source.c_str(), nullptr);
  };
  std::ofstream(source) << "";
  Cost emptyFrontEnd = measure(frontEnd), emptyClang = measure(clang);
  for (int functions : {100, 1000, 10000}) {
    std::ofstream(source) << makeSource(functions / 2);
    Cost own = measure(frontEnd), other = measure(clang);
    auto print = [&](const char* name, const Cost& cost, const Cost& empty) {
      if (cost.seconds < 0) printf("%-10s %5d functions: fails\n", name, functions);
      else printf("%-10s %5d functions: %6.1f us, %5.1f KB each\n", name, functions,
                  (cost.seconds - empty.seconds) / functions * 1e6, double(cost.kilobytes - empty.kilobytes) / functions);
    };
    print("front end", own, emptyFrontEnd);
    print("clang-14", other, emptyClang);
  }
  unlink(source.c_str());
}
