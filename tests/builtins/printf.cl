// Work-items print one after another, on a GPU by way of a buffer that the host reads.
// RUN: for t in host gpus 'gpus -w'; do %run -t $t -g 4 -l 2 %s 'i32[4]:0' | FileCheck %s || exit 1; done
// CHECK: 0 ok
// CHECK-NEXT: A|-4| 0.50|ab    |%|0,2,3|0.000000,1.000000,2.500000,4.000000|0xff|123456789|\n
// CHECK-NEXT: 1 ok
// CHECK-NEXT: B|-3| 1.50|ab    |%|1,2,3|1.000000,1.000000,2.500000,4.000000|0xff|123456789|\n
// CHECK: 3 ok
// CHECK-NEXT: D|-1|
// CHECK-NEXT: i32[]:
kernel void k(global int* length) {
  const int i = get_global_id(0);
  length[i] = printf("%d %s\n", i, "ok");
  const char letter = 'A' + i;
  const short number = i - 4;
  printf("%c|%hd|%5.2f|%-6s|%%|%v3hhu|%v4hlf|%#x|%lx|\\n\n", letter, number, i + 0.5f, "ab", (uchar3)(i, 2, 3),
         (float4)(i, 1, 2.5f, 4), 255, 0x123456789L);
}
