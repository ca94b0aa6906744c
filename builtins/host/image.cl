// Images on the host's processor: the record behind an image argument tells where its texels lie and how they are
// stored. Samplers are words of the CLK_ bits.
//
//     read_imagef(image2d_t, sampler_t, float2)    __read_imagef_image2d_2f32
#include "opencl/half.h"
#include "opencl/sampler.h"

typedef struct {  // VtcHostImage
  __global uchar* data;
  size_t width, height, depth, arraySize, rowPitch, slicePitch;
  uint order, type;
} Image;
typedef const __global Image* ImagePointer;
#define PURE __attribute__((pure))

enum { SNORM8, SNORM16, UNORM8, UNORM16, PACKED565, PACKED555, PACKED101010, INT8, INT16, INT32, UINT8, UINT16, UINT32,
       HALF, FLOAT };  // from 0x10D0 on

// ---- Channel orders, from 0x10B0 on. What x, y, z and w are: a stored channel, or 0 or 1 where there is none; and the
// element that each stored channel is written from.
enum { NONE = 4, ONE = 5 };
static __constant struct {
  uchar channels, read[4], write[4];
} kOrders[] = {
    {1, {0, NONE, NONE, ONE}, {0}},          // R
    {1, {NONE, NONE, NONE, 0}, {3}},         // A
    {2, {0, 1, NONE, ONE}, {0, 1}},          // RG
    {2, {0, NONE, NONE, 1}, {0, 3}},         // RA
    {3, {0, 1, 2, ONE}, {0, 1, 2}},          // RGB
    {4, {0, 1, 2, 3}, {0, 1, 2, 3}},         // RGBA
    {4, {2, 1, 0, 3}, {2, 1, 0, 3}},         // BGRA
    {4, {1, 2, 3, 0}, {3, 0, 1, 2}},         // ARGB
    {1, {0, 0, 0, 0}, {0}},                  // INTENSITY
    {1, {0, 0, 0, ONE}, {0}},                // LUMINANCE
    {1, {0, NONE, NONE, ONE}, {0}},          // Rx: as R, but nothing outside is opaque; so the next two
    {2, {0, 1, NONE, ONE}, {0, 1}},          // RGx
    {3, {0, 1, 2, ONE}, {0, 1, 2}},          // RGBx
    {1, {0, NONE, NONE, ONE}, {0}},          // DEPTH
};
static __constant uchar kBytes[] = {1, 2, 1, 2, 0, 0, 0, 1, 2, 4, 1, 2, 4, 2, 4};  // of a channel, by its type

INLINE bool isPacked(uint type) { return type >= PACKED565 && type <= PACKED101010; }
INLINE __global uchar* texelAt(ImagePointer image, size_t x, size_t y, size_t z) {
  const uint type = image->type - 0x10D0;
  const size_t bytes =
      isPacked(type) ? (type == PACKED101010 ? 4 : 2) : kBytes[type] * kOrders[image->order - 0x10B0].channels;
  return image->data + z * image->slicePitch + y * image->rowPitch + x * bytes;
}

INLINE uint4 unpack(uint bits, uint type) {
  if (type == PACKED565) return (uint4)(bits >> 11 & 31, bits >> 5 & 63, bits & 31, 0);
  if (type == PACKED555) return (uint4)(bits >> 10 & 31, bits >> 5 & 31, bits & 31, 0);
  return (uint4)(bits >> 20 & 1023, bits >> 10 & 1023, bits & 1023, 0);
}
INLINE float4 packedRange(uint type) {
  return type == PACKED565   ? (float4)(31, 63, 31, 1)
         : type == PACKED555 ? (float4)(31, 31, 31, 1)
                             : (float4)(1023, 1023, 1023, 1);
}

