#!/usr/bin/env python3
"""Members of all kinds, defined outside classes of all kinds: each program computes 3.

    outside_members.py BUILD/run                          all pairs
    outside_members.py BUILD/run 'static value' nested    those whose names have one of these words each
    outside_members.py judge                              which pairs clang++ and g++ don't take: EXCEPT lists them
    outside_members.py print MEMBER CLASS                 one program
"""
import concurrent.futures
import os
import pathlib
import re
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

# What stands in front of the members and behind them; then $H, the headers of a definition outside; $Q, the class
# there; $X, the class where it is used. $T is a type: int, or a parameter that is int.
CLASSES = {
    "plain": ("struct A {", "};", "", "A", "A"),
    "in a namespace": ("namespace N { struct A {", "}; }", "", "N::A", "N::A"),
    "nested": ("struct O { struct A {", "}; };", "", "O::A", "O::A"),
    "template": ("template <class T> struct A {", "};", "template <class T> ", "A<T>", "A<int>"),
    "template in a namespace": ("namespace N { template <class T> struct A {", "}; }", "template <class T> ", "N::A<T>", "N::A<int>"),
    "template for templates": ("template <class> struct V; template <template <class> class Q, class T> struct A {", "};",
                               "template <template <class> class Q, class T> ", "A<Q, T>", "A<V, int>"),
    "partial one for values": ("template <class T, T *N, int M> struct A; int any; template <class T, T *N> struct A<T, N, 3> {", "};",
                               "template <class T, T *N> ", "A<T, N, 3>", "A<int, &any, 3>"),
    "partial specialisation": ("template <class T> struct A; template <class T> struct A<T *> {", "};",
                               "template <class T> ", "A<T *>", "A<int *>"),
    "explicit specialisation": ("template <class T> struct A; template <> struct A<int> {", "};", "", "A<int>", "A<int>"),
    "in a template": ("template <class T> struct O { struct A {", "}; };", "template <class T> ", "O<T>::A", "O<int>::A"),
    "template in a class": ("struct O { template <class T> struct A {", "}; };", "template <class T> ", "O::A<T>", "O::A<int>"),
    "template in a template": ("template <class S> struct O { template <class T> struct A {", "}; };",
                               "template <class S> template <class T> ", "O<S>::A<T>", "O<char>::A<int>"),
    "in a template in a template": ("template <class S> struct O { template <class T> struct M { struct A {", "}; }; };",
                                    "template <class S> template <class T> ", "O<S>::M<T>::A", "O<char>::M<int>::A"),
    "template in a specialisation": ("template <class S> struct O; template <> struct O<char> { template <class T> struct A {",
                                     "}; };", "template <class T> ", "O<char>::A<T>", "O<char>::A<int>"),
    "template in a partial one": ("template <class S> struct O; template <class S> struct O<S *> { template <class T> struct A {",
                                  "}; };", "template <class S> template <class T> ", "O<S *>::A<T>", "O<char *>::A<int>"),
    "partial one in a template": ("template <class S> struct O { template <class T> struct A; template <class T> struct A<T *> {",
                                  "}; };", "template <class S> template <class T> ", "O<S>::A<T *>", "O<char>::A<int *>"),
    "defined outside of a template": ("template <class T> struct O { struct A; }; template <class W> struct O<W>::A { typedef W T;", "};",
                                      "template <class T> ", "O<T>::A", "O<int>::A"),
    "in one that is defined outside": (
        "template <class T> struct O { struct M; }; template <class T> struct O<T>::M { struct A {", "}; };",
        "template <class T> ", "O<T>::M::A", "O<int>::M::A"),
    "partial one that is defined outside": (
        "template <class S> struct O { template <class T> struct A { int f(); }; }; "
        "template <class S> template <class T> struct O<S>::A<T *> {", "};",
        "template <class S> template <class T> ", "O<S>::A<T *>", "O<char>::A<int *>"),
}

