// Floats whose users want no more than a half holds are computed as halves,
// where two of them then need one instruction:
//
//     v3 = V_MAD_F32 v1, 0.5, 1.0                 v5 = V_CVT_F16_F32 v1,  v6 = V_CVT_F16_F32 v2
//     v4 = V_MAD_F32 v2, 0.5, 1.0         →       v7 = V_FMA_F16 v5, …,   v8 = V_FMA_F16 v6, …
//                                                 v3 = V_CVT_F32_F16 v7,  v4 = V_CVT_F32_F16 v8
//
// Between operations that both work on halves the conversions go again. The results differ in their last bits, so the
// client has to ask for this.
//
// What counts are colours that are halves as soon as they leave the program, and texels that were read as halves. A
// value from which an address, or anything in memory, is made stays exact.
#include "sc/core/build.h"
#include "sc/core/inst_classes.h"
#include "sc/eval/evaluate.h"
#include "sc/opt/halves/op_packing.h"
#include "sc/opt/halves/passes.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

// Gives Absent for an opcode without a half form, and Run then doesn't make the instruction a
// candidate. It has to cover whatever DemoteInstruction is given, as the result is used there
// unchecked.
uint32_t GetHalfForm(uint32_t opcode) {
  switch (opcode) {
    case V_ADD_F32: return V_ADD_F16;
    case V_CEIL_F32: return V_CEIL_F16;
    case V_COS_F32: return V_COS_F16;
    case V_EXP_F32: return V_EXP_F16;
    case V_FLOOR_F32: return V_FLOOR_F16;
    case V_FRACT_F32: return V_FRACT_F16;
    case V_LOG_F32: return V_LOG_F16;
    case V_MAD_F32:
    case V_MAD_LEGACY_F32: return V_FMA_F16;
    case V_MAX3_F32: return V_MAX3_F16;
    case V_MAX_F32: return V_MAX_F16;
    case V_MED3_F32: return V_MED3_F16;
    case V_MIN3_F32: return V_MIN3_F16;
    case V_MIN_F32: return V_MIN_F16;
    case V_MUL_F32:
    case V_MUL_LEGACY_F32: return V_MUL_F16;
    case V_RCP_F32: return V_RCP_F16;
    case V_RNDNE_F32: return V_RNDNE_F16;
    case V_RSQ_F32: return V_RSQ_F16;
    case V_SIN_F32: return V_SIN_F16;
  }
  return Absent;
}

namespace {

// Works in three steps: levels of precision are spread over the program, SCOpPacking pairs
// candidates block by block, and the selected instructions are rewritten with conversions around
// them. Comparisons, packing conversions and phis then follow where their sources have become
// halves, and conversions without readers are dropped. The tables are filled once, so an object
// serves one run.
class HalfDemotion {
 public:
  explicit HalfDemotion(Compiler* compiler)
      : compiler_(compiler),
        useLevels_(compiler->passArena()),
        sourceLevels_(compiler->passArena()),
        work_(compiler->passArena()),
        halves_(compiler->passArena()) {}

  void Run() {
    if (!ComputePrecisionLevels()) return;
    Vector<uint8_t> isCandidate(compiler_->passArena());
    isCandidate.Resize(compiler_->nextInstId);
    // Gets the address of the marks while they are still unset; those of a block are filled in
    // before PairBlock comes to that block.
    SCOpPacking packing(compiler_, SCOpPacking::Demotes, &isCandidate);
    bool found = false;
    for (SCBlock* block : compiler_->cfg->blocks) {
      for (SCInst* inst : block->insts) {
        const uint32_t use = useLevels_[inst->id], source = sourceLevels_[inst->id];
        // A demand for Exact rules a value out, even if it comes from a texel of halves. Without a
        // demand, an origin in halves is enough: such a texel, scaled and exported in another
        // format, may be rough.
        const bool isRough = use == Half || (use == None && source == Half);
        isCandidate[inst->id] = isRough && GetHalfForm(inst->opcode) != Absent;
        for (uint32_t i = 0; i < inst->GetSrcCount() && isCandidate[inst->id]; ++i) inst->PropagateSource(i);
      }
      // The call stands on the right of |=, so later blocks are paired too after a pair was found.
      found |= packing.PairBlock(block);
    }
    if (found) DemoteMarked(packing);
  }

