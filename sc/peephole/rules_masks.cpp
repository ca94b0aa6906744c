// Rules for masks, bit fields and shifts by constants, where one makes another needless.
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

uint32_t Imm(const Match& match, uint32_t k, uint32_t j = 1) { return match.GetMatchedImm(k, j); }
// Shifts of 32 bits and field extracts read five bits of a count. Masking here does the same, and
// keeps the C++ shifts below 32.
uint32_t Shift(const Match& match, uint32_t k, uint32_t j = 1) { return Imm(match, k, j) & 31; }

// The extract sK: where its field begins, how wide it is, as a mask at its place and moved to bit 0.
struct Field {
  uint32_t offset, width, low, mask;
  bool isSigned;
  // Width is at most 31, so `1u << width` can't overflow; width 0 gives empty masks. Offset 8 and
  // width 8 give low 0xFF and mask 0xFF00.
  Field(const Match& match, uint32_t k)
      : offset(Shift(match, k, 1)), width(Shift(match, k, 2)), low((1u << width) - 1), mask(low << offset),
        isSigned(match.GetMatchedInst(k)->opcode == V_BFE_I32) {}
  bool IsWhole() const { return offset + width <= 32; }   // else the register ends before it does
};

bool IsWithin(uint32_t bits, uint32_t mask) { return !(bits & ~mask); }

}  // namespace

