#!/usr/bin/env python3
"""Random templates, and what becomes of them: is it what clang++ and g++ make of them?

    random_instances.py BUILD/run 1-100 [kernel|plain|modern|gpus]...   what differs stays in $TMPDIR
    random_instances.py SEED plain                                      prints one

kernel: kernels on the host; gpus: the same on all GPU families; plain: with static values and pointers to functions,
and arguments of all kinds; modern: the same in C++11, with packs and &&.

Class templates with members of all kinds, inside and outside, specialisations, friends and bases; sets of functions that
are overloaded by patterns; and uses of all that, also inside other templates. Each function tells its own number and what
its parameters stand for, so a result tells what was chosen and deduced. As in random_objects.py, nearly each line may be
no C++: then it is left out. OFF="name,other name" in the environment leaves choices out.
"""
import re

import random_objects
from random_programs import generators
from template_arguments import DECLARATIONS, KINDS, MODERN

# Code<T>::is tells types from each other. Each class template adds itself.
START = """
template <class T> struct Code { enum { is = 1 }; };
template <> struct Code<void> { enum { is = 2 }; };
template <> struct Code<int> { enum { is = 3 }; };
template <> struct Code<char> { enum { is = 4 }; };
template <> struct Code<short> { enum { is = 5 }; };
template <> struct Code<unsigned> { enum { is = 6 }; };
template <> struct Code<float> { enum { is = 7 }; };
template <> struct Code<bool> { enum { is = 8 }; };
template <class T> struct Code<T *> { enum { is = (Code<T>::is * 5 + 1) % 9973 }; };
template <class T> struct Code<const T> { enum { is = (Code<T>::is * 7 + 2) % 9973 }; };
template <class T> struct Code<T &> { enum { is = (Code<T>::is * 11 + 3) % 9973 }; };
template <class T, int N> struct Code<T[N]> { enum { is = (Code<T>::is * 13 + N) % 9973 }; };
template <class T, int N> struct Code<const T[N]> { enum { is = (Code<T>::is * 17 + N) % 9973 }; };
template <class T> struct Code<T ()> { enum { is = (Code<T>::is * 19 + 4) % 9973 }; };
template <class T, class U> struct Code<T (U)> { enum { is = (Code<T>::is * 23 + Code<U>::is) % 9973 }; };
template <class T, class U> struct Code<T U::*> { enum { is = (Code<T>::is * 29 + Code<U>::is) % 9973 }; };
template <bool, class T = int> struct If { typedef T type; };
template <class T> struct If<false, T> { };
template <class T, int N> struct Row { T t[N]; };
template <class T> struct Code<Row<T, 2> > { enum { is = (Code<T>::is * 31) % 9973 }; };
typedef short Word;
enum { limit = 3 };
static int seen(int) { return 5; }
static int seen(float) { return 6; }
int weigh(const A &) { return 7; }
template <class T> int weigh(const T &) { return 8; }
template <class T> int operator%(const A &, const T &) { return 9; }
template <class T> struct Shaded { enum Shade { dark = Code<T>::is % 50 }; };
enum { mark = 17 };
typedef short Kind;
"""
# The same names, declared behind all templates: these don't see them, unless a parameter decides the type of an argument.
LATER = """
static int seen(char) { return 7; }
int weigh(A &) { return 10; }
template <class T> int weigh(T &) { return 11; }
template <class T> int operator%(A &, const T &) { return 12; }
namespace Later { typedef char Word; enum { limit = 4 }; static int seen(short) { return 8; } }
using namespace Later;
"""
PLAIN_START = """
#ifndef JUDGED
#define kernel extern "C"
#define global
#endif
extern "C" void _main(void);
"""
KERNEL = """
namespace N { enum Colour { red, green }; struct S { int x; }; }
template <class T> struct Box { T *x; };
struct A { int a, b; };
struct B : A { int c; };
"""
KERNEL_KINDS = {"int", "bool", "char", "unsigned", "enumerator"}
MODERN_START = """
template <class T> struct Code<T &&> { enum { is = (Code<T>::is * 37 + 5) % 9973 }; };
template <class... T> struct Codes { enum { is = 1 }; };
template <class T, class... U> struct Codes<T, U...> { enum { is = (Code<T>::is * 41 + Codes<U...>::is) % 9973 }; };
template <class T> static T &&moved(T &t) { return static_cast<T &&>(t); }
"""
LOCALS = ("int i = 4; const int ci = 5; int array[3] = {1, 2, 3}; const char two[2] = {4, 5}; int *p = &i; const int *pc = &ci;"
          " A a = {1, 2}; const A ca = {3, 4}; Box<int> box = {&i}; const Box<char> cbox = {0}; Row<short, 2> row = {{1, 2}};")
