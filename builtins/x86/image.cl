// Accesses to images on the host's processor. What they do depends on the sampler and on the image's format, which
// programs get when they run. To compile all of that took longer than the programs themselves, so it is machine code.
#include "host/image.h"
#include "opencl/half.h"
#include "opencl/sampler.h"

typedef size_t Sizes __attribute__((ext_vector_type(4), aligned(sizeof(size_t))));

// ---- Formats: channel orders from 0x10B0 on, channel types from 0x10D0 on
enum { R, A, RG, RA, RGB, RGBA, BGRA, ARGB, INTENSITY, LUMINANCE, Rx, RGx, RGBx, DEPTH };
enum { SNORM8, SNORM16, UNORM8, UNORM16, PACKED565, PACKED555, PACKED101010, INT8, INT16, INT32, UINT8, UINT16, UINT32,
       HALF, FLOAT };
static __constant uchar kChannels[] = {1, 1, 2, 2, 3, 4, 4, 4, 1, 1, 1, 2, 3, 1};
static __constant uchar kBytes[] = {1, 2, 1, 2, 2, 2, 4, 1, 2, 4, 1, 2, 4, 2, 4};  // of a number

// What 1 is stored as, at its channel's place.
static __constant int4 kOnes[] = {
    127, 32767, 255, 65535, {31 << 11, 63 << 5, 31, 1}, {31 << 10, 31 << 5, 31, 1}, {1023 << 20, 1023 << 10, 1023, 1}};

typedef struct {
  uint order, type, numbers;  // a texel has one for each channel, or one for all: then they are packed
} Format;
INLINE Format formatOf(ImagePointer image) {
  const uint order = image->order - 0x10B0, type = image->type - 0x10D0;
  const Format format = {order, type, type >= PACKED565 && type <= PACKED101010 ? 1 : kChannels[order]};
  return format;
}

// ---- Places

// Where a slice or layer begins. Null outside of the image.
INLINE __global uchar* sliceAt(ImagePointer image, uint kind, uint z) {
  if (!(kind & ARRAY) && (kind & AXES) < 3) return image->data;
  return z < (kind & ARRAY ? image->arraySize : image->depth) ? image->data + z * image->slicePitch : 0;
}
INLINE bool isInside(ImagePointer image, __global uchar* slice, uint x, uint y) {
  return slice && x < image->width && y < image->height;
}
INLINE __global uchar* texelAt(ImagePointer image, __global uchar* slice, uint x, uint y, Format format) {
  return slice + y * image->rowPitch + x * (size_t)(kBytes[format.type] * format.numbers);
}

