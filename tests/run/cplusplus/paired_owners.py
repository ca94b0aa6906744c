"""Functions that are for objects in one memory of OpenCL, for random_pairs.py: what they give tells which was chosen.
The judges know one memory, and ask at run time where an object lies."""
import re

import paired_memories

PLACES = """
#ifdef MEMORY
static int *places[2];
#define PLACES places[0] = g, places[1] = l;
#define VALUE(x) X(x)
static int memory_of(const void *p) {
  const int *q = (const int *)p;
  for (int i = 0; i < 2; ++i) if (q >= places[i] && q < places[i] + 24) return i + 1;
  return q >= words && q < words + 24 ? 3 : 0;
}
static int chosen(int functions, const void *p) { return functions >> memory_of(p) & 1 ? memory_of(p) : 0; }
#else
#define PLACES
#define VALUE(x) x
#define IN_0(p) 0
#define IN_1(p) 1
#define IN_2(p) 2
#define IN_3(p) 3
#endif
"""
# Some copy and assign to global memory by functions of their own.
ALSO = ["""
#define ALSO(...)
#define IS_GLOBAL(p) 0
""", """
#ifdef MEMORY
#define ALSO(...)
#define IS_GLOBAL(p) (memory_of(p) == 1)
#else
#define ALSO(...) __VA_ARGS__
#define IS_GLOBAL(p) 0
#endif
"""]
WORDS, AROUND = re.match(r"(?s)\n(constant.*?;\n)(.*)", paired_memories.AROUND).groups()
# An object that is returned is copied, not made where the caller wants it.
AROUND = AROUND.replace("t.set(i); return t;", "t.set(i); X &u = t; return u;")
# SELF is the class, `memory` what the function is for, in(p) the number of that. Constant objects aren't changed.
MEMBERS = {
    "READ": """
  int get() const memory { return a * 3 + b + in(this); }
  int get(int i) const memory { return a + i * in(this); }
  int operator[](int i) const memory { return (i ? a : b) + in(this); }
  int operator()(int i, int j = 2) const memory { return a * i + b * j + in(this); }
  int operator+(int i) const memory { return a + i + in(this) * 2; }
  bool operator!() const memory { return (a + in(this)) & 1; }
  operator int() const memory { return a - b + in(this); }
  template <class T> int all(const T &t) const memory { return a + (int)t * in(this); }
""", "CHANGE": """
  int get(int i) memory { return b - i * in(this); }
  memory SELF &set(int i) memory { a = i & 31; b = in(this); return *this; }
  memory SELF &operator+=(int i) memory { a += (i & 3) + in(this); return *this; }
  memory SELF &operator++() memory { b += in(this) + 1; return *this; }
""", "MAKE": """
  SELF(int i = 3) memory : a(i), b(in(this) + 2) { }
""", "COPY": """
  SELF(const memory SELF &o) : a(o.a + in(&o)), b(o.b + IS_GLOBAL(this) * 5) { }
  ALSO(SELF(const memory SELF &o) global : a(o.a + in(&o)), b(o.b + 5) { })
""", "ASSIGN": """
  SELF &operator=(const memory SELF &o) { a = o.a + in(&o) * 2; b = o.b + IS_GLOBAL(this) * 7; return *this; }
  ALSO(global SELF &operator=(const memory SELF &o) global { a = o.a + in(&o) * 2; b = o.b + 7; return *this; })
""",
}
FOR_ALL = ("SELF same() const { SELF t = SELF(); t.set(a); SELF &u = t; return u; } "
           "static int stat(int i) { return i + 7; }")
BASE = "struct R { int a, b; ALL(R) }; "
FORWARDED = (
    "int get() const { return part.get() + a; } int get(int i) const { return part.get(i); } "
    "X &set(int i) { part.set(i); a = part.b; return *this; } operator int() const { return part; } "
    "int operator+(int i) const { return part + i; } X &operator+=(int i) { part += i; return *this; } "
    "X &operator++() { ++part; return *this; } bool operator!() const { return !part; } "
    "int operator[](int i) const { return part[i]; } ")
