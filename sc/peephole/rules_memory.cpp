// Rules of accesses to memory: constants of the address move into the access, and what it masks or extends by itself
// needn't be done again.
#include "sc/analysis/data_share.h"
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

bool FoldsOffset(const Match& match) {
  const SCInst* access = Access(match);
  const int64_t addend = Addend(match);
  // A private array may move to registers, of which none has a negative number.
  if (IsPrivate(access) && !HasConstantAddress(match) &&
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

static uint32_t LowBits(uint32_t n) { return n < 32 ? (1u << n) - 1 : ~0u; }

// The mask or the field has all bits that are stored.
bool StoresLowBits(const Match& match) {
  const SCInst* first = match.GetMatchedInst(0);
  const uint32_t bits = 8 * Access(match)->GetMemWriteBytes();
  if (first->opcode == V_BFE_I32) return (match.GetMatchedImm(0, 2) & 31) >= bits;
  return (match.GetMatchedImm(0, 1) & LowBits(bits)) == LowBits(bits);
}
bool PatternVMovBuffStoreShortToBufStoreShortD16Hi(const Match& match) {
  const SCSource& half = match.GetMatchedSrc(0, 0);
  return !half.opnd->IsImm() && half.size == 2 && half.subloc % 4 == 2;
}
// Bytes and halves that are loaded without their sign need no mask, and with another load no sign either.
bool LoadsLowBits(const Match& match) {
  const SCInst* load = match.GetMatchedInst(0);
  const uint32_t mask = match.GetMatchedImm(1, 1), loaded = LowBits(8 * load->GetMemReadBytes());
  const bool isSigned = load->opcode == BUFFER_LOAD_SBYTE || load->opcode == BUFFER_LOAD_SSHORT;
  return load->GetDst()->uses.size() <= 1 && (isSigned ? mask == loaded : (mask & loaded) == loaded);
}
// What is put beside a loaded byte or half begins where that ends.
bool JoinsLoaded(const Match& match) {
  const uint32_t bits = 8 * match.GetMatchedInst(0)->GetMemReadBytes();
  return (match.GetMatchedImm(1, 1) & 31) == bits && uint32_t(match.GetMatchedImm(2, 0)) == LowBits(bits);
}

// ---- Addresses of local memory

bool ShiftsLowWord(const Match& match) {
  const SCInst *merge = match.GetMatchedInst(0), *shift = match.GetMatchedInst(1);
  return (match.GetMatchedImm(1, 1) & 63) < 32 && merge->src(0).size == 4 && merge->src(1).size == 4 &&
         !shift->GetDst()->HasMoreOverlappingUsesThan(4, 4, 0);
}
static bool AreDsAddresses(const SCOperand* value) {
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
bool AddsToAddress(const Match& match) {
  return FitsUnsignedBits(match.GetMatchedInst(0), match.GetMatchedSrcIndex(0, 0), 24) &&
         AreDsAddresses(match.GetMatchedInst(0)->GetDst());
}

// ---- Scalar loads

bool PatternFoldOffsetSLoad64Imm(const Match& match) {
  const uint64_t sum = match.GetMatchedImm(0, 1) + uint32_t(match.GetMatchedImm(1, 1));
  return match.compiler->targetInfo->IsLegalScalarMemOffset(sum) && sum <= INT32_MAX;
}

// ---- Sums of 64 bits, so that constants come last

bool PatternFoldAndAddMergeLshlAddOffset(const Match& match) {
  const uint32_t shift = match.GetMatchedImm(2, 1) & 63;
  return shift < 31 && ProducesUnsignedBits(match.GetMatchedInst(0), 31 - shift) &&
         FitsUnsignedBits(match.GetMatchedInst(0), match.GetMatchedSrcIndex(0, 0), 31 - shift);
}
bool PatternFoldAndMergeAdd64Add64ImmtoAdd64ImmAdd64(const Match& match) { return match.GetMatchedImm(0, 1) >= 4096; }

}  // namespace check

namespace fix {

void FoldsOffset(const Match& match) {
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

void PatternVMovBuffStoreShortToBufStoreShortD16Hi(const Match& match) {
  const SCSource& half = match.GetMatchedSrc(0, 0);
  match.GetReplacementInst(0)->SetSrcFull(2, half.opnd, half.subloc & ~3, 4);
}
void PatternFoldOffsetSLoad64Imm(const Match& match) {
  match.GetReplacementInst(0)->SetSrcImm(1, match.GetMatchedImm(0, 1) + match.GetMatchedImm(1, 1));
}
void PatternFoldAndAddMergeLshlAddOffset(const Match& match) {
  match.GetReplacementInst(3)->SetSrcImm64(1, match.GetMatchedImm(0, 1) << (match.GetMatchedImm(2, 1) & 63));
}

}  // namespace fix

}  // namespace sc
