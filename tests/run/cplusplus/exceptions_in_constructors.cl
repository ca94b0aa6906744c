// Of an array, the elements that are there end when the next one's constructor fails.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -x vuz++ -O$l" %s i32[3]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:23,23,38
int log;
struct P { int d; P() : d(0) { ++log; if (log % 10 == 3) throw 5; } ~P() { log += 10; } };
struct Q { P p[5]; Q() {} };
extern "C" void test(int *results) {
  try { P p[4]; } catch (int) { results[0] = log; }
  log = 0;
  try { Q q; } catch (int) { results[1] = log; }
  log = 5;
  { P p[3]; }
  results[2] = log;
}
