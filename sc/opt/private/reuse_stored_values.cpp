// Loads of private memory that read what the program still has in a register, and stores that nobody sees.
//
//     a[2] = x                     a[i] = z                  a[2] = x, a[2] = y
//     y = a[2]      →  y = x       y = a[i]     →  y = z                            →  a[2] = y
//
//     a[2] = x, if (c) a[2] = y
//     z = a[2]                  →  z = phi(y, x)
//
// The walk takes blocks in the order of the dominator tree, so it has seen all that was stored on each way to a load.
// What it knows of a place outlives stores whose distance from it is known: those of the same base, or of none like it.
//
//     a[i].x = x, a[i].y = y, z = a[i].x      →  z = x
//     a[i].x = x, a[j].y = y, z = a[i].x         may be y
//
// So a state of an array knows since when all stores have had one base. Where ways meet that have stored something,
// nothing is known of that.
#include <algorithm>

#include "sc/core/build.h"
#include "sc/core/dominators.h"
#include "sc/core/switch_list.h"
#include "sc/opt/private/passes.h"
#include "sc/opt/private/refine_memory.h"

namespace sc {
namespace {

// A dword of an array. Without a base its address is a constant.
struct Place {
  uint32_t array;
  const SCOperand* base;
  uint32_t dword;
};
struct PlaceTraits {
  static uint32_t Hash(const Place& p) {
    return HashInt(p.dword ^ p.array << 20 ^ (p.base ? uint32_t(p.base->reg) << 8 | p.base->kind : 0));
  }
  static bool Equal(const Place& a, const Place& b) {
    return a.base == b.base && a.dword == b.dword && a.array == b.array;
  }
};

// ---- Loads

class StoredValues {
 public:
  explicit StoredValues(SCCFG* cfg)
      : cfg_(cfg),
        arena_(cfg->compiler->passArena()),
        places_(arena_, 64),
        known_(arena_),
        undo_(arena_),
        numbers_(arena_, 64),
        states_(arena_),
        made_(arena_) {}

  void Run() {
    known_.PushBack({});
    states_.PushBack({});
    SCDominator(cfg_).Compute();
    for (FuncRegion* function : cfg_->functions) {
      start_ = function->entry == cfg_->GetMainEntryBlock() ? function->entry : nullptr;
      Walk(function->entry);
      if (start_ && unwritten_) ShareUndefined(function);
    }
  }

 private:
  struct State {  // of an array
    const SCOperand* base;  // of all stores …
    uint32_t since;         // … behind this other state, or itself
  };
  struct Value {  // of a dword's bytes
    const SCOperand* state;  // of the array, right behind the access
    SCSource source;         // what was stored there, or loaded from there …
    const SCBlock* block;    // … and where
    uint8_t first, size;
  };
  struct Undo {
    uint32_t place;
    Value value;
  };
  struct Step {
    SCBlock* next;  // child in the dominator tree
    uint32_t undo;
  };

  void Walk(SCBlock* entry) {
    Vector<Step> path(arena_);
    path.PushBack({entry, 0});
    while (!path.empty()) {
      Step& step = path.back();
      while (undo_.size() > step.undo) {  // what the last child has left
        const Undo undo = undo_.PopBack();
        known_[undo.place] = undo.value;
      }
      SCBlock* block = step.next;
      if (!block) {
        path.PopBack();
        continue;
      }
      step.next = block == entry ? nullptr : block->dom.sibling;
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        if (const SCOperand* state = StateRead(inst)) Visit(inst, state);
      }
      path.PushBack({block->dom.child, undo_.size()});
    }
  }

  void Visit(SCInst* inst, const SCOperand* state) {
    SCRefineMemoryAccess access;
    if (inst->IsPhi()) {
      const int32_t only = inst->GetUniquePhiSource();
      if (only >= 0) numbers_.SetPair(inst->GetDst(), NumberOf(inst->GetSrc(only)));
    } else if (access.Read(inst) && access.offset % access.size == 0) {
      if (inst->IsLoad()) Load(access, state);
      else Store(access, state);
    }
  }

  uint32_t NumberOf(const SCOperand* state) {
    uint32_t number = numbers_.Lookup(state);
    if (!number) {
      numbers_.SetPair(state, number = states_.size());
      states_.PushBack({nullptr, number});
    }
    return number;
  }

  // Whether nothing has been stored since but through this base.
  bool IsCurrent(const Value& value, const SCOperand* base, const SCOperand* state) {
    if (!value.state) return false;
    const uint32_t then = NumberOf(value.state), now = NumberOf(state);
    if (then == now) return true;
    const State &old = states_[then], &current = states_[now];
    return current.base == base && (current.since == then || (old.base == base && old.since == current.since));
  }

