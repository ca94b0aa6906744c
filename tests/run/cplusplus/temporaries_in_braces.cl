// An object in braces may be made from another one, which ends behind it. (End){3} ends with its expression.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0" %s i32[9]:0 | FileCheck %s
// CHECK: i32[]:5,6,7,8,9,10,0,3,7
static int live;
struct Text { int n; Text(int i) : n(i) { ++live; } Text(const Text &o) : n(o.n) { ++live; } ~Text() { --live; } };
struct S { int n; S(const Text &t) : n(t.n) { ++live; } S(const S &o) : n(o.n) { ++live; } ~S() { --live; } };
struct P { int i; S s; };
struct End { int n; ~End() { live += n; } };
int sum(const End *e) { return e[0].n + e[1].n; }
extern "C" void test(int *o) {
  { S all[] = {S(Text(5)), Text(6)}; o[0] = all[0].n; o[1] = all[1].n; }
  { P p = {3, S(Text(7))}, q[] = {{3, Text(8)}, {4, S(Text(9))}}; o[2] = p.s.n; o[3] = q[0].s.n; o[4] = q[1].s.n; }
  { int all[] = {Text(10).n}; o[5] = all[0]; }
  o[6] = live;
  o[7] = (End){3}.n;
  (void)sum((End[2]){{1}, {3}});
  o[8] = live;
}
