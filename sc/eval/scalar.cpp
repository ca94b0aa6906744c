// The scalar unit.
#include "sc/eval/evaluate.h"

namespace sc {
namespace {

using namespace op;

uint32_t CountOnes(uint64_t x) { return __builtin_popcountll(x); }
// Zero has no bit to find and gives 0xFFFFFFFF; the test also keeps 0 away from __builtin_ctzll,
// which is undefined for it.
uint32_t LowestOne(uint64_t x) { return x ? __builtin_ctzll(x) : -1; }
// Of `bits` bits.
uint32_t LeadingZeros(uint64_t x, uint32_t bits) { return x ? __builtin_clzll(x) - (64 - bits) : -1; }
// Counts the top bits that equal the sign bit. Inverting a negative number turns its leading ones
// into zeros: -2 becomes 1 and gives 31 of 32 bits. 0 and -1 have no differing bit and give -1. A
// 32-bit x must come sign-extended, or a negative one would pass for positive.
uint32_t LeadingSigns(int64_t x, uint32_t bits) { return x == 0 || x == -1 ? -1 : LeadingZeros(x < 0 ? ~x : x, bits); }

uint64_t Reverse(uint64_t x, uint32_t bits) {
  uint64_t reversed = 0;
  for (uint32_t i = 0; i < bits; ++i) reversed |= (x >> i & 1) << (bits - 1 - i);
  return reversed;
}

// Fills each group of four bits in which at least one is set: 0x20 becomes 0xF0.
uint64_t WholeQuads(uint64_t x) {
  uint64_t any = x | x >> 1;
  // Bit 0 of each group now gathers the group's four bits. The mask drops the other places, which
  // have taken in bits of the next group.
  any = (any | any >> 2) & 0x1111111111111111;
  // Times 15 spreads each remaining bit over its own group without a carry into the next.
  return any * 15;
}

// Shifts the field to the top of 64 bits and back down, so that the second shift extends the sign
// or fills with zeros. For a = 0xF0 and b = 0x40004, offset and width are 4, and the shifts by 56
// and 60 give 15, or -1 when signed.
uint64_t ExtractField(uint64_t a, uint32_t b, uint32_t bits, bool isSigned) {
  uint32_t offset = b & (bits - 1), width = b >> 16 & 127;
  // An empty field would need a shift by 64 below, which is undefined.
  if (!width) return 0;
  // A field that reaches past the top is cut there: of 32 bits, offset 28 and width 8 leave a
  // width of 4. This also keeps the shift counts from going below zero.
  if (offset + width > bits) width = bits - offset;
  int64_t field = a << (64 - offset - width);
  return isSigned ? field >> (64 - width) : uint64_t(field) >> (64 - width);
}

uint32_t Divide(int32_t a, int32_t b, bool rest) {
  // Quotient and rest alike become the extreme value on the side of a's sign; 0 counts as
  // positive.
  if (b == 0) return a < 0 ? 0x80000000 : 0x7FFFFFFF;
  // INT32_MIN / -1 doesn't fit and is undefined in C++, for the rest as well, so -1 is handled
  // before the division. That one quotient is held at 0x7FFFFFFF.
  if (b == -1) return rest ? 0 : a == INT32_MIN ? 0x7FFFFFFF : -a;
  return rest ? a % b : a / b;
}

}  // namespace

bool EvaluateScalar(uint32_t opcode, uint64_t a64, uint64_t b64, bool carryIn, SCValue* result) {
  const uint32_t a = a64, b = b64;
  // Leaves cond as the caller had it, unlike the helpers below.
  auto plain = [result](uint64_t value) { return result->bits = value, true; };
  auto with = [result](uint64_t value, bool cond) { return result->bits = value, result->cond = cond, true; };
  auto word = [&](uint32_t value) { return with(value, value != 0); };     // SCC: not zero
  auto pair = [&](uint64_t value) { return with(value, value != 0); };
  // The sum comes in exact, in 64 bits; it has overflowed if narrowing changes it. 0x7FFFFFFF + 1
  // narrows to -0x80000000, so cond is set.
  auto overflows = [&](int64_t sum) { return with(uint32_t(sum), sum != int32_t(sum)); };

  switch (opcode) {
    // ---- One source
    case S_MOV_B32: return plain(a);
    case S_MOV_B64: case LANEMASK_MOV: return plain(a64);
    case S_BCNT0_I32_B32: return word(32 - CountOnes(a));
    case S_BCNT0_I32_B64: return word(64 - CountOnes(a64));
    case S_BCNT1_I32_B32: return word(CountOnes(a));
    case S_BCNT1_I32_B64: return word(CountOnes(a64));
    case S_BREV_B32: return plain(Reverse(a, 32));
    case S_BREV_B64: return plain(Reverse(a64, 64));
    case S_FF0_I32_B32: return plain(LowestOne(uint32_t(~a)));
    case S_FF0_I32_B64: return plain(LowestOne(~a64));
    case S_FF1_I32_B32: return plain(LowestOne(a));
    case S_FF1_I32_B64: return plain(LowestOne(a64));
    case S_FLBIT_I32: return plain(LeadingSigns(int32_t(a), 32));
    case S_FLBIT_I32_B32: return plain(LeadingZeros(a, 32));
    case S_FLBIT_I32_B64: return plain(LeadingZeros(a64, 64));
    case S_FLBIT_I32_I64: return plain(LeadingSigns(a64, 64));
    case S_NOT_B32: return word(~a);
    case S_NOT_B64: case LANEMASK_NOT: return pair(~a64);
    case S_SEXT_I32_I16: return plain(uint32_t(int16_t(a)));
    case S_SEXT_I32_I8: return plain(uint32_t(int8_t(a)));
    case S_WQM_B32: return word(WholeQuads(a));
    case S_WQM_B64: return pair(WholeQuads(a64));

    // ---- Sums
    case S_ADDC_U32: return with(uint32_t(a + b + carryIn), uint64_t(a) + b + carryIn > 0xFFFFFFFF);
    case S_ADD_I32: return overflows(int64_t(int32_t(a)) + int32_t(b));
    case S_ADD_U32: return with(uint32_t(a + b), a + b < a);
    case S_ADD_U64: return with(a64 + b64, false);
    // Widened, because b + carryIn can itself wrap: with b = 0xFFFFFFFF and a carry it would
    // become 0 and hide the borrow.
    case S_SUBB_U32: return with(uint32_t(a - b - carryIn), uint64_t(b) + carryIn > a);
    case S_SUB_I32: return overflows(int64_t(int32_t(a)) - int32_t(b));
    case S_SUB_U32: return with(uint32_t(a - b), a < b);
    case S_SUB_U64: return with(a64 - b64, false);
    // The shift follows from the distance between opcodes, so these four must stay consecutive and
    // in this order. cond tells whether bits were shifted out or carried past bit 31.
    case S_LSHL1_ADD_U32: case S_LSHL2_ADD_U32: case S_LSHL3_ADD_U32: case S_LSHL4_ADD_U32: {
      uint64_t sum = (uint64_t(a) << (opcode - S_LSHL1_ADD_U32 + 1)) + b;
      return with(uint32_t(sum), sum >> 32);
    }

    // ---- Logic
    case S_ANDN2_B32: return word(a & ~b);
    case S_ANDN2_B64: case LANEMASK_ANDN2: return pair(a64 & ~b64);
    case S_AND_B32: return word(a & b);
    case S_AND_B64: case LANEMASK_AND: return pair(a64 & b64);
    case S_NAND_B32: return word(~(a & b));
    case S_NAND_B64: case LANEMASK_NAND: return pair(~(a64 & b64));
    case S_NOR_B32: return word(~(a | b));
    case S_NOR_B64: case LANEMASK_NOR: return pair(~(a64 | b64));
    case S_ORN2_B32: return word(a | ~b);
    case S_ORN2_B64: case LANEMASK_ORN2: return pair(a64 | ~b64);
    case S_OR_B32: return word(a | b);
    case S_OR_B64: case LANEMASK_OR: return pair(a64 | b64);
    case S_XNOR_B32: return word(~(a ^ b));
    case S_XNOR_B64: case LANEMASK_XNOR: return pair(~(a64 ^ b64));
    case S_XOR_B32: return word(a ^ b);
    case S_XOR_B64: case LANEMASK_XOR: return pair(a64 ^ b64);
    case S_PACK_LL_B32_B16: return plain((a & 0xFFFF) | b << 16);
    case S_PACK_LH_B32_B16: return plain((a & 0xFFFF) | (b & 0xFFFF0000));
    case S_PACK_HH_B32_B16: return plain(a >> 16 | (b & 0xFFFF0000));

    // ---- Shifts and fields
    case S_ASHR_I32: return word(int32_t(a) >> (b & 31));
    case S_ASHR_I64: return pair(int64_t(a64) >> (b & 63));
    case S_LSHL_B32: return word(a << (b & 31));
    case S_LSHL_B64: return pair(a64 << (b & 63));
    case S_LSHR_B32: return word(a >> (b & 31));
    case S_LSHR_B64: return pair(a64 >> (b & 63));
    case S_BFE_I32: return word(ExtractField(a, b, 32, true));
    case S_BFE_U32: return word(ExtractField(a, b, 32, false));
    case S_BFE_I64: return pair(ExtractField(a64, b, 64, true));
    case S_BFE_U64: return pair(ExtractField(a64, b, 64, false));
    // Makes a run of ones: a = 4 and b = 8 give 0xF00. The width is taken modulo 32, so 32 gives
    // an empty mask and not a full one.
    case S_BFM_B32: return plain(((1u << (a & 31)) - 1) << (b & 31));
    case S_BFM_B64: return plain(((uint64_t(1) << (a & 63)) - 1) << (b & 63));

    // ---- Products and quotients
    case S_MUL_I32: return plain(uint32_t(a * b));
    case S_MUL_HI_I32: return plain(uint32_t(int64_t(int32_t(a)) * int32_t(b) >> 32));
    case S_MUL_HI_U32: return plain(uint64_t(a) * b >> 32);
    case S_DIV_I32: return plain(Divide(a, b, false));
    case S_MOD_I32: return plain(Divide(a, b, true));
    // Unsigned division by zero gives all ones, for the rest below too.
    case S_DIV_U32: return plain(b ? a / b : ~0u);
    case S_MOD_U32: return plain(b ? a % b : ~0u);

    // cond tells whether the first source was strictly the winner; it is false for equal ones.
    case S_MAX_I32: return with(int32_t(a) > int32_t(b) ? a : b, int32_t(a) > int32_t(b));
    case S_MAX_U32: return with(a > b ? a : b, a > b);
    case S_MIN_I32: return with(int32_t(a) < int32_t(b) ? a : b, int32_t(a) < int32_t(b));
    case S_MIN_U32: return with(a < b ? a : b, a < b);
  }
  // An opcode without a case leaves the result untouched.
  return false;
}

// bytes must be at least 1, as 0 would shift by 32. Of 0x1280FF, one byte from byte 1 is 0x80, or
// 0xFFFFFF80 when signed.
uint32_t ExtractPart(uint32_t value, uint32_t byte, uint32_t bytes, bool isSigned) {
  if (bytes >= 4) return value;
  uint32_t part = value >> (byte % 4 * 8), unused = 32 - 8 * bytes;
  return isSigned ? int32_t(part << unused) >> unused : part << unused >> unused;
}

uint32_t InsertPart(uint32_t old, uint32_t value, uint32_t byte, uint32_t bytes) {
  if (bytes >= 4) return value;
  // For byte 2 and one byte the mask is 0xFF0000: 0xAB put into 0x11223344 gives 0x11AB3344. What
  // would stand above bit 31 is dropped.
  uint32_t mask = ((1u << 8 * bytes) - 1) << (byte % 4 * 8);
  return (old & ~mask) | (value << (byte % 4 * 8) & mask);
}

}  // namespace sc
