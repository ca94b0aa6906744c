/*
 * Drives one stage of expansions until nothing is left to expand. Run queues the instructions that
 * the table names and works in rounds; what an expansion builds passes through Place, which puts
 * it into the block and queues it for the next round if the table names it. An expansion must hand
 * over its list before it returns, as the next one starts with the same list.
 */
#include "sc/expand/expander.h"

#include "sc/core/shader_info.h"

namespace sc {
namespace {

// No expansion needs more steps down to what chips have.
constexpr uint32_t kMostRounds = 16;

}  // namespace

void Expander::Run() {
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) VisitLater(inst);
  for (uint32_t round = 0; !next_.empty(); ++round) {
    // Expansions that keep making each other's opcodes would never end; this stops them.
    if (round == kMostRounds) compiler->FatalError(SCFatalInternal);
    std::swap(now_, next_);
    next_.Clear();
    for (SCInst* inst : now_) {
      // An instruction can be queued twice through VisitLater and be removed by its first visit.
      if (!inst->IsLive()) continue;
      table_.byOpcode[inst->opcode](*this, inst);
      assert(list.empty());
    }
  }
  if (changedGraph) compiler->cfg->RebuildDominatorsAndLoops();
}

void Expander::Place(SCInst* inst, bool after) {
  for (SCInst* made : list) {
    // An origin that the expansion set itself is kept.
    if (made->origin.il < 0 && made->origin.line < 0) made->origin = inst->origin;
    if (made->IsVectorAlu() && inst->IsVectorAlu()) made->AsVectorAlu()->precise |= inst->AsVectorAlu()->precise;
    VisitLater(made);
  }
  if (after) list.InsertAllAfter(inst); else list.InsertAllBefore(inst);
  list.Clear();
}

void Expander::Insert(SCInst* inst) { Place(inst, false); }
void Expander::InsertAfter(SCInst* inst) { Place(inst, true); }

void Expander::Replace(SCInst* inst) {
  Place(inst, false);
  inst->Remove();
}

SCOperand* Expander::RunningLanes() {
  for (SCInst* input : compiler->cfg->GetMainEntryBlock()->insts)
    if (input->GetDst() && input->GetDst()->kind == kind::Exec) return input->GetDst();
  compiler->FatalError(SCFatalInternal);
}

}  // namespace sc
