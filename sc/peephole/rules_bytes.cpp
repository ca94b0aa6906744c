// Rules whose result consists of whole bytes of at most two values: one V_PERM_B32 does it.
//
// The matched instructions are followed byte by byte. What a byte of a value is, is said in the selector's own words:
// which byte of the new instruction's sources, or a constant.
#include <algorithm>

#include "sc/peephole/operations.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

// 0 to 3: that byte of source 1; 4 to 7: of source 0; 8 to 11: the sign of bytes 1, 3, 5, 7 in all bits.
constexpr uint8_t kZeros = 12, kOnes = 13, kUnknown = 255;

// One code per byte, the lowest byte first. A value of 4 bytes leaves the upper four unknown.
struct Bytes {
  uint8_t at[8];
  uint8_t& operator[](uint32_t i) { return at[i]; }
};

// Only odd bytes have a sign code: 5 gives 10, while 4 gives kUnknown. A constant or a sign is its
// own sign.
uint8_t SignOf(uint8_t byte) {
  if (byte == kZeros || byte == kOnes || (byte >= 8 && byte < 12)) return byte;
  return byte < 8 && byte % 2 ? 8 + byte / 2 : kUnknown;
}

// Walks from the root back through the matched instructions: Result asks Source for each operand,
// and Source asks Result again where a matched instruction defines it. A byte that can't be
// followed becomes kUnknown, which spreads unless a mask removes it.
class ByteTracer {
 public:
  // The last target's sources must be of the kind Matched, as `index` and `position` are looked up
  // among the matched instructions. For a move, operand(0) stays null.
  explicit ByteTracer(const Match& match) : match_(match) {
    const PeepholePattern& pattern = *match.pattern;
    const PeepholeInst& target = pattern.target(pattern.targetCount - 1);
    const bool isMove = target.operandCount == 1;   // of the selector's source 1
    for (uint32_t j = isMove; j < 2; ++j) {
      const PeepholeOperand& operand = kPeepholeOperands[target.operands + (isMove ? 0 : j)];
      const SCSource& source = match.GetMatchedSrc(operand.index, operand.position);
      operands_[j] = source.opnd;
      dwords_[j] = source.subloc / 4 + (!j && source.size == 8);   // the upper half of 8 bytes is source 0
    }
  }

  bool FindSelector(uint32_t* selector) const {
    // The root is the last source instruction. Codes 0, 1, 2, 3 give 0x03020100. The selector is
    // written even on failure, so it counts only if the result is true.
    Bytes bytes = Result(match_.GetMatchedInst(match_.pattern->sourceCount - 1));
    *selector = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t(bytes[3]) << 24;
    return std::find(bytes.at, bytes.at + 4, kUnknown) == bytes.at + 4;
  }
  const SCOperand* operand(uint32_t j) const { return operands_[j]; }
  uint32_t dword(uint32_t j) const { return dwords_[j]; }

