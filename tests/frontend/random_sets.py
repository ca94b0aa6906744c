#!/usr/bin/env python3
"""Random sets of templates: which function does a call mean, and which specialisation is an instance read from?

    random_sets.py BUILD/fe 1-100 [functions|members|classes]    what differs from clang and g++; the programs stay in /tmp
    random_sets.py SEED members                                  prints one

Each set stands in a namespace of its own and is about one family of types, so several of its templates fit. All of them
have packs, default arguments, references of both kinds, templates as parameters and conditions that no argument may
meet. Where clang or g++ refuses a use, anything is right.
"""
import os
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import random_templates  # noqa: E402
from random_templates import CLANG, FRONT_END, GCC, SIZE_IN_ASSEMBLY, outcomes  # noqa: E402

START = """struct S { int m; int f(int); int g(int) const; static int s(int); }; extern S s; extern const S cs;
template <class T> struct A { typedef T type; }; template <class T, class U> struct B { }; template <class... T> struct L { };
template <class T> struct I { typedef T t; }; template <int N> struct V { }; template <int... C> struct M { };
struct D : A<int>, V<1> { int x; }; struct E : L<int, char> { }; extern D d; extern const D cd; extern E e;
template <bool, class T = int> struct If { typedef T t; }; template <class T> struct If<false, T> { };
template <class T> struct P { enum { v = false }; }; template <class T> struct P<T *> { enum { v = true }; };
template <class T> T &&give(); int fn(int); char fm(char *, S); void fh(S); int fo(int); char fo(char); template <class T> T ft(T);
extern int n, ar[2], *p, **pp; extern const int c, *pc; extern const char ac[3]; extern void *vp;
extern A<int> a; extern const A<int> ca; extern A<int *> ap; extern A<A<int>> aa; extern B<int, char> b; extern const B<int *, int> bp;
extern L<> l0; extern L<int> l1; extern L<int, char> l2; extern const L<int *, int *> l3; extern V<1> v1; extern V<2> v2;"""
PARAMETERS = {"T": "class T", "U": "class U", "W": "class... W", "N": "int N", "C": "int... C", "Q": "template <class> class Q",
              "O": "template <class...> class O"}
# Parameters of functions, separated by ";", and arguments for them.
FUNCTIONS = [
    ("A<T>;const A<T> &;A<T> &&;A<T *>;A<const T>;O<W...>;const O<T...> &;A<int>;const A<int> &;A<W>...;const O<W...> &...",
     "a ca ap aa d give<A<int>>()"),
    ("B<T, U>;B<T, T>;B<T, int>;const B<T *, U> &;B<T, char> &&;O<T, W...>;const O<T, U> &;B<int, T> &", "b bp give<B<int,char>>()"),
    ("L<W...>;L<T, W...>;L<T, U>;L<>;const L<W *...> &;L<T, T>;L<W...> &&;L<int, W...>;const O<T, W...> &", "l0 l1 l2 l3 e"),
    ("T *;const T *;T *const &;T *&;T *&&;T **;void *;const void *;int *;W *...;const W *...;A<T> *;Q<T> *", "p pc pp vp &n &c &a ar ac"),
    ("T (*)(U);T (&)(U);T (*)(W...);T (*)(U, W...);int (*)(int);T (&)(W...);T *;T (*const &)(U);void *", "fn &fn fm fh fo &fo ft ft<int> &S::s"),
    ("T (&)[N];const T (&)[N];T (&)[2];int (&)[N];T *;const T *;T *const &;const char *;const char (&)[N]", 'ar ac "t" pc'),
    ("T U::*;T S::*;T (U::*)(W...);T (S::*)(int);T (U::*)(int) const;int (S::*)(W...);T (S::*)(U) const", "&S::m &S::f &S::g"),
    ("V<N>;const V<N> &;V<1>;V<N> &&;V<N> &", "v1 v2 d give<V<1>>()"),
    ("int;const int &;int &&;int &;char;double;bool;const volatile T &;const double &;unsigned", "n c 1 'a' 2.5 true give<int>()"),
    ("S;const S &;S &&;S &;D;const D &;A<T>;V<N>", "s cs give<S>() d cd give<D>()")]