# Declared in the class, defined outside of it, used. $R is $Q as a result's type, or a part of it.
MEMBERS = {
    "function": ("int f($T);", "$H int $Q::f($T x) { return x + 1; }", "$X a; return a.f(2);"),
    "overloads": ("int f($T); int f($T) const; int f($T *);",
                  "$H int $Q::f($T x) { return x; } $H int $Q::f($T x) const { return x + 1; } $H int $Q::f($T *) { return 7; }",
                  "$X a; const $X &b = a; return b.f(a.f(2));"),
    "static function": ("static int f($T);", "$H int $Q::f($T x) { return x + 1; }", "return $X::f(2);"),
    "default argument": ("int f($T x, int y = 1);", "$H int $Q::f($T x, int y) { return x + y; }", "$X a; return a.f(2);"),
    "inline function": ("int f($T);", "$H inline int $Q::f($T x) { return x + 1; }", "$X a; return a.f(2);"),
    "virtual function": ("virtual int f($T); int g() { return f(2); }", "$H int $Q::f($T x) { return x + 1; }",
                         "struct D : $X { int f(int x) { return $X::f(x) + 1; } } d; $X &a = d; return a.g() - 1;"),
    "constructor": ("A($T); int x;", "$H $Q::A($T y) : x(y + 1) {}", "$X a(2); return a.x;"),
    "copy constructor": ("A() : x(1) {} A(const A &); int x;", "$H $Q::A(const A &other) : x(other.x + 2) {}",
                         "$X a, b(a); return b.x;"),
    "destructor": ("A(int *at) : p(at) {} ~A(); int *p;", "$H $Q::~A() { *p += 1; }", "int n = 2; { $X a(&n); } return n;"),
    "try body": ("A($T); int x;", "$H $Q::A($T y) try : x(y + 1) {} catch (int) {}", "$X a(2); return a.x;"),
    "operator": ("int operator+($T) const;", "$H int $Q::operator+($T x) const { return x + 1; }", "$X a; return a + 2;"),
    "assignment": ("A &operator=(const A &); int x;", "$H $R &$Q::operator=(const A &other) { x = other.x + 1; return *this; }",
                   "$X a, b; b.x = 2; a = b; return a.x;"),
    "call and index": ("int operator()($T, $T); int operator[]($T);",
                       "$H int $Q::operator()($T x, $T y) { return x + y; } $H int $Q::operator[]($T x) { return x; }",
                       "$X a; return a(a[1], 2);"),
    "conversion": ("operator int() const;", "$H $Q::operator int() const { return 3; }", "$X a; return a;"),
    "conversion to a parameter": ("operator $T *(); $T x;", "$H $Q::operator $T *() { return &x; }", "$X a; a.x = 3; return *a;"),
    "static value": ("static $T s;", "$H $T $Q::s = 3;", "return $X::s;"),
    "constant": ("static const int s = 3;", "$H const int $Q::s;", "const int *p = &$X::s; return *p;"),
    "static array": ("static const int s[3];", "$H const int $Q::s[3] = {1, 2, 3};", "return $X::s[2];"),
    "static array of unknown size": ("static const int s[];", "$H const int $Q::s[] = {1, 2, 3};", "return $X::s[2];"),
    "static structure": ("struct I { $T x, y; }; static I s;", "$H $R::I $Q::s = {1, 2};", "return $X::s.x + $X::s.y;"),
    "static pointer": ("static const char *s;", '$H const char *$Q::s = "123";', "return $X::s[2] - '0';"),
    "static pointer to a function": ("static int (*s)(int); static int f(int x) { return x + 1; }", "$H int (*$Q::s)(int) = f;",
                                     "return $X::s(2);"),
    "function giving a function": ("int (*f($T))(int); static int g(int x) { return x + 1; }",
                                   "$H int (*$Q::f($T))(int) { return g; }", "$X a; return a.f(0)(2);"),
    "function giving an array": ("$T (&f())[2]; $T x[2];", "$H $T (&$Q::f())[2] { x[1] = 3; return x; }",
                                 "$X a; return a.f()[1] * (sizeof a.f() == 8);"),
    "result of a member type": ("typedef $T V; V f(V);", "$H $R::V $Q::f(V x) { return x + 1; }", "$X a; return a.f(2);"),
    "result of a member enumeration": ("enum E { one = 1, three = 3 }; E f();", "$H $R::E $Q::f() { return three; }",
                                       "$X a; return a.f() == $X::three ? 3 : 0;"),
    "structure behind its key": ("struct P f($T); static P s;",
                                 "$H struct P $Q::f($T x) { P p = {x + s.x}; return p; } $H P $Q::s = {1};",
                                 "$X a; return a.f(2).x;"),
    "member class": ("struct I; int f();", "$H struct $Q::I { $T x; int g() { return x + 1; } }; $H int $Q::f() { I i = {2}; return i.g(); }",
                     "$X a; return a.f();"),
    "member class's function": ("struct I { int f($T); static int s; }; int f($T);",
                                "$H int $Q::I::f($T x) { return x + s; } $H int $Q::I::s = 1; $H int $Q::f($T) { return 7; }",
                                "$X::I i; return i.f(2);"),
    "member template": ("template <class U> int f(U, $T);", "$H template <class U> int $Q::f(U x, $T y) { return x + y + sizeof(U) - 1; }",
                        "$X a; return a.f((char)1, 2);"),
    "member template for values": ("template <$T> struct V { }; template <$T n, template <$T> class U> int f(U<n>);",
                                   "$H template <$T n, template <$T> class U> int $Q::f(U<n>) { return n + 1; }",
                                   "$X a; return a.f($X::V<2>());"),
    "partial specialisation for values": ("template <class U, U> struct I; template <$T n> struct I<$T, n> { int f(); };",
                                          "$H template <$T n> int $Q::I<$T, n>::f() { return n + 1; }", "$X::I<int, 2> i; return i.f();"),
    "constructor template": ("template <class U> A(U); int x;", "$H template <class U> $Q::A(U y) : x(y + sizeof(U)) {}",
                             "$X a((char)2); return a.x;"),
    "member class template": ("template <class U> struct I { int f(U); static U s; };",
                              "$H template <class U> int $Q::I<U>::f(U x) { return x + s; } $H template <class U> U $Q::I<U>::s = 1;",
                              "$X::I<int> i; return i.f(2);"),
    "member class template defined outside": ("template <class U> struct I; int f();",
                                              "$H template <class U> struct $Q::I { U x; }; $H int $Q::f() { I<int> i = {3}; return i.x; }",
                                              "$X a; return a.f();"),
    "partial specialisation of a member": ("template <class U> struct I { static int f() { return 1; } };",
                                           "$H template <class U> struct $Q::I<U *> { static int f() { return 3; } };",
                                           "return $X::I<char *>::f();"),
    "friend": ("friend int get(A &a) { return a.x; } template <class U> friend int next(U &); A() : x(2) {} private: $T x;",
               "template <class U> int next(U &a) { return a.x + 1; }", "$X a; return next(a) + get(a) - 2;"),
}

