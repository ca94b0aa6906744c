#!/usr/bin/env python3
"""Random C++ programs: do objects begin and end, and functions compute, as with clang++ and g++?

    random_programs.py BUILD/run 1-100 [plain|modern|exceptions|kernel|gpus|text|joined|linked]...
                                                            what differs stays in /tmp
    random_programs.py SEED plain                                       prints one

Each class notes in a log when objects of it begin, are copied and end. A program is a list of small functions; the sum
over the log of each must be the same. Where the two compilers differ C++ leaves the order open, and nothing is compared.

plain: C++ on the host, with all it has; modern: the same with C++11's closures and moves;
exceptions: a kernel on the host with exceptions; kernel: one without them;
gpus: the same on all GPU families; text: plain and modern programs as C text, compiled by clang and gcc; joined: the
same, from three files that share the classes; linked: these as objects that gcc links, on 64 bits.
"""
import os
import pathlib
import re
import subprocess
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

START = """
struct Log { unsigned sum; int live; int steps; };
static void note(Log *l, int x) { l->sum = l->sum * 31 + (unsigned)x; }
template <class T> struct Held {
  T t; int k;
  Held(const T &o, int i) : t(o), k(i) { }
  template <class F> int with(F f) const { return f(t) + k; }
  T take() const { return t; }
};
template <class T> static Held<T> hold(const T &t, int k) { return Held<T>(t, k); }
template <class R, class T, class A> struct Method {
  R (T::*f)(A) const; A a;
  R operator()(const T &t) const { return (t.*f)(a); }
};
template <class R, class T, class A> static Method<R, T, A> method(R (T::*f)(A) const, int a) {
  Method<R, T, A> m = {f, a};
  return m;
}
template <class T> static const T &larger(const T &a, const T &b) { return a.order() < b.order() ? b : a; }
enum Tone { dark = 3, bright = 9 };
struct Fixed { int raw; Fixed(int i) : raw(i * 16 + 1) { } };
static int value(int i) { return i; }
static int value(const Fixed &f) { return f.raw; }
template <int n> struct Size { };
template <class D, class B> static char down(Size<sizeof(static_cast<D &>(*(B *)0))> *);
template <class D, class B> static char (&down(...))[2];
template <class D, class B> static char down_by_pointer(Size<sizeof(static_cast<const D *>((B *)0))> *);
template <class D, class B> static char (&down_by_pointer(...))[2];
template <class D, class M, class B> static int there_and_back(int n) {
  D d;
  M &m = d;
  m.mark = n;
  B &b = m;
  return static_cast<M &>(b).mark + static_cast<const M *>(&b)->mark;
}
"""
MODERN = "template <class T> static T &&moved(T &t) { return static_cast<T &&>(t); }\n"
PLAIN = """
namespace std { class type_info { public: bool operator==(const type_info &) const; }; }
#ifdef __SIZE_TYPE__
typedef __SIZE_TYPE__ size_t;
#else
typedef __typeof__(sizeof 0) size_t;
#endif
static char heap[1 << 16] __attribute__((aligned(16))); static size_t heap_used; static int in_use;
void *operator new(size_t n) { void *p = heap + heap_used; heap_used += (n + 15) & ~(size_t)15; ++in_use; return p; }
void *operator new[](size_t n) { void *p = heap + heap_used; heap_used += (n + 15) & ~(size_t)15; ++in_use; return p; }
void operator delete(void *) throw() { --in_use; }
void operator delete[](void *) throw() { --in_use; }
static Log all;
template <class T> static int begun_and_ended() {
  Log before = all;
  all.sum = 0;
  { T t; }
  int order = all.sum & 1023;
  all = before;
  return order;
}
"""
SAME_TYPE = "bool std::type_info::operator==(const type_info &o) const { return this == &o; }\n"
FUNCTIONS = 16
# What an operator's function takes, and the operands without an object of a class that mean something beside it: the
# function only if it asks for the enumeration itself, else the language's own operator.
BOTH_WAYS = [("Tone", "int"), ("int", "Tone")]
WITHOUT_OBJECT = {
    ("Fixed", "Fixed"): [("Tone", "Tone"), *BOTH_WAYS], ("Fixed", "int"): [("Tone", "Tone"), *BOTH_WAYS],
    ("Fixed", "Tone"): [("Tone", "int")], ("Tone", "Fixed"): [("int", "Tone")],
    ("Tone", "int"): BOTH_WAYS, ("int", "Tone"): BOTH_WAYS, ("Tone", "Tone"): [("Tone", "Tone"), *BOTH_WAYS],
}
JUDGES = ("clang++-14", "g++")


class Class:
    def __init__(self, number):
        self.number, self.name = number, f"C{number}"
        self.bases = []                # (class, is it virtual)
        self.is_quiet = self.is_polymorphic = self.has_default = self.converts = False

    def parts(self, shared):
        """The classes that have an object of their own inside this one. Those of virtual bases go to `shared`, once."""
        own = [self]
        for base, is_virtual in self.bases:
            if not is_virtual:
                own += base.parts(shared)
            elif base not in shared:
                shared[base] = []
                shared[base] = base.parts(shared)
        return own

    def find_ancestors(self):
        """False: one of them is there twice."""
        shared = {}
        all_parts = self.parts(shared) + sum(shared.values(), [])
        self.ancestors = sorted(set(all_parts) - {self}, key=lambda b: b.number)
        self.virtual_bases = sorted(shared, key=lambda b: b.number)
        return len(set(all_parts)) == len(all_parts)


