// What `make quick` knows from earlier runs, it needn't compute again.
//
// A change in the front end leaves nearly all modules as they were that tests compile, one in the shader compiler all of
// them; but LLVM takes most of a test's time. So the results of build/run are kept under what they come from:
//
//     source    a source and its options         →  objects for processors, IL text    the shader compiler has changed
//     module    the program binary with a module →  the same                           the front end has changed
//     device    the same                         →  GPUs' machine code                 the front end has changed
//     il        IL text, a kernel's arguments    →  what it leaves in its buffers      the front end has changed
//
// The environment variable KNOWN names a folder that has a folder for each of them. tools/quick.py empties one as soon as
// any code has changed that such results come from.
#pragma once

#include <memory>
#include <string>

#include "vtc.h"

class KnownResult {
 public:
  KnownResult() = default;                                  // nothing is known, nothing kept
  KnownResult(const char* kind, const std::string& from);   // `from`: all that it depends on, but for code
  bool isThere() const;
  std::string read() const;
  void keep(const std::string& result) const;

 private:
  std::string file_;
};

using OwnedCompiler = std::unique_ptr<CompilerHandle, decltype(&vtcCompilerFini)>;
using OwnedBinary = std::unique_ptr<BinaryHandle, decltype(&vtcBinaryFini)>;

// vtcCompile(), and the build log. Another binary may take the place of the one given.
VtcError compileUnlessKnown(CompilerHandle* compiler, OwnedBinary& binary, const std::string& options,
                            VtcBinaryType from, VtcBinaryType to, std::string& log);
