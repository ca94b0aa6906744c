#!/usr/bin/env python3
"""Random OpenCL C programs without undefined behaviour, run by build/run and compared with what clang makes of them:

    random_programs.py BUILD/run 1-100         the programs of these seeds; those that differ stay in /tmp
    random_programs.py BUILD/run 1-100 gpus    on a GPU each, of any family and at any level
    random_programs.py SEED                    prints one

A program has variables of all kinds; statements change them, and at the end the kernel writes out every one. Signed
numbers are added, multiplied and shifted as unsigned ones, divisors are never 0, indices stay inside.
"""
import pathlib
import random
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

BITS = {"char": 8, "uchar": 8, "short": 16, "ushort": 16, "int": 32, "uint": 32, "long": 64, "ulong": 64}
INTEGERS = list(BITS)
FLOATS = ["float", "double"]
WIDTHS = [2, 3, 4, 8, 16]
OUTPUTS = 600
SECONDS = 20          # for a compile and a run


def run_limited(command):
    return limited.run(command, SECONDS)


def unsigned(kind):
    return kind if kind.startswith("u") else "u" + kind


class Program(generators.Choices):
    def __init__(self, seed, divides_floats=True):
        super().__init__(seed)
        self.divides_floats = divides_floats   # GPUs may round their quotients otherwise
        self.lines = []
        self.functions = []   # (name, result, parameters)
        self.variables = []   # (name, shape, type, count): what is in scope
        self.fields = [(f"f{i}", self.pick(INTEGERS)) for i in range(self.random.randrange(1, 5))]
        inner = [(f"m{i}", self.pick(INTEGERS)) for i in range(self.random.randrange(1, 4))]
        self.members = self.fields + [(f"n.{name}", kind) for name, kind in inner]
        declare = lambda fields: " ".join(f"{kind} {name};" for name, kind in fields)
        self.lines += ["#pragma OPENCL EXTENSION cl_khr_fp64 : enable",
                       "#ifdef __clang__",      # which has no library here
                       "#define CONVERT(T, x) __builtin_convertvector(x, T)",
                       "#else",
                       "#define CONVERT(T, x) convert_##T(x)",
                       "#endif",
                       "union U { ulong i; short s[4]; char b[8]; };",
                       f"struct N {{ {declare(inner)} }};",
                       f"struct S {{ {declare(self.fields)} struct N n; }};",
                       f"constant struct S g = {{{', '.join('7' for _ in self.fields)}, {{{', '.join('9' for _ in inner)}}}}};"]
        for i in range(self.random.randrange(3)):
            self.function(f"f{i}")
        self.kernel()

    # ---- Choices

    def variable(self, shape, kind=None, count=None):
        found = [v for v in self.variables if v[1] == shape and kind in (None, v[2]) and count in (None, v[3])]
        return self.pick(found) if found else None

    def new_name(self):
        return self.name("v")

    # ---- Expressions. Each has exactly the type that was asked for.

    def literal(self, kind):
        value = self.pick([0, 1, 2, 7, self.random.randrange(256), self.random.randrange(1 << BITS[kind] - 1)])
        return f"({kind}){value}" + ("ul" if BITS[kind] == 64 else "")

    def integer(self, kind, depth):
        any_integer = lambda: self.integer(self.pick(INTEGERS), depth - 1)
        same = lambda: self.integer(kind, depth - 1)
        wide = unsigned(kind) if BITS[kind] >= 32 else "uint"
        if depth <= 0:
            scalar = self.variable("scalar")
            if scalar and self.chance(0.8):
                return f"({kind}){scalar[0]}"
            return self.literal(kind)
        form = self.random.randrange(14)
        if form < 3:
            return f"({kind})(({wide}){same()} {self.pick('+-*')} ({wide}){same()})"
        if form == 3:
            return f"({kind})(({wide}){same()} {self.pick('/%')} (({wide}){same()} | 1))"
        if form == 4:
            return f"({kind})({same()} {self.pick('&|^')} {same()})"
        if form == 5:
            return f"({kind})(({wide}){same()} << ({any_integer()} & 7))"
        if form == 6:
            return f"({kind})({same()} >> ({any_integer()} & 7))"
        if form == 7:
            return f"({kind})({any_integer()} {self.pick(['<', '>', '<=', '>=', '==', '!=', '&&', '||'])} {any_integer()})"
        if form == 8:
            return f"({kind})({any_integer()} ? {same()} : {same()})"
        if form == 9:
            return f"({kind})({self.pick('~!')}{any_integer()})"
        if form == 10 and self.functions:
            name, _, parameters = self.pick(self.functions)
            arguments = [self.structure() if p == "struct S" else self.integer(p, depth - 2) for p in parameters]
            return f"({kind}){name}({', '.join(arguments)})"
        if form == 11 and (array := self.variable("array")):
            return f"({kind}){array[0]}[{self.integer('uint', depth - 2)} % {array[3]}]"
        if form == 12:
            return f"({kind}){self.structure()}.{self.pick(self.members)[0]}"
        if form == 13 and (vector := self.variable("vector")):
            return f"({kind}){vector[0]}.s{self.random.randrange(vector[3]):x}"
        return same()

    def structure(self):
        known = self.variable("struct")
        return known[0] if known else "g"

    def swizzle(self, vector, count):
        return f"{vector[0]}.s" + "".join(f"{self.random.randrange(vector[3]):x}" for _ in range(count))

    def pieces(self, kind, count):
        """Vectors and scalars that fill so many lanes."""
        while count:
            width = self.pick([n for n in [1, 1] + WIDTHS if n <= count])
            yield self.vector(kind, width, 0) if width > 1 else self.integer(kind, 0)
            count -= width

    def reshaped(self, kind, count):
        """Lanes of other vectors, by all the ways there are to name them."""
        same_kind = self.variable("vector", kind)
        any_vector = self.variable("vector", None, count)
        twice = self.variable("vector", kind, 2 * count)
        same_size = [v for v in self.variables if v[1] == "vector" and v[3] != 3 != count and
                     v[3] * BITS[v[2]] == count * BITS[kind]]
        choices = [f"({kind}{count})({', '.join(self.pieces(kind, count))})"] * 2
        if same_kind:
            choices += [self.swizzle(same_kind, count)] * 2
            if same_kind[3] <= 4 >= count:
                choices.append(f"{same_kind[0]}.{''.join(self.random.choices('xyzw'[:same_kind[3]], k=count))}")
        if any_vector:
            choices.append(f"CONVERT({kind}{count}, {any_vector[0]})")
        if twice:
            choices += [f"{twice[0]}.{half}" for half in ("lo", "hi", "odd", "even")]
        if same_size:
            choices.append(f"as_{kind}{count}({self.pick(same_size)[0]})")
        return self.pick(choices)

    def vector(self, kind, count, depth):
        known = self.variable("vector", kind, count)
        if depth <= 0:
            if known and self.chance(0.7):
                return known[0]
            elements = [self.integer(kind, 0) for _ in range(self.pick([1, count]))]
            return f"({kind}{count})({', '.join(elements)})"
        same = lambda: self.vector(kind, count, depth - 1)
        is_unsigned = kind.startswith("u")
        form = self.random.randrange(11)
        if form > 7:
            return self.reshaped(kind, count)
        if form < 3:
            return f"({same()} {self.pick('+-*' if is_unsigned else '&|^')} {same()})"
        if form == 3:
            return f"({same()} {self.pick(['<<', '>>'])} {same()})"
        if form == 4:
            return f"(~{same()})"
        if form == 5 and not is_unsigned:
            other = self.pick([kind, unsigned(kind)])
            sides = [self.vector(other, count, depth - 1) for _ in range(2)]
            return f"({sides[0]} {self.pick(['<', '>=', '==', '!=', '&&', '||'] if other == kind else ['<', '>='])} {sides[1]})"
        if form == 6 and (other := self.variable("vector", kind)):
            return self.swizzle(other, count)
        if form == 7 and count > 3:
            return f"({kind}{count})({self.vector(kind, count // 2, 0)}, {self.vector(kind, count // 2, 0)})"
        return same()

    def floating(self, kind, depth):
        known = self.variable("float", kind)
        if depth <= 0:
            if known and self.chance(0.7):
                return known[0]
            return f"({kind}){self.pick(['0.0', '1.5', '-2.25', '1e10', '0.1'])}"
        same = lambda: self.floating(kind, depth - 1)
        form = self.random.randrange(7)
        if form < 3:
            return f"({same()} {self.pick('+-*/' if kind == 'double' or self.divides_floats else '+-*')} {same()})"
        if form == 3:
            return f"({kind}){self.integer(self.pick(INTEGERS), depth - 1)}"
        if form == 4:
            return f"({kind}){self.floating(self.pick(FLOATS), depth - 1)}"
        if form == 5:
            return f"({same()} {self.pick(['<', '>=', '==', '!='])} {same()} ? {same()} : {same()})"
        return f"(- {same()})"

    # ---- Statements

    def write(self, text, level):
        self.lines.append("  " * level + text)

    def declare(self, level):
        name, kind, count = self.new_name(), self.pick(INTEGERS), self.pick(WIDTHS)
        shape = self.pick(["scalar", "scalar", "vector", "vector", "array", "struct", "float", "union"])
        if shape == "scalar":
            text = f"{kind} {name} = {self.integer(kind, 2)}"
        elif shape == "vector":
            text = f"{kind}{count} {name} = {self.vector(kind, count, 1)}"
        elif shape == "array":
            values = [self.integer(kind, 1) for _ in range(self.random.randrange(1, count + 1))]
            text = f"{kind} {name}[{count}] = {{{', '.join(values)}}}"
        elif shape == "struct":
            fields = ", ".join(self.integer(field, 1) for _, field in self.fields)
            text = f"struct S {name} = " + self.pick([self.structure(), f"{{{fields}}}"])
        elif shape == "float":
            kind = self.pick(FLOATS)
            text = f"{kind} {name} = {self.floating(kind, 2)}"
        else:
            text = f"union U {name} = {{{self.integer('ulong', 1)}}}"
        self.write(text + ";", level)
        self.variables.append((name, shape, kind, count))

    def change(self, level):
        if not self.variables:
            return
        name, shape, kind, count = self.pick(self.variables)
        if shape == "scalar":
            if BITS[kind] < 32 or kind.startswith("u"):
                operator = self.pick(["+=", "-=", "&=", "^=", "=", "="])
                text = self.pick([f"{name}++", f"--{name}", f"{name} {operator} {self.integer(kind, 2)}"])
            else:
                text = f"{name} = {self.integer(kind, 3)}"
        elif shape == "vector":
            part = self.pick([n for n in WIDTHS if n <= count])
            target = name + ".s" + "".join(f"{i:x}" for i in self.random.sample(range(count), part))
            text = self.pick([f"{name} = {self.vector(kind, count, 2)}", f"{target} = {self.vector(kind, part, 1)}"])
        elif shape == "array":
            place = f"{self.integer('uint', 1)} % {count}"
            text = self.pick([f"{name}[{place}]", f"*({name} + {place})"]) + f" = {self.integer(kind, 2)}"
        elif shape == "struct":
            member, field = self.pick(self.members)
            text = self.pick([f"{name}.{member}", f"(&{name})->{member}"]) + f" = {self.integer(field, 2)}"
        elif shape == "float":
            text = f"{name} {self.pick(['=', '+=', '*='])} {self.floating(kind, 2)}"
        elif shape == "union":
            text = f"{name}.{self.pick(['i', 's[1]', 'b[5]'])} = {self.integer('int', 2)}"
        else:
            return
        self.write(text + ";", level)

    def block(self, level, depth):
        outside = len(self.variables)
        for _ in range(self.random.randrange(1, 5)):
            self.statement(level, depth)
        del self.variables[outside:]

    def statement(self, level, depth):
        form = self.random.randrange(10 if depth else 6)
        if form < 5:
            return self.change(level)
        if form == 5:
            return self.declare(level)
        counter = self.new_name()
        if form == 6:
            self.write(f"if ({self.integer('int', 2)}) {{", level)
            self.block(level + 1, depth - 1)
            self.write("} else {", level)
            self.block(level + 1, depth - 1)
        elif form == 7:
            self.write(f"for (int {counter} = 0; {counter} < {self.random.randrange(1, 6)}; ++{counter}) {{", level)
            self.block(level + 1, depth - 1)
            self.write(f"  if ({self.integer('int', 1)}) {self.pick(['break', 'continue'])};", level)
        elif form == 8:
            self.write(f"for (int {counter} = 3; {counter}-- > 0;) {{", level)
            self.block(level + 1, depth - 1)
        else:
            self.write(f"switch ({self.integer('int', 2)} & 7) {{", level)
            for label in ["case 0", "case 2 ... 4", "default"]:
                self.write(f"{label}: {{", level)
                self.block(level + 1, depth - 1)
                self.write("}" + self.pick(["", " break;"]), level)
        self.write("}", level)

    # ---- Functions

    def function(self, name):
        result, parameters = self.pick(INTEGERS), [self.pick(INTEGERS + ["struct S"]) for _ in range(2)]
        self.variables = [(self.new_name(), "struct" if p == "struct S" else "scalar", p, 1) for p in parameters]
        declared = ", ".join(f"{v[2]} {v[0]}" for v in self.variables)
        self.write(f"static inline {result} {name}({declared}) {{", 0)
        self.block(1, self.random.randrange(2))
        self.write(f"return {self.integer(result, 2)};", 1)
        self.write("}", 0)
        self.functions.append((name, result, parameters))

    def kernel(self):
        self.variables = []
        self.write("kernel void k(global ulong* out, global const int* in) {", 0)
        for i in range(4):
            name, kind = self.new_name(), self.pick(INTEGERS)
            self.write(f"{kind} {name} = ({kind})in[{i}];", 1)
            self.variables.append((name, "scalar", kind, 1))
        for _ in range(self.random.randrange(8, 25)):
            self.statement(1, 3)
        for value in self.values():
            self.write(f"*out++ = {value};", 1)
        self.write("}", 0)

    def values(self):
        """What all variables in scope hold."""
        return [value for name, shape, kind, count in self.variables
                for value in {"scalar": [name], "union": [f"{name}.i"],
                              "vector": [f"{name}.s{i:x}" for i in range(count)],
                              "array": [f"{name}[{i}]" for i in range(count)],
                              "struct": [f"{name}.{member}" for member, _ in self.members],
                              # NaNs differ in bits that mean nothing.
                              "float": [f"{name} != {name} ? 0 : as_{'uint' if kind == 'float' else 'ulong'}({name})"]
                              }[shape]]


