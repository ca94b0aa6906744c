// Media operations: on the bytes of words, on fields of bits, and the order of three.
#include "opencl/opencl.h"

// A function of scalars, and the same for every element of vectors. `second` and `third` are the other parameters'
// types.
#define WIDE(name, result, c, t, second, third, w)                                        \
  CONST result##w __zor_##name##_##w##c(t##w x, second##w y, third##w z) {                \
    result##w r;                                                                          \
    _Pragma("unroll") for (int i = 0; i < w; ++i) r[i] = name(x[i], y[i], z[i]);          \
    return r;                                                                             \
  }
#define EACH_WIDTH(name, result, c, t, second, third)                                                   \
  CONST result __zor_##name##_##c(t x, second y, third z) { return name(x, y, z); }                     \
  VECTOR_WIDTHS(WIDE, name, result, c, t, second, third)
#define WORDS(name) EACH_WIDTH(name, uint, u32, uint, uint, uint)

INLINE uint byteAt(ulong x, int i) { return x >> 8 * i & 255; }
INLINE uint apart(uint x, uint y) { return x > y ? x - y : y - x; }

INLINE uint bitalign(uint high, uint low, uint bits) { return ((ulong)high << 32 | low) >> (bits & 31); }
INLINE uint bytealign(uint high, uint low, uint bytes) { return ((ulong)high << 32 | low) >> 8 * (bytes & 3); }
INLINE uint lerp(uint x, uint y, uint up) {  // the means of the bytes, rounded up where `up` says so
  return (x & y) + ((x ^ y) >> 1 & 0x7F7F7F7F) + ((x ^ y) & up & 0x01010101);
}
INLINE uint differences(uint x, uint y, bool masked) {  // of the bytes; with a mask, without those that are 0 in y
  uint sum = 0;
  _Pragma("unroll") for (int i = 0; i < 4; ++i) sum +=
      masked && byteAt(y, i) == 0 ? 0 : apart(byteAt(x, i), byteAt(y, i));
  return sum;
}
INLINE uint sad(uint x, uint y, uint sum) { return sum + differences(x, y, false); }
INLINE uint sadhi(uint x, uint y, uint sum) { return sum + (differences(x, y, false) << 16); }
INLINE uint msad(uint x, uint y, uint sum) { return sum + differences(x, y, true); }
INLINE uint sadw(uint x, uint y, uint sum) { return sum + apart(x & 0xFFFF, y & 0xFFFF) + apart(x >> 16, y >> 16); }
INLINE uint sadd(uint x, uint y, uint sum) { return sum + apart(x, y); }
INLINE ulong fourSums(ulong x, uint y, ulong sums, bool masked) {  // y against the bytes from 0, 1, 2 and 3 on
  ulong result = 0;
  _Pragma("unroll") for (int i = 0; i < 4; ++i)
    result |= ((sums >> 16 * i) + differences(x >> 8 * i, y, masked) & 0xFFFF) << 16 * i;
  return result;
}
INLINE ulong qsad(ulong x, uint y, ulong sums) { return fourSums(x, y, sums, false); }
INLINE ulong mqsad(ulong x, uint y, ulong sums) { return fourSums(x, y, sums, true); }

WORDS(bitalign) WORDS(bytealign) WORDS(lerp) WORDS(sad) WORDS(sadhi) WORDS(msad) WORDS(sadw) WORDS(sadd)
EACH_WIDTH(qsad, ulong, u64, ulong, uint, ulong)
EACH_WIDTH(mqsad, ulong, u64, ulong, uint, ulong)

CONST uint zor_sad4(uint4 x, uint4 y, uint sum) {
  return sad(x.s0, y.s0, sad(x.s1, y.s1, sad(x.s2, y.s2, sad(x.s3, y.s3, sum))));
}

// `width` bits from `offset` on
#define EXTRACT(t) \
  INLINE t bfe(t x, uint offset, uint width) {                                                       \
    offset &= 31, width &= 31;                                                                       \
    if (width == 0) return 0;                                                                        \
    return offset + width < 32 ? (t)((uint)x << (32 - offset - width)) >> (32 - width) : x >> offset; \
  }
EXTRACT(int) EXTRACT(uint)
EACH_WIDTH(bfe, int, i32, int, uint, uint)
EACH_WIDTH(bfe, uint, u32, uint, uint, uint)

#define MASK(w, _)                                                                                          \
  CONST uint##w JOIN(JOIN(__zor_bfm_, w), u32)(uint##w width, uint##w offset) {                              \
    return (((uint##w)1 << (width & 31)) - 1) << (offset & 31);                                             \
  }
MASK(, ) MASK(2, ) MASK(3, ) MASK(4, ) MASK(8, ) MASK(16, )

#define ORDER(t, c)                                                                             \
  INLINE t min3(t x, t y, t z) { return x < y ? (x < z ? x : z) : y < z ? y : z; }              \
  INLINE t max3(t x, t y, t z) { return x > y ? (x > z ? x : z) : y > z ? y : z; }              \
  INLINE t median3(t x, t y, t z) {                                                             \
    const t low = x < y ? x : y, high = x < y ? y : x;                                          \
    return z < low ? low : z < high ? z : high;                                                 \
  }                                                                                             \
  EACH_WIDTH(min3, t, c, t, t, t) EACH_WIDTH(max3, t, c, t, t, t) EACH_WIDTH(median3, t, c, t, t, t)
ORDER(int, i32) ORDER(uint, u32) ORDER(float, f32)

// Bytes and floats
#define UNPACK(n, w)                                                                       \
  CONST float##w JOIN(JOIN(__zor_unpack##n##_, w), u32)(uint##w x) {                       \
    return JOIN(TO_FLOAT, w)(x >> 8 * n & 255);                                            \
  }
#define TO_FLOAT(x) ((float)(x))
#define TO_FLOAT2(x) __builtin_convertvector(x, float2)
#define TO_FLOAT3(x) __builtin_convertvector(x, float3)
#define TO_FLOAT4(x) __builtin_convertvector(x, float4)
#define TO_FLOAT8(x) __builtin_convertvector(x, float8)
#define TO_FLOAT16(x) __builtin_convertvector(x, float16)
ALL_WIDTHS(UNPACK, 0) ALL_WIDTHS(UNPACK, 1) ALL_WIDTHS(UNPACK, 2) ALL_WIDTHS(UNPACK, 3)

CONST uchar __convert_uchar_sat_rte_f32(float x);
CONST uint zor_pack(float4 x) {
  uint bytes = 0;
  _Pragma("unroll") for (int i = 0; i < 4; ++i) bytes |= (uint)__convert_uchar_sat_rte_f32(x[i]) << 8 * i;
  return bytes;
}
