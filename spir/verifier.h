// Whether a module keeps to SPIR 1.2, with a reason for each rule that it breaks.
#pragma once

#include <cstdint>
#include <string>

namespace llvm {
class Module;
}

struct SPIRVerifierOptions {
  std::string features, extensions;  // those that there are, "cl_images cl_doubles"
  uint32_t spirMajor = 1, spirMinor = 0, openclMajor = 1, openclMinor = 2;  // the highest known
};

// The light one looks at the module as a whole and at what it calls, the other at all of its code, too. True: the module
// is broken, and `messages` says where.
bool verifySPIRModule(llvm::Module& module, const SPIRVerifierOptions& options, bool isLight, std::string& messages);
