// What the phases of one compile tell LLVM's passes.
#include "common/llvm_compile_options.h"

#include <gtest/gtest.h>

#include <cstring>

#include "vtc.h"

namespace {

LinkerLoader linker;
OptimizerLoader optimizer;
CodeGenLoader codeGen;
std::string seen;

void look(const char* phase, void* context) {
  const LlvmCompileOptions* o = compileOptionsOf(*static_cast<llvm::LLVMContext*>(context));
  seen += phase;
  seen += o->optimizing ? ": optimises, " : ": doesn't optimise, ";
  seen += o->mayCallLibrary ? "may call the library\n" : "may not\n";
}

TEST(LlvmCompileOptions, AreTheSameInAllPhases) {
  CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  compiler->clLoader.setupPhaseDefaults(compiler);
  linker = compiler->linkerLoader, optimizer = compiler->optimizerLoader, codeGen = compiler->codeGenLoader;
  compiler->linkerLoader.link = [](void* phase, void* module, uint32_t count, void** others, void* context,
                                   VtcError* err) {
    module = linker.link(phase, module, count, others, context, err);
    return look("link", context), module;
  };
  compiler->optimizerLoader.optimize = [](void* phase, void* module, void* context, VtcError* err) {
    module = optimizer.optimize(phase, module, context, err);
    return look("optimise", context), module;
  };
  compiler->codeGenLoader.codegen = [](void* phase, void* module, void* context, VtcError* err) {
    void* text = codeGen.codegen(phase, module, context, err);
    return look("generate", context), text;
  };

  for (const char* level : {"-O0", "-O3"}) {
    const TargetInfo target = vtcGetTargetInfo("zoril", "Deverel", nullptr);
    BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
    const char* source = "kernel void k(global float* x) { *x = sin(*x); }";
    vtcInsertSection(compiler, binary, source, strlen(source), VTC_SEC_SOURCE);
    EXPECT_EQ(vtcCompile(compiler, binary, level, VTC_TYPE_OPENCL, VTC_TYPE_ISA, nullptr), 0)
        << vtcGetCompilerLog(compiler);
    vtcBinaryFini(binary);
  }
  vtcCompilerFini(compiler);
  EXPECT_EQ(seen, "link: doesn't optimise, may call the library\noptimise: doesn't optimise, may not\n"
                  "generate: doesn't optimise, may not\n"
                  "link: optimises, may call the library\noptimise: optimises, may not\n"
                  "generate: optimises, may not\n");
}

}  // namespace
