// Run-time libraries of others end static objects, too: they read {the entry before, what the function gets, the function}.
// RUN: %fe --opencl=0 --c++ --il %s | FileCheck %s
// CHECK: ((array-decay __entry__1) p+ 2)) = ((void *)__end__1)
// CHECK: __record_needed_destruction((array-decay __entry__1))
struct S { ~S() { } } s;
