// Typed accesses to memory convert anyway. So floats that are made of halves go there as halves,
// and the other way round:
//
//     v1:16 = BUFFER_LOAD_FORMAT_XYZW …              v1:8 = BUFFER_LOAD_FORMAT_D16_XYZW …
//     v2 = V_CVT_F16_F32 v1[4:4]             →       v2 = V_BFE_U32 v1[0:4], 16, 16
//
//     v3 = V_CVT_F32_F16 v5                          v6 = V_PACK_B32_F16 v5, v7
//     v4 = V_CVT_F32_F16 v7
//     v8:8 = MERGE v3, v4                    →       BUFFER_STORE_FORMAT_D16_XY …, v6
//     BUFFER_STORE_FORMAT_XY …, v8
//
// Stores always do: what a half holds arrives the same. Of a load, nobody says how the chip rounds to halves, so the
// client has to ask for that. With another option, halves that a program only makes floats of again have never been
// rounded.
//
// Data of 16 bits in an integer format would be integers, too: such accesses stay. So do all where programs flush
// halves that are denormal: memory wouldn't.
#include "sc/core/build.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/opt/halves/passes.h"

namespace sc {

using namespace op;

namespace {

// In groups of four, by how many channels they have.
constexpr struct {
  uint16_t floats, halves;
} kForms[] = {{BUFFER_LOAD_FORMAT_X, BUFFER_LOAD_FORMAT_D16_X},
              {TBUFFER_LOAD_FORMAT_X, TBUFFER_LOAD_FORMAT_D16_X},
              {BUFFER_STORE_FORMAT_X, BUFFER_STORE_FORMAT_D16_X},
              {TBUFFER_STORE_FORMAT_X, TBUFFER_STORE_FORMAT_D16_X}};

class SCD16Memory {
 public:
  explicit SCD16Memory(Compiler* compiler)
      : compiler_(compiler),
        uses_(compiler->passArena()),
        narrowsLoads_(compiler->IsSwitchOn(Switch::CombineBufferConvert)),
        widensLoads_(compiler->IsSwitchOn(Switch::DropF16RoundTrip)),
        keepsDenormals_(compiler->IsSwitchOn(Switch::KeepF16Denorms)) {}

  void Run() {
    for (SCBlock* block : compiler_->cfg->blocks)
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        if (!Classify(inst)) continue;
        if (inst->IsStore()) {
          if (keepsDenormals_) StoreToD16(inst);
          continue;
        }
        if (widensLoads_) FromD16(inst);
        if (narrowsLoads_ && keepsDenormals_ && !isHalf_) ToD16(inst);
      }
  }

 private:
  // What kind of access it is. False: none that knows halves, or one of integers.
  bool Classify(SCInst* inst) {
    image_ = inst->As<SCInstImage>();
    if (image_) {
      if (!inst->IsLoad() && !inst->IsSample() && !inst->IsGather4()) return false;
      if (image_->signedTexels || image_->unsignedTexels || inst->GetNumDsts() != 1) return false;
      const uint8_t* channels = image_->channels;
      count_ = inst->IsGather4() ? 4 : channels[0] + channels[1] + channels[2] + channels[3];
      hasStatus_ = image_->imageFlags & (SCInstImage::Tfe | SCInstImage::Lwe);
      isHalf_ = image_->imageFlags & SCInstImage::D16;
      return true;
    }
    const SCInstMemBuf* buffer = inst->As<SCInstMemBuf>();
    if (!buffer || buffer->integerData || buffer->tfe || inst->flags & SCFlagMasked) return false;
    constexpr uint32_t kUint = 5, kSint = 6;
    const SCInstTbuf* typed = inst->As<SCInstTbuf>();
    if (typed && (typed->numFormat == kUint || typed->numFormat == kSint || typed->fetch)) return false;
    hasStatus_ = false;
    for (const auto& form : kForms)
      for (uint32_t i = 0; i < 4; ++i) {
        isHalf_ = inst->opcode == form.halves + i;
        otherForm_ = (isHalf_ ? form.floats : form.halves) + i, count_ = i + 1;
        if (isHalf_ || inst->opcode == form.floats + i) return true;
      }
    return false;
  }

  void ChangeForm(SCInst* inst, uint32_t dwords) {
    if (image_) image_->imageFlags ^= SCInstImage::D16;
    else inst->SetOpcode(otherForm_);
    if (!inst->IsStore()) inst->GetDst()->size = 4 * (dwords + hasStatus_);
  }