// One stored channel, of each kind of result.
INLINE float channelAsFloat(const __global uchar* p, uint type) {
  switch (type) {
    case SNORM8: return *(const __global char*)p == -128 ? -1 : *(const __global char*)p / 127.0f;
    case SNORM16: return *(const __global short*)p == -32768 ? -1 : *(const __global short*)p / 32767.0f;
    case UNORM8: return *p / 255.0f;
    case UNORM16: return *(const __global ushort*)p / 65535.0f;
    case HALF: return __half_to_f32(*(const __global ushort*)p);
    default: return *(const __global float*)p;
  }
}
INLINE int channelAsInt(const __global uchar* p, uint type) {
  return type == INT8 ? *(const __global char*)p : type == INT16 ? *(const __global short*)p : *(const __global int*)p;
}
INLINE uint channelAsUint(const __global uchar* p, uint type) {
  return type == UINT8 ? *p : type == UINT16 ? *(const __global ushort*)p : *(const __global uint*)p;
}

// A texel. Outside of the image all is 0, but for the channel that an order without it reads as 1.
#define TEXEL(element, name, packed)                                                                             \
  static __attribute__((noinline)) element##4 texel_##element(ImagePointer image, long x, long y, long z,        \
                                                              size_t slices) {                                   \
    const uint order = image->order - 0x10B0, type = image->type - 0x10D0;                                       \
    element stored[6] = {0, 0, 0, 0, 0, 1};                                                                      \
    if (x >= 0 && y >= 0 && z >= 0 && x < image->width && y < image->height && z < slices) {                     \
      const __global uchar* p = texelAt(image, x, y, z);                                                         \
      if (isPacked(type)) {                                                                                      \
        packed                                                                                                   \
      } else {                                                                                                   \
        for (int i = 0; i < kOrders[order].channels; ++i) stored[i] = channelAs##name(p + i * kBytes[type], type); \
      }                                                                                                          \
    } else if (order >= 10 && order <= 12) {                                                                     \
      return 0; /* Rx, RGx and RGBx have no opaque border */                                                     \
    }                                                                                                            \
    __constant const uchar* from = kOrders[order].read;                                                          \
    return (element##4)(stored[from[0]], stored[from[1]], stored[from[2]], stored[from[3]]);                     \
  }
TEXEL(float, Float, const uint bits = type == PACKED101010 ? *(const __global uint*)p : *(const __global ushort*)p;
      const float4 parts = __builtin_convertvector(unpack(bits, type), float4) / packedRange(type);
      stored[0] = parts.x; stored[1] = parts.y; stored[2] = parts.z;)
TEXEL(int, Int, )
TEXEL(uint, Uint, )

// ---- Sampling. Coordinates are x, y, z, of which an array's last one is the layer.

// An array's layer: one texel, the nearest one there is.
INLINE Axis atLayer(float layer, size_t layers) {
  const float near = layer == layer ? __rint_f32(layer < 0 ? 0 : layer > layers ? layers : layer) : 0;
  const Axis a = {within((long)near, 0, layers - 1), 0, 0};
  return a;
}
INLINE float share(Axis a, bool high) { return high ? a.weight : 1 - a.weight; }

#define SAMPLE(element)                                                                                       \
  static __attribute__((noinline)) element##4 sample_##element(ImagePointer image, uint sampler, float4 c,    \
                                                               int axes, bool isArray) {                      \
    const size_t slices = isArray ? image->arraySize : image->depth;                                          \
    Axis x = along(c.x, image->width, sampler), y = {0, 0, 0}, z = {0, 0, 0};                                 \
    if (axes > 1) y = along(c.y, image->height, sampler);                                                     \
    if (axes > 2) z = along(c.z, slices, sampler);                                                            \
    if (isArray) z = atLayer(axes > 1 ? c.z : c.y, slices);                                                   \
    if (!(sampler & LINEAR)) return texel_##element(image, x.low, y.low, z.low, slices);                      \
    float4 sum = 0;                                                                                           \
    for (int corner = 0; corner < 8; ++corner) {                                                              \
      const bool right = corner & 1, lower = corner & 2, behind = corner & 4;                                 \
      const float weight = share(x, right) * share(y, lower) * share(z, behind);                              \
      if (weight == 0) continue;                                                                              \
      const element##4 texel = texel_##element(image, right ? x.high : x.low, lower ? y.high : y.low,         \
                                               behind ? z.high : z.low, slices);                              \
      sum += weight * __builtin_convertvector(texel, float4);                                                 \
    }                                                                                                         \
    return __builtin_convertvector(sum, element##4);                                                          \
  }
