#include "sc/core/ssa.h"

#include "sc/core/bitset.h"
#include "sc/core/dominators.h"
#include "sc/core/switch_list.h"

namespace sc {

SCSymbol* SCSymbolTable::FindOrCreate(uint32_t kind, int32_t reg, uint32_t extraKey) {
  const Key key = {kind, reg, extraKey};
  SCSymbol* symbol = byKey_.Lookup(key);
  if (!symbol) {
    symbol = new (arena_) SCSymbol(arena_, symbols.size());
    symbols.PushBack(symbol);
    byKey_.InsertPair(key, symbol);
  }
  return symbol;
}

void SCSSABuilder::RunForSymbols(SCSymbolTable* table) {
  table_ = table;
  SCDominator(cfg_).Compute();
  FindDefinitions();
  PlacePhis();
  for (FuncRegion* function : cfg_->functions) RenameRegion(function);
  cfg_->pipelineFlags |= SCCFG::Ssa;
}

// ---- Phis where definitions meet ----------------------------------------------------------------------

void SCSSABuilder::FindDefinitions() {
  SCSparseSet written(table_->symbols.size(), compiler_->passArena());
  for (SCBlock* block : cfg_->blocks) {
    written.Clear();
    for (SCInst* inst : block->insts) {
      for (const SCSource& source : inst->srcs())
        if (SCSymbol* s = SymbolOf(source.opnd)) s->upwardExposed |= !written.Contains(s->id);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (SCSymbol* s = SymbolOf(inst->GetDst(i))) {
          if (written.Insert(s->id)) s->definers.PushBack(block);
          if (inst->IsPhi()) s->phiBlocks.PushBack(block);
        }
    }
  }
}

void SCSSABuilder::PlacePhis() {
  Arena* arena = compiler_->passArena();
  Vector<Vector<SCBlock*>*> frontiers(arena);
  cfg_->ComputeDominanceFrontiers(frontiers, true);
  SCSparseSet listed(cfg_->blockCount, arena), hasPhi(cfg_->blockCount, arena);
  Vector<SCBlock*> worklist(arena);
  for (SCSymbol* symbol : table_->symbols) {
    if (!symbol->upwardExposed) continue;
    listed.Clear();
    hasPhi.Clear();
    auto add = [&](SCBlock* block) {
      if (listed.Insert(block->id)) worklist.PushBack(block);
    };
    for (SCBlock* block : symbol->phiBlocks) hasPhi.Insert(block->id);
    for (SCBlock* block : symbol->definers) add(block);
    while (!worklist.empty()) {
      const Vector<SCBlock*>* frontier = frontiers[worklist.PopBack()->id];
      if (!frontier) continue;
      for (SCBlock* block : *frontier) {
        if (!hasPhi.Insert(block->id)) continue;
        InsertPhi(block, symbol);
        add(block);
      }
    }
  }
}

void SCSSABuilder::InsertPhi(SCBlock* block, SCSymbol* symbol) {
  const SCOperand* like = symbol->representative;
  SCInst* phi = SCInst::Create(compiler_, op::PHI);
  table_->Name(phi->SetDstRegSized(0, like->kind, like->reg, like->size), symbol);
  for (uint32_t i = 0; i < block->preds.size(); ++i) phi->SetSrc(i, symbol->representative);
  block->Prepend(phi);
}

// ---- Every read gets its definition -------------------------------------------------------------------

// Blocks in pre-order of the dominator tree: what is on the stacks is what dominates the block.
void SCSSABuilder::RenameRegion(FuncRegion* function) {
  SCBlock *entry = function->entry, *exit = function->exit;
  WalkDominated(entry, [&](SCBlock* block) { RenameBlock(block, entry); }, [this](SCBlock* block) { PopBlock(block); });
  if (exit != entry && exit->preds.empty()) {   // behind an endless loop; its reads still need definitions
    RenameBlock(exit, entry);
    PopBlock(exit);
    for (SCInst* inst : entry->insts)           // those that it has put there
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (SCSymbol* s = SymbolOf(inst->GetDst(i))) s->renameStack.Clear();
  }
}

void SCSSABuilder::RenameBlock(SCBlock* block, SCBlock* entry) {
  for (SCInst* inst : block->insts) {
    if (!inst->IsPhi())
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        if (SymbolOf(inst->GetSrc(i))) inst->ReplaceSrcOperand(i, Current(inst->GetSrc(i), entry));
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (SymbolOf(inst->GetDst(i))) Define(inst, i);
  }
  for (SCBlock* succ : block->succs) {
    uint32_t i = succ->GetPredIndex(block);
    for (SCInst* phi : succ->insts) {
      if (!phi->IsPhi()) break;
      if (SymbolOf(phi->GetSrc(i))) phi->ReplaceSrcOperand(i, Current(phi->GetSrc(i), entry));
    }
  }
}

void SCSSABuilder::PopBlock(SCBlock* block) {
  for (SCInst* inst : block->insts)
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
      if (SCSymbol* s = SymbolOf(inst->GetDst(i)))
        if (!s->renameStack.empty()) s->renameStack.PopBack();
}

// Temporaries get a new number for each definition; others are told apart by their operands alone.
void SCSSABuilder::Define(SCInst* inst, uint32_t i) {
  SCSymbol* symbol = SymbolOf(inst->GetDst(i));
  const SCOperand old = *inst->GetDst(i);
  bool isTemporary = old.kind >= kind::VectorTemp && old.kind <= kind::M0Temp;
  int32_t reg = isTemporary ? compiler_->NewRegister(old.kind) : old.reg;
  symbol->renameStack.PushBack(inst->SetDstRegSized(i, old.kind, reg, old.size));
}

SCOperand* SCSSABuilder::Current(SCOperand* operand, SCBlock* entry) {
  const Vector<SCOperand*>& stack = SymbolOf(operand)->renameStack;
  return stack.empty() ? UndefinedValue(operand, entry) : stack[stack.size() - 1];
}

// What a read gets that no definition reaches. It stays current until the function's end.
SCOperand* SCSSABuilder::UndefinedValue(SCOperand* operand, SCBlock* entry) {
  if (operand->IsHardwareRegKind())   // an input?
    for (SCInst* inst : cfg_->GetMainEntryBlock()->insts) {
      SCOperand* dst = inst->GetDst();
      if (dst && dst->kind == operand->kind && dst->reg == operand->reg && dst->size == operand->size)
        return dst;
    }
  uint32_t dwords = operand->Dwords();
  bool isVector = operand->IsVectorRegister();
  SCInst* inst;
  if (compiler_->IsSwitchOn(Switch::UndefinedIsZero) && (isVector || operand->IsScalarRegister()) &&
      (dwords == 1 || dwords == 2)) {
    if (dwords == 1) inst = SCInst::Create(compiler_, isVector ? op::V_MOV_B32 : op::S_MOV_B32);
    else inst = SCInst::Create(compiler_, isVector ? op::V_MOV_B64 : op::S_MOV_B64);
    inst->SetSrcImmSized(0, 0, 4 * dwords);
  } else {
    inst = SCInst::Create(compiler_, op::UNDEFINED);
  }
  table_->Name(inst->SetDstRegSized(0, operand->kind, operand->reg, operand->size), SymbolOf(operand));
  entry->InsertAfterPhisAndMarkers(inst);
  Define(inst, 0);
  return inst->GetDst();
}

}  // namespace sc
