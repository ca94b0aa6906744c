// Branches of single lanes become masks: random programs, whose lanes part in ifs and loops and leave them at different
// times, must give each lane what it would get alone.
#include <map>
#include <random>

#include "sc/compute_shader.h"
#include "sc/core/build.h"
#include "sc/core/ssa.h"
#include "sc/core/verify.h"
#include "sc/executor.h"
#include "sc/opt/passes.h"
#include "sc/own_registers.h"
#include "sc/transform/passes.h"

using namespace sc;

namespace {

constexpr int32_t kVariables = 4;

struct RandomProgram {
  std::mt19937 random;
  SCCFG* cfg;
  Compiler* compiler;
  int32_t variables = kVariables;   // more of them count rounds
  uint32_t constructs;              // still to make

  RandomProgram(Compiler* c, uint32_t seed, uint32_t size)
      : random(seed), cfg(new (c->compileArena()) SCCFG(c)), compiler(c), constructs(size) {
    c->cfg = cfg;
    SCBlock *entry = cfg->NewBlock(), *exit = cfg->NewBlock();
    entry->AddEdge(exit);
    FuncRegion* main = new (c->compileArena()) FuncRegion(cfg, entry, exit);
    main->isMain = true;
    cfg->functions.Append(main);
    entry->region = exit->region = main;
    cfg->RebuildDominatorsAndLoops();
    SCBlock* body = SCBlock::SplitEdge(entry, exit, true);
    body->region = main;
    SCOperand* lane = Build(c, op::INPUT_REGISTER, Register{kind::Vgpr, 4, 0})->GetDst();
    entry->Append(lane->def);
    for (int32_t v = 0; v < kVariables; ++v) entry->Append(Build(c, op::V_XOR_B32, Var(v), Below(8), lane));
    Fill(body, nullptr);
    for (int32_t v = 0; v < kVariables; ++v) {
      exit->Append(Build(c, op::V_MOV_B32, Register{kind::Vgpr, 4, 1 + v}, Read(v)));
      exit->GetLastInst()->flags |= SCFlagKeep;
    }
    MakeSsa();
  }

  uint32_t Below(uint32_t n) { return random() % n; }
  static Register Var(int32_t v) { return {kind::VectorTemp, 4, v}; }
  SCOperand* Read(int32_t v) {
    SCOperand* operand = new (compiler->compileArena()) SCOperand();
    operand->kind = kind::VectorTemp;
    operand->reg = v;
    operand->size = 4;
    return operand;
  }

  void Change(SCBlock* block) {
    const int32_t v = Below(kVariables);
    const uint32_t opcode = Below(2) ? op::V_ADD_CO_U32 : op::V_XOR_B32;
    block->InsertBeforeBranch(Build(compiler, opcode, Var(v), 1 + Below(9), Read(v)));
  }
  // Some conditions are the same for all lanes; those are tested as such.
  void Branch(SCBlock* header) {
    if (Below(4) == 0) {
      SCInst* number = Build(compiler, op::S_MOV_B32, ScalarTemp(), Below(3));
      header->Append(number);
      header->Append(Build(compiler, op::SIF_CMP_U32, number, 1, SCCondition(1 + Below(6))));
      return;
    }
    SCInst* compare = Build(compiler, op::V_CMP_U32, MaskTemp(), Below(12), Read(Below(kVariables)),
                            SCCondition(1 + Below(6)));
    header->Append(compare);
    header->Append(Build(compiler, Below(2) ? op::IF_TRUE : op::IF_FALSE, compare));
  }

  void Fill(SCBlock* block, WhileLoop* loop) {
    for (uint32_t i = 1 + Below(3); i-- > 0;) {
      Change(block);
      if (!constructs) continue;
      --constructs;
      if (loop && Below(3) == 0) {
        // Leaves the loop, or this round of it.
        IfWithBreak* leave = cfg->CreateIfWithBreak(loop, block, nullptr);
        const SCBlock* behind = leave->exit->succs[0];
        leave->parent = behind->region->entry == behind ? behind->region->parent : behind->region;
        Branch(leave->entry);
        SCBlock* then = leave->entry->succs[0];
        Change(then);
        if (Below(2)) {
          then->RemoveEdge(loop->exit);
          then->AddEdge(loop->latch);
        }
        block = leave->exit;
      } else if (Below(3) == 0) {
        WhileLoop* inner = cfg->CreateWhileLoop(block, nullptr, false);
        const int32_t counter = variables++;
        inner->entry->preds[0]->InsertBeforeBranch(Build(compiler, op::V_MOV_B32, Var(counter), 0));
        SCBlock* body = inner->entry->succs[0];
        body->Append(Build(compiler, op::V_ADD_CO_U32, Var(counter), 1, Read(counter)));
        IfWithBreak* end = cfg->CreateIfWithBreak(inner, body, nullptr);
        SCInst* compare = Build(compiler, op::V_CMP_U32, MaskTemp(), 2 + Below(3), Read(counter), CondLess);
        end->entry->Append(compare);
        end->entry->Append(Build(compiler, op::IF_TRUE, compare));
        Fill(end->exit, inner);
        block = inner->exit;
      } else {
        CFRegion* region = cfg->CreateIfThenElse(block, nullptr);
        WhileLoop* left = Below(2) ? loop : nullptr;
        if (left) {   // ifs around what leaves a loop are of another kind
          CFRegion* around = region->parent;
          SCBlock *header = region->entry, *join = region->exit;
          region = new (compiler->compileArena()) IfWithBreak(header, join);
          region->parent = around;
          header->region = join->region = header->succs[0]->region = header->succs[1]->region = region;
        }
        Branch(region->entry);
        SCBlock *then = region->entry->succs[0], *other = region->entry->succs[1];
        Fill(then, left);
        if (Below(2)) Fill(other, left);
        block = region->exit;
      }
    }
    Change(block);
  }

