// Operands made legal and registers allocated: time and memory an instruction, which must not grow with the program.
#include "sc/core/build.h"
#include "sc/core/switch_list.h"
#include "sc/regalloc/allocator.h"
#include "sc/transform/passes.h"
#include "shader_compiler.h"

using namespace sc;

namespace {

// Additions of the two values before, every fifth one of a scalar and a literal. With ifs: each ten instructions, two
// ways that a phi joins. `alive` values are defined first and read last. With merges: each ten instructions, one puts
// the program's first value beside the last one.
void fill(Compiler& compiler, uint32_t count, bool ifs, uint32_t alive, bool merges) {
  Compiler* c = &compiler;
  Arena* arena = c->compileArena();
  SCCFG* cfg = c->cfg = new (arena) SCCFG(c);
  SCBlock* block = cfg->NewBlock();
  FuncRegion* function = new (arena) FuncRegion(cfg, block, block);
  function->isMain = true;
  cfg->functions.Append(function);
  block->region = function;
  auto add = [&](SCInst* inst) { return block->Append(inst), inst; };
  auto next = [&] { return block = cfg->NewBlock(), block->region = function, block; };
  std::vector<SCInst*> kept;
  for (uint32_t i = 0; i < alive; ++i) kept.push_back(add(Build(c, op::V_MOV_B32, VectorTemp(), i)));
  SCInst* scalar = add(Build(c, op::S_MOV_B32, ScalarTemp(), 7));
  SCInst *last = add(Build(c, op::V_MOV_B32, VectorTemp(), 1)), *before = last;
  for (uint32_t i = 0; i < count; ++i) {
    SCInst* sum = i % 5 ? Build(c, op::V_ADD_U32, VectorTemp(), last, before)
                        : Build(c, op::V_MAD_U32_U24, VectorTemp(), scalar, last, 1000 + i);
    add(sum);
    before = last, last = sum;
    if (merges && i % 10 == 0) {
      SCInst* pair = add(Build(c, op::MERGE, VectorTemp(2), kept[0], sum));
      last = add(Build(c, op::V_XOR_B32, VectorTemp(), Part(pair->GetDst(), 0, 4), Part(pair->GetDst(), 4, 4)));
    }
    if (!ifs || i % 10) continue;
    SCBlock* header = block;
    add(Build(c, op::S_CMP_U32, scalar, 5, CondEqual));
    SCBlock* one = next();
    SCInst* changed = add(Build(c, op::V_XOR_B32, VectorTemp(), last, 5));
    SCBlock* join = next();
    header->Append(Build(c, op::S_CBRANCH_SCC1, one));
    SCBlock* other = cfg->NewBlockBefore(one);  // the way that changes nothing
    other->region = function;
    header->AddEdge(one), header->AddEdge(other), one->AddEdge(join), other->AddEdge(join);
    last = add(Build(c, op::PHI, VectorTemp(), changed, sum));
  }
  for (SCInst* value : kept) last = add(Build(c, op::V_ADD_U32, VectorTemp(), last, value));
  add(Build(c, op::V_MOV_B32, Register{kind::Vgpr, 4, 0}, last));
  add(Build(c, op::S_ENDPGM));
  function->exit = block;
}

}  // namespace

int main() {
  keepMemory();
  printf("Legal operands and registers, an instruction\n%-24s %12s %9s %9s %9s %9s\n", "program", "instructions",
         "ns legal", "bytes", "ns regs", "bytes");
  const struct {
    const char* name;
    bool ifs;
    uint32_t alive;
    bool merges;
  } programs[] = {{"one block", false, 0, false},
                  {"ifs", true, 0, false},
                  {"ifs, 200 values alive", true, 200, false},
                  {"a value in many merges", false, 1, true}};
  for (const auto& p : programs)
    for (uint32_t count : {1000u, 10000u, 100000u}) {
      double time[2] = {1e18, 1e18};
      uint64_t memory[2];
      for (int run = 0; run < 5; ++run) {
        BusyCompiler compiler;
        compiler.switches.SetSwitch(Switch::SparseInterference);
        fill(compiler, count, p.ifs, p.alive, p.merges);
        uint32_t step = 0;
        for (void (*pass)(Compiler*) : {LegalizeOperands, AllocateRegisters}) {
          bytes = 0;
          const auto start = std::chrono::steady_clock::now();
          pass(&compiler);
          time[step] = std::min(time[step], since(start));
          memory[step++] = bytes;
          compiler.passArena()->ReleaseAll();
        }
      }
      printf("%-24s %12u %9.1f %9.0f %9.1f %9.0f\n", p.name, count, time[0] / count, double(memory[0]) / count,
             time[1] / count, double(memory[1]) / count);
    }
}
