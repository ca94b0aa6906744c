// A wave that still has to ask for all that it needs goes first: so its loads run while others compute.
//
// That is worth it where all loads from memory stand at the start of the program, in front of everything that reads
// them.
#include "sc/core/bitset.h"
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
  if (!missing) return;

  SCInst* last = nullptr;
  BitVector* isLoad = BitVector::Create(compiler->nextInstId, compiler->passArena());
  const auto readsLoad = [&](const SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (const SCInst* source = inst->GetSrcDefInst(i); source && isLoad->TestBit(source->id)) return true;
    return false;
  };
  for (SCBlock* block = cfg->GetMainEntryBlock();; block = block->succs[0]) {
    const bool goesOn = block->succs.size() == 1 && block->succs[0]->preds.size() == 1;
    if (!goesOn && block != cfg->GetMainExitBlock()) return;
    for (SCInst* inst : block->insts) {
      const bool isStore = inst->IsMemory() && inst->IsVector() && !inst->IsLoad();
      if (isStore || readsLoad(inst)) return;  // with loads behind it
      if (!IsVectorLoad(inst)) continue;
      isLoad->SetBit((last = inst)->id);
      if (!--missing) break;
    }
    if (!missing) break;
    if (!goesOn) return;
  }
  cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(Build(compiler, op::S_SETPRIO, 3));
  last->block->InsertAfter(last, Build(compiler, op::S_SETPRIO, 0));
}

}  // namespace sc
