// Rules of accesses to memory: constants of the address move into the access, and what it masks or extends by itself
// needn't be done again.
#include "sc/analysis/data_share.h"
#include "sc/analysis/uniformity.h"
#include "sc/core/cfg.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/switch_list.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

// The access is the rule's last instruction. Its address is a constant, or has one added, or beside it.
const SCInst* Access(const Match& match) { return match.GetMatchedInst(match.pattern->sourceCount - 1); }
bool HasConstantAddress(const Match& match) { return match.pattern->sourceCount == 1; }
bool HasIndexAndOffset(const SCInst* access) {
  const SCInstMemBuf* buffer = access->As<SCInstMemBuf>();
  return buffer && buffer->idxen && buffer->offen;
}

int64_t Addend(const Match& match) {
  const uint64_t value = match.GetMatchedImm(0, !HasConstantAddress(match));
  if (HasConstantAddress(match)) return int32_t(HasIndexAndOffset(Access(match)) ? value >> 32 : value);
  return match.GetMatchedInst(0)->row().dstSize == 8 ? int64_t(value) : int32_t(value);
}

}  // namespace

namespace check {

// A private array may move to registers, if it isn't too large. None of them has a negative number.
static bool MayLieInRegisters(const SCInst* access) {
  const SCOperand* state = PrivateArrayOf(access);
  if (!state) return false;
  const Compiler* compiler = access->compiler();
  const auto& arrays = compiler->cfg->scratchGlobals;
  return uint32_t(state->reg) >= arrays.size() || arrays[state->reg]->size < 4 * compiler->targetInfo->GetVgprBudget();
}

bool FoldsOffset(const Match& match) {
  const SCInst* access = Access(match);
  const int64_t addend = Addend(match);
  if (MayLieInRegisters(access) && !HasConstantAddress(match) &&
      !FitsUnsignedBits(match.GetMatchedInst(0), match.GetMatchedSrcIndex(0, 0), 31))
    return false;
  if (const SCInstMemBuf* buffer = access->As<SCInstMemBuf>()) return CanFoldBufferOffset(buffer, addend);
  if (const SCInstFlatBase* flat = access->As<SCInstFlatBase>()) {
    const int64_t offset = flat->immOffset + addend;
    return offset == int32_t(offset) && access->CanEncodeOffset(offset);
  }
  const SCInstDataShare* share = access->As<SCInstDataShare>();
  const uint32_t bytes = addend;
  if (HasConstantAddress(match) && !bytes) return false;
  if (!IsDsAddressFoldSafe(match, access, HasConstantAddress(match) ? nullptr : match.GetMatchedSrc(0, 0).opnd))
    return false;
  if (!access->HasTwoOffsets()) return share->offset0 + bytes < 65536;
  const uint32_t size = DsElementSizeLog2(access->opcode);
  return DsOffsetsFit((share->offset0 << size) + bytes, (share->offset1 << size) + bytes, size);
}

// ---- What an access masks or extends by itself

// The mask or the field has all bits that are stored.
bool StoresLowBits(const Match& match) {
  const SCInst* first = match.GetMatchedInst(0);
  const uint32_t bits = 8 * Access(match)->GetMemWriteBytes();
  if (first->opcode == V_BFE_I32) return (match.GetMatchedImm(0, 2) & 31) >= bits;
  return (match.GetMatchedImm(0, 1) & LowBits(bits)) == LowBits(bits);
}
// Bytes and halves that are loaded without their sign need no mask, and with another load no sign either.
bool LoadsLowBits(const Match& match) {
  const SCInst* load = match.GetMatchedInst(0);
  const uint32_t mask = match.GetMatchedImm(1, 1), loaded = LowBits(8 * load->GetMemReadBytes());
  const bool isSigned = load->opcode == BUFFER_LOAD_SBYTE || load->opcode == BUFFER_LOAD_SSHORT;
  return load->GetDst()->uses.size() <= 1 && (isSigned ? mask == loaded : (mask & loaded) == loaded);
}

// One of four dwords, chosen by a number: only that one is loaded.
bool CanLoadAtRoot(const Match& match, uint32_t first, uint32_t last) {
  const SCInst* root = match.GetMatchedInst(match.pattern->sourceCount - 1);
  for (uint32_t k = first; k <= last; ++k) {
    const SCInstMemBuf* load = match.GetMatchedInst(k)->As<SCInstMemBuf>();
    if (load->tfe || !CanLoadAt(load, root)) return false;
  }
  return true;
}
bool SelectsDword(const Match& match) {
  const SCInstMemBuf* first = match.GetMatchedInst(4)->As<SCInstMemBuf>();
  for (uint32_t k = 1; k < 4; ++k) {
    const SCInstMemBuf* load = match.GetMatchedInst(4 + k)->As<SCInstMemBuf>();
    if (load->immOffset != first->immOffset + 4 * k || load->glc != first->glc || load->slc != first->slc) return false;
  }
  return CanLoadAtRoot(match, 4, 7);
}

// What a load gives goes on into local memory, a dword for each lane in a row: it can write there by itself.
bool LoadsToLocalMemory(const Match& match) {
  const SCInst *load = match.GetMatchedInst(0), *store = Access(match);
  const SCTargetInfo* target = match.compiler->targetInfo;
  const SCInstMemBuf* from = load->As<SCInstMemBuf>();
  if (!target->AllowsBufferLoadToLds() || from->tfe || load->opcode == BUFFER_LOAD_FORMAT_D16_X ||
      load->GetDst()->uses.size() > 1 || !CanLoadAt(load, store))
    return false;
  if (target->LdsDestinationAddsBufferOffset() && store->As<SCInstDataShare>()->offset0 < from->immOffset) return false;
  return true;
}

// ---- Addresses of local memory

bool ShiftsLowWord(const Match& match) {
  const SCInst *merge = match.GetMatchedInst(0), *shift = match.GetMatchedInst(1);
  return (match.GetMatchedImm(1, 1) & 63) < 32 && merge->src(0).size == 4 && merge->src(1).size == 4 &&
         !shift->GetDst()->HasMoreOverlappingUsesThan(4, 4, 0);
}
bool AreDsAddresses(const SCOperand* value) {
  for (const SCUse& use : value->uses)
    if (!use.inst->IsDataShare() || use.srcIndex) return false;
  return true;
}
bool MultipliesAddress(const Match& match) {
  const SCInst *product = match.GetMatchedInst(0), *sum = match.GetMatchedInst(1);
  const bool isSigned = kPeepholeOpcodes[match.pattern->target(0).opcodes] == V_MAD_I32_I24;
  for (uint32_t i = 0; i < 2; ++i)
    if (!(isSigned ? FitsSignedBits(product, i, 24) : FitsUnsignedBits(product, i, 24))) return false;
  return AreDsAddresses(sum->GetDst());
}

// The memory that all groups share begins where the upper half of M0 says, and the lower half is its size. So `bytes`
// further on, M0 is larger by that many times 0xFFFF.
uint32_t BytesFurther(uint32_t addend) { return addend % 0xFFFF ? 0 : addend / 0xFFFF; }

// ---- Scalar loads

bool AddsRegisterAndConstant(const Match& match) {
  return match.compiler->targetInfo->ScalarLoadHasFeature(OffsetRegisterAndNumber);
}

// ---- Images. The level of detail is the address's last dword; level 0 needn't be named.

bool MayDropLevel(const Match& match) {
  const SCInstImage* image = Access(match)->As<SCInstImage>();
  const bool isLoad = image->opcode == IMAGE_LOAD_MIP;
  return !(image->imageFlags & SCInstImage::A16) && !(isLoad && match.compiler->IsSwitchOn(Switch::KeepMipZero));
}
bool HasLevelZero(const Match& match) {
  const SCSource& address = match.GetMatchedSrc(0, 0);
  const SCInst* merge = address.opnd->GetDefInst();
  if (!MayDropLevel(match) || !merge || merge->opcode != MERGE || merge->GetSrcCount() < 2) return false;
  const SCSource& level = merge->src(merge->GetSrcCount() - 1);
  return level.size == 4 && level.opnd->IsImm() && !level.opnd->immLow &&
         address.size > 4 && address.subloc + address.size == address.opnd->size;
}

// ---- Messages: a vertex, and the end of its strip, at once

SCInst* MessageBefore(const SCInst* message) {
  constexpr uint32_t kFarthest = 100;
  SCInst* inst = message->GetPrevInst();
  for (uint32_t steps = 0; inst && inst->opcode != S_SENDMSG; ++steps, inst = inst->GetPrevInst())
    if (steps == kFarthest || inst->MustStay()) return nullptr;
  return inst;
}
bool PatternEmitCutToEmitThenCut(const Match& match) {
  const SCInst *cut = match.GetMatchedInst(0), *emit = MessageBefore(cut);
  return emit && emit->opcode == S_SENDMSG && emit->GetSrc(0) == cut->GetSrc(0) && !emit->HasReaders() &&
         emit->As<SCInstScalarOppMisc>()->mode == msg::Emit &&
         emit->As<SCInstScalarOppMisc>()->stream == cut->As<SCInstScalarOppMisc>()->stream;
}

// ---- Stores to images

// A store converts halves by itself, and what they hold arrives the same. Whether the image holds integers, whose bits
// count, the program must have said.
bool StoresHalves(const Match& match) {
  const SCInstImage* store = Access(match)->As<SCInstImage>();
  const SCInst* data = match.GetMatchedInst(4);
  if (store->imageFlags & (SCInstImage::A16 | SCInstImage::D16) || store->signedTexels || store->unsignedTexels)
    return false;
  for (uint32_t k = 0; k < 4; ++k)
    if (data->src(k).size != 4 || match.GetMatchedSrc(k, 0).opnd->IsImm() ||
        DenormModeMeet(DenormSourcesKept, match.GetMatchedInst(k)->AsVectorAlu()->denormMode) < 0)
      return false;
  return match.compiler->targetInfo->HasD16ImageStore();
}
// Coordinates that come from halves of registers fit into one.
bool PatternCvtImageStoretoImageStoreA16(const Match& match) {
  for (uint32_t k = 0; k < 2; ++k) {
    const SCInst* move = match.GetMatchedInst(k);
    if (move->src(0).size != 2 || move->GetSrcExtend(0) != 1 || move->GetSrc(0)->IsImm()) return false;
  }
  return match.compiler->targetInfo->HasA16ImageAddresses() &&
         !(Access(match)->As<SCInstImage>()->imageFlags & SCInstImage::A16);
}

}  // namespace check

