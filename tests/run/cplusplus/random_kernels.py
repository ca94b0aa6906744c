#!/usr/bin/env python3
"""Random kernels in C++: what only OpenCL has, wherever C++ uses values. Is it what clang++ makes of it?

    random_kernels.py BUILD/run 1-100 [kernel|modern|gpus]...   what differs stays in $TMPDIR
    random_kernels.py SEED kernel                               prints one

kernel: C++ of 2003 on the host; modern: with closures; gpus: kernels on all GPU families.

- Functions, templates, friends and members are named like built-in ones, in namespaces and outside, and called plainly,
  with "::", "N::" and behind "using". Each gives a number of its own, so a result tells which one was called.
- T() and p->~T() stand for numbers, vectors, pointers, enumerations and classes.
- Images and samplers go to functions, templates, constructors, members and operators.
- Assignments stand behind ":".
- Elements of arrays in all memories go through function templates and members of class templates, and are written to.

clang++ alone is the judge, for g++ has no such vectors. It gets the built-in functions as overloads. As in
random_objects.py, lines that it refuses are left out. T includes the memory, so nothing here has a variable of a type that
comes from an element, or compares elements of two memories; OFF="name,other name" leaves choices out.
"""
import random_objects
from random_programs import generators

WIDTHS = (2, 3, 4, 8, 16)
WHOLE = ["char", "uchar", "short", "ushort", "int", "uint", "long", "ulong"]
REAL = ["float", "double"]

# Name, the types that have it, its parameters, its value; of vectors "each" element, or all elements together.
BUILT_IN = [
    ("max", WHOLE + REAL, 2, "a > b ? a : b", "each"),
    ("min", WHOLE + REAL, 2, "a < b ? a : b", "each"),
    ("mad24", ["int", "uint"], 3, "a * b + c", "each"),
    ("abs", WHOLE, 1, "a < 0 ? -a : a", "each"),
    ("sqrt", REAL, 1, "__builtin_sqrt(a)", "each"),
    ("step", REAL, 2, "b < a ? 0 : 1", "each"),
    ("mix", REAL, 3, "a + (b - a) * c", "each"),
    ("dot", REAL, 2, "a * b", "sum"),
    ("length", REAL, 1, "a * a", "root"),
]
NAMES = [row[0] for row in BUILT_IN]


def judge():
    """OpenCL, as far as the programs use it."""
    text = ["""#include <new>
#define kernel extern "C"
#define global
#define local
#define constant const
#define read_only
#define VECTOR(t, ...) ((t){__VA_ARGS__})
#define UNSIGNED(t) typedef unsigned t u##t;
UNSIGNED(char) UNSIGNED(short) UNSIGNED(int) UNSIGNED(long)"""]
    for e in WHOLE + REAL:
        text += [f"typedef {e} {e}{w} __attribute__((ext_vector_type({w})));" for w in WIDTHS]
    for name, elements, count, value, of_vectors in BUILT_IN:
        for e in elements:
            result = "u" * (name == "abs" and e[0] != "u") + e
            head = lambda t: f"({', '.join(f'{t} {v}' for v in 'abc'[:count])})"
            root = "(a < 0 ? -a : a)" if of_vectors == "root" else value
            text.append(f"static {result} {name}{head(e)} {{ return {root}; }}")
            for w in WIDTHS:
                element = ", ".join(f"{v}[i]" for v in "abc"[:count])
                if of_vectors == "each":
                    text.append(f"static {result}{w} {name}{head(f'{e}{w}')} {{ {result}{w} r; "
                                f"for (int i = 0; i < {w}; ++i) r[i] = {name}({element}); return r; }}")
                else:
                    product = "a[i] * a[i]" if of_vectors == "root" else "a[i] * b[i]"
                    text.append(f"static {e} {name}{head(f'{e}{w}')} {{ {e} r = 0; for (int i = 0; i < {w}; ++i) r += {product}; "
                                f"return {'__builtin_sqrt(r)' if of_vectors == 'root' else 'r'}; }}")
    text.append("""
struct Picture { int width, height; float4 pixels[24]; };
struct image2d_t { const Picture *p; };
enum Sampler { none_else, CLK_NORMALIZED_COORDS_FALSE = 0, CLK_ADDRESS_CLAMP = 4, CLK_FILTER_NEAREST = 16 };
typedef int sampler_t;
static int get_image_width(image2d_t i) { return i.p->width; }
static int get_image_height(image2d_t i) { return i.p->height; }
static float4 read_imagef(image2d_t i, sampler_t, int2 at) {
  const bool is_inside = at.x >= 0 && at.y >= 0 && at.x < i.p->width && at.y < i.p->height;
  return is_inside ? i.p->pixels[at.y * i.p->width + at.x] : float4();
}
""")
    return "\n".join(text)


