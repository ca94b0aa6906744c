#include "sc/core/retry.h"
#include "sc/decode/branches.h"
#include "sc/decode/expansion.h"
#include "sc/oldir/passes.h"

namespace sc {

void ExpandIL(Compiler* compiler) {
  const SC_SRCSHADER* input = compiler->GetStageInput();
  new (OldIrArena(compiler)) IRCFG(compiler);
  ILWords il = StructureBranches(input->il, input->ilSize / 4, compiler);
  if (TakesDirectRoute(compiler)) il = UnrollRecursion(il, compiler);
  ILFunctionState program(il.il, il.count, compiler);
  if (il.places) program.places = il.places + ILWords::kHead;
  ExpandILProgram(&program, compiler);
}

}  // namespace sc
