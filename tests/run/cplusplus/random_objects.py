#!/usr/bin/env python3
"""Random classes and all that C++ does with their objects: is it what clang++ and g++ do?

    random_objects.py BUILD/run 1-100 [KIND]...       what differs stays in $TMPDIR
    random_objects.py SEED kernel                                       prints one

kernel: C++ of 2003 on the host; modern: with C++11's && and closures; gpus: kernels on all GPU families;
plain, modern-plain: without OpenCL, and with virtual bases and functions, exceptions and pointers to functions.
memory, memory-gpus: how objects are made, copied and ended in memory full of other values; few ways to call or convert anything.

Classes get what they need by chance: bases, constructors, assignments, conversions, operators. Each function leaves a
number of its own in the object, so a result tells which one was called. Statements are written without asking whether
they are C++: those that clang++ or g++ refuses are left out, all others have to compile and to give the same.

Each choice has a name: `self.may("name", share)`. OFF="name,other name" in the environment leaves those out.
"""
import os
import pathlib
import re
import subprocess
import sys
import tempfile

import random_programs
from random_programs import generators

OFF = set(os.environ.get("OFF", "").split(","))

# Vectors are classes where there is no OpenCL. A number that fills one is worse than any other conversion. An object that
# does it has one conversion to a number that is the best. Whether one without a name is const isn't known: where that
# counts, the two compilers get different numbers, and nothing is compared.
PLAIN = """
#define global
#define local
#define VECTOR(t, a, b) t(a, b)
#define kernel extern "C"
struct int2 { int x, y; int2() { } int2(int a, int b) : x(a), y(b) { } };
struct float2 { float x, y; float2() { } float2(float a, float b) : x(a), y(b) { } };
static float number(int i) { return (float)i; }
static float number(unsigned i) { return (float)i; }
static float number(float f) { return f; }
static float number(bool b) { return b; }
#ifdef __clang__
enum { unknown = 1 };
#else
enum { unknown = 2 };
#endif
struct Filling {
  float x;
  template <class T> Filling(T &t) : x(number(t)) { }
  template <class T> Filling(const T &t) : x(number(t) == number(const_cast<T &>(t)) ? number(t) : unknown) { }
};
#define OPERATOR(o, sign, result) \\
  static int2 operator o(int2 a, int2 b) { return int2(sign(a.x o b.x), sign(a.y o b.y)); } \\
  static result operator o(float2 a, float2 b) { return result(sign(a.x o b.x), sign(a.y o b.y)); } \\
  static int2 operator o(int2 a, Filling b) { return a o int2((int)b.x, (int)b.x); } \\
  static int2 operator o(Filling a, int2 b) { return int2((int)a.x, (int)a.x) o b; } \\
  static result operator o(float2 a, Filling b) { return a o float2(b.x, b.x); } \\
  static result operator o(Filling a, float2 b) { return float2(a.x, a.x) o b; }
OPERATOR(+, +, float2) OPERATOR(-, +, float2) OPERATOR(<, -, int2) OPERATOR(==, -, int2) OPERATOR(&&, -, int2)
"""
JUDGES = """
#include <new>
#include <string.h>
#define FILLED(space, place, size) memset(place, 85, size)
#define END(type, p) p->~type()
""" + PLAIN
START = """
#ifndef VECTOR
#define VECTOR(t, a, b) ((t)(a, b))
#endif
static int total(int i) { return i; }
static int total(int2 v) { return v.x * 3 + v.y; }
static int total(float2 v) { return (int)v.x * 3 + (int)v.y; }
"""
MODERN = "template <class T> static T &&moved(T &t) { return static_cast<T &&>(t); }\n"
NUMBERS = ["int", "int", "float", "char", "unsigned"]
VECTORS = ["int2", "float2"]
NOT_IN_MEMORY = {"vector member", "any type", "any object", "conversion", "member operators", "functions"}
# Arrays in any memory. The two others know only one.
ARRAYS = """
#ifdef FILLED
void *operator new[](size_t, char *place, int) { return place; }
void operator delete[](void *) throw() { }
#else
void *operator new[](size_t, void *place, int) { return place; }
global void *operator new[](size_t, global char *place, int) { return place; }
local void *operator new[](size_t, local char *place, int) { return place; }
void operator delete[](void *) { }
void operator delete[](global void *) { }
void operator delete[](local void *) { }
#define END(type, p) delete p
#define FILLED(space, place, size) for (int j = 0; j < size; ++j) ((space char *)place)[j] = 85
#endif
"""
ROOM = 512                             # bytes for each object in global and local memory


def with_number(kinds):
    """A number fills a vector, which no class of the two others knows. So it has to find something better."""
    kinds = list(dict.fromkeys(kinds))
    return kinds + ["int"] * ("int" not in kinds and any(vector in kinds for vector in VECTORS))


def template_head(kind):
    return "template <class... T> " if "..." in kind else "template <class T> " if "T " in kind else ""


def odd_members(n):
    """Name of the choice, declaration, names of the members, how it is filled and read."""
    return [("anonymous union", f"union {{ int u{n}; char w{n}[2]; }}", (f"u{n}",), f"u{n} = k & 127;", f"u{n}"),
            ("array of arrays", f"short q{n}[2][3]", (f"q{n}",), f"q{n}[1][2] = k & 63; q{n}[0][1] = 5;", f"q{n}[1][2] + 3 * q{n}[0][1]"),
            ("pointer to member", f"int h{n}, C{n}::*p{n}", (f"h{n}", f"p{n}"), f"h{n} = k & 15; p{n} = k & 2 ? &C{n}::h{n} : 0;",
             f"(p{n} ? 3 + this->*p{n} : 1)")]


