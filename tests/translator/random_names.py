#!/usr/bin/env python3
"""SPIR's names for functions of C++: are they those that clang++ gives?

    random_names.py BUILD/ir 1-100        what differs
    random_names.py SEED                  prints one program

A program defines functions of all kinds, in scopes of all kinds, and calls what templates make. Address spaces of
pointers are the one thing that SPIR's names add: without them, both compilers must define the same names.
"""
import pathlib
import re
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402

START = """
template <class T> T &any();
template <class T> struct Same { typedef T type; enum { size = 3 }; template <class U> struct With { typedef U type; }; };
template <class T, int n> struct Array { T value[n]; };
template <int n> struct Number { };
template <template <class> class T> struct Uses { };
enum Colour { red, green };
struct Plain { int x; int y; int get(int); struct Inner { int z; }; enum Kind { one, two }; };
namespace N {
enum Colour { red, green };
struct Plain { int x; int get(int); struct Inner { int z; }; enum Kind { one, two }; };
template <class T> struct Box { T value; struct Inner { T z; }; template <class U> struct Other { U u; }; };
namespace M { struct Plain { int x; struct Inner { int z; }; enum Kind { one, two }; }; template <class T, class U> struct Pair { T t; U u; }; }
}
namespace std {
template <class C> struct char_traits { };
template <class T> struct allocator { };
template <class C, class T = char_traits<C>, class A = allocator<C> > struct basic_string { C *text; };
typedef basic_string<char> string;
}
"""
MODERN = """
template <class... T> struct List { };
enum class Scoped { red, green };
template <class T, class U> T plus(T, U);
namespace N { int known(int); }
struct Has { int y; Has *p; int get(); template <class T> T as(int); };
"""
SCALARS = ["int", "unsigned", "char", "signed char", "unsigned char", "short", "unsigned short", "long", "unsigned long",
           "float", "bool"]
CLASSES = ["Plain", "Plain::Inner", "Colour", "Plain::Kind", "N::Plain", "N::Plain::Inner", "N::Colour", "N::M::Plain", "std::string",
           "std::basic_string<signed char>", "_Complex float"]
BINARY = ["+", "-", "*", "/", "%", "^", "&", "|", "<", ">", "<<", ">>", "==", "!=", "<=", ">=", "&&", "||", ",", "+=", "-=",
          "*=", "/=", "%=", "^=", "&=", "|=", "<<=", ">>="]
UNARY = ["+", "-", "*", "&", "~", "!", "++", "--"]


