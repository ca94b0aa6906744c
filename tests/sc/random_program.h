// Random programs whose lanes part in ifs and loops and leave them at different times, and what each lane gets alone.
#pragma once

#include <map>
#include <random>

#include "sc/compute_shader.h"
#include "sc/core/build.h"
#include "sc/grown_graph.h"

namespace sctest {

using namespace sc;

// One-dword variables that each program has. Wide variables are numbered from here on, and the
// counters of loops come behind those.
constexpr int32_t kVariables = 4;

// With `wide`, there are also variables of several dwords, scalar values and lane masks.
struct RandomProgram {
  // All choices draw from this one generator, so an added or moved draw changes the rest of the
  // program for a given seed.
  std::mt19937 random;
  SCCFG* cfg;
  Compiler* compiler;
  int32_t variables = kVariables;               // more of them count rounds
  // One budget for the whole recursion, which is what ends the nesting: at zero, FillBlocks adds
  // plain changes only.
  uint32_t constructs;                          // still to make
  std::vector<uint32_t> dwords = {1, 1, 1, 1};  // of each variable
  int32_t wideVariables = 0;                    // behind the first four
  std::vector<SCOperand*> scalars, masks;       // defined on every way to where code is being made

  // Entry defines the variables, Fill makes the code between, and exit turns what is left into
  // results. Until MakeSsa a variable is just a register number that may be written many times.
  RandomProgram(Compiler* c, uint32_t seed, uint32_t size, bool wide = false)
      : random(seed), cfg(StartGraph(c)), compiler(c), constructs(size) {
    if (wide) {
      constexpr uint32_t kSizes[] = {2, 3, 4, 8, 16};
      for (wideVariables = 1 + Below(3); variables < kVariables + wideVariables; ++variables)
        dwords.push_back(kSizes[Below(5)]);
    }
    // The exit is taken before Fill puts more blocks behind the body.
    SCBlock *entry = cfg->GetMainEntryBlock(), *body = entry->succs[0], *exit = body->succs[0];
    // The lane's number is the only input, so whatever differs between lanes comes from it.
    SCOperand* lane = Build(c, op::INPUT_REGISTER, Register{kind::Vgpr, 4, 0})->GetDst();
    entry->Append(lane->def);
    for (int32_t v = 0; v < kVariables; ++v) entry->Append(Build(c, op::V_XOR_B32, Var(v), Below(8), lane));
    for (int32_t v = kVariables; v < variables; ++v) entry->Append(Merge(v));
    Fill(body, nullptr);
    // Folds each dword of the wide variables into the first four, so that a wrong one shows in the
    // results. Dword 5, at byte 20, goes into variable 1.
    for (int32_t v = kVariables; v < kVariables + wideVariables; ++v)
      for (uint32_t d = 0; d < dwords[v]; ++d)
        exit->Append(Build(c, op::V_XOR_B32, Var(d % kVariables), Part(Read(v), 4 * d, 4), Read(d % kVariables)));
    // Variable v ends in vector register 1 + v, which is also its index in Lane::results; register
    // 0 is the lane's number.
    for (int32_t v = 0; v < kVariables; ++v) {
      exit->Append(Build(c, op::V_MOV_B32, Register{kind::Vgpr, 4, 1 + v}, Read(v)));
      exit->GetLastInst()->flags |= SCFlagKeep;
    }
    // Has to come last, since Fill raises the number of variables with each loop.
    MakeSsa(cfg, variables);
  }

  // Gives 0 to n - 1. n must not be zero, so callers check that a list has entries before they
  // pick from it.
  uint32_t Below(uint32_t n) { return random() % n; }
  Register Var(int32_t v) { return {kind::VectorTemp, int32_t(4 * Dwords(v)), v}; }
  uint32_t Dwords(int32_t v) { return v < int32_t(dwords.size()) ? dwords[v] : 1; }
  SCOperand* Read(int32_t v) {
    SCOperand* operand = new (compiler->compileArena()) SCOperand();
    operand->kind = kind::VectorTemp;
    operand->reg = v;
    operand->size = 4 * Dwords(v);
    return operand;
  }

