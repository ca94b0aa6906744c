// Graphs that random tests grow from an entry, one block and an exit, on variables that change.
#pragma once

#include "sc/core/cfg.h"
#include "sc/core/ssa.h"
#include "sc/opt/values/passes.h"

namespace sctest {

// A main program of three blocks; the middle one is the entry's only successor.
inline sc::SCCFG* StartGraph(sc::Compiler* compiler) {
  sc::SCCFG* cfg = compiler->cfg = new (compiler->compileArena()) sc::SCCFG(compiler);
  sc::SCBlock *entry = cfg->NewBlock(), *exit = cfg->NewBlock();
  entry->AddEdge(exit);
  sc::FuncRegion* main = new (compiler->compileArena()) sc::FuncRegion(cfg, entry, exit);
  main->isMain = true;
  cfg->functions.Append(main);
  entry->region = exit->region = main;
  cfg->RebuildDominatorsAndLoops();
  sc::SCBlock::SplitEdge(entry, exit, true)->region = main;
  return cfg;
}

// The first `variables` temporaries have been written again and again: each write gets a value of its own.
inline void MakeSsa(sc::SCCFG* cfg, int32_t variables) {
  using namespace sc;
  cfg->compiler->nextRegister[kind::VectorTemp] = variables;
  SCSymbolTable table(cfg->compiler);
  auto add = [&](SCOperand* operand) {
    if (operand && operand->kind == kind::VectorTemp) table.Name(operand, table.FindOrCreate(operand->kind, operand->reg, 0));
  };
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) {
      for (const SCSource& source : inst->srcs()) add(source.opnd);
      add(inst->GetDst());
    }
  SCSSABuilder(cfg).RunForSymbols(&table);
  CleanupPhis(cfg->compiler);
}

}  // namespace sctest
