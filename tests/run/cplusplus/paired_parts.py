"""Parts of class templates for random_pairs.py: what is declared, where it is defined, who uses it, and how."""
import itertools
import random
import re

from paired_declarations import USERS

START = USERS + """
template <class A> A &lone() { static A a; return a; }
template <class T> struct Box { T x; typedef T type; enum { n = sizeof(T) }; };
template <class T> T same(T t) { return t; }
template <class T, T V> struct Typed { static int get() { return (int)V; } };
template <class T, int T::*P> struct Data { static int get() { return lone<T>().*P; } };
template <class T, int (T::*P)(int)> struct Call { static int get() { return (lone<T>().*P)(5); } };
"""
# The part as a whole; declared, and defined outside; uses. T is the class's parameter, an int; W a number that a
# specialisation has for itself. ~ qualifies, ^ is "typename" and % "template" where needed; OB is an object of CLASS.
PARTS = {
    "function": (
        "int f(T x) { return x + W; }", "int f(T);", "HEAD int S::f(T x) { return x + W; }",
        "~f(1)|(OB.*&CLASS::f)(2)|Call<CLASS, &CLASS::f>::get()|OB.f(3)|OB.CLASS::f(4)"),
    "static function": (
        "static int f(T x) { return x + W; }", "static int f(T);", "HEAD int S::f(T x) { return x + W; }",
        "~f(1)|Fun<&CLASS::f>::get()|Fun<CLASS::f>::get()|FunRef<CLASS::f>::get()|call(~f)|callAny(&CLASS::f)"),
    "overloads": (
        "int f(T) { return W; } int f(T) const { return W + 1; } int f(T *) { return W + 2; } template <class U> int "
        "f(U) { return W + 3; }", "int f(T); int f(T) const; int f(T *); template <class U> int f(U);",
        "HEAD template <class U> int S::f(U) { return W + 3; } HEAD int S::f(T *) { return W + 2; } HEAD int S::f(T) { "
        "return W; } HEAD int S::f(T) const { return W + 1; }",
        "~f(1)|~f((int *)0)|~f('a')|((const CLASS &)OB).f(1)|~%f<char>(1)|~%f<>(1)|Call<CLASS, &CLASS::f>::get()"),
    "default arguments": (
        "int f(T x, T y = W, int z = sizeof(T), T *p = 0) { return x + y * z + (p != 0); }",
        "int f(T x, T y = 7, int z = sizeof(T), T *p = 0);",
        "HEAD int S::f(T x, T y, int z, T *p) { return x + y * z + W + (p != 0); }",
        "~f(1)|~f(1, 2)|~f(1, 2, 3)|(~f)(1)"),
    "defaults that are parts": (
        "", "int f(int x = k + later(), int y = s); static int later(); enum { k = sizeof(T) + 1 }; static int s;",
        "HEAD int S::f(int x, int y) { return x + y + W; } HEAD int S::later() { return W; } HEAD int S::s = 9;",
        "~f()|~f(1)|OB.f()"),
    "member template": (
        "template <class U> int m(U x) { return x + sizeof(U) + W; }", "template <class U> int m(U);",
        "HEAD template <class V> int S::m(V x) { return x + sizeof(V) + W; }",
        "~m('a')|~%m<char>(1)|(~m)(1)|(OB.*&CLASS::%m<int>)(2)|Call<CLASS, &CLASS::%m<int> >::get()|Call<CLASS, "
        "&CLASS::m>::get()|OB.%m<short>(1)|OB.CLASS::%m<short>(1)"),
    "static member template": (
        "template <class U> static int m(U x) { return x + sizeof(U) + W; }", "template <class U> static int m(U);",
        "HEAD template <class V> int S::m(V x) { return x + sizeof(V) + W; }",
        "~m('a')|~%m<char>(1)|call(~m)|call(~%m<int>)|call(&CLASS::%m<int>)|Fun<&CLASS::%m<int> >::get()|"
        "Fun<CLASS::m>::get()|callDouble(~m)"),
    "template of a value": (
        "template <int N> int m() { return N + W; } template <int N, class U> int m(U) { return N + sizeof(U); }",
        "template <int N> int m(); template <int N, class U> int m(U);",
        "HEAD template <int N> int S::m() { return N + W; } HEAD template <int N, class U> int S::m(U) { return N + "
        "sizeof(U) + W; }", "~%m<3>()|~%m<3>('a')|~%m<sizeof(int)>()|~%m<(3 > 2)>()|(OB.*&CLASS::%m<3>)()"),
    "template of the class's type": (
        "", "template <T N> int m(); template <T *P> int p(); static T s;",
        "HEAD template <T N> int S::m() { return N + W; } HEAD template <T *P> int S::p() { return *P + W; } HEAD T "
        "S::s = W;", "~%m<3>()|~%p<&CLASS::s>()"),
    "template of a template": (
        "template <template <class> class Q> int m() { return sizeof(Q<char>) + W; } template <template <class> class "
        "Q, class U> int m(Q<U>) { return sizeof(U) + W; }",
        "template <template <class> class Q> int m(); template <template <class> class Q, class U> int m(Q<U>);",
        "HEAD template <template <class> class Q> int S::m() { return sizeof(Q<char>) + W; } HEAD template <template "
        "<class> class Q, class U> int S::m(Q<U>) { return sizeof(U) + W; }",
        "~%m<Box>()|~m(Box<short>())|~%m<Box, int>(Box<int>())"),
    "template of members": (
        "T a, b; int g(int i) { return i + W; } S() : a(5), b(6) { } template <T S::*P> int m() { return this->*P; } "
        "template <int (S::*P)(int)> int p() { return (this->*P)(W); }",
        "T a, b; int g(int); S(); template <T S::*P> int m(); template <int (S::*P)(int)> int p();",
        "HEAD S::S() : a(W), b(6) { } HEAD int S::g(int i) { return i + W; } HEAD template <T S::*P> int S::m() { "
        "return this->*P; } HEAD template <int (S::*P)(int)> int S::p() { return (this->*P)(W); }",
        "~%m<&CLASS::a>()|~%m<&CLASS::b>()|~%p<&CLASS::g>()|Data<CLASS, &CLASS::a>::get()"),
    "static value": (
        "", "static T s; static T &get();", "HEAD T S::s = W; HEAD T &S::get() { return s; }",
        "~s|++~get()|*&~s|Var<&CLASS::s>::get()|Ref<CLASS::s>::get()|(~s = 7)|&~get() == &CLASS::s"),
    "static array": (
        "", "static T s[sizeof(T)], t[], *u;",
        "HEAD T S::s[sizeof(T)] = { 1, W }; HEAD T S::t[] = { 1, 2, W }; HEAD T *S::u = s + 1;",
        "~s[1]|~t[2]|*~u|~u - ~s|Var<CLASS::s>::get()|sizeof(~s)|1[~t]"),
    "static object": (
        "", "struct I { T x; int get() const { return x; } }; static I s; static const I t;",
        "HEAD TYPENAME S::I S::s = { W }; HEAD const TYPENAME S::I S::t = { W };", "~s.x|~t.get()|(&CLASS::t)->get()"),
    "constant": (
        "static const T k = W; static const int l = sizeof(T) + k; enum { e = l + 1 };",
        "static const T k = 5; static const int l = sizeof(T) + k; enum { e = l + 1 };",
        "HEAD const T S::k; HEAD const int S::l;",
        "~k|~l|~e|Num<~l>::get()|Num<CLASS::e>::get()|Typed<int, CLASS::k>::get()|(1 ? ~k : 2)"),
    "enumeration": (
        "enum E { a = sizeof(T), b = a + W }; static int f(E) { return W; } static int f(int) { return 1; } E e() { "
        "return b; }", "enum E { a = sizeof(T), b }; static int f(E); static int f(int); E e();",
        "HEAD int S::f(E) { return W; } HEAD int S::f(int) { return 1; } HEAD TYPENAME S::E S::e() { return b; }",
        "~a|~b|~f(~b)|~f(~e())|^~E(5) == ~b|Typed<^CLASS::E, CLASS::b>::get()|~f((^CLASS::E)3)|~a \\| ~b"),
    "type": (
        "typedef T type; typedef T row[W]; typedef S self; typedef Box<T> box; typedef typename Box<T>::type deep; "
        "static int g(T x) { return x + 1; }",
        "typedef T type; typedef T row[W]; typedef S self; typedef Box<T> box; typedef typename Box<T>::type deep; "
        "typedef int fun(T); static fun g;", "HEAD int S::g(T x) { return x + 1; }",
        "^CLASS::type(3)|sizeof(^CLASS::row)|sizeof(^CLASS::self)|^CLASS::box().x|^CLASS::deep(4)|~g(2)|"
        "static_cast<^CLASS::type>(3.5)|(^CLASS::deep)3.5|Type<^CLASS::type *>::get()|^CLASS::self::self::type(3)|"
        "^CLASS::box::type(2)|call(~g)"),
    "member class": (
        "struct I { T x; I(T i = W) : x(i) { } int get() { return x; } static int s() { return W; } struct J { enum { "
        "n = sizeof(T) }; }; }; I i() { return I(); }", "struct I; I i();",
        "HEAD struct S::I { T x; I(T i = W) : x(i) { } int get(); static int s() { return W; } struct J { enum { n = "
        "sizeof(T) }; }; }; HEAD TYPENAME S::I S::i() { return I(); } HEAD int S::I::get() { return x; }",
        "~i().get()|^CLASS::I(3).x|CLASS::I::s()|CLASS::I::J::n|^CLASS::I().get()|sizeof(^CLASS::I)|~i().x"),
    "member class template": (
        "template <class U> struct C { U x; static int get() { return sizeof(U) + sizeof(T) + W; } typedef U type; "
        "enum { n = sizeof(U) }; int own(T t) { return t + W; } };", "template <class U> struct C;",
        "HEAD template <class U> struct S::C { U x; static int get(); typedef U type; enum { n = sizeof(U) }; int "
        "own(T t); }; HEAD template <class U> int S::C<U>::get() { return sizeof(U) + W; } HEAD template <class U> int "
        "S::C<U>::own(T t) { return t + W; }",
        "CLASS::%C<char>::get()|CLASS::%C<int>::n|^CLASS::%C<char>().own(3)|sizeof(^CLASS::%C<short>)|"
        "^CLASS::%C<int>::type(3)|Temp<CLASS::%C>::get()|Type<^CLASS::%C<char> >::get()"),
    "member class template's parts": (
        "",
        "template <class U> struct C { static int get(); static int s; template <class V> int in(V); template <class "
        "V> struct D { static int get(); }; };",
        "HEAD template <class U> int S::C<U>::s = W; HEAD template <class U> int S::C<U>::get() { return s; } HEAD "
        "template <class U> template <class V> int S::C<U>::in(V) { return sizeof(V) + W; } HEAD template <class U> "
        "template <class V> int S::C<U>::D<V>::get() { return sizeof(V) + W; }",
        "CLASS::%C<int>::get()|^CLASS::%C<char>().in('a')|^CLASS::%C<char>().%in<short>(1)|"
        "CLASS::%C<char>::%D<short>::get()"),
    "partial specialisations": (
        "template <class U, int N = 1> struct C { enum { n = W }; }; template <class U> struct C<U *> { enum { n = W + "
        "1 }; }; template <int N> struct C<T, N> { enum { n = W + N }; }; template <class U> struct C<U(T)> { enum { n "
        "= W + 20 }; };", "template <class U, int N = 1> struct C;",
        "HEAD template <class U, int N> struct S::C { enum { n = W }; }; HEAD template <class U> struct S::C<U *, 1> { "
        "enum { n = W + 1 }; }; HEAD template <class U, int N> struct S::C<U[N], 2> { enum { n = W + N }; };",
        "CLASS::%C<char>::n|CLASS::%C<char *>::n|CLASS::%C<int>::n|CLASS::%C<int, 5>::n|CLASS::%C<char(int)>::n|"
        "CLASS::%C<char[7], 2>::n"),
    "recursive template": (
        "template <int N, class D = T> struct F { enum { v = N * F<N - 1, D>::v }; }; template <class D> struct F<0, "
        "D> { enum { v = W }; };", "", "", "CLASS::%F<3>::v|CLASS::%F<0>::v|Num<CLASS::%F<2>::v>::get()"),
    "defaults of a member template": (
        "template <class U = T, int N = sizeof(U) + 1, template <class> class Q = Box> struct C { enum { n = N + "
        "sizeof(Q<U>) }; };", "template <class U = T, int N = sizeof(U) + 1, template <class> class Q = Box> struct C;",
        "HEAD template <class U, int N, template <class> class Q> struct S::C { enum { n = N + sizeof(Q<U>) + W }; };",
        "CLASS::%C<>::n|CLASS::%C<char>::n|CLASS::%C<char, 3>::n|CLASS::%C<short, 1, Box>::n"),
    "class of places": (
        "",
        "static T s; T a; int g(int i); S(); template <T *P> struct A { static int get(); }; template <T S::*P> struct "
        "B { static int get(S &o) { return o.*P; } }; template <int (S::*P)(int)> struct C { static int get(S &o) { "
        "return (o.*P)(1); } }; template <T &P> struct D { static int get(); }; int all();",
        "HEAD T S::s = W; HEAD int S::g(int i) { return i + W; } HEAD S::S() : a(W) { } HEAD template <T *P> int "
        "S::A<P>::get() { return *P; } HEAD template <T &P> int S::D<P>::get() { return P; } HEAD int S::all() { "
        "return A<&S::s>::get() + B<&S::a>::get(*this) + C<&S::g>::get(*this) + D<s>::get(); }",
        "~all()|CLASS::%A<&CLASS::s>::get()|CLASS::%B<&CLASS::a>::get(OB)|CLASS::%C<&CLASS::g>::get(OB)|"
        "CLASS::%D<CLASS::s>::get()"),
    "conversion": (
        "operator T() const { return W; } operator T *() { return 0; }", "operator T() const; operator T *();",
        "HEAD S::operator T() const { return W; } HEAD S::operator T *() { return 0; }",
        "int(OB)|OB.operator int()|static_cast<int>(OB)|(int *)OB == 0|over((int)OB)|(OB.*&CLASS::operator int)()|"
        "((const CLASS &)OB) + 1"),
    "conversion template": (
        "template <class U> operator U *() const { return (U *)(W * 16); } template <class U> operator Box<U>() const "
        "{ Box<U> b = { W }; return b; }",
        "template <class U> operator U *() const; template <class U> operator Box<U>() const;",
        "HEAD template <class U> S::operator U *() const { return (U *)(W * 16); } HEAD template <class U> S::operator "
        "Box<U>() const { Box<U> b = { W }; return b; }",
        "(int)(long)(char *)OB|Box<int>(OB).x|static_cast<Box<char> >(OB).x|(int)(long)OB.operator short *()|"
        "(int)(long)static_cast<int *>(OB)"),
    "constructor template": (
        "int v; S() : v(1) { } template <class U> S(U *p) : v(sizeof(U) + W) { } template <class U> S(const Box<U> &b, "
        "int u = 2) : v(b.x + u) { }",
        "int v; S(); template <class U> S(U *); template <class U> S(const Box<U> &, int = 2);",
        "HEAD S::S() : v(W) { } HEAD template <class U> S::S(U *p) : v(sizeof(U) + W) { } HEAD template <class U> "
        "S::S(const Box<U> &b, int u) : v(b.x + u + W) { }",
        "CLASS((char *)0).v|CLASS(Box<int>()).v|static_cast<CLASS>((int *)0).v|((CLASS)(short *)0).v|CLASS(Box<int>(), "
        "3).v|OB.v"),
    "other instances": (
        "T v; S() : v(W) { } template <class U> S(const S<U> &o) : v(o.v + 1) { } template <class U> S "
        "&operator=(const S<U> &o) { v = o.v + 2; return *this; } template <class> friend struct S; private: T hidden;",
        "", "", "CLASS(OB).v|(OB = OB).v|CLASS(lone<OTHER>()).v|(OB = lone<OTHER>()).v"),
    "operator template": (
        "template <class U> int operator+(U x) { return x + sizeof(U) + W; } template <class U> int operator()(U, T) { "
        "return sizeof(U) + W; } template <class U> T operator[](U *) { return sizeof(U); }",
        "template <class U> int operator+(U); template <class U> int operator()(U, T); template <class U> T "
        "operator[](U *);",
        "HEAD template <class U> int S::operator+(U x) { return x + sizeof(U) + W; } HEAD template <class U> int "
        "S::operator()(U, T) { return sizeof(U) + W; } HEAD template <class U> T S::operator[](U *) { return W; }",
        "OB + 'a'|OB('a', 1)|OB[\"a\"]|~operator+(1)|~%operator+<char>(1)|OB.%operator()<char>(1, 2)|"
        "(OB.*&CLASS::%operator+<int>)(1)"),
    "operators": (
        "T n; S() : n(W) { } S &operator++() { ++n; return *this; } S *operator->() { return this; } T &operator*() { "
        "return n; } bool operator==(const S &o) const { return n == o.n; } S operator-() const { S s; s.n = -n; "
        "return s; }",
        "T n; S(); S &operator++(); S *operator->(); T &operator*(); bool operator==(const S &) const; S operator-() "
        "const;",
        "HEAD S::S() : n(W) { } HEAD TYPE &S::operator++() { ++n; return *this; } HEAD TYPE *S::operator->() { return "
        "this; } HEAD T &S::operator*() { return n; } HEAD bool S::operator==(const S &o) const { return n == o.n; } "
        "HEAD TYPE S::operator-() const { S s; s.n = -n; return s; }",
        "(++OB).n|OB->n|*OB|OB == OB|(-OB).n|OB->operator->()->n|(OB.*&CLASS::operator==)(OB)"),
    "friend": (
        "T h; S() : h(W) { } friend int fr(const S &o) { return o.h + W; } friend int fr(S *o, T t) { return t; } "
        "template <class U> friend int ft(const S &o, U u) { return o.h + sizeof(U); } friend int operator%(const S &, "
        "T t) { return t + W; }", "", "", "fr(OB)|fr(&OB, 3)|ft(OB, 'a')|OB % 3|fr(CLASS())"),
    "virtual function": (
        "virtual int v(T x) { return x + W; } virtual ~S() { } int w() { return v(1); }",
        "virtual int v(T x); virtual ~S(); int w();",
        "HEAD int S::v(T x) { return x + W; } HEAD S::~S() { } HEAD int S::w() { return v(1); }",
        "~v(1)|~w()|OB.CLASS::v(2)|(OB.*&CLASS::v)(3)|Call<CLASS, &CLASS::v>::get()"),
    "data": (
        "T x, y[sizeof(T)], b : sizeof(T); T (*p)(T); Box<T> o; S() : x(W), p(same<T>) { y[1] = W; b = 3; o.x = W; } "
        "union { T i; char c; };",
        "T x, y[sizeof(T)], b : sizeof(T); T (*p)(T); Box<T> o; S(); union { T i; char c; };",
        "HEAD S::S() : x(W), p(same<T>) { y[1] = W; b = 3; o.x = W; }",
        "~x|~y[1]|~b|~p(3)|~o.x|OB.*&CLASS::x|Data<CLASS, &CLASS::x>::get()|sizeof(~y)|(~i = 3, ~c)|~o.Box<int>::x"),
    "local things": (
        "static int f(T x) { static T n = W; struct L { T y; int get() { return y + W; } } l = { x }; enum { e = "
        "sizeof(T) }; return l.get() + e + ++n; }", "static int f(T);",
        "HEAD int S::f(T x) { static T n = W; struct L { T y; int get() { return y + W; } } l = { x }; enum { e = "
        "sizeof(T) }; return l.get() + e + ++n; }", "~f(1)|call(~f)"),
    "function giving a function": (
        "static int g(T x) { return x + W; } int (*f(T))(T) { return g; } T (&r())[2] { static T a[2] = { 1, W }; "
        "return a; }", "static int g(T x) { return x + W; } int (*f(T))(T); T (&r())[2];",
        "HEAD int (*S::f(T))(T) { return g; } HEAD T (&S::r())[2] { static T a[2] = { 1, W }; return a; }",
        "~f(1)(2)|~r()[1]|sizeof(~r())|(*~f(1))(2)|call(~f(1))"),
    "rebind": (
        "template <class U> struct R { typedef S<U> other; typedef U *p; }; typedef typename R<char>::p cp; template "
        "<class A> static int r(A) { return sizeof(typename A::template R<short>::p) + W; }",
        "template <class U> struct R; template <class A> static int r(A);",
        "HEAD template <class U> struct S::R { typedef U *p; typedef U v[W]; }; HEAD template <class A> int S::r(A) { "
        "return sizeof(typename A::template R<short>::v) + W; }", "~r(OB)|sizeof(^CLASS::%R<short>::p)"),
    "substitution": (
        "typedef char yes; struct no { char c[2]; }; struct I { typedef int has; T x; }; template <class U> static yes "
        "t(typename U::has *) { return 0; } template <class U> static no t(...) { return no(); } template <class U, "
        "int> struct V { typedef int type; }; template <class U> static yes z(typename V<U, sizeof(U().x)>::type) { "
        "return 0; } template <class U> static no z(...) { return no(); }",
        "typedef char yes; struct no { char c[2]; }; struct I { typedef int has; T x; }; template <class U> static yes "
        "t(typename U::has *); template <class U> static no t(...); template <class U, int> struct V { typedef int "
        "type; }; template <class U> static yes z(typename V<U, sizeof(U().x)>::type); template <class U> static no "
        "z(...);",
        "HEAD template <class U> TYPENAME S::yes S::t(typename U::has *) { return W; } HEAD template <class U> "
        "TYPENAME S::no S::t(...) { return no(); } HEAD template <class U> TYPENAME S::no S::z(...) { return no(); }",
        "sizeof(~%t<int>(0))|sizeof(~%t<^CLASS::I>(0))|sizeof(~%z<^CLASS::I>(0))|sizeof(~%z<int>(0))"),
    "own base": (
        "template <class D> struct B { int call() { return static_cast<D *>(this)->own() + W; } }; struct I : B<I> { T "
        "x; I() : x(W) { } int own() { return x; } }; int f() { I i; return i.call(); }",
        "template <class D> struct B; struct I; int f();",
        "HEAD template <class D> struct S::B { int call(); }; HEAD template <class D> int S::B<D>::call() { return "
        "static_cast<D *>(this)->own() + W; } HEAD struct S::I : B<I> { T x; I() : x(W) { } int own(); }; HEAD int "
        "S::I::own() { return x; } HEAD int S::f() { I i; return i.call(); }",
        "~f()|^CLASS::I().call()|^CLASS::I().own()"),
    "base of a parameter": (
        "template <class P> struct H : P { int g() { return this->x + P::n + W; } using P::get; }; struct P { enum { n "
        "= sizeof(T) }; T x; P() : x(W) { } int get() { return x; } }; template <template <class> class Q> struct M : "
        "Q<T> { int g() { return sizeof(this->x) + M::n; } };",
        "template <class P> struct H; struct P { enum { n = sizeof(T) }; T x; P() : x(3) { } int get(); }; template "
        "<template <class> class Q> struct M;",
        "HEAD template <class P> struct S::H : P { int g(); using P::get; }; HEAD template <class P> int S::H<P>::g() "
        "{ return this->x + P::n + W; } HEAD int S::P::get() { return x + W; } HEAD template <template <class> class "
        "Q> struct S::M : Q<T> { int g() { return sizeof(this->x) + M::n + W; } };",
        "^CLASS::%H<^CLASS::P>().g()|^CLASS::%H<^CLASS::P>().get()|^CLASS::%M<Box>().g()"),
    "list of types": (
        "struct N { enum { n = 0 }; }; template <class H, class L> struct C { enum { n = 1 + L::n }; typedef H head; "
        "typedef L tail; }; template <class L, int I> struct At : At<typename L::tail, I - 1> { }; template <class L> "
        "struct At<L, 0> { typedef typename L::head type; }; typedef C<T, C<char, C<short, N> > > all; enum { size = "
        "sizeof(typename At<all, 2>::type) + W };", "", "",
        "^CLASS::all::n|sizeof(^CLASS::%At<^CLASS::all, 1>::type)|~size|^CLASS::all::tail::n|^CLASS::%C<char, "
        "^CLASS::N>::n"),
    "enumeration as argument": (
        "enum E { a, b = W, c = sizeof(T) }; template <E V> struct G { enum { n = V + 1 }; }; template <E V> int g() { "
        "return V + W; } template <int D> struct G2 { enum { n = D }; };",
        "enum E { a, b = 3, c = sizeof(T) }; template <E V> struct G; template <E V> int g(); template <int D> struct "
        "G2 { enum { n = D }; };",
        "HEAD template <TYPENAME S::E V> struct S::G { enum { n = V + W }; }; HEAD template <TYPENAME S::E V> int "
        "S::g() { return V + W; }",
        "CLASS::%G<CLASS::b>::n|~%g<CLASS::c>()|CLASS::%G2<CLASS::c>::n|CLASS::%G<(^CLASS::E)2>::n"),
    "functions as arguments": (
        "static int s(int i) { return i + W; } int m(int i) { return i * W; } template <int (*F)(int)> int f() { "
        "return F(W); } template <int (&F)(int)> static int r() { return F(2); } template <class F> int c(F f) { "
        "return f(3); } template <class O, class F> static int p(O &o, F f) { return (o.*f)(3); }",
        "static int s(int i); int m(int i); template <int (*F)(int)> int f(); template <int (&F)(int)> static int r(); "
        "template <class F> int c(F f); template <class O, class F> static int p(O &o, F f);",
        "HEAD int S::s(int i) { return i + W; } HEAD int S::m(int i) { return i * W; } HEAD template <int (*F)(int)> "
        "int S::f() { return F(W); } HEAD template <int (&F)(int)> int S::r() { return F(2); } HEAD template <class F> "
        "int S::c(F f) { return f(3); } HEAD template <class O, class F> int S::p(O &o, F f) { return (o.*f)(3); }",
        "~%f<&CLASS::s>()|~%f<CLASS::s>()|~%r<CLASS::s>()|~c(&CLASS::s)|~c(CLASS::s)|~p(OB, &CLASS::m)"),
    "conversions to functions": (
        "typedef int F(T); static int s(T i) { return i + W; } operator F *() const { return s; }",
        "typedef int F(T); static int s(T i); operator F *() const;",
        "HEAD int S::s(T i) { return i + W; } HEAD S::operator F *() const { return s; }",
        "OB(2)|(*OB)(3)|call(OB)|((int (*)(int))OB)(2)"),
    "conversion to a member type": (
        "struct I { T x; }; typedef T row[2]; T a[2]; S() { a[1] = W; } operator I() const { I i = { W }; return i; } "
        "operator typename Box<T>::type &() { return a[1]; } operator row &() { return a; }",
        "struct I { T x; }; typedef T row[2]; T a[2]; S(); operator I() const; operator row &();",
        "HEAD S::S() { a[1] = W; } HEAD S::operator I() const { I i = { W }; return i; } HEAD S::operator row &() { "
        "return a; }", "^CLASS::I(OB).x|static_cast<int &>(OB)|((int (&)[2])OB)[1]"),
    "friends of all kinds": (
        "template <class U> friend struct Fr; friend int fr(S &o) { return o.h(W); } template <class U> struct J { "
        "static int get(S &o) { return o.h(W); } friend int fj(J, S &o) { return W; } }; private: int h(int i) { "
        "return i + hidden::n; } struct hidden { enum { n = W }; }; public:", "", "",
        "fr(OB)|^CLASS::%J<char>::get(OB)|fj(^CLASS::%J<char>(), OB)"),
    "thrown": (
        "struct I { T x; I(T i) : x(i + W) { } }; static int f(T i) { try { throw I(i); } catch (I &e) { return e.x; } "
        "} template <class U> static int g(U u) { try { throw Box<U>(); } catch (const Box<U> &) { return sizeof(U) + "
        "W; } catch (...) { return 1; } }",
        "struct I { T x; I(T i); }; static int f(T); template <class U> static int g(U);",
        "HEAD S::I::I(T i) : x(i + W) { } HEAD int S::f(T i) { try { throw I(i); } catch (I &e) { return e.x; } } HEAD "
        "template <class U> int S::g(U u) try { throw Box<U>(); } catch (const Box<U> &) { return sizeof(U) + W; }",
        "~f(1)|~g('a')|~%g<char>(1)"),
    "overridden": (
        "struct A { virtual int v(T i) { return i; } virtual A *self() { return this; } virtual ~A() { } }; struct B : "
        "A { int v(T i) { return i + W; } B *self() { return this; } int own() { return W; } }; static A &a() { static "
        "B b; return b; }",
        "struct A { virtual int v(T i); virtual A *self(); virtual ~A(); }; struct B : A { int v(T i); B *self(); int "
        "own(); }; static A &a();",
        "HEAD int S::A::v(T i) { return i; } HEAD TYPENAME S::A *S::A::self() { return this; } HEAD S::A::~A() { } "
        "HEAD int S::B::v(T i) { return i + W; } HEAD TYPENAME S::B *S::B::self() { return this; } HEAD int "
        "S::B::own() { return W; } HEAD TYPENAME S::A &S::a() { static B b; return b; }",
        "~a().v(2)|~a().self()->v(3)|^CLASS::B().self()->own()|~a().^CLASS::A::v(1)|dynamic_cast<^CLASS::B "
        "*>(&~a())->own()"),
    "sizes": (
        "enum { n = sizeof(T) + W }; T a[n]; char b[sizeof(T[n])]; template <int N> struct Z { T a[N]; enum { m = "
        "sizeof(T[N]) + 1 }; }; Z<n> z; Z<sizeof(char[n])> y; static int f(T (&)[n]) { return W; } template <int N> "
        "static int g(T (&)[N]) { return N; }",
        "enum { n = sizeof(T) + 2 }; T a[n]; char b[sizeof(T[n])]; template <int N> struct Z { T a[N]; enum { m = "
        "sizeof(T[N]) + 1 }; }; Z<n> z; Z<sizeof(char[n])> y; static int f(T (&)[n]); template <int N> static int g(T "
        "(&)[N]);", "HEAD int S::f(T (&)[n]) { return W; } HEAD template <int N> int S::g(T (&)[N]) { return N + W; }",
        "~f(OB.a)|~g(OB.a)|~g(OB.z.a)|sizeof(OB.y)|sizeof(~b)|^CLASS::%Z<3>::m"),
    "own allocation": (
        "static void *operator new(unsigned long n) { note(51); return ::operator new(n); } static void operator "
        "delete(void *p) { note(W); ::operator delete(p); } T x; S() : x(W) { } static int f() { S *p = new S; int i = "
        "p->x; delete p; return i; }",
        "static void *operator new(unsigned long n); static void operator delete(void *p); T x; S(); static int f();",
        "HEAD void *S::operator new(unsigned long n) { note(51); return ::operator new(n); } HEAD void S::operator "
        "delete(void *p) { note(W); ::operator delete(p); } HEAD S::S() : x(W) { } HEAD int S::f() { S *p = new S; int i "
        "= p->x; delete p; return i; }", "~f()"),
    "hidden names": (
        "template <class f> static int g(f x) { return sizeof(f) + W; } static int f(int) { return W; } template "
        "<class S> static int h(S x) { return sizeof(S); } struct Box { enum { n = W }; }; ::Box<T> b; static int "
        "k(int T0) { return T0 + Box::n; }", "", "", "~g('a')|~f(1)|~h('a')|~k(1)|^CLASS::Box::n|sizeof(OB.b)"),
}
# In C++11 only
MODERN = {
    "pack": (
        "template <class... U> int p(U... u) { return sizeof...(U) + W; } template <class U, class... V> int q(U u, "
        "V... v) { return u + p(v...); }",
        "template <class... U> int p(U...); template <class U, class... V> int q(U, V...);",
        "HEAD template <class... U> int S::p(U... u) { return sizeof...(u) + W; } HEAD template <class U, class... V> "
        "int S::q(U u, V... v) { return u + p(v...); }",
        "~p(1, 'a')|~q(1, 2, 3)|~p()|~%p<int, char>(1, 2)|~%p<int>(1, 2)|~%p<>()"),
    "class of a pack": (
        "template <class... U> struct P { enum { n = sizeof...(U) + W }; }; template <class U, class... V> struct P<U, "
        "V...> { enum { n = sizeof(U) + P<V...>::n }; };", "template <class... U> struct P;",
        "HEAD template <class... U> struct S::P { enum { n = sizeof...(U) + W }; }; HEAD template <class U, class... "
        "V> struct S::P<U, V...> { enum { n = sizeof(U) + P<V...>::n }; };", "CLASS::%P<>::n|CLASS::%P<char, int>::n"),
    "pack of values": (
        "template <T... N> struct P { static int get() { int a[] = { N..., W }; return a[0] + sizeof...(N); } }; "
        "template <T... N> int p() { return P<N..., 4>::get() + P<(N + 1)...>::get(); }",
        "template <T... N> struct P { static int get(); }; template <T... N> int p();",
        "HEAD template <T... N> int S::P<N...>::get() { int a[] = { N..., W }; return a[0] + sizeof...(N); } HEAD "
        "template <T... N> int S::p() { return P<N..., 4>::get() + P<(N + 1)...>::get(); }",
        "CLASS::%P<>::get()|CLASS::%P<5, 6>::get()|~%p<3>()|~%p<>()"),
    "pack of templates": (
        "template <template <class> class... Q> struct P { enum { n = sizeof...(Q) + W }; }; template <template "
        "<class...> class Q, class... U> int p(Q<U...>) { return sizeof...(U) + W; } template <class...> struct L { };",
        "template <template <class> class... Q> struct P; template <template <class...> class Q, class... U> int "
        "p(Q<U...>); template <class...> struct L { };",
        "HEAD template <template <class> class... Q> struct S::P { enum { n = sizeof...(Q) + W }; }; HEAD template "
        "<template <class...> class Q, class... U> int S::p(Q<U...>) { return sizeof...(U) + W; }",
        "CLASS::%P<Box, Box>::n|CLASS::%P<>::n|~p(^CLASS::%L<char, int>())|~p(^CLASS::%L<>())"),
    "alias template": (
        "template <class U> using A = U *; template <class U> using B = Box<U>; template <int N> using R = T[N]; "
        "template <class U> using I = typename Box<U>::type; using type = T; template <class... U> using F = T(U...);",
        "", "",
        "sizeof(^CLASS::%A<char>)|^CLASS::%B<int>().x|sizeof(^CLASS::%R<3>)|^CLASS::%I<char>('a')|^CLASS::type(3)|"
        "Type<^CLASS::%F<char> *>::get()|Temp<CLASS::%B>::get()|^CLASS::%B<char>::type(3)"),
    "default of a function template": (
        "template <class U = T, int N = sizeof(U)> int d() { return N + W; } template <class U = char> int d(T x, U u "
        "= U()) { return sizeof(U) + W; }",
        "template <class U = T, int N = sizeof(U)> int d(); template <class U = char> int d(T x, U u = U());",
        "HEAD template <class U, int N> int S::d() { return N + W; } HEAD template <class U> int S::d(T x, U) { return "
        "sizeof(U) + x + W; }", "~d()|~%d<char>()|~%d<char, 7>()|~d(1)|~d(1, 'a')|~%d<>()|~%d<short>(1)"),
    "trailing result": (
        "T x; static auto f(T t) -> decltype(t + 1) { return t + W; } template <class U> static auto g(U u) -> "
        "decltype(u + T()) { return u + W; } template <class U> static auto h(U u) -> decltype(f(u)) { return f(u); }",
        "static auto f(T t) -> decltype(t + 1); template <class U> static auto g(U u) -> decltype(u + T()); template "
        "<class U> static auto h(U u) -> decltype(f(u));",
        "HEAD auto S::f(T t) -> decltype(t + 1) { return t + W; } HEAD template <class U> auto S::g(U u) -> decltype(u "
        "+ T()) { return u + W; } HEAD template <class U> auto S::h(U u) -> decltype(f(u)) { return f(u); }",
        "~f(1)|~g('a')|~h('a')|~%g<char>(1)|call(~f)"),
    "closures": (
        "T x; S() : x(W) { } int f(T t) { auto l = [=](T u) { return x + t + u; }; return l(1); } template <class U> "
        "int g(U u) { return [&]() -> T { struct L { static U in(U v) { return v; } }; return L::in(u) + x; }(); }",
        "T x; S(); int f(T); template <class U> int g(U);",
        "HEAD S::S() : x(W) { } HEAD int S::f(T t) { auto l = [=](T u) { return x + t + u; }; return l(1); } HEAD "
        "template <class U> int S::g(U u) { return [&]() -> T { struct L { static U in(U v) { return v; } }; return "
        "L::in(u) + x; }(); }", "~f(1)|~g('a')|~%g<short>(2)"),
    "&&": (
        "template <class U> int k(U &&) { return Type<U>::get() + W; } int k2(T &&) { return W; } int k2(const T &) { "
        "return 1; } template <class U> static U &&pass(U &u) { return static_cast<U &&>(u); }",
        "template <class U> int k(U &&); int k2(T &&); int k2(const T &); template <class U> static U &&pass(U &);",
        "HEAD template <class U> int S::k(U &&) { return Type<U>::get() + W; } HEAD int S::k2(T &&) { return W; } HEAD "
        "int S::k2(const T &) { return 1; } HEAD template <class U> U &&S::pass(U &u) { return static_cast<U &&>(u); }",
        "~k('a')|~k2(1)|~k2(lone<int>())|~k2(~pass(lone<int>()))|~k(lone<char *>())"),
    "scoped enumeration": (
        "enum class E : T { a = 3, b = sizeof(T) + W }; static int f(E e) { return (int)e; } static int f(int) { "
        "return 1; }", "enum class E : T { a = 3, b = sizeof(T) }; static int f(E e); static int f(int);",
        "HEAD int S::f(E e) { return (int)e + W; } HEAD int S::f(int) { return 1; }",
        "~f(CLASS::E::a)|(int)CLASS::E::b|Typed<^CLASS::E, CLASS::E::b>::get()|~f(1)|(CLASS::E::a < CLASS::E::b)"),
    "bases of a pack": (
        "template <class U> struct A { U a; A(U i = U()) : a(i) { } int get() { return sizeof(U); } }; template "
        "<class... U> struct M : A<U>... { M(U... u) : A<U>(u)... { } template <class V> V &at() { return A<V>::a; } "
        "}; int f() { M<T, char, short> m(W, 'a', 5); return m.template at<short>() + m.template at<T>(); }",
        "template <class U> struct A { U a; A(U i = U()) : a(i) { } int get(); }; template <class... U> struct M; int "
        "f();",
        "HEAD template <class U> int S::A<U>::get() { return sizeof(U) + W; } HEAD template <class... U> struct S::M : "
        "A<U>... { M(U... u) : A<U>(u)... { } template <class V> V &at() { return A<V>::a; } }; HEAD int S::f() { M<T, "
        "char, short> m(W, 'a', 5); return m.template at<short>() + m.template at<T>(); }",
        "~f()|^CLASS::%M<int, char>(1, 'b').%at<char>()"),
    "tuple": (
        "template <class... U> struct Tu { }; template <class H, class... U> struct Tu<H, U...> { H h; Tu<U...> t; "
        "Tu(H a, U... u) : h(a), t(u...) { } }; template <class H, class... U> static H first(Tu<H, U...> t) { return "
        "t.h + W; } template <class... U> static Tu<U...> make(U... u) { return Tu<U...>(u...); }", "", "",
        "~first(~make(1, 'a', 2.5))|~make(1, 'a').t.h|~first(^CLASS::%Tu<int>(3))"),
    "indices": (
        "template <int...> struct Ix { }; template <int N, int... I> struct Mk : Mk<N - 1, N - 1, I...> { }; template "
        "<int... I> struct Mk<0, I...> { typedef Ix<I...> type; }; template <int... I> static int sum(Ix<I...>) { int "
        "a[] = { (I * W)..., 0 }, s = 0; for (int i = 0; i < sizeof...(I); ++i) s += a[i]; return s; }", "", "",
        "~sum(^CLASS::%Mk<4>::type())|~sum(^CLASS::%Ix<3, 5>())|~sum(^CLASS::%Mk<0>::type())"),
    "tested by decltype": (
        "template <class U> static auto t(U &u, int) -> decltype(u.x + 1) { return W; } template <class U> static char "
        "t(U &, ...) { return 1; } struct I { T x; }; template <class U, class = decltype(U().x)> static int e(int) { "
        "return W; } template <class U> static int e(...) { return 2; }",
        "template <class U> static auto t(U &u, int) -> decltype(u.x + 1); template <class U> static char t(U &, ...); "
        "struct I { T x; }; template <class U, class = decltype(U().x)> static int e(int); template <class U> static "
        "int e(...);",
        "HEAD template <class U> auto S::t(U &u, int) -> decltype(u.x + 1) { return W; } HEAD template <class U> char "
        "S::t(U &, ...) { return 1; } HEAD template <class U, class> int S::e(int) { return W; } HEAD template <class "
        "U> int S::e(...) { return 2; }",
        "~t(lone<^CLASS::I>(), 0)|~t(lone<int>(), 0)|~%e<^CLASS::I>(0)|~%e<int>(0)|sizeof(~t(lone<int>(), 0))"),
    "kept closure": (
        "template <class F> struct K { F f; K(F g) : f(g) { } int get(T i) { return f(i) + W; } }; template <class F> "
        "static auto keep(F f) -> K<F> { return K<F>(f); } static int f(T i) { return keep([i](T j) { return i * j; "
        "}).get(W); }",
        "template <class F> struct K { F f; K(F g) : f(g) { } int get(T i); }; template <class F> static auto keep(F "
        "f) -> K<F>; static int f(T i);",
        "HEAD template <class F> int S::K<F>::get(T i) { return f(i) + W; } HEAD template <class F> auto S::keep(F f) "
        "-> K<F> { return K<F>(f); } HEAD int S::f(T i) { return keep([i](T j) { return i * j; }).get(W); }",
        "~f(2)|call(~f)|~keep(same<int>).get(3)"),
    "closures' members": (
        "T x; static T s; int g(T i) { return i + x; } S() : x(W) { } template <class U> int f(U u) { typedef U type; "
        "return [this, u](type i) -> T { type j = i; return g(j) + x + S::h(u) + this->template k<type>(); }(u); } "
        "static int h(T i) { return i * W; } template <class U> int k() { return sizeof(U); }",
        "T x; int g(T i); S(); template <class U> int f(U u); static int h(T i); template <class U> int k();",
        "HEAD int S::g(T i) { return i + x; } HEAD S::S() : x(W) { } HEAD template <class U> int S::f(U u) { typedef U "
        "type; return [this, u](type i) -> T { type j = i; return g(j) + x + S::h(u) + this->template k<type>(); }(u); "
        "} HEAD int S::h(T i) { return i * W; } HEAD template <class U> int S::k() { return sizeof(U); }",
        "~f('a')|~f(2)|~%f<short>(2)"),
}
# WHOLE or DECL is the part, OUT[number; qualifier; head; T] what is defined outside, MORE belongs to the user. Last,
# the class as it is named: its argument is an int.
DEFINED = {
    "in the class": ("template <class T> struct S { WHOLE MORE }; USER", "S<int>"),
    "below": ("template <class T> struct S { MORE DECL }; OUT[3;S<T>;template <class T>] USER", "S<int>"),
    "outside": ("template <class T> struct S { DECL MORE }; OUT[3;S<T>;template <class T>] USER", "S<int>"),
    "outside, other names": (
        "template <class T> struct S { DECL MORE }; OUT[3;S<K>;template <class K>;K] USER", "S<int>"),
    "behind its use": ("template <class T> struct S { DECL MORE }; USER OUT[3;S<T>;template <class T>]", "S<int>"),
    "for one class": (
        "template <class T> struct S { DECL MORE }; OUT[3;S<T>;template <class T>] OUT[4;S<int>;template <>;int] USER",
        "S<int>"),
    "for one class only": ("template <class T> struct S { DECL MORE }; OUT[4;S<int>;template <>;int] USER", "S<int>"),
    "for another class": (
        "template <class T> struct S { DECL MORE }; OUT[4;S<char>;template <>;char] OUT[3;S<T>;template <class T>] "
        "USER", "S<int>"),
    "explicit instance": (
        "template <class T> struct S { DECL MORE }; OUT[3;S<T>;template <class T>] template struct S<int>; USER",
        "S<int>"),
    "explicit instance behind": (
        "template <class T> struct S { DECL MORE }; USER OUT[3;S<T>;template <class T>] template struct S<int>;",
        "S<int>"),
    "extern instance": (
        "template <class T> struct S { DECL MORE }; extern template struct S<int>; USER OUT[3;S<T>;template <class T>] "
        "template struct S<int>;", "S<int>"),
    "in a namespace": (
        "namespace N { template <class T> struct S { DECL MORE }; } OUT[3;N::S<T>;template <class T>] USER",
        "N::S<int>"),
    "using": (
        "namespace N { template <class T> struct S { DECL MORE }; } using N::S; namespace N { OUT[3;S<T>;template "
        "<class T>] } USER", "S<int>"),
    "using namespace": (
        "namespace N { template <class T> struct S { DECL MORE }; } using namespace N; OUT[3;N::S<T>;template <class "
        "T>] USER", "S<int>"),
    "specialisation": (
        "template <class T> struct S; template <> struct S<int> { typedef int T; DECL MORE }; OUT[3;S<int>;;int] USER",
        "S<int>"),
    "partial specialisation": (
        "template <class T> struct S { }; template <class T> struct S<T *> { DECL MORE }; OUT[3;S<T *>;template <class "
        "T>] USER", "S<int *>"),
    "specialisation for an array": (
        "template <class T, int M = 2> struct S; template <class T, int M> struct S<T[M], M> { WHOLE MORE }; USER",
        "S<int[2]>"),
    "of a value": (
        "template <int M, class T> struct S { DECL MORE }; OUT[3;S<M, T>;template <int M, class T>] USER", "S<5, int>"),
    "of a template": (
        "template <template <class> class Z, class T> struct S { DECL MORE }; OUT[3;S<Z, T>;template <template <class> "
        "class Z, class T>] USER", "S<Box, int>"),
    "in a template": (
        "template <class X> struct O { template <class T> struct S { DECL MORE }; }; OUT[3;O<X>::S<T>;template <class "
        "X> template <class T>] USER", "O<char>::S<int>"),
    "in a template, for one class": (
        "template <class X> struct O { template <class T> struct S { DECL MORE }; }; OUT[3;O<X>::S<T>;template <class "
        "X> template <class T>] OUT[4;O<char>::S<int>;template <> template <>;int] USER", "O<char>::S<int>"),
    "class in a template": (
        "template <class T> struct O { struct S { DECL MORE }; }; OUT[3;O<T>::S;template <class T>] USER", "O<int>::S"),
    "in a class": (
        "struct O { template <class T> struct S { DECL MORE }; }; OUT[3;O::S<T>;template <class T>] USER", "O::S<int>"),
    "in a base": (
        "template <class T> struct S { DECL }; OUT[3;S<T>;template <class T>] template <class T> struct R : S<T> { "
        "typedef ::c$::S<T> S; MORE }; USER", "R<int>"),
    "in a virtual base": (
        "template <class T> struct S { DECL MORE }; OUT[3;S<T>;template <class T>] template <class T> struct P : "
        "virtual S<T> { }; template <class T> struct Q : virtual S<T> { }; template <class T> struct R : P<T>, Q<T> { "
        "}; USER", "R<int>"),
    "typedef": (
        "template <class T> struct S { DECL MORE }; typedef S<int> Y; OUT[3;S<T>;template <class T>] USER", "Y"),
}
# What is added to the class; the function. USE[qualifier; class; typename; template] are statements, EXPR[] is an
# expression.
# $X is the class with its argument, $U with a parameter U.
USED = {
    "class": ("", "void run() { USE[$X::;$X] }"),
    "object": ("", "void run() { $X o; USE[o.;$X] }"),
    "pointer": ("", "void run() { $X *o = &lone<$X >(); USE[o->;$X] }"),
    "in member": ("void in() { USE[;S] }", "void run() { lone<$X >().in(); }"),
    "in const member": ("int in() const { USE[;S] return 1; }", "void run() { lone<$X >().in(); }"),
    "this->": ("void in() { USE[this->;S] }", "void run() { lone<$X >().in(); }"),
    "S::": ("void in() { USE[S::;S] }", "void run() { lone<$X >().in(); }"),
    "in member template": ("template <class U> void in(U) { USE[;S] }", "void run() { lone<$X >().in('a'); }"),
    "this-> in member template": (
        "template <class U> void in(U) { USE[this->;S] }", "void run() { lone<$X >().in('a'); }"),
    "in member class": (
        "struct In { static void in() { USE[lone<S>().;S] } }; void in() { In::in(); }",
        "void run() { lone<$X >().in(); }"),
    "in constructor": ("struct In : S { In() { USE[;S] } }; ", "void run() { $X::In(); }"),
    "in template": ("", "template <class U> void in(U) { USE[$X::;$X] } void run() { in('a'); }"),
    "T::": ("", "template <class U> void in() { USE[U::;U;typename;template] } void run() { in<$X >(); }"),
    "T's object": (
        "", "template <class U> void in(U &o) { USE[o.;U;typename;template] } void run() { in(lone<$X >()); }"),
    "S<T>::": ("", "template <class U> void in() { USE[$U::;$U;typename;template] } void run() { in<int>(); }"),
    "in derived": ("", "struct D : $X { void in() { USE[;D] } }; void run() { lone<D>().in(); }"),
    "in T's derived": (
        "",
        "template <class U> struct D : U { void in() { USE[this->;U;typename;template] } }; void run() { lone<D<$X > "
        ">().in(); }"),
    "D:: in T's derived": (
        "",
        "template <class U> struct D : U { void in() { USE[D::;D;typename;template] } }; void run() { lone<D<$X > "
        ">().in(); }"),
    "in S<T>'s derived": (
        "",
        "template <class U> struct D : $U { void in() { USE[this->;D;typename;template] } }; void run() { lone<D<int> "
        ">().in(); }"),
    "using in T's derived": (
        "",
        "template <class U> struct D : U { USING[U::] void in() { USE[;D;typename;template] } }; void run() { "
        "lone<D<$X > >().in(); }"),
    "using in derived": ("", "struct D : $X { USING[$X::] }; void run() { D o; USE[o.;D] }"),
    "default argument": ("static int in(int i = EXPR[lone<S>().;S]) { return i; }", "void run() { show($X::in()); }"),
    "function's default argument": (
        "", "int in(int i = EXPR[lone<$X >().;$X]) { return i; } void run() { show(in()); }"),
    "template's default argument": (
        "",
        "template <class U> int in(U, int i = EXPR[lone<U>().;U;typename;template]) { return i; } void run() { "
        "show(in(lone<$X >())); }"),
    "initialiser": ("", "static int in = EXPR[lone<$X >().;$X]; void run() { show(in); }"),
    "constructor's initialiser": (
        "",
        "template <class U> struct D : U { int in; D() : in(EXPR[U::;U;typename;template]) { } }; void run() { "
        "show(D<$X >().in); }"),
    "default value of a template": (
        "",
        "template <class U, int N = sizeof(EXPR[lone<U>().;U;typename;template])> struct D { enum { n = N }; }; void "
        "run() { show(D<$X >::n); }"),
    "substitution": (
        "",
        "template <class U> int in(char (*)[sizeof(EXPR[lone<U>().;U;typename;template])]) { return 1; } template "
        "<class U> int in(...) { return 2; } void run() { show(in<$X >(0)); show(in<int>(0)); }"),
    "array in the class": ("char in[sizeof(EXPR[lone<S>().;S])];", "void run() { show(sizeof(lone<$X >().in)); }"),
    "constant in the class": (
        "enum { in = sizeof(EXPR[lone<S>().;S]) + 1 }; int in2() { return in; }", "void run() { show($X::in); }"),
}
MODERN_USED = {
    "in closure": ("void in() { [this]() { USE[;S] }(); }", "void run() { lone<$X >().in(); }"),
    "this-> in closure": ("void in() { [=]() { USE[this->;S] }(); }", "void run() { lone<$X >().in(); }"),
    "closure in template": (
        "",
        "template <class U> void in(U &o) { [&]() { USE[o.;U;typename;template] }(); } void run() { in(lone<$X >()); "
        "}"),
    "closure in T's derived": (
        "",
        "template <class U> struct D : U { void in() { [&]() { USE[this->;U;typename;template] }(); } }; void run() { "
        "lone<D<$X > >().in(); }"),
    "result's type": (
        "",
        "template <class U> auto in(U &o) -> decltype(EXPR[o.;U;typename;template]) { return "
        "EXPR[o.;U;typename;template]; } void run() { show(in(lone<$X >())); }"),
    "decltype's default": (
        "",
        "template <class U, class V = decltype(EXPR[lone<U>().;U;typename;template])> struct D { V in; }; void run() { "
        "show(sizeof(D<$X >)); }"),
    "alias": ("", "template <class U> using Al = $U; void run() { USE[Al<int>::;Al<int>] }"),
}
WAYS = {
    "value": "show(@);",
    "sizeof": "show(sizeof(@));",
    "template argument": "show(Num<@>::get());",
    "size as template argument": "show(Num<(sizeof(@) > 1)>::get());",
    "array": "static char a[@]; show(sizeof(a));",
    "size of array": "static char a[sizeof(@)]; show(sizeof(a));",
    "case": "switch (7) { case @: show(1); break; default: show(2); }",
    "size as case": "switch (4) { case sizeof(@): show(1); break; default: show(2); }",
    "enumerator": "enum { e = @ }; show(e);",
    "size as enumerator": "enum { e = sizeof(@) }; show(e);",
    "typeof": "__typeof__(@) t = @; show(t);",
    "static local": "static int t = @; show(t);",
    "local class": "struct L { static int get() { return @; } }; show(L::get());",
    "bit field": "struct L { unsigned b : sizeof(@); } l; l.b = ~0; show(l.b);",
    "choice": "show(@ ? @ : 3);",
    "condition": "if (int i = @) show(i);",
    "argument": "show(same(@));",
    "deduced": "show(sizeOf(@) + over(@));",
    "thrown": "try { throw (int)(@); } catch (int i) { show(i); }",
    "comma": "show((@, 3)); show((3, @));",
    "loop": "for (int i = 0; i < 3 && (@); ++i) show(i);",
    "index": "int a[300] = { 0 }; a[(unsigned char)(@)] = 5; show(a[(unsigned char)(@)]);",
}
MODERN_WAYS = {
    "closure": "show([&]() { return @; }());",
    "closure's result": "show([&]() -> decltype(@) { return @; }());",
    "closure by value": "auto l = [=]() { return (int)(@); }; show(l());",
    "decltype": "decltype(@) t = @; show(t);",
    "auto": "auto t = @; show(t);",
    "auto &&": "auto &&t = @; show(t);",
    "closure in closure": "show([&]() { return [&]() { return @; }(); }());",
    "assertion": 'static_assert(sizeof(@) > 0, ""); show(1);',
}