  // A wide variable from parts of others and of itself.
  SCInst* Merge(int32_t v) {
    SCInst* merge = Build(compiler, op::MERGE, Var(v));
    for (uint32_t d = 0; d < dwords[v]; ++d) {
      // While the entry is being made, its last instruction defines v - 1, so only the first four
      // may be read. Later it defines the last wide variable, and then all wide ones may be, v
      // included.
      const bool defined = cfg->GetMainEntryBlock()->GetLastInst()->GetDst()->reg >= v;
      const int32_t from = defined ? kVariables + Below(wideVariables) : Below(kVariables);
      if (Below(3) == 0) build::Add(merge, Below(100));
      else build::Add(merge, Part(Read(from), 4 * Below(dwords[from]), 4));
    }
    return merge;
  }

  void ChangeWide(SCBlock* block) {
    // Gives the instruction back, so that its result can be used in the same expression.
    auto place = [&](SCInst* inst) { return block->InsertBeforeBranch(inst), inst; };
    const int32_t v = Below(kVariables), wide = kVariables + Below(wideVariables);
    switch (Below(6)) {
      case 0:
      case 1: place(Merge(wide)); break;
      case 2:
        place(Build(compiler, op::V_XOR_B32, Var(v), Part(Read(wide), 4 * Below(dwords[wide]), 4), Read(v)));
        break;
      case 3: {
        // Makes 1, 2, 4 or 8 scalar dwords. The merge is built first but placed behind its parts,
        // and joins the list last, so no part can read it.
        const uint32_t count = 1u << Below(4);
        SCInst* merge = Build(compiler, op::MERGE, ScalarTemp(count));
        for (uint32_t i = 0; i < count; ++i) {
          SCInst* part = place(Build(compiler, op::S_MOV_B32, ScalarTemp(), Below(50)));
          if (!scalars.empty())
            part =
                place(Build(compiler, op::S_ADD_U32, ScalarTemp(), part, Part(scalars[Below(scalars.size())], 0, 4)));
          build::Add(merge, part);
        }
        scalars.push_back(place(merge)->GetDst());
        break;
      }
      case 4:
        if (!scalars.empty()) {
          SCOperand* s = scalars[Below(scalars.size())];
          place(Build(compiler, op::V_XOR_B32, Var(v), Part(s, 4 * Below(s->size / 4), 4), Read(v)));
        }
        break;
      case 5:
        // The new mask joins the list before one is picked, so the list is never empty there; the
        // pick may also be an older mask.
        masks.push_back(place(Build(compiler, op::V_CMP_U32, MaskTemp(), Below(12), Read(v), CondGreater))->GetDst());
        place(Build(compiler, op::V_CNDMASK_B32, Var(v), Below(9), Read(v), masks[Below(masks.size())]));
        break;
    }
  }

  void Change(SCBlock* block) {
    for (uint32_t i = wideVariables ? Below(4) : 0; i-- > 0;) ChangeWide(block);
    const int32_t v = Below(kVariables);
    const uint32_t opcode = Below(2) ? op::V_ADD_CO_U32 : op::V_XOR_B32;
    // The constant is 1 to 9 and never 0, so each pass through here alters the variable.
    block->InsertBeforeBranch(Build(compiler, opcode, Var(v), 1 + Below(9), Read(v)));
  }
  // Some conditions are the same for all lanes; those are tested as such.
  void Branch(SCBlock* header) {
    if (Below(4) == 0) {
      SCInst* number = Build(compiler, op::S_MOV_B32, ScalarTemp(), Below(3));
      header->Append(number);
      // The number is 0, 1 or 2, so against 1 it can be less, equal or greater. The conditions 1
      // to 6 are those that Lane::Holds knows.
      header->Append(Build(compiler, op::SIF_CMP_U32, number, 1, SCCondition(1 + Below(6))));
      return;
    }
    SCInst* compare =
        Build(compiler, op::V_CMP_U32, MaskTemp(), Below(12), Read(Below(kVariables)), SCCondition(1 + Below(6)));
    header->Append(compare);
    header->Append(Build(compiler, Below(2) ? op::IF_TRUE : op::IF_FALSE, compare));
  }

