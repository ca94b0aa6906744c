// Every function for images, of every kind and with every type of texel: GPUs give what the host gives.
// RUN: for k in floats:f32 ints:i32 uints:u32; do t=${k#*:}image; set -- -o -Dcl_khr_3d_image_writes=1 -k ${k%:*} \
// RUN:   -g 3 -l 3 %s "${t}1d[3]:$(seq -s, 1 12)" "${t}1da[3,2]:$(seq -s, 101 124)" "${t}2d[3,2]:$(seq -s, 201 224)" \
// RUN:   "${t}2da[3,2,3]:$(seq -s, 301 372)" "${t}3d[3,2,3]:$(seq -s, 401 472)" "${t}1db[3]:$(seq -s, 501 512)" \
// RUN:   "${t}1d[3]:0" "${t}1da[3,2]:0" "${t}2d[3,2]:0" "${t}2da[3,2,3]:0" "${t}3d[3,2,3]:0" "${t}1db[3]:0" u32:20 \
// RUN:   "${k#*:}[192]:0"; %run "$@" > %t; for g in gpus "gpus -w" chips; do %run -t $g "$@" | diff %t - || exit 1; done; \
// RUN:   done
// RUN: %run -t gpus -o -Dcl_khr_3d_image_writes=1 -k sizes %s 'f32image1d[5]:0' 'i32image1da[4,6]:0' \
// RUN:   'u32image2d[3,7]:0' 'f32image2da[4,8,9]:0' 'f32image3d[5,6,7]:0' 'u32image1db[22]:0' 'i32[32]:0' | \
// RUN:   FileCheck %s
// CHECK: i32[]:5,4318,4277,4,4313,4277,3,4316,4277,4,4318,4277,5,4318,4277,22,4316,4277,6,9,7,8,6,7,3,7,4,8,5,6,7,0
#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable
#define KERNEL(name, element, read, write) \
  kernel void name(read_only image1d_t a, read_only image1d_array_t b, read_only image2d_t c, \
                   read_only image2d_array_t d, read_only image3d_t e, \
                   read_only image1d_buffer_t f, write_only image1d_t g, \
                   write_only image1d_array_t h, write_only image2d_t i, write_only image2d_array_t j, \
                   write_only image3d_t k, write_only image1d_buffer_t l, \
                   sampler_t s, global element##4* out) { \
    int n = get_global_id(0); \
    float x = n + 0.25f; \
    out += 16 * n; \
    out[0] = read(a, n), out[1] = read(a, s, n), out[2] = read(a, s, x); \
    out[3] = read(b, (int2)(n, 1)), out[4] = read(b, s, (int2)(n, 1)), out[5] = read(b, s, (float2)(x, 1)); \
    out[6] = read(c, (int2)(n, 1)), out[7] = read(c, s, (int2)(n, 1)), out[8] = read(c, s, (float2)(x, 1)); \
    const int4 place = (int4)(n, 1, 2, 0); \
    const float4 point = (float4)(x, 1, 2, 0); \
    out[9] = read(d, place), out[10] = read(d, s, place), out[11] = read(d, s, point); \
    out[12] = read(e, place), out[13] = read(e, s, place), out[14] = read(e, s, point); \
    out[15] = read(f, n); \
    const element##4 color = (element##4)(n, 2, 3, 4); \
    write(g, n, color), write(h, (int2)(n, 1), color), write(i, (int2)(n, 1), color); \
    write(j, place, color), write(k, place, color), write(l, n, color); \
  }
KERNEL(floats, float, read_imagef, write_imagef)
KERNEL(ints, int, read_imagei, write_imagei)
KERNEL(uints, uint, read_imageui, write_imageui)
#define SIZE(i) get_image_width(i), get_image_channel_data_type(i), get_image_channel_order(i)
kernel void sizes(read_only image1d_t a, read_only image1d_array_t b, write_only image2d_t c,
                  read_only image2d_array_t d, write_only image3d_t e, read_only image1d_buffer_t f, global int* out) {
  const int all[] = {SIZE(a), SIZE(b), SIZE(c), SIZE(d), SIZE(e), SIZE(f),
                     get_image_array_size(b), get_image_array_size(d),
                     get_image_height(c), get_image_height(d), get_image_height(e), get_image_depth(e),
                     get_image_dim(c).x, get_image_dim(c).y, get_image_dim(d).x, get_image_dim(d).y,
                     get_image_dim(e).x, get_image_dim(e).y, get_image_dim(e).z, get_image_dim(e).w};
  for (int i = 0; i < sizeof all / sizeof *all; ++i) out[i] = all[i];
}
