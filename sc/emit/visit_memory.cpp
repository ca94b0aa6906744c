// Vector memory: data share, buffers, memory by address, images.
#include "sc/analysis/movement.h"
#include "sc/core/shader_info.h"
#include "sc/emit/assembler.h"

namespace sc {

using namespace op;

namespace {

// Turns vector memory instructions, whose operands already have registers, into hardware words. A
// visitor first pauses for scalar values or M0 still on their way, then checks register rules the
// encoding can't express, decides on the glc bit, fills the fields and emits. Buffers and images
// without a sampler may stand between BeginSkip and EndSkip, which must come in pairs around the
// access. Data share, buffers, memory by address and images end in FinishMemory, which notes wide
// store data as a hazard and counts the access. The hazard tracker and the emitter are shared
// state, so pauses must come before the instruction they protect.
bool IsVgpr(const SCOperand* operand) { return operand && operand->kind == kind::Vgpr; }

}  // namespace

// ---- What several of them need

void SCAssembler::PauseForM0(const SCInst* inst) {
  // The sources wait at the same time, so the longest wait covers the others: with 1 and 4 states
  // missing, the pause is 4 and not 5.
  uint32_t missing = 0;
  for (const SCSource& source : inst->srcs()) missing = std::max(missing, hazards_.Missing(Hazard::M0, source));
  Pause(missing);
}

// The same maximum over all sources as in PauseForM0, but for scalar registers that vector memory
// reads as descriptor, offset or base. It must run before the access is emitted.
void SCAssembler::PauseForScalars(const SCInst* inst) {
  uint32_t missing = 0;
  // A source with nothing outstanding adds 0, so an instruction without recent scalar writes gets
  // a pause of 0.
  for (const SCSource& source : inst->srcs())
    missing = std::max(missing, hazards_.Missing(Hazard::ScalarAddress, source));
  Pause(missing);
}

// Of a register that is written in part, the rest must be there already.
void SCAssembler::CheckTiedSource(const SCInst* inst) {
  int32_t tied = inst->GetTiedSrcIndex();
  // Without a tied source, or with one outside vector registers, there is nothing to keep.
  if (tied < 0 || !IsVgpr(inst->GetSrc(tied))) return;
  // The subloc counts bytes and registers hold four: a tied source in v4 with subloc 4 demands v5
  // as destination, with subloc 2 still v4.
  Check(inst->GetDst() && inst->GetDst()->reg == inst->GetSrc(tied)->reg + inst->src(tied).subloc / 4);
}

// A descriptor may ask that its access is skipped: bit 31 of its fourth word. For images it is the other way round.
bool SCAssembler::BeginSkip(const SCInst* inst) {
  if (!SkipsByDescriptor(inst)) return false;
  // The tuple gives the first register of the descriptor, so 3 more is its fourth word: for a
  // descriptor from s8 on, s11.
  uint32_t word3 = EncodeScalarTuple(inst, inst->GetResourceSrcIndex(), 1) + 3;
  // s_setvskip skips when the bit is 1. For images the word is inverted first, so that a 0 in bit
  // 31 skips.
  if (inst->IsImage()) emitter_->EncodeSOP1(hw::s_not_b32, word3, word3);
  emitter_->EncodeSOPC(hw::s_setvskip, word3, EncodeImm32(31));
  // The second inversion gives the descriptor its old value back. The access itself and later ones
  // still read this register.
  if (inst->IsImage()) emitter_->EncodeSOP1(hw::s_not_b32, word3, word3);
  return true;
}

// Takes what BeginSkip returned. Skip mode stays on until it is switched off, so without this call
// the vector instructions behind the access would be skipped too.
void SCAssembler::EndSkip(bool skips) {
  if (!skips) return;
  // Bit 0 of the constant 0 is 0, which turns skipping off whatever the descriptor said.
  emitter_->EncodeSOPC(hw::s_setvskip, EncodeImm32(0), EncodeImm32(0));
  emitter_->EncodeSOPP(hw::s_waitcnt, emitter_->GetWaitcntImmediate(0, -1, -1));
}

// The client may want accesses past the first-level cache, but for some kinds of memory.
bool SCAssembler::ReadsPastCache(const SCInst* inst, bool glc) const {
  // The first source of one of these state kinds decides: the policy is then ignored and only the
  // instruction's own bit counts.
  for (const SCSource& source : inst->srcs()) {
    if (!source.opnd) continue;
    const uint32_t state = source.opnd->kind;
    if (state == kind::UavState || state == kind::ScratchGlobalState || state == kind::AnyState) return glc;
  }
  // Two bits of the policy belong to buffers, two to images, and any value but 0 in them sets glc.
  // A policy of 0x10 changes buffer loads and leaves images alone.
  uint32_t policy = compiler->description()->loadPolicy;
  return glc || (inst->IsBuffer() && (policy & 0x30)) || (inst->IsImage() && (policy & 0xC0));
}

// The destination of a store is a memory state, and its kind picks the two policy bits. Only the
// value 1 in them forces glc: policy 4 does so for UavState, 1 for ScratchGlobalState, 5 for both.
bool SCAssembler::WritesPastCache(const SCInst* inst, bool glc) const {
  uint32_t policy = compiler->description()->storePolicy, state = inst->GetDst() ? inst->GetDst()->kind : 0;
  return glc || (state == kind::ScratchGlobalState && (policy & 3) == 1) ||
         (state == kind::UavState && (policy >> 2 & 3) == 1);
}

// Call it after the instruction is emitted, since the hazard it records concerns what follows.
void SCAssembler::FinishMemory(const SCInst* inst) {
  if ((inst->IsStore() || inst->IsAtomic()) && !inst->IsDataShare()) {
    // Wide data may still be read from its registers after the store was issued, so a later
    // overwrite must keep its distance. Three dwords are noted for a plain store, two already for
    // buffer and flat atomics.
    bool soon = inst->Is<SCInstUbufAtomic>() || inst->Is<SCInstFlatAtomic>();
    if (IsVgpr(inst->GetSrc(2)) && inst->src(2).Dwords() > (soon ? 1 : 2)) hazards_.Store(inst->src(2));
  }
  CountAccess(inst);
}

// Samples aren't counted, nor are data-share atomics that are named by their kind.
void SCAssembler::CountAccess(const SCInst* inst) {
  // Statistics are optional; without a place for them nothing is counted.
  ShaderStats* stats = info->stats;
  const SCInstDataShare* share = inst->As<SCInstDataShare>();
  if (!stats || (inst->IsImage() && inst->GetSamplerSrcIndex() >= 0)) return;
  // Only data share without gds is local. Global data share counts together with buffers and
  // memory by address.
  const bool local = share && !share->gds;
  if (inst->IsAtomic()) {
    if (share && share->atomicKind) return;
    // An atomic counts twice, in the total and in its local or global share. Image atomics come
    // here as well and are global.
    ++stats->uNumAtomicOper;
    ++(local ? stats->uNumLocalAtomicOper : stats->uNumGlobalAtomicOper);
  } else if (inst->IsLoad()) {
    ++(inst->IsImage() ? stats->uNumTexReads : local ? stats->uNumLocalLoads : stats->uNumGlobalLoads);
  } else if (inst->IsStore()) {
    ++(inst->IsImage() ? stats->uNumTexWrites : local ? stats->uNumLocalStores : stats->uNumGlobalStores);
  }
}

// ---- Data share: source 0 address, then data

void SCAssembler::VisitDataShare(SCInstDataShare* inst) {
  // Global data share takes M0 as an operand, and on some chips a fresh write to it needs time to
  // arrive.
  if (inst->gds && target->NeedsGdsM0WaitStates()) PauseForM0(inst);
  CheckTiedSource(inst);
  uint32_t itsForm = inst->atomicKind;
  bool returns = IsVgpr(inst->GetDst()),
       reduces = inst->opcode >= DS_ATOMIC_SRC2_F32 && inst->opcode <= DS_ATOMIC_SRC2_U64;
  // Atomics with and without a returned value are different opcodes. The SRC2 group has no such
  // variant, so the form stays as it is even with a vector destination.
  if (itsForm && returns && !reduces) itsForm |= form::Returns;
  hw::Inst hwInst = Select(inst, itsForm);
  const HwInstRow& row = kHwInsts[hwInst];
  HwCode code = emitter_->Begin(hwInst);
  code.Put(fld::DS_gds, inst->gds);
  // The table row says which operands the chosen opcode has. Fields of missing ones aren't filled,
  // so no register is encoded for them.
  if (row.result) code.Put(fld::DS_vdst, EncodeVectorDst(inst));
  constexpr fld::Field kSources[3] = {fld::DS_addr, fld::DS_data0, fld::DS_data1};
  for (uint32_t i = 0; i < 3; ++i)
    if (row.sources[i]) code.Put(kSources[i], EncodeVectorSrc(inst, i));
  // Both kinds share the same 16 bits: either two offsets of 8 bits each, hence the limit of 256,
  // or a single wide one.
  if (row.twoOffsets) {
    Check(inst->offset0 < 256 && inst->offset1 < 256);
    code.Put(fld::DS_offset0, inst->offset0).Put(fld::DS_offset1, inst->offset1);
  } else {
    Check(inst->offset0 < uint32_t(target->GetDataShareOffsetLimit()));
    code.Put(fld::DS_offset, inst->offset0);
  }
  emitter_->Emit(code);
  FinishMemory(inst);
}

// Waves wait for each other. Some chips can lose the instruction: a bit of the trap status tells, and it is repeated.
void SCAssembler::VisitDataShareGlobalWaveSync(SCInstDataShareGlobalWaveSync* inst) {
  constexpr uint32_t kLostBit = 0x203;           // hardware register 3, one bit from bit 8
  // The loop starts before the bit is cleared, so that each repetition clears it again and can't
  // see the result of the previous try.
  uint32_t start = emitter_->endIndex, flag = 0;
  bool retries = target->NeedsGwsRetryLoop();
  if (retries) {
    // The last destination is a scratch register for the status bit. It must exist on chips that
    // need the loop.
    flag = EncodeScalarDst(inst, inst->GetNumDsts() - 1);
    // The value to write is a literal that follows the instruction, so it must be handed over
    // before s_setreg_imm32_b32 is encoded.
    Literal(0);
    emitter_->EncodeSOPK(hw::s_setreg_imm32_b32, 0, kLostBit);
  }
  hw::Inst hwInst = Select(inst);
  Check(inst->resourceOffset < 256);
  emitter_->Emit(emitter_->Begin(hwInst).Put(fld::DS_gds, inst->gds).Put(fld::DS_offset0, inst->resourceOffset)
                     .Put(fld::DS_data0, kHwInsts[hwInst].sources[1] ? EncodeVectorSrc(inst, 0) : 0));
  if (!retries) return;
  // The status bit means something only when the instruction is done, so all counters are waited
  // for before it is read.
  emitter_->EncodeSOPP(hw::s_waitcnt, emitter_->GetWaitcntImmediate(0, 0, 0));
  emitter_->EncodeSOPK(hw::s_getreg_b32, flag, kLostBit);
  // Less or greater together mean unequal: SCC becomes 1 when the bit was set, and the branch
  // repeats.
  emitter_->EncodeSOPK(SelectHwInst(S_CMP_U32, form::Less | form::Greater | form::ShortConstant), flag, 0);
  // Branch offsets count dwords from behind the branch. With the start at 10 and the branch at 17
  // this is -8, and 18 - 8 is 10.
  emitter_->EncodeSOPP(hw::s_cbranch_scc1, start - emitter_->endIndex - 1);
}

// ---- Buffers: source 0 address, 1 scalar offset, then data (stores, atomics) and resource

void SCAssembler::VisitMemBuf(SCInstMemBuf* inst) {
  PauseForScalars(inst);
  bool skips = BeginSkip(inst);
  CheckTiedSource(inst);

  const SCInstTbuf* typed = inst->As<SCInstTbuf>();
  const SCInstUbufLoad* load = inst->As<SCInstUbufLoad>();
  // A load into the local data share finds its target address through M0.
  if (load && load->lds) PauseForM0(inst);
  bool returns = inst->IsAtomic() && IsVgpr(inst->GetDst());
  // For atomics glc isn't about caches: it asks for the value from before the operation, so it
  // follows from whether there is a vector destination.
  bool glc = inst->IsAtomic() ? returns
             : typed || load  ? ReadsPastCache(inst, inst->glc)
                              : WritesPastCache(inst, inst->glc);
  // A load into the data share has no vector register to name, and the field stays 0.
  uint32_t data = inst->IsLoad() ? load && load->lds ? 0 : EncodeVectorDst(inst) : EncodeVectorSrc(inst, 2);
  // There is a single vdata field, so the returned value lands where the data was. Register
  // allocation must have given both the same place.
  if (returns) Check(SameRegister(inst->GetDst(), inst->src(2)));
  // Without index, offset or 64-bit address the hardware reads no address register, and source 0
  // may be anything.
  uint32_t address = inst->idxen || inst->offen || inst->addr64 ? EncodeVectorSrc(inst, 0) : 0;
  Check(inst->immOffset < uint32_t(target->GetBufferOffsetLimit()));
  Check(HwFits(compiler->family, fld::MUBUF_addr64, inst->addr64));

  HwCode code = emitter_->Begin(Select(inst, inst->atomicKind));
// Typed and untyped buffers have the same fields at their own places in the word; the macro
// chooses the layout by the instruction.
#define PUT(field, value) code.Put(typed ? fld::MTBUF_##field : fld::MUBUF_##field, value)
  PUT(vdata, data);
  PUT(vaddr, address);
  PUT(srsrc, EncodeScalarTuple(inst, inst->GetResourceSrcIndex(), 4));
  PUT(soffset, EncodeScalarSrc(inst, 1));
  PUT(offset, inst->immOffset);
  PUT(offen, inst->offen);
  PUT(idxen, inst->idxen);
  PUT(glc, glc);
  PUT(slc, inst->slc);
  PUT(addr64, inst->addr64);
  PUT(tfe, inst->IsLoad() && inst->tfe);
#undef PUT
  if (typed) {
    code.Put(fld::MTBUF_dfmt, emitter_->GetBufferDataFormat(typed->dataFormat, inst->opcode));
    code.Put(fld::MTBUF_nfmt, emitter_->GetBufferNumFormat(typed->numFormat));
  }
  if (load) code.Put(fld::MUBUF_lds, load->lds);
  // Buffer instructions can't carry a literal. A scalar offset must be a register or an inline
  // constant; one that became a literal would otherwise stick to the next instruction.
  Check(!emitter_->IsLiteralPending());
  emitter_->ClearLiteral();
  emitter_->Emit(code);
  FinishMemory(inst);
  EndSkip(skips);
}

void SCAssembler::VisitMemBufOther(SCInstMemBufOther* inst) { emitter_->Emit(emitter_->Begin(Select(inst))); }

// ---- Memory by address

void SCAssembler::VisitFlatBase(SCInstFlatBase* inst) {
  PauseForScalars(inst);
  CheckTiedSource(inst);
  bool returns = inst->IsAtomic() && IsVgpr(inst->GetDst());
  bool glc = inst->IsAtomic() ? returns
             : inst->IsLoad() ? ReadsPastCache(inst, inst->glc)
                              : WritesPastCache(inst, inst->glc);
  Check(inst->CanEncodeOffset(inst->immOffset));

  HwCode code = emitter_->Begin(Select(inst, inst->atomicKind));
  code.Put(fld::FLAT_glc, glc).Put(fld::FLAT_slc, inst->slc);
  // Here result and data have separate fields, so unlike with buffers a returning atomic needs no
  // common register.
  if (inst->IsLoad() || returns) code.Put(fld::FLAT_vdst, EncodeVectorDst(inst));
  if (!inst->IsLoad()) code.Put(fld::FLAT_data, EncodeVectorSrc(inst, 2));
  if (!inst->IsGlobal() && !inst->IsScratch()) {
    code.Put(fld::FLAT_addr, EncodeVectorSrc(inst, 0))
        .Put(fld::FLAT_offset, inst->immOffset)
        .Put(fld::FLAT_tfe, inst->tfe);
  } else {
    // The base may stand in scalar registers; then the vector register holds an offset, for global memory.
    uint32_t base = inst->IsGlobal() ? 0 : 1;
    // The base is source 0 for global memory and source 1 for scratch.
    bool scalar = inst->GetSrc(base) && inst->GetSrc(base)->IsScalarRegister();
    code.Put(fld::FLAT_offset13, inst->immOffset)
        .Put(fld::FLAT_saddr, scalar ? EncodeScalarTuple(inst, base, 1) : HwNoBase);
    // A global access with a scalar base takes its vector offset from source 1. Scratch with a
    // scalar base has no vector address at all.
    if (!scalar) code.Put(fld::FLAT_addr, EncodeVectorSrc(inst, base));
    else if (inst->IsGlobal()) code.Put(fld::FLAT_addr, EncodeVectorSrc(inst, 1));
  }
  emitter_->Emit(code);
  FinishMemory(inst);
}

// ---- Images: source 0 address; see SCInstImage

void SCAssembler::VisitImage(SCInstImage* inst) {
  KeepSpareRegisters(inst);
  PauseForScalars(inst);
  bool samples = inst->GetSamplerSrcIndex() >= 0;
  bool writes = inst->IsStore() || inst->IsAtomic(), queries = inst->Is<SCInstImageMisc>();
  // The skip must be set up before the image instruction is begun. Samples and queries run without
  // it.
  bool skips = !samples && !queries && BeginSkip(inst);

  uint32_t channels = 0;
  // One bit a channel: with the first and the last in use the mask is 1 + 8 = 9.
  for (uint32_t i = 0; i < 4; ++i) channels |= uint32_t(inst->channels[i] != 0) << i;
  bool anyChannels = inst->opcode == IMAGE_GATHER4H || inst->opcode == IMAGE_GATHER4H_PCK;   // of a gather
  // For a gather the mask picks the one channel that is fetched from four texels, so exactly one
  // bit may be set.
  if (inst->IsGather4() && !anyChannels) Check(__builtin_popcount(channels) == 1);
  else if (!inst->IsGather8() && !inst->IsGather4()) Check(channels != 0);

  uint32_t itsForm = inst->atomicKind;
  if (inst->IsSample() || inst->IsGather4()) {
    // Samples and gathers have no atomic kind; their form is built anew from the modifiers. The 4H
    // gathers keep only the bank bit.
    itsForm = inst->highBank ? form::HighBank : 0;
    if (inst->IsSample() || !anyChannels)
      itsForm |= (inst->hasOffsets ? form::Offsets : 0) | (inst->extraDword1 ? form::Bias : 0) |
                 (inst->extraDword2 ? form::Compare : 0) | (inst->extraValue ? form::Clamp : 0);
  }

  uint32_t flags = inst->imageFlags;
  bool glc = flags & SCInstImage::Glc;
  // An atomic sets glc to get the old value back, and a sample keeps the flag it came with.
  if (inst->IsAtomic()) glc = IsVgpr(inst->GetDst());
  else if (queries) glc = false;
  else if (!samples) glc = ReadsPastCache(inst, glc);
  int32_t resource = inst->GetResourceSrcIndex();
  bool array = inst->dimension == 8 || inst->dimension == 9 || inst->dimension == 10 || inst->dimension == 13;

  if (inst->IsAtomic() && IsVgpr(inst->GetDst())) Check(SameRegister(inst->GetDst(), inst->src(2)));

  HwCode code = emitter_->Begin(Select(inst, itsForm));
  // An index of -1 turns into a huge number in the r128 test and fails it. A descriptor of 16
  // bytes, four dwords, sets r128; one of 32 doesn't.
  code.Put(fld::MIMG_dmask, channels)
      .Put(fld::MIMG_vaddr, EncodeVectorSrc(inst, 0))
      .Put(fld::MIMG_vdata, writes ? EncodeVectorSrc(inst, 2) : EncodeVectorDst(inst))
      .Put(fld::MIMG_srsrc, EncodeScalarTuple(inst, resource, 4))
      .Put(fld::MIMG_da, array)
      .Put(fld::MIMG_ssamp, samples ? EncodeScalarTuple(inst, inst->GetSamplerSrcIndex(), 4) : 0)
      .Put(fld::MIMG_r128, uint32_t(resource) < inst->GetSrcCount() && inst->src(resource).size <= 16)
      .Put(fld::MIMG_unorm, writes || inst->unnormalized)
      .Put(fld::MIMG_glc, glc)
      .Put(fld::MIMG_slc, !queries && (flags & SCInstImage::Slc))
      .Put(fld::MIMG_lwe, samples && (flags & SCInstImage::Lwe))
      .Put(fld::MIMG_tfe, !writes && !queries && (flags & SCInstImage::Tfe))
      .Put(fld::MIMG_a16, (flags & SCInstImage::A16) != 0)
      .Put(fld::MIMG_d16, (flags & SCInstImage::D16) != 0);
  emitter_->Emit(code);
  FinishMemory(inst);
  EndSkip(skips);
}

}  // namespace sc