START = """
#ifndef VECTOR
#define VECTOR(t, ...) ((t)(__VA_ARGS__))
#endif
enum Colour { red, green = 5 };
struct Point { int x; float2 at; };
#define WHOLE(t) static int total(t a) { return (int)a; } static int total(t##2 a) { return (int)a.x + 3 * (int)a.y; } \\
  static int total(t##4 a) { return total(a.lo) + 5 * total(a.hi); }
WHOLE(char) WHOLE(uchar) WHOLE(short) WHOLE(ushort) WHOLE(int) WHOLE(uint) WHOLE(long) WHOLE(ulong)
static int total(bool a) { return a; }
static int total(float a) { return a > -100000 && a < 100000 ? (int)(a * 4 + 0.3f) : 9; }
static int total(float2 a) { return total(a.x) + 3 * total(a.y); }
static int total(float4 a) { return total(a.lo) + 5 * total(a.hi); }
static int total(Point a) { return a.x + 7 * total(a.at); }
template <class T> static int total(T *a) { return a ? 11 : 12; }

template <class T> struct Pair { T a, b; };
template <class T> struct Held { T t; Held() : t(T()) { } Held(int) : t() { } ~Held() { T *p = &t; p->~T(); } T get() const { return t; } };
template <class T> static T nothing() { return T(); }
template <class T> static void end(T &t) { t.~T(); }
struct Noted { int *log, code; Noted(int *l, int c) : log(l), code(c) { } ~Noted() { *log += code; } };

template <class T> static T same(T t) { return t; }
template <class T> static T twice(const T &t) { return t + t; }
template <class T> static T front(T *t) { return t[0]; }
template <class T> static T &at(T *t, int i) { return t[i]; }
template <class T> static const T &chosen(int i, const T &a, const T &b) { return i ? a : b; }
template <class T, class U> static void put(T &t, const U &u) { t = u; }
template <class T, class U> static T &add(T &t, const U &u) { t += u; return t; }
template <class T, int N> static T last(T (&t)[N]) { return t[N - 1]; }
template <class I> static int all(I begin, I end) { int r = 0; for (; begin != end; ++begin) r = r * 3 + total(*begin); return r & 0xFFFF; }
template <class T> struct View {
  T *first; int count;
  T get(int i) const { return first[i]; }
  T &at(int i) const { return first[i]; }
  T &operator[](int i) { return first[i]; }
  T *end() const { return first + count; }
  View rest() const { View r = {first + 1, count - 1}; return r; }
  template <class U> void fill(const U &u) { for (int i = 0; i < count; ++i) first[i] = u; }
  int sum() const { return all(first, end()); }
};
template <class T> static View<T> view(T *first, int count) { View<T> r = {first, count}; return r; }

constant sampler_t nearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
template <class I> static int width(I i) { return get_image_width(i); }
static int height(read_only image2d_t i, int more) { return get_image_height(i) + more; }
static int pixel(read_only image2d_t i, sampler_t s, int x, int y) { return total(read_imagef(i, s, VECTOR(int2, x, y))); }
template <class S> static int pixel(read_only image2d_t i, S s, int2 at) { return pixel(i, s, at.x, at.y); }

constant int constant_int[4] = {3, 1, 4, 15};
constant float4 constant_float4[3] = {VECTOR(float4, 1, 2, 3, 4), VECTOR(float4, 5, 6, 7, 8), VECTOR(float4, 9, 10, 11, 12)};
constant Point constant_Point[3] = {{1, VECTOR(float2, 2, 3)}, {4, VECTOR(float2, 5, 6)}, {7, VECTOR(float2, 8, 9)}};
"""
MODERN = "template <class F> static int called(const F &f, int i) { return f(i) + 1; }"
SCALARS = ["int", "float", "char", "uint", "short"]
VECTORS = ["float2", "float4", "int2", "int4"]
OTHERS = ["bool", "uchar", "ushort", "long", "ulong", "int *", "Colour", "Point", "short2", "uchar4"]
ELEMENTS = {"int": ["7", "i", "(i & 3)"], "float4": ["VECTOR(float4, 4, 3, 2, 1)", "f4", "2.0f"], "Point": ["point", "Point()"]}
MEMORIES = ["global", "local", "constant", "private"]
WIDTH, HEIGHT = 6, 4                   # of the image
PIXELS = 4 * WIDTH * HEIGHT
ROOM = 512                             # numbers in global memory


