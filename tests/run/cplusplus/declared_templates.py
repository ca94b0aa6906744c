#!/usr/bin/env python3
"""Two templates of one name, and a function type: which of them does a declaration of this type mean, which does its
address? clang++ and g++ are the judges.

    declared_templates.py BUILD/run        all pairs
"""
import itertools
import pathlib
import re
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import limited  # noqa: E402

PARAMETERS = ["T", "const T", "T *const", "T &", "const T &", "T &&", "const T &&", "T *", "const T *", "T *const &", "T *&", "T (&$)[2]",
              "T (*$)(T)", "R<T>", "const R<T> &", "R<T> &&", "R<T *>", "Q<T>", "int", "typename I<T>::itself"]
OF_ONE_TYPE = ["T", "T &", "const T &", "T *", "R<T>"]       # beside itself, with another result
# What is asked for, and a value for it.
TYPES = {"int": "1", "int &": "i", "const int &": "i", "int &&": "(int &&)i", "const int &&": "(int &&)i", "int *": "&i",
         "const int *": "&i", "int *const &": "p", "int *&": "p", "int (&)[2]": "a", "int (*)(int)": "one", "R<int>": "r",
         "const R<int> &": "r", "R<int> &&": "(R<int> &&)r", "R<int *>": "R<int *>()"}
START = """template <class T> struct R { }; template <class T> struct I { typedef T itself; typedef int number; };
static int one(int x) { return x; }
"""
JUDGES = [["clang++-14", "-ferror-limit=0"], ["g++"]]


def template(parameter, result, value):
    head = "template <template <class> class Q, class T>" if "Q<" in parameter else "template <class T>"
    declared = parameter.replace("$", "x") if "$" in parameter else f"{parameter} x"
    return f"{head} static {result} f({declared}) {{ return {value}; }}"


def refused(output):
    """The lines with errors."""
    return {int(a or b) for a, b in re.findall(r'", line (\d+): error|:(\d+):\d+: error', output)}


def main():
    run = sys.argv[1].split()
    pairs = [(a, b, "int") for a, b in itertools.combinations(PARAMETERS, 2)]
    pairs += [(a, a, "typename I<T>::number") for a in OF_ONE_TYPE]
    sets = [(template(a, "int", 1) + template(b, result, 2), type) for a, b, result in pairs for type in TYPES]
    uses = {"specialisation": "template <> int f({}) {{ return 3; }}", "address": "static int (*p)({}) = f;"}
    messages = []
    with tempfile.TemporaryDirectory() as folder:
        path = pathlib.Path(folder, "a.cl")

        def ours(count):
            options = "-w -x vuz++ -Wf,--opencl=0 -Wf,--c++11 -Wf,--error_limit=100000"
            done = limited.run([*run, "-k", "test", "-o", options, str(path), f"i32[{count}]:0"], 120)
            return done.stdout + done.stderr

        for use, text in uses.items():
            lines = [f"namespace N{n} {{ {templates} {text.format(type)} }}\n" for n, (templates, type) in enumerate(sets)]
            first = START.count("\n") + 1
            path.write_text(START + "".join(lines) + 'extern "C" void test(int *o) { }\n')
            judged = [refused(subprocess.run([*judge, "-x", "c++", "-std=gnu++11", "-w", "-fsyntax-only", str(path)],
                                             capture_output=True, text=True).stderr) for judge in JUDGES]
            found = refused(ours(1))
            messages += [f"{use}: {'refused' if n + first in found else 'accepted'}: {lines[n].strip()}" for n in range(len(lines))
                         if (n + first in judged[0]) == (n + first in judged[1]) != (n + first in found)]
        good = [n for n in range(len(lines)) if not any(n + first in errors for errors in (*judged, found))]
        calls = "".join(f"  o[{i}] = N{n}::p({TYPES[sets[n][1]]});\n" for i, n in enumerate(good))
        path.write_text(START + "".join(lines[n] for n in good) +
                        f'extern "C" void test(int *o) {{\n  int i = 1, *p = &i, a[2]; R<int> r;\n{calls}}}\n')
        main = (f'#include <stdio.h>\n#include "{path}"\nint main() {{ static int o[{len(good)}]; test(o); '
                'for (int x : o) printf("%d,", x); }')
        binary = f"{folder}/a"
        subprocess.run(["clang++-14", "-std=gnu++11", "-w", "-x", "c++", "-", "-o", binary], input=main, text=True, check=True)
        right = subprocess.run([binary], capture_output=True, text=True).stdout.strip(",").split(",")
        output = ours(len(good))
        values = output.strip().removeprefix("i32[]:").split(",")
        if len(values) != len(good):
            messages.append(output[:1000])
        messages += [f"{x}, not {y}: {lines[n].strip()}" for n, x, y in zip(good, values, right) if x != y]
    print("\n".join(messages[:50]))
    sys.exit(bool(messages) or len(good) < 500)


if __name__ == "__main__":
    main()