class Class:
    def __init__(self, number):
        self.number, self.name = number, f"C{number}"
        self.bases, self.members, self.arrays = [], [], []
        self.shared = []               # the bases that are virtual
        self.has_tables = False        # its memory means nothing before it's made
        self.moves = False             # an object that may lose its value, or be changed, is treated in another way
        self.copies_itself = False     # by functions whose references don't reach all memory

    def parts(self, shared=None):
        """All objects in this one; with `shared` those of virtual bases go there."""
        own, found = [self], {} if shared is None else shared
        for base in self.bases:
            if base not in self.shared:
                own += base.parts(found)
            elif base not in found:
                found[base] = []
                found[base] = base.parts(found)
        return own if shared is not None else own + sum(found.values(), [])

    def made_bases(self):
        """Those that its constructors make."""
        shared = {}
        self.parts(shared)
        return [*shared, *(base for base in self.bases if base not in self.shared)]

    def reachable_bases(self):
        return [base for base in self.bases if self.parts().count(base) == 1]


class Lines(generators.Choices):
    """A program that is made by chance, and some of whose lines may be left out."""
    judges = JUDGES
    compilers = random_programs.JUDGES
    buffers = [f"i32[{ROOM * 4}]:0"]                 # behind the results
    ways = [("host", "-O0"), ("host", "-O3")]        # where it runs, and how it is compiled
    items = 1                                        # work-items, in one group
    main = f"static long long memory[{ROOM * 2}]; test(out, (char *)memory);"

    def __init__(self, seed, kind):
        super().__init__(f"{seed}{kind}")
        self.off = OFF
        self.is_modern, self.is_plain = "modern" in kind, "plain" in kind
        self.options = "-Wf,--c++11 " * self.is_modern + "-Wf,--opencl=0 -Wf,--exceptions -Wf,--rtti " * self.is_plain
        self.lines, self.optional = [], set()     # optional: numbers of lines that may be left out
        self.together = {}                        # number of a line: those that mean nothing without it
        self.codes = self.results = 0

    def may(self, name, share=0.5):
        return self.random.random() < share and name not in self.off

    def code(self):
        self.codes += 1
        return self.codes * 7

    def add(self, text, is_optional=False):
        for line in text.split("\n"):
            if is_optional:
                self.optional.add(len(self.lines) + 1)
            self.lines.append(line)

    def text(self, without=()):
        return "\n".join("" if n in without else line for n, line in enumerate(self.lines, 1)) + "\n"


