/*
 * Hashes a run of bytes to 32 bits, twelve at a time through three words of state. Equal bytes,
 * length and seed give equal hashes.
 */
#include "sc/core/hash_table.h"

namespace sc {
namespace {

// n must be 1 to 31: a shift by 32 is undefined.
uint32_t Rotate(uint32_t x, int n) { return x << n | x >> (32 - n); }

void Mix(uint32_t& a, uint32_t& b, uint32_t& c) {
  a -= c, a ^= Rotate(c, 4), c += b;
  b -= a, b ^= Rotate(a, 6), a += c;
  c -= b, c ^= Rotate(b, 8), b += a;
  a -= c, a ^= Rotate(c, 16), c += b;
  b -= a, b ^= Rotate(a, 19), a += c;
  c -= b, c ^= Rotate(b, 4), b += a;
}

void FinalMix(uint32_t& a, uint32_t& b, uint32_t& c) {
  c ^= b, c -= Rotate(b, 14);
  a ^= c, a -= Rotate(c, 11);
  b ^= a, b -= Rotate(a, 25);
  c ^= b, c -= Rotate(b, 16);
  a ^= c, a -= Rotate(c, 4);
  b ^= a, b -= Rotate(a, 14);
  c ^= b, c -= Rotate(b, 24);
}

}  // namespace

uint32_t HashBytes(const void* bytes, uint32_t length, uint32_t seed) {
  const signed char* p = static_cast<const signed char*>(bytes);
  uint32_t state[3];
  state[0] = state[1] = state[2] = 0xdeadbeef + length + seed;
  if (!length) return state[2];
  // Leaves 1 to 12 bytes for FinalMix, so exactly 12 skip this loop.
  for (; length > 12; length -= 12, p += 12) {
    for (int i = 0; i < 12; ++i) state[i / 4] += uint32_t(int32_t(p[i])) << (8 * (i % 4));
    Mix(state[0], state[1], state[2]);
  }
  // Bytes count as signed: 0xFF at i = 1 adds 0xFFFFFF00, not 0xFF00.
  for (uint32_t i = 0; i < length; ++i) state[i / 4] += uint32_t(int32_t(p[i])) << (8 * (i % 4));
  FinalMix(state[0], state[1], state[2]);
  return state[2];
}

}  // namespace sc
