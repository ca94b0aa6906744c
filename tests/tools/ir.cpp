// ir [options] file
//
// Prints the LLVM module of an OpenCL C source: ir --march=gpu-64 k.cl. The module is checked first.
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/raw_ostream.h>

#include "translator/compile.h"

int main(int argc, char** argv) {
  std::string line = "ir --emit=llvm";
  for (int i = 1; i < argc; ++i) {
    line += " \"";
    for (const char* c = argv[i]; *c; ++c) line += *c == '"' || *c == '\\' ? std::string{'\\', *c} : std::string{*c};
    line += '"';
  }
  std::string text;
  if (const int status = tav2llvmCompile(line, text)) return status;

  llvm::LLVMContext context;
  llvm::SMDiagnostic error;
  const std::unique_ptr<llvm::Module> module = llvm::parseIR(llvm::MemoryBufferRef(text, "module"), error, context);
  if (!module) {
    error.print("ir", llvm::errs());
    llvm::outs() << text;
    return 1;
  }
  const bool broken = llvm::verifyModule(*module, &llvm::errs());
  llvm::outs() << text;
  return broken;
}
