// clang as a library: OpenCL C to an x86 object in this process, as `clang -O2` makes it.
#pragma once

#include <clang/CodeGen/CodeGenAction.h>
#include <clang/Frontend/CompilerInstance.h>
#include <clang/Frontend/TextDiagnosticPrinter.h>
#include <clang/Lex/PreprocessorOptions.h>
#include <llvm/Support/MemoryBuffer.h>
#include <llvm/Support/TargetSelect.h>

#include <cstdlib>
#include <memory>
#include <string>

// Compiles the text and drops the object; a failure aborts the process, as there would be nothing
// to time.
inline void compileWithClang(const std::string& text) {
  // LLVM's targets are registered once, by the first call, which therefore takes longer than the
  // rest.
  static const bool isReady = [] {
    LLVMInitializeX86TargetInfo();
    LLVMInitializeX86Target();
    LLVMInitializeX86TargetMC();
    LLVMInitializeX86AsmPrinter();
    return true;
  }();
  (void)isReady;
  // These are the frontend's own arguments, not the driver's, so both vectorizers have to be asked
  // for by name. Without -w, printing warnings would count as compile time.
  static constexpr const char* kArguments[] = {
      "-triple", "x86_64-pc-linux-gnu", "-emit-obj", "-O2", "-vectorize-loops", "-vectorize-slp", "-x", "cl",
      "-cl-std=CL1.2", "-resource-dir", CLANG_RESOURCES, "-internal-isystem", CLANG_RESOURCES "/include",
      "-finclude-default-header", "-fdeclare-opencl-builtins",
      "-mrelocation-model", "pic", "-pic-level", "2", "-target-cpu", "x86-64", "-w", "kernel.cl"};
  clang::CompilerInstance compiler;
  compiler.createDiagnostics();
  if (!clang::CompilerInvocation::CreateFromArgs(compiler.getInvocation(), kArguments, compiler.getDiagnostics()))
    abort();
  // No such file is read: its name stands for the text in memory. The buffer doesn't copy, so text
  // must outlive the compile, and release hands the buffer itself to the compiler.
  compiler.getPreprocessorOpts().addRemappedFile("kernel.cl", llvm::MemoryBuffer::getMemBuffer(text).release());
  auto object = std::make_unique<llvm::SmallVector<char, 0>>();
  compiler.setOutputStream(std::make_unique<llvm::raw_svector_ostream>(*object));
  clang::EmitObjAction action;
  if (!compiler.ExecuteAction(action) || object->empty()) abort();
}