 private:
  enum Level : uint8_t { None, Half, Exact };  // what is known of the precision that a value needs, or has

  // Upwards from users, downwards from texels. False: no half in sight.
  bool ComputePrecisionLevels() {
    useLevels_.Resize(compiler_->nextInstId);
    sourceLevels_.Resize(compiler_->nextInstId);
    bool hasHalves = false;
    // A level only goes up, from None over Half to Exact, so an instruction is queued at most
    // twice for a table, and the loops below end even where phis form a cycle.
    const auto raise = [this](Vector<uint8_t>& levels, SCInst* inst, uint8_t level) {
      if (levels[inst->id] >= level) return;
      levels[inst->id] = level;
      work_.PushBack(inst);
    };
    for (SCBlock* block : compiler_->cfg->blocks)
      for (SCInst* inst : block->insts) {
        constexpr uint32_t kHalves = 4;
        const SCInstExport* out = inst->As<SCInstExport>();
        const bool isHalf = out && out->format == kHalves;
        hasHalves |= isHalf;
        // An export in another format raises nothing. What touches memory asks for Exact from its
        // sources, data as well as addresses.
        if (isHalf) raise(useLevels_, inst, Half);
        else if (inst->IsLoad() || inst->IsStore() || inst->IsAtomic() || inst->IsImage())
          raise(useLevels_, inst, Exact);
      }
    while (!work_.empty()) {
      const SCInst* inst = work_.PopBack();
      // Each source gets at least the level of its reader. A value that goes both to a half export
      // and to a store ends at Exact, whichever of them is met first.
      for (const SCSource& source : inst->srcs())
        if (SCInst* def = source.opnd ? source.opnd->GetDefInst() : nullptr)
          raise(useLevels_, def, useLevels_[inst->id]);
    }
    for (SCBlock* block : compiler_->cfg->blocks)
      for (SCInst* inst : block->insts) {
        const SCInstImage* image = inst->As<SCInstImage>();
        const bool readsHalves = image && image->imageFlags & SCInstImage::D16 && !inst->IsStore();
        if (readsHalves) raise(sourceLevels_, inst, Half), hasHalves = true;
      }
    // The list was emptied by the way up and now serves the way down. Here one source in halves is
    // enough to raise a reader.
    while (!work_.empty()) {
      const SCInst* inst = work_.PopBack();
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (inst->GetDst(i))
          for (const SCUse& use : inst->GetDst(i)->uses) raise(sourceLevels_, use.inst, Half);
    }
    return hasHalves;
  }

  // ---- From floats to halves

  // The conversion of a half, but for a sign.
  static const SCInst* WidenedHalf(const SCSource& source) {
    // The source must read all four bytes, and the conversion must have written them without
    // changing its result; then the half in front of it has the same value. Signs on the
    // conversion's own source are let through, so callers have to deal with them.
    const SCInst* def = source.opnd->GetDefInst();
    if (!def || def->opcode != V_CVT_F32_F16 || source.size != 4 || source.subloc || def->dstWidth < 4) return nullptr;
    return def->ModifiesResult() ? nullptr : def;
  }

