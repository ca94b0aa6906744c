#!/usr/bin/env python3
"""Random kernels over all integer functions, types and widths, with their results worked out here:

    random_integers.py RUN 1-100 [CHIP...]     RUN is the command that starts build/run; without chips: host and gpus

Each statement calls a function with variables of earlier ones; at the end a kernel writes out all of them. The programs
of wrong results stay in /tmp.
"""
import os
import pathlib
import random
import struct
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402

BITS = {"char": 8, "uchar": 8, "short": 16, "ushort": 16, "int": 32, "uint": 32, "long": 64, "ulong": 64}
WIDTHS = [1, 1, 2, 3, 4, 8, 16]
ITEMS, SLOT, INPUTS, STATEMENTS = 4, 128, 24, 60


def is_signed(kind):
    return not kind.startswith("u")


def unsigned(kind):
    return "u" + kind.lstrip("u")


def limits(kind):
    half = 1 << BITS[kind] - 1
    return (-half, half - 1) if is_signed(kind) else (0, 2 * half - 1)


def wrap(x, kind):
    low, _ = limits(kind)
    return (x - low) % (1 << BITS[kind]) + low


def saturate(x, kind):
    low, high = limits(kind)
    return min(max(x, low), high)


def rotate(x, n, kind):
    bits, x = BITS[kind], wrap(x, unsigned(kind))
    n %= bits
    return wrap(x << n | x >> bits - n, kind)


# What a function makes of elements of kind k.
SAME = {
    "add_sat": lambda k, a, b: saturate(a + b, k),
    "sub_sat": lambda k, a, b: saturate(a - b, k),
    "hadd": lambda k, a, b: a + b >> 1,
    "rhadd": lambda k, a, b: a + b + 1 >> 1,
    "max": lambda k, a, b: max(a, b),
    "min": lambda k, a, b: min(a, b),
    "mul_hi": lambda k, a, b: a * b >> BITS[k],
    "mad_hi": lambda k, a, b, c: wrap((a * b >> BITS[k]) + c, k),
    "mad_sat": lambda k, a, b, c: saturate(a * b + c, k),
    "rotate": lambda k, a, b: rotate(a, b, k),
    "clz": lambda k, a: BITS[k] - wrap(a, unsigned(k)).bit_length(),
    "popcount": lambda k, a: bin(wrap(a, unsigned(k))).count("1"),
    "bitselect": lambda k, a, b, c: a & ~c | b & c,
}
TO_UNSIGNED = {
    "abs": lambda k, a: abs(a),
    "abs_diff": lambda k, a, b: abs(a - b),
}


def type_of(kind, width):
    return kind + (str(width) if width > 1 else "")