class Program(generators.Choices):
    def __init__(self, seed, kind):
        on_the_host = "plain" if seed % 2 else "modern"
        kind = {"gpus": "kernel", "text": on_the_host, "joined": on_the_host, "linked": on_the_host}.get(kind, kind)
        super().__init__(f"{seed}{kind}")
        self.is_modern, kind = kind == "modern", "plain" if kind == "modern" else kind
        self.is_plain, self.throws = kind == "plain", kind in ("plain", "exceptions")
        self.lines = [START + (PLAIN if self.is_plain else "") + (MODERN if self.is_modern else "")]
        self.classes, self.operators = [], []
        self.add_operators()
        self.add_shapes()
        for number in range(self.random.randint(3, 6)):
            self.add_class(Class(number))
        for c in self.classes:
            self.add_helpers(c)
        self.counters = 0
        for number in range(FUNCTIONS):
            self.add_function(number)
        calls = "".join(f"  {{ Log l = {{0, 0, 0}}; int r = 0; {self.guarded(f'r = t{n}(&l, {n});')} "
                        f"out[{n}] = (int)(l.sum * 7 + (unsigned)r + (unsigned)l.live * 1000003u); }}\n" for n in range(FUNCTIONS))
        if self.is_plain:
            calls = "  _main();\n" + calls + f"  out[{FUNCTIONS}] = in_use + (int)all.sum;\n"
            self.lines.append('extern "C" void _main(void);')
        head = 'extern "C" void test(int *out)' if self.is_plain else "kernel void test(global int *out)"
        self.lines.append(f"{head} {{\n{calls}}}")

    def guarded(self, text):
        return f"try {{ {text} }} catch (...) {{ r = -1; }}" if self.throws else text

    # --- What numbers convert to, and classes whose bases can be there twice ---

    def add_operators(self):
        for operator in self.random.sample(["+", "-", "*", "<", "==", "|"], 4):
            kinds = self.pick(WITHOUT_OBJECT)
            a, b = (kind if kinds == ("Tone", "Tone") else self.pick([kind, f"const {kind} &"]) for kind in kinds)
            self.lines.append(f"static int operator{operator}({a} a, {b} b) {{ return value(a) * 3 + value(b); }}")
            self.operators.append((operator, kinds))

    def operation(self, number):
        operator, kinds = self.pick(self.operators)
        operands = {"Fixed": f"Fixed({number})", "Tone": self.pick(["dark", "bright", f"Tone({number} & 7)"]), "int": f"({number})"}
        given = [self.pick({"Fixed": ["Fixed", "Tone", "int"], "Tone": ["Tone"], "int": ["Tone", "int"]}[kind]) for kind in kinds]
        if "Fixed" not in given:
            given = self.pick(WITHOUT_OBJECT[kinds])
        return f"({operands[given[0]]} {operator} {operands[given[1]]})"

    def add_shapes(self):
        self.shapes = []
        for number in range(7):
            s = Class(number)
            s.name = f"S{number}"
            for base in self.random.sample(self.shapes[-3:], min(number, self.pick([0, 1, 2, 2]))):
                s.bases.append((base, self.is_plain and self.chance(0.5)))
            brought = {}
            for base, _ in s.bases:
                base.parts(brought)
            if brought and self.chance(0.5) and list(brought)[-1] not in [base for base, _ in s.bases]:
                s.bases.append((list(brought)[-1], True))  # named once more, which changes no order
            bases = ", ".join(("virtual " if v else "") + b.name for b, v in s.bases)
            noted = f"{s.name}() {{ note(&all, {number + 1}); }} ~{s.name}() {{ note(&all, {number + 11}); }} " * self.is_plain
            self.lines.append(f"struct {s.name}{' : ' + bases if bases else ''} {{ {noted}int mark; }};")
            shared = {}
            s.own_parts = s.parts(shared)
            s.all_parts = s.own_parts + sum(shared.values(), [])
            self.shapes.append(s)

    def cast_down(self, number):
        d, b = self.random.sample(self.shapes, 2)
        middle = [m for m in self.shapes if d.all_parts.count(m) == 1 and m.all_parts.count(b) == 1 and b in m.own_parts]
        if middle and self.chance(0.6):
            return f"there_and_back<{d.name}, {self.pick(middle).name}, {b.name}>({number})"
        return f"(int)sizeof({self.pick(['down', 'down_by_pointer'])}<{d.name}, {b.name}>(0))"

    # --- Classes ---

    def add_class(self, c):
        n = c.number
        for base in self.random.sample(self.classes, min(n, self.pick([0, 0, 1, 1, 2, 3]))):
            c.bases.append((base, self.is_plain and self.chance(0.35)))
            if not c.find_ancestors():
                c.bases.pop()
        c.find_ancestors()
        with_v = [b for b, _ in c.bases if b.is_polymorphic]
        c.is_polymorphic = self.is_plain and (bool(with_v) or self.chance(0.4))
        c.converts = not c.bases and self.chance(0.3)
        c.has_default = self.is_plain and self.chance(0.6) and all(b.has_default for b in c.ancestors)
        others = [o for o in self.classes if o is not c]
        members = [(o, self.name("m")) for o in self.random.sample(others, min(len(others), self.pick([0, 0, 1, 2])))]
        c.members = members
        c.is_quiet = self.chance(0.3) and all(b.is_quiet for b in c.ancestors) and all(o.is_quiet for o, m in members)
        has_array = self.chance(0.2) and c.has_default
        if c.virtual_bases and self.chance(0.4):       # brought by others, and named here, too
            again = self.pick(c.virtual_bases)
            c.bases += [(again, True)] * (again not in [b for b, _ in c.bases])
        bases = ", ".join(("virtual " if v else "") + b.name for b, v in c.bases)
        c.has_namespace = self.chance(0.2)
        text = [f"namespace N{n} {{"] if c.has_namespace else []
        is_aligned = self.chance(0.15)
        text += [f"struct {'__attribute__((aligned(16))) ' * is_aligned}{c.name}{' : ' + bases if bases else ''} {{",
                 f"  Log *l{n}; int x{n};"]
        c.has_bits = self.is_plain and self.chance(0.3)
        bits = {f"bits{n}": self.random.randint(8, 31), f"is{n}": self.random.randint(1, 8)} if c.has_bits else {}
        if c.has_bits:
            text.append(f"  unsigned bits{n} : {bits[f'bits{n}']}; int : 0; bool is{n} : {bits[f'is{n}']};")
        if self.chance(0.3):
            text.append(f"  char pad{n}[{self.random.randint(1, 9)}];")
        text += [f"  {o.name} {m};" for o, m in members]
        made = [b for b, v in c.bases if not v]
        all_made = c.virtual_bases + made

        def noted(code):
            return f" note(l{n}, {10 * n + code});" if not c.is_quiet else ""

        def called():                  # while it is made or ends, the object is of this class
            if c.is_quiet or not c.is_polymorphic or self.chance(0.6):
                return ""
            by = self.pick(["", *(f"(({b.name} *)this)->" for b in c.ancestors if b.is_polymorphic)])
            return f" {by}v({self.random.randint(0, 9)});"

        fails = f" if (x{n} == {self.random.randint(0, 15)}) throw {n};" if self.throws and self.chance(0.3) else ""
        # Constructors. An object counts as one of its class and of each base.
        start = [f"{b.name}(l, a + {b.number})" for b in all_made] + [f"l{n}(l)", f"x{n}(a & 255)"]
        start += [f"{b}(a & 127)" for b in bits]
        start += [f"{m}(l, a ^ {i + 1})" for i, (o, m) in enumerate(members)]
        guard, handler = ("try ", f" catch (int e) {{ note(l, e + {n}); }}") if fails and self.chance(0.3) else ("", "")
        text.append(f"  {'explicit ' if self.chance(.5) else ''}{c.name}(Log *l, int a) {guard}: {', '.join(start)} "
                    f"{{{fails} ++l->live;{noted(1)}{called()} }}{handler}")
        if c.has_default:
            start = [f"l{n}(&all)", f"x{n}({n})"] + [f"{b}(1)" for b in bits]
            start += [f"{m}(&all, {i})" for i, (o, m) in enumerate(members)]
            text.append(f"  {c.name}() : {', '.join(start)} {{ ++l{n}->live;{noted(5)} }}")
        start = [f"{b.name}(o)" for b in all_made] + [f"l{n}(o.l{n})", f"x{n}(o.x{n})"] + [f"{m}(o.{m})" for o, m in members]
        start += [f"{b}(o.{b})" for b in bits]
        if self.is_modern or self.chance(0.8):         # others are copied all the same, and count their ends alone
            text.append(f"  {c.name}(const {c.name} &o) : {', '.join(start)} {{ ++l{n}->live;{noted(2)} }}")
        if self.is_modern:
            start = [f"{b.name}(static_cast<{b.name} &&>(o))" for b in all_made] + [f"l{n}(o.l{n})", f"x{n}(o.x{n})"]
            start += [f"{m}(moved(o.{m}))" for o, m in members] + [f"{b}(o.{b})" for b in bits]
            text.append(f"  {c.name}({c.name} &&o) : {', '.join(start)} {{ o.x{n} = 0; ++l{n}->live;{noted(6)} }}")
        is_virtual = "virtual " if c.is_polymorphic and self.chance(0.7) else ""
        c.has_virtual_end = bool(is_virtual) or any(b.has_virtual_end for b in c.ancestors)
        text.append(f"  {is_virtual}~{c.name}() {{ --l{n}->live;{noted(3)}{called()} }}")
        c.assigns = self.is_modern or self.chance(0.4)
        if c.assigns:
            copied = "".join(f" {b.name}::operator=(o);" if b.assigns else f" ({b.name} &)*this = o;" for b, _ in c.bases) + "".join(f" {m} = o.{m};" for o, m in members)
            text.append(f"  {c.name} &operator=(const {c.name} &o) {{{copied} x{n} = o.x{n} + 1;{noted(4)} return *this; }}")
        # Functions
        more = "".join(f" + {m}.get{o.number}()" for o, m in members) + "".join(f" + {b}" for b in bits)
        more += " + (int)((long)this & 15)" * is_aligned
        text.append(f"  int get{n}() const {{ return x{n}{more}; }}")
        text.append(f"  {c.name} &self{n}() {{ ++x{n}; return *this; }}")
        text.append(f"  {c.name} with{n}(int a) const {{ return {c.name}(l{n}, x{n} + a); }}")
        text.append(f"  static int twice{n}(int a) {{ return a * 2 + {n}; }}")
        text.append(f"  int operator()(int a) const {{ return a + x{n}; }}")
        text.append(f"  int order() const {{ return x{n}; }}")
        text.append(f"  template <class T> int add(T t) {{ x{n} += (int)t & 15; return get{n}() + (int)sizeof(T); }}")
        text.append(f"  friend {c.name} operator-(const {c.name} &a, const {c.name} &b) "
                    f"{{ return {c.name}(a.l{n}, a.x{n} - b.x{n}); }}")
        # The operators of two bases would be ambiguous.
        inherited = sum(base.allocates for base, _ in c.bases)
        c.allocates = inherited > 0
        if inherited > 1 or (self.is_plain and self.chance(0.25)):
            c.allocates = True
            text.append(f"  static void *operator new(size_t n) {{ note(&all, {n}); return ::operator new(n); }}")
            text.append(f"  static void operator delete(void *p) {{ note(&all, {n + 50}); ::operator delete(p); }}")
        text.append(f"  {c.name} operator+(const {c.name} &o) const {{ return {c.name}(l{n}, x{n} + o.x{n}); }}")
        if c.converts:
            text.append(f"  operator int() const {{ return x{n} & 7; }}")
        c.overrides_v = c.is_polymorphic and (len(with_v) != 1 or self.chance(0.6))
        c.me_type = c if c.overrides_v or not with_v else with_v[0].me_type
        if c.overrides_v:
            more = "".join(f" r += {b.name}::v(a + 1);" for b in with_v if self.chance(0.6))   # each notes something
            text.append(f"  virtual int v(int a) {{ note(l{n}, a & 63); int r = x{n} * 3 + a;{more} return r; }}")
            text.append(f"  virtual {c.name} *me() {{ note(l{n}, {n}); return this; }}")
        if c.is_polymorphic:             # functions that are new in the middle of a hierarchy, and those that replace them
            text.append(f"  virtual int w{n}() {{ return x{n} + 1; }}")
            text += [f"  virtual int w{b.number}() {{ return x{n} + 2; }}" for b, is_virtual in c.bases
                     if b.is_polymorphic and not is_virtual and self.chance(0.4)]
        text.append(f"}};\n}} using namespace N{n};" if c.has_namespace else "};")
        self.lines.append("\n".join(text))
        self.classes.append(c)

    def add_helpers(self, c):
        n = c.number
        k = self.random.randint(1, 7)
        fails = f" if ((a & 15) == {k}) throw {c.name}(l, a);" if self.throws and self.chance(0.5) else ""
        self.lines.append(f"static {c.name} make{n}(Log *l, int a) {{{fails} return {c.name}(l, a + {k}); }}")
        self.lines.append(f"static int take{n}({c.name} o, int a) {{ o.x{n} += a; return o.get{n}(); }}")
        self.lines.append(f"static int look{n}(const {c.name} &o, int a) {{ return o.get{n}() + a; }}")
        self.lines.append(f"static int peek{n}(const {c.name} o, const int a) {{ return o.get{n}() - a; }}")
        self.lines.append(f"static {c.name} &pass{n}({c.name} &o) {{ o.x{n} ^= 5; return o; }}")
        by_default = f", const {c.name} &o = {c.name}(&all, 3)" if self.is_plain else f", int b = {c.name}::twice{n}(4)"
        value = f"o.get{n}()" if self.is_plain else "b"
        self.lines.append(f"static int rest{n}(int a{by_default}) {{ return a + {value}; }}")
        self.lines.append(f"static {c.name} named{n}(Log *l, int a) {{ {c.name} r(l, a); if (a & 1) r.x{n} += 3; return r; }}")

    # --- Expressions: `pure` ones have no effect, for where the order is open ---

    def number(self, depth, pure=False):
        ints = [v for v, t in self.variables if t is None]
        if depth <= 0 or self.chance(0.2):
            return self.pick(ints + [str(self.random.randint(0, 20))])
        objects = [(v, t) for v, t in self.variables if isinstance(t, Class)]
        ways = ["sum", "sum", "product", "compare", "operation", "cast down"]
        if objects:
            ways += ["field", "get", "call"]
        if not pure:
            ways += ["get of", "get of", "look", "take", "and", "or", "choice", "comma", "assign", "count", "plus",
                     "member", "held", "rest", "minus"]
            if self.is_plain:
                ways.append("method")       # OpenCL calls nothing through pointers
            if objects:
                ways += ["larger", "template"]
            if objects and self.is_modern:
                ways += ["closure", "closure", "move"]
            if self.is_plain:
                ways += ["virtual", "virtual", "cast", "typeid", "pointer to function"]
        way = self.pick(ways)
        sub = lambda p=pure: self.number(depth - 1, p)
        if way == "operation":
            return self.operation(sub(True))
        if way == "cast down" and self.is_plain and self.chance(0.4):
            return f"begun_and_ended<{self.pick(self.shapes[-3:]).name}>()"
        if way == "cast down":
            return self.cast_down(sub(True))
        if way in ("sum", "product", "compare"):
            a, b = sub(), sub(True)
            read = {v.split("[")[0] for v, _ in self.variables}.intersection(re.findall(r"\w+", b))
            if not pure and read.intersection(re.findall(r"\w+", a)):
                b = "7"                    # what the other one may change isn't read
            if self.chance(0.5):
                a, b = b, a
            op = {"sum": self.pick("+-^|"), "product": "*", "compare": self.pick(["<", "==", ">=", "!="])}[way]
            return f"(({a}) {op} ({b}) & 1023)" if way != "compare" else f"(({a}) {op} ({b}))"
        if way in ("field", "get", "call"):
            v, t = self.pick(objects)
            owner = self.pick([t, *t.ancestors])
            if way == "call":
                return f"{v}.{t.name}::operator()({sub(True)})"
            return f"{v}.x{owner.number}" if way == "field" else f"{v}.get{owner.number}()"
        if way in ("and", "or"):
            return f"({sub()} {'&&' if way == 'and' else '||'} {sub()})"
        if way == "choice":
            return f"({sub()} ? {sub()} : {sub()})"
        if way == "comma":
            return f"({sub()}, {sub()})"
        if way == "assign":
            v = self.pick([v for v in ints if v != "n" and not v.startswith("i")] or ["n"])
            return f"({v} {self.pick(['=', '+=', '^='])} {sub(True)} & 255)"
        if way == "count":
            return "l->steps++"
        c = self.pick(self.classes)
        n = c.number
        if way == "look":
            return f"look{n}({self.object(c, depth - 1)}, {sub(True)})"
        if way == "take":
            return f"{self.pick(['take', 'take', 'peek'])}{n}({self.object(c, depth - 1)}, {sub(True)})"
        if way == "held":
            return f"hold({self.object(c, depth - 1)}, {sub(True)}).{self.pick([f'take().get{n}()', f't.x{n}', 'k'])}"
        if way == "method":
            return f"hold({self.object(c, depth - 1)}, 2).with(method(&{c.name}::operator(), {sub(True)}))"
        if way == "rest":
            return f"rest{n}({sub()})"
        if way in ("larger", "template", "closure", "move"):
            v, c = self.pick(objects)
            n = c.number
            if way == "larger":
                return f"larger({v}, {self.pick([v for v, t in objects if t is c])}).get{n}()"
            if way == "template":
                return f"{v}.{c.name}::add({self.pick(['1', '2.5f', '(char)3', '(short)4'])})"
            if way == "move":
                return f"take{n}(moved({v}), {sub(True)})"
            body = self.pick([f"{v}.get{n}() + a", f"{c.name}({v}).x{n}", f"take{n}({v}, a)"])
            return f"([{self.pick('=&')}](int a) {{ return {body}; }})({sub(True)})"
        if way == "minus":
            return f"({self.temporary(c, depth - 1)} - {self.lvalue(c) or c.name + '(l, 1)'}).x{n}"
        if way == "plus":
            return f"({self.object(c, depth - 1)}.{c.name}::operator+({self.lvalue(c) or c.name + '(l, 1)'})).x{n}"
        if way == "member" and c.members:
            o, m = self.pick(c.members)
            return f"{self.object(c, depth - 1)}.{m}.get{o.number}()"
        if way in ("virtual", "cast", "typeid", "pointer to function"):
            c = self.pick([c for c in self.classes if c.is_polymorphic] or [c])
            n = c.number
            value = self.lvalue(c)
            if value and way == "pointer to function":
                b = self.pick([c, *(b for b, is_virtual in c.bases if not is_virtual)])
                return f"(({value}).*(int ({c.name}::*)() const)&{b.name}::get{b.number})()"
            if value and c.is_polymorphic:
                other = self.pick(self.classes)
                if way == "virtual" and self.chance(0.3):
                    return f"({value}).w{self.pick([b for b in [*c.ancestors, c] if b.is_polymorphic]).number}()"
                if way == "virtual":
                    return f"({value}).v({sub(True)})" if self.chance(0.6) else f"({value}).me()->get{c.me_type.number}()"
                if way == "cast":
                    return f"(dynamic_cast<{other.name} *>(&{value}) != 0)"
                return f"(typeid({value}) == typeid({other.name}))"
        return f"{self.object(c, depth - 1)}.get{self.pick([c, *c.ancestors]).number}()"

    def lvalue(self, c, is_assigned=False):
        known = [v for v, t in self.variables if isinstance(t, Class) and (t is c or (not is_assigned and c in t.ancestors))]
        if not known:
            return None
        v = self.pick(known)
        return v if is_assigned else self.pick([v, v, v, f"pass{c.number}({v})", f"{v}.self{c.number}()"])

    def object(self, c, depth):
        n = c.number
        if self.chance(0.4) and (value := self.lvalue(c)):
            return f"({value})"
        if depth > 0 and self.chance(0.25):
            return f"({self.number(depth - 1)} ? {self.temporary(c, depth - 1)} : {self.temporary(c, depth - 1)})"
        return self.temporary(c, depth)

    def temporary(self, c, depth):
        n = c.number
        a = self.number(depth - 1)
        ways = [f"{c.name}(l, {a})", f"{c.name}(l, {a})", f"make{n}(l, {a})", f"named{n}(l, {a})"]
        if value := self.lvalue(c):
            ways += [f"{c.name}({value})", f"({value}).with{n}({a})"]
        return self.pick(ways)

    # --- Statements ---

    def add_function(self, number):
        self.variables, self.loops, self.labels = [("n", None), ("r", None)], 0, 0
        self.budget = 14
        body = self.block(3, 5)
        self.lines.append(f"static int t{number}(Log *l, int n) {{\n  int r = 0;\n{body}  return r & 0xFFFFFF;\n}}")

    def block(self, depth, length):
        known = len(self.variables)
        text = "".join("  " + self.statement(depth) + "\n" for _ in range(self.random.randint(1, length)))
        del self.variables[known:]
        return text

    def braces(self, depth, length=3):
        return "{\n" + self.block(depth, length) + "  }"

    def statement(self, depth):
        self.budget -= 1
        c = self.pick(self.classes)
        n = c.number
        ways = ["object"] * 4 + ["int", "add", "add", "effect", "assign", "reference", "union", "null", "null", "either",
                                "local class"]
        if depth > 0 and self.budget > 0:
            ways += ["if", "if", "for", "for", "while", "do", "switch", "goto", "block", "declaring if", "declaring while"]
            ways += ["try"] * 5 * self.throws
        if self.loops:
            ways += ["break", "continue"]
        ways += ["return"] + ["throw"] * self.throws + ["constant", "bits", "new", "new", "new array", "pointer", "static", "array"] * self.is_plain
        way = self.pick(ways)
        value = self.number(2)
        v = self.name("v")
        if way == "int":
            text = f"int {v} = {value};"
            self.variables.append((v, None))
            return text
        if way == "object":
            text = self.pick([f"{c.name} {v}(l, {value});", f"{c.name} {v} = {self.temporary(c, 2)};",
                              f"{c.name} {v}(({self.object(c, 2)}));"])
            self.variables.append((v, c))
            return text
        if way == "local class":       # whose member is of another one that follows
            made = ", ".join(f"{b.name}(l, i)" for b in [*c.virtual_bases, c])
            ended = f" ~{v}() {{ --l{n}->steps; }}" * self.chance(0.5)
            return (f"{{ struct {v} : {c.name} {{ struct {v}m *whole; int a; {v}(Log *l, int i) : {made}, a(i & 31) {{ }}{ended} "
                    f"int sum() const {{ return get{n}() + a; }} }}; struct {v}m {{ {v} o; {v}m(Log *l, int i) : o(l, i) {{ o.whole = this; }} }}; "
                    f"{v}m m(l, {value}); {self.step()} r += m.o.whole->o.sum(); }}")
        if way == "union":
            text = f"{'static ' * (self.is_plain and self.chance(0.5))}union {{ int {v}; float {v}f; short {v}s[2]; }};"
            self.variables.append((v, None))
            return f"{text} {v} = {value};"
        if way == "null":              # up to a base and to one of its own, and back where that can be
            p, q, s = self.name("p"), self.name("p"), self.name("p")
            b = self.pick([c, *c.ancestors])
            e = self.pick([b, *b.ancestors])
            start = self.pick(["0", f"{value} & 1 ? &{self.lvalue(c, True)} : 0" if self.lvalue(c, True) else "0"])
            text = f"{c.name} *{p} = {start}; {b.name} *{q} = {p}; {e.name} *{s} = {q}; r += ({q} == 0) + 2 * ({s} == 0);"
            near = [b for b, is_virtual in c.bases if not is_virtual]
            if near:
                b = self.pick(near)
                text += f" r += 4 * (static_cast<{c.name} *>(({b.name} *){p}) == {p});"
            return f"{{ {text} if ({s}) r += {s}->get{e.number}(); }}"
        if way == "constant":
            if self.chance(0.3):
                return f"r += *new const int({value});"
            return f"{{ const {c.name} *const {v} = new const {c.name}(l, {value}); r += {v}->get{n}(); delete {v}; }}"
        if way == "bits":
            c = self.pick([c for c in self.classes if c.has_bits] or [None])
            if not c or not self.lvalue(c, True):
                return f"r += {value};"
            bits = f"{self.lvalue(c, True)}.bits{c.number}"
            return self.pick([f"({bits} = {value} & 63) = r & 127;", f"r += {bits} += {value} & 63;"])
        if way == "array":
            count = self.random.randint(1, 3)
            if c.has_default and self.chance(0.5):
                text = f"{c.name} {v}[{count}];"
            else:
                text = f"{c.name} {v}[{count}] = {{{', '.join(self.temporary(c, 1) for _ in range(count))}}};"
            self.variables.append((f"{v}[{count - 1}]", c))
            return text
        if way == "reference":
            if not self.lvalue(c) or self.chance(0.5):
                return f"{{ const {c.name} &{v} = {self.temporary(self.pick([d for d in self.classes if d is c or c in d.ancestors]), 2)}; r += {v}.get{n}(); {self.step()} }}"
            text = f"{c.name} &{v} = {self.lvalue(c)};"
            self.variables.append((v, c))
            return text
        if way == "either":              # of two objects, of which one is const: it's no copy
            w, chosen = self.name("w"), self.name("chosen")
            a, b = self.random.sample([v, w], 2)
            if self.chance(0.5):
                return (f"{{ int {v} = {value}; const int {w} = n & 15, &{chosen} = ({self.number(1)}) & 1 ? {a} : {b}; {v} += 5; "
                        f"r += {chosen} + (&{chosen} == &{v}); }}")
            return (f"{{ {c.name} {v}(l, {value}); const {c.name} {w}(l, 2), &{chosen} = ({self.number(1)}) & 1 ? {a} : {b}; "
                    f"{v}.x{n} += 5; r += {chosen}.get{n}() + (&{chosen} == &{v}); }}")
        if way == "static":
            text = f"static {c.name} {v}(&all, {value.count('l') and 3});"
            self.variables.append((v, c))
            return text
        if way in ("new", "pointer"):
            kinds = [d for d in self.classes if d is c or (c in d.ancestors and c.has_virtual_end)]
            d = self.pick(kinds)
            return (f"{{ {c.name} *{v} = new {d.name}(l, {value}); r += {v}->get{n}() + {v}->{'v(r & 7)' if c.is_polymorphic else f'x{n}'}; "
                    f"{self.step()} delete {v}; }}")
        if way == "new array":
            if not c.has_default:
                return f"r += {value};"
            return f"{{ {c.name} *{v} = new {c.name}[{value} & 3]; r += 1; {self.step()} delete[] {v}; }}"
        if way == "assign" and (to := self.lvalue(c, True)):
            return f"{to} = {self.object(c, 2)};"
        if way == "effect":
            return f"({self.object(c, 3)});"
        if way == "throw":
            return f"if ({value} & 1) throw {self.pick([str(n), self.temporary(c, 1), '(char)3', '&n'])};"
        if way in ("break", "continue"):
            return f"if ({value} & 1) {way};"
        if way == "return":
            return f"if (({value} & 7) == 5) return {self.number(2)};"
        if way == "if":
            other = f" else {self.braces(depth - 1)}" if self.chance(0.5) else ""
            known = self.pick([v for v, t in self.variables if t is None])
            condition = self.pick([f"{value} & 1", f"int({known})", f"bool({value} & 1)", f"Fixed({known}).raw & 32"])
            return f"if ({condition}) {self.braces(depth - 1)}{other}"
        if way == "block":
            return self.braces(depth - 1)
        if way in ("for", "while", "do"):
            self.loops += 1
            i = self.name("i")
            self.variables.append((i, None))
            body = self.braces(depth - 1)
            self.variables.pop()
            self.loops -= 1
            bound = self.random.randint(1, 4)
            if way == "for":
                return f"for (int {i} = 0; {i} < {bound}; ++{i}) {body}"
            if way == "while":
                start, goes_on = self.pick([(0, f"{i}++ < {bound} && {self.number(1)} != 3"), (bound, f"int({i}--)")])
                return f"{{ int {i} = {start}; while ({goes_on}) {body} }}"
            return f"{{ int {i} = 0; do {body} while (++{i} < {bound} && {self.number(1)} != 3); }}"
        if way == "switch":
            self.loops, loops = 0, self.loops
            cases = "".join(f"  case {k}: {self.braces(depth - 1)} {self.pick(['break;', ''])}\n" for k in range(3))
            self.loops = loops
            return f"switch ({value} & 3) {{\n{cases}  default: r += 1; }}"
        if way == "goto":
            label = self.name("L")
            if self.chance(0.5):
                return f"{{ {self.braces(depth - 1)} {{ {c.name} {v}(l, 1); if ({value} & 1) goto {label}; r += 1; }} r += 2; }} {label}: r += 3;"
            i = self.name("i")
            return f"{{ int {i} = 0; {label}: {c.name} {v}(l, {i}); r += {v}.get{n}(); if ({i}++ < 2) goto {label}; {self.step()} }}"
        if way.startswith("declaring"):
            c = self.pick([c for c in self.classes if c.converts] or [None])
            if not c:
                return f"r += {value};"
            self.variables.append((v, c))
            if way == "declaring if":
                body = f"{self.braces(depth - 1)} else {self.braces(depth - 1)}"
                self.variables.pop()
                return f"if ({c.name} {v} = {self.temporary(c, 1)}) {body}"
            self.loops += 1
            body = self.braces(depth - 1, 2)
            self.loops -= 1
            self.variables.pop()
            i = self.name("i")
            return f"{{ int {i} = 3; while ({c.name} {v} = {c.name}(l, {i}--)) {body} }}"
        if way == "try":
            text = f"try {self.braces(depth - 1, 4)}"
            caught = self.random.sample(sorted(self.classes, key=lambda c: -c.number), self.random.randint(0, 2))
            for d in sorted(caught, key=lambda c: -c.number):
                e = self.name("e")
                self.variables.append((e, d))
                text += f" catch ({d.name} {self.pick(['&', '&', ''])}{e}) {self.braces(depth - 1, 2)}"
                self.variables.pop()
            if self.chance(0.5):
                text += f" catch (int {v}) {{ r += {v}; {self.step()} }}"
            if self.chance(0.6) or text.endswith("}") and "catch" not in text.rsplit("\n", 1)[-1]:
                text += f" catch (...) {{ r += 7; {self.pick(['', '', 'if (r & 1) throw;'])} {self.step()} }}"
            return text
        return f"r += {value};"

    def step(self):
        return self.pick(["", f"r += {self.number(1)};", f"if ({self.number(1)} & 1) return r;"])


