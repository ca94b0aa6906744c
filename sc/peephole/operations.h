// What rules of rules.txt ask and do, behind `when` and `then`, in braces, and in the longer functions that they call.
#pragma once

#include "sc/peephole/match.h"

namespace sc {

// ---- Constants

inline uint32_t shift(uint32_t n) { return n & 31; }  // as instructions of 32 bits take their distances
inline uint32_t LowBits(uint32_t n) { return n < 32 ? (1u << n) - 1 : ~0u; }
inline uint32_t PopCount(uint32_t value) { return __builtin_popcount(value); }
inline uint32_t Log2(uint64_t value) { return __builtin_ctzll(value); }  // of a power of 2
inline bool IsPowerOf2(uint64_t value) { return value && !(value & (value - 1)); }
inline bool IsWithin(uint32_t bits, uint32_t mask) { return !(bits & ~mask); }
inline uint32_t SignExtended(uint32_t value, uint32_t bits) { return int32_t(value << (32 - bits)) >> (32 - bits); }
// The bits that a vector instruction extracts.
inline uint32_t FieldMask(uint32_t offset, uint32_t width) { return LowBits(shift(width)) << shift(offset); }
template <class T, class... Values>
bool IsOneOf(T value, Values... values) {
  return ((value == T(values)) || ...);
}

uint64_t Compute(uint32_t opcode, uint64_t a, uint64_t b);  // what that instruction makes of two constants
uint64_t SignBit(const SCInst* inst);                       // of the floats that it reads
inline uint32_t FloatPowerOf2(int32_t exponent) { return (127 + exponent) << 23; }
void SetConstant(SCInst* inst, uint32_t i, uint64_t value);  // a source; what rules have in braces comes this way

// ---- What is known of values

// Whether a source's value is below 2^n, or the sign extension of its low n bits. What isn't known fits into 32 only.
bool FitsUnsignedBits(const SCInst* inst, uint32_t i, uint32_t n);
bool FitsSignedBits(const SCInst* inst, uint32_t i, uint32_t n);
inline bool FitsUnsignedBits(const PeepholePlace& a, uint32_t n) { return FitsUnsignedBits(a.inst, a.index, n); }
inline bool FitsSignedBits(const PeepholePlace& a, uint32_t n) { return FitsSignedBits(a.inst, a.index, n); }
bool ProducesUnsignedBits(const SCInst* inst, uint32_t n);   // the same of a result
bool ProducesSignedBits(const SCInst* inst, uint32_t n);
bool IsIntegralFloat(const SCInst* inst, uint32_t i);        // a whole number of 32 bits
// What a float may be besides a plain positive number.
constexpr uint32_t FloatSignaling = 1;       // a NaN that becomes another one as soon as somebody computes with it
constexpr uint32_t FloatQuiet = 2, FloatNaN = 3;
constexpr uint32_t FloatInfinity = 4, FloatDenormal = 8, FloatZero = 16, FloatNegativeZero = 32;
constexpr uint32_t FloatNegative = 64;       // any other
constexpr uint32_t FloatAny = 127;
uint32_t FloatKinds(const SCInst* inst, uint32_t i);         // of a source, with its modifiers
inline uint32_t FloatKinds(const PeepholePlace& a) { return FloatKinds(a.inst, a.index); }
uint32_t FlushedKinds(const SCInst* inst);                   // denormals, unless the instruction keeps them
bool HasNoVectorSources(const SCInst* inst);                 // a vector instruction all the same

// The lanes of a mask as rows of 16 lanes and banks of 4 in each of them.
struct BankRowMask {
  bool isValid = false;
  uint8_t banks = 0, rows = 0;
};
BankRowMask ComputeBankRowMask(uint64_t lanes);

// Whether a and b are the bounds to which the instruction's result is clamped by its own means.
bool IsClampBoundPair(uint32_t a, uint32_t b, const SCInst* inst);

// ---- Compares

// What the compare says of two constants, under its own or another condition.
bool EvalCompare(const SCInst* compare, uint32_t condition, uint64_t a, uint64_t b);
inline bool EvalCompare(const SCInst* compare, uint64_t a, uint64_t b) {
  return EvalCompare(compare, compare->GetCondition(), a, b);
}
uint32_t SwapCompareCondition(uint32_t condition);        // with the sources exchanged
int32_t OrUnorderedCompareCondition(uint32_t condition);  // that one, or a NaN; -1: there is none
// What takes a compare's place gets its condition, or the given one, and what it makes of denormals.
void CompareLike(SCInst* compare, const SCInst* old, uint32_t condition);
inline void CompareLike(SCInst* compare, const SCInst* old) { CompareLike(compare, old, old->GetCondition()); }

// ---- Denormal modes

int32_t DenormModeMeet(uint32_t a, uint32_t b);   // the mode that satisfies both; -1: none does

// ---- Readers

// All readers take at most so many bytes, the lowest ones.
bool AllUsesFitSize(const SCOperand* operand, uint32_t bytes);
bool ReadersTakeLowWord(const SCInst* inst);  // … of the 4 lowest, any
bool AllUsesHaveOpcode(const SCInst* inst, uint32_t opcode);
bool IsUpperHalfOfSameValue(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j);   // b's source: what follows a's
// Whether a product or sum may be taken apart: another one in the program would become the same as the new inner one.
bool IsReassociationSafe(const SCInst* inner, const SCInst* outer);

// ---- Memory

bool CanFoldBufferOffset(const SCInstMemBuf* access, int64_t addend);
bool CanLoadAt(const SCInst* load, const SCInst* place);   // … as well: near behind it, and nobody writes in between
void CopyAccessFields(const SCInst* from, SCInst* to);
const SCOperand* PrivateArrayOf(const SCInst* access);   // its state; null: it isn't private memory
bool IsDsAddressFoldSafe(const PeepholeMatchContext& match, const SCInst* access, const SCOperand* address);

// ---- Sources of new instructions

void SetSrcHigherBytes(SCInst* inst, uint32_t i, uint32_t bytes);   // 4 bytes, that many further up

}  // namespace sc