ANY = ["T", "const T", "T &", "const T &", "T &&", "const T &&", "W...", "const W &...", "W &&...", "...", "typename I<T>::t"]
OTHERS = ["", "int = 0", "T * = 0", "U", "const U &", "U &&", "W...", "const W &...", "W *...", "A<W>...", "T, U", "U, W...", "int, W...",
          "char * = 0, W...", "int, ..."]
CONDITIONS = ["class X = int", "class X = decltype(give<T>().m)", "class X = typename If<P<T>::v>::t", "int X = sizeof(T)",
              "class X = typename T::type", "typename If<!P<T>::v>::t X = 0"]
# What specialisations are for, and types of uses.
CLASSES = [
    ("T;const T;T *;const T *;T **;int;const int;T &;T &&;T[N];const T[N];T[];int[N]",
     "int;const int;int *;const int *;int **;int &;int &&;int[2];const int[3];int[];char[2]"),
    ("T ();T (U);T (W...);int (W...);T (T);T (U, W...);T (*)(W...);T (W..., ...);T (A<W>...);T (int, W...)",
     "int ();int (int);char (int);int (int, char);int (*)(int);int (int, ...);char (A<int>, A<char>)"),
    ("T U::*;T S::*;T (U::*)(W...);T (U::*)(W...) const;T (S::*)(U);T (U::*)()", "int S::*;int (S::*)();int (S::*)(int) const;char (S::*)(int)"),
    ("A<T>;const A<T>;A<T *>;A<const T>;A<A<T>>;A<L<W...>>;A<T (W...)>;A<int>;Q<T>;Q<int>",
     "A<int>;const A<int>;A<int *>;A<const int>;A<A<int>>;A<L<int, char>>;A<int (char)>;I<int>"),
    ("L<W...>;L<T, W...>;L<T>;L<T, U>;L<T, T>;L<>;L<A<W>...>;L<T, A<W>...>;L<int, W...>;L<W *...>;O<W...>;L<L<W...>, T>",
     "L<>;L<int>;L<int, char>;L<int, int>;L<A<int>, A<char>>;L<int, A<char>>;L<int *, char *>;L<L<int, char>, int>;B<int, char>"),
    ("B<T, U>;B<T, T>;B<T, int>;B<A<T>, U>;B<T *, T>;B<int, U>;B<L<W...>, T>;B<L<W...>, L<T, W...>>;B<T, T (W...)>",
     "B<int, char>;B<int, int>;B<A<int>, int>;B<int *, int>;B<L<int, char>, int>;B<L<char>, L<int, char>>;B<int, int (char)>"),
    ("V<N>;V<1>;M<C...>;M<N, C...>;M<1, C...>;M<N, N>;M<N>;L<V<C>...>", "V<1>;V<2>;M<>;M<1>;M<1, 2>;M<2, 2>;M<2, 1, 1>;L<V<1>, V<2>>")]
COMPUTED = ["typename If<P<T>::v>::t", "typename If<!P<T>::v>::t", "decltype(give<T>().m)", "typename I<T>::t", "typename If<(sizeof(T) > 1)>::t",
            "typename T::type", "int"]


