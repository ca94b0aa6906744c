// Pointers to members as arguments of templates, in tables and in objects, thrown, converted and called for objects of
// derived classes.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -x vuz++ -O$l" %s i32[39]:0; done | \
// RUN:   FileCheck %s
// CHECK-COUNT-2: i32[]:4,13,-1,10,19,-8,78,4,10,5,5,5,3,17,1,1,12,1,3,19,1,5,1,3,3,1,1,1,1,1,16,4,-3,-6,14,4,7,12,8
extern "C" void _main();
struct A { int a; virtual int f(int x) { return x + a; } int g(int x) const { return x * a;
  } static int s(int x) { return x - 1; } int h[3]; A(int i) : a(i) { h[0] = i; h[1] = i + 1; h[2] = i + 2;
  } virtual ~A() {} };
struct P { long pad; virtual int q() { return 77; } P() : pad(3) {} };
struct B : P, A { int b; B(int i) : A(i), b(i * 2) {} int f(int x) { return x + a + b; } int q() { return 78; } };
struct C : B { C() : B(5) {} int f(int x) { return -x; } int g(int x) const { return 1000 + x;
  } operator int A::*() const { return &A::a; } };
typedef int (A::*AF)(int); typedef int (A::*AG)(int) const; typedef int (B::*BF)(int);
template <class T, int T::*M> int get(T &t) { return t.*M; }
template <class T, int (T::*F)(int)> int call(T &t, int x) { return (t.*F)(x); }
template <class T> struct Late { struct X; typedef int X::*M; struct Base { int b; }; struct X : Base { int x; }; };
static AF table[] = {&A::f, 0, &A::f};
static int A::*members[] = {&A::a, 0};
struct Holder { AF f; int A::*m; int (*s)(int); Holder() : f(&A::f), m(&A::a), s(&A::s) {} };
extern "C" void test(int *out) {
  _main();
  A a(3); B b(4); C c;
  AF f = &A::f; AG g = &A::g; BF bf = f, bf2 = &B::f; int (C::*cq)() = &P::q;
  *out++ = (a.*f)(1); *out++ = (b.*f)(1); *out++ = (c.*f)(1); *out++ = (c.*g)(2); *out++ = (b.*bf)(7);
  *out++ = (c.*bf2)(8); *out++ = (c.*cq)();
  int A::*m = &A::a; int B::*n = m; int B::*o = &B::b; int C::*p = o;
  *out++ = b.*n; *out++ = c.*p; *out++ = c.*m; *out++ = (&c)->*n;
  int (A::*h)[3] = &A::h; *out++ = (b.*h)[1];
  *out++ = get<A, &A::a>(a); *out++ = call<A, &A::f>(b, 5);
  *out++ = table[1] == 0; *out++ = table[0] == table[2]; *out++ = (a.*table[2])(9); *out++ = members[1] == 0;
  *out++ = a.*members[0];
  Holder k; *out++ = (b.*k.f)(1) + b.*k.m + k.s(3);
  *out++ = static_cast<AF>(bf) == f; *out++ = (a.*static_cast<AF>(bf))(2); *out++ = static_cast<int A::*>(n) == m;
  *out++ = a.*static_cast<int A::*>(n);
  *out++ = a.*(int A::*)c; int A::*z = 0; *out++ = !z; *out++ = n != 0; AF nf = 0; *out++ = !nf; BF bn = nf;
  *out++ = bn == 0; int B::*bz = z; *out++ = bz == 0;
  const A &ca = b; *out++ = (ca.*g)(4); *out++ = ca.*m; A *pa = &c; *out++ = (pa->*f)(3);
  *out++ = (pa->*(c.a == 5 ? &A::f : f))(6);
  try { throw f; } catch (AF x) { *out++ = (b.*x)(2); }
  try { throw m; } catch (int A::*x) { *out++ = b.*x; }
  // The function that such a call would reach, as GNU's dialect gives it.
  typedef int (*Plain)(const A *, int); pa = &a;
  *out++ = reinterpret_cast<Plain>(a.*f)(&a, 4); *out++ = ((Plain)(pa->*g))(&a, 4);
  Late<int>::X late; late.x = 8; Late<int>::M last = &Late<int>::X::x; *out++ = late.*last;
}
