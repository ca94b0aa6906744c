"""The flow of control for random_pairs.py: statements around all that lives in them, and every way out. Work-items take
different ways, and the same ones only where they meet at barriers."""
import itertools
import re

ITEMS = 4
JUDGES = f"""
#include <pthread.h>
#define kernel extern "C"
#define global
#define local
#define SHARED static
#define VECTOR(t, ...) ((t){{__VA_ARGS__}})
#define ELEMENT(v, i) v[at_##i]
typedef int int4 __attribute__((vector_size(16)));
typedef float float2 __attribute__((vector_size(8)));
enum {{ at_x, at_y, at_z, at_w }};
enum {{ CLK_LOCAL_MEM_FENCE = 1, CLK_GLOBAL_MEM_FENCE = 2 }};
static pthread_barrier_t all_there;
static __thread int item;
static int get_global_id(int) {{ return item; }}
static int get_global_size(int) {{ return {ITEMS}; }}
static void barrier(int) {{ pthread_barrier_wait(&all_there); }}
static void run_items(void *(*run)(void *)) {{
  pthread_t t[{ITEMS}];
  pthread_barrier_init(&all_there, 0, {ITEMS});
  for (long i = 0; i < {ITEMS}; ++i) pthread_create(&t[i], 0, run, (void *)i);
  for (int i = 0; i < {ITEMS}; ++i) pthread_join(t[i], 0);
}}
"""
MAIN = ("static int g[64]; struct Work { static void *run(void *i) { item = (int)(long)i; test(out, g); return 0; } "
        "}; run_items(Work::run);")