def placed(text, number="3", qualifier="S", head="", argument="T"):
    """What belongs to the class, inside of it or outside."""
    word = "typename " * ("class" in head)
    named = qualifier.replace(">::S<", ">::template S<") if word else qualifier
    text = re.sub(r"\bT\b", argument, text).replace("TYPENAME S::", f"{word}{named}::").replace("HEAD", head)
    text = re.sub(r"\bTYPE\b", word * ("::S" in named or "::template" in named) + named, text)
    return re.sub(r"\bW\b", number, re.sub(r"(?<![\w:])S::", qualifier + "::", text.replace("TYPENAME ", word)))


def cases(parts, users, ways, share):
    """For one of `share` sets of part, definition and user: one of the uses, in one way."""
    chance = random.Random(1)
    for n, (part, place, user) in enumerate(itertools.product(parts, DEFINED, users)):
        (whole, declared, defined, uses), (frame, name), (more, function) = parts[part], DEFINED[place], users[user]
        if n % share or not whole and "WHOLE" in frame:
            continue
        use = chance.choice(re.split(r"(?<!\\)\|", uses)).replace("\\|", "|")
        way = chance.choice(list(ways))

        def used(found):
            qualifier, this, typename, template = (found[2] + ";;;").split(";")[:4]
            value = use.replace("OB", "lone<CLASS >()").replace("OTHER", name.replace("int", "char"))
            value = re.sub(r"%(?=\w)", f"{template} ".lstrip(), value.replace("CLASS", this).replace("~", qualifier))
            value = re.sub(r">(?=>[(:]|>>)", "> ", value.replace("^", f"{typename} ".lstrip()))        # for C++98
            return f"{{ {ways[way].replace('@', value)} }}" if found[1] == "USE" else value
        text = frame.replace("MORE", more).replace("USER", function)
        text = text.replace("WHOLE", placed(whole)).replace("DECL", placed(declared or whole))
        text = re.sub(r"\bOUT\[(.*?)\]", lambda m: placed(defined, *m[1].split(";")), text)
        text = text.replace("$X", name).replace("$U", re.sub(r"\bint\b", "U", name))
        names = dict.fromkeys(re.findall(r"~%?(\w+)", uses))
        text = re.sub(r"\bUSING\[(.*?)\]", lambda m: " ".join(f"using {m[1]}{name};" for name in names), text)
        yield f"{part} | {place} | {user} | {use} | {way}", re.sub(r"\b(USE|EXPR)\[((?:[^][]|\[\d*\])*)\]", used, text)


def programs():
    yield START, list(cases(PARTS, USED, WAYS, 5)), ""
    yield START, list(cases({**MODERN, **PARTS}, {**MODERN_USED, **USED}, {**MODERN_WAYS, **WAYS}, 9)), "modern"
