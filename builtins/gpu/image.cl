// Images on GPUs. An instruction reads or writes the four elements of a texel as they are; a sampler whose
// coordinates are normalized takes another one than the others. What a kernel asks about an image stands in two rows
// of constants:
//
//     width, height, depth, channel type      channel order, array size, 0, 0
#include "opencl/sampler.h"

typedef __global struct Image* ImagePointer;

#define WIDE_(c, zero) (c, zero, zero, zero)
#define WIDE_2(c, zero) (c, zero, zero)
#define WIDE_4(c, zero) (c.s012, zero)   // the IL would take a fourth one for a level

#define ACCESS(kind, il, w, element, e)                                                                    \
  element##4 __read_image##e##_##kind(ImagePointer image, int##w c) {                                      \
    return __builtin_astype(__zoril_##il##_load(image, (int4)WIDE_##w(c, 0)), element##4);                 \
  }                                                                                                        \
  void __write_image##e##_##kind(ImagePointer image, int##w c, element##4 color) {                         \
    __zoril_##il##_write(image, (int4)WIDE_##w(c, 0), __builtin_astype(color, uint4));                     \
  }
#define SAMPLE(kind, il, w, element, e)                                                                    \
  element##4 __read_image##e##_##kind##_##w##f32(ImagePointer image, uint sampler, float##w c) {           \
    const float4 place = (float4)WIDE_##w(c, 0);                                                           \
    const uint4 texel = sampler & NORMALIZED ? __zoril_##il##_read_norm(image, sampler, place)             \
                                             : __zoril_##il##_read_unnorm(image, sampler, place);          \
    return __builtin_astype(texel, element##4);                                                            \
  }                                                                                                        \
  element##4 __read_image##e##_##kind##_##w##i32(ImagePointer image, uint sampler, int##w c) {             \
    const float4 place = __builtin_convertvector((int4)WIDE_##w(c, 0), float4);                            \
    return __builtin_astype(__zoril_##il##_read_unnorm(image, sampler, place), element##4);                \
  }
#define EACH_ELEMENT(F, kind, il, w) F(kind, il, w, float, f) F(kind, il, w, int, i) F(kind, il, w, uint, ui)
#define KIND(kind, il, w)                                                                                  \
  uint4 __zoril_##il##_load(ImagePointer image, int4 place);                                               \
  void __zoril_##il##_write(ImagePointer image, int4 place, uint4 color);                                  \
  CONST uint4 __zoril_##il##_info0(ImagePointer image);                                                    \
  CONST uint4 __zoril_##il##_info1(ImagePointer image);                                                    \
  EACH_ELEMENT(ACCESS, kind, il, w)                                                                        \
  CONST int __get_image_width_##kind(ImagePointer image) { return __zoril_##il##_info0(image).s0; }         \
  CONST int __get_image_channel_data_type_##kind(ImagePointer image) { return __zoril_##il##_info0(image).s3; } \
  CONST int __get_image_channel_order_##kind(ImagePointer image) { return __zoril_##il##_info1(image).s0; }
#define SAMPLED_KIND(kind, il, w)                                                                          \
  uint4 __zoril_##il##_read_norm(ImagePointer image, uint sampler, float4 place);                          \
  uint4 __zoril_##il##_read_unnorm(ImagePointer image, uint sampler, float4 place);                        \
  KIND(kind, il, w) EACH_ELEMENT(SAMPLE, kind, il, w)
SAMPLED_KIND(image1d, image1d, )
SAMPLED_KIND(image1da, image1d_array, 2)
SAMPLED_KIND(image2d, image2d, 2)
SAMPLED_KIND(image2da, image2d_array, 4)
SAMPLED_KIND(image3d, image3d, 4)
KIND(image1db, image1d_buffer, )

// No instruction samples a buffer.
INLINE float4 mixed(float4 low, float4 high, float weight) { return low * (1 - weight) + high * weight; }
INLINE int4 mixed(int4 low, int4 high, float weight) { return low; }
INLINE uint4 mixed(uint4 low, uint4 high, float weight) { return low; }
#define SAMPLE_BUFFER(kind, il, w, element, e)                                                             \
  element##4 __read_image##e##_##kind##_f32(ImagePointer image, uint sampler, float c) {                   \
    const Axes at = along(c, __get_image_width_##kind(image), sampler);                                    \
    const element##4 low = __read_image##e##_##kind(image, at.texels[0].x);                                \
    if (!(sampler & LINEAR)) return low;                                                                   \
    return mixed(low, __read_image##e##_##kind(image, at.texels[1].x), at.shares[1].x);                    \
  }                                                                                                        \
  element##4 __read_image##e##_##kind##_i32(ImagePointer image, uint sampler, int c) {                     \
    const bool toEdge = (sampler & ADDRESSING) == CLAMP_TO_EDGE;                                           \
    return __read_image##e##_##kind(image, toEdge ? within(c, 0, __get_image_width_##kind(image) - 1) : c); \
  }
EACH_ELEMENT(SAMPLE_BUFFER, image1db, , )

CONST int __get_image_height_image2d(ImagePointer image) { return __zoril_image2d_info0(image).y; }
CONST int __get_image_height_image2da(ImagePointer image) { return __zoril_image2d_array_info0(image).y; }
CONST int __get_image_height_image3d(ImagePointer image) { return __zoril_image3d_info0(image).y; }
CONST int get_image_depth(ImagePointer image) { return __zoril_image3d_info0(image).z; }
CONST int2 __get_image_dim_image2d(ImagePointer image) {
  return __builtin_convertvector(__zoril_image2d_info0(image).xy, int2);
}
CONST int2 __get_image_dim_image2da(ImagePointer image) {
  return __builtin_convertvector(__zoril_image2d_array_info0(image).xy, int2);
}
CONST int4 __get_image_dim_image3d(ImagePointer image) {
  const uint4 info = __zoril_image3d_info0(image);
  return (int4)(info.x, info.y, info.z, 0);
}
CONST size_t __get_image_array_size_image1da(ImagePointer image) { return __zoril_image1d_array_info1(image).y; }
CONST size_t __get_image_array_size_image2da(ImagePointer image) { return __zoril_image2d_array_info1(image).y; }
