// A texture that only some pixels need is read where they need it:
//
//     v8:16 = IMAGE_SAMPLE v7, …                    -> b2, b3
//     -> b2, b3
//                                           ──▶     b2: (all pixels of a quad)
//     b2:                                             v8:16 = IMAGE_SAMPLE v7, …
//       v9 = V_ADD_F32 v8[0:4], 1                   b4:
//                                                     v9 = V_ADD_F32 v8[0:4], 1
//
// Most samples find the image's level by how far the coordinates of a quad's pixels are apart. Where the if may part
// these, such a sample gets a block of its own. There the pixels beside those that came run, too: what they need was
// computed above the if. Loads from images and buffers that nobody writes move likewise, and need no neighbours.
#include "sc/core/dominators.h"
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/stages/passes.h"

namespace sc {
namespace {

class SampleSinker {
 public:
  explicit SampleSinker(SCCFG* cfg)
      : cfg_(cfg), dominators_(cfg), samples_(cfg->compiler->passArena()), origins_(cfg->compiler->passArena()) {}

  void Run() {
    ReadThroughCopies();
    cfg_->RebuildDominatorsAndLoops();
    dominators_.Build();
    dominators_.BuildRangeMinimum();
    for (SCBlock* block : cfg_->blocks)
      if (IsOnTop(block))
        for (SCInst* inst : block->insts)
          if ((Samples(inst) || IsReadOnlyLoad(inst)) && !(inst->flags & SCFlagKeep) && !GivesStatus(inst))
            samples_.PushBack({inst, nullptr});
    FindOrigins();
    for (Sample& sample : samples_) sample.target = TargetOf(sample.inst);
    for (const Sample& sample : samples_)
      if (sample.target) Sink(sample.inst, sample.target);
  }

 private:
  struct Sample {
    SCInst* inst;
    SCBlock* target;
  };

  // Translation copies what a sample gives. Who reads a copy would seem to need nothing of the sample itself.
  void ReadThroughCopies() {
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) inst->PropagateSource(i);
    for (SCBlock* block = cfg_->blocks.Last(); block; block = PrevInList(block))
      for (SCInst *inst = block->GetLastInst(), *before; inst; inst = before) {
        before = inst->GetPrevInst();
        if (inst->IsAluOrCopy() && !inst->HasReaders() && !inst->MustStay()) inst->Remove();
      }
  }

  static bool Samples(const SCInst* inst) { return inst->IsSample() || inst->IsGather4(); }
  static bool IsReadOnlyLoad(const SCInst* inst) {
    if (!inst->IsLoad() || !(inst->IsImage() || inst->IsBuffer()) || inst->GetDst()->kind != kind::VectorTemp) return false;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (inst->GetSrc(i) && inst->GetSrc(i)->IsSpecialRegKind()) return false;
    return true;
  }
  static bool ReadsNeighbours(const SCInst* inst) {
    return Samples(inst) && inst->opcode != op::IMAGE_SAMPLE_L && inst->opcode != op::IMAGE_SAMPLE_LZ &&
           inst->opcode != op::IMAGE_GATHER4_L && inst->opcode != op::IMAGE_GATHER4_LZ;
  }

  // Where no memory is, such a sample only writes the status: the rest of its registers must hold zeros before.
  static bool GivesStatus(const SCInst* inst) {
    if (const SCInstMemBuf* load = inst->As<SCInstMemBuf>()) return load->tfe;
    return inst->As<SCInstImage>()->imageFlags & (SCInstImage::Tfe | SCInstImage::Lwe);
  }

  // The innermost region around the block, which may be another one's header or end.
  static const CFRegion* Around(const SCBlock* block) {
    const CFRegion* region = block->region;
    const bool isOutside =
        region->parent && (block == region->exit || (block == region->entry && !region->IsWhileLoop()));
    return isOutside ? region->parent : region;
  }
  static bool IsOnTop(const SCBlock* block) {
    const CFRegion* region = Around(block);
    return region->IsFunc() && static_cast<const FuncRegion*>(region)->isMain;
  }

