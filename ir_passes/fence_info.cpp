// Flags go up the calls: a kernel that calls f, which calls a barrier for local memory and a fence for global memory,
// has the flags of both. A function whose flags grow tells its callers again, so the order of the calls doesn't matter.
#include "ir_passes/fence_info.h"

#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>

#include "ir_passes/passes.h"

using namespace llvm;

namespace {

constexpr unsigned L = kFenceLocal, G = kFenceGlobal, R = kFenceRegion, all = L | G | R;
constexpr unsigned reads = kFenceRead, writes = kFenceWrite, both = reads | writes;

const struct {
  const char* name;
  unsigned flags;
} kFenceFunctions[] = {
    {"__zoril_barrier", both | all},
    {"__zoril_barrier_global", both | G},
    {"__zoril_barrier_local", both | L},
    {"__zoril_barrier_region", both | R},
    {"__zoril_barrier_global_local", both | G | L},
    {"__zoril_barrier_region_local", both | R | L},
    {"__zoril_barrier_global_region", both | G | R},
    {"__zor_barrier", both | all},
    {"__zoril_mem_fence", both | all},
    {"__zoril_mem_fence_global", both | G},
    {"__zoril_mem_fence_local", both | L},
    {"__zoril_mem_fence_region", both | R},
    {"__zoril_mem_fence_global_local", both | G | L},
    {"__zoril_mem_fence_region_global", both | R | G},
    {"__zoril_mem_fence_region_local", both | R | L},
    {"__zoril_read_mem_fence", reads | all},
    {"__zoril_read_mem_fence_global", reads | G},
    {"__zoril_read_mem_fence_local", reads | L},
    {"__zoril_read_mem_fence_region", reads | R},
    {"__zoril_read_mem_fence_global_local", reads | G | L},
    {"__zoril_read_mem_fence_region_global", reads | R | G},
    {"__zoril_read_mem_fence_region_local", reads | R | L},
    {"__zoril_write_mem_fence", writes | all},
    {"__zoril_write_mem_fence_global", writes | G},
    {"__zoril_write_mem_fence_local", writes | L},
    {"__zoril_write_mem_fence_region", writes | R},
    {"__zoril_write_mem_fence_global_local", writes | G | L},
    {"__zoril_write_mem_fence_region_global", writes | R | G},
    {"__zoril_write_mem_fence_region_local", writes | R | L},
    {"__zoril_gws", both | all},
    {"__zoril_gws_global", both | G},
    {"__zoril_gws_local", both | L},
    {"__zoril_gws_region", both | R},
    {"__zoril_gws_global_local", both | G | L},
    {"__zoril_gws_global_region", both | G | R},
    {"__zoril_gws_local_region", both | L | R},
    // What they are in OpenCL C, for libraries of kernels: those are optimised before these get their bodies.
    {"barrier", both | all},
    {"work_group_barrier", both | all},
    {"mem_fence", both | all},
    {"read_mem_fence", reads | all},
    {"write_mem_fence", writes | all},
    {"wait_group_events", both | all},
};

}  // namespace

char ZORFenceInfoAnalysis::ID = 0;
INITIALIZE_PASS(ZORFenceInfoAnalysis, "zor-fence-info", "ZOR Fence Info Analysis", false, true)

ZORFenceInfoAnalysis::ZORFenceInfoAnalysis() : ModulePass(ID) {
  initializeZORFenceInfoAnalysisPass(*PassRegistry::getPassRegistry());
}

bool ZORFenceInfoAnalysis::runOnModule(Module& module) {
  flags.clear();
  SmallVector<const Function*, 16> changed;
  const auto add = [&](const Function* function, unsigned more) {
    unsigned& known = flags[function];
    if ((known | more) == known) return;
    known |= more;
    changed.push_back(function);
  };
  for (const auto& [name, row] : kFenceFunctions)
    if (const Function* function = module.getFunction(name); function) add(function, row);
  for (const Function& function : module)  // what fences become on the host's processor
    for (const Instruction& instruction : instructions(function))
      if (isa<FenceInst>(instruction)) add(&function, both | all);

  while (!changed.empty()) {
    const Function* function = changed.pop_back_val();
    const unsigned more = flags[function];
    SmallVector<const Value*, 4> ways = {function};  // the function, and casts of it
    while (!ways.empty())
      for (const User* user : ways.pop_back_val()->users()) {
        if (auto* call = dyn_cast<CallBase>(user)) add(call->getFunction(), more);
        else if (isa<ConstantExpr>(user)) ways.push_back(user);
      }
  }
  return false;
}