  void Fill(SCBlock* block, WhileLoop* loop) {
    // The lists only grow inside, so cutting them to their old length drops just what was defined
    // in there.
    const size_t outerScalars = scalars.size(), outerMasks = masks.size();
    FillBlocks(block, loop);
    scalars.resize(outerScalars), masks.resize(outerMasks);
  }
  // What one side of an if defines, the code behind it doesn't know.
  void ChangeAlone(SCBlock* block) {
    const size_t outerScalars = scalars.size(), outerMasks = masks.size();
    Change(block);
    scalars.resize(outerScalars), masks.resize(outerMasks);
  }

  // Here block is where code goes on behind the last construct, and loop is the one that may be
  // left from here, or null.
  void FillBlocks(SCBlock* block, WhileLoop* loop) {
    for (uint32_t i = 1 + Below(3); i-- > 0;) {
      Change(block);
      if (!constructs) continue;
      --constructs;
      if (loop && Below(3) == 0) {
        // Leaves the loop, or this round of it.
        IfWithBreak* leave = cfg->CreateIfWithBreak(loop, block, nullptr);
        const SCBlock* behind = leave->exit->succs[0];
        // If the block behind opens a region of its own, the new if lies outside that region and
        // belongs to its parent.
        leave->parent = behind->region->entry == behind ? behind->region->parent : behind->region;
        Branch(leave->entry);
        SCBlock* then = leave->entry->succs[0];
        ChangeAlone(then);
        // Half of these go to the latch and start the next round instead of leaving the loop.
        if (Below(2)) {
          then->RemoveEdge(loop->exit);
          then->AddEdge(loop->latch);
        }
        block = leave->exit;
      } else if (Below(3) == 0) {
        WhileLoop* inner = cfg->CreateWhileLoop(block, nullptr, false);
        // Random changes pick only among the first four and the wide variables, so nothing else
        // writes the counter and the loop is sure to end.
        const int32_t counter = variables++;
        // Set in front of the loop, so a nested loop counts afresh each time it is entered.
        inner->entry->preds[0]->InsertBeforeBranch(Build(compiler, op::V_MOV_B32, Var(counter), 0));
        SCBlock* body = inner->entry->succs[0];
        // Counted at the top of the body, where a jump to the latch can't skip it.
        body->Append(Build(compiler, op::V_ADD_CO_U32, Var(counter), 1, Read(counter)));
        IfWithBreak* end = cfg->CreateIfWithBreak(inner, body, nullptr);
        // Leaves once the limit is less than the counter. With limit 2, the counts 1 and 2 go on
        // and 3 leaves, so the rest of the body runs at most twice.
        SCInst* compare = Build(compiler, op::V_CMP_U32, MaskTemp(), 2 + Below(3), Read(counter), CondLess);
        end->entry->Append(compare);
        end->entry->Append(Build(compiler, op::IF_TRUE, compare));
        Fill(end->exit, inner);
        block = inner->exit;
      } else {
        CFRegion* region = cfg->CreateIfThenElse(block, nullptr);
        WhileLoop* left = Below(2) ? loop : nullptr;
        if (left) {  // ifs around what leaves a loop are of another kind
          CFRegion* around = region->parent;
          SCBlock *header = region->entry, *join = region->exit;
          region = new (compiler->compileArena()) IfWithBreak(header, join);
          region->parent = around;
          // The four blocks still name the region that was replaced, and the search for a parent
          // above goes by a block's region.
          header->region = join->region = header->succs[0]->region = header->succs[1]->region = region;
        }
        Branch(region->entry);
        SCBlock *then = region->entry->succs[0], *other = region->entry->succs[1];
        Fill(then, left);
        // Otherwise the second side stays empty, as in an if without else.
        if (Below(2)) Fill(other, left);
        block = region->exit;
      }
    }
    Change(block);
  }
};

// What the program gives one lane.
struct Lane {
  // Keyed by the defining operand, which works because after MakeSsa sources point to it. A
  // further round of a loop overwrites the entry.
  std::map<const SCOperand*, std::vector<uint32_t>> values;
  uint32_t results[1 + kVariables] = {};

