// Images: their texels as the program sees them, with samplers that are constants or arguments.

// RUN: %run -t gpus -k copy -g 2,2 -l 2,2 %s "f32image2d[2,2]:$(seq -s, 1 16)" 'f32image2d[2,2]:0' \
// RUN:   | FileCheck --check-prefix COPY %s
// COPY: f32[]:4,2,8,6,12,10,16,14,20,18,24,22,28,26,32,30
constant sampler_t edge = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
kernel void copy(read_only image2d_t from, write_only image2d_t to) {
  int2 place = (int2)(get_global_id(0), get_global_id(1));
  write_imagef(to, place, read_imagef(from, edge, place).yxwz * 2.0f);
}

// Samplers: mirrored and linear; texels outside are 0; places that count texels.
// RUN: for t in gpus chips; do %run -t $t -k sample -g 4 -l 4 %s 'f32image2d[2,2]:0,8,0,8,8,0,0,8,16,0,8,0,24,0,0,0' \
// RUN:   u32:41 f32x2:0.5,0.75 'f32[16]:0'; done | FileCheck --check-prefix LINEAR %s
// RUN: %run -t gpus -w -k sample -g 4 -l 4 %s "f32image2d[2,2]:$(seq -s, 1 16)" u32:7 f32x2:0.5,0 \
// RUN:   'f32[16]:0' | FileCheck --check-prefix BORDER %s
// RUN: %run -t gpus -k sample -g 4 -l 4 %s "f32image2d[2,2]:$(seq -s, 1 16)" u32:4 f32x2:1,0.5 'f32[16]:0' \
// RUN:   | FileCheck --check-prefix TEXELS %s
// LINEAR-COUNT-2: f32[]:0,8,0,8,20,0,4,0,16,0,0,4,4,4,0,8
// BORDER: {{.*}}
// BORDER-NEXT: f32[]:1,2,3,4,5,6,7,8,0,0,0,0,0,0,0,0
// TEXELS: {{.*}}
// TEXELS-NEXT: f32[]:1,2,3,4,5,6,7,8,13,14,15,16,13,14,15,16
kernel void sample(read_only image2d_t image, sampler_t sampler, float2 step, global float4* texels) {
  int i = get_global_id(0);
  texels[i] = read_imagef(image, sampler, step * i);
}

// Images and samplers pass through functions; samplers are the program's, a function's own, arguments or plain numbers.
// RUN: %run -t gpus -k caller %s i32:1 'f32image2d[2,1]:1,2,3,4,5,6,7,8' 'f32image3d[1,1,1]:0' u32:4 'f32[20]:0' \
// RUN:   | FileCheck --check-prefix CALLS %s
// CALLS: f32[]:0,0,0,0,2,3,4,5,5,6,7,8,0,0,0,0,0,0,0,0
const sampler_t programs = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
float4 helper(read_only image2d_t image, sampler_t s, int2 p) { return read_imagef(image, s, p); }
float4 deeper(read_only image2d_t image, sampler_t s, int2 p) {
  return p.x > 1 ? helper(image, s, p) : helper(image, programs, p) + 1;
}
kernel void called(read_only image2d_t image, sampler_t s, global float4* out) {
  const sampler_t own = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
  out[0] = deeper(image, s, (int2)(-1, 0));
  out[1] = deeper(image, s, (int2)(2, 0));
  out[2] = helper(image, own, (int2)(2, 0));
  out[3] = helper(image, CLK_ADDRESS_CLAMP, (int2)(-2, 0));
}
kernel void caller(int n, read_only image2d_t image, write_only image3d_t unused, sampler_t s,
                   global float4* out) {
  called(image, s, out + n);
}

// More written images than numbers in front of those of private memory and of pointers.
// RUN: %run -t gpus -k many %s $(for i in 0 1 2 3 4 5 6 7 8 9 10 11 12; do echo 'f32image2d[1,1]:0'; done) i32[]:5,1,0 \
// RUN:   | tail -6 | FileCheck --check-prefix MANY %s
// MANY: f32[]:8,2,3,6
// MANY-NEXT: f32[]:9,2,3,6
// MANY-NEXT: f32[]:10,2,3,6
// MANY-NEXT: f32[]:11,2,3,6
// MANY-NEXT: f32[]:12,2,3,6
// MANY-NEXT: i32[]:5,1,6
#define EACH(F) F(0) F(1) F(2) F(3) F(4) F(5) F(6) F(7) F(8) F(9) F(10) F(11) F(12)
#define IMAGE(I) write_only image2d_t image##I,
#define WRITE(I) write_imagef(image##I, (int2)(0, 0), (float4)(I, 2, 3, own[numbers[1]]));
kernel void many(EACH(IMAGE) global int* numbers) {
  int own[4];
  for (int i = 0; i < 4; ++i) own[(i * numbers[1]) & 3] = i + numbers[0];
  EACH(WRITE)
  numbers[2] = own[numbers[1]];
}

// Three coordinates name a texel; the fourth one has no meaning.
// RUN: for t in host gpus; do %run -t $t -k fourth -o -w %s f32image3d[1,2,2]:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16 f32[4]:0 i32:1 \
// RUN:   | tail -n 1; done | FileCheck --check-prefix FOURTH %s
// FOURTH-COUNT-2: f32[]:13,14,15,16
kernel void fourth(read_only image3d_t image, global float4* out, int w) { *out = read_imagef(image, (int4)(0, 1, 1, w)); }
