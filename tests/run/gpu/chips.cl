// What vtc.h tells of a kernel suffices to run it: -t chips stands for a host that knows nothing else.

// Numbers and vectors of all types. Each argument's elements count on from the last one's.
// RUN: set --; for t in i8 u8 i16 u16 i32 u32 i64 u64 f32 f64; do \
// RUN:   set -- "$@" $t:1 ${t}x2:2,3 ${t}x3:4,5,6 ${t}x4:7,8,9,10 ${t}x8:$(seq -s, 11 18) ${t}x16:$(seq -s, 19 34); done; \
// RUN: %run -t chips -o -Dcl_khr_fp64=1 -k numbers %s "$@" 'i32[11]:0' | FileCheck --check-prefix NUMBERS %s
// NUMBERS: i32[]:34,34,34,34,34,34,34,34,34,34,0
#ifdef cl_khr_fp64
#pragma OPENCL EXTENSION cl_khr_fp64 : enable
#define EACH(F) F(char) F(uchar) F(short) F(ushort) F(int) F(uint) F(long) F(ulong) F(float) F(double)
#define PARAMETERS(T) T T##a, T##2 T##b, T##3 T##c, T##4 T##d, T##8 T##e, T##16 T##f,
#define COUNT(T)                                                           \
  {                                                                        \
    T all[34] = {T##a, T##b.x, T##b.y, T##c.x, T##c.y, T##c.z};            \
    vstore4(T##d, 0, all + 6), vstore8(T##e, 0, all + 10), vstore16(T##f, 0, all + 18); \
    for (int i = 0; i < 34; ++i) *right += all[i] == i + 1;                \
    ++right;                                                               \
  }
kernel void numbers(EACH(PARAMETERS) global int* right) { EACH(COUNT) }

// The modes that the kernel wants: denormal doubles count, denormal floats don't, nor do signalling NaNs.
// RUN: %run -t chips -o -Dcl_khr_fp64=1 -k modes %s f64:1e-310 f32:1e-40 u32:0x7FA00000 'f64[3]:1' | FileCheck --check-prefix MODES %s
// MODES: f64[]:5e-311,0,0.25
kernel void modes(double small, float smaller, uint nan, global double* to) {
  to[0] = small * 0.5, to[1] = smaller * 0.5f, to[2] = clamp(as_float(nan), 0.25f, 1.0f);
}
#endif

// Structures, in one piece, and pointers to all kinds of memory. The arguments' local memory lies behind the kernel's own.
// RUN: %run -t chips -k pointers -g 128 -l 64 %s i8x16:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16 local:256 i32[]:$(seq -s, 0 127) \
// RUN:   i32[]:100,200 local:8 'i32[128]:0' | tail -n 1 | FileCheck --check-prefix POINTERS %s
// POINTERS: i32[]:191,190,{{.*}},129,128,291,290,{{.*}},229,228{{$}}
struct Bytes { char all[16]; };
constant int offsets[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
kernel void pointers(struct Bytes bytes, local int* copy, global const int* from, constant int* added, local int* first,
                     global int* to) {
  local int own[64];
  const int i = get_local_id(0), group = get_group_id(0);
  copy[i] = from[get_global_id(0)] - 64 * group, own[i] = bytes.all[15 - group] + group;
  if (!i) first[0] = added[group], first[1] = offsets[i + 8] + offsets[bytes.all[1]];
  barrier(CLK_LOCAL_MEM_FENCE);
  to[get_global_id(0)] = copy[63 - i] + first[0] + own[i] + first[1];
}

// Images, their sizes and samplers of both kinds, private arrays and printf.
// RUN: %run -t chips -k draws -g 2,2 -l 2,2 %s 'f32image2d[2,2]:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16' u32:37 \
// RUN:   'rgba-unorm8image2da[2,3,3]:0' i32:2 | FileCheck --check-prefix DRAWS %s
// DRAWS: 0 0: 2x3 of 3 layers, 10d2, 1,2 text
// DRAWS-NEXT: 1 0: 2x3 of 3 layers, 10d2, 5,6 text
// DRAWS: u8[]:0,{{.*}},0,2,2,3,255,9,4,5,255,10,6,7,255,21,8,9,255,0,0,0,0,0,0,0,0{{$}}
constant sampler_t texels = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
kernel void draws(read_only image2d_t from, sampler_t sampler, write_only image2d_array_t to, int layer) {
  const int2 p = (int2)(get_global_id(0), get_global_id(1));
  const float4 texel = read_imagef(from, texels, p), between = read_imagef(from, sampler, convert_float2(p) / 2);
  float sums[16];
  for (int i = 0; i < 16; ++i) sums[i] = between.x * i;
  write_imagef(to, (int4)(p, layer, 0), (float4)(sums[layer + p.x], between.yz, 255) / 255);
  printf("%d %d: %dx%d of %d layers, %x, %v2g %s\n", p.x, p.y, get_image_width(to), get_image_height(to),
         (int)get_image_array_size(to), get_image_channel_data_type(to), texel.xy, "text");
}

// Where work-items are.
// RUN: for t in host chips; do %run -t $t -k places -g 6,4 -l 3,2 -f 10,20 %s 'i32[240]:0'; done | FileCheck --check-prefix PLACES %s
// PLACES-COUNT-2: i32[]:10,20,0,0,0,0,10,20,2,3,11,20,1,0,0,0,10,20,2,3,{{.*}},15,23,2,1,1,1,10,20,2,3{{$}}
kernel void places(global int* to) {
  to += 10 * (get_global_id(0) - get_global_offset(0) + 6 * (get_global_id(1) - get_global_offset(1)));
  for (int i = 0; i < 2; ++i) {
    to[i] = get_global_id(i), to[2 + i] = get_local_id(i), to[4 + i] = get_group_id(i), to[6 + i] = get_global_offset(i);
  }
  to[8] = get_work_dim() * (get_num_groups(0) == 2 && get_global_size(1) == 4), to[9] = get_local_size(0);
}