namespace check {

// An insert takes each bit from one value, so the masks may not share a bit, where the or would
// mix both.
bool PatternAndAndOrToAndBfi(const Match& match) { return !(Imm(match, 0) & Imm(match, 1)); }
// Exact complements, such as 0xFFFF0000 and 0xFFFF, leave no bit to be cleared, so the insert
// needs no and beside it.
bool PatternAndAndOrToBfi(const Match& match) { return Imm(match, 0) == ~Imm(match, 1); }

bool PatternAndBfeToAnd(const Match& match) {
  const Field field(match, 1);
  const uint32_t mask = Imm(match, 0);
  // A signed field's top bit must be masked off too, or it would be copied upwards: with width 8,
  // the mask may reach 0x7F, not 0xFF.
  return !field.offset && IsWithin(mask, field.isSigned ? field.low >> 1 : field.low);
}
bool PatternAndBfeToBfe(const Match& match) { return IsWithin(Field(match, 1).mask, Imm(match, 0)); }
// No bit of the field survives the mask, so the extract gives 0, signed or not.
bool PatternAndBfeToMov(const Match& match) { return !(Field(match, 1).mask & Imm(match, 0)); }
// The insert reads its first value where its mask is set and its second where it is clear (next
// check). The and is needless if it keeps those bits.
bool PatternAndBfiToBfiL(const Match& match) { return IsWithin(Imm(match, 1, 0), Imm(match, 0)); }
bool PatternAndBfiToBfiR(const Match& match) { return IsWithin(~Imm(match, 1, 0), Imm(match, 0)); }

// What the and clears is shifted out anyway: ~0x00FFFFFF << 8 is 0.
bool PatternAndLshlToLshl(const Match& match) { return !(~Imm(match, 0) << Shift(match, 1)); }
bool PatternAndShrToShr(const Match& match) { return !(~Imm(match, 0) >> Shift(match, 1)); }
bool PatternAndShrToBfe(const Match& match) {
  uint32_t first, width;
  // The run of ones must begin where the shift puts bit 0. A width of 32 would be read as 0.
  return IsContiguousBitMask64(Imm(match, 0), &first, &width) && first == Shift(match, 1) && width < 32;
}

bool PatternBfeAndToAnd(const Match& match) {
  return IsWithin(Imm(match, match.pattern->sourceCount - 1), (1u << Shift(match, 0, 2)) - 1);
}
bool PatternBfeAndToBfe(const Match& match) {
  const Field field(match, 0);
  const uint32_t mask = Imm(match, 1);
  // A mask equal to the signed field removes just the copies of its sign, so an unsigned extract
  // does both. Past the register's end those copies would lie inside the field, hence IsWhole.
  return field.isSigned ? mask == field.low && field.IsWhole() : IsWithin(field.low, mask);
}
bool PatternBfeLshlToAnd(const Match& match) { return Field(match, 0).offset == Shift(match, 1); }
bool PatternBfeShrToBfe(const Match& match) {
  const Field field(match, 0);
  // At least one bit must be left, and with the field inside the register the new offset stays
  // below 32.
  return Shift(match, 1) < field.width && field.IsWhole();
}
bool PatternBfeToAnd(const Match& match) { return !Field(match, 0).offset; }

bool PatternBfiInvertMask(const Match& match) {
  const SCTargetInfo* target = match.compiler->targetInfo;
  // For example 0xFFFFFFC0 needs a literal word, its complement 63 doesn't. The first test also
  // keeps the rule from undoing its own result.
  return !target->IsInlineConstant32(Imm(match, 0, 0)) && target->IsInlineConstant32(~Imm(match, 0, 0));
}

// What the first operation sets or flips doesn't stay, or what it clears is cleared again.
bool PatternBitMaskAndMaskToAndMask(const Match& match) {
  const uint32_t first = Imm(match, 0), last = Imm(match, 1);
  const uint32_t opcode = match.GetMatchedInst(0)->opcode;
  // An and with 0xFFFF is needless before one with 0xFF; an or with 0xF0 is needless before an and
  // with 0x0F.
  return opcode == V_AND_B32 || opcode == S_AND_B32 ? IsWithin(last, first) : !(first & last);
}

// A byte or a half of a register can be read by itself.
static bool MovesPart(const Match& match, uint32_t bits) {
  const SCInst* inst = match.GetMatchedInst(0);
  const SCSource& value = match.GetMatchedSrc(0, 0);
  const SCTargetInfo* target = match.compiler->targetInfo;
  if (value.opnd->IsImm() || (bits != 8 && bits != 16) || value.size * 8u < bits) return false;
  if (!target->HasSubDwordFeature(1) && value.opnd->uses.size() <= 1 && inst->GetDst()->uses.size() > 1) return false;
  return value.opnd->IsVectorRegister() || target->HasSubDwordFeature(2);
}
bool PatternAndToMovSdwa(const Match& match) {
  const uint32_t mask = Imm(match, 0);
  return (mask == 0xFF || mask == 0xFFFF) && MovesPart(match, __builtin_popcount(mask));
}
bool PatternBfeToMovSdwa(const Match& match) {
  const Field field(match, 0);
  // Width is tested first because of the division. Offset 16 with width 8 is byte 2; offset 4
  // would straddle two bytes.
  return field.width && field.offset % field.width == 0 && match.GetMatchedSrc(0, 0).size == 4 &&
         MovesPart(match, field.width);
}

bool PatternAnd32Mov16ToAnd32(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  // Extend 1 fills with zeros. One such operand is enough to make the and's upper half zero.
  return inst->GetSrcExtend(0) == 1 || inst->GetSrcExtend(1) == 1;
}

// From 32 on, the result's lower word depends on the source's upper word alone.
bool PatternAshr64By32PlusToMergeWithUndefined(const Match& match) { return (Imm(match, 0) & 63) >= 32; }

// Bits that an or sets move through a shift of 64, as long as they stay in the lower word.
bool PatternVorMergeVlshlToMergeVlshlVorMerge(const Match& match) {
  const uint32_t shift = Imm(match, 2);
  // Shifted as 64 bits, so that lost bits show: 0xFF may move by 24, but not by 25.
  return shift < 32 && !(uint64_t(Imm(match, 0, 0)) << shift >> 32);
}

}  // namespace check