VALUES = ["3", "'a'", "2.5f", "1u", "true", "i", "ci", "array", "two", "p", "pc", "&p", "a", "ca", "&a", "&ca", "box", "cbox", "&box",
          "row", "N::green", "0", "(short)2"]
POINTERS = ["f", "c", "&f", "same<int>", "&same<char>", "&A::a", "&B::b", "&A::m", "&v", '"text"', "an_a", "a_u", "&A::f"]

# What functions take; $ is the argument's name.
PATTERNS = [("", t) for t in ("int $", "char $", "const int *$", "void *$", "const A &$", "float $", "bool $")] + [
    ("class T", t) for t in ("T $", "T &$", "const T &$", "T *$", "const T *$", "T *const &$", "T **$", "T (&$)[3]", "const T (&$)[2]",
                             "Box<T> $", "const Box<T> &$", "Box<const T> $", "Box<T> *$", "Row<T, 2> $", "const Row<T, 2> &$",
                             "typename Box<T>::none $")] + [
    ("class T, int N", t) for t in ("T (&$)[N]", "const T (&$)[N]", "Row<T, N> $", "const Row<T, N> *$")] + [
    ("int N", t) for t in ("int (&$)[N]", "const char (&$)[N]", "Row<short, N> $")] + [
    ("template <class> class Q, class T", t) for t in ("Q<T> $", "const Q<T> &$", "Q<const T> $", "Q<T *> *$")]
PLAIN_PATTERNS = [("class R, class T", t) for t in ("R (*$)(T)", "R (&$)(T)", "R T::*$", "R (T::*$)(int)", "R (T::*$)(int) const")] + [
    ("class T", t) for t in ("T (*$)(T)", "int (*$)(T)", "T A::*$", "int T::*$")]
MODERN_PATTERNS = [("class T", "T &&$"), ("class T", "const T &&$"), ("class T", "Box<T> &&$"), ("class... T", "T... $"),
                   ("class... T", "const T &... $"), ("class... T", "Box<T>... $")]


class Param:
    def __init__(self, kind, name, text, code, arguments=()):
        self.kind, self.name, self.text, self.code, self.arguments = kind, name, text, code, arguments
        self.default = ""

    @property
    def use(self):
        return f"{self.name}..." if self.kind == "pack" else self.name


class Template:
    """Of a class: K3, or one of its members."""

    def __init__(self, number, params, scope=""):
        self.number, self.params, self.space = number, params, scope
        self.name = f"{scope}K{number}"
        self.inner = None              # the parameters of its member template I
        self.names_classes = False     # that are declared behind it: the friend F3, and G3
        self.at_once = []              # what stands right behind the class, and the line of what it belongs to
        self.functions, self.operators = [], []

    def own(self, params=None):
        return f"{self.name}<{', '.join(p.use for p in params or self.params)}>"