  // Into uses_, those of the channels; behind these lies whether there was memory.
  void TakeUses(const SCOperand* value, uint32_t bytes) {
    uses_.Clear();
    for (const SCUse& use : value->uses)
      if (use.inst->src(use.srcIndex).subloc < bytes) uses_.PushBack(use);
  }
  static void MoveStatus(const SCOperand* value, uint32_t from, uint32_t to) {
    for (const SCUse& use : value->uses)
      if (use.inst->src(use.srcIndex).subloc == from) use.inst->SetSrcSublocField(use.srcIndex, to);
  }

  static bool IsPlain(const SCInst* conversion) {
    const SCInstVectorAlu* alu = conversion->AsVectorAlu();
    return !(alu->srcNeg | alu->srcAbs) && !alu->clamp && !alu->outputModifier && !alu->resultExtend &&
           conversion->dstWidth == 4;
  }
  // Rounds a single float toward zero.
  static bool IsCut(const SCInst* inst) {
    return inst->opcode == V_CVT_PKRTZ_F16_F32 && inst->GetSrc(1)->IsImm() && !inst->GetSrc(1)->immLow;
  }

  // ---- Loads whose floats all become halves

  void ToD16(SCInst* load) {
    SCOperand* data = load->GetDst();
    TakeUses(data, 4 * count_);
    if (uses_.empty()) return;
    for (const SCUse& use : uses_) {
      const bool cuts = IsCut(use.inst) && use.srcIndex == 0 && !compiler_->shaderInfo->AllowsEveryInst();
      const bool isNearest = use.inst->opcode == V_CVT_F16_F32 && use.inst->AsVectorAlu()->roundMode == 1;
      if (!cuts && !isNearest) return;
      if (use.inst->src(use.srcIndex).size != 4 || use.inst->AsVectorAlu()->outputModifier || use.inst->dstWidth < 4)
        return;
    }
    const uint32_t dwords = (count_ + 1) / 2;
    ChangeForm(load, dwords);
    MoveStatus(data, 4 * count_, 4 * dwords);
    for (const SCUse& use : uses_) {
      SCInst* old = use.inst;
      const uint32_t channel = old->src(use.srcIndex).subloc / 4, dword = 4 * (channel / 2), bit = 16 * (channel % 2);
      SCInst* half;
      if (IsPlain(old)) {
        half = Build(compiler_, V_BFE_U32, To(old), Part(data, dword, 4), bit, 16);
      } else {  // a sign or a clamp goes on
        const Part value(data, dword + bit / 8, 2);
        half = Build(compiler_, V_MAX_F16, To(old), value, value);
        const SCInstVectorAlu* from = old->AsVectorAlu();
        SCInstVectorAlu* to = half->AsVectorAlu();
        to->clamp = from->clamp, to->denormMode = DenormKeepAll, to->ieeeMode = 1;
        for (uint32_t i : {0, 1}) {
          to->SetSrcNeg(i, from->GetSrcNeg(0)), to->SetSrcAbs(i, from->GetSrcAbs(0));
          if (bit) to->SetSrcExtend(i, 1);
        }
      }
      old->block->InsertBefore(old, half);
      old->Remove();
    }
  }

  // ---- Loads of which the program makes halves, and floats again

  // All that read the half make a float of it.
  static bool IsFloatAgain(const SCInst* half) {
    if (!half->HasReaders()) return false;
    for (const SCUse& use : half->GetDst()->uses) {
      const SCSource& source = use.inst->src(use.srcIndex);
      if (use.inst->opcode != V_CVT_F32_F16 || source.subloc || use.inst->dstWidth < 4) return false;
    }
    return true;
  }

  void FromD16(SCInst* load) {
    SCOperand* data = load->GetDst();
    const uint32_t dwords = isHalf_ ? (count_ + 1) / 2 : count_;
    TakeUses(data, 4 * dwords);
    if (uses_.empty()) return;
    for (const SCUse& use : uses_) {
      const SCInst* half = use.inst;
      if (use.srcIndex || half->src(0).size != 4 || half->GetNumDsts() != 1 || !half->IsVectorAlu() ||
          !IsFloatAgain(half))
        return;
      if (isHalf_ ? !IsExtract(half) || !IsPlain(half)
                  : !(IsCut(half) || half->opcode == V_CVT_F16_F32) || !IsPlain(half))
        return;
    }
    if (isHalf_) {
      ChangeForm(load, count_);
      MoveStatus(data, 4 * dwords, 4 * count_);
    }
    for (const SCUse& use : uses_) {
      SCInst* half = use.inst;
      const uint32_t subloc = half->src(0).subloc,
                     channel = isHalf_ ? subloc / 2 + (half->GetSrc(1)->immLow != 0) : subloc / 4;
      while (half->HasReaders()) {
        SCInst* old = half->GetDst()->uses[0].inst;
        SCInst* value = Build(compiler_, V_MOV_B32, To(old), Part(data, 4 * channel, 4));
        const SCInstVectorAlu* from = old->AsVectorAlu();
        SCInstVectorAlu* to = value->AsVectorAlu();
        to->clamp = from->clamp, to->outputModifier = from->outputModifier;
        to->SetSrcNeg(0, from->GetSrcNeg(0)), to->SetSrcAbs(0, from->GetSrcAbs(0));
        old->block->InsertBefore(old, value);
        old->Remove();
      }
      half->Remove();
    }
  }
  static bool IsExtract(const SCInst* inst) {
    if (inst->opcode != V_BFE_U32 && inst->opcode != V_BFE_I32) return false;
    const SCOperand *offset = inst->GetSrc(1), *width = inst->GetSrc(2);
    return offset->IsImm() && width->IsImm() && width->immLow == 16 && (offset->immLow & ~16u) == 0;
  }

