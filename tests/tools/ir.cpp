// ir [options] file
//
// Prints the LLVM module of an OpenCL C source: ir --march=gpu-64 k.cl. The module is checked first.
//
// --with OTHER    also reads another source, and takes from it what the first one needs; may be repeated
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/raw_ostream.h>

#include <cstring>

#include "translator/compile.h"

int main(int argc, char** argv) {
  std::string line = "ir --emit=llvm";
  std::vector<std::string> otherSources;
  for (int i = 1; i < argc; ++i) {
    if (i + 1 < argc && !strcmp(argv[i], "--with")) {
      otherSources.push_back(argv[++i]);
      continue;
    }
    line += " \"";
    for (const char* c = argv[i]; *c; ++c) line += *c == '"' || *c == '\\' ? std::string{'\\', *c} : std::string{*c};
    line += '"';
  }
  std::string text;
  if (const int status = tav2llvmCompile(line, text, nullptr, "", nullptr, otherSources)) return status;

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
