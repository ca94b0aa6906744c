#!/usr/bin/env python3
"""Random templates: does each use mean the partial specialisation, or the function template, that it means to clang and g++?

    random_templates.py BUILD/fe 1-100 [plain|modern]    the programs of these seeds; those that differ stay in /tmp
    random_templates.py SEED plain                       prints one

Each specialisation and each function has a size of its own, and each line is judged alone: it is refused, or has a size.
Where clang and g++ see it in their own ways, anything is right. Modern ones are C++11, with packs and &&.
"""
import os
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

CLANG = ["clang-14", "-x", "c++", "-m32", "-w", "-ferror-limit=0", "-fno-caret-diagnostics", "-S", "-o", "-",
         "-Wno-invalid-partial-specialization", "-Wno-unusable-partial-specialization"]
GCC = ["g++", "-m32", "-w", "-S", "-o", "-"]
FRONT_END = ["--opencl=0", "--c++", "--no_code_gen", "--no_warnings", "--no_wrap_diagnostics", "--error_limit=100000",
             "--il-read"]

SIZE_IN_ASSEMBLY = r"\bu(\d+):\s+\.long\s+(\d+)"
DIALECTS = {"plain": (["-std=gnu++98"], []), "modern": (["-std=gnu++11"], ["--c++11", "--gnu_version=40600"])}

# The values that a template takes, and what they may be.
VALUES = {"int": ["1", "2"], "short": ["1", "2"], "unsigned": ["1", "2"], "bool": ["true", "false"], "int *": ["&n", "&m"],
          "const int *": ["&n", "&c"], "int &": ["n", "m"], "const int &": ["n", "c"], "int S::*": ["&S::m", "&S::k"],
          "template <class> class": ["A", "C"]}
NUMBERS = ["int", "short", "unsigned"]


# A type is written around the place of its name, "@", so that pointers and arrays find theirs: int (*@)[2].
def pointing(kind, sign):
    before, after = kind.split("@")
    return f"{before}({sign}@){after}" if after else f"{before}{sign}@"


def constant(kind):
    return kind if kind.startswith("const ") else "const " + kind


class Program(generators.Choices):
    def __init__(self, seed, dialect):
        super().__init__(seed)
        self.references = ["&", "&&"] if dialect == "modern" else ["&"]
        self.slots = ["class", self.pick(["class", *VALUES])]
        self.has_templates = self.chance(0.3)              # as parameters: clang and g++ take a B for one, too
        self.patterns, self.parameters_of_f = [], []       # so that uses can be made to fit them
        self.lines = ["struct S { int m, k; }; extern int n, m; extern const int c;",
                      "template <class T> struct A { }; template <class T> struct C { };",
                      "template <class T, class U> struct B { }; template <int N> struct V { }; template <short N> struct W { };",
                      "template <class T, T N> struct Q { };",
                      f"struct D : A<int>, {'' if self.has_templates else 'B<char, S *>, '}V<1> {{ }}; int g(int); char g(char *, S); void h(S);",
                      f"template <{', '.join(self.slots)}> struct M {{ char c[1]; }};"]
        for size in range(2, self.random.randint(4, 8)):
            self.add_specialization(size)
        for number in range(8):
            self.lines.append(f"typedef {self.type(2, {}).replace('@', f't{number}')};")
        for size in range(1, self.random.randint(3, 6)):
            self.add_function(size)
        self.first_use = len(self.lines)
        for _ in range(16):
            pattern = self.pick([self.patterns[0], *self.patterns])
            self.lines.append(f"int u{len(self.lines) + 1} = sizeof(M<{', '.join(self.fitting(text) for text in pattern)} >);")
        for _ in range(16):
            number = len(self.lines) + 1
            argument = pointing(self.fitting(self.pick(self.parameters_of_f)), "&").replace("@", f"v{number}")
            first = self.pick([f"v{number}"] * 12 + ["D()", "*(D *)0", "(D *)0", "g", "&g", "h", "&h"])
            other = self.pick(["1", "n", "c", "&n", "&c", f"v{number}", self.pick(["g", "&g", "h", "&h"]), "V<1>()", "A<int>()"])
            # With other types Q is an error in its own line, which isn't the use's.
            has_numbers = any(re.search("Q<[XY]", kind) for kind in self.parameters_of_f)
            given = self.pick([""] * 9 + (["<int>"] if has_numbers else ["<int>", "<char *>", "<S, 1>"]))
            self.lines.append(f"extern {argument}; int u{number} = sizeof f{given}({first}, {other});")

    # `names`: the parameters that it may use, and what they are.
    def type(self, depth, names):
        if depth == 0 or self.chance(0.25):
            classes = [name for name, kind in names.items() if kind == "class"]
            return self.pick(classes * 3 + ["int", "char", "S", "D"]) + " @"
        inner = self.type(depth - 1, names)
        is_object = not inner.endswith(")")
        kind = self.random.randrange(13)
        if kind < 3:
            return pointing(inner, "*")
        if kind == 3:
            return pointing(inner, "*const ")
        if kind == 4:
            return constant(inner)
        if kind == 5 and is_object:
            return inner + f"[{self.number(names)}]"
        if kind == 6 and is_object and not inner.endswith("]"):
            return inner + f"({self.type(depth - 1, names).replace('@', '')})"
        if kind == 7:
            return pointing(inner, "S::*")
        if kind == 8:
            templates = [name for name, kind in names.items() if kind == "template <class> class"]
            return f"{self.pick(templates * 3 + ['A'])}<{inner.replace('@', '')} > @"
        if kind == 9:
            return f"B<{inner.replace('@', '')}, {self.type(depth - 1, names).replace('@', '')} > @"
        if kind == 11:
            return f"Q<{self.pick(['int', 'short', *(name for name in names if name in 'XY')])}, {self.number(names)}> @"
        return self.pick(["V", "W"]) + f"<{self.number(names)}> @" if kind == 10 else inner

    def number(self, names):
        return self.pick([name for name, kind in names.items() if kind in NUMBERS] * 2 + ["1", "2"])

    def parameters(self):
        names = {name: "class" for name in ["X", "Y"][:self.random.randint(1, 2)]}
        if self.chance(0.5):
            names["N"] = self.pick(NUMBERS)
        if self.has_templates and self.chance(0.5):
            names["Z"] = "template <class> class"
        return names

    def argument(self, slot, names):
        if slot == "class":
            kind = self.type(2, names)
            return (pointing(kind, self.pick(self.references)) if self.chance(0.3) else kind).replace("@", "")
        if self.chance(0.4):
            return self.pick(VALUES[slot])
        names["K"] = slot if self.chance(0.7) else self.pick(VALUES)
        return "K"

    def add_specialization(self, size):
        names = self.parameters()
        arguments = [self.argument(slot, names) for slot in self.slots]
        used = [name for name in names if re.search(rf"\b{name}\b", " ".join(arguments))]
        self.patterns.append(arguments)
        head = ", ".join(f"{names[name]} {name}" for name in used)
        self.lines.append(f"template <{head}> struct M<{', '.join(arguments)} > {{ char c[{size}]; }};")

    def add_function(self, size):
        names = self.parameters()
        kind = self.type(self.random.randrange(3), names)
        self.parameters_of_f.append(kind)
        if not re.search(r"\*.*\[", kind):  # int *[2] as const int *const (&)[2] is newer C++
            kind = self.pick([kind, pointing(constant(kind), "&"), *(pointing(kind, sign) for sign in self.references)])
        other = self.pick(["..."] * 8 + ["int", "X", "X &", "const X &", "X *", "const X *", "int (*)(X)", "int (&)(X)"])
        if len(self.references) > 1 and self.chance(0.3):
            names["P"] = "class..."
            other = self.pick(["P...", "P &...", "P &&...", "const P &...", "P *...", "V<M>...", "A<P>..."])
            names["M"] = "int..."
        # As they come: clang compares references of two functions only where their parameters have the same numbers.
        used = [name for name in dict.fromkeys(re.findall(r"\w+", f"{kind} {other}")) if name in names]
        head = f"template <{', '.join(f'{names[name]} {name}' for name in used)}> " if used else ""
        self.lines.append(f"{head}char (&f({kind.replace('@', '')}, {other}))[{size}];")

    def fitting(self, argument):
        argument = re.sub(r"\bN\b", lambda _: self.pick("12"), argument)
        if argument == "K":
            return self.pick(VALUES[self.slots[1]])
        argument = re.sub("Q<[XY]", lambda _: "Q<" + self.pick(["int", "short", "char"]), argument)
        argument = re.sub(r"\bZ\b", lambda _: self.pick("AC"), argument)
        return re.sub(r"\b[XY]\b", lambda _: self.pick(["int", "char", "S", *[f"t{n}" for n in range(8)]]), argument)


