// One body for a kernel and its stub.
#pragma once

#include <llvm/IR/Attributes.h>

#include <cstdint>
#include <vector>

namespace llvm {
class CallInst;
class Function;
class Module;
}  // namespace llvm

class KernelBodies {
 public:
  explicit KernelBodies(llvm::Module& program);  // in front of the passes, which then see each body once
  void moveIntoStubs();                          // behind them

 private:
  struct Kernel {
    llvm::Function *function, *stub;
    llvm::AttributeList attributes;  // as callers know them
    std::vector<uint64_t> places;    // of the parameters in the stub's block
    uint64_t blockSize = 0;
  };
  static bool readPlaces(Kernel& kernel, const llvm::CallInst& call);
  static void moveBody(const Kernel& kernel, llvm::CallInst& call);
  static void callStub(const Kernel& kernel);
  std::vector<Kernel> kernels;
};
