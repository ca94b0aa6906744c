// Machine-level graphs: what building, walking and releasing costs an instruction, and that it costs large
// programs no more than small ones.
#include <random>

#include "sc/core/dominators.h"
#include "sc/core/ssa.h"
#include "sc/core/text.h"
#include "sc/core/verify.h"
#include "sc/opt/values/passes.h"
#include "shader_compiler.h"

using namespace sc;

namespace {

// Blocks of 20 instructions, each reading the two before it.
SCCFG* build(Compiler* compiler, uint32_t count) {
  Arena* arena = compiler->compileArena();
  SCCFG* cfg = compiler->cfg = new (arena) SCCFG(compiler);
  SCBlock* block = cfg->NewBlock();
  FuncRegion* function = new (arena) FuncRegion(cfg, block, block);
  function->isMain = true;
  cfg->functions.Append(function);
  // Null until two instructions exist. Instruction 0 therefore reads two immediates, instruction 1
  // reads instruction 0 and an immediate, and from 2 on both sources are earlier results.
  SCInst* before[2] = {};
  for (uint32_t i = 0; i < count; ++i) {
    // Without the test for zero, the first block would stay empty.
    if (i && i % 20 == 0) {
      SCBlock* next = cfg->NewBlock();
      block->AddEdge(next);
      // The region's exit moves along with the newest block, so that the region ends where the
      // chain of blocks does.
      function->exit = block = next;
    }
    block->region = function;
    SCInst* inst = SCInst::Create(compiler, i % 3 ? op::V_ADD_U32 : op::V_MUL_F32);
    inst->SetDstReg(0, kind::VectorTemp, compiler->NewRegister(kind::VectorTemp));
    for (uint32_t s = 0; s < 2; ++s) {
      if (before[s]) inst->SetSrc(s, before[s]->GetDst());
      else inst->SetSrcImm(s, i);
    }
    block->Append(inst);
    before[1] = before[0];
    before[0] = inst;
  }
  // Nothing reads the last result, so it carries a flag to be kept. `count` must be at least 1, or
  // there is no instruction here to mark.
  before[0]->flags |= SCFlagKeep;
  return cfg;
}

// Single assignment for `count` variables that a loop's header joins: each is set before the loop, or not at all, and
// in it.
double restoreSsa(uint32_t count) {
  Compiler compiler(client(), 4);
  Arena* arena = compiler.compileArena();
  SCCFG* cfg = compiler.cfg = new (arena) SCCFG(&compiler);
  SCBlock *entry = cfg->NewBlock(), *loop = cfg->NewBlock(), *exit = cfg->NewBlock();
  FuncRegion* function = new (arena) FuncRegion(cfg, entry, exit);
  function->isMain = true;
  cfg->functions.Append(function);
  for (SCBlock* block : {entry, loop, exit}) block->region = function;
  entry->AddEdge(loop);
  // The loop is a single block that is its own header, so it has two ways in: from the entry and
  // from its own end.
  loop->AddEdge(loop);
  loop->AddEdge(exit);
  SCSymbolTable table(&compiler);
  for (uint32_t i = 0; i < count; ++i) {
    const int32_t reg = compiler.NewRegister(kind::VectorTemp);
    SCSymbol* symbol = table.FindOrCreate(kind::VectorTemp, reg, 0);
    // Only odd variables get a value in the entry. For the even ones the header has a value from
    // the loop's end but none from before the loop.
    if (i % 2) {
      SCInst* set = SCInst::Create(&compiler, op::V_MOV_B32);
      table.Name(set->SetDstReg(0, kind::VectorTemp, reg), symbol);
      set->SetSrcImm(0, i);
      entry->Append(set);
    }
    SCInst* add = SCInst::Create(&compiler, op::V_ADD_U32);
    table.Name(add->SetDstReg(0, kind::VectorTemp, reg), symbol);
    // The source is the instruction's own destination operand: the register is both read and
    // written. In single assignment the read must become the value from the round before, or from
    // the entry, which is what calls for a join in the header.
    add->SetSrc(0, add->GetDst());
    add->SetSrcImm(1, i);
    loop->Append(add);
  }
  // Dominators and loops are brought up to date before the clock starts, so the time covers the
  // SSA builder alone.
  cfg->RebuildDominatorsAndLoops();
  const auto start = std::chrono::steady_clock::now();
  SCSSABuilder(cfg).RunForSymbols(&table);
  return since(start) / count;
}

// Takes a graph of one instruction, gives its result `count` readers and times their removal. A
// removal that searched the list of readers would cost more the more readers there are.
double removeReaders(uint32_t count) {
  Compiler compiler(client(), 4);
  SCBlock* block = build(&compiler, 1)->GetMainEntryBlock();
  SCInst* value = block->GetFirstInst();
  std::vector<SCInst*> readers(count);
  for (SCInst*& reader : readers) {
    reader = SCInst::Create(&compiler, op::V_MOV_B32);
    reader->SetSrc(0, value->GetDst());
    block->Append(reader);
  }
  // The shuffle keeps removal from following the order in which the readers were added; the fixed
  // seed gives the same order for a count on every run with the same library.
  std::shuffle(readers.begin(), readers.end(), std::mt19937(1));
  const auto start = std::chrono::steady_clock::now();
  for (SCInst* reader : readers) reader->Remove();
  const double time = since(start) / count;
  if (value->HasReaders()) abort();
  return time;
}

}  // namespace

