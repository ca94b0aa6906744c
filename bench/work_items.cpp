// Kernels of OpenCL C beside clang's code of the same text for the same chip, and how compile time grows with the
// program. Both sides are called alike, and ask the same function which work-item they are.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "tools/host_kernel.h"
#include "vtc.h"

using Kernel = void(void* arguments);
// Kernel is a function type, so one declaration names nine functions for a chip, such as
// saxpy_generic. They must match what work_items.c defines through CHIP(name), with C linkage.
#define KERNELS(chip) \
  Kernel saxpy_##chip, product_##chip, stencil_##chip, bodies_##chip, mandelbrot_##chip, hash_##chip, filter_##chip, \
      curves_##chip, sort_##chip;
extern "C" {
KERNELS(generic)
KERNELS(haswell)
extern const VtcHost* host __attribute__((visibility("default")));
}

namespace {

// Comparison writes globalId[0] and [1] before each call, and kernels of both sides read them
// through workItem().
VtcWorkItem item = {2, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}};
const VtcWorkItem* workItem() { return &item; }
const VtcHost kHost = {sizeof(VtcHost), workItem};

// One finished compile with its time. It owns the compiler and the binary, which must live as long
// as something reads the section extracted from them.
struct Program {
  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* binary;
  double milliseconds;

  Program(const std::string& text, VtcBinaryType type, const char* chip, const char* options) {
    VtcError error;
    const TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", chip, &error);
    binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
    vtcInsertSection(compiler, binary, text.data(), text.size(),
                     type == VTC_TYPE_OPENCL ? VTC_SEC_SOURCE : VTC_SEC_LLVMIR);
    const auto start = std::chrono::steady_clock::now();
    error = vtcCompile(compiler, binary, options, type, VTC_TYPE_ISA, nullptr);
    milliseconds = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    // A failed compile ends the benchmark here, so a Program that exists has been compiled.
    if (error) exit((fputs(vtcGetCompilerLog(compiler), stderr), 1));
  }
  ~Program() { vtcBinaryFini(binary), vtcCompilerFini(compiler); }
};

// Each kernel runs 4096 work-items, whatever its width, so times can be divided by the same
// number.
constexpr unsigned kWidth = 64, kItems = kWidth * kWidth;

// Appends the values from left to right. Their order and exact types must be those of the kernel's
// parameters, hence 0.5f and 256u in the table below: the kernel reads the block as a struct.
template <class... Values>
ArgumentBlock arguments(const Values&... values) {
  ArgumentBlock block;
  (block.add(&values, sizeof values), ...);
  return block;
}

// Nanoseconds a work-item, of the best of many runs. Both sides take turns, so that they meet the same machine.
struct Comparison {
  // Index 0 is our code and 1 is clang's, here and in results.
  double best[2] = {1e9, 1e9};
  std::vector<float> results[2];

  Comparison(Kernel* ours, Kernel* theirs, ArgumentBlock& arguments, unsigned width, std::vector<float>& out) {
    for (int run = 0; run < 100; ++run)
      for (int side = 0; side < 2; ++side) {
        // Cleared before the clock starts, so neither side can pass with what the other one wrote.
        std::fill(out.begin(), out.end(), 0.0f);
        const auto start = std::chrono::steady_clock::now();
        // x and y are references into item, so counting them is what moves the work-item that the
        // kernel sees. Width 4096 gives one row, width 64 gives 64 rows.
        for (size_t& y = item.globalId[1] = 0; y < kItems / width; ++y)
          for (size_t& x = item.globalId[0] = 0; x < width; ++x) (side ? theirs : ours)(arguments.bytes.data());
        const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
        best[side] = std::min(best[side], time.count() / kItems);
        results[side] = out;
      }
  }

  // But for what fused operations and other powers round, which sums of both signs enlarge. Integers are the same bits.
  bool agree() const {
    // Equal bits pass first, since integers read as floats may be NaN, which no tolerance accepts.
    // Otherwise the margin is relative plus absolute: 0.101 around 100, about 0.001 around 0.
    return std::equal(results[0].begin(), results[0].end(), results[1].begin(), [](const float& a, const float& b) {
      return !memcmp(&a, &b, sizeof a) || std::abs(a - b) <= 1e-3f * std::abs(b) + 1e-3f;
    });
  }
};

