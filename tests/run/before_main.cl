// Nothing calls functions at the start or end of a program, and a warning says so.
// RUN: %run -k f -o -Wf,--opencl=0 %s i32[1]:0 2>&1 | FileCheck %s
// CHECK-DAG: i32[]:3
// CHECK-DAG: line 6: warning: "constructor" isn
static int x = 3;
__attribute__((constructor)) static void before(void) { x = 4; }
void f(int *o) { *o = x; }
