#!/usr/bin/env python3
"""Random OpenCL C kernels that reach for every kind of memory, on GPUs and on the host:

    random_memories.py BUILD/run 1-100     the kernels of these seeds; those that differ stay in /tmp
    random_memories.py SEED                prints one

They are small, so that private arrays can become registers, also long ones. Work-items read and change elements at places
that they compute, by an array's name, through pointers that ifs choose, and in functions that stay, which take numbers and
pointers in any order. Tables of the program are constant or written; a volatile buffer is filled while a GPU's kernel runs.
"""
import pathlib
import random
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

NUMBERS = ["char", "ushort", "uint", "uint", "long", "float", "uint4", "uchar2"]
ELEMENTS = ["uint", "uint", "uint", "uchar", "short", "ulong", "struct Pair"]
LATE = 5


class Memories(generators.Choices):
    def __init__(self, seed):
        super().__init__(seed)
        self.lines, self.functions = [], []
        self.is_hot = self.chance(0.3)         # it does little but use a private array of 66 words or more
        self.element = "struct Pair" if self.is_hot else self.pick(ELEMENTS)
        self.fields = [".a", ".b"] if self.element == "struct Pair" else [""]
        self.items = self.pick([1, 3, 64, 65])
        self.arrays = []       # that a piece of code may name: (name, space, elements, whether it may write them)
        self.numbers = []      # of type uint
        self.targets = []      # those among them that statements change
        self.write("struct Pair { uint a, b; };")
        self.write("uint three() { return 3; }")   # takes any arguments
        self.tables()
        tables = list(self.arrays)
        for i in range(0 if self.is_hot else self.random.randrange(4)):
            self.arrays = list(tables)
            self.function(f"f{i}")
        self.arrays = tables
        self.kernel()

    def write(self, text, level=0):
        self.lines.append("  " * level + text)

    def length(self):
        return self.pick([1, 4, 7, 16, self.random.randrange(20, 50), self.random.randrange(66, 100)])

    def values(self, count):
        value = lambda: f"{self.random.randrange(100)}"
        return ", ".join(f"{{{value()}, {value()}}}" if len(self.fields) > 1 else value() for _ in range(count))

    def tables(self):
        for _ in range(self.random.randrange(5)):
            name, count = self.name("t"), self.length()
            kind = self.pick(["constant", "constant", "static const", "static"])
            if kind == "static" and self.chance(0.5):      # each work-item has its own part
                self.write(f"static {self.element} {name}[{self.items}][{count}];")
                self.arrays.append((f"{name}[item]", "", count, True))
            else:
                self.write(f"{kind} {self.element} {name}[{count}] = {{{self.values(count)}}};")
                self.arrays.append((name, "constant" if kind == "constant" else "", count, False))
        for space, kind in ("", "static const"), ("constant", "constant"):
            found = [array for array in self.arrays if array[1] == space and not array[3]]
            if found and self.chance(0.2):
                chosen, rows = [self.pick(found) for _ in range(3)], self.name("rows")
                self.write(f"{kind} {self.element}* {'const' if not space else space} {rows}[3] = {{{', '.join(array[0] for array in chosen)}}};")
                self.arrays.append((f"{rows}[n % 3]", space, min(array[2] for array in chosen), False))

    def pointer(self, space, is_written):
        return f"{space} {'' if is_written or space == 'constant' else 'const '}{self.element}*".strip()

    # ---- Expressions, of type uint

    def number(self, depth=2):
        form = self.random.random()
        if not depth or form < 0.3:
            return self.pick(self.numbers) if self.numbers and self.chance(0.8) else f"{self.random.randrange(40)}u"
        if form < 0.34:
            return f"three({', '.join(self.number(0) for _ in range(self.random.randrange(4)))})"
        if form < 0.6:
            return f"({self.number(depth - 1)} {self.pick('+-*^&')} {self.number(depth - 1)})"
        if form < 0.9 and self.arrays:
            return f"(uint){self.place(self.pick(self.arrays), depth - 1)}"
        return f"({self.number(depth - 1)} >> {self.random.randrange(9)})"

    def place(self, array, depth=1):
        name, _, count, _ = array
        index = self.random.randrange(count) if self.chance(0.3) else f"{self.number(depth)} % {count}"
        return f"{name}[{index}]{self.pick(self.fields)}"

    # ---- Statements

    def block(self, level, depth, counter=()):
        known = len(self.arrays), len(self.numbers)
        self.numbers += counter
        for _ in range(self.random.randrange(1, 4)):
            self.statement(level, depth)
        del self.arrays[known[0]:], self.numbers[known[1]:]

    def statement(self, level, depth):
        written = [array for array in self.arrays if array[3]]
        form = self.random.random()
        if form < 0.25 and written:
            return self.write(f"{self.place(self.pick(written))} {self.pick(['=', '+=', '^='])} {self.number()};", level)
        if form < 0.35 and len(self.arrays) > 1:
            return self.choose(level)
        if form < 0.5 and self.functions:
            return self.write(f"{self.pick(self.targets)} += {self.call(self.pick(self.functions))};", level)
        if form < 0.58 and self.has_late:
            last = self.random.randrange(LATE)
            awaited, before = self.pick([(f"item % {last + 1}",) * 2, (last, last), (last, self.random.randrange(last + 1))])
            self.write(f"while (!late[{awaited}]) {{}}", level)
            return self.write(f"{self.pick(self.targets)} += late[{before}];", level)
        if form < 0.85 and depth:
            counter = self.name("i")
            head = self.pick([f"if ({self.number()} & 1)", f"for (uint {counter} = 0; {counter} < {self.pick([3, 9, 'n'])}; ++{counter})"])
            self.write(head + " {", level)
            self.block(level + 1, depth - 1, [counter] * (counter in head))
            return self.write("}", level)
        return self.write(f"{self.pick(self.targets)} {self.pick(['=', '+=', '^='])} {self.number(3)};", level)

    def heat(self, array, level):
        """So many accesses that the array had better lie in registers."""
        turn, other = self.name("i"), self.name("i")
        self.write(f"for (uint {turn} = 0; {turn} < n; ++{turn})", level)
        self.write(f"for (uint {other} = 0; {other} <= {turn}; ++{other}) {{", level + 1)
        place = lambda: f"{array[0]}[(x {self.pick('+^')} {self.pick([turn, other, 'y', 7])}) % {array[2]}]{self.pick(self.fields)}"
        self.write(f"{place()} {self.pick(['=', '+=', '^='])} {self.pick([turn, other, 'x'])};", level + 2)
        for _ in range(self.random.randrange(3, 9)):
            self.write(f"x {self.pick(['+=', '^='])} {place()} >> {self.random.randrange(3)};", level + 2)
        self.write("}", level + 1)

    def choose(self, level):
        """A pointer to one of several arrays."""
        space = self.pick(self.arrays)[1]
        found = [array for array in self.arrays if array[1] == space]
        chosen = [self.pick(found) for _ in range(self.pick([1, 2, 2, 3]))]
        name, is_written = self.name("p"), all(array[3] for array in chosen)
        self.write(f"{self.pointer(space, is_written)} {name} = {chosen[0][0]};", level)
        for array in chosen[1:]:
            self.write(f"if ({self.number()} & {self.pick([1, 2, 6])}) {name} = {array[0]};", level)
        self.arrays.append((name, space, min(array[2] for array in chosen), is_written))

    # ---- Functions

    def function(self, name):
        parameters, declared = [], []
        self.numbers, self.has_late = ["n"], self.chance(0.3)
        for _ in range(self.random.randrange(6)):
            own = self.name("a")
            if self.chance(0.5):
                kind = self.pick(NUMBERS)
                parameters.append(kind)
                declared.append(f"{kind} {own}")
                part = ".x" if kind[-1].isdigit() else ""
                self.numbers.append(f"(uint){own}{part}" if kind != "float" else f"(uint)(int){own}")
            else:
                space, is_written = self.pick(["constant", "constant", "", "", "", "global", "local"]), self.chance(0.4)
                count = self.pick([array[2] for array in self.arrays if array[1] == space] or [self.length()])
                is_written &= space != "constant"
                parameters.append((space, count, is_written))
                declared.append(f"{self.pointer(space, is_written)} {own}")
                self.arrays.append((own, space, count, is_written))
        for common in ["uint n", "uint item"] + ["volatile global const uint* late"] * self.has_late:
            at = self.random.randrange(len(parameters) + 1)
            parameters.insert(at, common.split()[-1])
            declared.insert(at, common)
        attribute = "__attribute__((noinline)) " if self.chance(0.7) else ""
        self.write(f"{attribute}static uint {name}({', '.join(declared)}) {{")
        self.write(f"uint sum = {' + '.join(self.numbers)};", 1)
        self.numbers, self.targets = ["sum", "sum", "n"], ["sum"]
        self.block(1, 2)
        self.write("return sum;", 1)
        self.write("}")
        self.functions.append((name, parameters))

    def call(self, function):
        """If there are arrays that are long enough for its pointers; else a number."""
        name, parameters = function
        arguments = []
        if "late" in parameters and not self.has_late:
            return self.number()
        for parameter in parameters:
            if parameter == "n":
                arguments.append(f"{self.number(1)} % 5")
            elif parameter in ("item", "late"):
                arguments.append(parameter)
            elif isinstance(parameter, str):
                arguments.append(f"({parameter}){self.pick(['', '(uchar)'] if parameter != 'float' else ['(uchar)'])}({self.number(1)})")
            else:
                space, count, is_written = parameter
                found = [a for a in self.arrays if a[1] == space and a[2] >= count and a[3] >= is_written]
                if not found:
                    return self.number()
                array = self.pick(found)
                arguments.append(array[0] + self.pick(["", f" + {self.random.randrange(array[2] - count + 1)}"]))
        return f"{name}({', '.join(arguments)})"

    # ---- The kernel

    def kernel(self):
        self.numbers, self.targets, self.has_late = ["x", "y"], ["x", "y"], True
        self.buffer, self.local = self.length(), self.length()
        self.write(f"kernel void k(global uint* out, global const {self.element}* in, global {self.element}* changed, "
                   "volatile global const uint* late, uint n) {")
        self.write("const uint item = get_global_id(0);", 1)
        self.write("uint x = item * 7 + n, y = n;", 1)
        self.write(f"changed += item * {self.buffer};", 1)
        self.arrays += [("in", "global", self.buffer, False), ("changed", "global", self.buffer, True)]
        local = self.chance(0.5) and self.local < 17
        if local:
            self.write(f"local {self.element} all[{self.items * self.local}];", 1)
            self.write(f"local {self.element}* mine = all + item * {self.local};", 1)
            self.write(f"for (uint i = 0; i < {self.local}; ++i) mine[i] = in[i % {self.buffer}];", 1)
            self.arrays.append(("mine", "local", self.local, True))
        for _ in range(1 if self.is_hot else self.random.randrange(4)):
            name, count = self.name("o"), self.random.randrange(33, 50) if self.is_hot else self.length()
            self.write(f"{self.element} {name}[{count}];", 1)
            self.write(f"for (uint i = 0; i < {count}; ++i) {name}[i] = in[i % {self.buffer}];", 1)
            self.arrays.append((name, "", count, True))
        if self.is_hot:
            self.heat(self.arrays[-1], 1)
        for function in self.functions:
            self.write(f"y += {self.call(function)};", 1)
        for _ in range(self.random.randrange(0 if self.is_hot else 2, 9)):
            self.statement(1, 2)
        for name, _, count, is_written in self.arrays:
            if is_written:
                self.write(f"for (uint i = 0; i < {count}; ++i) x = x * 3 + (uint){name}[i]{self.pick(self.fields)};", 1)
        self.write("out[2 * item] = x, out[2 * item + 1] = y;", 1)
        self.write("}")