class Program(generators.Choices):
    def __init__(self, seed, kind):
        super().__init__(seed)
        self.lines = START.split("\n")
        uses = []
        for number in range(40):
            uses += (self.class_set if kind == "classes" else self.function_set)(f"N{number}", kind)
        self.first_use = len(self.lines)
        for use in uses:
            self.lines.append(f"int u{len(self.lines) + 1} = sizeof({use});")

    def head(self, text, more=()):
        names = [name for name in dict.fromkeys(re.findall(r"\w+", text)) if name in PARAMETERS]
        if self.chance(0.2):
            self.random.shuffle(names)
        heads = ["class... T" if name == "T" and "T..." in text else PARAMETERS[name] for name in names] + list(more)
        heads.sort(key=lambda head: "..." in head and bool(more))          # what has a default stands behind those without
        return f"template <{', '.join(heads)}> " if heads else ""

    def function_set(self, space, kind):
        patterns, values = self.pick(FUNCTIONS)
        patterns, values = patterns.split(";"), values.split()
        has_others = self.chance(0.6)
        functions = []
        for size in range(1, self.pick([3, 4, 4, 5, 6])):
            text = self.pick(patterns * 2 + ANY)
            if has_others and not text.endswith("..."):
                text += ", " * bool(other := self.pick(OTHERS)) + other
            more = [self.pick(CONDITIONS)] if re.search(r"\bT\b", text) and "T..." not in text and self.chance(0.15) else []
            const = self.pick(["", " const"]) if kind == "members" else ""
            functions.append(f"{self.head(text, more)}char (&f({text}){const})[{size}];")
        if kind == "members":
            functions = ["struct H {", *functions, "}; extern H o; extern const H co;"]
            self.lines += [f"namespace {space} {{ {functions[0]}", *functions[1:-1], functions[-1] + " }"]
        else:
            self.lines += [f"namespace {space} {{ {function} }}" for function in functions]
        for _ in range(10):
            arguments = [self.pick(values) for _ in range(self.pick([1, 1, 2, 3]) if has_others else 1)]
            name = self.pick(["o.f", "co.f"]) if kind == "members" else "f"
            yield f"{space}::{name}{self.pick([''] * 9 + ['<int>'])}({', '.join(arguments)})"

    def class_set(self, space, _):
        patterns, types = (text.split(";") for text in self.pick(CLASSES))
        slots = self.pick(["class T", "class T, class U", "class T, class U = int", "class... T"])
        self.lines.append(f"namespace {space} {{ template <{slots}> struct K {{ char c[1]; }}; }}")
        for size in range(2, self.pick([4, 5, 6, 7])):
            text = self.pick(patterns)
            if "U" in slots:
                text += ", " + self.pick(COMPUTED if "=" in slots else patterns + ["T", "U", "int"])
            elif "..." in slots:
                text += self.pick(["", ", W...", f", {self.pick(patterns)}", ", T, W...", ", A<W>..."])
            self.lines.append(f"namespace {space} {{ {self.head(text) or 'template <> '}struct K<{text}> {{ char c[{size}]; }}; }}")
        for _ in range(10):
            count = {"class T": 1, "class T, class U": 2}.get(slots) or self.pick([1, 1, 2])
            yield f"{space}::K<{', '.join(self.pick(types) for _ in range(count))}>::c"


def differences(front_end, seed, kind):
    program = Program(seed, kind)
    file = pathlib.Path(f"/tmp/random_sets_{seed}_{kind}_{os.getpid()}.cpp")   # other runs may be at the same seed
    theirs, ours = random_templates.DIALECTS["modern"]
    clang = [*CLANG, *theirs, "-fshow-overloads=best"], SIZE_IN_ASSEMBLY
    gcc = [*GCC, *theirs], SIZE_IN_ASSEMBLY
    own = [*front_end.split(), *FRONT_END, *ours], r"variable u(\d+): int, .*static init: (\d+)"
    judge = lambda lines, compiler: outcomes(compiler[0], file, lines, compiler[1])
    lines = list(program.lines)
    # Declarations that somebody refuses would change what the uses mean.
    for compiler in clang, gcc, own:
        for line in judge(lines[:program.first_use], compiler):
            lines[line - 1] = ""
    right, found = judge(lines, clang), judge(lines, own)
    wrong = [line for line, size in right.items() if size and size != found.get(line)]
    if wrong:                          # g++ is asked for these alone
        other = judge([line if n <= program.first_use or n in wrong else "" for n, line in enumerate(lines, 1)], gcc)
        wrong = [line for line in wrong if other.get(line) == right[line]]
    file.write_text("\n".join(lines) + "\n")
    if not wrong:
        file.unlink()
    return [f"{file}:{line}: {program.lines[line - 1]} is {found.get(line)}, not {right[line]}" for line in wrong]


if __name__ == "__main__":
    generators.main(differences, Program, ["functions", "members", "classes"])
