// What all sources of the library begin with: OpenCL C's types, and macros that make every type and width of a
// function from one body.
//
// Overloads have external names: "__", the source name, "_" and the code of the argument types.
//
//     min(int4, int4)         __min_4i32
//     vload3(size_t, const __global uchar*)   __vload3_gu8
//
// Functions that work element by element (see the linker's list) are written for scalars only; the linker
// makes the vectors. Helpers are static, or begin with two underscores: users have the other names.
#pragma once

#pragma OPENCL EXTENSION cl_khr_fp64 : enable
#pragma OPENCL EXTENSION cl_khr_fp16 : enable

typedef unsigned char uchar;
typedef unsigned short ushort;
typedef unsigned int uint;
typedef unsigned long ulong;
typedef __SIZE_TYPE__ size_t;
typedef __PTRDIFF_TYPE__ ptrdiff_t;
typedef __UINTPTR_TYPE__ uintptr_t;

#define VECTOR_TYPES(t)                                                                       \
  typedef t t##2 __attribute__((ext_vector_type(2)));                                         \
  typedef t t##3 __attribute__((ext_vector_type(3)));                                         \
  typedef t t##4 __attribute__((ext_vector_type(4)));                                         \
  typedef t t##8 __attribute__((ext_vector_type(8)));                                         \
  typedef t t##16 __attribute__((ext_vector_type(16)));
VECTOR_TYPES(char)
VECTOR_TYPES(uchar)
VECTOR_TYPES(short)
VECTOR_TYPES(ushort)
VECTOR_TYPES(int)
VECTOR_TYPES(uint)
VECTOR_TYPES(long)
VECTOR_TYPES(ulong)
VECTOR_TYPES(float)
VECTOR_TYPES(double)

#define CONST __attribute__((const))          // the same answer for the same arguments
#define OVERLOAD __attribute__((overloadable))
#define INLINE static inline __attribute__((always_inline, overloadable))

#define JOIN_(a, b) a##b
#define JOIN(a, b) JOIN_(a, b)

// ---- Types. Each macro calls F(type, code) for its types, in the order in which overloads are declared.
#define SIGNED_TYPES(F) F(char, i8) F(short, i16) F(int, i32) F(long, i64)
#define UNSIGNED_TYPES(F) F(uchar, u8) F(ushort, u16) F(uint, u32) F(ulong, u64)
#define INTEGER_TYPES(F) SIGNED_TYPES(F) UNSIGNED_TYPES(F)
#define FLOAT_TYPES(F) F(float, f32) F(double, f64)
#define SCALAR_TYPES(F) INTEGER_TYPES(F) FLOAT_TYPES(F)

// Calls F(type, code, width suffix of both, ...) for each width: 2f32 is the code of float2.
#define VECTOR_WIDTHS(F, ...) F(__VA_ARGS__, 2) F(__VA_ARGS__, 3) F(__VA_ARGS__, 4) F(__VA_ARGS__, 8) F(__VA_ARGS__, 16)
#define ALL_WIDTHS(F, ...) F(__VA_ARGS__, ) VECTOR_WIDTHS(F, __VA_ARGS__)

// ---- Types that belong to a type
#define SIGNED_char char
#define SIGNED_uchar char
#define SIGNED_short short
#define SIGNED_ushort short
#define SIGNED_int int
#define SIGNED_uint int
#define SIGNED_long long
#define SIGNED_ulong long
#define SIGNED_float int
#define SIGNED_double long
#define SIGNED(t) JOIN(SIGNED_, t)  // the signed integer of the same size

#define UNSIGNED_char uchar
#define UNSIGNED_uchar uchar
#define UNSIGNED_short ushort
#define UNSIGNED_ushort ushort
#define UNSIGNED_int uint
#define UNSIGNED_uint uint
#define UNSIGNED_long ulong
#define UNSIGNED_ulong ulong
#define UNSIGNED_float uint
#define UNSIGNED_double ulong
#define UNSIGNED(t) JOIN(UNSIGNED_, t)

#define WIDER_char short
#define WIDER_uchar ushort
#define WIDER_short int
#define WIDER_ushort uint
#define WIDER_int long
#define WIDER_uint ulong
#define WIDER(t) JOIN(WIDER_, t)  // of twice the size

// ---- Bits and values
INLINE uint __bits(float x) { return __builtin_astype(x, uint); }
INLINE ulong __bits(double x) { return __builtin_astype(x, ulong); }
INLINE float __value(uint x) { return __builtin_astype(x, float); }
INLINE double __value(ulong x) { return __builtin_astype(x, double); }
