// Texels of every format, inside and outside: GPUs give what the host gives. The numbers are what is stored.
// RUN: n=0,1,255,128,77,200,100,3,31,64,90,17,250,127,129,5; w=0,1,65535,32768,777,33000,2016,63488,31,64,90,17,250,127,129,5; \
// RUN: for f in {r,a,rg,ra,rgba,bgra,argb,i,l,rx,rgx}-unorm8 rgba-{snorm8,unorm16,snorm16,f16} rgb-{565,555,101010}; do \
// RUN:   case $f in *16|*5) v=$w;; *-101010) v=1072693248,1047552,1023,314159265;; *) v=$n;; esac; \
// RUN:   case $f in *snorm*) v=-128,-127,0,127,1,-1,64,-64,5;; esac; \
// RUN:   set -- -k floats -g 6 -l 6 %s "${f}image2d[4,1]:$v" "${f}image2d[8,1]:0" 'f32[96]:0'; \
// RUN:   %run "$@" > %t && %run -t deverel "$@" | diff %t - || { echo $f; exit 1; }; done
// RUN: for f in rgba-{i,u}{8,16,32}; do k=${f#*-}; \
// RUN:   set -- -k ${k%%[0-9]*} -g 6 -l 6 %s "${f}image2d[4,1]:0,1,100,127,77,20,100,3,31,64,90,17,25,127,12,5" "${f}image2d[8,1]:0" 'i32[48]:0'; \
// RUN:   %run "$@" > %t && %run -t hestel "$@" | diff %t - || { echo $f; exit 1; }; done
constant sampler_t border = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
constant sampler_t mixed = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_LINEAR;
kernel void floats(read_only image2d_t from, write_only image2d_t to, global float4* out) {
  const int i = get_global_id(0);
  const float4 color = read_imagef(from, border, (int2)(i - 1, 0));
  out[2 * i] = color;
  out[2 * i + 1] = read_imagef(from, mixed, (float2)(i - 0.25f, 0.5f));
  write_imagef(to, (int2)(i, 0), color * 1.25f - 0.1f);
}
#define NUMBERS(name, type, read, write) \
  kernel void name(read_only image2d_t from, write_only image2d_t to, global type* out) { \
    const int i = get_global_id(0); \
    const type color = read(from, border, (int2)(i - 1, 0)); \
    out[i] = color; \
    write(to, (int2)(i, 0), color * 1000 - 7); \
  }
NUMBERS(i, int4, read_imagei, write_imagei)
NUMBERS(u, uint4, read_imageui, write_imageui)