OPENCL = ["-x", "cl", "-cl-std=CL1.2", "-Xclang", "-finclude-default-header"]     # to clang
CALL = f"""import ctypes, sys
outputs, inputs = (ctypes.c_uint64 * {OUTPUTS})(), [int(word) for word in sys.argv[2:]]
ctypes.CDLL(sys.argv[1]).k(outputs, (ctypes.c_int * len(inputs))(*inputs))
print("u64[]:" + ",".join(map(str, outputs)))"""


def clangs_result(source, inputs, language=OPENCL):
    library = source.with_suffix(".so")
    subprocess.run(["clang-14", *language, "-w", "-O0", "-ffp-contract=off", "--target=x86_64-linux-gnu", "-fPIC",
                    "-shared", "-nostdlib", "-o", library, source], check=True)
    return run_limited([sys.executable, "-c", CALL, library, *map(str, inputs)]).stdout.strip()


def differences(run, seed, on_gpu=False):
    choices = random.Random(seed)
    inputs = choices.choices([0, 1, -1, 7, -123456789, 2**31 - 1], k=4)
    runs = [["-o", f"{level} -w -Dcl_khr_fp64=1"] for level in ["-O0", "-O3"]]
    if on_gpu:
        level = choices.choice(generators.GPU_LEVELS)
        chip = choices.choice(generators.GPUS)
        runs = [["-t", chip, "-o", f"{level} -w -Dcl_khr_fp64=1"] + choices.choice([[], ["-w"]])]
    with tempfile.TemporaryDirectory() as directory:
        source = pathlib.Path(directory) / "program.cl"
        source.write_text(Program(seed, divides_floats=not on_gpu).text())
        expected = clangs_result(source, inputs)
        for options in runs:
            done = run_limited(run.split() + options + [source, f"u64[{OUTPUTS}]:0", "i32[]:" + ",".join(map(str, inputs))])
            if done.stdout.split("\n")[0] != expected:
                kept = pathlib.Path(tempfile.gettempdir()) / f"random-program-{seed}.cl"
                kept.write_text(source.read_text())
                problem = "gives other results" if done.returncode >= 0 else f"ends with signal {-done.returncode}"
                return [f"seed {seed}, {' '.join(options)}: {kept} {problem}\n{done.stderr[-1000:]}"]
    return []


if __name__ == "__main__":
    generators.main(differences, Program)
