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
import subprocess
import sys
import tempfile

from template_arguments import DECLARATIONS, KINDS, MODERN, declarations_of

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import limited  # noqa: E402

# What stands in front, for all arguments and for each of them; then the value that tells it.
# $P: the parameters, $N: their names, $O: the class that takes them, $I: the argument's place; $A: the argument, $#: its number.
PLAIN = "template <$P> struct X { static int get() { return $I; } };"
USES = {
    "class": (PLAIN, "", "X<$A >::get()"),
    "function": ("template <$P> int f() { return $I; }", "", "f<$A >()"),
    "deduced": ("template <$P> int f($O<$N> *) { return $I; }", "", "f(($O<$A > *)0)"),
    "deduced for a member": ("struct S { template <$P> int f(const $O<$N> &) const { return $I; } };", "", "S().f($O<$A >())"),
    "deduced from a function": ("template <$P> int f(void (*)($O<$N> *)) { return $I; } template <class T> void taken(T *) { }", "",
                                "f(&taken<$O<$A > >)"),
    "specialisation": ("template <class Q> struct X { enum { is = 0 }; static int get() { return -1; } };"
                       " template <$P> struct X<$O<$N> *> { static int get() { return $I; } };", "", "X<$O<$A > *>::get()"),
    "one specialisation each": ("template <$P> struct X { static int get() { return -1; } };",
                                "template <> struct X<$A > { static int get() { return $#; } };", "X<$A >::get()"),
    "one function each": ("template <$P> int f() { return -1; }", "template <> int f<$A >() { return $#; }", "f<$A >()"),
    "by default": ("", "template <class Q, $P = $A > struct X$# { static int get() { return $I; } };", "X$#<int>::get()"),
    "passed on": (PLAIN + " template <$P> struct Y { static int get() { return X<$N>::get(); } };", "", "Y<$A >::get()"),
    "passed on by a function": ("template <$P> int f() { return $I; } template <$P> int g() { return f<$N>(); }", "", "g<$A >()"),
    "base": (PLAIN + " template <$P> struct Y : X<$N> { int own() { return this->get(); } };", "", "Y<$A >().own()"),
    "member template": ("template <class T> struct Y { template <$P> struct X { static int get() { return $I; } }; };", "",
                        "Y<int>::X<$A >::get()"),
    "member function template": ("template <class T> struct Y { template <$P> int f(); };"
                                 " template <class T> template <$P> int Y<T>::f() { return $I; }", "", "Y<int>().f<$A >()"),
    "static value": ("template <$P> struct X { static int n; }; template <$P> int X<$N>::n = $I;", "", "X<$A >::n"),
    "template for a template": (PLAIN, "template <template <$P> class Q> struct W$# { static int get() { return Q<$A >::get(); } };",
                                "W$#<X>::get()"),
    "friend": ("template <$P> struct X { friend int told(X) { return $I; } };", "", "told(X<$A >())"),
    "typedef": (PLAIN + " template <$P> struct Y { typedef X<$N> type; };", "typedef Y<$A >::type T$#;", "T$#::get()"),
    "explicit instance": (PLAIN, "template struct X<$A >;", "X<$A >::get()"),
}
EXCEPT = set()


def program(kind, way):
    common, each, value = USES[way]
    words = {"$P": kind.parameters, "$N": kind.names, "$O": f"Of_{kind.name}", "$I": kind.place}

    def fill(text, number=0):
        known = {**words, "$#": str(number), "$A": kind.arguments[number]}
        text = re.sub(r"<\$A >(?=[^<>]*>)" if not known["$A"] else r"(?!)", "<>", text)
        return re.sub(r"\$[A-Z#]", lambda m: known[m[0]], text)

    numbers = range(len(kind.arguments))
    return "\n".join([DECLARATIONS + MODERN * kind.is_modern + declarations_of(kind), fill(common),
                      *(fill(each, i) for i in numbers if each), 'extern "C" void test(int *o) {',
                      *(f"  o[{i}] = {fill(value, i)};" for i in numbers), "}\n"])


def judged(pair):
    """Whether C++ has it: clang++ and g++ make a program of it that gives the numbers."""
    kind, way = pair
    main = (f"#include <stdio.h>\nint main() {{ int o[{len(kind.arguments)}]; test(o); "
            "for (unsigned i = 0; i < sizeof o / sizeof *o; ++i) if (o[i] != int(i)) return 1; return 0; }\n")
    with tempfile.TemporaryDirectory() as folder:
        for compiler in ("clang++-14", "g++"):
            built = subprocess.run([compiler, "-std=gnu++11" if kind.is_modern else "-std=gnu++98", "-w", "-x", "c++", "-", "-o",
                                    f"{folder}/a"], input=program(*pair) + main, text=True, capture_output=True)
            if built.returncode or subprocess.run([f"{folder}/a"]).returncode:
                return f"{compiler}: {built.stderr.split('error:')[-1].splitlines()[0] if built.returncode else 'another result'}"
    return ""


def failure(run, pair):
    kind = pair[0]
    with tempfile.TemporaryDirectory() as folder:
        path = pathlib.Path(folder) / "a.cl"
        path.write_text(program(*pair))
        options = "-w -O0 -x vuz++ -Wf,--opencl=0" + " -Wf,--c++11" * kind.is_modern
        done = limited.run([*run, "-k", "test", "-o", options, str(path), f"i32[{len(kind.arguments)}]:-2"])
        right = "i32[]:" + ",".join(map(str, range(len(kind.arguments)))) + "\n"
        return "" if done.stdout == right else " ".join((done.stdout + done.stderr).split("error:", 1)[-1].split())[:200]


def main():
    if sys.argv[1:2] == ["print"]:
        return print(program(next(kind for kind in KINDS if kind.name == sys.argv[2]), sys.argv[3]))
    run, words = sys.argv[1:2], sys.argv[2:]
    pairs = [(kind, way) for kind in KINDS for way in USES if (kind.name, way) not in EXCEPT or run == ["judge"]]
    pairs = [pair for pair in pairs if all(word in pair[0].name or word in pair[1] for word in words)]
    check = judged if run == ["judge"] else lambda pair: failure(run[0].split(), pair)
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count() // 2) as pool:
        failures = [(pair, text) for pair, text in zip(pairs, pool.map(check, pairs)) if text]
    for (kind, way), text in failures:
        print(f"{(kind.name, way)}: {text}")
    print(f"{len(pairs) - len(failures)} of {len(pairs)} pairs are right")
    sys.exit(bool(failures))


if __name__ == "__main__":
    main()