def outside(compiler, path, dialect, count, main, head="", tail=""):
    """What another compiler's program computes; null if it can't be built."""
    binary = path.with_suffix(f".{compiler}")
    text = (f'#include <stdio.h>\n#define kernel extern "C"\n#define global\nextern "C" void _main(void) {{}} extern "C" void _exit(int);\n'
            f'{head}#include "{path}"\n{tail}int main() {{ static int out[{count}]; {main}\n'
            f'  for (int i = 0; i < {count}; ++i) printf("%d%s", out[i], i < {count - 1} ? "," : "\\n");\n'
            f'  fflush(stdout); _exit(0); }}\n')    # what static objects note of their end may be gone by then
    command = [compiler, dialect, "-x", "c++", "-w", "-O0", "-fwrapv", "-o", str(binary), "-"]
    built = subprocess.run(command, input=text, capture_output=True, text=True)
    if built.returncode:
        return None, built.stderr
    run = limited.run([str(binary)], 10)
    binary.unlink()
    return None if run.returncode else run.stdout.strip().split(","), f"ends with {run.returncode}: {run.stderr}"


def here(run, path, options, count, target="host", arguments=()):
    """What our program computes, likewise."""
    command = [*run.split(), "-t", target, "-k", "test", "-o", "-w -x vuz++ " + options, str(path), f"i32[{count}]:0", *arguments]
    done = limited.run(command, 120)
    errors = " ".join((done.stdout + done.stderr).split("error:", 1)[-1].split())[:250]
    lines = [line[6:].split(",") for line in done.stdout.splitlines() if line.startswith("i32[]:")]
    return (lines[0] if lines and not done.returncode else None), f"ends with {done.returncode}: {errors}"


