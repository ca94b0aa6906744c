// Run-time libraries of others end static objects, too: they read {the entry before, what the function gets, the function}.
// RUN: %ir --opencl=0 --c++ --march=x86-64 %s | FileCheck %s
// CHECK: @__entry__1 = internal global [3 x i8*] zeroinitializer
// CHECK: store {{.*}} @__end__1 {{.*}} @__entry__1, i32 0, i64 2)
// CHECK: call void @__record_needed_destruction({{.*}} @__entry__1,
int ended;
struct S { ~S() { ++ended; } } s;