  // ---- Stores of floats that were halves

  static bool WasHalf(const SCSource& source) {
    const SCInst* def = source.opnd->GetDefInst();
    if (source.opnd->IsImm()) return !source.opnd->immLow;
    return def && def->opcode == V_CVT_F32_F16 && !source.subloc && source.size == 4 && IsPlain(def);
  }
  static Part HalfOf(const SCSource& source) {
    const SCInst* conversion = source.opnd->GetDefInst();
    return conversion ? Part(conversion->GetSrc(0), conversion->src(0).subloc, 2) : Part(source.opnd, 0, 2);
  }

  // Two of them in one register: perhaps that from which they came.
  Part PairOf(SCInst* store, const SCSource& low, const SCSource* high) {
    const Part a = HalfOf(low), b = high ? HalfOf(*high) : a;
    const bool liesThere = a.operand->IsVectorRegister() && a.operand == b.operand && a.subloc % 4 == 0;
    if (liesThere && (!high || b.subloc == a.subloc + 2)) return Part(a.operand, a.subloc, 4);
    SCInst* pair = Build(compiler_, V_PACK_B32_F16, VectorTemp(), Set(&SCInstVectorAlu::denormMode, 4));
    for (uint32_t i : {0, 1}) {
      const Part& half = i ? b : a;
      if (half.operand->IsImm()) pair->SetSrcImm16(i, half.operand->immLow);
      else pair->SetSrcFull(i, half.operand, half.subloc, 2);
    }
    pair->origin = store->origin;
    store->block->InsertBefore(store, pair);
    return Part(pair, 0, 4);
  }

  void StoreToD16(SCInst* store) {
    constexpr uint32_t kData = 2;
    if (isHalf_ || store->GetSrc(kData)->IsConstant()) return;
    const SCInst* whole = store->GetSrcDefInst(kData);
    const bool isMerge = whole && whole->opcode == MERGE;
    SCSource channels[4] = {store->src(kData)};
    if (isMerge) {
      if (whole->GetSrcCount() != count_ || store->src(kData).subloc) return;
      for (uint32_t c = 0; c < count_; ++c) channels[c] = whole->src(c);
    } else if (count_ > 1) {
      return;
    }
    bool isZero = true;
    for (uint32_t c = 0; c < count_; ++c) {
      if (!WasHalf(channels[c])) return;
      isZero &= channels[c].opnd->IsImm();
    }
    if (isZero) return;
    ChangeForm(store, 0);
    const Part first = PairOf(store, channels[0], count_ > 1 ? &channels[1] : nullptr);
    if (count_ < 3) return store->SetSrcFull(kData, first.operand, first.subloc, count_ == 1 ? 2 : 4);
    const Part second = PairOf(store, channels[2], count_ > 3 ? &channels[3] : nullptr);
    if (first.operand == second.operand && second.subloc == first.subloc + 4)
      return store->SetSrcFull(kData, first.operand, first.subloc, 8);
    SCInst* data = Build(compiler_, MERGE, VectorTemp(2), first, second);
    store->block->InsertBefore(store, data);
    store->SetSrc(kData, data->GetDst());
  }

  Compiler* compiler_;
  Vector<SCUse> uses_;
  const bool narrowsLoads_, widensLoads_, keepsDenormals_;

  // Of the access at hand
  SCInstImage* image_;
  uint32_t count_, otherForm_;  // channels; the opcode with data of the other kind
  bool hasStatus_, isHalf_;
};

}  // namespace

void LoadAndStoreHalves(Compiler* compiler) { SCD16Memory(compiler).Run(); }

}  // namespace sc
