"""Hierarchies of classes for random_pairs.py: how D comes to its base B, what is done with them, and where."""
import re

import paired_objects

START = paired_objects.PART + """
namespace std { class type_info { public: virtual ~type_info(); }; }
inline void *operator new(unsigned long, void *p) { return p; }
static void begin() { }
static void show(int a) { note(a); }
struct E { int e() const { return 60; } };
struct P { int p[3]; P() { p[1] = 7; } int pf() const { return p[1]; } };
struct S {
  Part s;
  S(int i = 4) : s(i) { note(f()); }
  virtual ~S() { note(f()); }
  virtual int f() { return s.v + 50; }
  virtual int sf() { return f() + 1; }
};
"""
BASE = """
struct B BASES {
  Part b;
  B(int i = 1) : b(i) { note(f()); }
  virtual ~B() { note(f()); }
  virtual int f() { return b.v + 10; }
  virtual int g(int i = 3) const { return b.v * i; }
  virtual B *me() { return this; }
  virtual const B &ref() const { return *this; }
  virtual int sum(int n, ...) { return n + b.v; }
  virtual Part part(Part p, double d = 2.5) { return Part(p.v + (int)(b.v * d)); }
  virtual bool operator==(const B &o) const { return b.v == o.b.v; }
  virtual operator long() const { return b.v + 80; }
  void operator delete(void *p) { note(7); ::operator delete(p); }
  int own(int i) const { return b.v + i; }
  int own(double) { return b.v + 20; }
  int calls(int i) { return f() + g(i) + me()->b.v; }
  static int stat(int i) { return i + 4; }
  template <class A> int any(A) const { return b.v + sizeof(A); }
  enum { k = 5 };
  typedef short type;
  struct In { int get(B &o) { return o.b.v + o.kept(); } };
  operator int() const { return b.v + 30; }
  int operator[](int i) const { return b.v - i; }
  B &operator+=(int i) { b.v += i; return *this; }
  static int s;
protected:
  int kept() const { return b.v + 40; }
  virtual int hook(int i) { return b.v + i; }
  int (B::*hooked())(int) { return &B::hook; }
  friend int friendly(const B &o) { return o.kept() + 1; }
};
"""
# What the classes between them have, and D.
CLASS = """
struct C BASES {
  Part m;
  C(int i = N) : MADE m(i) { note(this->f()); }
  ~C() { note(this->f() + 1); }
"""
OVERRIDERS = """
  virtual int f() { return m.v * 3 + N; }
  virtual int g(int i = N) const { return m.v + i * 2; }
  int sum(int n, ...) { __builtin_va_list a; __builtin_va_start(a, n); n += __builtin_va_arg(a, int); return n + m.v; }
  Part part(Part a, double x) { return Part(a.v + (int)(m.v * x) + N); }
  bool operator==(const B &o) const { return g(1) != o.g(1); }
  operator long() const { return m.v + 90; }
  void operator delete(void *p) { note(N + 8); ::operator delete(p); }
"""
ITSELF = """
  virtual C *me() { return this; }
  virtual const C &ref() const { return *this; }
"""
TOP = """
  using B::own;
  int own(const char *) const { return 70; }
  typedef B Base;
private:
  int hook(int i) { return d.v * i; }
public:
  int never() { return d.v; }
  int more(int i) { return d.v + i; }
"""
AROUND = """
static int near(const void *) { return 1; }
static int near(B *) { return 2; }
static int near(const B &) { return 3; }
static int near(int) { return 4; }
static int takes(const B &a) { return a.g(); }
template <class T, class R> R member(T &o, R T::*m) { return o.*m; }
template <class T, class R> R called(T &o, R (T::*m)()) { return (o.*m)(); }
struct X { int x[2]; X() { x[0] = 5; } virtual ~X() { } virtual int xf() { return x[0]; } };
"""
# Classes, each with its bases; v: a virtual one; -: overrides nothing; ~: has B twice, so it can't stand for one.
SHAPES = """
D:B | D:S,B | D:B,S | D:vB | D:S,vB | D:vS,vB | D:vS,B | D:P,B | D:vP,B | D:E,B | D:vE,B | D:E,vB | D:P,vB | L:B D:L |
L:B D:S,L | L:vB D:L | L:vB D:S,L | L:S,B D:P,L | L:B D:vL | L:vB D:vL | L:vB D:L,vB | L:S,vB D:P,vL | L:vB R:vB D:L,R |
L:vB R-:vB D-:R,L | L:vB R-:vB D-:L,R | L:B R:B D~:L,R | L:vB R:B D~:L,R | L:B R:vB D~:L,R | L:B R:vL M:vL D:R,M |
L:vB M:vL D:M,vB | L:vB M:vL R:vL D:M,R | L:vB M:L R:vB D:R,M | L:vB R:vB M:L,R D:S,vM | B:E D:B | B:P D:B | B:vP D:B |
B:vP D:P,B | B:S D:B | B:vS D:vS,B | B:vE D:E,B | B:vS L:vB R:vB D:L,R | B:vP D:vB | L-:B D:L | L-:vB D:S,L |
L-:vB D-:L | L-:B D-:P,L | L:B M-:vL D-:E,vM
"""
KINDS = {
    "virtual": lambda text: text,
    "plain": lambda text: text.replace("virtual ", ""),
    "empty": lambda text: text.replace("Part b;", "static Part b;").replace(": b(i) {", "{ b.v = i;"),
    "plain empty": lambda text: KINDS["plain"](KINDS["empty"](text)),
    "instances": lambda text: text,
    "abstract": lambda text: text.replace("*this; }", "*this; } virtual int never() = 0;", 1),
}
USES = """
o.f() | b.f() | q->f() | p->B::f() | b.B::f() | o.g() | b.g() | o.B::g() | b.g(2) | b.me()->f() | o.me()->d.v |
b.me()->g() | b.ref().g() | o.ref().g() | o.calls(2) | b.calls(3) | o.own(1) | o.own(1.5) | o.own("a") | b.own(2) |
o.stat(3) | D::stat(2) | o.any('a') | o.B::any(1) | D::k | sizeof(D::type) | D::In().get(o) | o + 1 | int(o) | o[2] |
o += 3; b.b.v | friendly(o) | D::s | &D::s == &B::s | o.s = 8; B::s | o.b.v | p->B::b.v | o.e() | o.pf() | o.B::p[1] |
o.sf() | o.S::f() | o.D::f() | static_cast<D &>(b).d.v | static_cast<D *>(q) == p | (D *)q == p |
dynamic_cast<D *>(q) == p | dynamic_cast<D &>(b).f() | dynamic_cast<void *>(q) == dynamic_cast<void *>(p) |
dynamic_cast<S *>(q) ? dynamic_cast<S *>(q)->sf() : 8 | S *s = p; dynamic_cast<B *>(s) == q | S &s = o; s.sf() |
S t = o; t.sf() | dynamic_cast<X *>(q) != 0 | try { show(dynamic_cast<X &>(b).xf()); } catch (...) { show(1); } 2 |
&typeid(b) == &typeid(D) | &typeid(*q) == &typeid(o) | &typeid(b) == &typeid(B) | &typeid(q) == &typeid(B *) |
(B *)p == q | p == q | q == p | q != p | (B &)o == b | (yes ? p : q)->f() | (yes ? q : p) == p | (yes ? o : b).f() |
(no ? b : o).g() | D *z = 0; B *y = z; y == 0 | B *z = 0; static_cast<D *>(z) == 0 |
B *z = 0; dynamic_cast<D *>(z) == 0 | D *z = 0; z == q | near(p) | near(o) | near(q) | takes(o) | takes(D(3)) |
struct F { static int g(B a) { return a.f(); } }; F::g(o) + F::g(D(3)) | const B &t = D(4); t.g() |
B &t = *new D(4); int i = t.f(); delete &t; i | B *t = new D; delete t; 1 | D *t = new D; delete t; 1 |
D *t = new D[2]; int i = t[1].calls(2); delete[] t; i | B t = b; t.f() | B t = o; t.f() | B t(o); t.calls(2) |
D t = o; t.f() | D t(5); t = o; t.calls(2) | D t(5); (B &)t = b; t.calls(2) | D t(5); static_cast<B &>(t) = o; t.f() |
D t[2] = { o, D(6) }; t[0] = t[1]; t[0].calls(1) |
struct H { D a; int i; }; H h = { o, 1 }, j = h; h = j; h.a.calls(2) | D t(5); t.B::operator=(b); t.calls(2) |
D t(5); B &u = t; u = o; t.calls(2) | try { throw o; } catch (B &e) { show(e.f()); } 1 |
try { throw o; } catch (B e) { show(e.f()); } 1 | try { throw o; } catch (S &e) { show(e.sf()); } catch (...) { } 1 |
try { throw p; } catch (B *e) { show(e->f()); } catch (...) { } 1 |
try { throw p; } catch (const B *e) { show(e->g()); } catch (...) { } 1 |
try { throw b; } catch (D &) { show(5); } catch (const B &e) { show(e.g()); } 1 |
try { throw p; } catch (void *e) { show(5); } 1 | int (D::*m)() = &B::f; (o.*m)() |
int (B::*m)() = &B::f; (b.*m)() + (p->*m)() | int (B::*m)() = (int (B::*)())&D::f; (b.*m)() |
int (B::*m)(int) = static_cast<int (B::*)(int)>(&D::more); (b.*m)(2) | int (D::*m)(int) const = &D::own; (o.*m)(2) |
int (D::*m)(const char *) const = &D::own; (p->*m)(0) | int (D::*m)(int) const = &B::g; (o.*m)(2) |
int (D::*m)(int) = &D::calls; (o.*m)(2) | B *(B::*m)() = &B::me; (b.*m)()->f() | D *(D::*m)() = &D::me; (o.*m)()->f() |
int (B::*m)() = 0; int (D::*n)() = m; n == 0 | int (B::*m)() = &B::f; int (D::*n)() = m; n == &B::f |
int (D::*m)() = &D::f; m != &D::f | int (D::*m)() = &D::f; (o.*m)() | Part D::*m = &B::b; (o.*m).v |
Part B::*m = &D::b; (b.*m).v | Part B::*m = static_cast<Part B::*>(&D::d); (b.*m).v | Part D::*m = &D::b; (p->*m).v |
Part B::*m = 0; Part D::*n = m; !n | Part B::*m = &B::b; Part D::*n = m; n == &B::b | member(o, &D::b).v |
member(b, &B::b).v | member(o, &D::d).v | called(o, &D::f) | called(b, &B::f) | called<D>(o, &B::f) |
int S::*m = 0; int D::*n = m; n == 0 | int (S::*m)() = &S::sf; (o.*m)() | int (D::*m)() = &S::sf; (o.*m)() |
struct F : D { int g(int i) const { return i + 5; } }; F t; B &u = up(t); u.g() + t.g(1) |
struct F : D { int in(D &o, F &f) { return f.kept() + f.hook(2); } }; F t; t.in(o, t) |
struct F : D { F() : D(7) { } }; F t, u(t); u = t; u.calls(1) |
struct F : private D { using D::f; using D::calls; }; F t; t.f() + t.calls(1) |
struct F : D { int f() { return D::f() + B::f(); } }; F t; up(t).f() |
struct F : D { int (D::*m())() { return &D::f; } }; F t; (o.*t.m())() |
struct F : D { D *me() { return 0; } }; F t; up(t).me() == 0 |
struct F : D { F *me() { return this; } int x; }; F t; t.x = 3; t.me()->x + up(t).me()->f() |
struct F { operator D &() const { return *(D *)r; } void *r; }; F t = { p }; B &u = t; u.f() |
struct F { D operator()() const { return D(3); } }; F()().calls(2) |
struct F { D *operator->() { return r; } D *r; }; F t = { p }; t->f() + t->own(1) | b.sum(3, 4) | o.sum(3, 4) |
p->B::sum(3, 4) | b.part(Part(2)).v | o.part(Part(2), 3).v | (b.part)(2).v | b == o | o == b | o.B::operator==(b) |
long(b) | long(o) | switch (long(o)) { case 93: show(1); } 1 | o.operator long() | o.B::operator long() |
b.operator int() | o ? 1 : 2 | !o | Part (B::*m)(Part, double) = &B::part; (b.*m)(Part(2), 3).v |
int (B::*m)(int, ...) = &B::sum; (b.*m)(2, 3) | int (D::*m)(int, ...) = &B::sum; (o.*m)(2, 3) |
const B &(D::*m)() const = &B::ref; (o.*m)().g() | const D &(D::*m)() const = &D::ref; (o.*m)().g() |
long (D::*m)() const = &D::operator long; (o.*m)() | bool (B::*m)(const B &) const = &B::operator==; (b.*m)(o) |
D t(5); t.~D(); new (&t) D(6); t.f() | D *t = new D; t->~D(); ::operator delete(t); 1 |
D *t = new D; up(*t).~B(); ::operator delete(t); 1 | D *t = new D; ::delete t; 1 | S *t = new D; delete t; 1 |
S *t = new D; int i = t->f(); delete t; i | const D t(4); const B &u = t; u.g() + u.ref().g() | D::Base t(3); t.f() |
D::Base *t = q; t->f() | o.D::Base::f() |
struct F : D { F() : D(2) { Base::f(); } int h() { return Base::g(2); } }; F().h() |
struct F : D { int h() { return (this->*&D::f)() + (this->*&B::f)(); } }; F().h() |
struct F : D { int h(F &o) { int (F::*m)() const = &F::kept; return (o.*m)(); } }; F t; t.h(t) |
struct F : D { using D::kept; }; F().kept() |
struct F : D { using D::g; int g(const char *) { return 3; } }; F t; t.g() + t.g("a") + t.g(2) |
struct F : D { using D::operator int; using D::operator[]; int operator[](const char *) { return 5; } }; F t; t[2] +
    t["a"] + int(t) |
struct F : D { using D::any; int any(const char *, int) { return 1; } }; F t; t.any('a') + t.any("a", 1) |
struct F : D { int f() { return b.v; } int g(int) const { return this->b.v + B::b.v; } }; F t; t.f() + up(t).g() |
struct F : protected D { friend struct G; int h() { return up(*this).f(); } }; F().h() |
struct F : virtual D, virtual S { F() : D(4), S(5) { } int f() { return D::f() + S::f(); } }; F t; F u(t); u = t; u.f()
    | struct F : D { D d2; F() : D(2), d2(*this) { } }; F t, u = t; u.d2 = t; u.d2.f() + u.f() |
struct F { virtual D *make() { return new D(3); } virtual ~F() { } }; struct G : F { D *make() { return 0; } }; F *t =
    new G; int i = t->make() == 0; delete t; i |
struct F { virtual B *make() { return 0; } virtual ~F() { } }; struct G : X, F { D *make() { return r; } D *r; }; G t;
    t.r = p; F &u = t; int i = u.make()->f(); t.r = 0; i + (u.make() == 0) |
struct F { virtual const B &make() { return *(B *)0; } virtual ~F() { } }; struct G : virtual F { D &make() { return *r;
    } D *r; }; G t; t.r = p; F &u = t; u.make().g() |
struct F { virtual S *make() { return 0; } virtual ~F() { } }; struct G : X, F { D *make() { return r; } D *r; }; G t;
    t.r = p; F &u = t; int i = u.make()->f(); t.r = 0; i + (u.make() == 0) |
try { struct F : D { F() : D(3) { throw 1; } }; F t; } catch (int) { show(4); } 1 |
try { struct F : D { F() try : D(3) { throw 1; } catch (int) { throw 2; } }; F t; } catch (int i) { show(i); } 1 |
try { try { throw o; } catch (B &e) { e += 2; throw; } } catch (D &e) { show(e.calls(1)); } 1 |
try { struct F : private D { }; throw F(); } catch (B &) { show(1); } catch (...) { show(2); } 1 |
try { struct F : D { }; struct G : D, F { }; throw G(); } catch (B &) { show(1); } catch (...) { show(2); } 1 |
try { B *z = 0; &typeid(*z); } catch (...) { show(2); } 1 | &typeid(*(tick(), q)) == &typeid(D) |
B *t[2] = { p, q }; t[0]->f() + t[1]->f() | B &t = yes ? static_cast<B &>(o) : b; t.f() | void *t = p; ((D *)t)->f() |
const void *t = q; ((const B *)t)->g() | volatile bool t = p; t | (p && q) + !p |
D t[3]; B *u = &up(t[1]); static_cast<D *>(u) - t | D t[2][2]; up(t[1][1]).f() |
struct F { D d[2]; }; F t, u(t); u = t; up(u.d[1]).f() | D *t = new D[0]; delete[] t; 1 | B *t = 0; delete t; 1 |
struct F : D { operator B *() { return 0; } }; F t; B *u = t; u == 0 |
struct F : D { int operator()(int i) { return this->g(i) + D::g(); } }; F()(2) |
struct F : D { static int h(F &o) { return o.kept(); } }; F t; F::h(t) |
struct F { static int g(B &, int) { return 1; } static int g(D &, long) { return 2; } }; F::g(o, 1l) |
struct F { static int g(B *) { return 1; } static int g(S *) { return 2; } static int g(void *) { return 3; } }; F::g(p)
    | struct F { static int g(B *) { return 1; } static int g(bool) { return 2; } }; F::g(p) |
struct F { static int g(const B *) { return 1; } static int g(void *) { return 2; } }; F::g(p) |
struct F { static int g(int D::*) { return 1; } static int g(bool) { return 2; } }; F::g((int B::*)0)
"""
# o is an object of D or its part, p points to it.
FRAMES = {
    "function": "void run() { D z(3); BODY[z] }",
    "part": "struct F : X, D { F() : D(3) { } int f() { return 900; } }; void run() { F z; BODY[z] }",
    "virtual part": "struct F : X, virtual D { F() : D(3) { } F *me() { return this; } }; void run() { F z; BODY[z] }",
    "one of two": "struct F : X, D { }; struct G : D, F { }; void run() { G z; F &y = z; BODY[y] }",
    "new": "void run() { D *z = new D(3); { BODY[*z] } delete z; }",
    "element": "void run() { D z[2]; BODY[z[1]] }",
    "member": "struct H { int i; D d; H() : d(3) { } }; void run() { H z; BODY[z.d] }",
    "constructor": "struct F : X, D { F() : D(3) { BODY[*this] } }; void run() { F z; }",
    "destructor": "struct F : X, virtual D { ~F() CAN_THROW { BODY[*this] } }; void run() { F z; }",
    "member function": "struct F : X, D { void in() { BODY[*this] } }; void run() { F z; z.in(); }",
    "own members": "struct F : X, D { void in() { OWN[] } }; void run() { F z; z.in(); }",
    "this->": "struct F : X, virtual D { void in() { OWN[this->] } }; void run() { F z; z.in(); }",
    "template": "template <class D, class B> void in(D &z) { BODY[z] } void run() { D z(3); in<D, B>(z); }",
    "dependent base":
        "template <class T> struct F : X, T { typedef T D; void in() { BODY[*this] } }; void run() { F<D> z; z.in(); }",
    "temporary": "struct F { void in(const D &z) { BODY[const_cast<D &>(z)] } }; void run() { F().in(D(3)); }",
    "closure": "void run() { D z(3); [&]() { BODY[z] }(); }",
    "closure's member": "struct F : X, D { void in() { [=]() { OWN[] }(); } }; void run() { F z; z.in(); }",
    "closure's argument": "void run() { [](D z) { BODY[z] }(D(3)); }",
    "static": "D z(3); void run() { BODY[z] }",
}


