// Operations that chips lack become several: time and memory an instruction, which must not grow with the program.
#include "sc/core/build.h"
#include "sc/expand/expander.h"
#include "shader_compiler.h"

using namespace sc;

namespace {

// Sums, and a division at every `step`th place (0: none).
void fill(Compiler& compiler, uint32_t count, uint32_t step) {
  Compiler* c = &compiler;
  SCCFG* cfg = c->cfg = new (c->compileArena()) SCCFG(c);
  SCBlock* block = cfg->NewBlock();
  FuncRegion* function = new (c->compileArena()) FuncRegion(cfg, block, block);
  function->isMain = true;
  cfg->functions.Append(function);
  block->region = function;
  // The loop reads two earlier values from its first round on, so this move stands in for both.
  SCInst* last = Build(c, op::V_MOV_B32, VectorTemp(), 1);
  SCInst* before = last;
  block->Append(last);
  for (uint32_t i = 0; i < count; ++i) {
    // Testing `step` first avoids a remainder by zero. With step 10, places 0, 10, 20 and so on
    // divide: 100 divisions in 1000 instructions.
    SCInst* next = Build(c, step && i % step == 0 ? op::V_DIV_U32 : op::V_ADD_U32, VectorTemp(), last, before);
    block->Append(next);
    // `before` must take the old `last` first; the other way round both would name the new
    // instruction.
    before = last, last = next;
  }
  block->Append(Build(c, op::S_ENDPGM));
}

}  // namespace

int main() {
  keepMemory();
  printf("Operations that chips lack, an instruction\n%12s %12s %9s %9s\n", "instructions", "divisions", "ns", "bytes");
  for (uint32_t step : {0, 10})
    for (uint32_t count : {1000u, 10000u, 100000u}) {
      double time = 1e18;
      for (int run = 0; run < 5; ++run) {
        BusyCompiler compiler;
        fill(compiler, count, step);
        // Cleared after the program is built, so that only the two stages count. The bytes printed
        // are those of the last run, while the time is the best of five.
        bytes = 0;
        const auto start = std::chrono::steady_clock::now();
        for (void (*stage)(Compiler*) : {ExpandEarly, ExpandLate}) {
          stage(&compiler);
          // Each stage's scratch memory goes before the next stage starts, and the release is part
          // of the time.
          compiler.passArena()->ReleaseAll();
        }
        time = std::min(time, since(start));
      }
      printf("%12u %12u %9.1f %9.0f\n", count, step ? count / step : 0, time / count, double(bytes) / count);
    }
}
