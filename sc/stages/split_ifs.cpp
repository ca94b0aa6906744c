// Short ifs that load on both sides wait there for what they have loaded. So the work on it moves into a second if, as
// late as someone reads its results, and what stands between the two runs while the loads are on their way:
//
//     if (p) a = load(x) + 1             if (p) t = load(x)   else u = load(y)
//     else   a = load(y) * 2      →      twenty instructions
//     twenty instructions                if (p) a = t + 1     else a = u * 2
//     use a                              use a
#include <initializer_list>

#include "sc/core/build.h"
#include "sc/stages/passes.h"

namespace sc {
namespace {

constexpr uint32_t kWorthwhile = 10;     // instructions between the two
constexpr uint32_t kFarEnough = 200;     // likewise: loads are done by then

class IfSplitter {
 public:
  explicit IfSplitter(SCCFG* cfg) : cfg_(cfg), places_(cfg->compiler->passArena()), marked_(cfg->compiler->passArena()) {}

  void Split(CFRegion* region) {
    for (uint32_t id : marked_) places_[id] = Elsewhere;
    marked_.Clear();
    join_ = region->exit;
    if (!FindArms(region->entry, join_, arms_) || !SortArms()) return;
    SortPhis();
    if (!KeepScalars()) return;
    SCBlock* last = nullptr;
    SCInst* reader = nullptr;
    if (!FindReader(&last, &reader)) return;
    MoveWork(region->entry, cfg_->CreateIfThenElse(last, reader));
  }

 private:
  // Of the instructions in the if, and of the phis behind it.
  // What works on loaded values, and what only could move too.
  enum Place : uint8_t { Elsewhere, Stays, Moves, MayMove };

  Place PlaceOf(const SCInst* inst) const {
    return inst && inst->id < places_.size() ? Place(places_[inst->id]) : Elsewhere;
  }
  void Put(SCInst* inst, Place place) {
    places_.At(inst->id) = place;
    marked_.PushBack(inst->id);
  }
  template <class Visit>
  static void ForSources(const SCInst* inst, Visit visit) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (SCInst* source = inst->GetSrcDefInst(i)) visit(source);
  }
  static bool IsLoad(const SCInst* inst) { return inst->IsVectorMemory() && inst->IsLoad(); }
  // The scheduler puts notes around samples.
  static bool IsAroundLoads(const SCInst* inst) {
    const SCInstInternalNote* note = inst->opcode == op::NOTE ? inst->As<SCInstInternalNote>() : nullptr;
    return note && (note->noteKind == NoteLoads || note->noteKind == NoteLoadsEnd);
  }

  // Two blocks, from the header straight to the join.
  static bool FindArms(const SCBlock* header, SCBlock* join, SCBlock* (&arms)[2]) {
    const SCInst* branch = header->GetBranchInst();
    if (!branch || !branch->GetSrc(0)) return false;
    const uint32_t condition = branch->GetSrc(0)->kind;
    if (condition != kind::MaskTemp && condition != kind::ScalarTemp) return false;
    if (header->succs.size() != 2 || join->preds.size() != 2) return false;
    for (uint32_t i : {0, 1}) {
      SCBlock* arm = arms[i] = header->succs[i];
      if (arm->preds.size() != 1 || arm->succs.size() != 1 || arm->succs[0] != join) return false;
    }
    return true;
  }

  // It is needed before the loaded values are there. False: it works on them.
  bool Keep(SCInst* inst) {
    const Place place = PlaceOf(inst);
    if (place == Moves) return false;
    if (place != MayMove) return true;
    Put(inst, Stays);
    bool works = true;
    ForSources(inst, [&](SCInst* source) { works &= Keep(source); });
    return works;
  }

  bool SortArms() {
    uint32_t loads = 0, uses = 0;
    for (SCBlock* arm : arms_)
      for (SCInst* inst : arm->insts) {
        bool usesLoaded = false;
        ForSources(inst, [&](SCInst* source) {
          usesLoaded |= PlaceOf(source) == Moves || (PlaceOf(source) == Stays && IsLoad(source));
        });
        const bool isFree = (inst->IsAlu() && !(inst->flags & SCFlagCrossLane)) || inst->opcode == op::MERGE ||
                            inst->opcode == op::UNDEFINED;
        if (!isFree && !inst->IsLoad() && !IsAroundLoads(inst))
          return false;  // all else has its place in the order of things
        if (!isFree && usesLoaded) return false;
        loads += IsLoad(inst), uses += usesLoaded;
        Put(inst, !isFree ? Stays : usesLoaded ? Moves : MayMove);
      }
    return loads && uses;
  }

  void SortPhis() {
    for (SCInst* phi : join_->insts) {
      if (!phi->IsPhi()) break;
      bool moves = false;
      ForSources(phi, [&](SCInst* source) { moves |= PlaceOf(source) == Moves; });
      if (!moves) ForSources(phi, [&](SCInst* source) { Keep(source); });        // cheap enough
      Put(phi, moves ? Moves : Stays);
    }
  }

  // Only vectors pass from one if to the other. False: others would have to.
  bool KeepScalars() {
    for (bool changed = true; changed;) {
      changed = false;
      for (SCBlock* arm : arms_)
        for (SCInst* inst : arm->insts) {
          const Place place = PlaceOf(inst);
          bool needed = false;
          for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
            SCInst* source = inst->GetSrcDefInst(i);
            if (place == Stays && !Keep(source)) return false;
            needed |= PlaceOf(source) == Stays && inst->GetSrc(i)->kind != kind::VectorTemp;
          }
          if (!needed || place == Stays) continue;
          if (!Keep(inst)) return false;
          changed = true;
        }
    }
    for (SCInst* phi : join_->insts)
      for (uint32_t i = 0; PlaceOf(phi) == Moves && i < phi->GetSrcCount(); ++i)
        if (PlaceOf(phi->GetSrcDefInst(i)) == Stays && phi->GetSrc(i)->kind != kind::VectorTemp) return false;
    return true;
  }

