// Which memory the work-items of a group may exchange data through while a function runs.
#pragma once

#include <llvm/ADT/DenseMap.h>
#include <llvm/Pass.h>

enum FenceFlags : unsigned {
  kFenceLocal = 1,
  kFenceGlobal = 2,
  kFenceRegion = 4,
  kFenceRead = 8,    // loads are ordered
  kFenceWrite = 16,  // stores are ordered
};

namespace llvm {

class ZORFenceInfoAnalysis : public ModulePass {
 public:
  static char ID;
  ZORFenceInfoAnalysis();

  bool runOnModule(Module& module) override;
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.setPreservesAll(); }
  void releaseMemory() override { flags.clear(); }

  // The flags of all barriers and fences that the function executes, itself or in what it calls.
  unsigned getFenceFlags(const Function* function) const { return flags.lookup(function); }
  bool found() const { return !flags.empty(); }  // the module has a barrier or a fence

 private:
  DenseMap<const Function*, unsigned> flags;
};

}  // namespace llvm
