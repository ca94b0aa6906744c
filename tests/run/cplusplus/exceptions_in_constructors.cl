// Of an array, the elements that are there end when the next one's constructor fails, and "new" gives its memory back.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -x vuz++ -O$l" %s i32[9]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:23,23,38,11,223,14,223,23,11
int log;
struct P { int d; P() : d(0) { ++log; if (log % 10 == 3) throw 5; } ~P() { log += 10; } };
char memory[256];
typedef __typeof__(sizeof(int)) size;
void *operator new(size) { return memory; }
void *operator new[](size) { return memory; }
void operator delete(void *p) { log += p == memory ? 200 : 1000000; }
void operator delete[](void *p) { operator delete(p); }
struct F { F() { throw 4; } };
struct N { int n; N(int i) : n(i) { if (i == 3) throw i; log = log * 10 + i; } ~N() { log = log * 10 + n; } };
int &at(const N &) { static int i; return i; }
int of(const N &n) { return n.n; }
struct Q { P p[5]; Q() {} };
extern "C" void test(int *results) {
  try { P p[4]; } catch (int) { results[0] = log; }
  log = 0;
  try { Q q; } catch (int) { results[1] = log; }
  log = 5;
  { P p[3]; }
  results[2] = log;
  log = 7;
  try { new F; } catch (int x) { results[3] = x + log / 200 + (log == 207) * 6; }
  log = 0;
  try { new P[5]; } catch (int) { results[4] = log; }
  log = 3;
  delete new P;
  results[5] = log - 200;
  log = 0;
  try { new P[5][2]; } catch (int) { results[6] = log; }
  log = 0;
  try { P p[2][2] = { }; } catch (int) { results[7] = log; }
  log = 0;                             // an assignment's left side comes first
  try { at(N(1)) = of(N(3)); } catch (int) { }
  try { at(N(3)) = of(N(2)); } catch (int) { }
  results[8] = log;
}