def compare(path, judged, found, text, options):
    """What differs from the judges. Where these differ C++ leaves the order open."""
    if not found:
        return [f"{path} {options}: {text}"]
    wrong = [str(i) for i, (*theirs, ours) in enumerate(zip(*judged, found)) if {ours} != set(theirs) and len(set(theirs)) == 1]
    return [f"{path} {options}: results {' '.join(wrong)} differ"] if wrong else []


def deal_out(path, count):
    """The same program as several files. Each function is in one of them, the first has what there can be once."""
    text = path.read_text()
    text = re.sub(r"^static (?=Log all;|char heap)|(?<=; )static (?=size_t heap_used|int in_use)", "", text, flags=re.M)
    text = re.sub(r"^static (?=C\d+ &?\w+\(|int (take|look)\d)", "inline ", text, flags=re.M)
    others = re.sub(r"^(?=Log all;)|^char heap.*(?=int in_use)", "extern ", text, flags=re.M)
    others = re.sub(r"^void \*?operator.*\n", "", others, flags=re.M)
    others = re.sub(r"^[^\n]*void test\(.*", "", others, flags=re.M | re.S)
    files = []
    for i in range(count):
        part = re.sub(r"^static (int t(\d+)\(Log \*l, int n\)) (\{.*?^\}\n)",
                      lambda f: f"{f[1]} {f[3]}" if int(f[2]) % count == i else f"{f[1]};\n",
                      others if i else text, flags=re.M | re.S)
        files.append(path.with_suffix(f".{i}.cl"))
        files[-1].write_text(part)
    return files


