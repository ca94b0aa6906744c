// The Mandelbrot set. The same numbers as by clang's front end.
// RUN: %cc %s > %t.ll
// RUN: %run -o -O0 -g 8,4 -l 4,2 %s \
// RUN:   'i32[32]:0' i32:8 f32x4:-2,-1,0.3,0.5 > %t.out
// RUN: %run -o -O0 -g 8,4 -l 4,2 %t.ll \
// RUN:   'i32[32]:0' i32:8 f32x4:-2,-1,0.3,0.5 | diff %t.out -
// RUN: %run -o -O3 -g 8,4 -l 4,2 %s \
// RUN:   'i32[32]:0' i32:8 f32x4:-2,-1,0.3,0.5 > %t.out
// RUN: %run -o -O3 -g 8,4 -l 4,2 %t.ll \
// RUN:   'i32[32]:0' i32:8 f32x4:-2,-1,0.3,0.5 | diff %t.out -
kernel void k(global int* out, int w, float4 view) {
  int x = get_global_id(0), y = get_global_id(1);
  float2 c = view.xy + (float2)(x, y) * view.zw, z = 0;
  int n = 0;
  while (n < 200 && dot(z, z) < 4) { z = (float2)(z.x * z.x - z.y * z.y, 2 * z.x * z.y) + c; ++n; }
  out[y * w + x] = n;
}
