"""Objects in the memories of OpenCL for random_pairs.py. The judges know one memory: there all is the same."""
import itertools
import re

JUDGES = """
#define kernel extern "C"
#define global
#define local
#define constant const
#define MEMORY(p, known) (known * 11)
inline void *operator new(unsigned long, void *p) { return p; }
"""
# Each begins like an array of numbers: an object in constant memory is one. MORE is what all of them have.
CLASSES = {
    "plain": "struct X { int a, b; MORE };",
    "made": "struct X { int a, b; X(int i = 3) : a(i), b(4) { } ~X() { a = -1; } MORE };",
    "derived": "struct R { int r; int get() const { return r * 2; } void put(int i) { r = i; } }; "
        "struct X : R { int a, b; X(int i = 3) : a(i), b(4) { r = 2; } int up() const { return R::get() + r; } MORE };",
    "two bases":
        "struct R { int r; int rget() const { return r * 2; } }; struct S { int s; int sget() const { return s * "
        "3; } }; struct X : R, S { int a, b; X(int i = 3) : a(i), b(4) { r = 2; s = 5; } int up() const { return "
        "rget() + S::sget(); } MORE };",
    "part":
        "struct R { int r; R(int i = 6) : r(i) { } int get() const { return r * 2; } R &add(int i) { r += i; "
        "return *this; } }; struct X { int a, b; R part; X(int i = 3) : a(i), b(4) { } int up() const { return "
        "part.get(); } MORE };",
    "elements": "struct R { int r; int get() const { return r * 2; } }; struct X { int a, b, n[3]; R part, parts[2]; "
        "int up() const { return parts[1].get() + n[2]; } MORE };",
    "union": "struct X { int a, b; union { int c; char d[4]; }; int up() const { return d[1] + c; } MORE };",
    "small": "struct X { char a; short b; unsigned char n[3]; int up() const { return n[1] + a; } MORE };",
    "instance":
        "template <class E, int N> struct TX { E a, b, n[N]; typedef TX X; int up() const { return n[N - 1]; } "
        "MORE }; typedef TX<int, 3> X;",
    "instance as base":
        "template <class T> struct R { T r; T get() const { return r; } }; struct X : R<int> { int a, b; int up() "
        "const { return get(); } MORE };",
}
MORE = """
  int get() const { return a * 3 + b; }
  int get(int i) const { return a + i; }
  int get(int i) { return b - i; }
  X &set(int i) { a = i & 31; b = 2; return *this; }
  X same() const { X t = X(); t.set(a); return t; }
  int operator[](int i) const { return i ? a : b; }
  int operator()(int i, int j = 2) const { return a * i + b * j; }
  int operator+(int i) const { return get() + i; }
  X &operator+=(int i) { a += i & 3; return *this; }
  X &operator++() { ++b; return *this; }
  bool operator!() const { return a > 2; }
  operator int() const { return a - b; }
  template <class T> int all(const T &t) const { return a + (int)t; }
  static int stat(int i) { return i + 7; }
"""
AROUND = """
constant int words[24] = { 5, 3, 9, 258, -7, 11, 1, 2, 21, 30, 4, 7, 1027, 6, 13, 17, 8, 12, 14, 10, 15, 16, 18, 19 };
static int take(X t) { return t.a * 2 + t.b; }
static X make(int i) { X t = X(); t.set(i); return t; }
template <class T> static int any(const T &t) { return t.a + t.b; }
template <class T> static void change(T &t) { t.a = 9; }
template <class T> static int byPointer(T *t) { return t->a + t[1].b; }
template <class T> static T &itself(T &t) { return t; }
#ifndef MEMORY
template <class T> struct Lies { enum { in = 4 }; };
template <class P> struct Leads { enum { to = 4 }; };
#define SPACE(memory, code) template <class T> struct Lies<memory T> { enum { in = code }; }; \\
  template <class T> struct Leads<memory T *> { enum { to = code }; };
SPACE(global, 1) SPACE(local, 2) SPACE(constant, 3)
template <class T> static int lies(T &) { return Lies<T>::in; }
template <class P> static int leads(P) { return Leads<P>::to; }
#define MEMORY(p, known) (lies(*(p)) * 10 + leads(p))
#endif
"""
# MEM is the memory, o an object there, p a pointer to two.
USES = {
    "member": "r = o.a + o.b;", "function": "r = o.get();", "const or not": "r = o.get(2);",
    "pointer": "r = p->get() + p->a;",
    "second": "r = p[1].get() + (p + 1)->b;", "upper": "r = o.up();", "operator []": "r = o[1] + o[0];",
    "operator ()": "r = o(3) + o(1, 5);",
    "operator +": "r = (o + 3) * 2;", "operator !": "r = !o + !p[1];", "conversion": "int t = o; r = t;",
    "explicit": "r = (int)o + int(p[1]);",
    "static": "r = o.stat(3) + p->stat(4);", "template": "r = o.all(2.5f) + o.all('a');",
    "changed": "o.a = 6; o.b = 5; r = o.get();",
    "changed by function": "r = o.set(7).get();", "chain": "(o += 2) += 3; ++o; r = o.get();",
    "++": "r = ++o.a + p[1].b--;",
    "+= member": "o.a += 2; p->b *= 2; r = o.get();", "copy": "X t = o; r = t.get();",
    "copy()": "X t(p[1]); r = t.get();",
    "argument": "r = take(o) + take(p[1]);", "any": "r = any(o) + any(p[1]);", "by pointer": "r = byPointer(p);",
    "change": "change(o); r = o.get();",
    "itself": "r = itself(o).get() + itself(itself(p[1])).a;", "assigned from": "X t = make(2); t = o; r = t.get();",
    "assigned": "X t = make(2); o = t; r = o.get();", "assigned call": "p[1] = make(4); r = p[1].get();",
    "element to element": "p[1] = p[0]; r = p[1].get();",
    "chosen": "X t = make(1); r = (n > 2 ? o : t).get() + (n < 2 ? o : t).a;",
    "chosen there": "r = (n > 2 ? o : p[1]).a + (n < 2 ? o : p[1]).get();",
    "chosen pointer": "MEM X *q = n > 2 ? p + 1 : p; r = q->get();", "same": "r = o.same().get();",
    "new object": "X t = o.same(); o = t; r = o.a + t.a;",
    "loop": "for (int i = 0; i < 2; ++i) r += p[i].get() * (i + 1);",
    "pointers": "for (MEM X *q = p; q != p + 2; ++q) r = r * 3 + q->a;",
    "difference": "r = (int)(&p[1] - &o) + (p < p + 1);",
    "member's address": "MEM int *q = (MEM int *)&o; r = q[0] + q[1];",
    "reference": "MEM X &q = p[1]; r = q.get() + q.a;", "base": "MEM R &q = o; r = q.r;",
    "base's function": "MEM R *q = &o; r = q->get() + o.R::get();",
    "base's value": "R t = o; r = t.r;", "to base": "static_cast<MEM R &>(o).r = 8; r = o.up();",
    "back": "MEM R *q = &o; r = static_cast<MEM X *>(q)->get();",
    "part": "r = o.part.get() + p[1].part.r;", "part changed": "o.part.r = 3; r = o.up();",
    "part copied": "R t = o.part; r = t.get();",
    "part assigned": "R t = R(); t.r = 9; o.part = t; r = o.up();", "part's function": "r = o.part.add(2).get();",
    "elements": "r = o.n[1] + p[1].n[2];", "part's elements": "r = o.parts[1].get() + p->parts[0].r;",
    "elements changed": "for (int i = 0; i < 3; ++i) o.n[i] = i + n; r = o.up();",
    "union": "r = o.d[0] + o.c;", "union changed": "o.d[1] = 3; r = o.c;",
    "member pointer": "int X::*m = &X::a; r = o.*m + p->*m;",
    "placed": "MEM X *q = new (p + 1) X; q->set(3); r = q->get();",
    "placed from": "MEM X *q = new (p + 1) X(make(6)); r = q->get();",
    "placed copy": "X t = make(6); MEM X *q = new (p + 1) X(t); r = q->get();",
    "placed element": "MEM X *q = new (p + 1) X(o); r = q->get();",
    "ended": "X t = make(3); p->~X(); p->set(4); r = p->get();",
    "condition": "if (o) r = 3; else r = 4; r += o ? 5 : 6;",
    "switch": "switch (o) { case 2: r = 5; break; default: r = 7; }",
    "+ objects": "r = o + p[1];", "== objects": "r = (o == p[1]) + 2 * (o != n) + 4 * (o < p[1]);",
    "&&": "r = (o && p[1]) + (o || n) * 2;", "memory": "r = MEMORY(p, KNOWN) + MEMORY(&o.a, KNOWN) * 100;",
}
MEMORIES = {
    "global": "global int *w = g;", "local": "local int *w = l;", "constant": "constant int *w = words;",
    "": "int room[24]; int *w = room;",
}
FILL = "for (int i = 0; i < 24; ++i) w[i] = words[i];"
# How the object is reached.
WAYS = {
    "here": "static int run(global int *g, local int *l, int n) { int r = 0; START USE return r; }",
    "parameters": "static int in(MEM X &o, MEM X *p, int n) { int r = 0; USE return r; } "
        "static int run(global int *g, local int *l, int n) { START return in(o, p, n); }",
    "template": "template <class T> static int in(T &o, T *p, int n) { int r = 0; USE return r; } "
        "static int run(global int *g, local int *l, int n) { START return in(o, p, n); }",
    "member of class": "struct H { MEM X *p; int run(int n) const { MEM X &o = *p; int r = 0; USE return r; } }; "
        "static int run(global int *g, local int *l, int n) { START H h = { p }; return h.run(n); }",
}


def pairs_of(title, uses, number, first=""):
    """Each use in each memory, one way after the other. `first` stands in front of all."""
    for at, ((memory, start), (use, body)) in enumerate(itertools.product(MEMORIES.items(), uses.items())):
        way, frame = list(WAYS.items())[(at + number) % len(WAYS)]
        start = f"{first} {start} {FILL * (memory != 'constant')} MEM X *p = (MEM X *)w; MEM X &o = *p; "
        known = 1 + list(MEMORIES).index(memory)
        frame = frame.replace("START", start).replace("USE", body.replace("KNOWN", str(known)))
        yield f"{title} | {memory or 'private'} | {use} | {way}", re.sub(r"\bMEM\b", memory, frame)


def programs():
    for number, (name, text) in enumerate(CLASSES.items()):
        yield text.replace("MORE", MORE) + AROUND, list(pairs_of(name, USES, number)), "kernel"
