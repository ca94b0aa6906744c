// Objects that give up what they have, enumerations with scopes, conversions for conditions alone.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -Wf,--c++11 -O$l" %s i32[16]:0; done; done | FileCheck %s
// RUN: %run -k thrown -o "-x vuz++ -w -Wf,--c++11,--exceptions -DTHROWN" %s i32[6]:0 | FileCheck %s --check-prefix=THROWN
// THROWN: i32[]:110,101,210,301,0,7
// CHECK-COUNT-4: i32[]:11,1,5,0,24,12,1,23,221,30,34,12,5577,121253,12,2445
struct S {
  int *p;
  S(int *q) : p(q) { ++*p; }
  S(S &&o) : p(o.p) { o.p = nullptr; }
  ~S() { if (p) *p += 10; }
};
S make(int *q) {
  S s(q);
  return static_cast<S &&>(s);
}

struct B {
  using I = int;
  I v;
  explicit operator bool() const { return v; }
};

enum class E : char { a = 1, b };
int pick(E e) {
  switch (e) {
    case E::a: return 10;
    case E::b: return 20;
  }
  return 0;
}

struct C {
  int n;
  C(int i) : n(i) { }
  C(const C &o) : n(o.n) { }
  C(C &&o) : n(o.n) { o.n = 0; }
  C &operator=(C o) {
    n = o.n;
    return *this;
  }
};
const C constant_one() { return 1; }
int which(const C &) { return 2; }
int which(C &&) { return 1; }
int nearest(C &&) { return 1; }
int nearest(const C &&) { return 2; }
struct OnlyMoves {
  int n;
  OnlyMoves(int i) : n(i) { }
  OnlyMoves(OnlyMoves &&o) : n(o.n * 10) { }
  OnlyMoves(const OnlyMoves &) = delete;
};
struct Counted {
  int n;
  Counted(int i) : n(i) { }
  Counted(const Counted &o) : n(o.n + 2) { }
};
struct Last : Counted, C {             // a part doesn't lie where the object begins
  Last() : Counted(3), C(5) { }
};
int part(C &&c) { return c.n; }
struct Two { C a[2]; };
struct Gives { operator C &&() const { return static_cast<C &&>(*c); } C *c; };
struct Becomes {                       // where it is asked to
  explicit operator C() const { return 4; }
  explicit operator B() const {
    B b = {5};
    return b;
  }
};
struct Picky {
  int n;
  Picky(int i) : n(i) { }
  Picky(const Picky &) : n(1) { }
  template <class T> explicit Picky(T &) : n(2) { }
};
struct Lends { operator C &() const { return *c; } C *c; };
int named(C &) { return 1; }
int named(C &&) { return 2; }
struct Which { int get() { return 1; } int get() const { return 2; } };
template <class T> int by_default(T, int i = [](int j) { return j + 1; }(4)) { return i; }
OnlyMoves pass(OnlyMoves o) { return o; }
template <class F> auto call(F &&f) -> decltype(f(1)) { return f(1); }

kernel void k(global int *o) {
  int n = 0;
  {
    S a(make(&n)), b(static_cast<S &&>(a));
    o[1] = a.p == nullptr;
  }
  o[0] = n;
  B b = {2};
  o[2] = b ? 5 : 6;
  o[3] = !b;
  E e = E::b;
  o[4] = pick(e) + (e == E::b) + (int)e + sizeof e;
  o[5] = pick(E::a) + (int)E::b;
  o[6] = sizeof(E);
  C from(2), to(3);
  to = from;                           // copied: it has a name
  o[7] = to.n * 10 + from.n + 1;
  o[9] = pass(3).n;
  Counted two[2] = {1, 2};
  o[10] = [=] { return two[0].n * 10 + two[1].n; }();    // each element is copied
  o[8] = which(constant_one()) * 100 + which(from) * 10 + which(C(1)) + call([](int i) { return i - 1; });
  o[11] = 10 * nearest(1) + nearest(constant_one());
  Last last;
  C &&c = static_cast<C &&>(last);
  o[12] = part((C &&)last) * 1000 + part((C &&)Last()) * 100;
  Two two_of = {{1, 2}};
  Gives gives = {&to};
  Lends lends = {&to};
  o[14] = named(lends) * 10 + named(gives);
  const Which fixed = Which();
  const C &value = n ? static_cast<const C &&>(from) : to;
  const C constant_c(1), &other = n ? static_cast<C &&>(from) : constant_c;
  auto copy = fixed;                   // isn't const
  o[13] = which(static_cast<Two &&>(two_of).a[1]) * 100000 + which(two_of.a[1]) * 10000 + copy.get() * 1000 +
          (n ? gives : to).n * 100 + by_default(1) * 10 + (&value != &from) + 2 * (&other != &from);
  c.n = 7;
  Becomes becomes;
  C made(becomes);
  B plain(becomes);
  Picky picky(3);
  o[15] = [=] { return picky.n; }() * 1000 + made.n * 100 + static_cast<C>(becomes).n * 10 + plain.v;
  o[12] += part(static_cast<C &&>(last)) + 10 * static_cast<Last &&>(c).C::n;
}

#ifdef THROWN
// What is thrown may go where nobody sees it again: neither behind the "try", nor as a parameter.
struct Thrown { int n; Thrown(int i) : n(i) { } Thrown(const Thrown &o) : n(o.n + 1) { } Thrown(Thrown &&o) : n(o.n + 10) { } };
void end(int i, Thrown p) {
  Thrown t(100);
  if (i == 0) throw t;
  if (i == 3) throw p;
  try {
    if (i == 1) throw t;
    Thrown u(200);
    throw u;
  } catch (Thrown &e) { throw; }
}
// What a closure has copied ends when the next copy fails.
struct Live { int *n; Live(int *p) : n(p) { ++*n; } Live(const Live &o) : n(o.n) { ++*n; } ~Live() { --*n; } };
struct Fails { int n; Fails() : n(7) { } Fails(const Fails &o) { throw o.n; } };
typedef int (Fails::*Function)();
decltype(nullptr) none() { return nullptr; }
kernel void thrown(global int *o) {
  for (int i = 0; i < 4; ++i) try { end(i, 300); } catch (const Thrown &t) { o[i] = t.n; }
  int n = 0;
  {
    Live one(&n), two[2] = {&n, &n};
    Fails last;
    try { [one, two, last] { }; } catch (int i) { o[5] = i; }
  }
  o[4] = n;
  Function f = none();
  if (f) o[4] = -1;
}
#endif