 private:
  Bytes Source(const SCInst* inst, uint32_t i) const {
    const SCSource& source = inst->src(i);
    const SCOperand* operand = source.opnd;
    Bytes bytes;
    std::fill_n(bytes.at, 8, kUnknown);
    // A modifier changes the sign bit, so the bytes are no longer plain copies.
    if (inst->GetSrcNeg(i) || inst->GetSrcAbs(i)) return bytes;
    const auto isMatched = [&](const SCInst* definition) {
      for (uint32_t k = 0; k < match_.pattern->sourceCount; ++k)
        if (match_.GetMatchedInst(k) == definition) return true;
      return false;
    };
    const SCInst* definition = operand->GetDefInst();
    const bool isInner = definition && isMatched(definition);
    Bytes inner;
    if (isInner) inner = Result(definition);
    for (uint32_t k = 0; k < std::min<uint32_t>(source.size, 8); ++k) {
      const uint32_t at = source.subloc + k;
      if (operand->IsImm()) {
        // Of 0x00FF1234 the upper bytes need no source, being kZeros and kOnes. 0x34 and 0x12 can
        // be had only if this very operand is a source of the new instruction.
        const uint8_t value = at < 8 ? operand->imm >> 8 * at : 0;
        bytes[k] = value == 0 ? kZeros : value == 0xFF ? kOnes : kUnknown;
        for (uint32_t j = 0; j < 2 && bytes[k] == kUnknown; ++j)
          if (operand == operands_[j] && at < 4) bytes[k] = at + 4 * !j;
      } else if (isInner) {
        bytes[k] = at < 8 ? inner[at] : kUnknown;
      } else {
        // Only the chosen 4 bytes of an operand are within reach: with dword 1 as source 0, byte 6
        // becomes code 6, and byte 2 stays unknown. If both sources are the same dword, source 1
        // wins.
        for (uint32_t j = 0; j < 2; ++j)
          if (operand == operands_[j] && at / 4 == dwords_[j]) bytes[k] = at % 4 + 4 * !j;
      }
    }
    // A narrow read is known above its size only when extended with zeros. Sign extension isn't
    // followed.
    if (source.size < 4)
      std::fill(bytes.at + source.size, bytes.at + 4, inst->GetSrcExtend(i) == 1 ? kZeros : kUnknown);
    return bytes;
  }

  // Opcodes without a case leave all bytes unknown, and so do cases that break early. That refuses
  // the match and is never wrong.
  Bytes Result(const SCInst* inst) const {
    Bytes result;
    std::fill_n(result.at, 8, kUnknown);
    // The bytes from `first` on; behind the last one, zeros.
    const auto shift = [&](Bytes bytes, int32_t first, int32_t count) {
      // A left shift has a negative `first`: by 16 bits it is -2, so bytes 0 and 1 become zeros
      // and 2 and 3 take the old 0 and 1.
      for (int32_t k = 0; k < count; ++k) result[k] = k + first >= 0 && k + first < count ? bytes[k + first] : kZeros;
    };
    // The 1 for a source that isn't constant fails the tests for whole bytes below. It would pass
    // as a count of bytes, hence the separate IsImm() test for V_ALIGNBYTE_B32.
    const auto constant = [inst](uint32_t i) { return inst->GetSrc(i)->IsImm() ? inst->GetSrc(i)->immLow : 1; };
    switch (inst->opcode) {
      case V_AND_B32: case S_AND_B32: case V_OR_B32: case S_OR_B32: {
        const bool isAnd = inst->opcode == V_AND_B32 || inst->opcode == S_AND_B32;
        const uint8_t neutral = isAnd ? kOnes : kZeros, absorbing = isAnd ? kZeros : kOnes;
        Bytes a = Source(inst, 0), b = Source(inst, 1);
        // An absorbing byte decides even against an unknown one: x & 0xFFFF has zeros on top
        // whatever x holds there.
        for (uint32_t k = 0; k < 4; ++k)
          result[k] = a[k] == absorbing || b[k] == absorbing ? absorbing
                      : a[k] == neutral                      ? b[k]
                      : b[k] == neutral                      ? a[k]
                                                             : kUnknown;
        break;
      }
      case V_BFI_B32: {
        Bytes mask = Source(inst, 0), a = Source(inst, 1), b = Source(inst, 2);
        // A mask byte that mixes bits of both values has no code.
        for (uint32_t k = 0; k < 4; ++k) result[k] = mask[k] == kOnes ? a[k] : mask[k] == kZeros ? b[k] : kUnknown;
        break;
      }
      case V_LSHL_B32: case S_LSHL_B32:
        if (constant(1) % 8 == 0) shift(Source(inst, 0), -int32_t(constant(1) % 32 / 8), 4);
        break;
      case V_LSHR_B32: case S_LSHR_B32:
        if (constant(1) % 8 == 0) shift(Source(inst, 0), constant(1) % 32 / 8, 4);
        break;
      case V_LSHR_B64: case S_LSHR_B64:
        if (constant(1) % 8 == 0) shift(Source(inst, 0), constant(1) % 64 / 8, 8);
        break;
      case V_ALIGNBIT_B32: case V_ALIGNBYTE_B32: {
        const bool isBit = inst->opcode == V_ALIGNBIT_B32;
        if (!inst->GetSrc(2)->IsImm() || (isBit && constant(2) % 8)) break;
        Bytes pair = Source(inst, 1), high = Source(inst, 0);
        std::copy_n(high.at, 4, pair.at + 4);
        // Source 1 is the low half of the pair. A distance of 16 bits takes bytes 2 to 5, two from
        // each source.
        std::copy_n(pair.at + (isBit ? constant(2) / 8 : constant(2)) % 4, 4, result.at);
        break;
      }
      // Two halves, side by side.
      case V_PACK_B32_F16: case V_CVT_PK_U16_U32: case V_PK_ADD_U16: {
        // Unless denormals are kept, the pack may change the bits of a half, and it is no copy of
        // bytes.
        if (inst->opcode == V_PACK_B32_F16 && !DenormModeAllows(DenormKeepAll, inst->AsVectorAlu()->denormMode)) break;
        const auto isZero = [inst](uint32_t i) { return inst->GetSrc(i)->IsImm() && !inst->GetSrc(i)->imm; };
        if (inst->opcode == V_PK_ADD_U16 && !(isZero(2) && isZero(3))) break;
        for (uint32_t half = 0; half < 2; ++half) {
          Bytes source = Source(inst, half);
          // Above 0xFFFF the result would be 0xFFFF instead of the low half, so both upper bytes
          // must be known zeros.
          if (inst->opcode == V_CVT_PK_U16_U32 && (source[2] != kZeros || source[3] != kZeros))
            return result;  // it clamps
          std::copy_n(source.at, 2, result.at + 2 * half);
        }
        break;
      }
      case V_PERM_B32: {
        if (!inst->GetSrc(2)->IsImm()) break;
        Bytes pair = Source(inst, 1), high = Source(inst, 0);
        std::copy_n(high.at, 4, pair.at + 4);
        for (uint32_t k = 0; k < 4; ++k) {
          const uint8_t code = constant(2) >> 8 * k;
          // The old selector's codes are looked up in what its sources hold, which yields codes
          // for the new sources. Code 9 asks for the sign of byte 3 of the pair.
          result[k] = code < 8     ? pair[code]
                      : code < 12  ? SignOf(pair[2 * (code - 8) + 1])
                      : code == 12 ? kZeros
                                   : kOnes;
        }
        break;
      }
    }
    return result;
  }