  void MakeSsa() {
    compiler->nextRegister[kind::VectorTemp] = variables;
    SCSymbolTable table(compiler);
    auto add = [&](SCOperand* operand) {
      if (operand && operand->kind == kind::VectorTemp)
        table.Name(operand, table.FindOrCreate(operand->kind, operand->reg, 0));
    };
    for (SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts) {
        for (const SCSource& source : inst->srcs()) add(source.opnd);
        add(inst->GetDst());
      }
    SCSSABuilder(cfg).RunForSymbols(&table);
    CleanupPhis(compiler);
  }
};

// What the program gives one lane.
struct Lane {
  std::map<const SCOperand*, uint32_t> values;
  uint32_t results[1 + kVariables] = {};

  uint32_t Get(const SCInst* inst, uint32_t i) {
    const SCOperand* operand = inst->GetSrc(i);
    return operand->IsImm() ? operand->immLow : values.at(operand);
  }
  static bool Holds(uint32_t condition, uint32_t a, uint32_t b) {
    const bool outcomes[] = {false, a == b, a != b, a > b, a >= b, a < b, a <= b};
    return outcomes[condition];
  }

  Lane(SCCFG* cfg, uint32_t number) {
    const SCBlock* from = nullptr;
    for (const SCBlock* block = cfg->GetMainEntryBlock(); block;) {
      std::map<const SCOperand*, uint32_t> phis;
      uint32_t next = 0;
      for (const SCInst* inst : block->insts)
        if (inst->IsPhi()) phis[inst->GetDst()] = Get(inst, block->GetPredIndex(from));
      for (auto& phi : phis) values[phi.first] = phi.second;
      for (const SCInst* inst : block->insts) {
        uint32_t result = 0;
        switch (inst->opcode) {
          case op::PHI: case op::UNDEFINED: continue;
          case op::INPUT_REGISTER: result = number; break;
          case op::V_MOV_B32: case op::S_MOV_B32: result = Get(inst, 0); break;
          case op::V_ADD_CO_U32: result = Get(inst, 0) + Get(inst, 1); break;
          case op::V_XOR_B32: result = Get(inst, 0) ^ Get(inst, 1); break;
          case op::V_CMP_U32: result = Holds(inst->GetCondition(), Get(inst, 0), Get(inst, 1)); break;
          case op::IF_TRUE: next = !Get(inst, 0); continue;
          case op::IF_FALSE: next = Get(inst, 0); continue;
          case op::SIF_CMP_U32: next = !Holds(inst->GetCondition(), Get(inst, 0), Get(inst, 1)); continue;
          default: ADD_FAILURE() << PrintInst(inst);
        }
        values[inst->GetDst()] = result;
        if (inst->GetDst()->kind == kind::Vgpr) results[inst->GetDst()->reg] = result;
      }
      from = block;
      block = block->GetSuccessor(next);
    }
  }
};

// A program with `size` additions in front of what its first branch skips.
TEST(LaneMasks, OnlyBranchesThatMayNotReachGetARegisterPair) {
  for (uint32_t size : {4000, 4200}) {
    sctest::ComputeShader shader(4);
    std::string text = "func main b0 b3\n\nb0 in main:\n  S_CBRANCH_EXECZ b2\n  -> b1, b2\nb1 in main:\n";
    for (uint32_t i = 0; i < size; ++i) text += "  v[1] = V_MOV_B32 v[0]\n";
    shader.Read(text + "  -> b2\nb2 in main:\n  S_BRANCH b3\n  -> b3\nb3 in main:\n  S_ENDPGM\n");
    FindFarBranches(&shader.compiler);
    const SCBlock* entry = shader.compiler.cfg->GetMainEntryBlock();
    const SCOperand* pair = entry->GetBranchInst()->GetDst();
    EXPECT_EQ(size == 4200, pair && pair->size == 8);
    EXPECT_FALSE(entry->succs[1]->GetBranchInst()->GetDst());
  }
}

TEST(LaneMasks, EachLaneGetsWhatItWouldGetAlone) {
  for (uint32_t seed = 0; seed < 400; ++seed) {
    const uint32_t family = 1 + seed % 7;
    sctest::ComputeShader shader(family);
    RandomProgram program(&shader.compiler, seed, 1 + seed % 8);
    std::string text = PrintCFG(program.cfg);
    ASSERT_EQ("", VerifyCFG(program.cfg, CodeForm::Ssa)) << text;
    std::vector<Lane> expected;
    for (uint32_t lane = 0; lane < 64; ++lane) expected.emplace_back(program.cfg, lane);

    ControlLanesByMasks(&shader.compiler);
    text += "\n----\n" + PrintCFG(program.cfg);
    ASSERT_EQ("", VerifyCFG(program.cfg, CodeForm::Ssa)) << seed << "\n" << text;
    sctest::GiveOwnRegisters(&shader.compiler);
    ASSERT_TRUE(shader.Assemble()) << text;
    sctest::Executor run(family, shader.client.code);
    for (uint32_t lane = 0; lane < 64; ++lane) run.waves[0].vector[0][lane] = lane;
    ASSERT_EQ("", run.Run()) << seed << "\n" << text;
    for (uint32_t lane = 0; lane < 64; ++lane)
      for (int32_t v = 1; v <= kVariables; ++v)
        ASSERT_EQ(expected[lane].results[v], run.waves[0].vector[v][lane])
            << "seed " << seed << ", lane " << lane << ", variable " << v << "\n" << text;
  }
}

}  // namespace
