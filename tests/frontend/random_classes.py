#!/usr/bin/env python3
"""Random hierarchies of classes: does each name mean the member that it means to clang?

    random_classes.py BUILD/fe 1-100    the programs of these seeds; those that differ stay in /tmp
    random_classes.py SEED              prints one

Bases are repeated, virtual, public or not; names are hidden, brought back by "using", and kept from others. Namespaces are
opened again, use each other, and share their names with others inside them. Each use stands in a line of its own: where clang has an error, so has the front end, unless g++ sees it as the front end does.
Each member has a size of its own, so the sizes of the others tell which member is meant.
"""
import os
import pathlib
import re
import subprocess
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

CLANG = ["clang-14", "-x", "c++", "-std=gnu++98", "-m32", "-w", "-ferror-limit=0", "-fno-caret-diagnostics"]
GCC = ["g++", "-x", "c++", "-std=gnu++98", "-m32", "-w", "-fsyntax-only", "-"]
FRONT_END = ["--opencl=0", "--c++", "--no_code_gen", "--no_warnings", "--no_wrap_diagnostics", "--error_limit=100000"]
NAMES = "abcd"
FUNCTIONS = "gh"
SPACES = "MNO"
PARAMETERS = {"int": "0", "char *": "(char *)0", "double *": "(double *)0"}


class Program(generators.Choices):
    def __init__(self, seed):
        super().__init__(seed)
        self.sizes = 0
        self.lines = ["void use(int);"]
        self.count = self.random.randint(3, 7)
        for number in range(self.count):
            self.add_class(number)
        parameters = ", ".join(f"::C{i} *p{i}" for i in range(self.count))
        self.add_function(f"struct Friend {{ void f({parameters}) {{", "} };")
        self.add_function(f"void f({parameters}) {{", "}")
        for number in range(self.random.randint(10, 30)):
            self.add_to_namespace(number)

    def size(self):
        self.sizes += 1
        return self.sizes

    def add_class(self, number):
        bases = self.random.sample(range(number), min(number, self.pick([0, 1, 1, 2, 2, 3])))
        written = [self.pick(["", "", "virtual "]) + self.pick(["", "public ", "public ", "protected ", "private "]) + f"C{b}"
                   for b in bases]
        head = self.pick(["struct", "struct", "class"]) + f" C{number}"
        self.lines.append(head + (" : " + ", ".join(written) if bases else "") + " {")
        for name in self.random.sample(NAMES, self.random.randint(0, 4)):
            self.lines.append(self.pick(["", "", "public:", "protected:", "private:"]))
            kind = self.random.random()
            if kind < 0.45:
                self.lines.append(f"  char {name}[{self.size()}];")
            elif kind < 0.65:
                self.lines.append(f"  static char {name}[{self.size()}];")
            elif kind < 0.8:
                self.lines.append(f"  struct {name} {{ char x[{self.size()}]; }};")
            elif bases:
                self.lines.append(f"  using C{self.pick(bases)}::{name};")
        for name in self.random.sample(FUNCTIONS, self.random.randint(0, 2)):
            self.add_functions(name, bases)
        if self.random.random() < 0.3:
            self.lines.append("  friend struct Friend;")
        if self.random.random() < 0.3:
            self.lines.append(f"  friend class C{self.random.randint(number, self.count)};")
        self.lines.append(f"  void f{number}(::C{self.random.randint(0, number)} *p, ::C{number} *q) {{")
        for _ in range(self.random.randint(0, 4)):
            other = f"C{self.random.randint(0, number)}::"
            way = self.pick(["", "p->", "q->", "this->", "q->" + other, other])
            self.lines.append(f"    use(sizeof({way}{self.use()}));")
        self.lines += ["  }", "};"]

    def add_to_namespace(self, number):
        """A line that opens one, perhaps inside another one, or the file's own."""
        inside = self.pick([[], [], [0], [0], [0], [0, 0]])
        inside = [self.pick(SPACES + " ") for _ in inside]
        space = lambda: "::".join(self.random.sample(SPACES, self.pick([1, 1, 1, 2])))
        name = self.pick(NAMES)
        what = self.pick([
            f"extern char {name}[{self.size()}];", f"extern char {name}[{self.size()}];", f"extern char {name}[{self.size()}];",
            f"using namespace {space()};", f"using namespace {space()};", f"namespace {self.pick(SPACES)} = {space()};",
            f"struct {self.pick(SPACES)} {{ static char {name}[{self.size()}]; }};", f"using {space()}::{name};",
            *[f"void w{number}() {{ use(sizeof({way}{name})); }}" for way in ["", "", "", "::", f"{space()}::", f"{space()}::"]]])
        self.lines.append(" ".join(f"namespace {one} {{" for one in inside) + " " + what + " }" * len(inside))

    def add_functions(self, name, bases):
        """Of one name, each with parameters of its own, and with its own access."""
        if bases and self.random.random() < 0.3:
            self.lines.append(f"  using C{self.pick(bases)}::{name};")
        for parameter in self.random.sample(list(PARAMETERS), self.random.randint(1, 3)):
            self.lines.append(self.pick(["", "", "public:", "protected:", "private:"]))
            self.lines.append(f"  {self.pick(['', 'static '])}char (&{name}({parameter}))[{self.size()}];")

    def use(self):
        if self.random.random() < 0.6:
            return self.pick(NAMES)
        return f"{self.pick(FUNCTIONS)}({self.pick(list(PARAMETERS.values()))})"

    def add_function(self, begin, end):
        self.lines.append(begin)
        for _ in range(8):
            self.lines.append(f"  use(sizeof(p{self.random.randrange(self.count)}->{self.use()}));")
        for _ in range(4):
            target, source = self.random.randrange(self.count), self.random.randrange(self.count)
            self.lines.append(f"  {{ ::C{target} *b = p{source}; use(sizeof(b)); }}")
        self.lines.append(end)