  // Whether some pixels of a quad may come to the block without the others.
  static bool PartsQuads(const SCBlock* block) {
    for (const CFRegion* region = Around(block); region->IsIf(); region = region->parent)
      if (region->entry->GetLastInst()->opcode != op::SIF_CMP_U32) return true;
    return false;
  }

  // ---- Ifs whose condition comes from both a sample and an input get no further ones: their pixels part in any way.
  enum Origin : uint8_t { FromSample = 1, FromInput = 2 };

  void FindOrigins() {
    Vector<SCInst*> queue(cfg_->compiler->passArena());
    const auto mark = [&](SCInst* inst, uint8_t origin) {
      uint8_t& known = origins_.At(inst->id);
      if ((known | origin) == known) return;
      known |= origin;
      queue.PushBack(inst);
    };
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        const SCInstInternalOp0* input = inst->opcode == op::INPUT_REGISTER ? inst->As<SCInstInternalOp0>() : nullptr;
        if (Samples(inst)) mark(inst, FromSample);
        if (input && input->markerKind == SCInstInternalOp0::PixelInput) mark(inst, FromInput);
      }
    while (!queue.empty()) {
      const SCInst* inst = queue.PopBack();
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (const SCOperand* value = inst->GetDst(i))
          for (const SCUse& use : value->uses) mark(use.inst, origins_[inst->id]);
    }
  }
  bool IsExcluded(const SCBlock* header) {
    for (const SCInst* inst : header->insts)
      if (origins_.At(inst->id) == (FromSample | FromInput)) return true;
    return false;
  }

  // ---- The lowest block above all readers, if only ifs are around it. Null: the sample stays.
  SCBlock* TargetOf(const SCInst* sample) {
    SCBlock* target = nullptr;
    for (const SCUse& use : sample->GetDst()->uses) {
      SCBlock* reader = use.inst->IsPhi() ? use.inst->block->GetPredecessor(use.srcIndex) : use.inst->block;
      target = target ? dominators_.NearestCommonDominator(target, reader) : reader;
      if (!target || IsOnTop(target)) return nullptr;
    }
    if (!target) return nullptr;
    const CFRegion* region = Around(target);
    if (region->IsIf() && IsExcluded(region->entry)) return nullptr;
    while (region->IsIf()) region = region->parent;
    return region->IsFunc() && static_cast<const FuncRegion*>(region)->isMain ? target : nullptr;
  }

  void Sink(SCInst* sample, SCBlock* target) {
    SCInst* before = nullptr;        // the first reader, or whatever ends the block
    for (SCInst* inst : target->insts) {
      bool reads = inst->IsControlFlow();
      for (uint32_t i = 0; i < inst->GetSrcCount() && !inst->IsPhi(); ++i) reads |= inst->GetSrc(i) == sample->GetDst();
      if (reads) {
        before = inst;
        break;
      }
    }
    sample->TakeOut();
    if (!ReadsNeighbours(sample) || !PartsQuads(target)) {
      if (before) target->InsertBefore(before, sample);
      else target->Append(sample);
      return;
    }
    SCBlock* rest = cfg_->SplitBlockAt(target, before);
    SCBlock* quads = SCBlock::SplitEdge(rest->preds[0], rest, true);
    quads->region = const_cast<CFRegion*>(Around(rest));
    quads->flags |= SCBlockDerivatives;
    quads->Append(sample);
    if (cfg_->compiler->stage() == SCStagePS)
      static_cast<SCShaderInfoPS*>(cfg_->compiler->shaderInfo)->needsWholeQuads = true;
  }

  SCCFG* cfg_;
  SCLoopNest dominators_;
  Vector<Sample> samples_;
  Vector<uint8_t> origins_;          // by instruction
};

}  // namespace

void SinkSamples(Compiler* compiler) { SampleSinker(compiler->cfg).Run(); }

}  // namespace sc
