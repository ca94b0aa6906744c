// Member functions reach their object in any address space, and an object stays where it was made.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -O$l" %s i32[1]:0 i32[3]:0; done; done | FileCheck %s
// CHECK: i32[]:-14
// CHECK-NEXT: i32[]:14,102,11111
// CHECK: i32[]:-14
// CHECK-NEXT: i32[]:14,102,11111
// CHECK: i32[]:-14
// CHECK-NEXT: i32[]:14,102,11111
// CHECK: i32[]:-14
// CHECK-NEXT: i32[]:14,102,11111
class Counter {
  int n;
 public:
  Counter(int start) : n(start) {}
  ~Counter() { n = -n; }
  int next() { n += 2; return n; }
};
struct Self {
  Self *me;
  Self() : me(this) {}
  Self(const Self &) : me(this) {}
  int right() const { return me == this; }
};
Self make() { Self s; return s; }
Self pass(Self s) { return s; }
int is_right(Self s) { return s.right(); }
kernel void k(global Counter *c, global int *out) {
  new (c) Counter(10);
  c->next();
  out[0] = c->next();
  delete c;
  Counter own(100);
  out[1] = own.next();
  Self s = make(), t(pass(s));
  out[2] = s.right() + 10 * t.right() + 100 * is_right(t) + 1000 * is_right(make()) + 10000 * pass(make()).right();
}