def as_text(run, path, options, compiler, file_count, count=FUNCTIONS + 1):
    tests = pathlib.Path(__file__).resolve().parents[2]
    text = path.with_suffix(".text.c")
    fe = re.sub(r"run$", "fe", run.strip()).split()
    options = ["--no_warnings", "--march=x86-64", "--c++", *options.replace("-Wf,", "").split()]
    files = deal_out(path, file_count) if file_count > 1 else [path]
    options += [word for other in files[1:] for word in ("--with", str(other))]
    done = subprocess.run([*fe, *options, "--c-text", "-o", str(text), str(files[0])], capture_output=True, text=True)
    if done.returncode:
        return None, f"ends with {done.returncode}: {(done.stdout + done.stderr)[:250]}"
    library = [f"{tests}/frontend/c_text/cplusplus_runtime.c", f"{tests.parent}/builtins/host/types.c"]
    words = ["-O1", "-fms-extensions", f"-I{tests}/include", f"-I{tests.parent}/builtins", text, *library]
    numbers, errors = generators.results_of_c(compiler, words, path.with_suffix(".text"), count)
    if numbers:
        for file in {text, *files} - {path}:
            file.unlink()
    return numbers, f"{text}: {errors}"


def as_objects(run, path, options, level):
    tool = re.sub(r"run$", "binaries", run.strip()).split()
    files = deal_out(path, 3)
    objects = [file.with_suffix(".o") for file in files]
    levels = [level, "-O0", level]
    words = [word for row in zip(levels, files, objects) for word in (f"-w -x vuz++ {options}{row[0]}", *map(str, row[1:]))]
    done = limited.run([*tool, "objects", *words], 120)
    if done.returncode:
        return None, f"ends with {done.returncode}: {done.stderr[:250]}"
    numbers, errors = generators.results_of_c("gcc", ["-no-pie", *objects, "-lm"], path.with_suffix(".linked"), FUNCTIONS + 1)
    if numbers:
        for file in files + objects:
            file.unlink()
    return numbers, f"{files[0]}: {errors}"