  // Makes source i of half from source i of old in one of three ways: an immediate is rounded
  // here, a widened half is read directly, and another float gets a conversion in front of old.
  void AddHalf(SCInst* half, SCInst* old, uint32_t i) {
    const SCSource& source = old->src(i);
    half->SetSrcNeg(i, false);
    half->SetSrcAbs(i, false);
    if (source.opnd->IsImm()) {
      // For example 1.0, as a float 0x3F800000, becomes 0x3C00. Signs of the old source aren't
      // part of the constant; they are set below.
      const SCOperation round = {V_CVT_F16_F32, {source.opnd->immLow}};
      SCValue value;
      if (!EvaluateVector(round, &value)) compiler_->FatalError(SCFatalInternal);
      half->SetSrcImm16(i, value.bits);
    } else if (const SCInst* widened = WidenedHalf(source)) {
      half->CopySrcFrom(i, 0, widened);
    } else {
      SCInst* rounded = Build(compiler_, V_CVT_F16_F32, VectorTemp(), Part(source));
      rounded->origin = old->origin;
      old->block->InsertBefore(old, rounded);
      halves_.PushBack(rounded);
      half->SetSrcFull(i, rounded->GetDst(), 0, 2);
    }
    // Two layers of signs become one, and an outer absolute value swallows an inner minus. If the
    // float was −h widened, then −v gives h, as true != true is false, while −|v| gives −|h|, as
    // true != false is true.
    half->SetSrcNeg(i, old->GetSrcNeg(i) != (half->GetSrcNeg(i) && !old->GetSrcAbs(i)));
    half->SetSrcAbs(i, half->GetSrcAbs(i) || old->GetSrcAbs(i));
  }

  void DemoteInstruction(SCInst* old) {
    const SCInstVectorAlu* from = old->AsVectorAlu();
    SCInst* half = SCInst::CreateWithVectorTemp(compiler_, GetHalfForm(old->opcode));
    const uint32_t count = old->GetNumSrcOperands();
    for (uint32_t i = 0; i < count; ++i) AddHalf(half, old, i);
    SCInstVectorAlu* to = half->AsVectorAlu();
    to->clamp = from->clamp, to->precise = from->precise, to->ieeeMode = from->ieeeMode,
    to->roundMode = from->roundMode;
    // Halves are denormal below 2^-14, about 0.00006, where floats are still normal. Flushing
    // would turn such values into zero.
    to->denormMode = DenormKeepAll;
    if (half->row().keepsHalf) {  // what it leaves as it is must be clear
      half->dstWidth = 2;
      half->SetSrcImm(count, 0);
    }
    half->origin = old->origin;
    // Writes the old result, so readers needn't change at once. Those that are demoted later read
    // the half directly, and if no reader is left, DemoteMarked removes the conversion.
    SCInst* widened = Build(compiler_, V_CVT_F32_F16, To(old), Part(half, 0, 2));
    old->block->InsertBefore(old, half);
    old->block->InsertBefore(old, widened);
    halves_.PushBack(widened);
    old->Remove();
  }

  void DemoteCompare(SCInst* old) {
    SCInst* compare = Build(compiler_, V_CMP_F16, To(old), SCCondition(old->GetCondition()));
    for (uint32_t i : {0, 1}) AddHalf(compare, old, i);
    compare->AsVectorAlu()->denormMode = DenormKeepAll;
    old->block->InsertBefore(old, compare);
    old->Remove();
  }

  // A colour that leaves as halves takes these.
  void DemoteConversion(SCInst* old) {
    // Sources that are halves already have nothing left to round, so it is enough to put them side
    // by side.
    SCInst* pack = Build(compiler_, V_PACK_B32_F16, To(old));
    for (uint32_t i : {0, 1}) AddHalf(pack, old, i);
    pack->AsVectorAlu()->denormMode = DenormKeepAll;
    old->block->InsertBefore(old, pack);
    old->Remove();
  }