int main() {
  printf("Machine-level graph, an instruction\n%12s %8s %8s %8s %8s %8s %8s %8s %10s\n", "instructions", "bytes",
         "ns build", "ns walk", "ns dom", "ns clean", "ns check", "ns print", "ns release");
  for (uint32_t count : {10000u, 100000u, 1000000u}) {
    // One slot for each time column, in the order of the heading: build, walk, dominators, clean,
    // check, print, release.
    double best[7];
    std::fill(best, best + 7, 1e18);
    auto lap = [&best](int i, auto&& step) {
      const auto start = std::chrono::steady_clock::now();
      step();
      best[i] = std::min(best[i], since(start));
    };
    // Small programs get more runs, as their times are short: 103 runs for 10,000 instructions, 13
    // for 100,000 and 4 for a million.
    for (uint32_t run = 0; run < 3 + 1000000 / count; ++run) {
      bytes = 0;
      Compiler* compiler = new Compiler(client(), 4);
      SCCFG* cfg = nullptr;
      uint64_t sum = 0;
      lap(0, [&] { cfg = build(compiler, count); });
      // Later steps allocate too, so the figure for the build is kept here and put back at the end
      // of the run for printing.
      const uint64_t used = bytes;
      lap(1, [&] {
        for (SCBlock* block : cfg->blocks)
          for (SCInst* inst : block->insts)
            for (uint32_t s = 0; s < inst->GetSrcCount(); ++s) sum += inst->GetSrc(s)->reg;
      });
      // These four steps run in the first three rounds only; the other columns take the best of
      // all rounds.
      if (run < 3) {
        lap(2, [&] { SCDominator(cfg).Compute(); });
        lap(3, [&] { CleanupPhis(compiler); });
        lap(4, [&] {
          if (!VerifyCFG(cfg, CodeForm::Ssa).empty()) abort();
        });
        lap(5, [&] { sum += PrintCFG(cfg).size(); });
      }
      lap(6, [&] { delete compiler; });
      bytes = used;
      // Using the sum keeps the compiler from dropping the walk as work without a result.
      if (!sum) abort();
    }
    printf("%12u %8.0f", count, double(bytes) / count);
    for (int i = 0; i < 6; ++i) printf(" %8.1f", best[i] / count);
    printf(" %10.1f\n", best[6] / count);
  }
  printf("\nReaders of one value that go, in any order\n%12s %12s\n", "readers", "ns each");
  for (uint32_t count : {1000u, 100000u}) printf("%12u %12.1f\n", count, removeReaders(count));
  printf("\nSingle assignment\n%12s %12s\n", "variables", "ns each");
  for (uint32_t count : {1000u, 16000u, 256000u}) printf("%12u %12.1f\n", count, restoreSsa(count));
}
