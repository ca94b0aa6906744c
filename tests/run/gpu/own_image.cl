// A program's own structure that is called like those behind images.
// RUN: for t in host gpus; do %run -t $t %s f32image2d[4,3]:0 i32[2]:3,4 i32[1]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:434
struct _image2d_t { int width, height; };
kernel void k(read_only image2d_t i, global struct _image2d_t *s, global int *o) {
  o[0] = get_image_width(i) * 100 + s->width * 10 + s->height;
}