def errors(lines, compiler=CLANG + ["-fsyntax-only", "-"]):
    run = subprocess.run(compiler, input="\n".join(lines), capture_output=True, text=True)
    return {int(n): text for n, text in reversed(re.findall(r"<stdin>:(\d+):\d+: error: (.*)", run.stderr))}  # a line's first


def without_use(line):
    """The namespaces that a line opens stay."""
    return re.sub(r"void w\d+.*?; }", "", line)


def declarations_without_errors(lines):
    """Only uses shall differ: what clang refuses in a class goes."""
    while wrong := [n for n in errors(map(without_use, lines)) if "use(" not in without_use(lines[n - 1])]:
        for n in wrong:
            is_head = lines[n - 1].startswith(("struct C", "class C"))
            lines[n - 1] = re.sub(" : .*", " {", lines[n - 1]) if is_head else ""
    return lines


def sizes(lines):
    """The size that clang has for each use, by line."""
    run = subprocess.run(CLANG + ["-S", "-emit-llvm", "-g1", "-o", "-", "-"], input="\n".join(lines), capture_output=True, text=True)
    places = dict(re.findall(r"^!(\d+) = !DILocation\(line: (\d+)", run.stdout, re.M))
    calls = re.findall(r"call void @_Z3usei\(i32 noundef (\d+)\).*!dbg !(\d+)", run.stdout)
    return {int(places[place]): size for size, place in calls}


def front_end_errors(front_end, path, lines):
    path.write_text("\n".join(lines) + "\n")
    run = limited.run([*front_end.split(), *FRONT_END, str(path)])
    if run.returncode not in (0, 2):
        return {0: run.stderr}
    return {int(n): text for n, text in re.findall(r'", line (\d+): error: (.*)', run.stderr)}


def differences(front_end, seed):
    path = pathlib.Path(f"/tmp/random_classes_{seed}_{os.getpid()}.cc")  # other runs may be at the same seed
    lines = declarations_without_errors(Program(seed).lines)
    wrong = errors(lines)
    found = front_end_errors(front_end, path, lines)
    # A name that is unknown everywhere is reported once. Classes don't have their own names as members. "using" brings
    # nothing from an ambiguous base. In sizeof, members need no object, as with g++.
    silent = {n for n, text in wrong.items()
              if re.search(r"undeclared identifier|unknown type name|'C\d' is a|invalid use of non-static data member", text)}
    differing = sorted(n for n in found.keys() ^ wrong.keys() if n not in silent and "  using" not in lines[n - 1])
    if differing:
        by_gcc = errors(lines, GCC)
        differing = [n for n in differing if (n in found) != (n in by_gcc)]
    if differing or any("  using" in lines[n - 1] for n in found):
        return [f"{path}:{n}: clang: {wrong.get(n)}; here: {found.get(n)}" for n in differing]
    for n in wrong.keys() | found.keys():
        lines[n - 1] = without_use(lines[n - 1]) if "void w" in lines[n - 1] else ""
    for n, size in sizes(lines).items():
        lines[n - 1] = re.sub(r"use\((sizeof\(.*?\))\);", rf"{{ typedef char t[\1 == {size} ? 1 : -1]; }}", lines[n - 1])
    found = front_end_errors(front_end, path, lines)
    if not found:
        path.unlink()
    return [f"{path}:{n}: another member than clang's: {text}" for n, text in found.items()]


if __name__ == "__main__":
    generators.main(differences, Program)