class Program(Lines):
    def __init__(self, seed, kind):
        # Objects with pointers have another size on GPUs, where the executor also tells of values that nobody gave: a
        # base that is there twice has some, for its functions can't be named.
        is_for_gpus = kind.endswith("gpus")
        kind = {"gpus": "kernel", "memory-gpus": "memory"}.get(kind, kind)
        super().__init__(seed, kind)
        self.is_memory, self.has_closures = kind == "memory", self.is_modern
        self.off = OFF | (NOT_IN_MEMORY if self.is_memory else set()) | ({"pointer to member", "base twice"} if is_for_gpus else set())
        self.classes, self.functions, self.uses_of_friends = [], [], []
        self.last = []                 # members that are defined behind all that calls them
        self.add((f"#ifndef VECTOR{PLAIN}#endif" if self.is_plain else "") + START +
                 (MODERN if self.is_modern else "") + (ARRAYS if self.is_memory else ""))
        for number in range(self.random.randint(3, 6)):
            self.add_class(Class(number))
        if "functions" not in self.off:
            for _ in range(self.random.randint(2, 4)):
                self.add_functions(self.name("f"))
            self.add_operators()
            for number in range(self.random.randint(1, 2)):
                self.add_class_with_friends(number)
        if self.is_memory:
            self.add_uncalled_functions()
        calls = []
        for number in range(self.random.randint(3, 5)):
            self.add_test(number)
            calls.append(f"  test{number}(out, g, l, {number + 3});")
        self.add(f"kernel void test(global int *out, global char *g) {{\n  local int room[{ROOM * 4}];\n"
                 "  local char *l = (local char *)room;\n" + "\n".join(calls) +
                 # Between their members, objects may leave anything.
                 f"\n  for (int i = 0; i < {ROOM * 4}; ++i) ((global int *)g)[i] = 0;\n}}")
        self.add("\n".join(self.last))

    # --- Classes ---

    def add_class(self, c):
        n, me = c.number, c.name
        for base in self.random.sample(self.classes, min(n, self.pick([0, 0, 1, 1, 2, 3]))):
            c.bases.append(base)
            c.shared += [base] * (self.is_plain and self.may("virtual base", 0.4))
            made = c.made_bases()
            if len(c.parts()) > 6 or len(set(made)) < len(made) or not self.may("base twice", 0.5) and len(set(c.parts())) < len(c.parts()):
                c.bases.pop()
                c.shared = [b for b in c.shared if b in c.bases]
        first, is_template = len(self.lines), self.may("class template", 0.2)
        self.add(f"struct {me}{' : ' * bool(c.bases)}{', '.join('virtual ' * (b in c.shared) + b.name for b in c.bases)} {{")
        is_virtual = self.is_plain and self.may("virtual function", 0.4)
        is_empty = self.may("empty class", 0.2)
        fields = [] if is_empty else [(self.pick(NUMBERS + VECTORS * self.may("vector member")), f"x{n}")]
        if self.may("array member", 0.2) and not is_empty:
            fields.append(("int", f"a{n}[2]"))
        if not is_empty:
            for o in self.random.sample(self.classes, min(n, self.pick([0, 0, 1, 2]))):
                if len(o.parts()) < 4:
                    c.members.append((o, self.name("m")))
            whole = [o for o in self.classes if o.has_default and len(o.parts()) < 3]
            if whole and self.may("array of objects", 0.3):
                c.arrays.append((self.pick(whole), self.name("m")))
        odd = [] if is_empty or not self.is_memory else [m for m in odd_members(n) if self.may(m[0], 0.15)]
        for kind, field in [*fields, *((o.name, m) for o, m in c.members)]:
            self.add(f"  {kind} {field};")
        for o, m in c.arrays:
            self.add(f"  {o.name} {m}[2];")
        for _, declaration, *_ in odd:
            self.add(f"  {declaration};")

        # Every object can be filled and read, however it was made.
        sets, reads = [value for *_, value, _ in odd], [value for *_, value in odd]
        for kind, field in fields:
            value = f"VECTOR({kind}, k & 63, {n})" if kind in VECTORS else "k & 127"
            sets.append(f"{field.replace('[2]', '[0]')} = {value};")
            reads.append(f"total({field})" if kind in VECTORS else f"(int){field.replace('[2]', '[0]')}")
            if "[" in field:
                sets.append(f"{field.replace('[2]', '[1]')} = k & 31;")
                reads.append(f"5 * {field.replace('[2]', '[1]')}")
        for i, base in enumerate(c.reachable_bases()):
            sets.append(f"{base.name}::set{base.number}(k + {i + 1});")
            reads.append(f"{i + 3} * {base.name}::sum{base.number}()")
        for i, (o, m) in enumerate(c.members):
            sets.append(f"{m}.set{o.number}(k + {i + 5});")
            reads.append(f"{i + 7} * {m}.sum{o.number}()")
        for o, m in c.arrays:
            sets.append(f"{m}[0].set{o.number}(k + 9); {m}[1].set{o.number}(k + 11);")
            reads.append(f"{m}[0].sum{o.number}() + 3 * {m}[1].sum{o.number}()")
        self.add(f"  void set{n}(int k) {{ {' '.join(sets)} }}")
        self.add(f"  int sum{n}() const {{ return ({' + '.join(reads) or '1'}) & 0xFFFF; }}")

        others = self.random.sample(self.classes, min(n, 2)) + c.bases
        types = ["int", "float", "int2", "float2"] + [f"const {o.name} &" for o in others] + [o.name for o in others]
        types += ["const T &"] * self.may("any type") + ["T &"] * self.may("any object")
        if self.is_modern:
            types += ["T &&"] * self.may("forwarded object", 0.2) + ["const T & ..."] * self.may("pack", 0.2)
        if self.is_memory:
            types = ["int"] * 3

        def head(text, kind):
            return f"  {template_head(kind)}{text}"

        # Constructors. A part without a default constructor gets a number.
        made = c.made_bases()
        parts = [(b, b.name) for b in made] + c.members
        needed = [f"{name}({i})" for i, (o, name) in enumerate(parts) if not o.has_default]
        start = f" : {', '.join(needed)}" if needed else ""
        c.has_default = not needed
        kinds = []
        if needed or self.may("constructor", 0.6):
            kinds = [k for k in self.random.sample(types, self.random.randint(0, 2)) if k not in ("int", "T &&")]
            if needed or self.may("constructor from int", 0.6):
                kinds.append("int")
            c.has_default = self.may("default constructor", 0.8) or "int" not in kinds
        if not kinds and c.has_default and self.is_memory and self.may("constructor from nothing", 0.3):
            kinds = ["int"]
        if kinds:
            if c.has_default and self.is_memory and self.may("parts from nothing", 0.6):
                self.add(f"  {me}(){self.parts_from_nothing(c, fields, odd)} {{ }}")
            elif c.has_default:
                self.add(f"  {me}(){start} {{ set{n}({self.code()}); }}")
            for kind in with_number(kinds):
                explicit = "explicit " if not set(kinds) & set(VECTORS) and self.may("explicit", 0.2) else ""
                # With "T &" it would copy, too, in a way that only the two others leave out.
                more = f", int b = {self.code()}" * (kind[:2] != "T " and kind[-1] != "." and self.may("default argument", 0.1))
                self.add(head(f"{explicit}{me}({kind} a{more}){start} {{ set{n}({self.taken(kind, 'a')}{' + b' * bool(more)}); }}", kind), kind != "int")
        # The two others move what nobody says how to copy, and to them that's better than any other reference.
        def needs_copy(kinds):
            return self.is_modern and any(kind[:7] == "const C" or kind == "T &&" for kind in kinds)

        for kind, share in [(f"const {me} &", 1 if needs_copy(kinds) else 0.4), (f"{me} &", 0.05),
                            (f"{me} &&", 0.4 * self.is_modern)]:
            if self.may("own copy", share):
                c.moves |= self.is_modern and "const" not in kind
                c.copies_itself = True
                self.has_closures &= kind != f"{me} &"         # those that nobody copies would have to move it
                if not kinds and c.has_default:
                    self.add(f"  {me}(){start} {{ set{n}({self.code()}); }}")
                    kinds = [kind]
                copied = [f"{name}({'o' if o in made else 'o.' + name})" for o, name in parts
                          if not o.has_default or o not in made or o in c.reachable_bases() and self.may("copy of base", 0.8)]
                self.add(f"  {me}({kind} o){' : ' * bool(copied)}{', '.join(copied)} {{ set{n}(o.sum{n}() + {self.code()}); "
                         f"{f'o.set{n}(0); ' if '&&' in kind else ''}}}", True)

        # Assignments
        kinds = with_number(self.random.sample(types, self.pick([0, 0, 1, 2, 3]) if self.may("assignment", 0.8) else 0))
        for kind in kinds:
            self.add(head(f"{me} &operator=({kind} a) {{ set{n}({self.taken(kind, 'a')}); return *this; }}", kind), True)
        for kind, share in [(f"const {me} &", 1 if needs_copy(kinds) else 0.3), (f"{me} &", 0.1),
                            (f"{me} &&", 0.3 * self.is_modern)]:
            if self.may("own assignment", share):
                c.moves |= self.is_modern and "const" not in kind
                c.copies_itself = True
                self.add(f"  {me} &operator=({kind} o) {{ set{n}(o.sum{n}() + {self.code()}); "
                         f"{f'o.set{n}(0); ' if '&&' in kind else ''}return *this; }}", True)
        # Classes have no moves by themselves, and those with a destructor get none from the others either.
        if self.may("destructor", 0.3) or any(o.moves for o, _ in parts + c.arrays):
            self.add(f"  ~{me}() {{ set{n}({self.code()}); }}")
        c.moves |= any(o.moves for o, _ in parts + c.arrays)
        c.copies_itself |= any(o.copies_itself for o, _ in parts + c.arrays)
        c.has_tables = is_virtual or bool(c.shared) or any(o.has_tables for o, _ in parts + c.arrays)

        # Conversions, operators and functions
        if self.may("conversion", 0.7):
            for kind in self.random.sample(["int", "float", "int2", "float2", "bool"] + [o.name for o in others if o not in c.parts()],
                                           self.pick([1, 1, 2])):
                value = {"int2": f"VECTOR(int2, sum{n}(), {n})", "float2": f"VECTOR(float2, sum{n}(), {n})"}.get(
                    kind, f"{kind}()" if kind[0] == "C" else f"({kind})(sum{n}() & {self.pick([15, 63, 127])})")
                body = f"{kind} r = {value}; r.set{kind[1:]}({self.code()}); return r;" if kind[0] == "C" else f"return {value};"
                explicit = "explicit " * (self.is_modern and self.may("explicit conversion", 0.2))
                self.add(f"  {explicit}operator {kind}(){self.pick([' const', ' const', ''])} {{ {body} }}", True)
        for o, m in c.members:
            if "conversion" not in self.off and self.may("conversion to reference", 0.15):
                self.add("  " + self.pick([f"operator {o.name} &() {{ return {m}; }}", f"operator const {o.name} &() const {{ return {m}; }}"]
                                          + [f"operator {o.name} &&() {{ return static_cast<{o.name} &&>({m}); }}"] * self.is_modern), True)
        for b in c.reachable_bases():
            if self.may("using", 0.15 * (not self.is_memory)):
                self.add(f"  using {b.name}::{self.pick(['operator=', 'operator=', 'get', 'operator()', 'operator==', 'operator+', 'operator+='])};", True)
        if "conversion" not in self.off and self.may("conversion to anything", 0.05):
            self.add("  template <class T> operator T *() const { return 0; }", True)
        own = [f"const {me} &", me] + [f"{me} &&"] * self.is_modern
        for operator in self.random.sample(["+", "-", "+=", "*=", "==", "<", "()", "[]", "&&", ",", "!", "++"], self.pick([1, 2, 3])):
            if "member operators" in self.off:
                break
            of_constants = self.pick([" const", " const", ""])
            for kind in with_number(self.random.sample(types + own * 2, self.pick([1, 1, 2]))):
                parameter, value = (kind, self.taken(kind, "a")) if operator not in ("!", "++") else ("", "3")
                parameter = parameter and parameter + " a"
                if operator in ("+=", "*=", "++"):
                    self.add(head(f"{me} &operator{operator}({parameter}) {{ set{n}(sum{n}() + {value}); return *this; }}", parameter), True)
                else:
                    self.add(head(f"int operator{operator}({parameter}){of_constants} {{ return sum{n}() + {value}; }}", parameter), True)
            if operator in ("+", "==", "<", "&&") and self.may("friend beside member", 0.4):
                self.add(f"  friend int operator{operator}(int a, const {me} &b) {{ return a + 3 * b.sum{n}() + {self.code()}; }}", True)
        self.add(f"  {'virtual ' * is_virtual}int get() {{ return sum{n}() + {self.code()}; }}")
        body, place = f"(int k) {{ set{n}(sum{n}() + k); return *this; }}", self.pick(["inside", "behind", "last"])
        self.add(f"  {me} &plus{n}{body if place == 'inside' else '(int k);'}")
        if self.may("const function"):
            self.add(f"  int get() const {{ return sum{n}() + {self.code()}; }}")
        if self.may("static cast of this", 0.4) and c.reachable_bases():
            b = self.pick(c.reachable_bases())
            cast = self.pick([f"static_cast<{b.name} *>(this)", f"(({b.name} *)this)"])
            self.add(f"  int up() {{ return {cast}->sum{b.number}() + {self.code()}; }}", True)
        self.add("};")
        of_all, whole = "", me
        if is_template:                # of whose objects this class has one kind
            kind = fields[0][0] if fields else "int"
            of_all, whole = "template <class Q> ", f"{me}_<Q>"
            self.lines[first:] = [re.sub(rf"\b{me}\b", f"{me}_", line).replace(f"  {kind} x{n};", f"  Q x{n};") for line in self.lines[first:]]
            self.lines[first] = of_all + self.lines[first]
            self.add(f"typedef {me}_<{kind}> {me};")
        if place != "inside":
            (self.add if place == "behind" else self.last.append)(f"{of_all}{whole} &{whole}::plus{n}{body}")
        self.add(f"static int total(const {me} &o) {{ return o.sum{n}(); }}")
        self.add(f"static const {me} &const{n}(const {me} &o) {{ return o; }}")
        self.add(f"static int asked{n}({me} &o) {{ return o.get(); }}")
        self.add(f"static {me} make{n}(int a) {{ {me} r{'' if c.has_default else '(a)'}; r.set{n}(a); return r; }}", True)
        self.classes.append(c)

    def taken(self, kind, name):
        """The number that a function makes of its argument."""
        kind = kind.replace("const ", "").rstrip(" &.")
        if kind == "T":
            return str(self.code())
        if kind[-1] == "*":
            return (f"({name} ? {name}->sum{kind[1:-2]}() : 9)" if kind[0] == "C" else "3") + f" + {self.code()}"
        return (f"{name}.sum{kind[1:]}()" if kind[0] == "C" else f"total({name})" if kind in VECTORS else f"(int){name}") + f" + {self.code()}"

    def parts_from_nothing(self, c, fields, odd):
        parts = [f"{base.name}({'' if base.has_default else '5'})" for base in c.bases]
        parts += [f"{field.split('[')[0]}()" for _, field in fields] + [f"{name}()" for _, _, names, *_ in odd for name in names]
        parts += [f"{m}({'' if o.has_default else '6'})" for o, m in c.members] + [f"{m}()" for _, m in c.arrays]
        return f" : {', '.join(parts)}" if parts else ""

    # --- Friends, whose parameters may have types that the class keeps to itself ---

    def add_class_with_friends(self, number):
        me, code = f"K{number}", self.code
        maker, reader = f"Maker{number}", f"Reader{number}"
        self.add(f"template <class T> struct {maker} {{\n  int n;\n"
                 f"  {maker}(T *t, int k) : n(t->secret + k) {{ t->secret = {code()}; }}\n"
                 f"  {maker}(int k) : n(k) {{ }}\n"
                 f"  int read(const T &t, int k = T(5).secret) const {{ return t.secret * 2 + k + n; }}\n"
                 f"  template <class U> static int count(T t, U u) {{ return t.secret + (int)u; }}\n}};\n"
                 f"struct {reader} {{ int read(int) const; static int sum(int, int); template <class T> int all(T t) const {{ return T(7).secret + t.secret; }} }};")
        a = self.pick(["n", "3", f"n + {code()}"])
        # The declaration in the class, what is defined behind it, and a use.
        friends = [
            (f"friend {maker}<{me}>::{maker}({me} *, int);", "", f"{maker}<{me}>(&k, {a}).n + k.tell()"),
            (f"friend int {maker}<{me}>::read(const {me} &, int) const;", "", f"{maker}<{me}>(2).read(k{self.pick(['', ', 4'])})"),
            (f"friend struct {maker}<{me}>;", "", f"{maker}<{me}>::count(k, 2.5f)"),
            (f"template <class T> friend struct {maker};", "", f"{maker}<{me}>(&k, 1).read(k)"),
            (f"friend int {reader}::read(int) const;", f"int {reader}::read({me}::Key key) const {{ return {me}(key).secret + {code()}; }}",
             f"{reader}().read({a})"),
            (f"friend int {reader}::sum(int, int);", f"int {reader}::sum({me}::Key a, {me}::Key b) {{ return {me}::Part(a).p + b; }}",
             f"{reader}::sum({a}, 2)"),
            (f"friend struct {reader};", "", f"{reader}().all(k)"),
            (f"template <class T> friend Key turn{number}(Key);",
             f"template <class T> {me}::Key turn{number}({me}::Key k) {{ {me}::Part p(k); return p.p + (int)T(2.5f); }}",
             f"turn{number}<{self.pick(['int', 'float'])}>({a})"),
            (f"friend int open{number}(const {me} &, Key, Part);",
             f"int open{number}(const {me} &k, {me}::Key a, {me}::Part p) {{ return k.secret + a * p.p; }}", f"open{number}(k, {a}, 4)"),
            (f"friend int peek{number}(const {me} &k, Part p) {{ Key a = p.p; return k.secret - a; }}", "", f"peek{number}(k, {a})"),
        ]
        chosen = self.random.sample(friends, self.random.randint(2, 5))
        self.add(f"class {me} {{\n  int secret;\n  typedef int Key;\n  struct Part {{ int p; Part(int i) : p(i + {code()}) {{ }} }};\n"
                 f"  {me}(int s) : secret(s) {{ }}")
        for declaration, _, _ in chosen:
            self.add(f"  {declaration}")
        self.add(f"public:\n  static {me} make(int s) {{ return {me}(s); }}\n  int tell() const {{ return secret; }}\n}};")
        for _, definition, use in chosen:
            self.add(definition)
            self.uses_of_friends.append((me, use))

    # --- Functions outside classes ---

    def add_uncalled_functions(self):
        """What they need of a member function may stay without a use."""
        for memory in ("global ", "local ", ""):
            for c in self.classes:
                if self.may("uncalled function", 0.4):
                    n = c.number
                    bodies = ["return p->get();", f"END({c.name}, p); return 1;", f"p->set{n}(3); return p->sum{n}();"]
                    if not (memory and c.copies_itself):
                        bodies.append(f"{c.name} t(*p); *p = t; return t.sum{n}();")
                    body = self.pick(bodies)
                    self.add(f"inline int {self.name('uncalled')}({memory}{c.name} *p) {{ {body} }}", True)

    def parameter_types(self):
        types = ["int", "float", "int2", "float2", "long", "bool", "const T &", "T &", "const int &"] + ["T &&", "T ..."] * self.is_modern
        for c in self.classes:
            types += [c.name, f"const {c.name} &", f"{c.name} &"] + [f"{c.name} &&"] * self.is_modern
            types += [f"{c.name} *", f"const {c.name} *"] * self.may("pointer", 0.3)
        return types + ["const void *"]

    def add_functions(self, name):
        for kind in with_number(self.random.sample(self.parameter_types(), self.random.randint(2, 5))):
            body = "= delete;" if self.is_modern and self.may("deleted function", 0.1) else f"{{ return {self.taken(kind.replace('&&', '&'), 'a')}; }}"
            self.add(f"{template_head(kind)}static int {name}({kind} a) {body}", True)
        if self.is_modern:
            self.add(f"template <class... T> static int {name}p(T &&... a) {{ return {name}(static_cast<T &&>(a)...); }}")
        self.functions.append(name)

    def add_operators(self):
        self.free_operators = self.random.sample(["+", "-", "==", "<", "&&", "+="], self.random.randint(0, 3))
        for operator in self.free_operators * 2:
            left = self.pick([k for k in self.parameter_types() if "C" in k and "*" not in k])
            right = self.pick([k for k in self.parameter_types() if "T" not in k])
            for kind in with_number([right]):
                self.add(f"static int operator{operator}({left} a, {kind} b) "
                         f"{{ return {self.taken(left.replace('&&', '&'), 'a')} * 3 + {self.taken(kind.replace('&&', '&'), 'b')}; }}", True)

    # --- Values ---

    def object(self, c, depth=1):
        n, named = c.number, [v for v, t in self.variables if t is c]
        ways = [f"make{n}({self.random.randint(1, 50)})", f"{c.name}({self.any(depth - 1)})"]
        ways += named * 2
        if named:
            v = self.pick(named)
            ways += [f"const{n}({v})"]
            if self.is_modern:
                ways += [f"moved({v})", f"moved({v})"]
            if depth > 0:
                ways.append(f"(n & {self.pick([1, 2, 4])} ? {v} : {self.object(c, depth - 1)})")
        return self.pick(ways)

    def any(self, depth=1):
        if depth < 0 or self.may("number", 0.2):
            return self.pick(["n", "3", "2.5f", "'a'", "i2", "f2", "true"])
        c = self.pick(self.classes)
        if self.is_plain and self.may("pointer", 0.05):      # others fill no vectors with them
            return f"&v{c.number}"
        if depth > 0:
            if self.may("vector literal", 0.1):
                return f"VECTOR({self.pick(VECTORS)}, {self.any(depth - 1)}, {self.any(depth - 1)})"
            if self.is_plain and self.may("choice", 0.08):          # others have vectors to choose from
                return f"(n & {self.pick([1, 2, 4])} ? {self.any(depth - 1)} : {self.any(depth - 1)})"
            if self.may("operator", 0.2):
                operator = self.pick(["+", "-", "==", "<", "&&", ","])
                left = self.object(c) if operator in self.free_operators else self.any(depth - 1)
                return f"({left} {operator} {self.any(depth - 1)})"
            if self.may("call", 0.2):
                if self.is_modern and self.may("pack's call", 0.3):
                    return f"{self.pick(self.functions)}{self.pick(['', 'p'])}({self.any(depth - 1)}, {self.any(depth - 1)})"
                return f"{self.pick(self.functions)}{self.pick(['', 'p' * self.is_modern])}({self.any(depth - 1)})"
        return self.object(c, depth)

    def place(self, c):
        """An object with a name, in any memory."""
        named = [v for v, t in self.variables if t is c] + [v for v, t in self.others if t is c] * 2
        return self.pick(named) if named else None

    # --- Statements ---

    def add_test(self, number):
        self.variables, self.others = [], []
        self.add(f"static void test{number}(global int *out, global char *g, local char *l, int n) {{")
        self.add(f"  int2 i2 = VECTOR(int2, n, 3); float2 f2 = VECTOR(float2, 2, n); int i = 0;")
        if self.is_memory:
            self.add(f"  int2 mine[{ROOM // 8}];")
        for i, c in enumerate(self.classes):
            v = f"v{c.number}"
            self.add(f"  {c.name} {v}{'' if c.has_default else '(n)'}; {v}.set{c.number}({10 * i + number});")
            self.variables.append((v, c))
            for memory in ("global", "local"):
                if not c.has_tables and self.may(memory, 0.4):
                    p = f"{memory[0]}{c.number}"
                    self.add(f"  {memory} {c.name} *{p} = ({memory} {c.name} *)({memory[0]} + {ROOM * i}); "
                             f"{p}->set{c.number}({10 * i + number + 50});")
                    self.others.append((f"(*{p})", c))
        for _ in range(self.random.randint(24, 40)):
            statement = self.statement()
            self.add(f"  out[{self.results}] = 0; {statement}".replace("RESULT", f"out[{self.results}]"), True)
            self.results += 1
        self.add("}")

    def memory_statement(self):
        c = self.pick(self.classes)
        n, me, v = c.number, c.name, self.name("t")
        place = f"v{n}" if c.copies_itself else self.place(c)
        value = "" if c.has_default else self.pick(["n", "4"])
        memory, raw = self.pick([("global ", f"g + {8 * ROOM}"), ("local ", f"l + {8 * ROOM}"), ("", "mine")])
        fresh = f"FILLED({memory.strip()}, {raw}, {ROOM - 16}); "
        way = self.pick(["loop", "loop", "new", "new", "array", "braces", "whole", "whole", "part", "part", "slice", "temporary"])
        if way == "loop":                # the second time its memory is that of the first
            form = self.pick([f"{me} {v} = {me}({value});", f"{me} {v}(({me}({value})));"])
            return f"for (int j = 0; j < 2; ++j) {{ {form} RESULT += {v}.sum{n}(); {v}.set{n}(77); }}"
        if way == "new":
            end = self.pick(["", f" END({me}, {v}); RESULT += 3 * {v}->sum{n}();"]) if self.may("end", 0.5) else ""
            return (f"if (sizeof({me}) <= {ROOM - 16}) {{ {fresh}{memory}{me} *{v} = new ({raw}) {me}({value}); "
                    f"RESULT = {v}->sum{n}();{end} }}")
        if way == "array" and c.has_default:
            count = self.random.randint(1, 3)
            return (f"if ({count} * sizeof({me}) <= {ROOM - 32}) {{ {fresh}{memory}{me} *{v} = new ({raw}, 1) {me}[{count}](); "
                    f"RESULT = {v}[0].sum{n}() + 5 * {v}[{count - 1}].sum{n}(); {self.pick(['', f'delete[] {v}; '])}}}")
        if way == "braces" and c.has_default:
            return f"for (int j = 0; j < 2; ++j) {{ {me} {v}[3] = {{}}; RESULT += {v}[0].sum{n}() + 3 * {v}[2].sum{n}(); {v}[2].set{n}(9); }}"
        if way == "part" and c.reachable_bases():
            b = self.pick(c.reachable_bases())
            space = {"(*g": "global ", "(*l": "local "}.get(place[:3], "")
            return f"static_cast<{space}{b.name} &>({place}) = {self.value_of(b)}; RESULT = {place}.sum{n}();"
        if way == "slice" and c.reachable_bases():
            b = self.pick(c.reachable_bases())
            return f"{b.name} {v}({place}); RESULT = {v}.sum{b.number}();"
        if way == "temporary":
            return f"RESULT = {me}({value}).sum{n}() + {self.value_of(c)}.get();"
        other = f"v{n}" if c.copies_itself else self.place(c)
        return self.pick([f"{place} = {self.value_of(c)}; RESULT = {place}.sum{n}();", f"{place} = {other}; RESULT = {place}.sum{n}();",
                          f"{me} {v} = {place}; RESULT = {v}.sum{n}(); {place} = {v}; RESULT += 3 * {place}.sum{n}();"])

    def value_of(self, c):
        ways = [f"make{c.number}({self.random.randint(1, 50)})", f"{c.name}({'' if c.has_default else 'n'})"]
        return self.pick(ways + [f"const{c.number}({v})" for v, t in self.variables if t is c])

    def statement(self):
        if self.is_memory:
            return self.memory_statement()
        c = self.pick(self.classes)
        n, v = c.number, self.name("t")
        place = self.place(c)
        operators = ["+", "-", "==", "<", "&&", "+=", "*="]
        if place[0] == "(":            # references don't reach it
            operators = [o for o in operators if o not in self.free_operators]
        way = self.pick(["made", "made", "made", "reference", "assigned", "assigned", "assigned", "changed", "call", "call", "operator",
                         "number", "member", "chain", "vector", "condition", "condition", "friend"] + ["closure", "closure", "closure"] * self.has_closures +
                        ["asked", "down", "thrown", "thrown", "pointer to function"] * self.is_plain)
        b = self.pick(c.parts())       # one that may be there twice
        if way == "closure":           # const objects in it, unless it may change them
            kept = self.pick(["=", "&", "=", f"v{n}", f"=, &v{n}", f"&, v{n}"])
            body = self.pick([f"return v{n}.get();", f"return v{n}.sum{n}();", f"{c.name} t = {self.any(1)}; return t.sum{n}();", f"return {self.any(2)};",
                              f"return {self.pick(self.functions)}(v{n});", f"v{n} = {self.any(1)}; return v{n}.get();"])
            called = self.pick([f"RESULT = {v}();", f"RESULT = {v}() + 3 * {v}();", f"auto {v}c = {v}; {v}c(); RESULT = {v}();"])
            return f"{{ auto {v} = [{kept}](){self.pick(['', ' mutable'])} {self.pick(['', '-> int '])}{{ {body} }}; {called} }}"
        if way == "asked":
            return f"RESULT = asked{b.number}(v{n});"
        if way == "down":
            cast = self.pick([f"static_cast<{c.name} &>({v}).sum{n}()", f"dynamic_cast<{c.name} &>({v}).sum{n}()", f"dynamic_cast<{c.name} *>(&{v}) == &v{n}",
                              f"(dynamic_cast<{self.pick(self.classes).name} *>(&{v}) != 0)"])
            return f"{{ {b.name} &{v} = v{n}; RESULT = {cast}; }}"
        if way == "thrown":
            caught = [self.pick([b, *self.classes]) for _ in range(2)]
            handlers = "".join(f" catch ({self.pick(['{}', '{} &', 'const {} &']).format(o.name)} e) {{ RESULT = e.sum{o.number}() + {i}; }}"
                               for i, o in enumerate(caught))
            return f"try {{ throw {self.pick([f'v{n}', self.any(2)])}; }}{handlers} catch (...) {{ RESULT = 5; }}"
        if way == "pointer to function":
            kind, function = self.pick([("int ({}::*{})()", "get"), ("int ({}::*{})() const", "get"), ("int ({}::*{})() const", f"sum{b.number}")])
            return f"{{ {kind.format(self.pick([c, b]).name, v)} = &{b.name}::{function}; RESULT = (v{n}.*{v})(); }}"
        if way == "friend" and self.uses_of_friends:
            kind, use = self.pick(self.uses_of_friends)
            return f"{kind} k = {kind}::make({self.random.randint(1, 50)}); RESULT = {use};".join("{}")
        if way == "made":
            value = self.pick([self.any(2), self.object(c)])
            form = self.pick([f"{c.name} {v} = {value};", f"{c.name} {v}(({value}));", f"{c.name} {v} = {c.name}({value});"])
            return f"{form} RESULT = {v}.sum{n}();"
        if way == "reference":
            return f"const {c.name} &{v} = {self.any(2)}; RESULT = {v}.sum{n}();"
        if way == "assigned":
            return f"{place} = {self.pick([self.any(2), self.object(c)])}; RESULT = {place}.sum{n}();"
        if way == "changed":
            return f"{place} {self.pick(operators[-2:])} {self.any(2)}; RESULT = {place}.sum{n}();"
        if way == "call":
            return f"RESULT = {self.pick(self.functions)}({self.any(2)});"
        if way == "operator":
            return f"RESULT = (int)({place} {self.pick(operators)} {self.any(1)});"
        if way == "number":
            kind = self.pick(["int", "float", "bool"])
            return f"{kind} {v} = {self.pick([place, self.any(2)])}; RESULT = (int){v};"
        if way == "vector":
            kind = self.pick(VECTORS)
            if self.may("vector literal", 0.7):
                element = lambda: self.pick([self.any(1), self.any(1), place, f"{place}.get()"])
                return f"RESULT = total(VECTOR({kind}, {element()}, {element()}));"
            return f"{kind} {v} = {self.pick([place, self.any(2)])}; RESULT = total({v});"
        if way == "chain":
            return f"RESULT = {place}.plus{n}(n).plus{n}({self.random.randint(1, 9)}).sum{n}();"
        if way == "condition":
            value, kinds = self.pick([(place, []), (self.any(2), [c.name])])       # references don't reach each place
            kind = self.pick(["int", "float", "bool", *kinds])
            return self.pick([f"RESULT = {value} ? 1 : 2;", f"switch ({value}) {{ case 1: RESULT = 5; break; default: RESULT = 6; }}",
                              f"if ({kind} {v} = {value}) RESULT = 7;", f"int {v}[4] = {{ 3, 4, 5, 6 }}; RESULT = {v}[{value} & 3];"])
        return f"RESULT = {self.pick([place, self.object(c)])}.{self.pick(['get()', 'get()', 'up()', f'operator()({self.any(1)})'])};"


