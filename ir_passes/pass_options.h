// Options that -Wb gives the passes, as in -Wb,-noinline-funcs=a:b.
#pragma once

#include <llvm/Support/CommandLine.h>

namespace pass_options {

// LLVM ends the process when two options of the same name stand among its own, as those of two copies of this library
// would. So they belong to a command that only LlvmOptions knows.
extern llvm::cl::SubCommand command;

template <class T>
struct opt : llvm::cl::opt<T> {
  template <class... Properties>
  explicit opt(llvm::StringRef name, const Properties&... properties)
      : llvm::cl::opt<T>(name, llvm::cl::sub(command), properties...) {}
};

extern opt<bool> ignoreNoinline;
extern opt<std::string> inlineFuncs, noinlineFuncs;  // names with colons between them
extern opt<std::string> leaveOut;  // passes of the pipeline, with colons between them
extern opt<bool> verifyPasses;
extern opt<bool> disableZorInlineAll;

extern opt<float> indirectAccessWeight, largeStrideWeight;
extern opt<unsigned> largeStrideThresh;
extern opt<float> limitWaveThresh, zorMemboundThresh;

extern opt<int> memcombineMaxVecGen, memcombineMinAlign;
extern opt<bool> vectorizeLoads, vectorizeStores;
extern opt<bool> int32to64Promotion, ignoreOverflow;
extern opt<unsigned> kernelArgAlignment;

extern opt<int> bankWidth, halfWavefront, elementThreshold;
extern opt<bool> stressElements;

extern opt<bool> optLocal;  // the IL back end finds it in LlvmCompileOptions

extern opt<unsigned> zorOcl1xAtomicOrder;

}  // namespace pass_options
