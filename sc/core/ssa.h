// Restores single assignment after a pass made registers that are written in more than one place.
//
//     SCSymbolTable table(compiler);
//     SCSymbol* s = table.FindOrCreate(kind::BufferState, 0, 0);
//     s->representative = operand;                    // names kind, number and size of the phis to come
//     operand->phaseData = s;                         // so for every operand of the variable
//     s->AddDef(store), s->AddUse(load);
//     SCSSABuilder(cfg).RunForSymbols(&table);        // then cfg->CleanupPhis()
//
// Afterwards every read holds the operand of the one definition that reaches it: an ordinary one, a phi, or
// UNDEFINED in the function's entry block.
#ifndef SC_CORE_SSA_H
#define SC_CORE_SSA_H

#include "sc/core/cfg.h"

namespace sc {

struct SCSymbol : SCOpndPhaseData {
  struct InstTraits {
    static uint32_t Hash(const SCInst* inst) { return inst->id % 100019; }
    static bool Equal(const SCInst* a, const SCInst* b) { return a == b; }
  };

  SCSymbol(Compiler* compiler, uint32_t k, int32_t number, uint32_t extra, uint32_t symbolId);

  // The variable. The extra key is the registering pass's own; 0 when kind and number are enough.
  uint32_t kind;
  int32_t reg;
  uint32_t extraKey;
  uint32_t id;                          // in its table, from 0
  SCOperand* representative = nullptr;
  HashTable<SCInst*, InstTraits> readers, definers;
  bool upwardExposed = false;           // some block reads it before defining it; others need no phi
  Vector<SCOperand*> renameStack;       // definitions that are current during renaming, the nearest last

  void AddDef(SCInst* inst) { definers.Insert(inst); }
  void AddUse(SCInst* inst) {
    if (!readers.Find(inst)) readers.Insert(inst);
  }
};

class SCSymbolTable {
 public:
  explicit SCSymbolTable(Compiler* compiler);
  SCSymbol* FindOrCreate(uint32_t kind, int32_t reg, uint32_t extraKey);
  SCSymbol* Create(uint32_t kind, int32_t reg, uint32_t extraKey);

  struct Traits {
    static uint32_t Hash(const SCSymbol* s) { return s->kind + s->reg; }
    static bool Equal(const SCSymbol* a, const SCSymbol* b) {
      return a->kind == b->kind && a->reg == b->reg && a->extraKey == b->extraKey;
    }
  };
  Compiler* compiler;
  HashTable<SCSymbol*, Traits> symbols;
  uint32_t nextId = 0;
};

class SCSSABuilder {
 public:
  explicit SCSSABuilder(SCCFG* cfg) : cfg_(cfg) {}
  void RunForSymbols(SCSymbolTable* table);

 private:
  SCCFG* cfg_;
};

}  // namespace sc

#endif
