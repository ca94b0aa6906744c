/*
 * Drives allocation from virtual registers to the final register counts. Scalars go through all
 * functions first, then vectors, because spilled scalars take lanes of vector registers, for which
 * the second round must still find room. For a function and a class, attempts repeat until one
 * fits, and the limit for spilling falls between them. The usedByAll sets carry the outcome on:
 * registers that were kept back are placed in their gaps, and the counts reported at the end come
 * from them.
 */
#include "sc/regalloc/allocator.h"

#include <utility>

#include "sc/analysis/private_arrays.h"
#include "sc/core/retry.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {

// The budget is cut to kMostRegisters, since the bit sets have just that many bits.
SCRegisterAllocator::Class::Class(bool isVector, uint32_t registers, Arena* arena)
    : vector(isVector),
      budget(std::min(registers, kMostRegisters)),
      values(arena),
      blocks(arena),
      instructions(arena),
      operands(arena),
      aliveAtStart(arena),
      spans(arena),
      kept(arena),
      used(BitVector::Create(kMostRegisters, arena)),
      usedByAll(BitVector::Create(kMostRegisters, arena)),
      overwritten(BitVector::Create(kMostRegisters, arena)),
      fixed(BitVector::Create(kMostRegisters, arena)) {}

// What the hardware gives is copied when the program begins.
static SCInst* FindInput(SCInst* value) {
  while (value && value->opcode == op::MERGE) value = value->GetSrcDefInst(0);
  return value;
}

SCRegisterAllocator::SCRegisterAllocator(Compiler* compiler)
    : compiler_(compiler),
      cfg_(compiler->cfg),
      scalar_(false, compiler->targetInfo->GetSgprBudget(), compiler->passArena()),
      vector_(true, compiler->targetInfo->GetVgprBudget(), compiler->passArena()),
      inputs_(compiler->passArena()),
      offsetInput_(FindInput(compiler->cfg->known.scratchOffset)),
      savesMoves_(compiler->IsSwitchOn(Switch::SparseInterference)),
      fixedVectors_(compiler->passArena()),
      lanePairs_(compiler->passArena()),
      branchPairs_(compiler->passArena()),
      blocks_(compiler->passArena()),
      calls_(compiler->passArena()),
      functions_(compiler->passArena()),
      firstSpillDword_(compiler->cfg->GetScratchDwords()),
      spillLanes_(compiler->passArena()),
      spillAccesses_(compiler->passArena()),
      ways_(compiler->passArena()),
      edges_(compiler->passArena()),
      order_(compiler->passArena()),
      phis_(compiler->passArena()),
      moves_(compiler->passArena()),
      unreadPhis_(compiler->passArena()) {
  // Registers from 0 on that the target keeps count as fixed, as if the code named them: a count
  // of 4 marks 0 to 3.
  for (Class* c : {&scalar_, &vector_})
    if (const uint32_t kept = compiler->targetInfo->GetKeptRegisterCount(c->vector)) c->fixed->SetBitOrRange(0, kept);
  if (compiler->targetInfo->GetKeptRegisterCount(false) && compiler->IsSwitchOn(Switch::SplitUserData))
    scalar_.fixed->SetBitOrRange(SCTargetInfo::kSecondUserSgpr, SCTargetInfo::kSplitUserSgprs);
  // With XNACK a memory access may be repeated after a fault, so what it reads must not be
  // overwritten before its clause is done.
  const bool repeats = compiler->IsSwitchOn(Switch::Xnack);
  scalar_.followsClauses = repeats;
  vector_.followsClauses = repeats && compiler->targetInfo->GetExtraRegisterLevel() == 1;
}

void SCRegisterAllocator::Run() {
  Prepare();
  // Private arrays may lie in registers afterwards. Indexes then need a few scalars.
  if (compiler_->IsSwitchOn(Switch::ScratchToRegisters))
    scalar_.budget -= std::min(scalar_.budget / 4, EstimatePromotion(compiler_).sgprs);
  FindFunctions();
  if (functions_.size() > 1) ShareValues();
  for (Class* c : {&scalar_, &vector_}) {
    // One vector register is held back for breaking circles of moves. A budget of 0 is left alone,
    // as the subtraction would wrap around.
    const uint32_t kept = c->vector && c->budget && NeedsLaneForCycles();
    c->budget -= kept;
    for (Function* function : functions_) {
      Enter(function, *c);
      Allocate(*c);
      Leave(function, *c);
    }
    c->budget += kept;
  }
  // This searches usedByAll for gaps, so both classes must be done before it, and its own marks
  // must be set before Report counts.
  PlaceKeptRegisters();
  DropScratchSetUp();
  LowerCopies();
  MoveSpills();
  Report();
  workArena()->ReleaseAll();
}