# r is the result, n the way to go, z counts steps.
AROUND = """
#ifndef VECTOR
#define SHARED local
#define VECTOR(t, ...) ((t)(__VA_ARGS__))
#define ELEMENT(v, i) v.i
#endif
struct P {
  unsigned &r; int v;
  P(unsigned &a, int i) : r(a), v(i) { BEGUN r = r * 31 + (unsigned)i; }
  P(const P &o) : r(o.r), v(o.v) { COPIED }
  ~P() { ENDED r = r * 31 + (unsigned)v + 50; v = -1; }
  int get() const { return v; }
  operator int() const { return v; }
  P &operator+=(int i) { v += i; return *this; }
};
struct S { int a[3]; short b; };
static S make(int i) { S s = { { i, i + 1, i + 2 }, (short)(i * 3) }; return s; }
static int take(S s) { s.a[0] += s.b; return s.a[0] + s.a[2]; }
template <class T> static T larger(const T &a, const T &b) { return a < b ? b : a; }
template <int N> static int steps(int i) { if (i & 1) return steps<N - 1>(i + N) + N; return steps<N - 1>(i + 1); }
template <> int steps<0>(int i) { return i; }
template <class F> static int twice(F f) { const int i = f(1); return i + f(2); }
"""
# ONE and TWO are things in them.
STATEMENTS = {
    "if": "if (n & 1) { ONE } else r += 3; TWO",
    "else": "if (n > 1) { ONE } else { TWO } r ^= 5;",
    "else if":
        "if (!n) r += 2; else if (int c = n & 1) { ONE r += c; } else if (P h = P(r, n - 2)) { TWO } else r += c + 6;",
    "if reference": "if (const P &h = P(r, n - 1)) { ONE r += h.v; } else { TWO r += h.v + 3; }",
    "for": "for (int i = 0; i < 3; ++i) { ONE r += i; } TWO",
    "for object": "for (P h(r, n); h.v < 4; h += 1) { ONE r += 2; }",
    "for condition": "for (int i = 0; P h = P(r, 3 - i); ++i) { ONE TWO }",
    "for, comma": "for (int i = 0, w = n; i < w + 2; ++i, r += w) { ONE TWO }",
    "for (;;)": "for (int i = 0; ; ++i) { if (i > n) break; ONE }",
    "while": "{ int i = n; while (i-- > 0) { ONE r *= 3; } TWO }",
    "while declaration": "int i = 3; while (int c = i--) { ONE r += c; }",
    "while object": "int i = 3; while (P h = P(r, i--)) { ONE r += h.v; }",
    "do": "{ int i = 0; do { ONE r += 7; } while (++i <= n); } TWO",
    "do once": "do { ONE TWO } while (0);",
    "do, object's value": "int i = 0; do { ONE r += 2; } while (P(r, ++i).get() < n);",
    "loop in loop": "for (int i = 0; i < 3; ++i) { for (int w = i; w < n; ++w) { ONE r += w; } TWO }",
    "switch": "switch (n) { case 0: { ONE } case 1: { TWO } break; default: r += 4; case 3: r *= 5; }",
    "switch in loop":
        "for (int i = 0; i < 5; ++i) { switch (i ^ n) { case 0: { ONE } case 1: r += 2; break; case 2: continue; "
        "default: { TWO } } r = r * 3 + i; }",
    "switch object": "switch (P h = P(r, n)) { case 1: { ONE } case 2: r += h.v; break; default: { TWO } }",
    "switch ranges": "switch (n + 1) { case 2 ... 3: { ONE } break; case 4: { TWO } }",
    "switch for one": "switch (n) case 1: case 3: { ONE } r += 4;",
    "switch in switch":
        "switch (n & 1) { case 0: switch (n) { case 2: { ONE } break; default: r += 6; } case 1: { TWO } }",
    "goto back": "int i = 0; again@: { ONE } if (++i < 3) goto again@; TWO",
    "goto back to object": "int i = 0; { again@: P h(r, i); ONE if (++i < 3) goto again@; TWO }",
    "goto into block": "if (n & 1) goto in@; r += 2; { r += 3; in@: { ONE } } TWO",
    "goto into else": "if (n == 1) goto in@; if (n) { ONE } else { in@: { TWO } }",
    "goto over": "{ ONE } if (n & 1) goto over@; { TWO } r += 4; over@: r *= 3;",
    "goto out of loops":
        "for (int i = 0; i < 3; ++i) for (int w = 0; w < 3; ++w) { P h(r, w); ONE if (i + w > n) goto end@; } "
        "end@: TWO",
    "block": "{ ONE } { TWO }",
    "statement expression": "r += ({ ONE 3; }); TWO",
    "operand": "{ int c = n * 2 + ({ ONE 3; }) + n; r += c; } TWO",
    "operand beside object": "{ int c = P(r, 1).get() + ({ ONE 3; }); r += c; } TWO",
    "&&": "if (n && ({ ONE n < 3; }) && P(r, 2).get()) r += 3; TWO",
    "||": "if (n > 2 || ({ ONE n & 1; }) || P(r, 0).get()) { TWO } else r += 3;",
    "?:": "int c = n & 1 ? ({ ONE 5; }) : ({ TWO 6; }); r += c;",
    "? void :": "n & 1 ? ({ ONE (void)0; }) : ({ TWO (void)0; });",
    "comma": "int c = (({ ONE }), r += 2, 7); r += c;",
    "condition": "int i = 0; while (({ ONE ++i <= n; })) r += i;",
    "step": "for (int i = 0; i < 3; ({ ONE ++i; })) r += 4;",
    "closure": "{ auto f = [&]() -> int { ONE return 1; }; f(); } TWO",
    "closure's value": "{ auto f = [&](int c) -> int { ONE return c; }; r += f(3); TWO r += f(n); }",
    "called twice": "r += twice([&](int c) -> int { for (int i = 0; i < c; ++i) { ONE } return c + 4; }); TWO",
}
ON_PROCESSORS = {
    "switch into loop":
        "int i = 3; switch (n) { default: do { { ONE } case 1: r += 2; case 2: { TWO } } while (--i > 0); }",
    "goto into loop": "int i = 0; if (n > 1) goto in@; for (; i < 3; ++i) { r += 3; in@: { ONE } }",
    "goto crosswise":
        "int i = 0; if (n & 1) goto b@; a@: { ONE } if (++i > 3) goto end@; b@: { TWO } if (++i < 4) goto a@; end@: ;",
    "try": "try { ONE r += 2; } catch (int e) { r += e; TWO }",
    "handler": "try { P h(r, 1); throw n; } catch (int e) { ONE r += e; } TWO",
    "object's handler": "try { throw P(r, 3); } catch (P &h) { ONE r += h.v; } TWO",
    "value's handler": "try { throw make(n); } catch (S h) { ONE r += h.a[1]; } TWO",
    "try in loop": "for (int i = 0; i < 4; ++i) try { if (i == n) throw i; ONE } catch (int) { TWO }",
    "loop in try": "try { for (int i = 0; i < 3; ++i) { P h(r, i); ONE if (i == n) throw 4; } } catch (...) { TWO }",
    "thrown again": "try { try { P h(r, 1); throw 3; } catch (int) { ONE throw; } } catch (int e) { r += e; TWO }",
    "one of handlers":
        "try { if (n & 1) throw 2; if (n) throw P(r, 2); ONE } catch (const P &h) { TWO } catch (int) { r += 5; }",
    "handler in handler": "try { throw 1; } catch (int c) { try { throw 2; } catch (int w) { ONE r += c + w; } TWO }",
}
# OUT leaves them, sometimes.
THINGS = {
    "object": "P p(r, 1); OUT r += p.v;",
    "objects": "P p(r, 1); OUT P q(r, n); OUT r += p.v + q.v;",
    "object in block": "{ P p(r, 1); OUT } r += 4; OUT",
    "array of objects": "P p[3] = { P(r, 1), P(r, n), P(r, 3) }; OUT r += p[n % 3].v;",
    "object with objects": "struct M { P a; S s; P b; }; M m = { P(r, 1), make(n), P(r, 2) }; OUT r += m.s.b + m.b.v;",
    "object = object": "P p = P(r, n); P q = p; q += 2; OUT r += q.v;",
    "temporary": "r += P(r, 2).get(); OUT",
    "two temporaries": "r += P(r, 2).get() * 3 + 1, P(r, n).get(); OUT",
    "const P &": "const P &p = P(r, 3); OUT r += p.v;",
    "const P & ?:": "const P &p = n & 1 ? P(r, 1) : P(r, 2); OUT r += p.v;",
    "const P & of part":
        "struct M { int i; P p; M(unsigned &r) : i(1), p(r, 4) { } }; const P &p = M(r).p; OUT r += p.v;",
    "const int &": "const int &k = n + 1; OUT r += k;",
    "reference": "int k = n; int &q = k; OUT q += 2; r += k;",
    "chosen reference": "int a = n, b = 4; int &q = n & 1 ? a : b; q += 3; OUT r += a * 3 + b;",
    "pointer": "int a[3] = { 1, n, 3 }, *p = a; while (*p != 3 && p != a + 2) { r += *p++; } OUT r += *p;",
    "closure": "auto f = [&](int k) -> int { r += k; if (k > n) return 1; r *= 3; return 2; }; OUT r += f(2);",
    "closure of object": "P p(r, 2); auto f = [p](int k) { return p.v + k; }; OUT r += f(n);",
    "closure's object": "r += [&](P p) { return p.v; }(P(r, n)); OUT",
    "vector": "int4 v = VECTOR(int4, 1, n, 3, 4); OUT v += v; r += ELEMENT(v, y) + ELEMENT(v, w);",
    "vector in loop":
        "int4 v = VECTOR(int4, n, 1, 2, 3); for (int j = 0; j <= n; ++j) { OUT v *= v; } r += ELEMENT(v, z);",
    "floats":
        "float2 v = VECTOR(float2, 1.5f, 2); while (ELEMENT(v, x) < n) v += v; OUT r += (int)(ELEMENT(v, y) * 4);",
    "structure": "S s = make(n); OUT s.a[1] += 2; r += take(s) + s.a[1];",
    "structure ?:": "S s = n & 1 ? make(1) : make(n + 3); OUT r += take(n > 1 ? s : make(2));",
    "structure =": "S s = make(2), t; t = s = make(n); OUT r += take(t) + s.b;",
    "structure's element": "r += make(n).a[n % 3]; OUT r += make(2).b;",
    "union": "union { int i; unsigned char c[4]; } u; u.i = n * 515; OUT r += u.c[1] + u.c[0];",
    "enumerator":
        "enum E { a = 2, b = a + 3 }; E e = n & 1 ? a : b; OUT switch (e) { case a: r += 1; case b: r *= 5; }",
    "recursive template": "r += steps<3>(n); OUT r += steps<2>(r & 3);",
    "template": "r += larger(n, 2); OUT r += larger(P(r, n), P(r, 1)).v;",
    "loop": "for (int j = 0; j < 4; ++j) { if (j == n) continue; OUT r += j; if (j > n + 1) break; }",
    "loop until":
        "unsigned k = r & 15; while (k) { k = k & 1 ? k - 1 : k / 2; if (k == (unsigned)n) break; r += k; } OUT",
    "switch": "switch (n) { case 2: r += 1; break; case 1: r += 5; default: OUT r *= 3; }",
    "if": "if (n == 2) r += 4; else if (n == 1) { r *= 3; OUT } else OUT r ^= 9;",
    "goto": "if (n > 1) goto far@; r += 3; OUT far@: r *= 5;",
    "own label": "__label__ far; if (n > 1) goto far; r += 3; OUT far: r *= 5;",
    "short circuit": "n > 1 && (r += 3); OUT n > 2 || (r ^= 6) || (r += 1); if (!n || r & 1 && n < 3) r *= 3;",
    "?:": "r += n ? n > 1 ? 3 : (r *= 5, 4) : 7; OUT",
    "numbers": "int k = n; OUT k = k * 3 + 1; r = r * k + z;",
    "long": "long k = (long)n << 33; OUT r += (unsigned)((k + 5) >> 32) + (unsigned)(k % 7);",
    "memory": "g[n] += 3; OUT r += g[n]; g[n + 4] = r & 15;",
    "conditions of objects": "if (P(r, 1).get() && P(r, n).get() || !P(r, 2)) { OUT r += 3; }",
    "pointer in condition": "int k = n + 2; if (int *p = n & 1 ? &k : 0) { *p += 3; OUT } else r += 2; r += k;",
    "object in conditions":
        "if (P p = P(r, n)) if (P q = P(r, p.v - 1)) { OUT r += q.v; } else r += p.v + 2; else r *= 7;",
    "switch of char":
        "switch ((char)(n * 100)) { case -56: r += 1; case 100: OUT r += 2; break; case 'a': default: r *= 3; }",
    "switch of long":
        "switch ((long)n << 32 | 1) { case 1: r += 1; case 0x100000001: OUT r += 2; break; default: r *= 3; }",
    "switch of unsigned": "switch (n - 2u) { case ~0u: r += 1; case 0: OUT r += 2; break; case 1 ... 9: r += 4; }",
    "switch of bool": "switch (n > 1) { case false: r += 1; OUT break; case true: r *= 3; }",
    "switch with variable":
        "switch (int k = n * 2) { int c; case 2: c = k; OUT r += c; break; case 4: { OUT } default: r += k; }",
    "many cases":
        "switch (n * 3 & 7) { case 0: r += 3; break; case 1: r += 9; break; case 2: r ^= 4; case 3: OUT r += 1; break; "
        "case 4: r *= 3; break; case 5: r += 8; case 6: r += 5; case 7: r -= 3; }",
    "table": "const int t[4] = { 7, 3, 9, 1 }; for (int j = n; j < 4; ++j) { OUT r += t[j] * t[3 - j]; }",
    "small numbers": "for (unsigned char k = 250; k; ++k) { if (k == 252 + n) continue; OUT r = r * 3 + k; }",
    "down": "for (unsigned j = n + 1; j--;) { OUT r = r * 5 + j; }",
    "steps": "for (int j = 0; j < 20; j += n + 3) { r += j; OUT }",
    "empty loop": "int j = 9; while (j-- > n); OUT r += j; for (; j < 5; ++j);",
    "two counters": "int a = 0, b = 9; while (a < b) { a += n + 1; OUT b -= 2; r = r * 3 + a * b; }",
    "float counter": "for (float f = 0; f < n + 1; f += 0.5f) { OUT r += (int)(f * 4); }",
    "search":
        "int a[5] = { 4, 2, n, 7, 1 }, j = 0; for (; j < 5; ++j) if (a[j] == 2) break; OUT r += j; r += a[j % 5];",
    "sorted":
        "int a[4] = { 5, n * 2, 3, 1 }; for (int j = 1; j < 4; ++j) for (int k = j; k && a[k - 1] > a[k]; --k) { const "
        "int t = a[k]; a[k] = a[k - 1]; a[k - 1] = t; } OUT for (int j = 0; j < 4; ++j) r = r * 7 + a[j];",
    "flags":
        "bool found = false; for (int j = 0; j < 4 && !found; ++j) for (int k = 0; k < 3; ++k) if (j * k == n) { found "
        "= true; OUT break; } else r += j; r += found;",
    "divisor": "int a = 12, b = n * 3 + 1; while (b) { const int t = a % b; a = b; b = t; OUT } r += a;",
    "memory in loop":
        "for (int j = 1; j < 6; ++j) { g[j] = g[j - 1] + j; if (g[j] % 3 == n) continue; OUT r += g[j]; }",
    "memory read and written":
        "g[2] = n; for (int j = 0; j < 3; ++j) { g[j] += g[2]; OUT } r += g[0] + g[1] * 3 + g[2] * 5;",
    "last value": "int last = 3; for (int j = 0; j < n; ++j) { r += last; last = j * 2; OUT } r += last;",
    "exchanged":
        "int a = 1, b = n; for (int j = 0; j < 3; ++j) { const int t = a; a = b; b = t + j; OUT } r += a * 3 + b;",
    "vector chosen":
        "int4 v = VECTOR(int4, 1, 2, 3, 4), w = v + v; if (n & 1) v = w; else w += v; OUT r += ELEMENT(v, z) * "
        "ELEMENT(w, w);",
    "long loop": "for (long k = n; k < 0x400000000; k = k * 5 + 0x30000001) { OUT r += (unsigned)(k >> 3); }",
    "elements in loop":
        "S s = make(n), t[2] = { s, make(1) }; for (int j = 0; j < 3; ++j) { t[j & 1].a[j] += s.a[2 - j]; OUT } r += "
        "take(t[n & 1]);",
    "chain": "if (n == 0) r += 1; else if (n == 1) { OUT r += 2; } else if (r & 1) r += 3; else { r ^= 5; OUT }",
    "void call":
        "struct L { static void f(unsigned &r, int n) { if (n & 1) return g(r); r += 2; } static void g(unsigned &r) { "
        "r *= 3; } }; L::f(r, n); OUT L::f(r, n + 1);",
    "many returns":
        "struct L { static int f(int n) { for (int j = 0; ; ++j) { if (j > 3) return 9; if (n + j == 3) return j; if "
        "(n * j == 2) return 7; } } }; r += L::f(n); OUT r += L::f(3 - n) * 2;",
}
# GPUs take no second "goto *p" in a function.
HOST_THINGS = {
    "places of labels": "void *p[] = { &&a@, &&b@ }; goto *p[n & 1]; a@: r += 3; OUT b@: r *= 5;",
    "local class":
        "struct L { int i; int f(int k) const { return k ? f(k / 2) + 1 : i; } } l = { n }; OUT r += l.f(n);",
    "static": "static int k = n + 3; OUT r += k++ & 7;",
    "static array": "static int k[4]; k[n]++; OUT r += k[n] & 3;",
    "static object": "static const S k = make(n); OUT r += k.b;",
    "new": "P *p = new P(r, n); OUT r += p->v; delete p;",
    "new array": "int *p = new int[n + 1]; p[n] = 3; r += p[n]; delete[] p; OUT",
    "thrown inside": "try { P p(r, 2); if (n & 1) throw P(r, 3); r += 2; OUT } catch (P &p) { r += p.v; }",
    "static in loop": "for (int j = 0; j < 3; ++j) { static int k = j + n; OUT r += (k += 2) & 7; }",
    "static that fails":
        "try { struct L { static int f(int k) { if (k & 1) throw k; return k; } }; static int m = L::f(n); r += m; } "
        "catch (int e) { r += e + 9; } OUT",
    "caught base":
        "struct D : P { D(unsigned &r) : P(r, 4) { } }; try { if (n > 1) throw D(r); throw &r; } catch (P &p) { r += "
        "p.v; OUT } catch (unsigned *p) { *p += 5; }",
    "array, thrown":
        "try { P p[3] = { P(r, 1), n & 1 ? throw 5 : P(r, 2), P(r, 3) }; r += p[1].v; OUT } catch (int e) { r += e; }",
    "handler's end":
        "for (int j = 0; j < 3; ++j) { try { if (j == n) throw P(r, j); r += 1; } catch (P p) { OUT if (n & 1) "
        "continue; r += p.v; } r *= 3; }",
    "thrown in ?:": "try { r += n & 1 ? throw 3 : P(r, 3).get(); } catch (int e) { r += e; } OUT",
}
MEETING = {
    "exchange":
        "l[get_global_id(0)] = r & 255; barrier(CLK_LOCAL_MEM_FENCE); r += l[(get_global_id(0) + 1) % 4]; "
        "barrier(CLK_LOCAL_MEM_FENCE); OUT",
    "sum":
        "P p(r, get_global_id(0)); for (int j = 1; j < 4; j *= 2) { l[get_global_id(0)] = r & 255; "
        "barrier(CLK_LOCAL_MEM_FENCE); r += l[get_global_id(0) ^ j]; barrier(CLK_LOCAL_MEM_FENCE); } OUT",
    "one writes":
        "if (get_global_id(0) == n) l[7] = r & 255; barrier(CLK_LOCAL_MEM_FENCE); r += l[7]; "
        "barrier(CLK_LOCAL_MEM_FENCE); OUT r += 1;",
}
NEEDS_ROOM = re.compile(r"\bP\b|static|\btry\b")       # nothing for statement expressions
WAYS_OUT = ["goto out", "break", "return VALUE", "continue", "goto next"]
BODY = "int z = 0; for (int o = 0; o < 2; ++o) { { STATEMENT } r = r * 3 + o; next: r += 5; } out: r += 9;"
ARGUMENTS = "unsigned &r, const int n, global int *g, local int *l"
# Where the statements stand, and what they return.
CONTEXTS = {
    "function": ("static int in(ARGUMENTS) { BODY return 4; } RUN r += in(r, n, g, l); END", "n + 5"),
    "void": ("static void in(ARGUMENTS) { BODY } RUN in(r, n, g, l); END", ""),
    "object": ("static P in(ARGUMENTS) { BODY return P(r, 4); } RUN r += in(r, n, g, l).get(); END", "P(r, n)"),
    "structure": ("static S in(ARGUMENTS) { BODY return make(4); } RUN r += take(in(r, n, g, l)); END", "make(n)"),
    "reference": ("static unsigned &in(ARGUMENTS) { BODY return r; } RUN in(r, n, g, l) += 3; END", "r"),
    "member": (
        "struct T { P p; int k; int in(ARGUMENTS) const { BODY return k; } }; RUN T t = { P(r, 1), 2 }; r += t.in(r, "
        "n, g, l); END", "k + n"),
    "template": (
        "template <class N, class M> static N in(unsigned &r, const N n, M g, local N *l) { BODY return 4; } RUN r += "
        "in(r, n, g, l); END", "n + 5"),
    "recursive template": (
        "template <int N> static int in(ARGUMENTS) { BODY return in<N - 1>(r, n, g, l) + N; } template <> int "
        "in<0>(ARGUMENTS) { return 4; } RUN r += in<2>(r, n, g, l); END", "N"),
    "constructor": (
        "struct T { P p; T(ARGUMENTS) : p(r, 7) { BODY } ~T() { p.r += 3; } }; RUN T t(r, n, g, l); END", ""),
    "destructor": (
        "struct T { P p; unsigned &r; const int n; global int *g; local int *l; ~T() CAN_THROW { BODY } }; RUN { T t "
        "= { P(r, 1), r, n, g, l }; } END", ""),
    "in condition": (
        "static int in(ARGUMENTS) { BODY return 4; } RUN for (int i = 0; i < 3 && in(r, n, g, l) % 3 != 1; ++i) r += "
        "i; END", "n + 5"),
    "closure": ("RUN auto in = [&]() -> int { BODY return 4; }; r += in(); END", "n + 5"),
    "operator": (
        "struct T { unsigned &r; int operator()(const int n, global int *g, local int *l) { BODY return 4; } }; RUN T "
        "t = { r }; r += t(n, g, l) * 3; r += t(n, g, l); END", "n + 5"),
}
HOST_CONTEXTS = {
    "tail": (
        "static int in(ARGUMENTS, int depth) { if (!depth) return 3; BODY return in(r, n, g, l, depth - 1); } RUN r "
        "+= in(r, n, g, l, 2); END", "in(r, n, g, l, depth - 1)"),
    "function's try": (
        "static int in(ARGUMENTS) try { BODY return 4; } catch (int e) { r += e; if (e & 1) return 3; throw 8; } RUN "
        "r += in(r, n, g, l); END", "n + 5"),
    "constructor's try": (
        "struct T { P p; T(ARGUMENTS) try : p(r, 7) { BODY } catch (int e) { r += e; } }; RUN T t(r, n, g, l); END",
        ""),
    "virtual": (
        "struct B { virtual int in(ARGUMENTS) = 0; virtual ~B() CAN_THROW { } }; struct T : B { P p; T(unsigned &r) : "
        "p(r, 2) { } int in(ARGUMENTS) { BODY return 4; } }; RUN B *t = new T(r); r += t->in(r, n, g, l); delete t; "
        "END", "n + 5"),
    "pointer": (
        "static S in(ARGUMENTS) { BODY return make(4); } RUN S (*p)(ARGUMENTS) = n & 1 ? in : &in; r += take(p(r, n, "
        "g, l)); END", "make(n)"),
}
HOST = {
    "CAN_THROW": "CAN_THROW", "BEGUN": "made(this, i);", "COPIED": "copied(this, &o, v);", "ENDED": "ended(this);",
    "RUN": "void run() { for (int n = 0; n < 4; ++n) { int g[8] = { 0 }, *l = g; unsigned r = 0; try {",
    "END": "} catch (int e) { r += e + 60; } note((int)r); } }", "global ": "", "local ": "",
}
KERNEL = {
    "CAN_THROW": "", "BEGUN": "", "COPIED": "", "ENDED": "", "END": "return (int)r; }",
    "RUN": "static int run(global int *g, local int *l, int n) { unsigned r = 0; for (int i = 0; i < 8; ++i) g[i] = 0;",
}