  const Match& match_;
  const SCOperand* operands_[2] = {};
  uint32_t dwords_[2] = {};
};

}  // namespace

namespace check {

// What scalar registers alone hold is better left to the scalar unit, if it has all these instructions.
static bool IsScalarWork(const Match& match, const ByteTracer& tracer) {
  // One vector instruction without a scalar equivalent is enough to keep the rule. Both operands
  // are read below, so this isn't for targets that are moves.
  for (uint32_t k = 0; k < match.pattern->sourceCount; ++k) {
    const SCInst* inst = match.GetMatchedInst(k);
    if (!inst->IsScalar() && inst->row().scalarEquivalent == NONE) return false;
  }
  return tracer.operand(0)->IsScalarRegister() && tracer.operand(1)->IsScalarRegister();
}
bool SelectsBytes(const Match& match) {
  const ByteTracer tracer(match);
  uint32_t selector;
  return !IsScalarWork(match, tracer) && tracer.FindSelector(&selector);
}

// Where a register is read in part, all of it may be read as well.
bool PatternPermPartialReadToPerm(const Match& match) {
  // Without the demand for a partial read, a perm that SelectBytes has already widened would match
  // again and again.
  const SCInst* perm = match.GetMatchedInst(0);
  const auto isPart = [perm](uint32_t i) { return !perm->GetSrc(i)->IsImm() && perm->src(i).size < 4; };
  return (isPart(0) || isPart(1)) && SelectsBytes(match);
}

// 1 for a negated source, 2 for a magnitude, 3 for both; one way for all halves that have any.
static uint32_t ModifierOf(const SCInst* pack, uint32_t i) { return pack->GetSrcNeg(i) | pack->GetSrcAbs(i) << 1; }
bool PatternPackToBitwise(const Match& match) {
  // The halves must lie side by side in one value, in order, since a single bitwise instruction on
  // those 4 bytes takes the pack's place. It can do only one thing to signs, hence the equal
  // modifiers.
  const SCInst* pack = match.GetMatchedInst(0);
  const uint32_t low = ModifierOf(pack, 0), high = ModifierOf(pack, 1);
  return (low | high) && (!low || !high || low == high) && IsUpperHalfOfSameValue(pack, 0, pack, 1) &&
         DenormModeAllows(DenormKeepAll, pack->AsVectorAlu()->denormMode);
}

constexpr uint32_t kAllInOrder = 0x03020100;
// A move's operand counts as source 1, so codes 0 to 3 in order mean an unchanged copy.
bool MovesBytes(const Match& match) {
  uint32_t selector;
  return ByteTracer(match).FindSelector(&selector) && selector == kAllInOrder;
}

// A half of the pair, twice.
bool RepeatsHalf(uint32_t selector, uint32_t half) {
  // Bit 2, which tells the two sources apart, is ignored: for half 1, 0x03020302 and 0x07060706
  // both pass. Signs and constants have bit 3 and fail.
  for (uint32_t k = 0; k < 4; ++k)
    if ((selector >> 8 * k & 0xFB) != 2 * half + k % 2) return false;
  return true;
}

}  // namespace check

