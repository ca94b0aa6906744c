// What a device hasn't is refused where it stands.
// RUN: for part in TABLE POINTER VARIADIC; do for c in --c++ --c99; do \
// RUN:   ! %ir $c --opencl=0 --march=gpu --no_wrap_diagnostics -D$part %s; done; done 2>&1 | FileCheck %s
int one(int x) { return x; }
int z;
#if defined TABLE
int (*table[])(int) = {one};  // CHECK-COUNT-2: line [[@LINE]]: error: function "one": this device
int f(int x) {
  return x + table[0](x);
}
#elif defined POINTER
int f(int (*)(int));
int g(int x) {
  return x +
         f(one);  // CHECK-COUNT-2: line [[@LINE]]: error: function "one": this device
}
#else
int many(int n, ...) { return n; }  // CHECK-COUNT-2: line [[@LINE]]: error: function "many": this device
#endif