class Program(random_objects.Lines):
    judges = '#define JUDGED\n#define kernel extern "C"\n#define global\n'

    def __init__(self, seed, kind):
        kind = {"gpus": "kernel"}.get(kind, kind)
        super().__init__(seed, kind)
        self.is_plain |= self.is_modern
        self.options += "-Wf,--opencl=0 " * self.is_modern
        self.kinds = [k for k in KINDS if k.names == "V" and k.name not in ("type", "template") and k.is_modern <= self.is_modern
                      and (self.is_plain or k.name in KERNEL_KINDS) and k.name != "modern_type"]
        types = next(k for k in KINDS if k.name == "type").arguments
        self.rare_types = [t for t in types if "__restrict" not in t] if self.is_plain else ["N::S", "N::Colour"]
        self.patterns = PATTERNS + PLAIN_PATTERNS * self.is_plain + MODERN_PATTERNS * self.is_modern * 2
        self.classes, self.sets, self.later = [], {}, []
        self.add((PLAIN_START + DECLARATIONS if self.is_plain else KERNEL) + MODERN * self.is_modern + START
                 + MODERN_START * self.is_modern)
        for number in range(self.random.randint(6, 12)):
            self.pick([self.add_class, self.add_set, self.add_set])(number)
            for n in self.sets:
                if self.may("later overload", 0.3):
                    self.add_function(n)
            self.add_later(0.5)
        self.level = number + 1
        uses = [self.add_use(n) for n in range(3)]
        self.add_later(1)
        self.add(LATER)
        self.add("static void run(int *o) {\n  " + LOCALS)
        self.params, self.objects = [], []
        for c in self.classes:
            for _ in range(2):
                v = self.name("k")
                self.add(f"  {self.instance(c, 1)} {v};", True)
                self.objects.append((v, c))
        for _ in range(self.random.randint(30, 50)):
            value = self.number(2)
            if self.may("use in a template", 0.3):
                name, params = self.pick(uses)
                value = f"{name}<{self.arguments(params, 1)}>()"
            self.add(f"  o[{self.results}] = (int)({value});", True)
            self.results += 1
        self.add("}")
        self.add("kernel void test(global int *out, global char *g) {" + "\n  _main();" * self.is_plain)
        self.add(f"  int o[{self.results}] = {{0}};\n  run(o);\n  for (int i = 0; i < {self.results}; ++i) out[i] = o[i];\n}}")

    # --- Parameters ---

    def parameter(self, earlier=()):
        name = self.name("T")
        way = self.pick(["type"] * 5 + ["value"] * 3 + ["template", "typed"])
        if way == "typed" and (types := [p for p in earlier if p.kind == "type"]):
            return Param("value", name, f"{self.pick(types).name} {name}", f"(int)({name} != 0)", ["0", "1", "2"])
        if way == "template" and self.may("template parameter"):
            return Param("template", name, f"template <class> class {name}", f"Code<{name}<char> >::is")
        if way == "value":
            kind = self.pick(self.kinds)
            named = lambda text: re.sub(r"\bV\b", name, text)
            code = f"(int)({name} != 0)" if kind.name in KERNEL_KINDS else "1"
            return Param("value", name, named(kind.parameters), code, kind.arguments)
        return Param("type", name, f"{self.pick(['class', 'typename'])} {name}", f"Code<{name}>::is")

    def parameters(self, least=1):
        params = []
        for _ in range(self.pick([least, 1, 1, 2, 2, 3])):
            params.append(self.parameter(params))
        if self.is_modern and self.may("pack", 0.3):
            name = self.name("T")
            params.append(Param("pack", name, f"class... {name}", f"Codes<{name}...>::is"))
        return params

    def header(self, params, with_defaults=False):
        return "template <" + ", ".join(p.text + p.default * with_defaults for p in params) + "> "

    def renamed(self, params):
        """The same parameters as another declaration calls them."""
        text = "\n".join(f"{p.kind}\t{p.text}\t{p.code}\t{p.name}" for p in params)
        for i, p in enumerate(params):
            name = {"type": "Kind", "value": "mark"}.get(p.kind) if not i and self.may("shared name as a parameter", 0.2) else None
            text = re.sub(rf"\b{p.name}\b", name or self.name("U"), text)
        return [Param(kind, name, head, code, p.arguments)
                for p, (kind, head, code, name) in zip(params, (line.split("\t") for line in text.split("\n")))]

    def codes_of(self, params):
        return " + ".join(f"{p.code} * {2 * i + 1}" for i, p in enumerate(params)) or "0"

    # --- Types and constants; self.params can be named ---

    def typename(self):
        return "typename " if self.params else ""

    def type(self, depth):
        types = [p.name for p in self.params if p.kind == "type"]
        classes = [c for c in self.classes if c.number < self.level]
        if types and self.may("parameter as a type", 0.5):
            return self.pick(types)
        if self.params and self.may("name declared again", 0.1):
            return "Word"
        if self.may("shared name", 0.1):                   # the file's, a namespace's, a parameter's, a base's or a class's own
            return "Kind"
        if depth <= 0 or self.may("simple type", 0.35):
            return self.pick(["int", "char", "short", "unsigned", "float", "A", "int", "bool"])
        ways = ["pointer", "const", "instance", "instance", "instance", "member", "rare", "box"]
        way = self.pick(ways)
        if way == "pointer":
            return f"{self.type(depth - 1)} *"
        if way == "const":
            return f"const {self.type(0)}"
        if way == "rare":
            return self.pick(self.rare_types + [f"enum Shaded<{self.type(0)} >::Shade"] * 2)
        if way == "box" or not classes:
            templates = [p.name for p in self.params if p.kind == "template"] + ["Box"]
            return f"{self.pick(templates)}<{self.type(depth - 1)}>"
        c = self.pick(classes)
        if way == "member":
            return f"{self.typename()}{self.scope(c, depth - 1)}::type"
        return self.instance(c, depth - 1)

    def constant(self, depth):
        values = [p.name for p in self.params if p.kind == "value" and p.code != "1"]      # no places
        if values and self.may("parameter as a value", 0.5):
            return self.pick(values)
        if self.params and self.may("name declared again", 0.1):
            return "limit"
        if self.may("shared name", 0.1):
            return "mark"
        if depth <= 0 or self.may("literal", 0.3):
            return str(self.random.randint(0, 5))
        way = self.pick(["member", "member", "code", "sum", "size", "choice"])
        classes = [c for c in self.classes if c.number < self.level]
        if way == "member" and classes:
            return f"{self.scope(self.pick(classes), depth - 1)}::{self.pick(['value', 'late' if self.is_plain else 'value'])}"
        if way == "code":
            return f"Code<{self.type(depth - 1)} >::is"
        if way == "size":
            return f"(int)sizeof({self.pick(['char', 'short', 'int', 'A'])})"
        if way == "choice":
            return f"({self.constant(depth - 1)} == {self.constant(0)} ? {self.constant(0)} : {self.constant(0)})"
        return f"({self.constant(depth - 1)} + {self.constant(0)})"

    def argument(self, param, depth):
        if param.kind == "type":
            return self.type(depth)
        if param.kind == "template":
            names = ["Box", "Box"] + [p.name for p in self.params if p.kind == "template"] * 2
            names += [c.name for c in self.classes if c.number < self.level and len(c.params) == 1 and c.params[0].kind == "type"] * 2
            return self.pick(names)
        if param.kind == "pack":
            return ", ".join(self.type(depth) for _ in range(self.random.randint(0, 3)))
        kind = lambda p: p.text.replace(p.name, "")
        same = [p.name for p in self.params if p.kind == "value" and kind(p) == kind(param)]
        if same and self.may("value passed on", 0.6):
            return self.pick(same)
        if self.may("computed value", 0.4) and "1" in param.arguments:
            return f"({self.constant(depth)})"
        return self.pick(param.arguments)

    def arguments(self, params, depth):
        count = len(params)
        while count and params[count - 1].default and self.may("default argument", 0.6):
            count -= 1
        return ", ".join(filter(None, (self.argument(p, depth) for p in params[:count]))) + " "

    def instance(self, c, depth):
        return f"{c.name}<{self.arguments(c.params, depth)}>"

    def scope(self, c, depth):
        own = self.instance(c, depth)
        return f"decltype({own}())" if self.is_modern and self.may("decltype", 0.2) else own

    # --- Class templates ---

    def add_class(self, number):
        space = f"N{number}::" if self.may("namespace", 0.3) else ""
        self.level, self.params, self.objects = number, [], []
        params = self.parameters()
        c = Template(number, params, space)
        for i in range(len(params) - 1, -1, -1):
            self.params = params[:i]
            if not self.may("default", 0.35) or params[i].kind == "pack":
                break
            value = self.pick(params[i].arguments) if params[i].kind == "value" else self.argument(params[i], 0)
            params[i].default = f" = {value} "
        inside, outside = (f"namespace N{number} {{", "}") if space else ("", "")
        self.inside = inside, outside
        if space and self.may("shared name in a namespace", 0.5):
            self.add(f"{inside} enum {{ mark = {number + 20} }}; typedef int Kind; {outside}")
        self.add(f"{inside} template <")
        for i, p in enumerate(params):
            self.add(", " * bool(i) + p.text)
            if p.default:
                self.add(p.default, False)
        self.add(f"> struct K{number}")
        self.add_body(c, params)
        self.add(outside)
        if c.names_classes:
            self.add(f"{inside} struct F{number} {{ template <class T> static int get() {{ return T::hidden; }} }};"
                     f" struct G{number} {{ char x[{number + 3}]; }}; {outside}")
        for text, first in c.at_once:
            self.add_outside(text, first)
        self.add_code(c)
        self.classes.append(c)
        if space and self.may("names declared later", 0.6):
            self.add(f"{inside} typedef char Word; enum {{ limit = {number + 9} }}; static int seen(char) {{ return {self.code()}; }} {outside}")
        if self.may("operator outside", 0.4):
            self.add_operator(c)
        for _ in range(self.pick([0, 1, 1, 2, 3])):
            self.add_specialisation(c)
        for name, in c.functions[:1]:
            if self.may("specialised member", 0.3):
                self.params = []
                args = self.arguments(params, 0)
                self.add(f"{inside} template <> int K{number}<{args}>::{name}(int x) {{ return {self.code()} + mark + (int)sizeof(Kind); }} {outside}", True)

    def add_code(self, c):
        params = self.renamed(c.params)
        self.add(f"{self.header(params)}struct Code<{c.own(params)} > {{ enum {{ is = ({c.number + 50} + {self.codes_of(params)}) % 9973 }}; }};")

    def add_body(self, c, params, args=""):
        """Behind the class's name: its bases and members."""
        n, self.params = c.number, params
        me = f"K{n}"
        own = f"{c.name}{args or '<' + ', '.join(p.use for p in params) + '>'}"
        bases = [b for b in self.classes if b.number < n]
        base = None
        if bases and self.may("base", 0.4):
            base = self.instance(self.pick(bases), 1)
            self.add(f"  : {base}", True)
        self.add("{")
        if not args and self.may("classes named first", 0.4):
            c.names_classes = True
            self.add(f" private: friend struct F{n}; enum {{ hidden = {n + 30} }}; public: struct G{n} *other;")
        self.add(f"  typedef {self.type(2)} type;", True)
        self.add(f"  enum {{ value = ({self.constant(2)}) & 63 }};" if not self.is_plain or self.may("enumerator")
                 else f"  static const int value = ({self.constant(2)}) & 63;", True)
        self.add(f"  static int id() {{ return {self.code()} + {self.codes_of(params)}; }}")
        if self.may("field", 0.5):
            self.add(f"  {self.type(1)} {self.name('x')};", True)
        ways = ["function"] * 3 + ["template", "template", "inner", "inner", "friend", "friend", "operator", "conversion", "constructor",
                                   "up", "table", "static", "member class", "late", "shared names"]
        for way in self.random.sample(ways, self.random.randint(2, 6)):
            if not self.may(way, 1):
                continue
            if way == "function":
                name = self.pick(["get", "get", "put"])
                const = self.pick([" const", ""])
                self.member(c, own, params, f"int {name}({self.pick(['int', 'char', 'int'])} x){const}", "x")
                c.functions.append((name,))
            elif way == "template":
                head, pattern = self.pick([p for p in self.patterns if p[0]])
                head, pattern = re.sub(r"\b([TRNQ])\b", r"\1_", head), re.sub(r"\b([TRNQ])\b", r"\1_", pattern)
                self.member(c, own, params, f"int pass({self.variable(pattern, 'x')})", self.codes_of_header(head), f"template <{head}> ")
            elif way == "inner" and not c.inner and not args:
                self.add_inner(c, own, params)
            elif way == "friend":
                name = self.pick([f"told{n}", "told"])
                self.add(f"  friend int {name}({self.pick([f'const {me} &', me])} x{self.pick(['', ', int = 3'])}) {{ return {self.code()} + {self.number(1)}; }}", True)
            elif way == "operator":
                sign = self.pick("+-*<")
                head, kind = self.pick([("", "int"), ("", f"const {me} &"), ("template <class T_> ", "const T_ &"), ("template <class T_> ", "T_ *")])
                self.member(c, own, params, f"int operator{sign}({kind} x) const", "Code<T_>::is" if head else "1", head)
            elif way == "conversion":
                self.add(f"  operator {self.pick(['int', 'float', 'type', self.type(1)])}() const {{ return {self.random.randint(1, 60)}; }}", True)
            elif way == "constructor":
                self.add(f"  {me}() {{ }} {me}({self.pick(['int', 'const A &', 'type'])} x) {{ }}", True)
            elif way == "up" and base:
                self.add(f"  int up() {{ return this->{self.pick(['get', 'put', 'pass'])}({self.pick(['3', 'this'])}) + {self.code()}; }}", True)
                self.add(f"  {self.pick([f'using {base}::get;', f'using {base}::pass;'])}", True)
            elif way == "table" and self.is_plain and not args:
                values = ", ".join(self.constant(1) for _ in range(3))
                self.tied("  static const int table[3];", f"{self.header(params)}const int {own}::table[3] = {{{values}}};")
            elif way == "static" and self.is_plain:
                self.tied(f"  static {self.pick(['int', 'type'])} made;".replace("type made", "int made"),
                          f"{self.header(params)}int {own}::made = {self.code()} + {self.codes_of(params)};" if not args or params
                          else f"int {own}::made = {self.code()};")
            elif way == "late" and self.is_plain and not args:
                self.add("  static const int late;", True)
                others = self.renamed(params)
                c.at_once.append((f"{self.header(others)}const int {c.own(others)}::late = ({self.codes_of(others)}) % 50 + (mark & 7);",
                                  len(self.lines)))      # where clang loads a constant, it forgets to define it later
            elif way == "shared names":
                self.add(f"  enum {{ mark = {n + 40} }}; typedef {self.type(1)} Kind;", True)
            elif way == "member class":
                self.add(f"  struct M {{ typedef {self.type(1)} type; int get(int x) {{ return x + {self.code()} + {self.constant(1)}; }} }};", True)
        self.add("};")

    def tied(self, inside, outside):
        """A declaration, and what defines it: later, and not without it."""
        self.add(inside, True)
        self.later.append((outside, len(self.lines)))

    def add_later(self, share):
        kept = []
        for text, first in self.later:
            if self.random.random() < share:
                self.add_outside(text, first)
            else:
                kept.append((text, first))
        self.later = kept

    def add_outside(self, text, first):
        self.add(text, True)
        last = len(self.lines)
        self.together.setdefault(first, set()).add(last)
        self.together.setdefault(last, set()).add(first)

    def member(self, c, own, params, declaration, value, head=""):
        """A member function, here or outside."""
        if own.endswith(">") and params and self.may("outside", 0.5):
            others = self.renamed(params)
            outer = own
            for p, o in zip(params, others):
                outer = re.sub(rf"\b{p.name}\b", o.name, outer)
            before = declaration.replace("int ", f"int {outer}::", 1)
            self.params = others
            body = f"return {self.code()} + {value} + {self.number(1)};"
            self.params = params
            self.tied(f"  {head}{declaration};", f"{self.header(others)}{head}{before} {{ {body} }}")
        else:
            self.add(f"  {head}{declaration} {{ return {self.code()} + {value} + {self.number(1)}; }}", True)

    def codes_of_header(self, head):
        """What template <class T, int N> tells of its arguments."""
        if not head:
            return "1"
        codes = []
        for part in re.split(r", (?![^<]*>)", head):
            name = part.split()[-1]
            codes.append(f"Code<{name}<char> >::is" if part.startswith("template") else f"Codes<{name}...>::is" if "..." in part
                         else f"Code<{name}>::is" if part.startswith("class") else name)
        return " + ".join(f"{code} * {2 * i + 1}" for i, code in enumerate(codes))

    @staticmethod
    def variable(pattern, name):
        return pattern.replace("$", name)

    def add_inner(self, c, own, params):
        """A member template, with a specialisation."""
        c.inner = [Param("type", "I_", "class I_", "Code<I_>::is")]
        if self.may("two inner parameters", 0.4):
            c.inner.append(Param("value", "J_", "int J_", "J_", ["1", "2", "3"]))
            c.inner[1].default = self.pick(["", " = 2"])
        names = ", ".join(p.name for p in c.inner)
        special = ", ".join(["I_ *"] + [p.name for p in c.inner[1:]])
        value = f"{self.codes_of(c.inner)} + {self.codes_of(params)}"
        body = lambda: f"{{ typedef {self.type(1)} type; static int id() {{ return {self.code()} + {value}; }} }};"
        if self.may("inner function outside", 0.5):
            self.tied(f"  {self.header(c.inner, True)}struct I {{ typedef I_ *type; static int id(); }};",
                      f"{self.header(params)}{self.header(c.inner)}int {own}::I<{names}>::id() {{ return {self.code()} + {value}; }}")
        else:
            self.add(f"  {self.header(c.inner, True)}struct I {body()}", True)
        if self.may("inner specialisation", 0.6):
            if self.inside[0] or self.may("inner specialisation inside", 0.5):
                self.add(f"  {self.header(c.inner)}struct I<{special}> {body()}", True)
            else:
                c.at_once.append((f"{self.header(params)}{self.header(c.inner)}struct {own}::I<{special}> {body()}", len(self.lines)))

    def pattern_of(self, param, params):
        """What a specialisation has in the parameter's place."""
        self.params = []
        if param.kind == "type":
            way = self.pick(["same", "type", "T *", "const T", "T &", "T[2]", "Box<T>", "T *const", "Row<T, 2>", "instance", "instance"]
                            + ["T (int)", "T A::*", "T (T)"] * self.is_plain)
            if way == "type":
                return self.type(1)
            if way == "instance" and self.classes:
                c = self.pick(self.classes)
                own = self.renamed(c.params)
                params += own
                return f"{c.own(own)} "
            name = self.name("S")
            params.append(Param("type", name, f"class {name}", f"Code<{name}>::is"))
            return name if way in ("same", "instance") else re.sub(r"\bT\b", name, way)
        if param.kind == "value" and self.may("given value", 0.6) and param.arguments:
            return self.pick(param.arguments)
        name = self.name("S")
        params.append(Param(param.kind, name, re.sub(rf"\b{param.name}\b", name, param.text), re.sub(rf"\b{param.name}\b", name, param.code),
                            param.arguments))
        return params[-1].use

    def add_specialisation(self, c):
        params = []
        args = ", ".join(self.pattern_of(p, params) for p in c.params)
        self.add(f"{self.inside[0]} template <{', '.join(p.text for p in params)}> struct K{c.number}<{args} >", True)
        first = len(self.lines)
        waiting = len(self.later)
        self.level = c.number
        self.add_body(c, params, f"<{args} >")
        self.add(self.inside[1])
        self.together[first] = set(range(first, len(self.lines) + 1))
        for i in range(waiting, len(self.later)):      # what is outside goes, too
            text, _ = self.later[i]
            self.add(text, True)
            self.together[first].add(len(self.lines))
            self.together.setdefault(self.later[i][1], set()).add(len(self.lines))
            self.together[len(self.lines)] = {self.later[i][1]}
        del self.later[waiting:]

    def add_operator(self, c):
        """Beside the class, or outside its namespace: then only its place tells who sees it."""
        self.level, self.objects = c.number, []
        self.params = params = self.renamed(c.params)
        inside, outside = self.pick([self.inside, ("", "")])
        other = self.pick(["int y", "const A &y", "bool y"])
        head, inner = self.header(params), f"const {c.own(params)} &x"
        self.add(f"{inside} {head}int operator{self.pick('+-*<')}({inner}, {other}) "
                 f"{{ return {self.code()} + {self.codes_of(params)} + {self.number(1)}; }} {outside}", True)

    # --- Functions ---

    def add_set(self, number):
        self.sets[number] = []
        for _ in range(self.random.randint(2, 5)):
            self.add_function(number)

    def add_function(self, number):
        self.level = number
        head, pattern = self.pick(self.patterns)
        if self.classes and self.may("pattern of a class", 0.3):
            c = self.pick(self.classes)
            params = self.renamed(c.params)
            head = ", ".join(p.text for p in params)
            form = self.pick(["", "const "]) + "{} " + self.pick(["", "&", "*"]) + "$"
            pattern = form.format(c.own(params))
            codes = self.codes_of(params)
        else:
            params = [Param("type", part.split()[1], part, "") for part in re.split(r", (?![^<]*>)", head) if re.fullmatch(r"class \w+", part)]
            codes = self.codes_of_header(head)
        self.params, self.objects = params, []
        result, more = "int", ""
        if params and self.may("condition", 0.2):
            result = f"typename If<({self.constant(2)}) % 2 == 0>::type"
        elif params and self.may("member type as a condition", 0.15):
            more = f", {self.type(1)} * = 0"
        body = f"return {self.code()} + {codes} + {self.number(1)};"
        name = f"f{number}"
        template = f"template <{head}> " if head else ""
        if self.may("defined later", 0.3):
            self.tied(f"{template}{result} {name}({self.variable(pattern, 'x')}{more});",
                      f"{template}{result} {name}({self.variable(pattern, 'x')}{more.replace(' = 0', '')}) {{ {body} }}")
        else:
            self.add(f"{template}{result} {name}({self.variable(pattern, 'x')}{more}) {{ {body} }}", True)
        if head and self.may("specialised function", 0.2):
            self.params = []
            if params and params[0].code:
                pattern = form.format(self.instance(c, 0))
            pattern = re.sub(r"\b[TR]\b", self.pick(["int", "char", "A"]), re.sub(r"\bN\b", "2", re.sub(r"\bQ\b", "Box", pattern)))
            self.add(f"template <> int {name}({self.variable(pattern, 'x')}) {{ return {self.code()}; }}", True)

    # --- Values ---

    def object(self, depth):
        classes = [c for c in self.classes if c.number < self.level]
        named = [v for v, c in self.objects]
        if named and self.may("named object", 0.6):
            return self.pick(named)
        return f"{self.instance(self.pick(classes), depth)}()" if classes else "3"

    def any(self, depth):
        if self.objects or self.level > 90:
            if self.may("simple value", 0.6):
                return self.pick(VALUES + POINTERS * self.is_plain)
        types = [p.name for p in self.params if p.kind == "type"]
        if types and self.may("value of a parameter", 0.6):
            return f"{self.pick(types)}()"
        return self.object(depth) if self.may("object", 0.6) else self.pick(["3", "'a'", "2.5f", "(int *)0", "A()"])

    def number(self, depth):
        """An int; only what has a smaller number may be called."""
        classes = [c for c in self.classes if c.number < self.level]
        sets = [n for n in self.sets if n < self.level]
        if depth <= 0 or not (classes or sets) or self.may("constant", 0.15):
            return self.constant(depth)
        if self.params and self.may("name declared again", 0.1):
            return self.pick(["seen(3)", "seen('a')", f"seen({self.any(0)})", f"weigh({self.any(0)})", f"weigh({self.any(0)})",
                              f"(a % {self.any(0)})"])
        way = self.pick(["call"] * 5 + ["id", "id", "member", "member", "member", "inner", "friend", "operator", "type", "given", "object"])
        c = self.pick(classes) if classes else None
        if c and c.names_classes and self.may("class named first", 0.15):
            way = "named first"
        if way == "call" and sets:
            return f"f{self.pick(sets)}({self.any(depth - 1)})"
        if way == "given" and sets:
            return f"f{self.pick(sets)}<{self.type(depth - 1)} >({self.any(depth - 1)})"
        if way == "type" or not c:
            return f"Code<{self.type(depth)} >::is"
        if way == "id":
            return f"{self.scope(c, depth - 1)}::id()"
        if way == "inner":
            within = "template " if self.params else ""
            own = c.inner or [Param("type", "I_", "class I_", "")]
            return f"{self.scope(c, depth - 1)}::{within}I<{self.arguments(own, depth - 1)}>::id()"
        if way == "friend":
            return f"{self.pick(['told', f'told{c.number}'])}({self.object(depth - 1)})"
        if way == "named first":
            own = self.instance(c, depth - 1)
            return self.pick([f"{c.name.replace('K', 'F')}::get<{own} >()", f"(int)sizeof(*{own}().other)"])
        if way == "operator":
            return f"({self.object(depth - 1)} {self.pick('+-*<')} {self.any(depth - 1)})"
        if way == "object":
            return f"(int){self.object(depth - 1)}"
        if self.is_plain and self.may("static member", 0.3):
            return f"{self.scope(c, depth - 1)}::{self.pick(['table[1]', 'made'])}"
        within = "template " if self.params else ""
        name = self.pick(["get", "get", "put", "pass", "pass", "up", f"{within}pass<{self.type(0)} >"])
        value = "" if name == "up" else self.any(depth - 1)
        return f"{self.object(depth - 1)}.{name}({value})"

    def add_use(self, number):
        """The same uses where types are known later."""
        self.params = params = self.parameters()
        self.objects = [(v, None) for v in ("k", "l")]
        name = f"use{number}"
        self.add(f"{self.header(params)}int {name}() {{\n  int r = 0; {LOCALS}")
        for v, _ in self.objects:
            self.add(f"  {self.instance(self.pick(self.classes), 1) if self.classes else 'A'} {v};", True)
        for _ in range(4):
            self.add(f"  r = (int)(r * 3u + (int)({self.number(2)}));", True)      # which may overflow
        self.add("  return r;\n}")
        return name, params


if __name__ == "__main__":
    generators.main(lambda run, seed, kind: random_objects.differences(run, seed, kind, Program), Program, ["kernel", "plain", "modern"])
