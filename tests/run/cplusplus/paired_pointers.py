"""Pointers into the memories of OpenCL for random_pairs.py: what holds one, and all that is done with it."""
import re

START = """
#ifdef SHARED
#define constant const
#define __private
inline void *operator new(unsigned long, void *p) { return p; }
#define MEMORY(p, known) known
#else
#define SHARED local
template <class P> struct Leads;
template <class T> struct Leads<global T *> { enum { to = 1 }; };
template <class T> struct Leads<local T *> { enum { to = 2 }; };
template <class T> struct Leads<constant T *> { enum { to = 3 }; };
template <class T> struct Leads<__private T *> { enum { to = 4 }; };
template <class P> static int leads(P) { return Leads<P>::to; }
#define MEMORY(p, known) leads(&*(p))
#endif
constant int words[6] = { 5, 3, 9, 258, -7, 11 };
struct S { int a, b, c[2]; int get() const { return a * 3 + b; } };
template <class T> struct Held { T *p; Held(T *q) : p(q) { } T *get() const { return p; } };
template <class P> struct Kept { P p; int n; };
template <class P> struct To; template <class T> struct To<T *> { typedef T type; };
template <class T> struct Same { typedef T type; };
template <class T> static T same(T t) { return t; }
template <class T> static T *pointer(T *t) { return t; }
template <class T> static T &element(T *t, int i) { return t[i]; }
template <class T, int N> static T *first(T (&t)[N]) { return t; }
template <class T> static Held<T> held(T *t) { return t; }
template <class I> static int sum(I i, I end) { int r = 0; for (; i != end; ++i) r = r * 3 + *i; return r; }
template <class F> static int twice(F f) { const int i = f(1); return i * 3 + f(2); }
"""
# q is the pointer that they get. Behind the stroke: how it's read again.
HOLDERS = {
    "pointer": "MEM int *h = q; | h", "const pointer": "MEM int *const h = q; | h",
    "volatile pointer": "MEM int *volatile h = q; | h", "typedef": "typedef MEM int *P; const P h = q; | h",
    "typedef of int": "typedef MEM int I; I *h = q; | h", "reference": "MEM int *a = q, *&h = a; | h",
    "reference to const": "MEM int *const &h = q + n; | (h - n)", "pointer to it": "MEM int *a = q, **h = &a; | (*h)",
    "pointer to pointer to it": "MEM int *a = q, **b = &a, ***h = &b; | (**h)",
    "array": "MEM int *h[3] = { 0, q }; | h[1]", "array of typedef": "typedef MEM int *P[2]; P h = { q }; | (*h)",
    "pointer to array of it": "MEM int *a[2] = { q, 0 }, *(*h)[2] = &a; | (*h)[0]",
    "member": "struct H { int n; MEM int *p; } h = { 3, q }; | h.p",
    "member of member": "struct H { struct { MEM int *p[2]; } m; } h = { { { 0, q } } }; | h.m.p[1]",
    "member of copy": "struct H { MEM int *p; int n; } a = { q, 1 }, h; h = a; | h.p",
    "made member": "struct H { MEM int *p; H(MEM int *q) : p(q + 1) { } } h(q); | (h.p - 1)",
    "base's member": "struct B { MEM int *p; }; struct H : B { H(MEM int *q) { p = q; } } h(q), &b = h; | b.p",
    "reference member": "struct H { MEM int *&p; H(MEM int *&q) : p(q) { } } h(q); | h.p",
    "member pointer": "struct H { int n; MEM int *p; } h = { 3, q }; MEM int *H::*m = &H::p; | (h.*m)",
    "union": "union { MEM int *p; char c[20]; } h; h.p = q; | h.p",
    "conversion": "struct H { MEM int *p; operator MEM int *() const { return p; } } h = { q }; | h",
    "conversion to typedef":
        "struct H { typedef MEM int *P; P p; operator P &() { return p; } } h = { q }; | static_cast<MEM int *&>(h)",
    "operator ->": "struct H { MEM S *p; MEM S *operator->() { return p; } } h = { (MEM S *)q }; | (&h->a)",
    "operator *": "struct H { MEM int *p; MEM int &operator*() const { return *p; } } h = { q }; | (&*h)",
    "operator []": "struct H { MEM int *p; MEM int &operator[](int i) { return p[i]; } } h = { q }; | (&h[n] - n)",
    "operator +": "struct H { MEM int *p; MEM int *operator+(int i) { return p + i; } } h = { q }; | (h + 0)",
    "static function": "struct H { static MEM int *f(MEM int *p, int i = 0) { return p + i; } }; | H::f(q)",
    "function's reference": "struct H { static MEM int *&f(MEM int *&p) { return p; } }; | H::f(q)",
    "instance": "Held<MEM int> h(q); | h.get()", "instance deduced": " | held(q).p",
    "instance of pointer": "Kept<MEM int *> h = { q, 2 }; | h.p",
    "instance of instance": "Kept<Held<MEM int> > h = { q, 2 }; | h.p.get()",
    "pointer's target": "To<MEM int *>::type *h = q; | h", "type of instance": "Same<MEM int>::type *h = q; | h",
    "function template": " | same(q)", "function template of target": " | pointer(q)",
    "function template with argument": " | same<MEM int *>(q)", "element": " | (&element(q, 1) - 1)",
    "row": "MEM int (*h)[3] = (MEM int (*)[3])q; | h[0]",
    "row's reference": "MEM int (&h)[3] = *(MEM int (*)[3])q; | h",
    "row of typedef": "typedef int R[3]; MEM R *h = (MEM R *)q; | (*h)",
    "first of row": "typedef MEM int R[3]; R &h = *(R *)q; | first(h)",
    "structure": "MEM S *h = (MEM S *)q; | (&h->a)", "structure's reference": "MEM S &h = *(MEM S *)q; | (&h.b - 1)",
    "structure's row": "MEM S *h = (MEM S *)q; | (h->c - 2)",
    "structure's member": "MEM S *h = (MEM S *)q; int S::*m = &S::b; | (&(h->*m) - 1)",
    "reference to element": "MEM int &h = q[1]; | (&h - 1)", "void": "MEM void *h = q; | ((MEM int *)h)",
    "const void": "const MEM void *h = q; | static_cast<MEM int *>(const_cast<MEM void *>(h))",
    "bytes": "MEM char *h = (MEM char *)(q + 1); | reinterpret_cast<MEM int *>(h - 4)",
    "number": "unsigned long h = (unsigned long)q; | ((MEM int *)h)", "?:": " | (n & 1 ? q : q + 0)",
    "?: of null": " | (n < 9 ? q : 0)", "comma": " | (n++, --n, q)", "assignment": "MEM int *h; | (h = q)",
    "assigned in condition": "MEM int *h = 0; if (!h && (h = q)) n += 0; | h", "++ and --": "| (--++q)",
    "statement expression": " | ({ MEM int *h = q; h; })",
    "closure": "auto h = [=]() { return q; }; | h()", "closure by reference": "auto h = [&]() { return q; }; | h()",
    "closure -> reference": "auto h = [&](int i) -> MEM int & { return q[i]; }; | (&h(0))",
    "closure in closure": "auto h = [=]() { return [&]() { return q; }(); }; | h()",
    "auto": "auto h = q; | h", "auto *": "auto *h = q; | h", "auto &": "auto &h = *q; | (&h)",
    "const auto &": "const auto &h = q; | h", "decltype": "decltype(q) h = q; | h",
    "decltype of element": "decltype(*q) h = *q; | (&h)", "decltype of address": "decltype(&q[1]) h = &q[0]; | h",
    "&&": "MEM int *&&h = q + 0; | h", "auto &&": "auto &&h = q; | h", "alias": "using P = MEM int *; P h = q; | h",
    "trailing result": "struct H { static auto f(MEM int *p) -> decltype(p + 1) { return p; } }; | H::f(q)",
}
USES = {
    "*": "r = *@ + 1;", "[]": "r = @[2] + 1[@] + *(@ + 1);", "=": "*@ = 5; @[1] = *@ + 2; r = @[1];",
    "+=": "*@ += 5; @[1] *= 3; @[2] <<= 1; r = @[0] + @[1] + @[2];", "++": "r = @[1]++ + ++*@ - --@[2];",
    "loop": "for (int i = 0; i < 3; ++i) r = r * 5 + @[i];", "walk": "for (MEM int *w = @; w != @ + 3; ++w) r += *w;",
    "difference": "MEM int *w = @ + 2; r = (int)(w - @) + (w > @) * 2 + (w == @) * 4 + (@ <= w) * 8;",
    "condition": "r = @ ? 1 : 2; if (!@) r += 4; if (@ && *@ > 3) r += 8; while (@) { r += 16; break; }",
    "== 0": "r = (@ == 0) + 2 * (0 != @) + 4 * (@ == q);", "& *": "r = *&*@ + *&@[1] + (&@[2])[-1];",
    "reference": "MEM int &e = @[1]; e += 3; r = e + @[1];", "const": "const MEM int *c = @; r = *c + c[1];",
    "const reference": "const MEM int &e = @[1]; r = e * 3;",
    "number's reference": "const int &e = @[1] + 1; r = e * 3;",
    "memory": "r = MEMORY(@, KNOWN) + 5 * MEMORY(&@[1], KNOWN) + 25 * MEMORY(@ + 1, KNOWN);",
    "template": "r = sum(@, @ + 3);", "template's element": "element(@, 2) = 4; r = element(@, 2) + *pointer(@);",
    "instance": "Held<MEM int> w(@); *w.get() = 3; r = *w.p + *held(@).get();",
    "?:": "r = (n & 1 ? @ : @ + 1)[1] + (n & 1 ? *@ : 3) + *(n ? @ : 0 + @);",
    "?: =": "(n & 1 ? *@ : @[1]) = 77; r = @[0] * 3 + @[1];", "comma": "r = (++*@, @[0]) + (n, @)[1];",
    "switch": "switch (*@) { case 5: r = 1; break; case 6: r = 2; default: r += 7; }",
    "structure": "MEM S *s = (MEM S *)@; s->b = 6; r = s->get() + (*s).c[1];",
    "structure's copy": "S s = *(MEM S *)@; s.a += 2; r = s.get();",
    "structure =": "S s = { 1, 2, { 3, 4 } }; *(MEM S *)@ = s; r = @[0] + @[3] * 5;",
    "sizes": "r = sizeof(*@) + sizeof(@[0] + 1L) + sizeof(MEM int *[3]) / sizeof(MEM int *);",
    "parameter": "struct U { static int f(MEM int *p, int i) { return p[i]++; } }; r = U::f(@, 1) + U::f(@ + 1, 0);",
    "reference parameter":
        "struct U { static void f(MEM int &e, int i) { e = i; } }; U::f(*@, 6); U::f(@[1], *@); r = @[1];",
    "result": "struct U { static MEM int &f(MEM int *p) { return *++p; } }; U::f(@) = 8; r = @[1] + U::f(@);",
    "overloads":
        "struct U { static int f(MEM int *) { return 1; } static int f(const void *) { return 2; } static int f(bool) "
        "{ return 3; } static int f(int) { return 4; } }; r = U::f(@) + U::f(*@) * 5 + U::f(!@) * 25;",
    "kept for later":
        "struct U { MEM int *p, *e; int get() { return *p++ + *e; } } u = { @, @ + 2 }; r = u.get() * u.get();",
    "constructor":
        "struct U { int i; U(MEM int *p) : i(p[1]) { } }; U u = @; struct V { static int f(U u) { return u.i; } }; r = "
        "u.i + V::f(@);",
    "placed": "r = *new (@ + 1) int(4) + @[1];",
    "bytes": "MEM unsigned char *b = (MEM unsigned char *)@; b[1] = 2; r = *@ + b[4];",
    "recursion": "r = @[@[0] & 3] + @[@[@[1] & 3] & 3];",
    "row": "r = (*(MEM int (*)[3])@)[1] + ((MEM int (*)[2])@)[1][0];",
    "goto": "again: *@ += 7; if (*@ < 30) goto again; r = *@;",
    "&&, ||": "r = (*@ > 3 && @[1] > 3) + 2 * (*@ < 3 || @[2] < 10);",
    "short": "*(MEM short *)@ = 7; r = *@; r += ((MEM short *)@)[2];",
    "statement expression": "r = ({ int i = *@; i * 3; }) + *({ @; });",
    "closure": "auto f = [=](int i) { return @[i]; }; r = f(1) + twice(f);",
    "closure by reference": "r = twice([&](int i) { return @[i] += i; }) + @[1];",
    "closure's parameter":
        "auto f = [](MEM int *p, int i) -> MEM int & { return p[i]; }; f(@, 1) = 3; r = f(@, 1) + @[1];",
    "auto": "auto w = @; auto e = *w; auto &f = w[1]; f = e; r = w[1] + e;",
    "decltype": "decltype(@ + 0) w = @ + 1; decltype(*@ + 0) e = *w; r = e + *w;",
    "closure changes": "auto f = [=]() mutable { *@ += 3; return *@; }; r = f() + f() * 3;",
}
MEMORIES = {"global": "g", "local": "l + n * 6", "constant": "words", "__private": "room"}
FILL = "for (int i = 0; i < 6; ++i) q[i] = words[i] + n;"
HEAD = "static int run(global int *g, local int *l, int n) { "
WAYS = {
    "here": HEAD + "int room[6]; MEM int *q = FROM; FILL int r = 0; HOLD USE return r; }",
    "parameter": "static int in(MEM int *q, int n) { int r = 0; HOLD USE return r; } "
                 + HEAD + "int room[6]; MEM int *q = FROM; FILL return in(q, n); }",
    "object": "struct H { MEM int *q; int n; int in() { int r = 0; HOLD USE return r; } }; "
              + HEAD + "int room[6]; MEM int *q = FROM; FILL H h = { q, n }; return h.in(); }",
    "template": "template <class N> static int in(MEM int *q, N n) { int r = 0; HOLD USE return r; } "
                + HEAD + "int room[6]; MEM int *q = FROM; FILL return in(q, n); }",
}


def pairs():
    for h, (holder, held) in enumerate(HOLDERS.items()):
        for u, (use, body) in enumerate(USES.items()):
            number = (h + u) % 4
            memory, where = list(MEMORIES.items())[number]
            way, text = list(WAYS.items())[(h + u // 4) % 4]
            hold, again = held.split("|")
            words = {"HOLD": hold, "USE": body.replace("@", again.strip()), "FILL": FILL * (memory != "constant"),
                     "FROM": where, "KNOWN": str(number + 1), "MEM": memory}
            for word, value in words.items():
                text = re.sub(rf"\b{word}\b", lambda _: value, text)
            yield f"{holder} | {memory} | {use} | {way}", text


def programs():
    yield START, list(pairs()), "items"
