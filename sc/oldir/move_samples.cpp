// Some instructions read the neighbours of a pixel: derivatives, and samples that find an image's level by how far the
// coordinates are apart. In an if that only some pixels of a quad enter, these neighbours don't run. So what such an
// instruction needs is computed in front of the if, for all:
//
//     if v1.x < 2                          %7 = IrMulFloat %3, 0.5
//       %7 = IrMulFloat %3, 0.5      ──▶   %8 = IrSample %7
//       %8 = IrSample %7                   if v1.x < 2
//       …                                    …
//
// It goes as far up as its sources allow, past ifs and loops that pixels may leave at different times. What depends on
// a value that only the if has, stays: its derivative means nothing.
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class SampleMover {
 public:
  explicit SampleMover(IRCFG* cfg)
      : cfg_(cfg), arena_(cfg->compiler->passArena()), depths_(arena_), levels_(arena_), uniform_(arena_), chain_(arena_),
        marks_(arena_) {}

  void Run() {
    cfg_->BuildDominators();
    depths_.Resize(cfg_->nextBlockId);
    levels_.Resize(cfg_->nextBlockId);
    for (Block* block : cfg_->blocks) levels_[block->id] = block->idom ? levels_[block->idom->id] + 1 : 0;
    uint32_t depth = 0;
    Vector<uint8_t> counted(arena_);                 // of the constructs around the block
    for (Block* block : cfg_->blocks) {
      if (block->IsIfFooter() || block->IsPostLoopFooter()) depth -= counted.PopBack();
      depths_[block->id] = depth;
      const IfHeader* header = block->As<IfHeader>();
      if (!header && !block->IsLoopHeader()) continue;
      counted.PushBack(!header || !IsUniform(header->condition->GetParm(1)));
      depth += counted.back();
      if (!header) depths_[block->id] = depth;       // each round begins there
    }
    for (Block* block : cfg_->blocks) {
      if (!depths_[block->id]) continue;
      Vector<IRInst*> readers(arena_);
      for (IRInst* inst : block->insts)
        if (inst->ReadsNeighbours()) readers.PushBack(inst);
      for (IRInst* inst : readers) Move(inst);
    }
  }

 private:
  // Whether all lanes of the wave have the same value.
  bool IsUniform(const IRInst* inst) {
    if (!inst) return false;
    if (inst->IsLiteralDefinition()) return true;
    uint8_t& known = uniform_.At(inst->id);
    if (known) return known == 2;
    known = 1;                                       // also while its sources are asked
    bool result = inst->opcode() == IrCbLoad || IsArithmetic(inst);
    for (int32_t i = 1; result && i <= inst->srcCount; ++i)
      result = !inst->GetParm(i) || inst->GetParm(i)->DstType() == regtype::cb || IsUniform(inst->GetParm(i));
    uniform_[inst->id] = 1 + result;
    return result;
  }

  // The same wherever it is computed, and from nothing but its sources.
  static bool IsArithmetic(const IRInst* inst) {
    const OpcodeInfo* info = inst->opInfo;
    if (!inst->IsValueInst() || inst->flags & (IrFlagKeep | IrFlagRoot | IrFlagPinned)) return false;
    if (!info->isAlu() || info->isLds() || info->isKill() || info->isWaveReduce() || info->isWaveScan()) return false;
    switch (inst->opcode()) {
      case IrMbcnt64: case IrBallot: case IrReadFirstLane: case IrReadLane: case IrWriteLane: case IrReceiveLane:
      case IrActiveLaneId: case IrVPoison: case IrSPoison: case IrInitWV: case IrGetWV: case IrSetWV: return false;
      default: return true;
    }
  }
  static bool MayMove(const IRInst* inst) {
    return IsArithmetic(inst) || inst->opcode() == IrCbLoad || inst->opInfo->isTexture() || inst->ReadsNeighbours();
  }

  // What an instruction needs stands in blocks of one line, from its own one upwards.
  bool IsAbove(const Block* a, const Block* b) const { return levels_[a->id] <= levels_[b->id]; }

  void Move(IRInst* inst) {
    // The lowest block that has a value which must stay where it is.
    Block* limit = nullptr;
    chain_.Clear();
    ++stamp_;
    Collect(inst, &limit, 0);
    Block* best = inst->block;
    for (Block* block = inst->block; block; block = block->idom) {
      if (depths_[block->id] < depths_[best->id]) best = block;
      if (block == limit || !depths_[best->id]) break;
    }
    if (best == inst->block) return;
    // Sources stand in front of their readers.
    for (IRInst* moved : chain_) {
      if (IsAbove(moved->block, best)) continue;
      moved->Unlink();
      if (const IfHeader* header = best->As<IfHeader>()) best->InsertBefore(header->condition, moved);
      else best->Append(moved);
    }
  }

  void Collect(IRInst* inst, Block** limit, uint32_t depth) {
    constexpr uint32_t kDeep = 200;
    if (marks_.At(inst->id) == stamp_) return;
    marks_[inst->id] = stamp_;
    if (!MayMove(inst) || depth == kDeep) {
      if (!*limit || IsAbove(*limit, inst->block)) *limit = inst->block;
      return;
    }
    for (int32_t i = 1; i <= inst->srcCount; ++i)
      if (IRInst* source = inst->GetParm(i); source && !source->IsLiteralDefinition() && depths_[source->block->id])
        Collect(source, limit, depth + 1);       // the others are above all places where it could go
    chain_.PushBack(inst);
  }

  IRCFG* cfg_;
  Arena* arena_;
  Vector<uint32_t> depths_;                          // by block: constructs around it that pixels may leave apart
  Vector<uint32_t> levels_;                          // by block: dominators above it
  Vector<uint8_t> uniform_;                          // by instruction: 1 no, 2 yes
  Vector<IRInst*> chain_;
  Vector<uint32_t> marks_;
  uint32_t stamp_ = 0;
};

}  // namespace

void MoveSamples(Compiler* compiler) {
  if (compiler->oldIr->needsWholeQuads) SampleMover(compiler->oldIr).Run();
}

}  // namespace sc
