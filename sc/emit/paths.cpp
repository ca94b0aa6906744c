// How many instructions the longest and the shortest way through a program have, for clients that ask (CountPaths).
//
// Each way is walked, so there must not be too many; a loop makes it endless.
#include "sc/core/shader_info.h"
#include "sc/emit/assembler.h"

namespace sc {

void SCAssembler::CountPaths() {
  constexpr uint32_t kEndless = 0x3FFFFFFF, kMostSteps = 100000;
  ShaderStats* stats = info->stats;
  auto set = [](uint32_t (&path)[3], uint32_t total, uint32_t arithmetic, uint32_t memory) {
    path[0] = total, path[1] = arithmetic, path[2] = memory;
  };
  set(stats->longestPath, kEndless, kEndless, kEndless);
  set(stats->shortestPath, 0, 0, 0);
  const SCBlock* exit = compiler->cfg->GetMainExitBlock();
  if (compiler->cfg->pipelineFlags & SCCFG::HasCalls) return;

  struct Way {
    const SCBlock* end;
    uint32_t arithmetic, memory;         // up to that block
  };
  Vector<Way> ways(compiler->passArena());
  ways.PushBack({compiler->cfg->GetMainEntryBlock(), 0, 0});
  bool first = true;
  for (uint32_t steps = 0; !ways.empty(); ++steps) {
    if (steps == kMostSteps) {
      set(stats->longestPath, kEndless, kEndless, kEndless);
      set(stats->shortestPath, kEndless, kEndless, kEndless);
      return;
    }
    Way way = ways.PopBack();
    const bool endless = way.end->IsLoopHeader();
    way.arithmetic = endless ? kEndless : std::min(way.arithmetic + DataOf(way.end).arithmetic, kEndless);
    way.memory = endless ? kEndless : std::min(way.memory + DataOf(way.end).memory, kEndless);
    if (way.end != exit && !endless) {
      for (const SCBlock* next : way.end->succs) ways.PushBack({next, way.arithmetic, way.memory});
      continue;
    }
    const uint32_t total = way.arithmetic + way.memory;
    if (first || total > stats->longestPath[0]) set(stats->longestPath, total, way.arithmetic, way.memory);
    if (first || total < stats->shortestPath[0]) set(stats->shortestPath, total, way.arithmetic, way.memory);
    first = false;
  }
}

}  // namespace sc
