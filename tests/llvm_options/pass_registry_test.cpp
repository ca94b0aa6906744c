// The passes that LLVM knows in this process.
#include <gtest/gtest.h>
#include <llvm/Pass.h>
#include <llvm/PassInfo.h>
#include <llvm/PassRegistry.h>

#include <cstring>

#include "vtc.h"

namespace {

// All are there when the compiler is. A child whose parent forked while others compiled would wait for ever to add one.
TEST(PassRegistry, NoCompileAddsAPass) {
  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  struct : llvm::PassRegistrationListener {
    void passRegistered(const llvm::PassInfo* pass) override { added += pass->getPassArgument().str() + " "; }
    std::string added;
  } listener;
  llvm::PassRegistry::getPassRegistry()->addRegistrationListener(&listener);

  const char* const source =
      "int sum(global int* x, int n) { int s = 0; for (int i = 0; i < n; ++i) s += x[i]; return s; }\n"
      "kernel void k(global int* x, global float* y, int n) {\n"
      "  switch (n) { case 1: x[1] = 2; break; case 2: x[2] = n / x[1]; }\n"
      "  y[sum(x, n)] = sin(y[0]) / y[n];\n}";
  for (const char* architecture : {sizeof(void*) == 8 ? "x86-64" : "x86", "zoril", "zoril64"})
    for (const char* options : {"-O0", "-O1", "-O2", "-O3", "-O4", "-O5", "-Os", "-O3 -cl-fast-relaxed-math",
                                "-O3 -fno-use-jit", "-O3 -Wb,-verify-passes", "-O3 -x vuz++ -Wf,--exceptions"}) {
      const bool isGpu = architecture[0] == 'z';
      const TargetInfo target = vtcGetTargetInfo(architecture, isGpu ? "Deverel" : "Generic", nullptr);
      BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
      vtcInsertSection(compiler, binary, source, strlen(source), VTC_SEC_SOURCE);
      EXPECT_EQ(vtcCompile(compiler, binary, options, VTC_TYPE_OPENCL, VTC_TYPE_CG, nullptr), 0)
          << architecture << ' ' << options << '\n' << vtcGetCompilerLog(compiler);
      EXPECT_EQ(listener.added, "") << architecture << ' ' << options;
      listener.added.clear();
      vtcBinaryFini(binary);
    }
  llvm::PassRegistry::getPassRegistry()->removeRegistrationListener(&listener);
  vtcCompilerFini(compiler);
}

}  // namespace