def made(shape, kind):
    """The classes of a shape, and how a D becomes a B."""
    text, bases_of, virtuals = "", {}, {}
    for number, item in enumerate(shape.split() if shape.startswith("B:") else ["B:", *shape.split()]):
        name, mark, bases = re.fullmatch(r"(\w)(.?):(.*)", item).groups()
        bases = [(base[-1], base[0] == "v") for base in bases.split(",") if base]
        bases_of[name] = [base for base, _ in bases]
        virtuals[name] = {base for base, is_virtual in bases if is_virtual}.union(
            *(virtuals.get(base, ()) for base in bases_of[name]))
        near = sorted({*bases_of[name], *virtuals[name]})
        own = KINDS[kind](BASE) if name == "B" else (
            CLASS + OVERRIDERS * (mark != "-") + ITSELF * (not mark) + TOP * (name == "D") + "};\n")
        if name != "B":
            own = re.sub(r"\bC\b", name, re.sub(r"\bm\b", name.lower(), own))
        heads = [f"virtual {base}" if is_virtual else base for base, is_virtual in bases]
        if kind == "instances":
            heads = [re.sub(r"([BDLMR])$", r"T\1<T>", head) for head in heads]
            known = "".join(f"typedef T{base}<T> {base}; " for base in sorted({*near, name} & {*"BDLMR"}))
            own = re.sub(rf"\b{name}(?=\(int i =|\(\) {{)", f"T{name}", own).replace("BASES {", "BASES { " + known)
            own = own.replace(f"struct {name}", f"template <class T> struct T{name}")
            own += f"typedef T{name}<int> {name};\n"
        own = own.replace("BASES", f": {', '.join(heads)}" * bool(heads))
        own = own.replace("MADE ", "".join(f"{base}(i), " for base in near if base not in "EP"))
        text += own.replace("N", str(number * 100))
    text += "template <class T> int TB<T>::s = 6;" if kind == "instances" else "int B::s = 6;"
    path = ["D"]
    while path[-1] != "B":
        path.append(next(base for base in bases_of[path[-1]] if base in bases_of))
    steps = "".join(f"{name} &a{n} = a{n - 1}; " for n, name in enumerate(path[1:], 1))
    return f"{text} {'Part B::b;' * ('empty' in kind)}\nstatic B &up(D &a0) {{ {steps}return a{len(path) - 1}; }}\n"


