// The built-in library: what it costs a small program, and how long its functions take beside the C library's.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>
#include <vector>

#include "tools/host_kernel.h"
#include "vtc.h"

namespace {

// Of processor time, in seconds: others may be busy here.
double now() { return double(std::clock()) / CLOCKS_PER_SEC; }

// One OpenCL program, compiled for this process by the constructor. It keeps the compiler and
// binary open until it is destroyed, so that speed can still extract the object from them.
struct Program {
  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* binary;
  double linking;  // in microseconds

  Program(const std::string& source, const char* options) {
    VtcError error;
    // The pointer size picks the target, since speed runs the code in this very process.
    const TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", &error);
    binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
    vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
    error = vtcCompile(compiler, binary, options, VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
    const char* log = vtcGetCompilerLog(compiler);
    // A failed compile prints its log and ends the benchmark with status 1.
    if (error) exit((fputs(log, stderr), 1));
    const char* line = strstr(log, " link: ");
    // The text looked for is 7 characters long, so the number starts at line + 7. A log without
    // it, as when -time isn't given, leaves 0.
    linking = line ? atof(line + 7) : 0;
  }
  ~Program() { vtcBinaryFini(binary), vtcCompilerFini(compiler); }
};

void linkCost(const char* what, const char* expression) {
  double best = 1e9;
  // The least of 20 compiles, for other work on the machine can only add time.
  for (int i = 0; i < 20; ++i)
    best = std::min(
        best, Program("kernel void k(global float* p) { p[0] = " + std::string(expression) + "; }", "-time").linking);
  printf("  linking a program that calls %-28s %6.0f us\n", what, best);
}

void imageCost(const char* access) {
  double best[2] = {1e9, 1e9};
  // Odd turns compile the image access and even ones a plain copy, 20 of each. Taking turns lets a
  // slow spell of the machine hit both, and the same parameters leave just the body to differ.
  for (int i = 0; i < 40; ++i) {
    const std::string body = i % 2 ? access : "p[1] = p[0]";
    const double start = now();
    // The unnamed program is destroyed at the end of this statement, so the time includes opening
    // and closing the compiler.
    Program(
        "kernel void k(read_only image2d_t r, write_only image2d_t w, sampler_t s, global float4* p) { " + body + "; }",
        "");
    best[i % 2] = std::min(best[i % 2], now() - start);
  }
  printf("  compiling a program with %-33s %6.1f ms, without %.1f ms: %.1f times\n", access, best[1] * 1e3,
         best[0] * 1e3, best[1] / best[0]);
}

// Nanoseconds for each number.
template <class Run>
double timeOf(size_t count, Run run) {
  double best = 1e9;
  for (int i = 0; i < 9; ++i) {
    const double start = now();
    run();
    best = std::min(best, now() - start);
  }
  // Seconds to nanoseconds for each number: 0.00065536 s for 65536 numbers is 10 ns.
  return best / count * 1e9;
}

template <class Function>
void speed(const char* call, Function function) {
  static constexpr int n = 1 << 16;
  std::vector<float> in(n), out(n);
  // From 0.01 to about 19.67, all positive, so that log and pow have real results.
  for (int i = 0; i < n; ++i) in[i] = 0.01f + i * 0.0003f;
  const Program program(
      "kernel void k(global float* in, global float* out, int n) {\n"
      "  for (int i = 0; i < n; ++i) { float x = in[i]; out[i] = " +
          std::string(call) + "; } }",
      "");
  size_t size;
  VtcError error;
  const void* object = vtcExtractSection(program.compiler, program.binary, &size, VTC_SEC_ISA, &error);
  HostProgram loaded(program.compiler, object, size, program.binary);
  ArgumentBlock block;
  const float *from = in.data(), *to = out.data();
  // In the order of the kernel's parameters. The two buffers are passed as pointers, hence the
  // address and size of the pointer itself.
  block.add(&from, sizeof from), block.add(&to, sizeof to), block.add(&n, sizeof n);
  // The kernel loops over all n numbers itself, which spreads the fixed cost of a run over 65536
  // of them.
  const double ours = timeOf(n, [&] { loaded.run("k", block, {{1}, {1}}); });
  const double theirs = timeOf(n, [&] {
    for (int i = 0; i < n; ++i) out[i] = function(in[i]);
  });
  printf("  %-14s %6.2f ns, the C library's %6.2f ns: %.2f\n", call, ours, theirs, ours / theirs);
}

}  // namespace

int main() {
  puts("Built-in library");
  // The base line: what the other two programs take beyond this is the price of their calls.
  linkCost("nothing", "2");
  linkCost("sin", "sin(p[0])");
  linkCost("pow, convert_uchar4_sat, vload3",
           "pow(p[0], 2.5f) + convert_uchar4_sat((float4)(p[1])).x + vload3(1, p).y");
  imageCost("write_imagef(w, (int2)(1), p[0])");
  imageCost("p[0] = read_imagef(r, (int2)(1))");
  imageCost("p[0] = read_imagef(r, s, p[0].xy)");
  speed("sin(x)", sinf);
  speed("cos(x)", cosf);
  speed("exp(x)", expf);
  speed("log(x)", logf);
  speed("pow(x, 1.7f)", [](float x) { return powf(x, 1.7f); });
}
