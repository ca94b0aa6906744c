// Scalar loads join earlier ones of the same base that stand in a block before theirs, so that both can become one.
//
// Only those with constant offsets do that may run in vain up there.
#include "sc/analysis/movement.h"
#include "sc/core/dominators.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/accesses/passes.h"
#include "sc/target/target_info.h"

namespace sc {

void HoistScalarLoads(Compiler* compiler) {
  const SCTargetInfo* target = compiler->targetInfo;
  if (target->WavesForSgprs(target->GetSgprBudget()) <= 5) return;  // no registers to spare
  SCCFG* cfg = compiler->cfg;
  cfg->RebuildDominatorsAndLoops();
  SCLoopNest dominators(cfg);
  dominators.Build();
  struct Earlier {
    SCInst* load;
    Earlier* next;
  };
  HashMap<SCOperand*, Earlier*, IdTraits> byBase(compiler->passArena(), 64);
  bool moves = false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
      next = inst->GetNextInst();
      if (inst->kind != SCInstKind::ScalarMemLoad || inst->GetSrcCount() != 3 || !inst->GetSrc(0)) continue;
      Earlier* first = byBase.Lookup(inst->GetSrc(0));
      const bool isFixed = inst->GetSrc(1)->IsConstant() && inst->GetSrc(2)->IsConstant() && MayRunInVain(inst);
      SCInst* place = nullptr;   // the first of them: there most loads come together
      uint32_t tried = 0;
      for (Earlier* other = first; isFixed && other && tried < 32; other = other->next, ++tried)
        if (other->load->block != block && dominators.IsDfsAncestor(other->load->block, block)) place = other->load;
      if (place) {
        inst->TakeOut();
        place->block->InsertAfter(place, inst);
        moves = true;
      }
      byBase.SetPair(inst->GetSrc(0), new (compiler->passArena()) Earlier{inst, first});
    }
  if (moves && compiler->IsSwitchOn(Switch::MergeMemory)) MergeMemoryOperations(compiler);
}

}  // namespace sc
