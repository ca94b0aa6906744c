// What SPIR costs: compiles from it beside compiles from the LLVM IR of the same program, and how loading grows with
// the number of kernels.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "vtc.h"

namespace {

constexpr const char* kHost = sizeof(void*) == 8 ? "x86-64" : "x86";

// The content of `section` after a compile, in milliseconds.
double compile(const std::string& input, VtcSectionKind from, VtcBinaryType fromType, VtcBinaryType toType,
               VtcSectionKind section, std::string* output = nullptr) {
  // One compiler serves all calls and is made on the first one, before the clock starts, so its
  // start-up isn't in any result.
  static CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  const TargetInfo target = vtcGetTargetInfo(kHost, "Generic", nullptr);
  // Each call gets a new binary, so no compile finds sections that an earlier one left behind.
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  vtcInsertSection(compiler, binary, input.data(), input.size(), from);
  const auto start = std::chrono::steady_clock::now();
  // Only this call is timed. A nonzero result prints the log and ends the benchmark with exit code
  // 1.
  if (vtcCompile(compiler, binary, "", fromType, toType, nullptr)) exit((fputs(vtcGetCompilerLog(compiler), stderr), 1));
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  size_t size = 0;
  const void* data = vtcExtractSection(compiler, binary, &size, section, nullptr);
  // Copied before vtcBinaryFini, so the string doesn't depend on the binary's life.
  if (output) output->assign(static_cast<const char*>(data), size);
  vtcBinaryFini(binary);
  return time.count();
}

// Runs the same compile for its output and ignores the time.
std::string from(const std::string& source, VtcBinaryType type, VtcSectionKind section) {
  std::string output;
  compile(source, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, type, section, &output);
  return output;
}

void compare(const std::string& name, const std::string& source) {
  const std::string ir = from(source, VTC_TYPE_LLVMIR_BINARY, VTC_SEC_LLVMIR);
  const std::string spir = from(source, VTC_TYPE_SPIR_BINARY, VTC_SEC_SPIR);
  // Starts above any real time. The minimum of 40 runs drops those that something else slowed
  // down.
  double irTime = 1e9, spirTime = 1e9;
  for (int i = 0; i < 40; ++i) {  // by turns: what else runs here is the same for both
    irTime = std::min(irTime, compile(ir, VTC_SEC_LLVMIR, VTC_TYPE_LLVMIR_BINARY, VTC_TYPE_ISA, VTC_SEC_ISA));
    spirTime = std::min(spirTime, compile(spir, VTC_SEC_SPIR, VTC_TYPE_SPIR_BINARY, VTC_TYPE_ISA, VTC_SEC_ISA));
  }
  // Above x1.00 SPIR is the slower way: 4 ms from IR and 6 ms from SPIR print x1.50.
  printf("  %-30s %6.2f ms  %6.2f ms  x%.2f\n", name.c_str(), irTime, spirTime, spirTime / irTime);
}

}  // namespace

int main() {
  puts("To code for this processor      from LLVM IR  from SPIR");
  for (const auto& file : std::filesystem::directory_iterator(KERNELS)) {
    std::ifstream text(file.path());
    compare(file.path().filename(), {std::istreambuf_iterator<char>(text), {}});
  }
  puts("SPIR as LLVM IR, for each kernel");
  for (const int kernels : {10, 100, 1000, 10000}) {
    std::string source;
    // The number keeps kernel names distinct, and n & 3 keeps the index within the four elements
    // of t.
    for (int k = 0; k < kernels; ++k)
      source += "kernel void k" + std::to_string(k) +
                "(global float* p, float4 v, int n) { local float t[4]; t[n & 3] = p[n]; barrier(1);"
                " p[get_global_id(0)] = t[0] + dot(v, v) + sqrt(p[n]); }\n";
    // Made once for each size and not timed: only the way from SPIR to LLVM IR counts below.
    const std::string spir = from(source, VTC_TYPE_SPIR_BINARY, VTC_SEC_SPIR);
    double time = 1e9;
    for (int i = 0; i < 3; ++i)
      time = std::min(time, compile(spir, VTC_SEC_SPIR, VTC_TYPE_SPIR_BINARY, VTC_TYPE_LLVMIR_BINARY, VTC_SEC_LLVMIR));
    // Milliseconds for all become microseconds for one: 50 ms for 1000 kernels print 50.0 us.
    // Equal numbers down the column mean that time grows in proportion to the program.
    printf("  %5d kernels  %8.1f us\n", kernels, time * 1000 / kernels);
  }
}