  void DemoteMarked(const SCOpPacking& packing) {
    // Ids from here on belong to instructions made below, which tells this pass's conversions from
    // those that the program had before.
    const uint32_t known = compiler_->nextInstId;
    for (SCBlock* block : compiler_->cfg->blocks)
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        // Fetched first, because inst may be removed. New instructions go in front of inst, so the
        // walk doesn't meet them.
        next = inst->GetNextInst();
        if (inst->id >= known) continue;
        if (packing.IsSelected(inst)) {
          DemoteInstruction(inst);
          continue;
        }
        if (inst->opcode != V_CMP_F32 && inst->opcode != V_CVT_PKRTZ_F16_F32) continue;
        bool hasHalf = false, hasFloat = false;
        for (uint32_t i : {0, 1}) {
          const SCInst* widened = inst->GetSrc(i)->IsConstant() ? nullptr : WidenedHalf(inst->src(i));
          const bool isHalf = widened && widened->id >= known;
          hasHalf |= isHalf;
          // A demoted sum compared with the immediate 0.5 qualifies, as rounding that costs no
          // instruction. Compared with a value that stays a float it would need a new conversion,
          // and is left alone.
          hasFloat |= !isHalf && !inst->GetSrc(i)->IsImm();
        }
        if (!hasHalf || hasFloat || inst->dstWidth < 4) continue;
        if (inst->opcode == V_CMP_F32) DemoteCompare(inst);
        else if (!inst->AsVectorAlu()->clamp) DemoteConversion(inst);
      }
    // Phis wait until all blocks are done, since a loop brings them values from blocks further
    // down.
    for (SCBlock* block : compiler_->cfg->blocks)
      for (SCInst* phi = block->GetFirstInst(); phi && phi->IsPhi(); phi = phi->GetNextInst()) DemotePhi(phi, known);
    // Goes from the newest to the oldest: a rounding may be the last reader of an earlier
    // widening, which is then free to go as well.
    for (uint32_t i = halves_.size(); i--;)
      if (halves_[i]->IsLive() && !halves_[i]->HasReaders()) halves_[i]->Remove();
  }

  // Halves come in, and whoever reads it wants a half.
  void DemotePhi(SCInst* phi, uint32_t known) {
    SCOperand* value = phi->GetDst();
    if (value->kind != kind::VectorTemp || value->size != 4 || value->uses.empty()) return;
    for (const SCSource& source : phi->srcs()) {
      const SCInst* widened = source.opnd->IsConstant() ? nullptr : WidenedHalf(source);
      // The phi can only pass on a bare operand, so a half that is read at an offset or with a
      // sign doesn't qualify.
      if (!widened || widened->id < known || widened->src(0).subloc || widened->GetSrcNeg(0) || widened->GetSrcAbs(0))
        return;
    }
    // One reader that wants the float, or a conversion from before this pass, keeps the phi as it
    // is. Nothing has been changed up to here.
    for (const SCUse& use : value->uses)
      if (use.inst->id < known || use.inst->opcode != V_CVT_F16_F32) return;
    // From now on the phi carries halves in its low two bytes, which is where AddHalf lets readers
    // of a rounded value look.
    for (uint32_t i = 0; i < phi->GetSrcCount(); ++i) phi->SetSrc(i, phi->GetSrcDefInst(i)->GetSrc(0));
    // The readers are copied to a list of their own, because the uses of value change while the
    // roundings are replaced and removed.
    work_.Clear();
    for (const SCUse& use : value->uses) work_.PushBack(use.inst);
    for (SCInst* rounded : work_) {
      while (rounded->HasReaders()) {
        // Taken as a copy, since the replacement drops this use from the list. That also brings
        // the next one to the front and ends the loop.
        const SCUse use = rounded->GetDst()->uses[0];
        use.inst->ReplaceSrcOperand(use.srcIndex, value);
      }
      rounded->Remove();
    }
  }

  Compiler* compiler_;
  Vector<uint8_t> useLevels_, sourceLevels_;  // by instruction
  Vector<SCInst*> work_;
  Vector<SCInst*> halves_;  // conversions that this pass has made
};

}  // namespace

void ComputeFloatsAsHalves(Compiler* compiler) { HalfDemotion(compiler).Run(); }

}  // namespace sc