class Class:
    def __init__(self, number, scope):
        self.number, self.scope = number, scope
        self.name = f"{scope}C{number}"


class Program(random_objects.Lines):
    judges = judge()
    compilers = ("clang++-14",)
    buffers = [f"i32[{ROOM}]:0", f"f32image2d[{WIDTH},{HEIGHT}]:" + ",".join(str(i % 17) for i in range(PIXELS))]
    main = (f"static int memory[{ROOM}] __attribute__((aligned(64))); static Picture p = {{{WIDTH}, {HEIGHT}}}; "
            f"for (int i = 0; i < {PIXELS}; ++i) p.pixels[i / 4][i % 4] = i % 17; "
            "image2d_t picture = {&p}; test(out, memory, picture);")

    def __init__(self, seed, kind):
        super().__init__(seed, {"gpus": "kernel"}.get(kind, kind))
        self.classes, self.variables = [], {}      # variables: for each type the name of one
        # A number that fills a vector is worse for OpenCL than one from which a class makes an object, and better for the judge.
        self.fills_vectors = self.chance(0.5)
        self.functions = []            # functions: scope, or the class of members; name; types of the parameters
        self.add(START + MODERN * self.is_modern)
        for number in range(self.random.randint(2, 4)):
            self.add_class(Class(number, self.scope()))
        sources = {}
        for _ in range(self.random.randint(6, 14)):
            self.add_function()
            if self.may("using in a namespace", 0.2):
                name, inside, source = self.pick(NAMES), self.pick(["N0", "N1"]), self.pick(["::", "::", "N0::", "N1::"])
                # From two namespaces they could bring functions with the same parameters, which is an error here.
                source = sources.setdefault((name, inside), source)
                self.add(f"namespace {inside} {{ using {source}{name}; }}", True)
        self.add("kernel void test(global int *out, global int *global_int, read_only image2d_t picture) {\n"
                 "  int i = 4; float f = 1.5f; float2 f2 = VECTOR(float2, 2, 3); float4 f4 = VECTOR(float4, 1, 2, 3, 4);\n  int2 i2 = VECTOR(int2, 5, 6);"
                 " int a = 9, b = 6; short s = 3; Colour colour = green; Point point = {8, f2}; Pair<int> pair = {2, 3};")
        self.variables = {"int": "i", "float": "f", "float2": "f2", "float4": "f4", "int2": "i2", "short": "s", "Colour": "colour", "Point": "point",
                          "Pair<T>": "pair", "T *": "&i", **{c.name: f"c{c.number}" for c in self.classes}}
        for element in ELEMENTS:
            if element != "int":
                self.add(f"  global {element} *global_{element} = (global {element} *)(global_int + {32 * len(element)});")
            self.add(f"  local {element} local_{element}[4]; {element} private_{element}[4];\n"
                     f"  for (int k = 0; k < 4; ++k) global_{element}[k] = private_{element}[k] = local_{element}[k] = constant_{element}[k & 1];")
        for c in self.classes:
            self.add(f"  {c.name} c{c.number}(3);")
        for _ in range(self.random.randint(30, 45)):
            self.add(f"  {{ {self.statement()} }}".replace("RESULT", f"out[{self.results}]"), True)
            self.results += 1
        self.add("}")

    def scope(self):
        return self.pick(["", "", "N0::", "N1::"])

    @staticmethod
    def inside(scope, text):
        return f"namespace {scope[:-2]} {{ {text} }}" if scope else text

    # --- What is named like a built-in function ---

    def add_class(self, c):
        me = f"C{c.number}"
        field = self.pick(["int", "float", "float4", "int2"])
        self.classes.append(c)
        self.add(f"{self.inside(c.scope, '').rstrip(' }')}\nstruct {me} {{\n  {field} x; int y;")
        self.add(f"  {me}() : x({self.pick(['', f'{field}()'])}), y({self.code()}) {{ }}")
        self.add(f"  {'explicit ' * self.fills_vectors}{me}(int a) : x({field}()), y(a) {{ }}")
        self.add(f"  int sum() const {{ return total(x) + 3 * y; }}")
        vectors = VECTORS * self.fills_vectors
        for kind in self.random.sample(SCALARS[1:] + vectors, self.pick([0, 0, 1])):
            self.add(f"  {self.pick(['explicit ', 'explicit ' * self.fills_vectors])}{me}({kind} a) : x(), y(total(a)) {{ }}", True)
        if self.may("conversion", 0.3):
            kind = self.pick(["int", "float", "float4"] if self.fills_vectors else ["int", "float"])
            self.add(f"  operator {kind}() const {{ return {kind}() + y; }}", True)
        for _ in range(self.pick([0, 1, 2, 3])):
            name = self.pick(NAMES)
            if self.may("friend"):
                own = [me, f"const {me} &"]
                kinds = [self.pick(own)] + [self.pick(own + ["int", "float"]) for _ in range(self.pick([0, 1, 1, 2]))]
                self.random.shuffle(kinds)
                self.add(f"  friend {self.function(c.scope, name, kinds)}", True)
            else:
                self.add(f"  {self.function(c, name, self.parameters())}", True)
        images = [f"int wide(read_only image2d_t i) const {{ return width(i) + y; }}",
                  f"{me}(read_only image2d_t i, int a) : x(), y(height(i, a)) {{ }}",
                  f"{me}(read_only image2d_t i) : x(), y(get_image_width(i)) {{ }}",
                  f"int operator()(read_only image2d_t i, sampler_t s, int a) const {{ return pixel(i, s, a, 1) + y; }}",
                  f"int operator()(read_only image2d_t i) const {{ return wide(i) + {self.code()}; }}",
                  f"int operator[](read_only image2d_t i) const {{ return get_image_height(i) * y; }}",
                  f"{me} &operator+=(read_only image2d_t i) {{ y += height(i, 1); return *this; }}",
                  f"template <class I> int any(I i) const {{ return width(i) * 2 + y; }}",
                  f"static int high(read_only image2d_t i, sampler_t s) {{ return pixel(i, s, VECTOR(int2, 2, 3)); }}"]
        for text in images:
            if self.may("image member", 0.85):
                self.add(f"  {text}", True)
        self.add("};\n" + "}" * bool(c.scope))
        self.add(f"static int total({c.name} c) {{ return c.sum(); }}")

    def parameters(self):
        kinds = SCALARS + VECTORS * self.fills_vectors + ["Colour", "Point"] + ["T", "T", "const T &", "Pair<T>", "T *"]
        for c in self.classes:
            kinds += [c.name, f"const {c.name} &"] * 2
        return [self.pick(kinds) for _ in range(self.pick([1, 1, 2, 2, 2, 3]))]

    def function(self, scope, name, kinds):
        """What it calls has a smaller number in NAMES, or fewer parameters, or is built in: so it ends."""
        value, order = str(self.code()), NAMES.index(name)
        outer, self.variables = self.variables, dict(zip(kinds, "abc"))
        callees = [f for f in self.free_functions() if NAMES.index(f[1]) < order or f[1] == name and len(f[2]) < len(kinds)]
        if callees and self.may("call of another", 0.5):
            value += f" + total({self.call_of(*self.fitting_call(callees, built_in=BUILT_IN[:order]))})"
        if any("C" in kind and kind != "Colour" for kind in kinds) and self.may("call of the built-in one", 0.4):
            _, elements, count, *_ = BUILT_IN[order]
            value += f" + total({'::' if scope else self.pick(['', '::'])}{self.call(name, ['3' if 'int' in elements else '3.0f'] * count)})"
        self.variables = outer
        self.functions.append((scope, name, kinds))
        template = "template <class T> " if any("T" in kind for kind in kinds) else ""
        return f"{template}int {name}({', '.join(f'{kind} {v}' for kind, v in zip(kinds, 'abc'))}) {{ return {value}; }}"

    def add_function(self):
        scope = self.scope()
        text = self.function(scope, self.pick(NAMES), self.parameters())
        self.add(self.inside(scope, text if text.startswith("template") else f"static {text}"), True)

    # --- Calls ---

    def free_functions(self):
        return [f for f in self.functions if not isinstance(f[0], Class)]

    def fitting_call(self, functions, depth=1, built_in=BUILT_IN):
        """The scope of a function, or its class; its name; and values that nearly fit its parameters."""
        scope, name, kinds = self.pick(functions) if functions else ("", "", [])
        if not functions or built_in and self.may("built-in function", 0.3):
            name, elements, count, *_ = self.pick(built_in)
            vectors = [f"{e}{w}" for e in ("int", "float") for w in (2, 4) if e in elements]
            kinds = [self.pick([e for e in elements if e != "double"] + vectors)] * count
        values = [self.value(depth - 1) if self.may("another value", 0.12) else self.value_of(kind) for kind in kinds]
        if not self.fills_vectors and (vectors := [v for v in values if self.is_vector(v)]):
            values = [vectors[0] if self.is_number(v) else v for v in values]
        return scope, name, values

    def is_vector(self, value):
        return any(v == value and kind[-1:] in "24" for kind, v in self.variables.items()) or any(value.startswith(f"{t}(") for t in VECTORS)

    def is_number(self, value):
        return not self.is_vector(value) and value not in [v for kind, v in self.variables.items() if kind not in SCALARS + ["Colour"]]

    @staticmethod
    def call(name, arguments):
        return f"{name}({', '.join(arguments)})"

    def call_of(self, scope, name, values):
        before = self.pick([scope, scope, "", "", scope or "::", self.pick(["::", "N0::", "N1::"])])
        return self.call(before + name, values)

    # --- Values ---

    def type(self):
        return self.pick(SCALARS + VECTORS + OTHERS + [c.name for c in self.classes] * 2)

    def value_of(self, kind):
        kind = kind.replace("const ", "").rstrip(" &")
        known = {"int": ["3"], "float": ["2.5f"], "char": ["'a'", "(char)5"], "uint": ["7u"], "Colour": ["green"]}.get(kind, [])
        variables = [v for k, v in self.variables.items() if k.replace("const ", "").rstrip(" &") == kind]
        if kind == "T":
            return self.pick(["3", "2.5f", *self.variables.values()])
        if kind in ("Pair<T>", "T *"):
            return self.pick(variables or ["Pair<int>()" if kind[0] == "P" else "(int *)0"])
        is_class = any(c.name == kind for c in self.classes)
        return self.pick([*known, f"{kind}({'5' if is_class else ''})", *variables * 4])

    def value(self, depth=1):
        functions = [f for f in self.free_functions() if f[1] not in ("sqrt", "length")]
        if depth > 0 and functions and self.variables.get("Pair<T>") == "pair" and self.may("nested call", 0.2):
            return self.call_of(*self.fitting_call(functions, 0))
        if self.may("value from nothing", 0.15):
            return f"{self.pick(SCALARS + VECTORS)}()"
        return self.pick(["3", "2.5f", "'a'", "7u", *self.variables.values()])

    # --- Statements ---

    def statement(self):
        ways = [self.named_like_built_in] * 8 + [self.using] * 3 + [self.member] + [self.nothing, self.nothing, self.end]
        way = self.pick(ways + [self.image] * 4 + [self.condition] * 3 + [self.element] * 6)
        return (self.closure if self.is_modern and self.may("closure", 0.15) else way)()

    def closure(self):
        """It keeps an image."""
        c = self.pick(self.classes)
        use = self.pick([f"c{c.number}.wide(picture) + k", f"pixel(picture, nearest, k, i & 3)", f"c{c.number}[picture] * k", "width(picture) > k"])
        inner = f"[=](int k) {{ return {use}; }}"
        return self.pick([f"auto t = [&](int k) {{ return {use}; }}; RESULT = t(3) + t(5);", f"RESULT = {inner}(2);",
                          f"auto t = {inner}; auto u = t; RESULT = u(4);", f"RESULT = called({inner}, 5);"])

    def named_like_built_in(self):
        return f"RESULT = total({self.call_of(*self.fitting_call(self.free_functions()))});"

    def using(self):
        scope, name, values = self.fitting_call([f for f in self.free_functions() if f[0]])
        space = scope or self.pick(["N0::", "N1::"])
        what = self.pick([f"using {scope or '::'}{name};", f"using {self.pick(['::', space])}{name};", f"using namespace {space[:-2]};",
                          f"namespace N = {space[:-2]}; using N::{name};"])
        return f"{what} RESULT = total({self.call(name, values)});"

    def member(self):
        members = [f for f in self.functions if isinstance(f[0], Class)]
        if not members:
            return self.named_like_built_in()
        c, name, values = self.fitting_call(members)
        c = c or self.pick(self.classes)
        return f"RESULT = c{c.number}.{self.call(name, values)};"

    def nothing(self):
        kind = self.type()
        return self.pick([f"RESULT = total({kind}());" if "*" not in kind else f"RESULT = 1;", f"RESULT = total(nothing<{kind}>());",
                          f"Held<{kind}> h; RESULT = total(h.get());", f"const Held<{kind}> h(1); RESULT = total(h.t);",
                          f"typedef {kind} T; const T &t = T(); RESULT = total(t);", f"typedef {kind} T; T t = T(); RESULT = total(t);"])

    def end(self):
        if self.may("object that notes its end"):
            return f"int n = 0; Noted t(&n, {self.code()}); {self.pick(['end(t);', 't.~Noted();', 'Noted *p = &t; p->~Noted();'])} RESULT = n;"
        kind = self.type()
        return f"typedef {kind} T; T t = T(); {self.pick(['end(t);', 't.~T();', 'T *p = &t; p->~T();'])} RESULT = total(t);"

    def image(self):
        c = self.pick(self.classes)
        v = f"c{c.number}"
        s = self.pick(["nearest", "nearest", "CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST"])
        return self.pick([
            f"RESULT = {v}.wide(picture);", f"{c.name} o(picture, {self.random.randint(1, 9)}); RESULT = o.sum();",
            f"RESULT = {c.name}(picture).sum();", f"RESULT = {v}(picture, {s}, {self.random.randint(0, 5)});", f"RESULT = {v}(picture);",
            f"RESULT = {v}[picture];", f"RESULT = ({v} += picture).sum();", f"RESULT = {v}.any(picture);", f"RESULT = {c.name}::high(picture, {s});",
            f"RESULT = i > {self.pick([3, 4])} ? {v}.wide(picture) : height(picture, 5);", f"RESULT = width(picture) + pixel(picture, {s}, i2 - 3);",
            f"{c.name} *p = &{v}; RESULT = p->wide(picture) + (*p)[picture];"])

    def assigned(self, depth):
        to = self.pick(["a", "b", "i"])
        operator = self.pick(["=", "+=", "-=", "*=", "|=", "&=", "^=", "<<=", ">>=", "/=", "%="])
        value = self.pick(["a", "b", "i", str(self.random.randint(1, 9))]) if depth <= 0 or self.chance(0.5) else self.choice(depth - 1)
        limits = {"<<=": "& 3", ">>=": "& 3", "/=": "& 7 | 1", "%=": "& 7 | 8"}
        if operator in limits:
            value = f"(({value}) {limits[operator]})"
        return f"{to} {operator} {value}"

    def choice(self, depth):
        condition = self.pick(["a & 1", "b > 5", "i", "!i", "a < b", "a == 9"])
        arm = lambda: self.assigned(depth) if self.chance(0.7) else self.pick(["a", "b", "i + 1"])
        return f"{condition} ? {arm()} : {self.choice(depth - 1) if depth > 0 and self.chance(0.3) else arm()}"

    def condition(self):
        start = "int a = 9, b = 6, i = 4;"
        if self.may("vector behind a condition", 0.2):
            arms = f"v += {self.pick(['i2', '3'])} : v {self.pick(['-=', '*=', '='])} {self.pick(['i2', '2'])}"
            return f"int2 v = i2; i & 1 ? {arms}; RESULT = total(v);"
        if self.may("initial value", 0.4):
            return f"{start} int r = {self.choice(2)}; RESULT = r + 3 * a + 5 * b + 7 * i;"
        return f"{start} {self.choice(2)}; RESULT = a + 3 * b + 5 * i;"

    def element(self):
        kind = self.pick(ELEMENTS)
        p, value = f"{self.pick(MEMORIES)}_{kind}", self.pick(ELEMENTS[kind])
        k = self.random.randint(0, 2)
        ways = [f"RESULT = total(same({p}[{k}]));", f"RESULT = total(front({p} + {k}));", f"RESULT = total(at({p}, {k}));",
                f"RESULT = total(chosen(i & 1, {p}[{k}], {p}[0]));", f"RESULT = all({p}, {p} + {k + 1});", f"RESULT = view({p}, {k + 1}).sum();",
                f"RESULT = total(view({p}, 3).get({k}));", f"RESULT = total(view({p}, 3).rest()[{min(k, 1)}]);"]
        if kind != "Point":
            ways += [f"RESULT = total(twice({p}[{k}]));"] * 2
        if p.startswith(("constant", "private", "local")):
            ways.append(f"RESULT = total(last({p}));")
        if not p.startswith("constant"):
            space = "" if p.startswith("private") else p.split("_")[0] + " "
            ways += [f"at({p}, {k}) = {value}; RESULT = total({p}[{k}]);", f"put({p}[{k}], {value}); RESULT = total({p}[{k}]);",
                     f"View<{space}{kind}> w = {{{p}, 3}}; w.at({k}) = w[0] = {value}; RESULT = w.sum();",
                     f"view({p} + 1, 2).fill({value}); RESULT = all({p}, {p} + 3);",
                     f"put({p}[{k}], {self.pick(MEMORIES)}_{kind}[1]); RESULT = total({p}[{k}]);"]
            if kind != "Point":
                ways += [f"add(add({p}[{k}], {value}), 1); RESULT = total({p}[{k}]);", f"view({p}, 2).at(1) += {value}; RESULT = total({p}[1]);"]
        return self.pick(ways)


if __name__ == "__main__":
    generators.main(lambda run, seed, kind: random_objects.differences(run, seed, kind, Program), Program, ["kernel", "modern"])
