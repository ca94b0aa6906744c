// A GPU's buffer takes whole lines only. What follows a line that is too long is printed if it fits.
// RUN: for t in gpus 'gpus -w'; do %run -t $t -g 2 %s 'i32[1]:0' | FileCheck %s || exit 1; done
// CHECK: 0 and some text to fill the buffer 0,1
// CHECK-NOT: {{^[3-9][0-9] }}
// CHECK: end of 0
// CHECK-NEXT: 0 and some text to fill the buffer 0,1
// CHECK-NOT: {{^[3-9][0-9] }}
// CHECK: end of 1
// CHECK-NEXT: i32[]:0
kernel void k(global int* unused) {
  for (int i = 0; i < 40; ++i) printf("%d %s %v2ld\n", i, "and some text to fill the buffer", (long2)(i, 1));
  printf("end of %d\n", (int)get_global_id(0));
}