void compare(const std::string& source, const char* chip, const char* options, bool isHaswell) {
  const Program program(source, VTC_TYPE_OPENCL, chip, options);
  size_t size;
  const void* object = vtcExtractSection(program.compiler, program.binary, &size, VTC_SEC_ISA, nullptr);
  // The loaded code gets the same host as clang's before any kernel runs, so both ask the same
  // workItem().
  HostProgram loaded(program.compiler, object, size, program.binary);
  *reinterpret_cast<const VtcHost**>(loaded.symbol("___zor_host")) = host;

  // Room for one float4 a work-item in out, the widest element that the kernels' blocks declare
  // for it.
  std::vector<float> in(16 * kItems), out(4 * kItems);
  // The product wraps at 32 bits and the shift leaves 24, which a float holds exactly. The values
  // are scattered over [0, 1) and the same in every run: i = 1 gives about 0.618.
  for (unsigned i = 0; i < in.size(); ++i) in[i] = (i * 2654435761u >> 8) * 0x1p-24f;
  const float *const from = in.data(), *const to = out.data();
  struct {
    const char* name;
    Kernel* theirs[2];
    unsigned width;  // work-items in the first dimension
    ArgumentBlock block;
  } kernels[] = {
#define KERNEL(name, width, ...) {#name, {name##_generic, name##_haswell}, width, arguments(to, __VA_ARGS__)}
      KERNEL(saxpy, kItems, from, 0.5f),
      KERNEL(product, kWidth, from, from, kWidth),
      KERNEL(stencil, kWidth, from, kWidth, kWidth),
      KERNEL(bodies, kItems, from, 256u),
      KERNEL(mandelbrot, kWidth, kWidth, 256u),
      KERNEL(hash, kItems, from),
      KERNEL(filter, kWidth, from, kWidth, kWidth),
      KERNEL(curves, kItems, from),
      KERNEL(sort, kItems, from),
#undef KERNEL
  };

  printf("%-22s %12s %12s %7s\n", chip, "vtcCompile", "clang -O3", "ratio");
  double logarithms = 0;
  for (auto& kernel : kernels) {
    auto* ours = reinterpret_cast<Kernel*>(loaded.symbol("__OpenCL_" + std::string(kernel.name) + "_stub"));
    const Comparison c(ours, kernel.theirs[isHaswell], kernel.block, kernel.width, out);
    const double ratio = c.best[0] / c.best[1];
    printf("  %-20s %9.1f ns %9.1f ns %7.2f%s\n", kernel.name, c.best[0], c.best[1], ratio,
           c.agree() ? "" : "   and other results");
    // Summed logarithms give the geometric mean, in which ratios of 0.5 and 2 cancel out to 1.
    logarithms += std::log(ratio);
  }
  printf("  %-20s %33.3f\n", "mean", std::exp(logarithms / std::size(kernels)));
}

// So many functions that call one another.
std::string functions(unsigned count) {
  std::string text;
  for (unsigned i = 0; i < count; ++i) {
    // Every tenth function calls none, so f9 leads down to f0 and f10 starts a new chain. Call
    // depth stays at ten however large the program gets.
    const std::string callee = i % 10 ? std::to_string(i - 1) : "";
    text += "define i32 @f" + std::to_string(i) + "(i32 %x) {\n  %a = mul i32 %x, " + std::to_string(i + 2) +
            "\n  %b = sdiv i32 %a, 3\n" +
            (callee.empty() ? "  ret i32 %b\n}\n" : "  %c = call i32 @f" + callee + "(i32 %b)\n  ret i32 %c\n}\n");
  }
  return text;
}

}  // namespace

const VtcHost* host = &kHost;

int main() {
  std::ifstream file(TEN_KERNELS);
  const std::string source{std::istreambuf_iterator<char>(file), {}};
  compare(source, "Generic", "-O3", false);
#ifdef __x86_64__
  // Clang's haswell functions may use instructions that other processors lack, so they run only
  // where AVX2 and FMA are present.
  if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma"))
    compare(source, "Haswell", "-O3 -ffma-enable", true);
#endif

  // Divided by the count, so time in proportion to the program shows as the same number on each
  // line.
  for (const unsigned functionCount : {10u, 100u, 1000u, 10000u})
    printf("%5u functions: %.3f ms each\n", functionCount,
           Program(functions(functionCount), VTC_TYPE_LLVMIR_TEXT, "Generic", "-O2").milliseconds / functionCount);
}