def refused(compiler, program, path, without):
    """The lines that a compiler refuses. Null: one of them has to stay."""
    path.write_text(program.text(without))
    done = subprocess.run([*compiler, "-fsyntax-only", "-include", str(path.with_suffix(".h")), str(path)], capture_output=True, text=True)
    lines = set()
    asked = None                       # g++ says first for which line it makes a template's function
    waits = False
    for file, number, kind, text in re.findall(r"\.(cl|h):(\d+):\d+: +(?:(?:fatal |internal compiler )?(error|note|warning): )?(.*)", done.stderr):
        number = int(number) if file == "cl" else 0
        if kind == "error":
            place = number if number in program.optional else asked
            waits = place is None
            lines |= {place} - {None}
            asked = None
        elif re.search("required (from )?here|requested here|required from|argument used here|in expansion of|expanded from", text) and number in program.optional:
            if waits:
                lines.add(number)
                waits = False
            elif not kind:
                asked = number
    lines |= {int(number) for number in re.findall(r"\.cl:(\d+):\d+: current parser token", done.stderr)}    # clang++ crashes
    if done.returncode and not lines:
        return None, done.stderr
    return lines, done.stderr


def leave_out(program, path, compilers):
    """Leaves out all lines that one of the compilers refuses."""
    path.with_suffix(".h").write_text(program.judges)
    without = set()
    agreed = 0
    for turn in range(40):
        lines, text = refused(compilers[turn % len(compilers)], program, path, without)
        if lines is None:
            return None, text
        without |= lines.union(*(program.together.get(line, ()) for line in lines))
        agreed = 0 if lines else agreed + 1
        if agreed == len(compilers):
            return without, ""
    return None, "too many errors"