CLASSES = {
    "own": "struct X { int a, b; ALL(X) };",
    "base": BASE + "struct X : R { X(int i = 3) : R(i) { } int up() const { return R::get() + all(2) + b; } };",
    "base, no constructors": BASE + "struct X : R { int up() const { return get() + (*this)[0]; } };",
    "part": BASE + "struct X { int a, b; R part; X(int i = 3) : a(i), b(4), part(i + 1) { } " + FORWARDED + "};",
    "part, no constructors": BASE + "struct X { R part; int a, b; " + FORWARDED + "};",
    "parts":
        BASE + "struct X { int a, b; R parts[2], part; int up() const { return parts[1].get(); } " + FORWARDED + "};",
    "instance": "template <class E, int N> struct TX { E a, b; ALL(TX) }; typedef TX<int, 3> X;",
    "instance as base":
        "template <class E> struct R { E a, b; ALL(R) }; struct X : R<int> { int c; X(int i = 3) : R<int>(i), c(2) { } "
        "int up() const { return get() + c; } };",
    "base's base":
        BASE + "struct S { int s; int sget() const { return s; } }; struct Q : R { int q; }; struct X : S, Q { int "
        "up() const { return get() + sget() + q; } };",
    "using":
        BASE + "struct X : R { X(int i = 3) : R(i) { } using R::get; using R::operator=; int get(int i, int j) const { "
        "return get(i) + get() + j; } int up() const { return get(1, 2); } };",
}
USES = {
    **paired_memories.USES,
    "chosen": "X t = make(1); r = (n > 2 ? VALUE(o) : t).get() + (n < 2 ? VALUE(o) : t).a;",
    "array": "X t[2] = { o, p[1] }; r = t[0].a + t[1].get();",
    # Of make(6) itself the judges' copy is made in the memory, and ours is left out.
    "placed from": "const X t = make(6); MEM X *q = new (p + 1) X(t); r = q->get();",
    "part of class": "struct H { X x; int n; H(const MEM X &o) : x(o), n(2) { } }; H h(o); r = h.x.get();",
    "copied with class":
        "struct H { X x[2]; }; MEM H *h = (MEM H *)p; H k = *h, m; m = *h; r = k.x[1].get() + m.x[0].get();",
    "assigned with class":
        "struct H { X x; int n; }; MEM H *h = (MEM H *)p; H k; k.x = make(5); k.n = 3; *h = k; r = h->x.get();",
    "placed with class": "struct H { X x; H(int i) : x(i) { } }; MEM H *h = new (p) H(4); r = h->x.get() + h->x.b;",
    "placed with plain class": "struct H { X x; }; MEM H *h = new (p) H(); r = h->x.get() + h->x.b;",
    "temporary": "r = X(o).get() + X(p[1]).a;",
    "returned": "struct L { static X f(MEM X &o) { return o; } }; r = L::f(o).get();",
    "= =": "X t, u; t = u = o; r = t.a * 3 + u.a;", "= = there": "X t; t = o = p[1] = make(3); r = t.get() + o.get();",
    "= is an object": "r = (o = make(3)).get();", "own function": "r = o.X::get() + (&o)->get() + (*&o).a;",
    "operator as function": "r = o.operator+(3) + o.operator int() + o.operator[](1);",
    "cast": "r = static_cast<int>(o) + (int)(float)o + (char)p[1];", "comma": "r = (n, o).get();",
    "const there": "const MEM X *q = p + 1; r = q->get() + q->get(2) + *q;",
    "const reference there": "struct L { static int f(const MEM X &q) { return q.get() + q + !q; } }; r = L::f(o);",
    "= number": "o = 5; r = o.get();", "= int": "X t; t = (int)o; r = t.get();",
    "placed number": "MEM X *q = new (p) X(7); r = q->get() + q->b;",
    "placed without": "MEM X *q = new (p) X(); r = q->get() + q->b;",
    "destroyed": "p->~X(); new (p) X(2); r = o.get();",
    "default argument": "struct L { static int f(MEM X &o, int i = X(4).get()) { return o.get(i); } }; r = L::f(o);",
    "loop over": "for (MEM X *q = p; q < p + 2; ++q) { X t = *q; t += 3; r = r * 3 + t.get() + *q; }",
}
# For which memories there are functions; 0: for all others.
SETS = ["0123", "01", "02", "03", "012", "P123"]
NAMES = {"0": "", "P": "__private", "1": "global", "2": "local", "3": "constant"}


def members(class_name, functions):
    """Macros for the members of a class, and all of them."""
    macros, uses = "", ""
    for kind, text in MEMBERS.items():
        memories = "0123" if kind in ("COPY", "ASSIGN") else functions if kind == "READ" else functions.replace("3", "")
        name, numbers = f"{kind}_{class_name}", [int(f.replace("P", "0")) for f in memories]
        body = text.strip("\n").replace("SELF", class_name).replace("\n", " \\\n")
        each = " ".join(f"{name}({NAMES[f]}, IN_{number})" for f, number in zip(memories, numbers))
        macros += f"#define {name}(memory, in) \\\n{body}\n#ifdef MEMORY\n"
        macros += f"#define IN_{name}(p) chosen({sum(1 << number for number in numbers)}, p)\n"
        macros += f"#define ALL_{name} {name}(, IN_{name})\n#else\n#define ALL_{name} {each}\n#endif\n"
        uses += f"ALL_{name} "
    return macros, uses + FOR_ALL.replace("SELF", class_name)


def programs():
    """The first class has all sets of functions, each other one its own."""
    kinds = [("own", functions) for functions in SETS]
    kinds += [(name, SETS[number % len(SETS)]) for number, name in enumerate(CLASSES) if number]
    for number, (name, functions) in enumerate(kinds):
        pairs = list(paired_memories.pairs_of(f"{name} | {functions}", USES, number, "PLACES"))
        owner = re.search(r"ALL\((\w+)\)", CLASSES[name])[1]
        macros, uses = members(owner, functions)
        text = CLASSES[name].replace(f"ALL({owner})", uses)
        yield WORDS + PLACES + ALSO[number % 2] + macros + text + AROUND, pairs, "kernel"
