// Enumerators that fit into an int are ints, whatever the others need; wide ones keep their value in their own list.
// RUN: %run -o -w -g 1 -l 1 %s i64[8]:0 i32:-4 | FileCheck %s
// CHECK: i64[]:1125899906842624,3298534883328,4,1,0,4,8,4294967296
enum { TERA = 1L << 40, PETA = TERA * 1024, THREE_TERA = TERA + 2 * TERA, SHIFTED = TERA >> 38 };
enum { ALL = 0xffffffff, ONE = 1, MORE = ALL + 1L };
enum __attribute__((packed)) small { SMALL };
kernel void k(global long *o, int x) {
  o[0] = PETA;
  o[1] = THREE_TERA;
  o[2] = SHIFTED;
  o[3] = x < ONE;
  o[4] = x / ONE > 0;
  o[5] = sizeof(SMALL);
  o[6] = sizeof(TERA);
  o[7] = MORE;
}
