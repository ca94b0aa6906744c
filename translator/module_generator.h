// The finished program of a front-end run as a module: called inside the run, while its records exist.
#pragma once
#include "translator/compile.h"

struct ModuleRequest {  // see tav2llvmCompile
  std::string& output;  // the module's text or bitcode is appended
  std::string* types = nullptr;
  std::string sourceName;
  tav2llvm::OclOption options = tav2llvm::OclOption("");
  std::function<void(llvm::Module&)> loadSpir;
};

void tav2llvmGenerateModule(const ModuleRequest& request);

std::string targetTripleFor(int targetKind, bool forceTargetTriple);
std::string dataLayoutFor();  // of the front end's current target
