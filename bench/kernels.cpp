// Real kernels from OpenCL C to code that is ready in this process, beside clang -O2 from the same source to an object.
// clang has to start and to read its header each time, which an empty source shows. Times are the processor's.
#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "vtc.h"

namespace {

// What this process and those that it started have used, in milliseconds.
double processorTime() {
  double sum = 0;
  for (const int whose : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage usage;
    getrusage(whose, &usage);
    for (const timeval& part : {usage.ru_utime, usage.ru_stime}) sum += part.tv_sec * 1e3 + part.tv_usec * 1e-3;
  }
  return sum;
}

// The best of several runs, in milliseconds.
template <class Run>
double timeOf(int runs, Run run) {
  double best = 1e9;
  for (int i = 0; i < runs; ++i) {
    const double start = processorTime();
    run();
    best = std::min(best, processorTime() - start);
  }
  return best;
}

struct ClangTime {
  double start = 1e9, whole = 1e9;
};

// By turns with an empty file, or a change in what else runs here would count as work.
ClangTime clang(const std::string& path) {
  const std::string command = CLANG " -x cl -cl-std=CL1.2 -Xclang -finclude-default-header -O2 -w -c -o /dev/null ";
  const auto compile = [&](const std::string& file) {
    return timeOf(1, [&] {
      if (system((command + "'" + file + "'").c_str())) exit(1);
    });
  };
  ClangTime best;
  for (int i = 0; i < 9; ++i) {
    best.start = std::min(best.start, compile("/dev/null"));
    best.whole = std::min(best.whole, compile(path));
  }
  return best;
}

void compileAndLoad(const std::string& source) {
  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  const TargetInfo target = vtcGetTargetInfo(sizeof(void*) == 8 ? "x86-64" : "x86", "Generic", nullptr);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  vtcInsertSection(compiler, binary, source.data(), source.size(), VTC_SEC_SOURCE);
  const VtcError error = vtcCompile(compiler, binary, "", VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr);
  size_t size;
  const void* object = vtcExtractSection(compiler, binary, &size, VTC_SEC_ISA, nullptr);
  void* image = error ? nullptr : vtcJITObjectImageCreate(compiler, object, size, binary, nullptr);
  if (!image) exit((fputs(vtcGetCompilerLog(compiler), stderr), 1));
  vtcJITObjectImageDestroy(compiler, image);
  vtcBinaryFini(binary);
  vtcCompilerFini(compiler);
}

}  // namespace

int main() {
  puts("OpenCL C to code in this process    ours    clang -O2, with its start");
  for (const auto& file : std::filesystem::directory_iterator(KERNELS)) {
    std::ifstream text(file.path());
    const std::string source{std::istreambuf_iterator<char>(text), {}};
    const double ours = timeOf(20, [&] { compileAndLoad(source); });
    const ClangTime theirs = clang(file.path());
    printf("  %-30s %6.1f ms  %6.1f ms  %6.1f ms\n", file.path().filename().c_str(), ours, theirs.whole - theirs.start,
           theirs.whole);
  }
}