namespace fix {

// Traces again, as the check keeps nothing. The result isn't tested, so SelectsBytes must have
// held for this match.
void SelectBytes(const Match& match) {
  const ByteTracer tracer(match);
  uint32_t selector;
  tracer.FindSelector(&selector);
  SCInst* perm = match.GetReplacementInst(0);
  // The selector counts bytes from the start of a dword, so each register is read as that whole
  // dword. Constants stay as they are.
  for (uint32_t j = 0; j < 2; ++j)
    if (!perm->GetSrc(j)->IsImm()) perm->SetSrcFull(j, perm->GetSrc(j), 4 * tracer.dword(j), 4);
  perm->SetSrcImm(2, selector);
}

void MoveBytes(const Match& match) {
  const ByteTracer tracer(match);
  SCInst* move = match.GetReplacementInst(0);
  move->SetSrcFull(0, move->GetSrc(0), 4 * tracer.dword(1), 4);
}

// Signs are bits: they change, go or are set.
void PatternPackToBitwise(const Match& match) {
  const SCInst* pack = match.GetMatchedInst(0);
  SCInst* inst = match.GetReplacementInst(0);
  // The check made sure that two modifiers are equal, so `low | high` is the one in use. A half
  // without any keeps its sign, as its bit isn't in `signs`.
  const uint32_t low = check::ModifierOf(pack, 0), high = check::ModifierOf(pack, 1), modifier = low | high;
  const uint32_t signs = (low ? 0x8000 : 0) | (high ? 0x80000000 : 0);
  const SCSource half = pack->src(0);
  inst->SetSrcFull(1, half.opnd, half.subloc, 4);
  inst->SetSrcNeg(1, false), inst->SetSrcAbs(1, false);
  // Magnitudes of both halves give an AND with 0x7FFF7FFF, negated magnitudes an OR with
  // 0x80008000. For plain negation the opcode stays the one that the rule gave.
  inst->SetSrcImm(0, modifier == 2 ? ~signs : signs);
  if (modifier > 1) inst->SetOpcode(modifier == 2 ? V_AND_B32 : V_OR_B32);
}

}  // namespace fix

}  // namespace sc
