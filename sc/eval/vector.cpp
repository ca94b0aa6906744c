// One lane of the vector unit: source modifiers, then integers here or floats in vector_float.cpp.
#include <algorithm>

#include "sc/eval/vector.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

// The two bits are an offset from RoundNearestEven, so the enumerators must follow it in the order
// of the mode's encoding. Halves and doubles share one setting.
void SCFloatModes::SetRounding(uint32_t single, uint32_t others) {
  f32.round = RoundNearestEven + (single & 3);
  f16.round = f64.round = RoundNearestEven + (others & 3);
}

// Bit 0 keeps denormal operands and bit 1 denormal results; a clear bit flushes them. 2 thus
// flushes operands and keeps results.
void SCFloatModes::SetDenormals(uint32_t single, uint32_t others) {
  f32.denormIn = single & 1, f32.denormOut = single >> 1 & 1;
  f16.denormIn = f64.denormIn = others & 1, f16.denormOut = f64.denormOut = others >> 1 & 1;
}

// Has to follow SetDenormals, which would overwrite what is forced on the halves here.
void SCFloatModes::AdaptTo(const SCTargetInfo* target) {
  minMaxFlushes = target->MinMaxHonoursDenormalMode();
  if (!target->HasF16DenormControl()) f16.denormIn = f16.denormOut = true;
  // Sends fused halves through single floats in EvaluateFloat, and lets approximations of halves
  // keep their denormals.
  widensHalves = target->Lacks16BitSupport();
  // Without the clamping opcode, EvaluateFloat works out the plain approximation and bounds its
  // result afterwards.
  boundsBehind = !target->HasHardwareOpcode(V_RSQ_CLAMP_F32, false);
}