  // The first instruction that reads what moves, and its block; null: it is behind the block. Later ifs are passed over.
  bool FindReader(SCBlock** last, SCInst** reader) {
    uint32_t between = 0;
    auto find = [&](SCBlock* block) -> SCInst* {
      for (SCInst* inst : block->insts) {
        bool reads = false;
        ForSources(inst, [&](SCInst* source) { reads |= source->block == join_ && PlaceOf(source) == Moves; });
        if (reads && !(block == join_ && inst->IsPhi())) return inst;
        between += !inst->IsPhi();
      }
      return nullptr;
    };
    for (SCBlock* block = join_;;) {
      *last = block;
      if ((*reader = find(block))) break;
      SCBlock *next = between < kFarEnough ? FollowerOf(block) : nullptr, *arms[2];
      if (next && next->IsIfHeader() && next->region->IsIfThenElse() && FindArms(next, next->region->exit, arms)) {
        const uint32_t before = between;
        if (!find(next) && !find(arms[0]) && !find(arms[1]) && !ReadsInPhi(next->region->exit)) {
          block = next->region->exit;
          continue;
        }
        between = before;
      }
      if (next) {
        block = next;
        continue;
      }
      *reader = block->GetBranchInst();
      if (!*reader && block->succs.size() != 1) return false;
      break;
    }
    return between >= kWorthwhile && (!*reader || !(*reader)->IsPhi());
  }
  // The block that always comes next, in the same rounds of loops.
  static SCBlock* FollowerOf(const SCBlock* block) {
    SCBlock* next = block->succs.size() == 1 ? block->succs[0] : nullptr;
    const bool follows = next && next->preds.size() == 1 && next->extraPreds.empty() && !next->callee &&
                         next->GetInnermostLoop() == block->GetInnermostLoop();
    return follows ? next : nullptr;
  }
  bool ReadsInPhi(const SCBlock* block) const {
    bool reads = false;
    for (SCInst* phi : block->insts)
      if (phi->IsPhi()) ForSources(phi, [&](SCInst* source) { reads |= source->block == join_ && PlaceOf(source) == Moves; });
    return reads;
  }

  void MoveWork(SCBlock* header, IfThenElse* second) {
    Compiler* compiler = cfg_->compiler;
    SCInst* branch = header->GetBranchInst()->CloneSameRegisters(compiler->compileArena());
    second->entry->Append(branch);
    HashMap<SCOperand*, SCOperand*, IdTraits> passed(compiler->passArena(), 16);
    // What stays in an arm reaches the second if through a phi between the two.
    auto pass = [&](SCInst* inst, uint32_t i, uint32_t arm) {
      const SCSource source = inst->src(i);
      SCInst* definition = inst->GetSrcDefInst(i);
      if (!definition || definition->block != arms_[arm]) return;
      SCOperand* value = passed.Lookup(source.opnd);
      if (!value) {
        const Register like = {kind::VectorTemp, int32_t(source.opnd->size)};
        SCInst* nothing = Build(compiler, op::UNDEFINED, like);
        arms_[1 - arm]->InsertBeforeBranch(nothing);
        SCInst* phi = Build(compiler, op::PHI, like);
        const uint32_t place = join_->GetPredIndex(arms_[arm]);
        phi->SetSrc(place, source.opnd);
        phi->SetSrc(1 - place, nothing->GetDst());
        join_->InsertAfterPhis(phi);
        Put(phi, Stays);
        passed.InsertPair(source.opnd, value = phi->GetDst());
      }
      inst->SetSrcFull(i, value, source.subloc, source.size, inst->GetSrcExtend(i));
    };
    auto move = [](SCInst* inst, SCBlock* to) {
      inst->Unlink();
      to->Append(inst);
    };
    SCBlock* const to[2] = {second->entry->succs[0], second->entry->succs[1]};
    for (uint32_t arm : {0, 1})
      for (SCInst *inst = arms_[arm]->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        if (PlaceOf(inst) == Stays || PlaceOf(inst) == Elsewhere) continue;
        move(inst, to[arm]);
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) pass(inst, i, arm);
      }
    for (SCInst *phi = join_->GetFirstInst(), *next; phi && phi->IsPhi(); phi = next) {
      next = phi->GetNextInst();
      if (PlaceOf(phi) != Moves) continue;
      for (uint32_t arm : {0, 1}) pass(phi, join_->GetPredIndex(arms_[arm]), arm);
      if (join_->GetPredIndex(arms_[0]) != second->exit->GetPredIndex(to[0])) phi->SwapSrcs();
      move(phi, second->exit);
    }
  }

  SCCFG* cfg_;
  Vector<uint8_t> places_;             // by instruction
  Vector<uint32_t> marked_;            // those that have one
  SCBlock *join_, *arms_[2];
};

}  // namespace

void SplitIfs(Compiler* compiler) {
  Vector<CFRegion*> ifs(compiler->passArena());
  for (SCBlock* block : compiler->cfg->blocks)
    if (block->IsIfHeader() && block->region->IsIfThenElse()) ifs.PushBack(block->region);
  if (ifs.empty()) return;
  IfSplitter splitter(compiler->cfg);
  for (CFRegion* region : ifs) splitter.Split(region);
}

}  // namespace sc
