#include "spir/dumps.h"

#include <fcntl.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/Format.h>
#include <llvm/Support/raw_ostream.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <mutex>

using namespace llvm;

namespace {

std::atomic<unsigned> runs;  // modules loaded while dumps were asked for

// -1: there is a link of that name, or no right to write here.
int createFile(const std::string& name) { return open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0644); }

void dump(const Module& module, const char* direction, const char* message, unsigned number) {
  std::string name;
  raw_string_ostream(name) << "_spir_" << direction << format("%02u", number) << ".ll";
  const int file = createFile(name);
  if (file < 0) {
    errs() << "[SPIRLoader] Can't write " << name << "\n";
    return;
  }
  errs() << message << name << "\n";
  raw_fd_ostream stream(file, /*shouldClose=*/true);
  stream << module;
  stream.close();
  stream.clear_error();  // a full disk ends no compile
}

}  // namespace

void spir::dumpInput(const Module& module) {
  if (getenv("ZOR_SPIR_KEEP_TEMP")) dump(module, "in", "[SPIRLoader] Save temp SPIR to ", runs);
}

void spir::dumpOutput(const Module& module) {
  if (getenv("ZOR_SPIR_KEEP_TEMP")) dump(module, "out", "[SPIRLoader] Save converted LLVMIR to ", runs++);
}

void spir::dumpBuiltinName(StringRef name, StringRef mangled) {
  if (!getenv("ZOR_SPIR_DUMP_BUILTIN")) return;
  static const int file = createFile("_builtin.txt");
  const std::string line = ("[builtin] \"" + name + "\", \"" + mangled + "\",\n").str();
  if (file >= 0 && write(file, line.data(), line.size()) < 0) errs() << "[SPIRLoader] Can't write _builtin.txt\n";
}
