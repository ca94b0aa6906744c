// Samples find an image's level by how far the coordinates of neighbouring pixels are apart, and derivatives ask for
// just that. In an if that only some pixels of a quad enter, these neighbours don't run. So what such an instruction
// needs is computed in front of the if, for all:
//
//     -> b2, b3                                    v7 = V_MUL_F32 v3, 0.5
//                                                  v8:16 = IMAGE_SAMPLE v7, …
//     b2:                                   ──▶    -> b2, b3
//       v7 = V_MUL_F32 v3, 0.5
//       v8:16 = IMAGE_SAMPLE v7, …                 b2:
//
// It goes as far up as its sources allow, past ifs and loops that pixels may leave at different times. Only the direct
// route needs this step: the other one has seen to it in the old IR.
#include "sc/analysis/movement.h"
#include "sc/core/inst_classes.h"
#include "sc/stages/passes.h"

namespace sc {
namespace {

class SampleHoister {
 public:
  explicit SampleHoister(SCCFG* cfg)
      : cfg_(cfg), arena_(cfg->compiler->passArena()), inside_(arena_), depths_(arena_), chain_(arena_), marks_(arena_) {}

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    FindDepths();
    for (SCBlock* block : cfg_->blocks) {
      if (!depths_[block->id]) continue;
      Vector<SCInst*> readers(arena_);
      for (SCInst* inst : block->insts)
        if (ReadsNeighbours(inst)) readers.PushBack(inst);
      for (SCInst* inst : readers) Hoist(inst);
    }
  }

 private:
  static bool ReadsNeighbours(const SCInst* inst) {
    switch (inst->opcode) {
      case op::IMAGE_SAMPLE_L:
      case op::IMAGE_SAMPLE_LZ:
      case op::IMAGE_GATHER4_L:
      case op::IMAGE_GATHER4_LZ: return false;       // their level is known
      case op::DS_SWIZZLE_B32: return true;
    }
    return inst->IsSample() || inst->IsGather4();
  }

  // How many constructs are around each block that pixels may leave apart.
  void FindDepths() {
    inside_.Resize(cfg_->blockCount);
    depths_.Resize(cfg_->blockCount);
    for (const SCBlock* block : cfg_->blocks) {
      const CFRegion* region = block->region;
      if (region->IsFunc()) continue;
      const uint32_t outer = inside_[region->parent->entry->id];
      if (block == region->entry) {
        const SCInst* branch = block->GetLastInst();
        const bool isUniform = region->IsIf() && branch && branch->opcode == op::SIF_CMP_U32;
        inside_[block->id] = outer + !isUniform;
      }
      const bool isOutside = block == region->exit || (block == region->entry && !region->IsWhileLoop());
      depths_[block->id] = isOutside ? outer : inside_[region->entry->id];
    }
  }

  void Hoist(SCInst* inst) {
    // The lowest block that has a value which must stay where it is.
    const SCBlock* limit = nullptr;
    chain_.Clear();
    ++stamp_;
    Collect(inst, &limit, 0);
    SCBlock* best = inst->block;
    for (SCBlock* block = inst->block; block; block = block->dom.parent) {
      if (depths_[block->id] < depths_[best->id]) best = block;
      if (block == limit || !depths_[best->id]) break;
    }
    if (best == inst->block) return;
    for (SCInst* moved : chain_) {                   // sources stand in front of their readers
      if (moved->block->Dominates(best)) continue;
      moved->TakeOut();
      best->InsertBeforeTerminators(moved);
    }
  }

  void Collect(SCInst* inst, const SCBlock** limit, uint32_t depth) {
    constexpr uint32_t kDeep = 200;
    if (marks_.At(inst->id) == stamp_) return;
    marks_[inst->id] = stamp_;
    if ((IsUnique(inst) && !ReadsNeighbours(inst)) || depth == kDeep) {
      if (!*limit || (*limit)->Dominates(inst->block)) *limit = inst->block;
      return;
    }
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (SCInst* source = inst->GetSrcDefInst(i); source && depths_[source->block->id])
        Collect(source, limit, depth + 1);           // the others are above all places where it could go
    chain_.PushBack(inst);
  }

  SCCFG* cfg_;
  Arena* arena_;
  Vector<uint32_t> inside_, depths_;                 // by block: within the region that begins there; around the block
  Vector<SCInst*> chain_;
  Vector<uint32_t> marks_;                           // by instruction
  uint32_t stamp_ = 0;
};

}  // namespace

void HoistSamples(Compiler* compiler) { SampleHoister(compiler->cfg).Run(); }

}  // namespace sc