def differences(run, seed):
    choices = random.Random(seed)
    kernel = Memories(seed)
    width = {"uchar": 8, "short": 16, "ulong": 64}.get(kernel.element, 32)
    count = kernel.buffer * len(kernel.fields)
    sequence = lambda length, least: ",".join(str(choices.randrange(least, 100)) for _ in range(length))
    words = ["-g", kernel.items, "-l", kernel.items]
    arguments = [f"u32[{2 * kernel.items}]:0", f"u{width}[]:{sequence(count, 0)}", f"u{width}[{kernel.items * count}]:1",
                 f"late:u32[]:{sequence(LATE, 1)}", f"u32:{choices.randrange(12)}"]
    with tempfile.TemporaryDirectory() as directory:
        source = pathlib.Path(directory) / "kernel.cl"
        source.write_text(kernel.text())
        start = lambda *options: limited.run([*run.split(), *options, *map(str, words), source, *arguments])
        host = start("-o", "-w")
        options = ["-t", choices.choice(generators.GPUS), "-o", f"{choices.choice(['-O0', '-O1', '-O2', '-O3'])} -w"]
        options += choices.choice([[], ["-w"]])
        found = start(*options)
        if not host.returncode and host.stdout == found.stdout:
            return []
        kept = pathlib.Path(tempfile.gettempdir()) / f"random-memories-{seed}.cl"
        kept.write_text(kernel.text())
        return [f"seed {seed}: run {' '.join(map(str, options + words))} {kept} {' '.join(arguments)}\n"
                f"{host.stderr[-500:]}{found.stderr[-500:] or 'gives other results than the host'}"]


if __name__ == "__main__":
    generators.main(differences, Memories)