def differences(run, seed, kind):
    path = pathlib.Path(f"/tmp/random_programs_{seed}_{kind}_{os.getpid()}.cl")
    program = Program(seed, kind)
    path.write_text(program.text())
    is_plain = kind in ("plain", "modern", "text", "joined", "linked")
    dialect = "-std=gnu++11" if program.is_modern else "-std=gnu++98"
    options = "-Wf,--c++11 " if program.is_modern else ""
    if is_plain:
        options += "-Wf,--opencl=0 -Wf,--exceptions -Wf,--rtti -Wf,--array_new_and_delete "
    elif kind == "exceptions":
        options += "-Wf,--exceptions "
    file_count = {"text": 1, "joined": 3}.get(kind)
    ways = ("clang-14", "gcc") if file_count else ("",) if kind == "gpus" else ("-O0", "-O3")  # "gpus" stands for both
    found = [as_text(run, path, options, way, file_count) if file_count else
             as_objects(run, path, options, way) if kind == "linked" else
             here(run, path, options + way, FUNCTIONS + 1, "gpus" if kind == "gpus" else "host") for way in ways]
    judged, messages = [], []
    for compiler in reversed(JUDGES):                    # clang++ is slow: it's asked where something differs from g++
        values, text = outside(compiler, path, dialect, FUNCTIONS + 1, "test(out);", tail=SAME_TYPE * is_plain)
        if values is None:
            return [f"{path}: no program of C++: {text[:600]}"]
        judged.append(values)
        messages = [message for way, result in zip(ways, found) for message in compare(path, judged, *result, way)]
        if not messages:
            break
    if not messages:
        path.unlink()
    return messages


if __name__ == "__main__":
    generators.main(differences, Program, ["plain", "modern", "exceptions", "kernel"])
