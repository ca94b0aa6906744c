// A wave that still has to ask for all that it needs goes first: so its loads run while others compute.
//
// That is worth it where all loads from memory stand at the start of the program, in front of everything that reads
// them.
#include "sc/core/build.h"
#include "sc/opt/order/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

bool IsVectorLoad(const SCInst* inst) { return inst->IsMemory() && inst->IsVector() && inst->IsLoad(); }

}  // namespace

void RaisePriority(Compiler* compiler) {
  SCCFG* cfg = compiler->cfg;
  if (!compiler->targetInfo->IsOpcodeAvailable(op::S_SETPRIO)) return;
  uint32_t missing = 0;
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) missing += IsVectorLoad(inst);

  SCInst* last = nullptr;
  Vector<const SCInst*> loads(compiler->passArena());
  const auto readsLoad = [&](const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      for (const SCInst* load : loads)
        if (inst->GetSrcDefInst(i) == load) return true;
    return false;
  };
  constexpr uint32_t kMostLoads = 64;
  bool ends = false;
  for (SCBlock* block = cfg->GetMainEntryBlock(); missing && !ends; block = ends ? block : block->succs[0]) {
    if (block == cfg->GetMainExitBlock() || block->succs.size() != 1 || block->succs[0]->preds.size() > 1) ends = true;
    for (SCInst* inst : block->insts) {
      const bool isStore = inst->IsMemory() && inst->IsVector() && !inst->IsLoad();
      if (isStore || (inst->opcode != op::MEMORY_MERGE && readsLoad(inst))) return;  // with loads behind it
      if (!IsVectorLoad(inst)) continue;
      if (loads.size() == kMostLoads) return;
      loads.PushBack(last = inst);
      if (!--missing) break;
    }
  }
  if (!last || missing) return;
  cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(Build(compiler, op::S_SETPRIO, 3));
  last->block->InsertAfter(last, Build(compiler, op::S_SETPRIO, 0));
}

}  // namespace sc