def cases(shift):
    """Each use in another frame."""
    frames = list(FRAMES.items())
    for n, use in enumerate(" ".join(USES.split()).split(" | ")):
        name, frame = frames[(n + shift) % len(frames)]
        *before, value = re.split(r"; (?![^{]*\})", use)
        if "} " in value and value.startswith("try"):
            before, value = [value.rpartition("} ")[0] + "}"], value.rpartition("} ")[2]
        text = f"{' '.join(part + ';' for part in before)} show({value});"
        start = "D &o = {}, *p = &o; B &b = up(o), *q = &b; "
        frame = re.sub(r"BODY\[(.*?)\](?= )", lambda found: start.format(found[1]) + text, frame)
        frame = re.sub(r"OWN\[(.*?)\]",
                       lambda found: start.format("*this") + re.sub(r"\bo\.(?!\*)", found[1], text), frame)
        yield f"{name} | {use}", frame


def programs():
    """Each shape has a B of another kind."""
    kinds = [*KINDS, "virtual", "virtual"]
    for number, shape in enumerate(" ".join(SHAPES.split()).split(" | ")):
        kind = kinds[number % len(kinds)]
        pairs = [(f"{shape} | {kind} | {name}", text) for name, text in cases(number)
                 if "~" not in shape or " *me() {" not in text]
        yield START + made(shape, kind) + AROUND, pairs, "modern" if number % 2 else ""