// ---- The numbers of a texel, with signs whatever their type
#define NUMBERS(T)                                                                       \
  typedef T T##s __attribute__((ext_vector_type(4), aligned(sizeof(T))));                \
  INLINE int4 load(const __global T* from, uint numbers) {                               \
    if (numbers == 4) return __builtin_convertvector(*(const __global T##s*)from, int4); \
    int4 texel = {from[0], 0, 0, 0};                                                     \
    if (numbers > 1) texel.y = from[1];                                                  \
    if (numbers > 2) texel.z = from[2];                                                  \
    return texel;                                                                        \
  }                                                                                      \
  INLINE void store(__global T* to, uint numbers, int4 texel) {                          \
    if (numbers == 4) {                                                                  \
      *(__global T##s*)to = __builtin_convertvector(texel, T##s);                        \
      return;                                                                            \
    }                                                                                    \
    to[0] = texel.x;                                                                     \
    if (numbers > 1) to[1] = texel.y;                                                    \
    if (numbers > 2) to[2] = texel.z;                                                    \
  }
NUMBERS(char)
NUMBERS(short)
NUMBERS(int)

INLINE int4 load(const __global uchar* p, Format format) {
  switch (kBytes[format.type]) {
    case 1: return load((const __global char*)p, format.numbers);
    case 2: return load((const __global short*)p, format.numbers);
    default: return load((const __global int*)p, format.numbers);
  }
}
INLINE void store(__global uchar* p, Format format, int4 texel) {
  switch (kBytes[format.type]) {
    case 1: return store((__global char*)p, format.numbers, texel);
    case 2: return store((__global short*)p, format.numbers, texel);
    default: return store((__global int*)p, format.numbers, texel);
  }
}

// Four halves at once, as fromHalf() and toHalf() do one. The sum with 0.5 rounds a small one.
INLINE float4 fromHalves(int4 h) {
  const int4 magnitude = h & 0x7FFF, normal = (magnitude << 13) + (magnitude < 0x7C00 ? 112 << 23 : 224 << 23);
  const float4 small = __builtin_convertvector(magnitude, float4) * 0x1p-24f;
  return __builtin_astype(h & (int)0x80000000 | (magnitude < 0x400 ? __builtin_astype(small, int4) : normal), float4);
}
INLINE int4 toHalves(int4 bits) {
  const int4 a = bits & 0x7FFFFFFF, rounded = a + 0xFFF + (a >> 13 & 1);
  const int4 small = __builtin_astype(__builtin_astype(a, float4) + 0.5f, int4) - 0x3F000000;
  int4 h = a < 0x38800000 ? small : (rounded >> 13) - (112 << 10);
  h = rounded < 0x47800000 ? h : 0x7C00;
  h = a > 0x7F800000 ? 0x7E00 | a >> 13 & 0x1FF : h;
  return h | bits >> 16 & 0x8000;
}

// ---- Reading
INLINE float4 toFloat(int4 texel, uint type) {
  if (type > HALF) return __builtin_astype(texel, float4);
  if (type > PACKED101010) return fromHalves(texel);
  const float4 ones = __builtin_convertvector(kOnes[type], float4);
  if (type > UNORM16) texel = texel.xxxx;
  if (type > SNORM16) return __builtin_convertvector(texel & kOnes[type], float4) / ones;
  const float4 parts = __builtin_convertvector(texel, float4) / ones;
  return parts < -1 ? -1 : parts;
}
INLINE int4 toInt(int4 texel, uint type) { return texel; }
INLINE uint4 toUint(int4 texel, uint type) {
  return __builtin_astype(type == UINT8 ? texel & 0xFF : type == UINT16 ? texel & 0xFFFF : texel, uint4);
}

// A texel. Outside of the image all is 0, but for the channel that an order without it reads as 1.
#define TEXEL(element, convert)                                                                                    \
  INLINE element##4 texel_##element(ImagePointer image, __global uchar* slice, int x, int y) {                     \
    const Format format = formatOf(image);                                                                         \
    element##4 t = 0;                                                                                              \
    if (isInside(image, slice, x, y)) t = convert(load(texelAt(image, slice, x, y, format), format), format.type); \
    else if (format.order >= Rx && format.order <= RGBx) return t; /* these have no opaque border */               \
    switch (format.order) {                                                                                        \
      case A: return (element##4)(0, 0, 0, t.x);                                                                   \
      case RG:                                                                                                     \
      case RGx: return (element##4)(t.xy, 0, 1);                                                                   \
      case RA: return (element##4)(t.x, 0, 0, t.y);                                                                \
      case RGB:                                                                                                    \
      case RGBx: return (element##4)(t.xyz, 1);                                                                    \
      case RGBA: return t;                                                                                         \
      case BGRA: return t.zyxw;                                                                                    \
      case ARGB: return t.yzwx;                                                                                    \
      case INTENSITY: return t.xxxx;                                                                               \
      case LUMINANCE: return (element##4)(t.xxx, 1);                                                               \
      default: return (element##4)(t.x, 0, 0, 1);                                                                  \
    }                                                                                                              \
  }
TEXEL(float, toFloat)
TEXEL(int, toInt)
TEXEL(uint, toUint)

// An array's layer: one texel, the nearest one there is.
INLINE int atLayer(float layer, size_t layers) {
  const float near = layer > 0 ? layer > layers ? layers : layer : 0;
  return within((int)(near + 0x1p23f - 0x1p23f), 0, layers - 1);
}

#define SAMPLE(element)                                                                             \
  element##4 __sample_##element(ImagePointer image, uint kind, uint sampler, float4 place) {        \
    const int4 sizes = __builtin_convertvector(*(const __global Sizes*)&image->width, int4);        \
    const int axes = kind & AXES, layer = kind & ARRAY ? atLayer(place.z, image->arraySize) : 0;    \
    if (!(sampler & LINEAR)) {                                                                      \
      const int4 at = along(place, sizes, sampler & ~LINEAR).texels[0];                             \
      return texel_##element(image, sliceAt(image, kind, kind & ARRAY ? layer : at.z), at.x, at.y); \
    }                                                                                               \
    const Axes at = along(place, sizes, sampler | LINEAR);                                          \
    __global uchar* slice = sliceAt(image, kind, layer);                                            \
    float4 sum = 0;                                                                                 \
    for (int corner = 0; corner < 1 << axes; ++corner) {                                            \
      const int right = corner & 1, lower = corner >> 1 & 1, behind = corner >> 2;                  \
      float share = at.shares[right].x;                                                             \
      if (axes > 1) share *= at.shares[lower].y;                                                    \
      if (axes > 2) share *= at.shares[behind].z;                                                   \
      if (share == 0) continue;                                                                     \
      if (axes > 2) slice = sliceAt(image, kind, at.texels[behind].z);                              \
      const int y = axes > 1 ? at.texels[lower].y : 0;                                              \
      const element##4 texel = texel_##element(image, slice, at.texels[right].x, y);                \
      sum += share * __builtin_convertvector(texel, float4);                                        \
    }                                                                                               \
    return __builtin_convertvector(sum, element##4);                                                \
  }
SAMPLE(float)
SAMPLE(int)
SAMPLE(uint)

// Whole coordinates name texels: no filter, no repetition.
#define FETCH(element)                                                                    \
  element##4 __fetch_##element(ImagePointer image, uint kind, uint sampler, int4 place) { \
    if ((sampler & ADDRESSING) == CLAMP_TO_EDGE) {                                        \
      place.x = within(place.x, 0, image->width - 1);                                     \
      place.y = within(place.y, 0, image->height - 1);                                    \
      if (kind == 3) place.z = within(place.z, 0, image->depth - 1);                      \
    }                                                                                     \
    if (kind & ARRAY) place.z = within(place.z, 0, image->arraySize - 1);                 \
    return texel_##element(image, sliceAt(image, kind, place.z), place.x, place.y);       \
  }
FETCH(float)
FETCH(int)
FETCH(uint)

// ---- Writing

// A sum with it has no digits below a channel's place.
#define UNIT 0x1.8p23f
#define UNITS(r, g) {UNIT * (1 << r), UNIT * (1 << g), UNIT, UNIT}
static __constant float4 kUnits[] = {UNIT, UNIT, UNIT, UNIT, UNITS(11, 5), UNITS(10, 5), UNITS(20, 10)};

INLINE int4 fromFloat(float4 color, uint type) {
  const int4 bits = __builtin_astype(color, int4);
  if (type == HALF) return toHalves(bits);
  if (type > PACKED101010) return bits;
  const float4 low = type > SNORM16 ? 0 : -1, ones = __builtin_convertvector(kOnes[type], float4), unit = kUnits[type];
  color = color == color ? color : 0;
  color = color < 1 ? color : 1;
  color = color > low ? color : low;
  const int4 parts = __builtin_convertvector(color * ones + unit - unit, int4);
  return type > UNORM16 ? parts.x | parts.y | parts.z : parts;
}
INLINE int4 fromInt(int4 color, uint type) {
  return type == INT8 ? between(color, -0x80, 0x7F) : type == INT16 ? between(color, -0x8000, 0x7FFF) : color;
}
INLINE int4 fromUint(uint4 color, uint type) {
  const uint4 most = type == UINT8 ? 0xFF : type == UINT16 ? 0xFFFF : 0xFFFFFFFF;
  return __builtin_astype(color < most ? color : most, int4);
}

#define PUT(element, convert, firstType)                                                     \
  void __put_##element(ImagePointer image, uint kind, int4 place, element##4 t) {            \
    __global uchar* slice = sliceAt(image, kind, place.z);                                   \
    const Format format = formatOf(image);                                                   \
    if (!isInside(image, slice, place.x, place.y) || format.type < firstType) return;        \
    switch (format.order) {                                                                  \
      case A: t = t.wwww; break;                                                             \
      case RA: t = t.xwww; break;                                                            \
      case BGRA: t = t.zyxw; break;                                                          \
      case ARGB: t = t.wxyz; break;                                                          \
    }                                                                                        \
    store(texelAt(image, slice, place.x, place.y, format), format, convert(t, format.type)); \
  }
PUT(float, fromFloat, SNORM8)
PUT(int, fromInt, INT8)
PUT(uint, fromUint, INT8)