def differences_from(judges, run, program, path, ways):
    dialect = "-std=gnu++11" if program.is_modern else "-std=gnu++98"
    without, text = leave_out(program, path, [
        [name, dialect, "-x", "c++", "-w", "-fmax-errors=0" if name == "g++" else "-ferror-limit=0"] for name in judges])
    if without is None:
        return [f"{path}: no program of C++: {text[:1000]}"]
    path.write_text(program.text(without))
    judged = [random_programs.outside(compiler, path, dialect, program.results, program.main, program.judges)
              for compiler in judges]
    results = [values for values, _ in judged if values is not None]       # some take what they can't build
    if not results:
        return [f"{path}: no program of C++: {''.join(text[:600] for _, text in judged)}"]
    messages = []
    for target, level in ways:
        items = f" -g {program.items} -l {program.items}" * (program.items > 1)
        found, text = (
            random_programs.as_text(run, path, program.options, level, 1, program.results) if target == "C text" else
            random_programs.here(run + items, path, program.options + level, program.results, target, program.buffers))
        messages += random_programs.compare(path, results, found, text, f"{target} {level}")
    return messages


def differences(run, seed, kind, make=Program):
    path = pathlib.Path(tempfile.gettempdir(), f"{pathlib.Path(sys.argv[0]).stem}_{seed}_{kind}_{os.getpid()}.cl")
    program = make(seed, kind)
    ways = [("gpus", "")] if kind.endswith("gpus") else program.ways
    for count in range(1, len(program.compilers) + 1):       # clang++ is slow: it's asked where something differs from g++
        messages = differences_from(program.compilers[-count:], run, program, path, ways)
        if not messages:
            path.unlink()
            path.with_suffix(".h").unlink()
            break
    return messages


if __name__ == "__main__":
    generators.main(differences, Program, ["kernel", "modern"])
