// Compiled kernels beside clang's code of the same C functions, at -O2, and how compile time grows with the program.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "tools/host_kernel.h"
#include "vtc.h"

using Work = void(const float*, float*, unsigned);
extern "C" Work mandelbrot, product, bodies, hash, sort, blur;

namespace {

struct Program {
  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* binary;
  double milliseconds;

  explicit Program(const std::string& text) {
    VtcError error;
    const TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", &error);
    binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
    vtcInsertSection(compiler, binary, text.data(), text.size(), VTC_SEC_LLVMIR);
    const auto start = std::chrono::steady_clock::now();
    error = vtcCompile(compiler, binary, "-O2", VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA, nullptr);
    milliseconds = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    if (error) exit((fputs(vtcGetCompilerLog(compiler), stderr), 1));
  }
  ~Program() { vtcBinaryFini(binary), vtcCompilerFini(compiler); }
};

constexpr unsigned kItems = 64 * 64;

// Nanoseconds a work-item, of the best of many runs. Both sides take turns, so that they meet the same machine.
void compare(Work* ours, Work* theirs, double (&best)[2], std::vector<float> (&results)[2]) {
  std::vector<float> in(3 * kItems);
  for (unsigned i = 0; i < in.size(); ++i) in[i] = (i * 2654435761u >> 8) * 0x1p-24f;
  best[0] = best[1] = 1e9;
  for (int run = 0; run < 60; ++run)
    for (int side = 0; side < 2; ++side) {
      std::vector<float>& out = results[side];
      out.assign(kItems, 0);
      const auto start = std::chrono::steady_clock::now();
      for (unsigned id = 0; id < kItems; ++id) (side ? theirs : ours)(in.data(), out.data(), id);
      const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
      best[side] = std::min(best[side], time.count() / kItems);
    }
}

// So many functions that call one another.
std::string functions(unsigned count) {
  std::string text;
  for (unsigned i = 0; i < count; ++i) {
    const std::string callee = i % 10 ? std::to_string(i - 1) : "";
    text += "define i32 @f" + std::to_string(i) + "(i32 %x) {\n  %a = mul i32 %x, " + std::to_string(i + 2) +
            "\n  %b = sdiv i32 %a, 3\n" +
            (callee.empty() ? "  ret i32 %b\n}\n" : "  %c = call i32 @f" + callee + "(i32 %b)\n  ret i32 %c\n}\n");
  }
  return text;
}

}  // namespace

int main() {
  std::ifstream file(WORK_ITEMS_IR);
  const Program program({std::istreambuf_iterator<char>(file), {}});
  size_t size;
  VtcError error;
  const void* object = vtcExtractSection(program.compiler, program.binary, &size, VTC_SEC_ISA, &error);
  HostProgram loaded(program.compiler, object, size, program.binary);

  printf("%-12s %12s %12s %7s\n", "work-items", "vtcCompile", "clang -O2", "ratio");
  double logarithms = 0;
  int count = 0;
  for (const auto& [name, theirs] :
       {std::pair("mandelbrot", mandelbrot), std::pair("product", product), std::pair("bodies", bodies),
        std::pair("hash", hash), std::pair("sort", sort), std::pair("blur", blur)}) {
    double best[2];
    std::vector<float> results[2];
    compare(reinterpret_cast<Work*>(loaded.symbol(name)), theirs, best, results);
    printf("%-12s %9.0f ns %9.0f ns %7.2f%s\n", name, best[0], best[1], best[0] / best[1],
           results[0] == results[1] ? "" : "   and other results");
    logarithms += std::log(best[0] / best[1]);
    ++count;
  }
  printf("%-12s %35.2f\n", "mean", std::exp(logarithms / count));

  for (const unsigned functionCount : {10u, 100u, 1000u, 10000u})
    printf("%5u functions: %.3f ms each\n", functionCount,
           Program(functions(functionCount)).milliseconds / functionCount);
}