class Program(generators.Choices):
    def __init__(self, seed):
        super().__init__(seed)
        self.is_modern = self.chance(0.4)
        self.lines = [START + MODERN * self.is_modern]
        for _ in range(self.random.randint(15, 30)):
            self.pick([self.function, self.function, self.member_functions, self.function_template, self.function_template,
                       self.function_template, self.class_template, self.local_class] + ([self.modern_template] * 3 + [self.default_closures]) * self.is_modern)()

    def name(self, start):
        self.names += 1
        return self.pick([f"{start}{self.names}", f"{start * 4}{self.names}"])

    # --- Types; `parameters`: of a template, by kind ---

    def number(self):
        return self.pick(["3", "7", "1", "12"])

    def type(self, depth=2, parameters=(), whole=False):
        """whole: one that can be a member, an element or an argument."""
        own = [p for p, kind in parameters if kind == "class"]
        if own and self.chance(0.5):
            return self.pick(own)
        if depth == 0 or self.chance(0.4):
            return self.pick(SCALARS + CLASSES * 2)
        inner = lambda: self.type(depth - 1, parameters, True)
        flat = lambda: self.type(0, parameters)            # what can stand in front of "(*)"
        values = [p for p, kind in parameters if kind == "int"]
        value = self.pick(values) if values and self.chance(0.7) else self.number()
        ways = [f"N::Box<{inner()} >", f"N::M::Pair<{inner()}, {inner()} >", f"Array<{inner()}, {value}>", f"Number<{value}>",
                f"Same<{inner()} >", f"Uses<{self.pick(['Same', 'N::Box'])}>", f"{flat()} *", f"const {flat()} *",
                f"{flat()} *const *", f"{flat()} (*)({inner()})", f"{flat()} Plain::*", f"{flat()} (N::Plain::*)({inner()})",
                f"{flat()} (N::Plain::*)() const", f"volatile {flat()} *"]
        if self.is_modern:
            ways += [f"List<{', '.join(inner() for _ in range(self.random.randint(0, 3)))}>", "Scoped"]
        if not whole:
            ways += [f"{flat()} &", f"const {flat()} &", f"{flat()} (&)[{value}]"]
        return self.pick(ways)

    def types(self, most=4, parameters=()):
        return [self.type(2, parameters) for _ in range(self.random.randint(0, most))]

    def add(self, text, scope=None):
        """In some namespace, which is returned."""
        scope = self.pick(["", "", "N", "N::M", "K", "std"]) if scope is None else scope
        names = [name for name in scope.split("::") if name]
        self.lines.append("".join(f"namespace {name} {{ " for name in names) + text + " }" * len(names))
        return scope

    # --- What is declared ---

    def function(self):
        ellipsis = []
        self.add(f"{self.pick(['void', 'int'])} {self.name('f')}({', '.join(self.types() + ellipsis)}) {{ for (;;); }}")

    def operators(self, of, is_member):
        """Some, each once."""
        found = []
        for sign in self.random.sample(BINARY, 3):
            found.append((f"int operator{sign}", [self.type()] if is_member else [of, self.type()]))
        for sign in self.random.sample(UNARY, 2):
            found.append((f"int operator{sign}", [] if is_member else [of]))
        if is_member:
            found += [("int operator()", self.types()), ("int operator[]", [self.type()]), (f"int operator=", [self.pick(SCALARS)]),
                      (f"int operator++", ["int"])]
        return found

    def member_functions(self):
        name = self.name("C")
        members = [(f"int {self.name('m')}", self.types()) for _ in range(3)] + self.operators(name, True)
        conversions = {self.pick(SCALARS[:3] + ["Plain", "Colour"]) for _ in range(2)}
        members += [(f"operator {t}", []) for t in sorted(conversions)]
        members += [(name, ["int"] * i) for i in (0, 2)] + [(f"~{name}", [])]
        inside, outside = [], []
        for declared, types in members:
            may_be_const = not declared.startswith(("~", name))
            is_const = " const" if may_be_const and self.chance(0.3) else ""
            static = "static " if may_be_const and " operator" not in " " + declared and self.chance(0.3) and not is_const else ""
            inside.append(f"  {static}{declared}({', '.join(types)}){is_const};")
            result, own = declared.rsplit(" ", 1) if declared.startswith("int ") else ("", declared)
            if declared.startswith("int operator"):
                result, own = "int", declared[4:]
            outside.append(f"{result} {name}::{own}({', '.join(types)}){is_const} {{ for (;;); }}")
        self.add(f"struct {name} {{\n" + "\n".join(inside) + "\n};\n" + "\n".join(outside))

    def local_class(self):
        name = self.name("f")
        scope = self.add(f"inline int {name}(int x) {{ struct L {{ int g(int y) {{ return y; }} struct I {{ int h() {{ return 1; }} }}; }} l; "
                 f"L::I i; {{ struct L {{ int g(int y) {{ return y + 1; }} }} l; x += l.g(x); }} return l.g(x) + i.h(); }}")
        self.call(f"{name}(1)", scope)

    def default_closures(self):
        """Functions that stand in what other functions take without an argument."""
        closure = lambda: f"[]({self.pick(['int', 'char'])} x) -> int {{ for (;;); }}(3)"
        name = self.name("C")
        given = ", ".join(f"int = {' + '.join(closure() for _ in range(self.random.randint(1, 3)))}"
                          for _ in range(self.random.randint(1, 3)))
        self.call(f"any<{name}>().m()", self.add(f"struct {name} {{ int m({given}) {{ for (;;); }} }};"))

    def parameters(self):
        kinds = self.random.choices(["class", "int"], [3, 1], k=self.random.randint(1, 3))
        return [(f"{'T' if kind == 'class' else 'n'}{i}", kind) for i, kind in enumerate(kinds)]

    def arguments(self, parameters):
        return {p: self.type(1, (), True) if kind == "class" else self.number() for p, kind in parameters}

    def dependent(self, parameters):
        """A type that a template's text alone tells."""
        t = self.pick([p for p, kind in parameters if kind == "class"] or ["int"])
        n = self.pick([p for p, kind in parameters if kind == "int"] or [f"int(sizeof({t}))"])
        m = self.pick([n, "2", f"int(sizeof({t}))", f"int(Same<{t} >::size)"])
        e = self.pick([f"{n} + 1", f"{n} * {m}", f"({n} - {m}) * 0 + 2", f"{n} > 2 ? {m} : 4", f"!{n} + 1", f"-{n} + 200", f"~{n} & 7",
                       f"sizeof({t})", f"Same<{t} >::size", f"{n} << 1", f"({n} == {m}) + 1", f"int(0 + {n}) + 1", f"(int){n} | 1",
                       f"static_cast<int>({n})", f"sizeof(N::Box<{t} >)", f"Same<N::Box<{t} > >::size + {m}", f"{n} && {m}"])
        if t == "int" and not any(kind == "int" for p, kind in parameters):
            return "int"
        ways = [f"Number<({e})>", f"Number<({e})>"]
        if t != "int":
            ways += [f"typename Same<{t} >::type", f"typename Same<N::Box<{t} > >::type *", f"typename N::Box<{t} >::Inner",
                     f"typename Same<{t} >::template With<{t} *>::type", f"const typename Same<{t} >::type &"]
        return self.pick(ways)

    def function_template(self):
        parameters = self.parameters()
        name = self.name("t")
        types = self.types(3, parameters) + [self.dependent(parameters) for _ in range(self.pick([0, 0, 1, 2]))]
        result = self.pick(["void", "int", self.type(1, parameters, True), self.dependent(parameters)])
        if "(" in result and "Number" not in result:
            result = "void"
        head = ", ".join(f"{kind} {p}" for p, kind in parameters)
        scope = self.add(f"template <{head}> {result} {name}({', '.join(types)}) {{ for (;;); }}")
        self.call_instance(name, parameters, types, scope)

    def modern_template(self):
        name = self.name("d")
        value = self.pick(["a + b", "a * 2 - b", "(a, b)", "a ? a : b", "-a", "!b", "a < b", "T(b)", "(T)a", "T()", "U(1) + a",
                           "sizeof(a) + b", "plus(a, b)", "plus(a, 3)", "N::known(a)", "any<Has *>()->*&Has::y", "plus(plus(a, b), b)", "static_cast<T>(b)", "a += b", "a--",
                           "*&a", "Same<T>::size + a", "any<T>()", "any<T>() + any<U>()", "::plus(a, b)", "a == 3", "a << 'a'", "a || true"])
        if self.chance(0.3):
            of = self.pick(["x", "x.y", "*x.p", "x.get()", "x.get() + x.y", "x.p->y", "x.p[2]", "(&x)->y", "x.template as<int>(3)", "x.p->get()", "x.~T()"]).replace("x", "a", 1).replace("+ x", "+ a")
            self.call(f"{name}(any<Has>())", self.add(f"template <class T> auto {name}(T a) -> decltype({of}) {{ for (;;); }}"))
        elif self.chance(0.5):
            types = ", ".join(self.type(1, (), True) for _ in range(self.random.randint(0, 3)))
            result = self.pick(["void", "Number<sizeof...(T)>", "List<T...>", "List<List<T>...>", "List<T *...>", "Number<sizeof...(T) + 1>"])
            given = self.pick([("List<T...>", f"any<List<{types}> >()"),
                               ("T *..., ...", "any<int *>(), any<Plain *>()"), ("const T &...", "1, 'a', any<Plain>()")])
            self.call(f"{name}({given[1]})", self.add(f"template <class... T> {result} {name}({given[0]}) {{ for (;;); }}"))
        else:
            self.call(f"{name}(any<int>(), any<{self.pick(['int', 'char', 'long'])}>())",
                      self.add(f"template <class T, class U> auto {name}(T a, U b) -> decltype({value}) {{ for (;;); }}"))

    def call(self, text, scope):
        self.add(f"void {self.name('calls')}() {{ {text}; }}", scope)

    def call_instance(self, name, parameters, types, scope):
        arguments = self.arguments(parameters)

        def concrete(t):
            t = re.sub(r"\b[Tn]\d\b", lambda p: arguments[p[0]], t)
            return re.sub(r"^const (?=.*&$)|\btypename |\btemplate |&$", "", t).replace("(&)", "")
        if any("(" in a or "[" in a or "*" in a for a in arguments.values()):       # T * of int (*)(int) is no type as text
            arguments = {p: self.pick(SCALARS + CLASSES) if kind == "class" else self.number() for p, kind in parameters}
        given = ", ".join(arguments[p] for p, kind in parameters)
        self.call(f"{name}<{given} >({', '.join(f'any<{concrete(t)} >()' for t in types)})", scope)

    def class_template(self):
        parameters = self.parameters()
        name, member = self.name("C"), self.name("m")
        head = ", ".join(f"{kind} {p}" for p, kind in parameters)
        own = ", ".join(p for p, kind in parameters)
        types = self.types(2, parameters)
        scope = self.add(f"template <{head}> struct {name} {{ {name}(int); ~{name}(); int {member}({', '.join(types)}); "
                         f"template <class U> int {member}t(U, {name} *); operator int(); }};\n"
                         f"template <{head}> {name}<{own}>::{name}(int) {{ }}\ntemplate <{head}> {name}<{own}>::~{name}() {{ }}\n"
                         f"template <{head}> int {name}<{own}>::{member}({', '.join(types)}) {{ for (;;); }}\n"
                         f"template <{head}> {name}<{own}>::operator int() {{ return 1; }}\n"
                         f"template <{head}> template <class U> int {name}<{own}>::{member}t(U, {name} *) {{ return 1; }}")
        arguments = {p: self.pick(SCALARS + CLASSES) if kind == "class" else self.number() for p, kind in parameters}

        def concrete(t):
            t = re.sub(r"\b[Tn]\d\b", lambda p: arguments[p[0]], t)
            return re.sub(r"^const (?=.*&$)|&$", "", t).replace("(&)", "")
        given = ", ".join(arguments[p] for p, kind in parameters)
        c = f"{name}<{given} >"
        self.call(f"{c} c(3); c.{member}({', '.join(f'any<{concrete(t)} >()' for t in types)}); (int)c; "
                          f"c.{member}t(any<{self.type(1, (), True)} >(), &c)", scope)