  uint32_t PlaceOf(const SCRefineMemoryAccess& access, const SCOperand* state) {
    const Place place = {uint32_t(state->reg), access.base, access.offset / 4};
    uint32_t i = places_.Lookup(place);
    if (!i) {
      i = known_.size();
      known_.PushBack({});
      places_.SetPair(place, i);
    }
    return i;
  }

  void Know(uint32_t place, const Value& value) {
    undo_.PushBack({place, known_[place]});
    known_[place] = value;
  }

  void Store(const SCRefineMemoryAccess& access, const SCOperand* state) {
    const SCInst* store = access.inst;
    const uint32_t before = NumberOf(state), since = states_[before].base == access.base ? states_[before].since : before;
    numbers_.SetPair(store->GetDst(), states_.size());
    states_.PushBack({access.base, since});
    Know(PlaceOf(access, state),
         {store->GetDst(), store->src(2), store->block, uint8_t(access.offset % 4), uint8_t(access.size)});
  }

  void Load(const SCRefineMemoryAccess& access, const SCOperand* state) {
    SCInst* load = access.inst;
    const uint32_t place = PlaceOf(access, state), first = access.offset % 4;
    const Value& value = known_[place];
    // A scalar is what it was in the same round of the same loop. Vectors are kept for each lane.
    const bool isThere = IsCurrent(value, access.base, state) &&
                         (!value.source.opnd->IsScalarRegister() || value.block == load->block);
    if (!isThere || first < value.first || first + access.size > value.first + value.size) {
      SCOperand* met = Meet(access, place, state);
      if (met || access.size == 4) Know(place, {state, {met ? met : load->GetDst(), 4, 0}, load->block, 0, 4});
      if (!met) return;
    }
    SCInst* now = Build(cfg_->compiler,
                        access.size == 4  ? op::V_MOV_B32
                        : access.isSigned ? op::V_BFE_I32
                                          : op::V_BFE_U32,
                        To(load));
    now->SetSrcFull(0, value.source.opnd, value.source.subloc, value.source.size, value.source.size < 4);
    if (access.size < 4) {
      now->SetSrcImm(1, 8 * (first - value.first));
      now->SetSrcImm(2, 8 * access.size);
    }
    load->block->InsertBefore(load, now);
    load->Remove();
  }

  // What was stored on each of the ways that meet in front of a load; null: that isn't known of all.
  SCOperand* Meet(const SCRefineMemoryAccess& load, uint32_t place, const SCOperand* state) {
    constexpr uint32_t kMostSteps = 50;
    steps_ = kMostSteps;
    made_.Clear();
    SCOperand* value = ValueIn(load, place, state);
    if (!value)
      while (!made_.empty()) made_.PopBack()->Remove();
    return value;
  }
  SCOperand* ValueIn(const SCRefineMemoryAccess& load, uint32_t place, const SCOperand* state) {
    const auto whole = [](const SCSource& source) {
      const bool isWhole = source.size == 4 && !source.subloc && source.opnd->size == 4;
      return isWhole && !source.opnd->IsScalarRegister() ? source.opnd : nullptr;
    };
    while (steps_ && steps_--) {
      const Value& value = known_[place];
      if (value.state == state && value.size == 4) return whole(value.source);
      SCInst* inst = state->GetDefInst();
      SCRefineMemoryAccess store;
      if (!inst) return nullptr;
      if (inst->block == start_ && (inst->opcode == op::INPUT_VALUE || inst->opcode == op::UNDEFINED))
        return Unwritten();
      if (inst->IsPhi()) {
        if (const int32_t only = inst->GetUniquePhiSource(); only >= 0) {
          state = inst->GetSrc(only);
          continue;
        }
        if (inst->block->IsLoopHeader()) return nullptr;
        Vector<SCOperand*> sources(arena_);
        for (const SCSource& source : inst->srcs()) {
          sources.PushBack(ValueIn(load, place, source.opnd));
          if (!sources.back()) return nullptr;
        }
        SCInst* phi = Build(cfg_->compiler, op::PHI, VectorTemp());
        for (uint32_t i = 0; i < sources.size(); ++i) phi->SetSrc(i, sources[i]);
        inst->block->Prepend(phi);
        made_.PushBack(phi);
        return phi->GetDst();
      }
      if (!store.Read(inst) || !inst->IsStore() || store.base != load.base || store.offset % store.size) return nullptr;
      if (store.offset / 4 == load.offset / 4) return store.size == 4 ? whole(inst->src(2)) : nullptr;
      state = StateRead(inst);
    }
    return nullptr;
  }

