// Whether a module keeps to SPIR 1.2, with a reason for each rule that it breaks.
#pragma once

#include <cstdint>
#include <string>

namespace llvm {
class Module;
}

struct SPIRVerifierOptions {
  // What programs may ask for: all that hosts and GPUs have.
  std::string features = "cl_images cl_doubles";
  std::string extensions =
#define SPIR_EXTENSION(name) name " "
#include "common/spir.def"
      ;
  uint32_t spirMajor = 1, spirMinor = 0, openclMajor = 1, openclMinor = 2;  // the highest known
};

// What happens when a module is broken. The first two print the reasons, too.
enum class SPIRVerifierFailureAction { Abort, Continue, ReturnStatus };

// The light one looks at the module as a whole and at what it calls, the other at all of its code, too. True: the
// module is broken, and `messages` has got the reasons.
bool verifySPIRModule(llvm::Module& module, SPIRVerifierFailureAction action, const SPIRVerifierOptions& options,
                      bool isLight, std::string& messages);
