// Images on the host's processor, as kernels get them, and the accesses that x86/image.cl has the code of.
#pragma once

#include "opencl/opencl.h"

#define PURE __attribute__((pure))

typedef struct {  // VtcHostImage
  __global uchar* data;
  size_t width, height, depth, arraySize, rowPitch, slicePitch;
  uint order, type;
} Image;
typedef const __global Image* ImagePointer;

// A kind of image: the number of its axes, and whether it is an array. Then the coordinate z is the layer.
enum { AXES = 3, ARRAY = 4 };

#define ACCESSES(element)                                                                        \
  PURE element##4 __sample_##element(ImagePointer image, uint kind, uint sampler, float4 place); \
  PURE element##4 __fetch_##element(ImagePointer image, uint kind, uint sampler, int4 place);    \
  void __put_##element(ImagePointer image, uint kind, int4 place, element##4 color);
ACCESSES(float)
ACCESSES(int)
ACCESSES(uint)