class Program:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.variables = []              # kind, width, values of each work-item
        self.lines = []
        self.input = b""
        for _ in range(INPUTS):
            self.read()
        for _ in range(STATEMENTS):
            self.random.choice([self.same, self.same, self.same, self.convert, self.convert, self.clamp, self.upsample,
                                self.of_24_bits, self.select, self.question, self.shuffle])()

    def declare(self, kind, width, code, values):
        self.lines.append(f"{type_of(kind, width)} v{len(self.variables)} = {code};")
        self.variables.append((kind, width, values))

    def pick(self, kind=None, width=None):
        """The name and the values of a variable; one is made when there is none of this type."""
        fit = [i for i, (k, w, _) in enumerate(self.variables) if kind in (None, k) and width in (None, w)]
        if not fit:
            self.read(kind, width)
            fit = [len(self.variables) - 1]
        i = self.random.choice(fit)
        return (f"v{i}",) + self.variables[i]

    def read(self, kind=None, width=None):
        kind, width = kind or self.random.choice(list(BITS)), width or self.random.choice(WIDTHS)
        low, high = limits(kind)
        values = [[self.random.choice([low, high, 0, 1, high - 1, self.random.randint(low, high),
                                       self.random.randint(low, high) >> self.random.randrange(BITS[kind])])
                   for _ in range(width)] for _ in range(ITEMS)]
        at = len(self.input)
        for item in values:
            self.input += b"".join((x % (1 << BITS[kind])).to_bytes(BITS[kind] // 8, "little") for x in item).ljust(SLOT)
        self.declare(kind, width, f"*(global {type_of(kind, width)}*)(in + {at} + g * {SLOT})", values)

    def call(self, result, width, name, arguments, function):
        """function gets the element of each argument."""
        values = [[function(*(a[-1][g][i] for a in arguments)) for i in range(width)] for g in range(ITEMS)]
        self.declare(result, width, f"{name}({', '.join(a[0] for a in arguments)})", values)

    def same(self):
        name = self.random.choice(list(SAME) + list(TO_UNSIGNED))
        function = SAME.get(name) or TO_UNSIGNED[name]
        first = self.pick()
        _, kind, width, _ = first
        others = [self.pick(kind, width) for _ in range(function.__code__.co_argcount - 2)]
        self.call(kind if name in SAME else unsigned(kind), width, name, [first] + others, lambda *a: function(kind, *a))

    def convert(self):
        x, to = self.pick(), self.random.choice(list(BITS))
        suffix, function = self.random.choice([("", wrap), ("_sat", saturate)])
        suffix += self.random.choice(["", "_rte", "_rtz", "_rtp", "_rtn"])
        self.call(to, x[2], f"convert_{type_of(to, x[2])}{suffix}", [x], lambda a: function(a, to))

    def clamp(self):
        x = self.pick()
        _, kind, width, _ = x
        low, high = sorted(self.random.randint(*limits(kind)) >> self.random.randrange(8) for _ in range(2))
        type_ = type_of(kind, width)
        values = [[min(max(a, low), high) for a in item] for item in x[-1]]
        mask = (1 << 64) - 1
        self.declare(kind, width, f"clamp({x[0]}, ({type_})({kind}){low & mask:#x}ul, ({type_})({kind}){high & mask:#x}ul)",
                     values)

    def upsample(self):
        kind = self.random.choice([k for k in BITS if BITS[k] < 64])
        high = self.pick(kind)
        low = self.pick(unsigned(kind), high[2])
        wide = {8: "short", 16: "int", 32: "long"}[BITS[kind]]
        self.call(wide if is_signed(kind) else "u" + wide, high[2], "upsample", [high, low],
                  lambda a, b: a << BITS[kind] | b)

    def of_24_bits(self):
        kind, name = self.random.choice(["int", "uint"]), self.random.choice(["mul24", "mad24"])
        a = self.pick(kind)
        b, c = self.pick(kind, a[2]), self.pick(kind, a[2])
        small = [(f"{x[0]} >> 8",) + x[1:-1] + ([[e >> 8 for e in item] for item in x[-1]],) for x in (a, b)]
        if name == "mul24":
            self.call(kind, a[2], name, small, lambda x, y: wrap(x * y, kind))
        else:
            self.call(kind, a[2], name, small + [c], lambda x, y, z: wrap(x * y + z, kind))

    def select(self):
        a = self.pick()
        _, kind, width, _ = a
        b = self.pick(kind, width)
        c = self.pick(self.random.choice([kind.lstrip("u"), unsigned(kind)]), width)
        top = 1 << BITS[kind] - 1
        self.call(kind, width, "select", [a, b, c], lambda x, y, z: y if (z & top if width > 1 else z) else x)

    def question(self):
        x = self.pick(self.random.choice([k for k in BITS if is_signed(k)]))
        name, function = self.random.choice([("any", any), ("all", all)])
        self.declare("int", 1, f"{name}({x[0]})", [[int(function(a < 0 for a in item))] for item in x[-1]])

    def shuffle(self):
        from_ = self.pick(width=self.random.choice([2, 4, 8, 16]))
        _, kind, width, _ = from_
        mask = self.pick(unsigned(kind), self.random.choice([2, 4, 8, 16]))
        sources = [from_] + [self.pick(kind, width)] * self.random.randrange(2)
        values = [[sum((s[-1][g] for s in sources), [])[i % (width * len(sources))] for i in mask[-1][g]]
                  for g in range(ITEMS)]
        self.declare(kind, mask[2], f"shuffle{'2' * (len(sources) - 1)}({', '.join(s[0] for s in sources)}, {mask[0]})",
                     values)

    def text(self):
        writes = [f"*(global {type_of(k, w)}*)(out + (g * {len(self.variables)} + {i}) * {SLOT}) = v{i};"
                  for i, (k, w, _) in enumerate(self.variables)]
        return "\n".join(["kernel void k(global uchar* in, global uchar* out) {", "int g = get_global_id(0);"] +
                         self.lines + writes + ["}\n"])

    def check(self, run, chip, path):
        """What is wrong; or None."""
        words = ",".join(map(str, struct.unpack(f"<{len(self.input) // 4}I", self.input)))
        done = subprocess.run(run + ["-t", chip, "-o", "-w", "-g", str(ITEMS), "-l", str(ITEMS), path, "u32[]:" + words,
                                     f"u32[{len(self.variables) * ITEMS * SLOT // 4}]:0"],
                              stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        if done.returncode:
            return done.stderr[:300]
        output = done.stdout.split("\n")[1][6:].split(",")
        output = struct.pack(f"<{len(output)}I", *map(int, output))
        for g in range(ITEMS):
            for i, (kind, width, values) in enumerate(self.variables):
                size, at = BITS[kind] // 8, (g * len(self.variables) + i) * SLOT
                found = [int.from_bytes(output[at + size * e:at + size * (e + 1)], "little", signed=is_signed(kind))
                         for e in range(width)]
                if found != values[g]:
                    return f"work-item {g}: {self.lines[i]} gives {found} instead of {values[g]}"
        return None


def differences(run, seed, chip):
    program = Program(seed)
    path = pathlib.Path(tempfile.gettempdir(), f"integers_{seed}_{chip}_{os.getpid()}.cl")
    path.write_text(program.text())
    problem = program.check(run.split(), chip, path)
    if not problem:
        path.unlink()
    return [f"{path}, {chip}: {problem}"] if problem else []


if __name__ == "__main__":
    generators.main(differences, Program, ["host", "gpus"])
