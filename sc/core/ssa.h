// Restores single assignment after a pass made registers that are written in more than one place.
//
//     SCSymbolTable table(compiler);
//     SCSymbol* s = table.FindOrCreate(kind::BufferState, 0, 0);   // the variable
//     s->representative = operand;                                 // new phis get its kind, number and size
//     store->GetDst()->phaseData = load->GetSrc(3)->phaseData = s; // so for each of the variable's operands
//     s->AddDef(store);
//     SCSSABuilder(cfg).RunForSymbols(&table);                     // then cfg->CleanupPhis()
//
// Operands of no variable must have null phase data. Afterwards every read holds the operand of the one
// definition that reaches it: an ordinary one, a phi, or UNDEFINED in the function's entry block.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

struct SCSymbol : SCOpndPhaseData {
  SCSymbol(Arena* arena, uint32_t symbolId) : id(symbolId), definers(arena), renameStack(arena) {}

  uint32_t id;                          // in its table, from 0
  SCOperand* representative = nullptr;
  Vector<SCInst*> definers;
  bool upwardExposed = false;           // some block reads it before writing it; others need no phi
  Vector<SCOperand*> renameStack;       // the definitions that are current during renaming, the nearest last

  void AddDef(SCInst* inst) { definers.PushBack(inst); }
};

class SCSymbolTable {   // in the pass arena
 public:
  explicit SCSymbolTable(Compiler* compiler)
      : symbols(compiler->passArena()), byKey_(compiler->passArena(), 16), arena_(compiler->passArena()) {}

  // The extra key is the pass's own; 0 when kind and number are enough to name the variable.
  SCSymbol* FindOrCreate(uint32_t kind, int32_t reg, uint32_t extraKey);

  Vector<SCSymbol*> symbols;            // by id

 private:
  struct Key {
    uint32_t kind;
    int32_t reg;
    uint32_t extra;
  };
  struct Traits {
    static uint32_t Hash(const Key& key) { return HashInt(key.kind << 24 ^ key.reg ^ key.extra << 8); }
    static bool Equal(const Key& a, const Key& b) {
      return a.kind == b.kind && a.reg == b.reg && a.extra == b.extra;
    }
  };
  HashMap<Key, SCSymbol*, Traits> byKey_;
  Arena* arena_;
};

class SCSSABuilder {
 public:
  explicit SCSSABuilder(SCCFG* cfg) : cfg_(cfg), compiler_(cfg->compiler) {}
  void RunForSymbols(SCSymbolTable* table);

 private:
  void MarkUpwardExposed(SCSymbolTable* table);
  void PlacePhis(SCSymbolTable* table);
  void InsertPhi(SCBlock* block, SCSymbol* symbol);
  void RenameRegion(FuncRegion* function);
  void RenameBlock(SCBlock* block, SCBlock* entry);
  void PopBlock(SCBlock* block);
  void Define(SCInst* inst, uint32_t i);
  SCOperand* Current(SCOperand* operand, SCBlock* entry);
  SCOperand* UndefinedValue(SCOperand* operand, SCBlock* entry);

  SCCFG* cfg_;
  Compiler* compiler_;
};

}  // namespace sc
