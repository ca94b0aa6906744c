// Plain C names weakly what another object may have. What is "used" stays, though nobody names it.
// RUN: %binaries objects "-w -Wf,--opencl=0 -O3" %s one.o "-Wf,--opencl=0 -DOTHER" %s other.o; nm one.o | FileCheck --check-prefix=KEPT %s
// RUN: gcc $([ %host = x86 ] && echo -m32 -Wl,-z,notext) -no-pie one.o other.o -o program
// RUN: ${EMULATOR:-} ./program | FileCheck %s
// CHECK: 2 -1 5 -1 8 -1 4
// KEPT-DAG: t called
// KEPT-DAG: d kept
// KEPT-DAG: b empty
// KEPT-DAG: d called.local
// KEPT-DAG: V weak
#ifdef OTHER
int here(int x) { return x + 1; }
int there = 5, thing = 8;
#else
int printf(const char *, ...), here(int) __attribute__((weak)), nowhere(int) __attribute__((weak));
extern int there __attribute__((weak)), missing __attribute__((weak));
static int reference __attribute__((weakref("thing"))), lost __attribute__((weakref("nothing")));
static int other(int) __attribute__((weakref("here")));
static int kept __attribute__((used)) = 3, empty __attribute__((used));
__attribute__((used)) static void called(void) { static int local __attribute__((used)) = 1; }
int weak __attribute__((weak));
int main(void) {
  printf("%d %d %d %d %d %d %d\n", here(1), nowhere ? nowhere(1) : -1, there, &missing ? missing : -1, reference,
         &lost ? lost : -1, other(3));
  return 0;
}
#endif
