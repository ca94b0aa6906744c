"""Numbers for random_pairs.py: out of bit-fields and unions, and into them."""
from paired_objects import PART, combined

AROUND = """
enum E { e0, e1, e2, e3, e7 = 7 };
struct X {
  unsigned u : 3; int i : 4; bool b : 1; E e : 3; unsigned long ul : 40; long l : 33; signed char c : 3;
  unsigned whole : 32; int : 0; short s : 9; unsigned short us : 16; mutable unsigned m : 5; const unsigned k : 6;
  union { unsigned in : 5; int all; };
  X() : u(5), i(-3), b(true), e(e3), ul(1ul << 39), l(-5), c(-2), whole(~0u), s(-100), us(65535), m(9), k(33) {
    all = 77;
  }
  X(const X &o) : k(o.k) { *this = o; }
  X &operator=(const X &o) {
    u = o.u; i = o.i; b = o.b; e = o.e; ul = o.ul; l = o.l; c = o.c; whole = o.whole; s = o.s; us = o.us; m = o.m;
    all = o.all; return *this;
  }
};
struct Plain { unsigned u : 3; int i : 4; bool b : 1; E e : 3; };
union U { int i; unsigned char c[8]; struct { unsigned lo : 4, hi : 12; } bits; long l; };
struct Made {
  int v;
  Made(int i) : v(i) { }
  Made(unsigned i) : v((int)i + 1) { }
  Made(bool b) : v(b + 2) { }
  Made(long i) : v((int)i + 3) { }
};
struct Into { Part p; int v; Into(int i) : p(1), v(i) { } };
static X o, *p = &o; static const X co; static U un; static Plain plain = { 6, -2, true, e2 };
static X get() { return X(); }
static Plain getPlain() { return plain; }
static void begin() { o = X(); un.l = 0x1234567; plain.u = 6; plain.i = -2; }
static void show(int a) { note(a); }
static int over(int) { return 1; }
static int over(unsigned) { return 2; }
static int over(long) { return 3; }
static int over(unsigned long) { return 4; }
static int over(bool) { return 5; }
static int over(E) { return 6; }
static int over(signed char) { return 7; }
static int over(short) { return 8; }
static int over(unsigned short) { return 9; }
static int over(unsigned char) { return 10; }
static int over(double) { return 11; }
template <class T> static int any(T t) { return over(t) * 100 + (int)t; }
template <class T> static int anyRef(const T &t) { return over(t) * 100 + (int)t; }
static int take(Into i) { return i.v; }
"""
FIELDS = "u i b e ul l c whole s us m k in".split()
SOURCES = {
    **{f"o.{f}": f"o.{f}" for f in FIELDS}, **{f"p->{f}": f"p->{f}" for f in FIELDS[::2]},
    **{f"const {f}": f"co.{f}" for f in FIELDS[1::2]}, **{f"result's {f}": f"get().{f}" for f in FIELDS[::3]},
    **{f"{f} = 6": f"o.{f} = 6" for f in FIELDS[::2]}, **{f"++{f}": f"++o.{f}" for f in FIELDS[::3]},
    **{f"{f}++": f"o.{f}++" for f in FIELDS[1::3]}, **{f"{f} -= 3": f"o.{f} -= 3" for f in FIELDS[::4]},
    **{f"{f} <<= 1": f"o.{f} <<= 1" for f in FIELDS[1::4]},
    **{f"?: {f}": f"yes ? o.{f} : co.{f}" for f in FIELDS[1::3] if f != "m"},                # clang++ can't do that
    **{f", {f}": f"tick(), co.{f}" for f in FIELDS[::4]},
    "?: u 3": "yes ? o.u : 3", "?: i s": "no ? o.i : co.s", "plain result's": "getPlain().i", "plain e": "plain.e",
    "-u": "-o.u", "~us": "~o.us", "!b": "!o.b", "u & i": "o.u & o.i", "u - 6": "o.u - 6", "us << 16": "o.us << 16",
    "union's": "un.i", "union's bytes": "un.c[2]", "union's bits": "un.bits.hi", "union's = 5": "un.bits.lo = 5",
    "local union's": ("union { int i; char c; }; i = 70;", "c", ""),
    "local bits": ("struct { int a : 5, b : 2; } l = { 9, -1 };", "l.b", ""),
    "member pointer in union": ("int U::*q = &U::i;", "un.*q", ""), "cast": "(int)o.ul", "(bool)": "(bool)o.s",
}
GOALS = {
    "overloads": "show(over(@));", "template": "show(any(@));", "template &": "show(anyRef(@));",
    "+@": "show(over(+(@)));",
    "(@) + 0u": "show(over((@) + 0u));", "@ < 0": "show((@) - 8 < 0);", "~@": "show((int)~(@));",
    "@ >> 1": "show((int)((@) >> 1));",
    "@ % 3": "show((int)((@) % 3));", "? @ : 2u": "show(over(yes ? (@) : 2u));",
    "? @ : @": "show(over(yes ? (@) : (@)));",
    "switch": "switch (@) { case 5: case 3: show(1); break; case -3: show(2); break; default: show(3); }",
    "index": "show(numbers[(@) & 7]);", "+ pointer": 'show(*("abcdefgh" + ((@) & 7)));',
    "const int &": "const int &t = @; tick(); show(t);", "const long &": "const long &t = @; tick(); show((int)t);",
    "const unsigned char &": "const unsigned char &t = @; show(t);", "const bool &": "const bool &t = @; show(t);",
    "return": "int g() {{ return @; }} === show(g());", "return bool": "bool g() {{ return @; }} === show(g());",
    "return char": "signed char g() {{ return @; }} === show(g());",
    "double": "double t = @; show((int)(t / 1e9 * 7));",
    "float": "float t = @; show((int)t);",
    "throw":
        "try { throw (@); } catch (int t) { show(t); } catch (unsigned t) { show(2); } "
        "catch (bool t) { show(3); } catch (E t) { show(4); } catch (...) { show(5); }",
    "if": "if (@) tick();", "&&": "show((@) && tick());", "discarded": "@; tick();", "(void)": "(void)(@);",
    "typeof": "__typeof__((@) + 0) t = @; show(sizeof t);", "sizeof": "show(sizeof((@) + 0));",
    "== 5": "show((@) == 5);",
    "< s": "show((@) < o.s);", "constructors": "Made t(@); show(t.v);", "conversion": "Into t = @; show(t.v);",
    "argument": "show(take(@));", "static": "void g() {{ static const int t = @; show(t); }} === g(); g();",
    "new": "int *t = new int(@); show(*t); delete t;", "enum": "E t = (E)((@) & 7); show(t);",
    "pointer": "const void *t = (void *)(long)(@); show(t != 0);",
    **{f"{f} = @": f"X t; t.{f} = @; show((int)t.{f}); show(t.s);" for f in FIELDS if f not in "ek"},
    **{f"{f} += @": f"X t; t.{f} += @; show((int)t.{f}); show(t.i);" for f in FIELDS[::3] if f != "e"},
    **{f"{f} ^= @": f"X t; show((int)(t.{f} ^= @)); show(t.u);" for f in FIELDS[1::3] if f != "e"},
    "u = i = @": "X t; t.u = t.i = @; show(t.u); show(t.i);", "= @ = 3": "(@) = 3; show(o.u); show(o.i);",
    "(@) += 9": "(@) += 9; show(o.s);",
    "union": "U t; t.l = 0; t.i = @; show(t.bits.lo); show(t.c[1]);",
    "union's bits": "U t; t.l = 0; t.bits.hi = @; show(t.i);",
    "initialisers":
        "struct M { unsigned a : 3; int b : 4; bool c : 1; M() : a(@), b(@), c(@) { } }; === M t; show(t.a); "
        "show(t.b); show(t.c);",
    "aggregate":
        "struct M { int a : 3; unsigned long b : 35; bool c : 1; }; === M t = { @, @, @ }; show(t.a); "
        "show((int)(t.b >> 3)); show(t.c);",
    "static aggregate":
        "struct M { int a : 3, b : 9; }; void g() {{ static M t[2] = { { @, @ }, { 1, @ } }; show(t[1].b); "
        "show(t[0].a); }} === g();",
    "union's initialiser": "U t = { @ }; show(t.i);", "default argument": "void g(int t = @) { show(t); } === g();",
    "template argument": "show(Sized<sizeof((@) + 0)>::n);",
    "dependent":
        "template <class T> void g() {{ T t = @; t += @; show(over(t)); show((int)t); }} === g<int>(); g<unsigned "
        "char>();",
    "!@": "show(!(@));", "-@ / 2": "show((int)(-(@) / 2));", "@ * 3": "show(over((@) * 3)); show((int)((@) * 3));",
    "@ | 1L": "show(over((@) | 1L));",
}


def programs():
    sized = "template <unsigned long N> struct Sized { enum { n = N }; };\n"
    yield PART + AROUND + sized, list(combined("numbers", SOURCES, GOALS)), ""