def with_words(text, words):
    return re.sub("|".join(rf"\b{word}\b" if word[-1] != " " else rf"\b{word}" for word in words),
                  lambda word: words[word[0]], text)


def pairs_of(statements, things, contexts, words, ways):
    """Every statement around every thing, and around every other statement; beside, behind and in them other things."""
    contexts, places = list(contexts.items()), itertools.count()
    everything = list(things.values())
    plain = [text for text in everything if not NEEDS_ROOM.search(text)]

    def own_labels(text):
        return text.replace("@", str(next(places) % 1000))

    def around(statement, one, two):
        one = own_labels(one).replace("OUT", "OUT_OF_CLOSURE" if "[&]" in statement else "OUT")
        return own_labels(statement).replace("ONE", one).replace("TWO", f"{{ {own_labels(two)} }}")

    for s, (name, statement) in enumerate(statements.items()):
        for t, (inner, text) in enumerate([*things.items(), *statements.items()]):
            if "({" in statement and NEEDS_ROOM.search(text):
                continue
            (context, (frame, value)), way = contexts[(s + 2 * t) % len(contexts)], ways[(s + t) % len(ways)]
            texts = plain if "({" in statement + text else everything
            two = texts[(s * 3 + t) % len(texts)]
            if inner in statements:
                text = f"{{ {around(text, texts[(s + t * 5) % len(texts)], two)} }}"
            text = frame.replace("BODY", BODY.replace("STATEMENT", around(statement, text, two)))
            leave = "if ((++z * 5 + n) % 3 == 1) {};".format
            text = with_words(text, {"OUT": leave(way.replace("VALUE", value)), "OUT_OF_CLOSURE": leave("return n + 5"),
                                     "ARGUMENTS": ARGUMENTS})
            yield f"{name} | {inner} | {way} | {context}", with_words(text, words)


def programs():
    pairs = pairs_of({**STATEMENTS, **ON_PROCESSORS}, {**THINGS, **HOST_THINGS}, {**CONTEXTS, **HOST_CONTEXTS}, HOST,
                     [*WAYS_OUT, "throw 7"])
    yield with_words(AROUND, HOST) + "static void begin() { places = 1; }", list(pairs), "modern"
    pairs = list(pairs_of(STATEMENTS, THINGS, CONTEXTS, KERNEL, WAYS_OUT))
    for way in range(4):
        met = {**KERNEL, "RUN": f"{KERNEL['RUN']} n = (int)get_global_size(0) - {way + 1};"}
        pairs += pairs_of(dict(list(STATEMENTS.items())[way::4]), MEETING, CONTEXTS, met, WAYS_OUT)
    yield with_words(AROUND, KERNEL), pairs, "items"
