// Images on the host's processor: the record behind an image argument tells where its texels lie and how they are
// stored. Samplers are words of the CLK_ bits.
//
//     read_imagef(image2d_t, sampler_t, float2)    __read_imagef_image2d_2f32
#include "host/image.h"

// x, y and z of the coordinates that a kind of image has; an array's layer is z
#define X(c, zero) (c, zero, zero, zero)
#define XL(c, zero) (c.x, zero, c.y, zero)
#define XY(c, zero) (c, zero, zero)
#define XYZ(c, zero) (c)

#define KIND(name, kind, w, place) TYPED(name, kind, w, place, float4, )
#define DEPTH_KIND(name, kind, w, place) TYPED(name, kind, w, place, float, .x)
#define TYPED(name, kind, w, place, color, part)                                         \
  ACCESS(name, kind, w, place, float, f, color, part)                                    \
  ACCESS(name, kind, w, place, int, i, int4, )                                           \
  ACCESS(name, kind, w, place, uint, ui, uint4, )                                        \
  PURE int __get_image_width_##name(ImagePointer image) { return image->width; }         \
  PURE int __get_image_channel_order_##name(ImagePointer image) { return image->order; } \
  PURE int __get_image_channel_data_type_##name(ImagePointer image) { return image->type; }
#define ACCESS(name, kind, w, place, element, e, color, part)                               \
  color __read_image##e##_##name(ImagePointer image, int##w c) {                            \
    return __fetch_##element(image, kind, 0, (int4)place(c, 0)) part;                       \
  }                                                                                         \
  color __read_image##e##_##name##_##w##i32(ImagePointer image, uint sampler, int##w c) {   \
    return __fetch_##element(image, kind, sampler, (int4)place(c, 0)) part;                 \
  }                                                                                         \
  color __read_image##e##_##name##_##w##f32(ImagePointer image, uint sampler, float##w c) { \
    return __sample_##element(image, kind, sampler, (float4)place(c, 0)) part;              \
  }                                                                                         \
  void __write_image##e##_##name(ImagePointer image, int##w c, element##4 texel) {          \
    __put_##element(image, kind, (int4)place(c, 0), texel);                                 \
  }
KIND(image1d, 1, , X)
KIND(image1da, 1 | ARRAY, 2, XL)
KIND(image1db, 1, , X)
KIND(image2d, 2, 2, XY)
KIND(image2da, 2 | ARRAY, 4, XYZ)
KIND(image3d, 3, 4, XYZ)
DEPTH_KIND(image2dd, 2, 2, XY)
DEPTH_KIND(image2dad, 2 | ARRAY, 4, XYZ)

#define FLAT(kind)                                                                 \
  PURE int __get_image_height_##kind(ImagePointer image) { return image->height; } \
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