namespace fix {

void PatternAndLshlAndToLshlAnd(const Match& match) {
  match.GetReplacementInst(0)->SetSrcImm(1, Imm(match, 1));
  // The first mask moves along with the value: 0xFF, shifted by 4 and combined with 0xFFF0, gives
  // 0xFF0.
  match.GetReplacementInst(1)->SetSrcImm(1, Imm(match, 0) << Shift(match, 1) & Imm(match, 2));
}

void PatternAndShrToBfe(const Match& match) {
  const uint32_t mask = Imm(match, 0);
  match.GetReplacementInst(0)->SetSrcImm(2, __builtin_popcount(mask));
  // If the mask clears bit 31, even an arithmetic shift brings in zeros. Otherwise the rule's own
  // opcode stays.
  if (!(mask >> 31)) match.GetReplacementInst(0)->SetOpcode(V_BFE_U32);
}
void PatternBfeAndToBfe(const Match& match) { match.GetReplacementInst(0)->SetOpcode(V_BFE_U32); }
void PatternBfeShrToBfe(const Match& match) {
  const Field field(match, 0);
  // The field's end stays where it is: offset 8, width 16 and a shift by 4 give offset 12, width
  // 12.
  match.GetReplacementInst(0)->SetSrcImm(1, field.offset + Shift(match, 1));
  match.GetReplacementInst(0)->SetSrcImm(2, field.width - Shift(match, 1));
}

// Also with a mask of the same value beside it.
void PatternBfeToAnd(const Match& match) {
  const uint32_t other = match.pattern->sourceCount == 4 ? Imm(match, 2) : 0;
  match.GetReplacementInst(0)->SetSrcImm(1, Field(match, 0).mask | other);
}

// The complement swaps which value each bit comes from, so it holds only with the two values
// exchanged.
void PatternBfiInvertMask(const Match& match) { match.GetReplacementInst(0)->SetSrcImm(0, ~Imm(match, 0, 0)); }

// The result is the source's upper word with its sign above it, so both instructions read 4 bytes
// further on.
void PatternAshr64By32ToAshr32AndMerge(const Match& match) {
  SetSrcHigherBytes(match.GetReplacementInst(0), 0, 4);
  SetSrcHigherBytes(match.GetReplacementInst(1), 0, 4);
}
// By 63, both words are copies of the sign, so one shift of the upper word serves for both.
void PatternAshr64By63ToAshr32AndMerge(const Match& match) { SetSrcHigherBytes(match.GetReplacementInst(0), 0, 4); }

void PatternAndToMovSdwa(const Match& match) {
  const SCSource& value = match.GetMatchedSrc(0, 0);
  match.GetReplacementInst(0)->SetSrcFull(0, value.opnd, value.subloc, Imm(match, 0) == 0xFF ? 1 : 2, 1);
}
void PatternBfeToMovSdwa(const Match& match) {
  const Field field(match, 0);
  const SCSource& value = match.GetMatchedSrc(0, 0);
  // The check made both divisions exact: offset 16 and width 8 read one byte, 2 further on. Extend
  // is 1 for zeros, 2 for the sign.
  match.GetReplacementInst(0)->SetSrcFull(0, value.opnd, value.subloc + field.offset / 8, field.width / 8,
                                          1 + field.isSigned);
}
void PatternAshr64By32PlusToMergeWithUndefined(const Match& match) {
  PatternAshr64By32ToAshr32AndMerge(match);
  // The upper word is already one shift by 32, so a count of 40 leaves 8.
  match.GetReplacementInst(0)->SetSrcImm(1, Imm(match, 0) & 31);
}
void PatternVorMergeVlshlToMergeVlshlVorMerge(const Match& match) {
  // The or now follows the shift, so its constant is shifted beforehand; the check ensured that no
  // bit is lost.
  match.GetReplacementInst(2)->SetSrcImm(0, Imm(match, 0, 0) << Imm(match, 2));
}

}  // namespace fix

}  // namespace sc