def outcomes(command, file, lines, pattern=SIZE_IN_ASSEMBLY):
    """What each line is: None for an error, a size, or nothing."""
    found = {}
    while True:
        file.write_text("\n".join("" if number in found else line for number, line in enumerate(lines, 1)) + "\n")
        run = limited.run([*command, str(file)])
        errors = re.findall(r"(?:line |cpp:)(\d+)(?::\d+)?: (?:catastrophic |internal compiler )?error", run.stderr)
        wrong = dict.fromkeys(map(int, errors))
        if not wrong and not run.returncode:
            return found | {int(line): int(size) for line, size in re.findall(pattern, run.stdout)}
        if wrong.keys() <= found.keys():
            raise ValueError(f"{file} ends with {run.returncode}: {run.stderr[-300:]}")
        found |= wrong


def differences(front_end, seed, dialect):
    program = Program(seed, dialect)
    file = pathlib.Path(f"/tmp/random_templates_{seed}_{dialect}_{os.getpid()}.cpp")  # other runs may be at the same seed
    lines = list(program.lines)
    theirs, ours = DIALECTS[dialect]
    compilers = [([*CLANG, *theirs], SIZE_IN_ASSEMBLY), ([*GCC, *theirs], SIZE_IN_ASSEMBLY),
                 ([*front_end.split(), *FRONT_END, *ours], r"variable u(\d+): int, .*static init: (\d+)")]
    judge = lambda text: [outcomes(command, file, text, size) for command, size in compilers]
    # Declarations that somebody refuses would change what the uses mean.
    clang, gcc, own = judge(lines[:program.first_use])
    wrong = [line for line in own if line not in clang and line not in gcc]
    for line in {*clang, *gcc, *own}:
        lines[line - 1] = ""
    clang, gcc, own = judge(lines)
    wrong += [line for line in clang if clang[line] == gcc.get(line) != own.get(line)]
    file.write_text("\n".join(lines) + "\n")
    if not wrong:
        file.unlink()
    return [f"{file}:{line}: {program.lines[line - 1]} is {own.get(line)}, not {clang.get(line)}"
            for line in wrong]


if __name__ == "__main__":
    generators.main(differences, Program, DIALECTS)
