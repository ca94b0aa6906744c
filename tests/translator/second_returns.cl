// LLVM has to know which functions return again: what their callers have on the stack stays there.
// RUN: %ir --opencl=0 --march=x86-64 %s | FileCheck %s
int _setjmp(int *), getpid(void);
int f(int *place) { return _setjmp(place) + getpid(); }
// CHECK:     declare i32 @_setjmp(i32*) [[TWICE:#[0-9]+]]
// CHECK:     declare i32 @getpid() [[ONCE:#[0-9]+]]
// CHECK-NOT: attributes [[ONCE]] = {{.*}}returns_twice
// CHECK:     attributes [[TWICE]] = {{.*}}returns_twice