# What C++ doesn't have. (g++ doesn't take some of "structure behind its key", either.)
EXCEPT = {(member, kind) for member in ("friend", "partial specialisation of a member")
          for kind in ("in a namespace", "template in a namespace")}


PROGRAMS = 16


def program(member, kind):
    opening, closing, headers, qualified, used = CLASSES[kind]
    inside, outside, use = MEMBERS[member]
    result = re.sub(r"(O<S[ *]*>::)(\w+<)", r"\1template \2", qualified)
    text = (f"struct P {{ int x; }}; {opening} {inside} {closing}\n{outside}\nstatic int result() {{ {use} }}\n"
            'extern "C" void test(int *o) { o[0] = result(); }\n')
    text = re.sub(r"\$R(?= &)", "typename $R" if re.match(r"O<.*[ST]", qualified) else "$R", text)
    text = re.sub(r"\$R(?=::)", "typename $R" if headers else "$R", text)
    for sign, word in (("$H ", headers), ("$R", result), ("$Q", qualified), ("$X", used),
                       ("$T", "T" if "class T" in headers else "int")):
        text = text.replace(sign, word)
    # The definition outside has its own names for the parameters.
    lines = text.split("\n")
    lines[1] = re.sub(r"\b[ST]\b", lambda name: "ST"[name[0] == "S"], lines[1])
    return "\n".join(lines)


def failures(run, pairs):
    """Many go into one program, with numbers behind the names that they share; where that is wrong, each runs alone."""
    texts = [program(*pair) for pair in pairs]
    if len(pairs) > 1:
        texts = [re.sub(r"\b(A|O|N|P|V|any|get|next|result|test)\b", rf"\g<0>{i}", text) for i, text in enumerate(texts)]
        texts.append("".join(f"  test{i}(o + {i});\n" for i in range(len(pairs))).join(['extern "C" void test(int *o) {\n', "}\n"]))
    with tempfile.TemporaryDirectory() as folder:
        path = pathlib.Path(folder) / "a.cl"
        path.write_text("\n".join(texts))
        done = limited.run([*run, "-k", "test", "-o", "-w -O0 -x vuz++ -Wf,--opencl=0 -Wf,--exceptions", str(path),
                            f"i32[{len(pairs)}]:0"])
    if done.stdout == f"i32[]:{','.join('3' for _ in pairs)}\n":
        return []
    if len(pairs) > 1:
        return sum((failures(run, [pair]) for pair in pairs), [])
    return [f"{pairs[0]}: {' '.join((done.stdout + done.stderr).split('error:', 1)[-1].split())[:150]}"]


def refusals(pairs):
    main = 'extern "C" void test(int *); int main() { int o = 0; test(&o); return o != 3; }\n'
    found = [(pair, generators.refusal(program(*pair) + main, "-std=gnu++98")) for pair in pairs]
    return [f"{pair}: {text}" for pair, text in found if text]


def main():
    if sys.argv[1:2] == ["print"]:
        return print(program(*sys.argv[2:4]))
    run, words = sys.argv[1:2], sys.argv[2:]
    pairs = [(member, kind) for member in MEMBERS for kind in CLASSES if (member, kind) not in EXCEPT or run == ["judge"]]
    pairs = [pair for pair in pairs if all(any(word in name for name in pair) for word in words)]
    if run == ["judge"]:
        groups, check = [[pair] for pair in pairs], refusals
    else:
        groups, check = [pairs[i::PROGRAMS] for i in range(PROGRAMS)], lambda group: failures(run[0].split(), group)
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count() // 2) as pool:
        wrong = sum(pool.map(check, filter(None, groups)), [])
    for line in wrong:
        print(line)
    print(f"{len(pairs) - len(wrong)} of {len(pairs)} pairs are right")
    sys.exit(bool(wrong))


if __name__ == "__main__":
    main()
