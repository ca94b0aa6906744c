// vtcCompile from LLVM IR to an x86 object, beside LLVM's own pipeline and code generator on the same text; what
// several threads get done side by side, from LLVM IR and from OpenCL C; and how a GPU's compile grows with its kernel.
//
// Beside LLVM, each side runs in a process of its own, so that peak memory is its own too. The time is the best of
// several compiles, after one that pays for start-up.
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Support/MemoryBuffer.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/TargetSelect.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Target/TargetMachine.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/PassManagerBuilder.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

#include "vtc.h"

namespace {

// Kernels with a loop nest, integer and float work and a call, no two alike.
std::string makeModule(unsigned kernels) {
  std::string text;
  for (unsigned k = 0; k < kernels; ++k) {
    const std::string n = std::to_string(k);
    text += "define internal float @step" + n + "(float %x, i32 %i) {\n"
            "  %f = sitofp i32 %i to float\n  %a = fmul float %x, %f\n"
            "  %c = fcmp olt float %a, " + std::to_string(k + 1) + ".0\n"
            "  %b = fadd float %a, " + std::to_string(k) + ".5\n  %r = select i1 %c, float %a, float %b\n"
            "  ret float %r\n}\n"
            "define void @kernel" + n + "(float* %in, float* %out, i32 %w, i32 %h) {\n"
            "entry:\n  br label %rows\n"
            "rows:\n  %y = phi i32 [ 0, %entry ], [ %y1, %rowEnd ]\n  %base = mul i32 %y, %w\n  br label %columns\n"
            "columns:\n  %x = phi i32 [ 0, %rows ], [ %x1, %next ]\n  %s = phi float [ 0.0, %rows ], [ %s1, %next ]\n"
            "  %i = add i32 %base, %x\n  %p = getelementptr float, float* %in, i32 %i\n  %v = load float, float* %p\n"
            "  %m = urem i32 %i, " + std::to_string(k % 13 + 2) + "\n  %z = icmp eq i32 %m, 0\n"
            "  br i1 %z, label %special, label %next\n"
            "special:\n  %t = call float @step" + n + "(float %v, i32 %i)\n  br label %next\n"
            "next:\n  %u = phi float [ %v, %columns ], [ %t, %special ]\n  %s1 = fadd float %s, %u\n"
            "  %x1 = add i32 %x, 1\n  %moreX = icmp ult i32 %x1, %w\n  br i1 %moreX, label %columns, label %rowEnd\n"
            "rowEnd:\n  %q = getelementptr float, float* %out, i32 %y\n  store float %s1, float* %q\n"
            "  %y1 = add i32 %y, 1\n  %moreY = icmp ult i32 %y1, %h\n  br i1 %moreY, label %rows, label %done\n"
            "done:\n  ret void\n}\n";
  }
  return text;
}

constexpr bool k64Bit = sizeof(void*) == 8;
constexpr const char* kTriple = k64Bit ? "x86_64-pc-linux-gnu" : "i686-pc-windows-gnu-elf";

void compile(const std::string& text, VtcSectionKind section, VtcBinaryType from, VtcBinaryType to,
             TargetInfo target = vtcGetTargetInfo(k64Bit ? "x86-64" : "x86", "Generic", nullptr)) {
  static thread_local CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  vtcInsertSection(compiler, binary, text.data(), text.size(), section);
  if (vtcCompile(compiler, binary, "-O2", from, to, nullptr)) {
    fputs(vtcGetCompilerLog(compiler), stderr);
    _exit(1);
  }
  vtcBinaryFini(binary);
}

void compileWithLibrary(const std::string& text) {
  compile(text, VTC_SEC_LLVMIR, VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA);
}
void compileOpenCL(const std::string& text) { compile(text, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, VTC_TYPE_ISA); }
void compileForGpu(const std::string& text) {
  compile(text, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, VTC_TYPE_ISA, vtcGetTargetInfo("zoril", "Deverel", nullptr));
}
void readOpenCL(const std::string& text) { compile(text, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, VTC_TYPE_LLVMIR_BINARY); }

void compileWithLlvm(const std::string& text) {
  static const llvm::Target* target = [] {
    LLVMInitializeX86TargetInfo();
    LLVMInitializeX86Target();
    LLVMInitializeX86TargetMC();
    LLVMInitializeX86AsmPrinter();
    std::string error;
    return llvm::TargetRegistry::lookupTarget(kTriple, error);
  }();
  llvm::LLVMContext context;
  llvm::SMDiagnostic problem;
  auto module = llvm::parseIR(llvm::MemoryBufferRef(text, "bench"), problem, context);
  std::unique_ptr<llvm::TargetMachine> machine(
      target->createTargetMachine(kTriple, "generic", "", {}, k64Bit ? llvm::Reloc::PIC_ : llvm::Reloc::Static));
  module->setTargetTriple(kTriple);
  module->setDataLayout(machine->createDataLayout());

  llvm::PassManagerBuilder builder;
  builder.OptLevel = 2;
  builder.Inliner = llvm::createFunctionInliningPass(2, 0, false);
  machine->adjustPassManager(builder);
  llvm::legacy::FunctionPassManager functions(module.get());
  llvm::legacy::PassManager passes;
  builder.populateFunctionPassManager(functions);
  builder.populateModulePassManager(passes);
  llvm::SmallString<0> object;
  llvm::raw_svector_ostream stream(object);
  functions.doInitialization();
  for (llvm::Function& function : *module) functions.run(function);
  functions.doFinalization();
  machine->addPassesToEmitFile(passes, stream, nullptr, llvm::CGFT_ObjectFile);
  passes.run(*module);
}

// Each tenth line stands behind an `if`.
std::string longKernel(int lines) {
  std::string text = "kernel void k(global float* x, global float* y) {\n  float b = 0;\n  int i = get_global_id(0);\n";
  for (int i = 0; i < lines; ++i) {
    const std::string n = std::to_string(i);
    text += (i % 10 ? "  b += x[i + " : "  if (i > " + n + ") b += x[i + ") + n + "];\n";
  }
  return text + "  y[i] = b;\n}\n";
}

struct Cost {
  double milliseconds;
  double megabytes;
};

// The milliseconds that so many threads take for `compiles` compiles.
double withThreads(unsigned threads, int compiles, void (*compile)(const std::string&), const std::string& text) {
  std::atomic<int> left{compiles};
  std::vector<std::thread> workers;
  std::atomic<unsigned> ready{0};
  for (unsigned i = 0; i < threads; ++i)
    workers.emplace_back([&] {
      compile(text);
      for (++ready; ready <= threads;) std::this_thread::yield();  // start together
      while (left-- > 0) compile(text);
    });
  while (ready < threads) std::this_thread::yield();
  const auto start = std::chrono::steady_clock::now();
  ++ready;
  for (std::thread& worker : workers) worker.join();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

Cost measure(void (*compile)(const std::string&), const std::string& text, int repeats) {
  int results[2];
  if (pipe(results)) abort();
  const pid_t child = fork();
  if (!child) {
    double best = 1e9;
    for (int i = 0; i <= repeats; ++i) {
      auto start = std::chrono::steady_clock::now();
      compile(text);
      std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
      if (i) best = std::min(best, time.count());
    }
    _exit(write(results[1], &best, sizeof best) != sizeof best);
  }
  Cost cost = {};
  close(results[1]);
  bool done = read(results[0], &cost.milliseconds, sizeof cost.milliseconds) == sizeof cost.milliseconds;
  close(results[0]);
  rusage usage;
  wait4(child, nullptr, 0, &usage);
  cost.megabytes = usage.ru_maxrss / 1024.0;
  if (!done) exit(1);
  return cost;
}

}  // namespace

int main() {
  printf("%-24s %12s %12s %7s %12s %12s\n", "LLVM IR to x86 object", "vtcCompile", "LLVM alone", "ratio",
         "peak memory", "LLVM alone");
  for (auto [name, kernels, repeats] : {std::tuple("1 kernel", 1u, 50), std::tuple("400 kernels", 400u, 5)}) {
    const std::string text = makeModule(kernels);
    const Cost ours = measure(compileWithLibrary, text, repeats), llvm = measure(compileWithLlvm, text, repeats);
    printf("%-24s %9.2f ms %9.2f ms %7.2f %9.1f MB %9.1f MB\n", name, ours.milliseconds, llvm.milliseconds,
           ours.milliseconds / llvm.milliseconds, ours.megabytes, llvm.megabytes);
  }

  std::ifstream file(TEN_KERNELS);
  const std::string kernels{std::istreambuf_iterator<char>(file), {}};
  constexpr unsigned kThreads[] = {1, 2, 4, 8};
  printf("\n%-24s", "milliseconds a compile");
  for (const unsigned threads : kThreads) printf("%3u thread%s", threads, threads > 1 ? "s" : " ");
  puts("");
  for (const auto& [name, compile, text, compiles] :
       {std::tuple("20 kernels of LLVM IR", &compileWithLibrary, makeModule(20), 16),
        std::tuple("11 kernels of OpenCL C", &compileOpenCL, kernels, 16),
        std::tuple("  up to LLVM IR", &readOpenCL, kernels, 80)}) {
    double best[std::size(kThreads)];
    std::fill(std::begin(best), std::end(best), 1e9);
    for (int turn = 0; turn < 3; ++turn)
      for (size_t i = 0; i < std::size(kThreads); ++i)
        best[i] = std::min(best[i], withThreads(kThreads[i], compiles, compile, text) / compiles);
    printf("%-24s", name);
    for (const double time : best) printf("%11.2f", time);
    puts("");
  }

  const double small = measure(compileForGpu, longKernel(1000), 3).milliseconds;
  const double large = measure(compileForGpu, longKernel(8000), 1).milliseconds;
  printf("\nfor a GPU, a kernel of 1000 lines: %.0f ms, of 8000 lines: %.0f ms, %.1f times as long\n", small, large,
         large / small);
}
