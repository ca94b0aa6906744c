// Numbers of type T with twice its digits, for functions that must lose less than a rounding at each step. `high` is
// the rounded value, `low` what the rounding lost. And polynomials, from a table of coefficients.
#pragma once

#include "opencl/opencl.h"

typedef struct {
  T high, low;
} Two;

INLINE Two two(T high, T low) { return (Two){high, low}; }
INLINE Two addSmall(T big, T small) {  // |big| >= |small|
  const T sum = big + small;
  return two(sum, small - (sum - big));
}
INLINE Two add(T a, T b) {
  const T sum = a + b, fromB = sum - a;
  return two(sum, (a - (sum - fromB)) + (b - fromB));
}
INLINE Two add(Two a, Two b) {
  const Two sum = add(a.high, b.high);
  return addSmall(sum.high, sum.low + (a.low + b.low));
}
INLINE float top(float x) { return __value(__bits(x) & 0xFFFFF000); }  // half of the bits: products of two are exact
INLINE double top(double x) { return __value(__bits(x) & 0xFFFFFFFFF8000000); }
INLINE Two multiply(T a, T b) {
  const T product = a * b, aTop = top(a), bTop = top(b), aRest = a - aTop, bRest = b - bTop;
  return two(product, ((aTop * bTop - product) + (aTop * bRest + aRest * bTop)) + aRest * bRest);
}
INLINE Two multiply(Two a, T b) {
  const Two product = multiply(a.high, b);
  return addSmall(product.high, product.low + a.low * b);
}

#define POLYNOMIAL(table, x) horner(table, sizeof table / sizeof *table, x)
INLINE T horner(const __constant T* coefficients, int count, T x) {
  T sum = coefficients[count - 1];
  for (int i = count - 2; i >= 0; --i) sum = sum * x + coefficients[i];   // clang unrolls it where it knows the count
  return sum;
}