  // What an array holds when the program begins: anything, or zeros if the client wants that.
  SCOperand* Unwritten() {
    if (!unwritten_) {
      const bool isZero = cfg_->compiler->IsSwitchOn(Switch::UndefinedIsZero);
      SCInst* inst = isZero ? Build(cfg_->compiler, op::V_MOV_B32, VectorTemp(), 0)
                            : Build(cfg_->compiler, op::UNDEFINED, VectorTemp());
      start_->InsertAfterPhisAndMarkers(inst);
      unwritten_ = inst->GetDst();
    }
    return unwritten_;
  }

  SCCFG* cfg_;
  Arena* arena_;
  SCBlock* start_ = nullptr;        // the main function's, while the walk is in there
  SCOperand* unwritten_ = nullptr;  // once somebody has read it
  HashMap<Place, uint32_t, PlaceTraits> places_;
  Vector<Value> known_;  // by place, from 1
  Vector<Undo> undo_;
  HashMap<const SCOperand*, uint32_t, IdTraits> numbers_;  // of states; phis of one source have that one's
  Vector<State> states_;                                   // from 1
  Vector<SCInst*> made_;  // phis for the load at hand
  uint32_t steps_ = 0;    // … and how far it may still look
};

// ---- Stores, from the last one of a block up

class OverwrittenStores {
 public:
  explicit OverwrittenStores(SCCFG* cfg)
      : cfg_(cfg), arena_(cfg->compiler->passArena()), reads_(arena_), overwritten_(arena_, 64), before_(arena_, 16) {}

  void Run() {
    for (SCBlock* block : cfg_->blocks) {
      blockStart_ = clock_;
      for (SCInst *inst = block->GetLastInst(), *next; inst; inst = next) {
        next = inst->GetPrevInst();
        if (!inst->IsPhi()) Visit(inst);
      }
    }
    if (!before_.size()) return;
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
          if (SCOperand* state = inst->GetSrc(i); state && state->kind == kind::ScratchGlobalState)
            if (SCOperand* now = Current(state); now != state) inst->SetSrc(i, now);
  }

 private:
  struct Reads {            // of an array: when, on the walk
    uint32_t last, other;   // the last one of all, and the last one of another base than that
    const SCOperand* base;
  };

  void Visit(SCInst* inst) {
    for (const SCSource& source : inst->srcs()) {
      if (!source.opnd || source.opnd->kind != kind::ScratchGlobalState) continue;
      Reads& reads = reads_.At(source.opnd->reg);
      SCRefineMemoryAccess access;
      if (!access.Read(inst) || access.offset % access.size) {
        if (!inst->IsStore()) reads.last = reads.other = ++clock_;   // from anywhere
        continue;
      }
      const Place place = {uint32_t(source.opnd->reg), access.base, access.offset / 4};
      const uint32_t otherRead = reads.base == access.base ? reads.other : reads.last;
      if (inst->IsLoad()) {
        overwritten_.SetPair(place, 0);
        reads = {++clock_, otherRead, access.base};
      } else if (overwritten_.Lookup(place) > std::max(otherRead, blockStart_)) {
        before_.SetPair(inst->GetDst(), source.opnd);
        inst->Remove();
        return;
      } else if (access.size == 4) {
        overwritten_.SetPair(place, ++clock_);
      }
    }
  }

  SCOperand* Current(SCOperand* state) {
    SCOperand* now = state;
    while (SCOperand* before = before_.Lookup(now)) now = before;
    for (SCOperand* next; state != now; state = next) {  // the next walk is a short one
      next = before_.Lookup(state);
      before_.SetPair(state, now);
    }
    return now;
  }

  SCCFG* cfg_;
  Arena* arena_;
  Vector<Reads> reads_;                                // by array
  HashMap<Place, uint32_t, PlaceTraits> overwritten_;  // when the walk has seen that, further down
  HashMap<SCOperand*, SCOperand*, IdTraits> before_;   // the state in front of a store that is gone
  uint32_t clock_ = 0, blockStart_ = 0;
};

}  // namespace

void ReuseStoredValues(Compiler* compiler) {
  if (compiler->cfg->scratchGlobals.empty()) return;
  StoredValues(compiler->cfg).Run();
  OverwrittenStores(compiler->cfg).Run();
}

}  // namespace sc