def defined(command, text):
    done = subprocess.run(command, input=text, capture_output=True, text=True)
    if done.returncode:
        return None, done.stderr
    names = re.findall(r'^define .*?@"?(_Z[\w.$]+)', done.stdout, re.M)
    return {re.sub(r"(?<=[a-z0-9_E])([CD])[02](?=E)", r"\g<1>1", name) for name in names}, ""


def differences(ir, seed):
    program = Program(seed)
    text = program.text()
    dialect = "-std=gnu++11" if program.is_modern else "-std=gnu++98"
    wanted, errors = defined(["clang++-14", dialect, "-w", "-O0", "-x", "c++", "-S", "-emit-llvm", "-o", "-", "-"], text)
    if wanted is None:
        return [f"{seed}: no program of C++: {errors[:400]}"]
    messages = []
    with tempfile.NamedTemporaryFile("w", suffix=".cl") as file:
        file.write(text)
        file.flush()
        for options in ["--emit=spir"], ["--spir", "--emit=spir"]:
            modern = ["--c++11"] * program.is_modern
            found, errors = defined([*ir.split(), "--no_warnings", "--march=gpu-64", "--c++", *modern, *options, file.name], "")
            if found is None:
                return [f"{seed}: {errors[:400]}"]
            found = {name.replace("U2A0", "") for name in found}
            if found != wanted:
                messages.append(f"{seed} {' '.join(options)}:\n  ours   {' '.join(sorted(found - wanted)[:5])}\n"
                                f"  clang  {' '.join(sorted(wanted - found)[:5])}")
    return messages


if __name__ == "__main__":
    generators.main(differences, Program)
