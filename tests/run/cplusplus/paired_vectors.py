"""Vectors in the memories of OpenCL for random_pairs.py. clang++ alone is the judge, for g++ has no such vectors."""
import itertools
import re

import random_kernels

JUDGES = random_kernels.judge() + """
#define MAX_OF(v, w) (v > w ? v : w)
"""
TYPES = ["int4", "float3", "uchar4", "int2", "short8", "float16", "long2", "char3", "float2", "char16", "ushort3"]
# T is the vector, E its element, H its half, B what comparisons give.
AROUND = """
#ifndef VECTOR
#define VECTOR(t, ...) ((t)(__VA_ARGS__))
#define MAX_OF(v, w) max(v, w)
#endif
#define TOTAL(t) static int total(t a) { return (int)(a * 4); } \\
  static int total(t##2 a) { return total(a.s0) + 3 * total(a.s1); } \\
  static int total(t##3 a) { return total(a.lo) + 5 * total(a.s2); } \\
  static int total(t##4 a) { return total(a.lo) + 5 * total(a.hi); } \\
  static int total(t##8 a) { return total(a.lo) + 7 * total(a.hi); } \\
  static int total(t##16 a) { return total(a.lo) + 9 * total(a.hi); }
TOTALS
typedef TYPE T; typedef ELEMENT E; typedef HALF H; typedef COMPARED B;
struct Rows { E e; T v, n[3]; union { T w; E part[COUNT]; } u; };
constant Rows rows[2] = { { 1, K1, { K2, K3, K4 }, { K5 } }, { 3, K6, { K7, K8, K9 }, { K1 } } };
struct Held {
  T t;
  Held(const T &o) : t(o) { }
  operator T() const { return t; }
  int sum() const { return total(t); }
  Held &operator+=(T o) { t += o; return *this; }
  friend int operator*(const Held &a, T b) { return total(a.t * b) + 2; }
};
template <class A> struct Box { A a; int sum() const { return total(a) + 1; } };
template <class A> static Box<A> box(A a) { Box<A> b = { a }; return b; }
template <class A> static A twice(const A &a) { return a + a; }
template <class A> static A &itself(A &a) { return a; }
template <class A, class C> static void put(A &a, C c) { a = c; a.s1 = c + 1; a.lo += a.lo; }
template <class A, class C> static void exchange(A &a, C &c) { T t = a; a = c; c = t; }
template <class A> static void change(A *p) { p->s1 = 3; p->lo = 2; *p += (E)1; }
static T turned(T t) { t.s01 = t.s10; return t; }
static E mixed(E e, H h, T t = 2) { return e + (E)total(h) + t.s1; }
static int steps(T t, int n) { int r = 0; while (n--) { t += t.s1; if (t.s0 > 40) return r; r += total(t); } return r; }
"""
# MEM is the memory, s a pointer to two rows there. The second text stands for V.
PLACES = {
    "member": ("", "s->v"), "element": ("", "s[1].n[n > 2]"), "union": ("", "s->u.w"),
    "parts": ("", "(*(MEM T *)s->u.part)"), "pointer": ("MEM T *p = s->n + 2;", "p[-1]"),
    "pointers": ("MEM T *p = &s[1].v, **q = &p;", "(**q)"),
    "kept pointer": ("struct { int i; MEM T *p; } h = { 1, s->n };", "h.p[h.i]"),
    "rows": ("MEM T (*p)[3] = &s->n;", "(*p)[1]"), "reference": ("MEM T &p = s->v;", "p"),
    "pointer to member": ("T Rows::*m = &Rows::v;", "(s->*m)"), "template's": ("", "itself(s->v)"),
    "chosen": ("", "(n > 2 ? s->v : s->n[1])"), "copy": ("T p = s->v;", "p"),
    "copied rows": ("Rows p = s[1];", "p.n[1]"), "object": ("Held p(s->v);", "p.t"),
    "instance": ("Box<T> p = { s->v };", "p.a"),
}
USES = {
    "read": "r = total(V);", "elements": "r = (int)V.s1 * 3 + (int)V.s0;", "element =": "V.s1 = 5; r = total(V);",
    "element changed": "V.s0 += 3; V.s1 *= V.s0; r = total(V) + (int)V.s0++; r += (int)--V.s1;",
    "halves": "r = total(V.lo) + total(V.hi);", "lo =": "V.lo = V.hi; r = total(V);",
    "odd =": "V.odd = V.even; r = total(V);", "hi +=": "V.hi += V.lo; r = total(V);",
    "swapped": "V.s01 = V.s10; r = total(V);", "swapped +=": "V.s10 += V.s01; r = total(V);",
    "part of part": "V.hi.lo = V.lo.hi; r = total(V);", "element of part": "V.s10.s1 += 2; r = total(V);",
    "number": "V = 3; r = total(V); V.lo = 4; r += total(V);", "literal": "V = VECTOR(T, LITERAL); r = total(V);",
    "+": "r = total(V + V) + total(V * (E)3) + total((E)2 - V);", "+=": "V += (E)2; V *= V; r = total(V);",
    "by itself": "V *= V.s1; r = total(V);", "/": "r = total(V / (E)2); V /= (E)2; r += total(V);",
    "%": "r = total(V % (E)3); V %= (E)4; r += total(V);",
    "<<": "r = total(V << (E)1) + total(V >> (V & (E)3)); V <<= (E)2; r += total(V);",
    "~": "r = total(~V) + total(-V); V ^= (E)5; r += total(V);",
    "<": "r = total(V < (E)4) + total(V == s->n[1]) * 3; B b = V >= (E)3; r += total(b);",
    "&&": "r = total(V > (E)2 && V < (E)9) + total(!V);",
    "element <": "r = (V.s0 < V.s1) + !V.s1 * 2 + (V.s0 && V.s1) * 4;",
    "chosen elements": "r = total(V > (E)4 ? V : s->n[0]);",
    "chosen part": "r = total(n > 2 ? V.lo : V.s10); V.s0 = n < 2 ? V.s0 : V.s1; r += total(V);",
    "MAX_OF": "r = total(MAX_OF(V, s->n[0]));",
    "comma": "r = total((n++, V)) + n; r += (int)(V.s0 = 2, V.s1 = 3, V.s0);",
    "value of =": "T t; r = total(t = V) + total(t += (E)2) + (int)(V.s0 = V.s1 = 4);",
    "changed value": "(V = s->n[1]) += (E)2; (V += (E)1).s1 = 3; r = total(V);",
    "argument": "r = total(turned(V)) + (int)turned(V).s1 + (int)mixed(V.s1, V.lo, V);",
    "default": "r = (int)mixed(V.s1, V.lo);", "steps": "r = steps(V, n);", "change": "change(&V); r = total(V);",
    "exchange": "T t = 3; exchange(V, t); r = total(V) + total(t) * 3;", "put": "put(V, 3); r = total(V);",
    "loop": "for (int i = 0; i < 4; ++i) { V += (E)1; if (V.s0 > 4) break; r += (int)V.s1; } r += total(V);",
    "counter": "for (V.s0 = 0; V.s0 < 4; V.s0++) r += (int)V.s1;",
    "do": "do { V.lo += (E)1; if (V.s1 > 30) continue; r += 2; } while (V.s0 < 6); r += total(V);",
    "switch":
        "switch ((int)V.s1) { case 1: case 4: V.s1 = 9; break; case 6: V.s0 = 2; default: V.s1 = 1; } r = total(V);",
    "goto": "again: V.s1 += 2; if (V.s1 < 9) goto again; r = total(V);",
    "if": "if (V.s0 > V.s1) V.s0 = 1; else V = V.s1; r = total(V);",
    "short circuit": "n > 5 && (V.s0 = 2); n > 2 || (V.s1 = 3); r = total(V);",
    "array": "T t[2] = { V, V + (E)1 }; r = total(t[n > 2]) + total(t[0]) * 3;",
    "structure": "struct { int i; T t; E e; } h = { 3, V, V.s1 }; r = total(h.t) + (int)h.e;",
    "rows copied": "V = s->n[2]; s[1] = s[0]; r = total(s[1].v) + total(s[1].n[1]);",
    "T()": "V = T(); r = total(V); V = T(3); r += total(V) + total(static_cast<T>(V.s1));",
    "const T &": "const T &c = V + s->v; const H &h = V.lo; const E &e = V.s1; r = total(c) + total(h) + (int)e;",
    "any type": "r = total(twice(V)) + total(twice(V.lo)) * 3 + (int)twice(V.s1);",
    "box": "r = box(V).sum() + box(V.lo).sum() * 3; Box<T> b = { V }; r += total(b.a.lo);",
    "object": "Held o = V; o += V; T t = o; V = o; r = o.sum() + total(t) + o * V + total(V);",
    "objects": "Held o[2] = { V, s->v }; r = o[n > 2].sum() + (int)o[0].t.s1;",
    "closure": "auto f = [=](int i) { return total(V) + i; }; r = f(n);",
    "closure changes": "auto f = [&](E e) { V.s1 = e; V.lo += (E)1; return V.s0; }; r = (int)f(3); r += total(V);",
    "auto": "auto t = V; auto h = V.lo; auto *p = &V; decltype(V + V) u = *p; r = total(t) + total(h) + total(u);",
}
FILL = " s[0] = rows[0]; s[1] = rows[1];"
MEMORIES = {
    "global": "global Rows *s = g;" + FILL, "local": "local Rows *s = l;" + FILL,
    "constant": "constant Rows *s = rows;", "": "Rows room[2], *s = room;" + FILL,
}
RUN = "static int run(global Rows *g, local Rows *l, int n)"
WAYS = {
    "here": f"{RUN} {{ int r = 0; START PLACE USE return r; }}",
    "function":
        f"static int in(MEM Rows *s, int n) {{ int r = 0; PLACE USE return r; }} {RUN} {{ START return in(s, n); }}",
    "template":
        "template <class T, class E, class H, class B, class R> static int in(R *s, int n) { int r = 0; PLACE USE "
        f"return r; }} {RUN} {{ START return in<T, E, H, B>(s, n); }}",
    "member":
        "template <class T, class E> struct In { int i; MEM Rows *s; int in(int n) const { int r = 0; PLACE USE "
        f"return r; }} }}; {RUN} {{ START In<T, E> o = {{ 2, s }}; return o.in(n); }}",
    "closure": f"{RUN} {{ START auto in = [&](int n) {{ int r = 0; PLACE USE return r; }}; return in(n); }}",
}


