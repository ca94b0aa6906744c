#include "spir/passes.h"

#include <initializer_list>

void initializeSpirPasses(llvm::PassRegistry& registry) {
  for (const auto initialize : {llvm::initializeOpenCLIRTransformPass, llvm::initializeSPIRLoaderPass,
                                llvm::initializeSPIRVerifierPass, llvm::initializeZORTAVToIA64TranslatorPass,
                                llvm::initializeZORX86AdapterPass})
    initialize(registry);
}
