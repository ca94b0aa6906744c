// Expansions that come last before operands become legal.
#include "sc/expand/expander.h"

namespace sc {
namespace {

// What stands between two notes needs the same value of one source in all lanes: it runs once for each distinct one.
void ExpandNonUniformClause(Expander& e, SCInst* note) {
  constexpr uint32_t kOpens = 6, kCloses = 7;
  if (note->As<SCInstInternalNote>()->noteKind != kOpens) return;
  SCInst* first = note->GetNextInst();
  SCInst* end = first;
  while (end && !(end->opcode == op::NOTE && end->As<SCInstInternalNote>()->noteKind == kCloses))
    end = end->GetNextInst();
  if (!end || end == first) e.compiler->FatalError(SCFatalInternal);
  SCInst* last = end->GetPrevInst();
  e.changedGraph |= e.compiler->cfg->CreateWaterfallLoop(first, last, note->GetSrc(0)->immLow, false);
  note->Remove();
  end->Remove();
}

constexpr ExpansionRow kRows[] = {
    {op::NOTE, op::NOTE, ExpandNonUniformClause},
};
constexpr ExpansionTable kLate(kRows);

}  // namespace

void ExpandLate(Compiler* compiler) { Expander(compiler, kLate).Run(); }

}  // namespace sc
