// Expressions: what an operator costs, in time and in memory. Neither may grow with the program.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>

#include "frontend/driver/run.h"
#include "frontend/il/region.h"

// Compiles generated OpenCL sources in this process and divides time and region memory by the
// number of operators asked for. A trivial program is compiled first, and its cost is subtracted
// as the fixed part.
static std::string makeSource(size_t operators) {
  std::string text;
  const char* lines[] = {"  x = a * b + c[i] - (a + b) * 3;\n", "  c[i + 1] = x << 2 | (a & b) >> 1;\n",
                         "  y += f(a, b) * 0.5f + y / 2.0f;\n", "  b = (a < x && b != 7) - 1 + -b;\n"};
  size_t perLine[] = {7, 8, 5, 7}, done = 0;
  for (int function = 0; done < operators; ++function) {
    text += "int f" + std::to_string(function) + "(int a, int b, __global int *c, int i) {\n  int x = 0;\n  float y = 0;\n";
    // A function ends after 100 lines, so larger programs have more functions, not longer ones.
    for (int i = 0; i < 100 && done < operators; ++i) {
      text += lines[i % 4];
      done += perLine[i % 4];
    }
    text += "  return x;\n}\n";
  }
  // The prototype goes in front because the generated lines call f.
  return "float f(int, int);\n" + text;
}

struct Cost { double seconds; size_t bytes; };

static Cost compile(const std::string& text) {
  std::string source = "/tmp/bench_expressions_" + std::to_string(getpid()) + ".cl";
  std::ofstream(source) << text;
  Cost best{1e9, 0};
  for (int i = 0; i < 3; ++i) {
    fe::run_request request;
    request.client = &best.bytes;
    // A lambda without captures can't reach best, so the address of its bytes comes in through
    // client. Each run overwrites them: the time is the fastest of three, the bytes are the last
    // run's.
    request.back_end = [](void* bytes) { *static_cast<size_t*>(bytes) = fe::regions.total_mem_used; };
    const char* arguments[] = {"fe", "--no_warnings", source.c_str()};
    auto start = std::chrono::steady_clock::now();
    if (fe::fe_run_compilation_guarded(3, arguments, request) != 0) puts("expressions: the source has errors");
    best.seconds = std::min(best.seconds, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  unlink(source.c_str());
  return best;
}

int main() {
  Cost empty = compile("int nothing(void) { return 0; }\n");
  for (size_t operators : {10'000, 100'000, 1'000'000}) {
    Cost cost = compile(makeSource(operators));
    // For example, 3 ms against 1 ms for the empty program is 200 ns each at 10,000 operators.
    printf("front end: %7zu operators   %6.0f ns and %4.0f bytes each\n", operators,
           (cost.seconds - empty.seconds) * 1e9 / double(operators), double(cost.bytes - empty.bytes) / double(operators));
  }
}
