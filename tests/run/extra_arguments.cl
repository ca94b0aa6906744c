/* Microsoft's C evaluates arguments that the function doesn't take, and drops them.
RUN: for l in 0 3; do %run -k test -o "-w -Wf,--microsoft -O$l" %s i32[3]:0; done | FileCheck %s
CHECK-COUNT-2: i32[]:6,4,2
*/
int one(int a) { return a + 1; }
void none(void) { }
kernel void test(global int *o) {
  int n = 2, m = 1;
  o[0] = one(5, n++, m *= 2);
  none(n++);
  o[1] = n;
  o[2] = m;
}
