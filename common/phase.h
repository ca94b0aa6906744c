// The base of every phase object. A phase lives for one step of one compile: its loader's `create` makes
// it, one slot call uses it, `destroy` ends it.
#pragma once

#include <string>
#include <string_view>

#include "common/build_options.h"
#include "common/handles.h"
#include "common/targets.h"

class CompilerPhase {
 public:
  CompilerPhase(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc logCallback)
      : compiler(compiler), binary(binary), options(binary->buildOptions), logCallback(logCallback) {}
  virtual ~CompilerPhase() = default;
  CompilerPhase(const CompilerPhase&) = delete;
  CompilerPhase& operator=(const CompilerPhase&) = delete;

  // The driver moves the phase's log into the build log.
  void flushLog() {
    appendBuildLog(compiler, log);
    log.clear();
  }

  CompilerHandle* const compiler;
  BinaryHandle* const binary;
  BuildOptions* const options;
  std::string text;  // the working text: a module's bitcode, the code generator's output
  std::string log;
  const VtcLogFunc logCallback;
};

// Target text in, device code into the binary. 0 on success, 1 on failure.
class BackEndPhase : public CompilerPhase {
 public:
  using CompilerPhase::CompilerPhase;
  virtual int assemble(std::string_view targetText) = 0;
};
