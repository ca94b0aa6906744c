#!/usr/bin/env python3
"""Templates with parameters of all kinds, used in all ways: each instance knows which argument it has.

    template_uses.py BUILD/run                       all
    template_uses.py BUILD/run member 'by default'   the kinds and the ways whose names have one of these words each
    template_uses.py judge                           what clang++ and g++ don't take: EXCEPT lists it
    template_uses.py print KIND WAY                  one program

The arguments are those of template_arguments.py, and so is the place by which an instance knows its own.
"""
import concurrent.futures
import os
import pathlib
import re
import sys
import tempfile

from template_arguments import DECLARATIONS, KINDS, MODERN, declarations_of

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

# What stands in front, for all arguments and for each of them; then the value that tells it.
# $P: the parameters, $N: their names, $O: the class that takes them, $I: the argument's place; $A: the argument, $#: its number.
PLAIN = "template <$P> struct X { static int get() { return $I; } };"
USES = {
    "class": (PLAIN, "", "X<$A >::get()"),
    "function": ("template <$P> int give() { return $I; }", "", "give<$A >()"),
    "overloaded function": ("int give(int); template <class Q> int give(Q *); template <M::Colour Q> int give() { return -1; }"
                            " template <$P> int give() { return $I; }", "", "give<$A >()"),
    "deduced": ("template <$P> int give($O<$N> *) { return $I; }", "", "give(($O<$A > *)0)"),
    "deduced for a member": ("struct Q { template <$P> int give(const $O<$N> &) const { return $I; } };", "", "Q().give($O<$A >())"),
    "deduced from a function": ("template <$P> int give(void (*)($O<$N> *)) { return $I; } template <class T> void taken(T *) { }", "",
                                "give(&taken<$O<$A > >)"),
    "specialisation": ("template <class Q> struct X { enum { is = 0 }; static int get() { return -1; } };"
                       " template <$P> struct X<$O<$N> *> { static int get() { return $I; } };", "", "X<$O<$A > *>::get()"),
    "one specialisation each": ("template <$P> struct X { static int get() { return -1; } };",
                                "template <> struct X<$A > { static int get() { return $#; } };", "X<$A >::get()"),
    "one function each": ("template <$P> int give() { return -1; }", "template <> int give<$A >() { return $#; }", "give<$A >()"),
    "by default": ("", "template <class Q, $P = $A > struct X$# { static int get() { return $I; } };", "X$#<int>::get()"),
    "passed on": (PLAIN + " template <$P> struct Y { static int get() { return X<$N>::get(); } };", "", "Y<$A >::get()"),
    "passed on by a function": ("template <$P> int give() { return $I; } template <$P> int pass() { return give<$N>(); }", "", "pass<$A >()"),
    "base": (PLAIN + " template <$P> struct Y : X<$N> { int own() { return this->get(); } };", "", "Y<$A >().own()"),
    "member template": ("template <class Q> struct Y { template <$P> struct X { static int get() { return $I; } }; };", "",
                        "Y<int>::X<$A >::get()"),
    "member function template": ("template <class Q> struct Y { template <$P> int give(); };"
                                 " template <class Q> template <$P> int Y<Q>::give() { return $I; }", "", "Y<int>().give<$A >()"),
    "static value": ("template <$P> struct X { static int n; }; template <$P> int X<$N>::n = $I;", "", "X<$A >::n"),
    "template for a template": (PLAIN, "template <template <$P> class Q> struct W$# { static int get() { return Q<$A >::get(); } };",
                                "W$#<X>::get()"),
    "friend": ("template <$P> struct X { friend int told(X) { return $I; } };", "", "told(X<$A >())"),
    "typedef": (PLAIN + " template <$P> struct Y { typedef X<$N> type; };", "typedef Y<$A >::type T$#;", "T$#::get()"),
    "explicit instance": (PLAIN, "template struct X<$A >;", "X<$A >::get()"),
}
EXCEPT = {("pack_of_values", "deduced from a function"), ("reference_to_function", "template for a template"),
          *((kind.name, "by default") for kind in KINDS if "," in kind.parameters or "..." in kind.parameters)}


def program(kind, ways):
    """Each way has a namespace of its own."""
    words = {"$P": kind.parameters, "$N": kind.names, "$O": f"Of_{kind.name}", "$I": kind.place}

    def fill(text, number=0):
        known = {**words, "$#": str(number), "$A": kind.arguments[number]}
        return re.sub(r"\$[A-Z#]", lambda m: known[m[0]], text)

    numbers = range(len(kind.arguments))
    lines, calls = [], []
    for i, way in enumerate(ways):
        common, each, value = USES[way]
        lines += [f"namespace Way{i} {{ {fill(common)}", *(fill(each, k) for k in numbers if each), "void test(int *o) {",
                  *(f"  o[{k}] = {fill(value, k)};" for k in numbers), "} }"]
        calls.append(f"  Way{i}::test(o + {i * len(numbers)});")
    return "\n".join([DECLARATIONS + MODERN * kind.is_modern + declarations_of(kind), *lines, 'extern "C" void _main(void);',
                      'extern "C" void test(int *o) {', "  _main();", *calls, "}\n"])


def judged(kind, ways):
    """Whether C++ has it."""
    size = len(kind.arguments)
    main = ('extern "C" void _main(void) { }\n'
            f"int main() {{ int o[{size * len(ways)}]; test(o); "
            f"for (unsigned i = 0; i < sizeof o / sizeof *o; ++i) if (o[i] != int(i % {size})) return 1; return 0; }}\n")
    return generators.refusal(program(kind, ways) + main, "-std=gnu++11" if kind.is_modern else "-std=gnu++98")


def failure(run, kind, ways):
    numbers = list(range(len(kind.arguments))) * len(ways)
    with tempfile.TemporaryDirectory() as folder:
        path = pathlib.Path(folder) / "a.cl"
        path.write_text(program(kind, ways))
        options = "-w -O0 -x vuz++ -Wf,--opencl=0" + " -Wf,--c++11" * kind.is_modern
        done = limited.run([*run, "-k", "test", "-o", options, str(path), f"i32[{len(numbers)}]:-2"])
        right = "i32[]:" + ",".join(map(str, numbers)) + "\n"
        return "" if done.stdout == right else " ".join((done.stdout + done.stderr).split("error:", 1)[-1].split())[:200]


def main():
    if sys.argv[1:2] == ["print"]:
        return print(program(next(kind for kind in KINDS if kind.name == sys.argv[2]), [sys.argv[3]]))
    run, words = sys.argv[1:2], sys.argv[2:]
    check = judged if run == ["judge"] else lambda kind, ways: failure(run[0].split(), kind, ways)

    def failures(kind):
        ways = [way for way in USES if (kind.name, way) not in EXCEPT and all(word in kind.name or word in way for word in words)]
        if not ways or not check(kind, ways):
            return []
        return [(way, text) for way in ways for text in [check(kind, [way])] if text] or [("all together", "")]

    with concurrent.futures.ThreadPoolExecutor(os.cpu_count() // 2) as pool:
        found = [(kind.name, *failure) for kind, all_failures in zip(KINDS, pool.map(failures, KINDS)) for failure in all_failures]
    print("\n".join(": ".join(failure) for failure in found))
    sys.exit(bool(found))


if __name__ == "__main__":
    main()