  std::vector<uint32_t> GetAll(const SCInst* inst, uint32_t i) {
    const SCSource& source = inst->src(i);
    const std::vector<uint32_t> all =
        source.opnd->IsImm() ? std::vector<uint32_t>{source.opnd->immLow, source.opnd->immHigh} : values[source.opnd];
    std::vector<uint32_t> read;  // what nobody has defined is nothing
    // Offset and size are in bytes: offset 8 with size 8 reads dwords 2 and 3.
    for (uint32_t d = source.subloc / 4; d < (source.subloc + source.size) / 4u && d < all.size(); ++d)
      read.push_back(all[d]);
    return read;
  }
  // Throws if the value is undefined. A phi may pass such a value on, but arithmetic on it ends
  // the run.
  uint32_t Get(const SCInst* inst, uint32_t i) { return GetAll(inst, i).at(0); }
  static bool Holds(uint32_t condition, uint32_t a, uint32_t b) {
    // Indexed by the number of the condition, so the order matters: condition 3 with 2 and 1 gives
    // true.
    const bool outcomes[] = {false, a == b, a != b, a > b, a >= b, a < b, a <= b};
    return outcomes[condition];
  }

  Lane(SCCFG* cfg, uint32_t number) {
    const SCBlock* from = nullptr;
    for (const SCBlock* block = cfg->GetMainEntryBlock(); block;) {
      // All phis are read before any is written, since one may read another's value from the round
      // before.
      std::map<const SCOperand*, std::vector<uint32_t>> phis;
      uint32_t next = 0;
      for (const SCInst* inst : block->insts)
        if (inst->IsPhi()) phis[inst->GetDst()] = GetAll(inst, block->GetPredIndex(from));
      for (auto& phi : phis) values[phi.first] = phi.second;
      for (const SCInst* inst : block->insts) {
        uint32_t result = 0;
        switch (inst->opcode) {
          case op::PHI:
          case op::UNDEFINED: continue;
          case op::INPUT_REGISTER: result = number; break;
          case op::V_MOV_B32:
          case op::S_MOV_B32: result = Get(inst, 0); break;
          case op::S_ADD_U32:
          case op::V_ADD_CO_U32: result = Get(inst, 0) + Get(inst, 1); break;
          case op::V_XOR_B32: result = Get(inst, 0) ^ Get(inst, 1); break;
          case op::V_CMP_U32: result = Holds(inst->GetCondition(), Get(inst, 0), Get(inst, 1)); break;
          case op::V_CNDMASK_B32: result = Get(inst, Get(inst, 2) ? 1 : 0); break;
          case op::MERGE:
            // Without this, a merge in a loop would add to the dwords of the last round.
            values[inst->GetDst()].clear();
            for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
              for (uint32_t part : GetAll(inst, i)) values[inst->GetDst()].push_back(part);
            continue;
          // Successor 0 is the side taken when the branch's test holds, hence the negation. Blocks
          // without a branch keep 0.
          case op::IF_TRUE: next = !Get(inst, 0); continue;
          case op::IF_FALSE: next = Get(inst, 0); continue;
          case op::SIF_CMP_U32: next = !Holds(inst->GetCondition(), Get(inst, 0), Get(inst, 1)); continue;
          // Fails the test but goes on, with 0 as the result.
          default: ADD_FAILURE() << PrintInst(inst);
        }
        values[inst->GetDst()] = {result};
        if (inst->GetDst()->kind == kind::Vgpr) results[inst->GetDst()->reg] = result;
      }
      from = block;
      block = block->GetSuccessor(next);
    }
  }
};

}  // namespace sctest