def around(kind):
    element, count = re.fullmatch(r"([a-z]+)(\d+)", kind).groups()
    half, compared = (int(count) + 1) // 2, "int" if element == "float" else element.lstrip("u")
    words = {"TYPE": kind, "ELEMENT": element, "COUNT": count, "HALF": element + str(half) * (half > 1),
             "COMPARED": compared + count, "TOTALS": " ".join(f"TOTAL({e})" for e in sorted({element, compared}))}
    text = re.sub("|".join(words), lambda word: words[word[0]], AROUND)

    def values(k):
        return ", ".join(str((i * 3 + k * 5) % 13 + 1) for i in range(int(count)))

    return re.sub(r"\bK(\d)", lambda k: f"VECTOR({kind}, {values(int(k[1]))})", text), int(count)


def programs():
    for number, kind in enumerate(TYPES):
        text, count = around(kind)
        literal = ", ".join(["(E)n", "2", "s->v.s1", "4"][i % 4] for i in range(count))
        pairs = []
        for at, ((place, (start, value)), (use, body)) in enumerate(itertools.product(PLACES.items(), USES.items())):
            if count == 3 and re.search(r"\.(hi|odd)", body):            # a fourth element, which nobody knows
                continue
            memory, fill = list(MEMORIES.items())[(at + number + at // len(USES)) % len(MEMORIES)]
            way, frame = list(WAYS.items())[(at // 3 + number) % len(WAYS)]
            body = re.sub(r"\bV\b", value, body).replace("LITERAL", literal)
            frame = frame.replace("START", fill).replace("PLACE", start).replace("USE", body)
            name = f"{kind} | {memory or 'private'} | {place} | {use} | {way}"
            pairs.append((name, re.sub(r"\bMEM\b", memory, frame)))
        yield text, pairs, "vectors"
