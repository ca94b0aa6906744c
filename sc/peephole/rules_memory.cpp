// Rules of accesses to memory: constants of the address move into the access, and what it masks or extends by itself needn't
// be done again.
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

}  // namespace fix

}  // namespace sc