namespace {

// Reversed opcodes, and subtractions of floats, are others with sources exchanged or negated.
void Unify(SCOperation* o) {
  // The modifier bits must move with their sources, or a negation would land on the other operand.
  auto reversedOf = [o](uint32_t opcode) {
    o->opcode = opcode;
    std::swap(o->src[0], o->src[1]);
    // Swaps bits 0 and 1 and keeps the rest, so the third source's modifier stays: 0b101 becomes
    // 0b110.
    auto exchange = [](uint8_t mask) { return uint8_t((mask & ~3) | (mask & 1) << 1 | (mask >> 1 & 1)); };
    o->neg = exchange(o->neg), o->abs = exchange(o->abs);
  };
  // `source` is a mask, 1 for the first source and 2 for the second. The exclusive or lets a
  // negation that is already there cancel: x - (-y) becomes x + y. Since abs is applied before
  // neg, x - |y| comes out right as well.
  auto negates = [o](uint32_t opcode, uint8_t source) { o->opcode = opcode, o->neg ^= source; };
  switch (o->opcode) {
    // The three shifts of each kind are mapped by distance, so the reversed opcodes and the plain
    // ones must be listed in the same order without gaps.
    case V_ASHRREV_I16:
    case V_ASHRREV_I32:
    case V_ASHRREV_I64: return reversedOf(o->opcode - V_ASHRREV_I16 + V_ASHR_I16);
    case V_LSHLREV_B16:
    case V_LSHLREV_B32:
    case V_LSHLREV_B64: return reversedOf(o->opcode - V_LSHLREV_B16 + V_LSHL_B16);
    case V_LSHRREV_B16:
    case V_LSHRREV_B32:
    case V_LSHRREV_B64: return reversedOf(o->opcode - V_LSHRREV_B16 + V_LSHR_B16);
    case V_SUBBREV_CO_U32: return reversedOf(V_SUBB_CO_U32);
    case V_SUBREV_CO_U32: return reversedOf(V_SUB_CO_U32);
    case V_SUBREV_U32: return reversedOf(V_SUB_U32);
    case V_SUBREV_U16: return reversedOf(V_SUB_U16);
    case V_SUBREV_F16: return negates(V_ADD_F16, 1);
    case V_SUBREV_F32: return negates(V_ADD_F32, 1);
    case V_SUB_F16: return negates(V_ADD_F16, 2);
    case V_SUB_F32: return negates(V_ADD_F32, 2);
    // Just the opcode changes, so the sources must already stand as factor, factor, addend.
    case V_MAC_F32: case V_MADAK_F32: case V_MADMK_F32: o->opcode = V_MAD_F32; return;
    case V_MAC_F16: case V_MADAK_F16: case V_MADMK_F16: o->opcode = V_MAD_F16; return;
    case V_MAC_LEGACY_F32: o->opcode = V_MAD_LEGACY_F32; return;
  }
}

void ApplySourceModifiers(SCOperation* o) {
  // The sizes come from the opcode as it is now; Unify has to run first where it is used at all.
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(o->opcode);
  if (row.srcSize[0] == 2 && !row.packed16)                  // what stands above a half isn't read
    for (uint32_t i = 0; i < 3; ++i)
      if (row.srcSize[i] == 2) o->src[i] &= 0xFFFF;
  // Halves are cut before this return, so that operations without modifiers get them cut too.
  if (!(o->neg | o->abs)) return;
  for (uint32_t i = 0; i < 3; ++i) {
    uint32_t bytes = row.srcSize[i];
    // Sources of other sizes have no sign bit here and pass unchanged.
    if (bytes != 2 && bytes != 4 && bytes != 8) continue;
    uint64_t sign = uint64_t(1) << (8 * bytes - 1);
    // The order matters: abs clears the sign before neg flips it, so both together give -|x|. For
    // 0xBF800000 that is 0x3F800000 and then 0xBF800000 again.
    if (o->abs >> i & 1) o->src[i] &= ~sign;
    if (o->neg >> i & 1) o->src[i] ^= sign;
  }
}

// Brings bit 23 to the sign's place and back: 0xFFFFFF is -1. The top eight bits of x are ignored.
int32_t Signed24(uint32_t x) { return int32_t(x << 8) >> 8; }
uint32_t Byte(uint64_t x, uint32_t i) { return x >> (8 * i) & 255; }

// The larger of the pair's minimum and of c capped by the pair's maximum: for 5, 1, 3 that is
// max(1, min(5, 3)) = 3.
template <class T>
T Median(T a, T b, T c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// The sum of the differences of four bytes; those where b is 0 may be left out.
uint32_t ByteDifferences(uint32_t a, uint32_t b, bool masked) {
  // At most 4 * 255 = 1020, so the sum itself can't overflow.
  uint32_t sum = 0;
  for (uint32_t i = 0; i < 4; ++i)
    if (!masked || Byte(b, i)) sum += abs(int32_t(Byte(a, i)) - int32_t(Byte(b, i)));
  return sum;
}

// Selectors 0 to 3 take bytes of b and 4 to 7 bytes of a. 8 to 11 spread the top bit of bytes 1,
// 3, 5 and 7 over a whole byte, 12 gives 0 and all above it 255. Selector 9 thus repeats the sign
// of b's upper half.
uint32_t PermutedByte(uint32_t a, uint32_t b, uint32_t selector) {
  uint64_t bytes = uint64_t(a) << 32 | b;
  if (selector < 8) return Byte(bytes, selector);
  if (selector < 12) return Byte(bytes, 2 * (selector - 8) + 1) & 128 ? 255 : 0;
  return selector == 12 ? 0 : 255;
}

// Returns false for an opcode it has no case for, with the result untouched; EvaluateVector then
// tries the floats.
bool EvaluateInteger(const SCOperation& o, SCValue* result) {
  // The same sources in the widths and signs the cases need. Choosing the right name decides how a
  // value is extended, compared and shifted.
  const uint64_t a64 = o.src[0], b64 = o.src[1], c64 = o.src[2];
  const uint32_t a = a64, b = b64, c = c64;
  const int32_t sa = a, sb = b, sc = c;
  const uint16_t ha = a, hb = b, hc = c;
  const int16_t sha = a, shb = b, shc = c;
  auto plain = [result](uint64_t value) { return result->bits = value, true; };
  auto word = [result](uint32_t value) { return result->bits = value, true; };
  auto half = [result](uint32_t value) { return result->bits = uint16_t(value), true; };
  // Held in the result's range when the instruction clamps.
  auto held = [&](int64_t value, int64_t least, int64_t most, uint64_t mask) {
    // Works on the exact value: without the clamp the mask wraps it, with the clamp it stops at
    // the bound.
    if (o.clamp) value = std::min(std::max(value, least), most);
    return result->bits = uint64_t(value) & mask, true;
  };
  // 3 - 5 arrives as -2 and becomes 0xFFFFFFFE, or 0 when clamped. That's why callers widen before
  // they add or subtract.
  auto unsigned32 = [&](int64_t value) { return held(value, 0, 0xFFFFFFFF, 0xFFFFFFFF); };
  auto signed32 = [&](int64_t value) { return held(value, INT32_MIN, INT32_MAX, 0xFFFFFFFF); };
  auto unsigned16 = [&](int64_t value) { return held(value, 0, 0xFFFF, 0xFFFF); };
  auto signed16 = [&](int64_t value) { return held(value, INT16_MIN, INT16_MAX, 0xFFFF); };
  // The scalar opcodes used here leave cond alone, so it stays as EvaluateVector cleared it.
  auto viaScalar = [&](uint32_t opcode) { return EvaluateScalar(opcode, a64, b64, false, result); };

  switch (o.opcode) {
    // ---- Sums
    case V_ADD3_U32: return word(a + b + c);
    // o.lane is the carry coming in. The sum is widened for cond, since with a carry the test a +
    // b < a of the case below wouldn't do.
    case V_ADDC_CO_U32: return result->cond = uint64_t(a) + b + o.lane > 0xFFFFFFFF, word(a + b + o.lane);
    // cond is the carry even when the clamp changes the bits: 0xFFFFFFFF + 1 sets it and gives 0,
    // or 0xFFFFFFFF when clamped.
    case V_ADD_CO_U32: return result->cond = a + b < a, unsigned32(int64_t(a) + b);
    case V_ADD_U32: return unsigned32(int64_t(a) + b);
    case V_ADD_CO_U64: return result->cond = a64 + b64 < a64, plain(a64 + b64);
    case V_SUBB_CO_U32: return result->cond = uint64_t(b) + o.lane > a, word(a - b - o.lane);
    case V_SUB_CO_U32: return result->cond = a < b, unsigned32(int64_t(a) - b);
    case V_SUB_U32: return unsigned32(int64_t(a) - b);
    case V_SUB_CO_U64: return result->cond = a64 < b64, plain(a64 - b64);
    // Halves are promoted to int, so the sum is exact: 32767 + 1 gives 0x8000, or 0x7FFF when
    // clamped.
    case V_ADD_I16: return signed16(sha + shb);
    case V_SUB_I16: return signed16(sha - shb);
    case V_ADD_U16: return unsigned16(ha + hb);
    case V_SUB_U16: return unsigned16(ha - hb);
    case V_ADD_I32: return signed32(int64_t(sa) + sb);
    case V_SUB_I32: return signed32(int64_t(sa) - sb);
    case V_XAD_U32: return word((a ^ b) + c);
    case V_ADD_LSHL_U32: return word((a + b) << (c & 31));
    case V_LSHL_ADD_U32: return word((a << (b & 31)) + c);

    // ---- Logic
    case V_AND_B32: return word(a & b);
    case V_AND_OR_B32: return word((a & b) | c);
    // a is the mask: where it is set the bit comes from b, elsewhere from c.
    case V_BFI_B32: return word((a & b) | (~a & c));
    case V_NOT_B32: return word(~a);
    case V_OR3_B32: return word(a | b | c);
    case V_OR_B32: return word(a | b);
    case V_XOR_B32: return word(a ^ b);
    case V_LSHL_OR_B32: return word((a << (b & 31)) | c);
    case V_CNDMASK_B32: return word(o.lane ? b : a);

    // ---- Shifts and fields
    case V_ALIGNBIT_B32: return word((uint64_t(a) << 32 | b) >> (c & 31));
    // a is the upper word of the pair; the shift stays below 32, so the result spans at most both
    // words.
    case V_ALIGNBYTE_B32: return word((uint64_t(a) << 32 | b) >> (8 * (c & 3)));
    case V_LSHL_B16: return half(ha << (b & 15));
    case V_LSHL_B32: return word(a << (b & 31));
    case V_LSHL_B64: return plain(a64 << (b & 63));
    case V_LSHR_B16: return half(ha >> (b & 15));
    case V_LSHR_B32: return word(a >> (b & 31));
    case V_LSHR_B64: return plain(a64 >> (b & 63));
    case V_ASHR_I16: return half(sha >> (b & 15));
    case V_ASHR_I32: return word(sa >> (b & 31));
    case V_ASHR_I64: return plain(int64_t(a64) >> (b & 63));
    case V_BFE_I32: case V_BFE_U32: {
      SCValue field;
      // The scalar form wants offset and width in one word: b = 8 and c = 4 become 0x40008. A
      // value of its own takes the result, because the scalar opcode sets cond and this one must
      // not.
      EvaluateScalar(o.opcode == V_BFE_I32 ? S_BFE_I32 : S_BFE_U32, a, (b & 31) | (c & 31) << 16, false, &field);
      return word(field.bits);
    }
    case V_BFM_B32: return word(((1u << (a & 31)) - 1) << (b & 31));
    case V_BFREV_B32: return viaScalar(S_BREV_B32);
    case V_FFBH_I32: return viaScalar(S_FLBIT_I32);
    case V_FFBH_I64: return viaScalar(S_FLBIT_I32_I64);
    case V_FFBH_U32: return viaScalar(S_FLBIT_I32_B32);
    case V_FFBH_U64: return viaScalar(S_FLBIT_I32_B64);
    case V_FFBL_B32: return viaScalar(S_FF1_I32_B32);
    case V_FFBL_B64: return viaScalar(S_FF1_I32_B64);
    case V_BCNT_ADD_B32: return word(__builtin_popcount(a) + b);

    // ---- Bytes
    case V_PERM_B32: case V_LERP_U8: {
      // V_LERP_U8 averages byte by byte, with the lowest bit of c's byte choosing to round up.
      // (255 + 255 + 1) >> 1 is 255, so no byte spills into the next.
      uint32_t bytes = 0;
      for (uint32_t i = 0; i < 4; ++i)
        bytes |= (o.opcode == V_PERM_B32 ? PermutedByte(a, b, Byte(c, i))
                                         : (Byte(a, i) + Byte(b, i) + (c >> 8 * i & 1)) >> 1)
                 << 8 * i;
      return word(bytes);
    }
    case V_SAT_PK_U8_I16: {
      // Takes each half as signed: negative ones become 0 and those above 255 become 255.
      auto held8 = [](int16_t x) { return uint32_t(std::min(std::max<int>(x, 0), 255)); };
      return word(held8(a) | held8(a >> 16) << 8);
    }

    // ---- Products
    case V_MUL_LO_I32: case V_MUL_LO_U32: return word(a * b);
    case V_MUL_HI_I32: return word(int64_t(sa) * sb >> 32);
    case V_MUL_HI_U32: return word(uint64_t(a) * b >> 32);
    case V_MUL_HI_I32_I24: return word(int64_t(Signed24(a)) * Signed24(b) >> 32);
    case V_MUL_HI_U32_U24: return word(uint64_t(a & 0xFFFFFF) * (b & 0xFFFFFF) >> 32);
    case V_MUL_I32_I24: return signed32(int64_t(Signed24(a)) * Signed24(b));
    case V_MUL_U32_U24: return unsigned32(uint64_t(a & 0xFFFFFF) * (b & 0xFFFFFF));
    case V_MUL_I32_I16: return word(sha * shb);
    case V_MUL_LO_I16: return signed16(sha * shb);
    // Widened to unsigned first: 65535 * 65535 would overflow the int that halves are promoted to.
    case V_MUL_LO_U16: return unsigned16(uint32_t(ha) * hb);
    case V_MUL_U32_U16: return word(uint32_t(ha) * hb);
    case V_MAD_I16: case V_MAD_LEGACY_I16: return signed16(sha * shb + shc);
    case V_MAD_U16: case V_MAD_LEGACY_U16: return unsigned16(uint64_t(ha) * hb + hc);
    case V_MAD_I32_I16: return signed32(int64_t(sha) * shb + sc);
    case V_MAD_U32_U16: return unsigned32(uint64_t(ha) * hb + c);
    case V_MAD_I32_I24: return signed32(int64_t(Signed24(a)) * Signed24(b) + sc);
    case V_MAD_U32_U24: return unsigned32(uint64_t(a & 0xFFFFFF) * (b & 0xFFFFFF) + c);
    case V_MAD_U64_U32: {
      // The product fits in 64 bits, so a wrapped sum is recognised by being less than the addend.
      const uint64_t sum = uint64_t(a) * b + c64;
      return result->cond = sum < c64, plain(o.clamp && result->cond ? ~uint64_t(0) : sum);
    }
    case V_MAD_I64_I32: {
      int64_t sum;
      // The product can't overflow, and the sum does so just when both parts have the same sign.
      // The sign of c therefore tells which bound the clamp gives.
      result->cond = __builtin_add_overflow(int64_t(sa) * sb, int64_t(c64), &sum);
      return plain(o.clamp && result->cond ? (int64_t(c64) < 0 ? INT64_MIN : INT64_MAX) : sum);
    }
    case V_DIV_I32: return viaScalar(S_DIV_I32);
    case V_DIV_U32: return viaScalar(S_DIV_U32);
    case V_MOD_I32: return viaScalar(S_MOD_I32);
    case V_MOD_U32: return viaScalar(S_MOD_U32);

    // ---- Order
    case V_MAX_I16: return half(std::max(sha, shb));
    case V_MAX_I32: return word(std::max(sa, sb));
    case V_MAX_U16: return half(std::max(ha, hb));
    case V_MAX_U32: return word(std::max(a, b));
    case V_MIN_I16: return half(std::min(sha, shb));
    case V_MIN_I32: return word(std::min(sa, sb));
    case V_MIN_U16: return half(std::min(ha, hb));
    case V_MIN_U32: return word(std::min(a, b));
    case V_MAX3_I16: return half(std::max({sha, shb, shc}));
    case V_MAX3_I32: return word(std::max({sa, sb, sc}));
    case V_MAX3_U16: return half(std::max({ha, hb, hc}));
    case V_MAX3_U32: return word(std::max({a, b, c}));
    case V_MIN3_I16: return half(std::min({sha, shb, shc}));
    case V_MIN3_I32: return word(std::min({sa, sb, sc}));
    case V_MIN3_U16: return half(std::min({ha, hb, hc}));
    case V_MIN3_U32: return word(std::min({a, b, c}));
    case V_MED3_I16: return half(Median(sha, shb, shc));
    case V_MED3_I32: return word(Median(sa, sb, sc));
    case V_MED3_U16: return half(Median(ha, hb, hc));
    case V_MED3_U32: return word(Median(a, b, c));

    // ---- Sums of differences
    case V_SAD_U8: return unsigned32(uint64_t(c) + ByteDifferences(a, b, false));
    case V_MSAD_U8: return unsigned32(uint64_t(c) + ByteDifferences(a, b, true));
    case V_SAD_HI_U8: return unsigned32(uint64_t(c) + (uint64_t(ByteDifferences(a, b, false)) << 16));
    case V_SAD_U16: return unsigned32(uint64_t(c) + abs(ha - hb) + abs(int32_t(a >> 16) - int32_t(b >> 16)));
    case V_SAD_U32: return unsigned32(uint64_t(c) + (a > b ? a - b : b - a));
    // Slides a window of four bytes along a64, one byte at a time, against the same b. Each of the
    // four sums starts from its own 16 bits of c64 and is held or wrapped within them.
    case V_QSAD_PK_U16_U8: case V_MQSAD_PK_U16_U8: {
      uint64_t sums = 0;
      for (uint32_t i = 0; i < 4; ++i) {
        uint64_t sum = (c64 >> 16 * i & 0xFFFF) + ByteDifferences(a64 >> 8 * i, b, o.opcode == V_MQSAD_PK_U16_U8);
        sums |= (o.clamp ? std::min<uint64_t>(sum, 0xFFFF) : sum & 0xFFFF) << 16 * i;
      }
      return plain(sums);
    }
  }
  return false;
}

}  // namespace

// Takes the operation by value, so rewriting it doesn't reach the caller. When no unit can
// evaluate it, false comes back with the result cleared.
bool EvaluateVector(SCOperation operation, SCValue* result) {
  *result = {};
  // Must come before the modifiers: it moves and adds negations that are applied to the sources
  // afterwards, and the table is then read for the final opcode.
  Unify(&operation);
  ApplySourceModifiers(&operation);
  return EvaluateInteger(operation, result) || EvaluateFloat(operation, result);
}

// Gives a value of form for how the sources relate, or -1 from CompareFloats for an unknown
// opcode. Reversed opcodes aren't rewritten here.
int32_t CompareValues(SCOperation o) {
  ApplySourceModifiers(&o);
  // Integers are never unordered, so three outcomes suffice. The casts in the cases pick width and
  // sign: 0xFFFFFFFF is less than 0 as int32_t and greater as uint32_t.
  auto order = [](auto a, auto b) { return a < b ? form::Less : a > b ? form::Greater : form::Equal; };
  switch (o.opcode) {
    case S_CMP_I32: case V_CMP_I32: case V_CMPX_I32: return order(int32_t(o.src[0]), int32_t(o.src[1]));
    case S_CMP_U32: case V_CMP_U32: case V_CMPX_U32: return order(uint32_t(o.src[0]), uint32_t(o.src[1]));
    case S_CMP_U64: case V_CMP_U64: case V_CMPX_U64: return order(o.src[0], o.src[1]);
    case V_CMP_I64: case V_CMPX_I64: return order(int64_t(o.src[0]), int64_t(o.src[1]));
    case V_CMP_I16: case V_CMPX_I16: return order(int16_t(o.src[0]), int16_t(o.src[1]));
    case V_CMP_U16: case V_CMPX_U16: return order(uint16_t(o.src[0]), uint16_t(o.src[1]));
  }
  return CompareFloats(o);
}

}  // namespace sc