SAMPLE(float)
SAMPLE(int)
SAMPLE(uint)

// Whole coordinates name texels: no filter, no repetition.
#define FETCH(element)                                                                                        \
  static __attribute__((noinline)) element##4 fetch_##element(ImagePointer image, uint sampler, int4 c,       \
                                                              int axes, bool isArray) {                       \
    const size_t slices = isArray ? image->arraySize : image->depth;                                          \
    long x = c.x, y = axes > 1 ? c.y : 0, z = axes > 2 ? c.z : 0;                                             \
    if ((sampler & ADDRESSING) == CLAMP_TO_EDGE) {                                                            \
      x = within(x, 0, image->width - 1), y = within(y, 0, image->height - 1), z = within(z, 0, slices - 1);  \
    }                                                                                                         \
    if (isArray) z = within(axes > 1 ? c.z : c.y, 0, slices - 1);                                             \
    return texel_##element(image, x, y, z, slices);                                                           \
  }
FETCH(float)
FETCH(int)
FETCH(uint)

// ---- Writing

CONST char __convert_char_sat_rte_f32(float x);
CONST uchar __convert_uchar_sat_rte_f32(float x);
CONST short __convert_short_sat_rte_f32(float x);
CONST ushort __convert_ushort_sat_rte_f32(float x);
CONST char __convert_char_sat_i32(int x);
CONST short __convert_short_sat_i32(int x);
CONST uchar __convert_uchar_sat_u32(uint x);
CONST ushort __convert_ushort_sat_u32(uint x);

INLINE void store(__global uchar* p, uint type, float x) {
  switch (type) {
    case SNORM8: *(__global char*)p = __convert_char_sat_rte_f32((x < -1 ? -1 : x) * 127); break;
    case SNORM16: *(__global short*)p = __convert_short_sat_rte_f32((x < -1 ? -1 : x) * 32767); break;
    case UNORM8: *p = __convert_uchar_sat_rte_f32(x * 255); break;
    case UNORM16: *(__global ushort*)p = __convert_ushort_sat_rte_f32(x * 65535); break;
    case HALF: *(__global ushort*)p = __half_rte_f32(x); break;
    default: *(__global float*)p = x;
  }
}
INLINE void store(__global uchar* p, uint type, int x) {
  if (type == INT8) *(__global char*)p = __convert_char_sat_i32(x);
  else if (type == INT16) *(__global short*)p = __convert_short_sat_i32(x);
  else *(__global int*)p = x;
}
INLINE void store(__global uchar* p, uint type, uint x) {
  if (type == UINT8) *p = __convert_uchar_sat_u32(x);
  else if (type == UINT16) *(__global ushort*)p = __convert_ushort_sat_u32(x);
  else *(__global uint*)p = x;
}
INLINE uint pack(uint type, float4 color) {
  const float4 range = packedRange(type), scaled = (color < 0 ? (float4)0 : color > 1 ? (float4)1 : color) * range;
  const uint r = __convert_ushort_sat_rte_f32(scaled.x), g = __convert_ushort_sat_rte_f32(scaled.y),
             b = __convert_ushort_sat_rte_f32(scaled.z);
  return type == PACKED565 ? r << 11 | g << 5 | b : type == PACKED555 ? r << 10 | g << 5 | b : r << 20 | g << 10 | b;
}

#define PUT(element, packed)                                                                                    \
  static __attribute__((noinline)) void put_##element(ImagePointer image, int4 c, element##4 color, int axes,   \
                                                      bool isArray) {                                           \
    const size_t slices = isArray ? image->arraySize : axes > 2 ? image->depth : 1;                             \
    const long x = c.x, y = axes > 1 ? c.y : 0, z = isArray ? (axes > 1 ? c.z : c.y) : axes > 2 ? c.z : 0;      \
    if (x < 0 || y < 0 || z < 0 || x >= image->width || y >= image->height || z >= slices) return;              \
    const uint order = image->order - 0x10B0, type = image->type - 0x10D0;                                      \
    __global uchar* p = texelAt(image, x, y, z);                                                                \
    if (isPacked(type)) {                                                                                       \
      packed                                                                                                    \
    } else {                                                                                                    \
      for (int i = 0; i < kOrders[order].channels; ++i)                                                         \
        store(p + i * kBytes[type], type, color[kOrders[order].write[i]]);                                      \
    }                                                                                                           \
  }
