// What a float of 32 bits may be, as far as one knows from how it was made: a bit for each kind of number.
//
//     x · x                 no negative number
//     fract(x)              0 … 1, or a NaN
//     max(fract(x), -1)     is fract(x), unless that is a NaN
//
// By this, rules of simplification see whether they would change a NaN, the sign of a zero, or a denormal that the
// instruction flushes.
#pragma once

#include "sc/oldir/inst.h"

namespace sc {

using FloatKinds = uint16_t;
namespace floatkind {
enum : FloatKinds {
  Zero = 1 << 0, Denormal = 1 << 1, Part = 1 << 2, One = 1 << 3, Above = 1 << 4, Infinity = 1 << 5,   // Part: below 1
  Positive = 63,
  Negative = 63 << 6,                // the same in this order
  NegativeZero = Zero << 6,
  Denormals = Denormal | Denormal << 6,
  Infinities = Infinity | Infinity << 6,
  NaN = 1 << 12,
  Any = (1 << 13) - 1,
};
}  // namespace floatkind

FloatKinds FloatKindsOf(uint32_t bits);
FloatKinds WithModifiers(FloatKinds kinds, uint32_t modifiers);          // IRInstOperand::Flag

// What the instruction gives, from what its sources give with their modifiers.
// `flushes`: the program wants no denormals;
// `isSquare`: sources 1 and 2 are the same.
FloatKinds FloatKindsOfResult(const IRInst* inst, const FloatKinds (&sources)[3], bool flushes, bool isSquare);

// How a may compare to b: a set of form::Less, Equal, Greater and Unordered.
uint32_t PossibleOrders(FloatKinds a, FloatKinds b, bool flushes);
// Whether each a is greater than each b, or the same to the bit.
bool IsNeverBelow(FloatKinds a, FloatKinds b);

}  // namespace sc
