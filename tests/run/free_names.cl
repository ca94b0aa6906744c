// Names of OpenCL C's functions are free in plain C: another object may have them. So may a weak function.
// RUN: %binaries objects "-Wf,--opencl=0" %s one.o "-Wf,--opencl=0 -DOTHER" %s other.o
// RUN: gcc $([ %host = x86 ] && echo -m32 -Wl,-z,notext) -no-pie one.o other.o -o program
// RUN: ${EMULATOR:-} ./program | FileCheck %s
// CHECK: 5 7 9 11
#ifdef OTHER
int barrier(int a, int b) { return a + b; }
void mem_fence(int *x) { *x += 4; }
int get_global_id(int x) { return x + 2; }
#else
int printf(const char *, ...), barrier(int, int), get_global_id(int);
void mem_fence(int *);
__attribute__((weak)) int get_work_dim(void) { return 11; }
int main() {
  int x = 3;
  mem_fence(&x);
  printf("%d %d %d %d\n", barrier(2, 3), x, get_global_id(7), get_work_dim());
  return 0;
}
#endif