PUT(float, const uint bits = pack(type, color); if (type == PACKED101010) *(__global uint*)p = bits;
    else *(__global ushort*)p = bits;)
PUT(int, )
PUT(uint, )

// ---- The functions: for each kind of image the number of its axes, and its coordinates
#define WIDE_(c, zero) (c, zero, zero, zero)
#define WIDE_2(c, zero) (c, zero, zero)
#define WIDE_4(c, zero) (c)
#define KIND(kind, axes, isArray, w) TYPED(kind, axes, isArray, w, float4, )
#define DEPTH_KIND(kind, isArray, w) TYPED(kind, 2, isArray, w, float, .x)
#define TYPED(kind, axes, isArray, w, color, part)                                                             \
  ACCESSES(kind, axes, isArray, w, float, f, color, part)                                                      \
  ACCESSES(kind, axes, isArray, w, int, i, int4, )                                                             \
  ACCESSES(kind, axes, isArray, w, uint, ui, uint4, )                                                          \
  PURE int __get_image_width_##kind(ImagePointer image) { return image->width; }                              \
  PURE int __get_image_channel_order_##kind(ImagePointer image) { return image->order; }                      \
  PURE int __get_image_channel_data_type_##kind(ImagePointer image) { return image->type; }
#define ACCESSES(kind, axes, isArray, w, element, e, color, part)                                              \
  color __read_image##e##_##kind(ImagePointer image, int##w c) {                                               \
    return fetch_##element(image, 0, (int4)WIDE_##w(c, 0), axes, isArray)part;                                 \
  }                                                                                                            \
  color __read_image##e##_##kind##_##w##i32(ImagePointer image, uint sampler, int##w c) {                      \
    return fetch_##element(image, sampler, (int4)WIDE_##w(c, 0), axes, isArray)part;                           \
  }                                                                                                            \
  color __read_image##e##_##kind##_##w##f32(ImagePointer image, uint sampler, float##w c) {                    \
    return sample_##element(image, sampler, (float4)WIDE_##w(c, 0), axes, isArray)part;                        \
  }                                                                                                            \
  void __write_image##e##_##kind(ImagePointer image, int##w c, element##4 texel) {                             \
    put_##element(image, (int4)WIDE_##w(c, 0), texel, axes, isArray);                                          \
  }
KIND(image1d, 1, false, )
KIND(image1da, 1, true, 2)
KIND(image1db, 1, false, )
KIND(image2d, 2, false, 2)
KIND(image2da, 2, true, 4)
KIND(image3d, 3, false, 4)
DEPTH_KIND(image2dd, false, 2)
DEPTH_KIND(image2dad, true, 4)

#define FLAT(kind)                                                                   \
  PURE int __get_image_height_##kind(ImagePointer image) { return image->height; }   \
  PURE int2 __get_image_dim_##kind(ImagePointer image) { return (int2)(image->width, image->height); }
FLAT(image2d)
FLAT(image2da)
FLAT(image2dd)
FLAT(image2dad)
PURE int __get_image_height_image3d(ImagePointer image) { return image->height; }
PURE int get_image_depth(ImagePointer image) { return image->depth; }
PURE int4 __get_image_dim_image3d(ImagePointer image) { return (int4)(image->width, image->height, image->depth, 0); }
PURE size_t __get_image_array_size_image1da(ImagePointer image) { return image->arraySize; }
PURE size_t __get_image_array_size_image2da(ImagePointer image) { return image->arraySize; }
PURE size_t __get_image_array_size_image2dad(ImagePointer image) { return image->arraySize; }