void SCRegisterAllocator::Allocate(Class& c) {
  constexpr uint32_t kFewest = 4;  // for what one instruction needs at once
  const bool readsWhereMade = compiler_->IsSwitchOn(Switch::ScanCompositions) ||
                              (c.vector && compiler_->shaderInfo->GetMinVgprStrategyBit(SCSaveInParts));
  for (uint32_t limit = c.budget;;) {
    workArena()->Recycle();
    if (!codeIsRead_) ReadCode();
    FindLifetimes(c);
    // A change here makes the tables and lifetimes stale, so both are made again before registers
    // are given out.
    if (readsWhereMade && ReadWhereMade(c)) {
      ReadCode();
      FindLifetimes(c);
    }
    if (c.vector && compiler_->IsSwitchOn(Switch::SolverAllocation) && Solve(c)) return;
    if (Assign(c)) return savesMoves_ ? SaveMoves(c) : void();
    // The exchange lets this happen once: the first failure in main copies the inputs and tries
    // again under the same limit, later ones go on to spilling.
    if (!c.vector && inMain_ && !std::exchange(inputsMove_, true)) {
      CopyInputs(c);
      codeIsRead_ = false;
      continue;
    }
    // Private memory must be set up for it when the program begins. With calls, it is.
    if (c.vector && functions_.size() == 1)
      compiler_->retry->SetFlagAndRestart(CompileRetryState::ScratchPrepared, true);
    if (c.vector && !cfg_->known.scratchResource) Fail();
    if (c.vector && inMain_ && !std::exchange(earlyMove_, true) && c.overwritten->FindNext(0) >= 0) {
      CopyEarlyValues();
      codeIsRead_ = false;
      continue;
    }
    // Wide values don't fit into every gap, so it may take less than there is.
    limit = std::min(limit - limit / 8, c.budget);
    // From 104, the line above gives 104 - 13 = 91, and Spill gets 90; the next round gives 79,
    // then 78. Below 8 the eighth is 0, so the decrement alone brings the limit down and ends the
    // loop.
    if (limit <= kFewest) Fail();
    --limit;
    Spill(c, limit);
    codeIsRead_ = false;
  }
}

// From here on, operands name hardware registers. What is never read, or never runs, gets any.
void SCRegisterAllocator::Commit(Class& c) {
  for (uint32_t reg = 0; reg < c.values.size();) {
    SCOperand* value = c.values[reg].value;
    value->kind = c.vector ? kind::Vgpr : kind::Sgpr;
    // A value without a register has -1 here, which becomes register 0.
    value->reg = std::max<int32_t>(c.values[reg].assigned, 0);
    reg += c.values[reg].count;
  }
}

// Prepare has kept room for them.
void SCRegisterAllocator::PlaceKeptRegisters() {
  const int32_t first = vector_.usedByAll->FindClearRange(0, fixedCount_);
  for (SCOperand* operand : fixedVectors_) {
    operand->kind = kind::Vgpr;
    // Until now the number counted from the start of the row: with the row at 12, number 2 becomes
    // register 14.
    operand->reg += first;
    vector_.usedByAll->SetBitOrRange(operand->reg, Dwords(operand));
  }
  for (const Vector<SCOperand*>* pairs : {&lanePairs_, &branchPairs_}) {
    if (pairs->empty()) continue;
    // Operands of one list share a pair. The first list's pair is marked before the second search,
    // so the two differ.
    const int32_t pair = scalar_.usedByAll->FindClearRange(0, 2, 2);
    scalar_.usedByAll->SetBitOrRange(pair, 2);
    for (SCOperand* operand : *pairs) operand->reg = pair;
  }
}

void SCRegisterAllocator::Report() {
  if (mostSpillPlaces_) cfg_->CreateScratchGlobalDescriptorSized(mostSpillPlaces_, 1);
  SCShaderInfo* info = compiler_->shaderInfo;
  auto count = [](const Class& c) {
    // The highest register counts, not how many are used: with only 0 and 5 in use, this gives 6.
    // With none, it gives 1.
    uint32_t registers = 1;
    for (int32_t reg = c.usedByAll->FindNext(0); reg >= 0; reg = c.usedByAll->FindNext(reg + 1)) registers = reg + 1;
    return registers;
  };
  info->numVgprs = std::max(info->numVgprs, count(vector_));
  info->numSgprs = std::max(info->numSgprs, count(scalar_));
}

void AllocateRegisters(Compiler* compiler) {
  SCRegisterAllocator(compiler).Run();
  compiler->hasRegisters = true;
}

}  // namespace sc