namespace fix {

void FoldOffset(const Match& match) {
  const SCInst* old = Access(match);
  SCInst* access = match.GetReplacementInst(match.pattern->targetCount - 1);
  const int64_t addend = Addend(match);
  if (SCInstMemBuf* buffer = access->As<SCInstMemBuf>()) {
    buffer->immOffset += addend;
    if (HasConstantAddress(match) && HasIndexAndOffset(old)) access->SetSrcImm(0, match.GetMatchedImm(0, 0));
  } else if (SCInstFlatBase* flat = access->As<SCInstFlatBase>()) {
    flat->immOffset += addend;
  } else {
    SCInstDataShare* share = access->As<SCInstDataShare>();
    const uint32_t elements = access->HasTwoOffsets() ? uint32_t(addend) >> DsElementSizeLog2(access->opcode) : addend;
    share->offset0 += elements;
    if (access->HasTwoOffsets()) share->offset1 += elements;
  }
}

void LoadToLocalMemory(const Match& match) {
  const uint32_t last = match.pattern->targetCount - 1;
  const SCInst* old = match.GetMatchedInst(0);
  SCInstUbufLoad* load = match.GetReplacementInst(last)->As<SCInstUbufLoad>();
  CopyAccessFields(old, load);
  load->lds = 1;
  const bool addsOffset = match.compiler->targetInfo->LdsDestinationAddsBufferOffset();
  match.GetReplacementInst(last - 1)
      ->SetSrcImm(1, Access(match)->As<SCInstDataShare>()->offset0 - (addsOffset ? load->immOffset : 0));
}

void LoadDword(const Match& match) {
  SCInstMemBuf* load = match.GetReplacementInst(2)->As<SCInstMemBuf>();
  const uint8_t idxen = load->idxen;
  CopyAccessFields(match.GetMatchedInst(4), load);
  load->idxen = idxen, load->offen = 1;
}

// Nor need it stand in a register, unless somebody else reads it.
void DropLevel(const Match& match) {
  const SCSource address = match.GetMatchedSrc(0, 0);
  SCInst *merge = address.opnd->GetDefInst(), *image = match.GetReplacementInst(0);
  image->SetSrcFull(0, address.opnd, address.subloc, address.size - 4);
  for (const SCUse& use : address.opnd->uses)
    if (use.inst != match.GetMatchedInst(0) &&
        use.inst->src(use.srcIndex).subloc + use.inst->src(use.srcIndex).size + 4 > address.opnd->size)
      return;
  match.GetMatchedInst(0)->SetSrcImm(0, 0);
  merge->RemoveSrc(merge->GetSrcCount() - 1);
  address.opnd->size -= 4;
}

void PatternEmitCutToEmitThenCut(const Match& match) {
  SCInst* both = match.GetReplacementInst(0);
  both->As<SCInstScalarOppMisc>()->mode = msg::EmitThenCut;
  check::MessageBefore(both)->Remove();
}

void PatternCvtImageStoretoImageStoreD16(const Match& match) {
  match.GetReplacementInst(match.pattern->targetCount - 1)->As<SCInstImage>()->imageFlags |= SCInstImage::D16;
}
void PatternCvtImageStoretoImageStoreD16Galvor(const Match& match) {
  for (uint32_t k = 0; k < 4; ++k) {   // what stands above a half doesn't count
    const SCSource half = match.GetMatchedSrc(k, 0);
    match.GetReplacementInst(k)->SetSrcFull(0, half.opnd, half.subloc, half.subloc % 4 ? 2 : 4,
                                            half.subloc % 4 ? 1 : 0);
  }
  PatternCvtImageStoretoImageStoreD16(match);
}
void PatternCvtImageStoretoImageStoreA16(const Match& match) {
  SCInst* address = match.GetReplacementInst(0);
  uint32_t selector = 0x05040100;
  for (uint32_t k = 0; k < 2; ++k) {
    const SCSource half = match.GetMatchedSrc(k, 0);
    if (half.subloc & 2) selector += 0x0202 << 16 * k;
    address->SetSrcFull(1 - k, half.opnd, half.subloc & ~3, 4);
  }
  address->SetSrcImm(2, selector);
  match.GetReplacementInst(1)->As<SCInstImage>()->imageFlags |= SCInstImage::A16;
}

}  // namespace fix

}  // namespace sc
