// ir [options] file
//
// Prints the LLVM module of an OpenCL C source: ir --march=gpu-64 k.cl. The module is checked first.
//
// --types FILE    writes the table of the types that kernels take to a file, reads it back and prints it in place of the
//                 module
// --read-types    prints such a file
// --with OTHER    also reads another source, and takes from it what the first one needs; may be repeated
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/raw_ostream.h>

#include <cstring>
#include <fstream>
#include <sstream>

#include "translator/compile.h"
#include "translator/type_reflection.h"

static int printTypes(const char* file) {
  std::ostringstream stream;
  stream << std::ifstream(file, std::ios::binary).rdbuf();
  TypeTable table;
  const std::string problem = table.read(stream.str());
  llvm::outs() << (problem.empty() ? table.text() : problem + "\n");
  return !problem.empty();
}

int main(int argc, char** argv) {
  std::string line = "ir --emit=llvm";
  std::vector<std::string> otherSources;
  const char* typesFile = nullptr;
  for (int i = 1; i < argc; ++i) {
    if (i + 1 < argc && !strcmp(argv[i], "--with")) {
      otherSources.push_back(argv[++i]);
      continue;
    }
    if (i + 1 < argc && !strcmp(argv[i], "--read-types")) return printTypes(argv[i + 1]);
    if (i + 1 < argc && !strcmp(argv[i], "--types")) {
      typesFile = argv[++i];
      line += " --type_reflection";
      continue;
    }
    line += " \"";
    for (const char* c = argv[i]; *c; ++c) line += *c == '"' || *c == '\\' ? std::string{'\\', *c} : std::string{*c};
    line += '"';
  }
  std::string text, types;
  if (const int status = tav2llvmCompile(line, text, &types, nullptr, nullptr, otherSources)) return status;
  if (typesFile) {
    std::ofstream(typesFile, std::ios::binary) << types;
    return printTypes(typesFile);
  }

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
