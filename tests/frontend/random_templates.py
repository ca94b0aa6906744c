#!/usr/bin/env python3
"""Random templates: does each use mean the partial specialisation, or the function template, that it means to clang?

    random_templates.py BUILD/fe 1-100    the programs of these seeds; those that differ stay in /tmp
    random_templates.py SEED              prints one

Each specialisation and each function has a size of its own. Each use stands in a line of its own: where clang has an
error, so has the front end; else it must find the size that clang finds.
"""
import os
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

CLANG = ["clang-14", "-x", "c++", "-std=gnu++98", "-m32", "-w", "-ferror-limit=0", "-fno-caret-diagnostics",
         "-Wno-invalid-partial-specialization", "-Wno-unusable-partial-specialization"]
FRONT_END = ["--opencl=0", "--c++", "--no_code_gen", "--no_warnings", "--no_wrap_diagnostics", "--error_limit=100000"]


class Program(generators.Choices):
    def __init__(self, seed):
        super().__init__(seed)
        self.lines = ["struct S { int m; }; template <class T> struct A { T t; }; "
                      "template <class T, class U> struct B { };",
                      "template <class T, class U> struct M { char c[1]; };"]
        self.uses = []                   # line number, expression
        for size in range(2, self.random.randint(4, 8)):
            self.add_specialization(size)
        for size in range(1, self.random.randint(3, 6)):
            self.add_function(size)
        for _ in range(10):
            self.add_use(f"sizeof(M<{self.type(2, [])}, {self.type(2, [])} >)")
        for number in range(8):
            self.lines.append(f"typedef {self.type(2, [])} type{number}; extern type{number} &value{number};")
            self.add_use(f"sizeof(f(value{number}))")

    # `names`: the parameters that it may use.
    def type(self, depth, names):
        if depth == 0 or self.random.random() < 0.25:
            return self.pick(names * 3 + ["int", "char", "long", "S"])
        inner = self.type(depth - 1, names)
        kind = self.random.randrange(8)
        if kind < 2:
            return f"{inner} *"
        if kind == 2:
            return f"{inner} const"
        if kind == 3:
            return f"A<{inner} >"
        if kind == 4:
            return f"B<{inner}, {self.type(depth - 1, names)} >"
        if kind == 5:
            return f"A<{inner} > *"
        return inner + " **" if kind == 6 else inner

    def add_specialization(self, size):
        names = ["X", "Y"][:self.random.randint(1, 2)]
        first, second = self.type(2, names), self.type(2, names)
        head = ", ".join("class " + n for n in names)
        self.lines.append(f"template <{head}> struct M<{first}, {second} > {{ char c[{size}]; }};")

    def add_function(self, size):
        names = ["X", "Y"][:self.random.randint(1, 2)]
        parameter = self.type(2, names) + self.pick(["", "", " &", " const &"])
        head = ", ".join("class " + n for n in names)
        self.lines.append(f"template <{head}> char (&f({parameter}))[{size}];")

    def add_use(self, expression):
        self.lines.append("")
        self.uses.append((len(self.lines) - 1, expression))


def errors(command, file, pattern):
    run = limited.run([*command, str(file)])
    return [(int(line), text) for line, text in re.findall(pattern, run.stdout + run.stderr)]


def clang_errors(file, lines):
    file.write_text("\n".join(lines) + "\n")
    return dict(errors([*CLANG, "-fsyntax-only"], file, r"\.cpp:(\d+):\d+: error: (.*)"))


def front_end_errors(front_end, file, lines):
    file.write_text("\n".join(lines) + "\n")
    pattern = r"line (\d+): (?:catastrophic )?error(.*)"
    return {line for line, _ in errors([*front_end.split(), *FRONT_END], file, pattern)}


def differences(front_end, seed):
    program = Program(seed)
    file = pathlib.Path(f"/tmp/random_templates_{seed}_{os.getpid()}.cpp")  # other runs may be at the same seed
    lines = ["template <int N> struct Show;"] + program.lines
    wrong = set(clang_errors(file, lines))
    found = front_end_errors(front_end, file, lines)
    if found == wrong:                   # of the declarations; the uses do without these
        for line in wrong:
            lines[line - 1] = ""
        for line, expression in program.uses:
            lines[line + 1] = f"Show<{expression}> show{line};"
        shown = clang_errors(file, lines)
        for line, expression in program.uses:
            size = re.search(r"undefined template 'Show<(\d+)>'", shown[line + 2])
            lines[line + 1] = f"extern char show{line}[({expression}) == {size[1] if size else 0} ? 1 : -1];"
            if not size:
                wrong.add(line + 2)
        found = front_end_errors(front_end, file, lines) | wrong & found
    if found == wrong:
        file.unlink()
        return []
    return [f"{file}: clang's errors are in the lines {sorted(wrong - found)}, the front end's in {sorted(found - wrong)}"]


if __name__ == "__main__":
    generators.main(differences, Program)
