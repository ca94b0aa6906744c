// Restores single assignment after a pass made registers that are written in more than one place.
//
//     SCSymbolTable table(compiler);
//     SCSymbol* s = table.FindOrCreate(kind::BufferState, 0, 0);   // the variable
//     table.Name(store->GetDst(), s);                              // so for each operand that stands for it
//     table.Name(load->GetSrc(3), s);
//     SCSSABuilder(cfg).RunForSymbols(&table);                     // then CleanupPhis
//
// Afterwards every read holds the operand of the one definition that reaches it: an ordinary one, a phi, or UNDEFINED
// in the function's entry block.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

struct SCSymbol {
  SCSymbol(Arena* arena, uint32_t symbolId) : id(symbolId), definers(arena), phiBlocks(arena), renameStack(arena) {}

  uint32_t id;                          // in its table, from 0
  SCOperand* representative = nullptr;  // the first operand named after it; new phis get its kind, number and size
  Vector<SCBlock*> definers;            // blocks that write it
  Vector<SCBlock*> phiBlocks;           // those that had a phi of it before
  bool upwardExposed = false;           // some block reads it before writing it; others need no phi
  Vector<SCOperand*> renameStack;       // the definitions that are current during renaming, the nearest last
};

class SCSymbolTable {   // in the pass arena
 public:
  explicit SCSymbolTable(Compiler* compiler)
      : symbols(compiler->passArena()), byKey_(compiler->passArena(), 16), byOperand_(compiler->passArena(), 256),
        arena_(compiler->passArena()) {}

  // The extra key is the pass's own; 0 when kind and number are enough to name the variable.
  SCSymbol* FindOrCreate(uint32_t kind, int32_t reg, uint32_t extraKey);

  void Name(SCOperand* operand, SCSymbol* symbol) {
    if (!symbol->representative) symbol->representative = operand;
    operand->isVariable = true;
    byOperand_.SetPair(operand, symbol);
  }
  SCSymbol* SymbolOf(SCOperand* operand) const {   // null: it stands for no variable
    return operand && operand->isVariable ? byOperand_.Lookup(operand) : nullptr;
  }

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
  HashMap<SCOperand*, SCSymbol*, IdTraits> byOperand_;
  Arena* arena_;
};

class SCSSABuilder {
 public:
  explicit SCSSABuilder(SCCFG* cfg) : cfg_(cfg), compiler_(cfg->compiler) {}
  void RunForSymbols(SCSymbolTable* table);

 private:
  void FindDefinitions();
  void PlacePhis();
  void InsertPhi(SCBlock* block, SCSymbol* symbol);
  void RenameRegion(FuncRegion* function);
  void RenameBlock(SCBlock* block, SCBlock* entry);
  void PopBlock(SCBlock* block);
  void Define(SCInst* inst, uint32_t i);
  SCOperand* Current(SCOperand* operand, SCBlock* entry);
  SCOperand* UndefinedValue(SCOperand* operand, SCBlock* entry);

  SCSymbol* SymbolOf(SCOperand* operand) const { return table_->SymbolOf(operand); }

  SCCFG* cfg_;
  Compiler* compiler_;
  SCSymbolTable* table_ = nullptr;
};

}  // namespace sc
