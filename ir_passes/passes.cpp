#include "ir_passes/passes.h"

#include <llvm/ADT/SmallVector.h>
#include <llvm/InitializePasses.h>
#include <llvm/PassRegistry.h>

using namespace llvm;

void initializeOpenCLPasses() {
  PassRegistry& registry = *PassRegistry::getPassRegistry();
  initializeCore(registry);
  initializeTransformUtils(registry);
  initializeScalarOpts(registry);
  initializeInstCombine(registry);
  initializeIPO(registry);
  initializeAnalysis(registry);
#define PASS(name) initialize##name##Pass(registry);
  FOR_EACH_OPENCL_PASS(PASS)
#undef PASS
}

std::string findUnknownPass(StringRef names) {
  if (names.empty()) return {};
  initializeOpenCLPasses();
  SmallVector<StringRef, 4> all;
  names.split(all, ':');
  for (const StringRef name : all)
    if (!PassRegistry::getPassRegistry()->getPassInfo(name)) return name.str();
  return {};
}
