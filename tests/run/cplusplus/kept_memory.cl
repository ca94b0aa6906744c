// Programs that never give memory back need no operator delete, though `new` names it in case that a constructor fails.
// Behind the length of an array, its elements lie as they want to.
// RUN: %run -k test -o "-w -x vuz++ -Wf,--opencl=0" %s i32[2]:0 | FileCheck %s
// CHECK: i32[]:21,1
typedef __typeof__(sizeof 0) size_t;
struct Seven { int n; Seven() : n(7) {} };
struct Wide { int n __attribute__((aligned(64))); ~Wide() {} };
static long long memory[64] __attribute__((aligned(64)));
static int used;
void *operator new(size_t n) { used += 8; return memory + used - 8; }
void *operator new[](size_t n) { return operator new(n); }
extern "C" void test(int *o) { o[0] = (new Seven)->n + (new Seven[2])[1].n + (new Seven[2][2])[1][0].n, o[1] = (size_t)new Wide[2] % 64 + 1; }
