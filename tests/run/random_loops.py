#!/usr/bin/env python3
"""Loops as authors of kernels write them, in groups of work-items that go different ways; clang without optimisation
judges hosts and GPUs:

    random_loops.py BUILD/run 1-1000     the kernels of these seeds; those that differ stay in $TMPDIR
    random_loops.py SEED                 prints one

What a place can read, it has as text with a type: variables, in2[i5] behind i5 < n2, p7[0] in a loop that moves p7. So
each load is allowed where it stands, and may be nowhere else: buffers end behind their last element. Floats are whole
numbers, for GPUs take the smallest ones for 0. loops_host.c calls what clang makes of a kernel. Where C leaves a result
open, as that of signed sums which become too large, a program says nothing."""
import os
import pathlib
import random
import re
import signal
import subprocess
import sys
import tempfile
from collections import namedtuple

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

BITS = {"char": 8, "uchar": 8, "short": 16, "ushort": 16, "int": 32, "uint": 32, "long": 64, "ulong": 64, "float": 32,
        "double": 64}
FLOATS = ["float", "double"]
KINDS = [*BITS, "int", "int", "uint", "uint", "uint", "float", "float"]
WIDTHS = [1, 1, 1, 2, 3, 4, 4, 8, 16]
SUFFIXES = {"int": "", "uint": "u", "long": "l", "ulong": "ul", "float": ".0f", "double": ".0"}      # of numbers
SIZES = [1, 5, 33, 64, 64, 65, 100, 128, 130]            # of groups
GPU_OPTIONS = ["", "", "", "", "-fsc-keep-calls", "-falias", "-fsc-live-sched", "-fsc-post-ra-sched",
               "-fsc-disable-merge-memory"]
ROUNDS = 1500                                            # of all loops around a place
EXTENSIONS = ["cl_khr_fp64", "cl_khr_int64_base_atomics", "cl_khr_int64_extended_atomics"]
HEAD = "".join(f"#pragma OPENCL EXTENSION {name} : enable\n" for name in EXTENSIONS) + """
#ifdef __clang__                                         // it has no library here
#define CONVERT(T, x) __builtin_convertvector(x, T)
#define min(a, b) ((a) < (b) ? (a) : (b))
#define max(a, b) ((a) > (b) ? (a) : (b))
#else
#define CONVERT(T, x) convert_##T(x)
#endif
#define BARRIER barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE)
#define SMALL(T, x) ((x) > (T)(-1e6f) && (x) < (T)(1e6f) ? (x) : (T)(5))
constant sampler_t nearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;"""

# Values of one type, made of others. L is what can be multiplied by itself, X a small number.
WHOLE = ["A & A", "A | A", "A ^ A", "~A", "A >> (A & T7)", "A / (A & T15 | T1)", "A % (A & T15 | T1)", "min(A, A)",
         "max(A, A)", "A < A ? A : A", "A == A ? A : A"]
UNSIGNED = ["A + A", "A - A", "A * A", "A << (A & T7)"] * 2
SIGNED = ["A % L + A % L", "A % L - A % L", "A % L * (A % L)", "(A & T31) << (A & T1)", "X + X", "X - X", "X * X",
          "X * X + X"]
REAL = ["A + A", "A - A", "A * A", "A * T3", "-A", "A < A ? A : A"]

# Loops, and what they can read at each "...". M is memory with N elements of type K, Q K with its address space, V a
# value of that type, U any number, I one that nobody changes, R a small one, C a condition. In the first ones all
# work-items do the same rounds.
TOGETHER = [
    ("for (int i@ = 0; i@ < N; ++i@) { ... }", "int i@; M[i@]"),
    ("for (uint i@ = N; i@-- > 0;) { ... }", "uint i@; M[i@]"),
    ("for (long i@ = 0; i@ < N; i@ += 2) { ... }", "long i@; M[i@]"),
    ("ulong i@ = 0; do { ... } while (++i@ != N);", "ulong i@; M[i@]"),
    ("int i@ = 0; while (i@++ < N) { ... }", "int i@; M[i@ - 1]"),
    ("for (int i@ = 0, j@ = N; i@ < j@; ++i@) { --j@; ... }", "int i@; int j@; M[i@]; M[j@]"),
    ("for (Q *p@ = M, *e@ = M + N; p@ != e@; ++p@) { ... }", "p@[0]; int (int)(p@ - M)"),
    ("Q *p@ = M + N; while (p@ != M) { --p@; ... }", "p@[0]; int (int)(M + N - p@)"),
    ("Q *p@ = M; Q *const e@ = p@ + N; do { ... } while (++p@ < e@);", "p@[0]"),
    ("for (int i@ = 0; i@ < R; ++i@) { ... }", "int i@"),
    ("for (int i@ = R; i@ > 0; --i@) { ... }", "int i@"),
    ("for (uchar i@ = 0; i@ < R; i@++) { ... }", "uchar i@"),
    ("for (short i@ = 0; i@ < N; i@ += 3) { ... }", "short i@; M[i@]"),
    ("for (uint i@ = ~0u - R; i@ != 0; ++i@) { ... }", "uint i@"),
    ("for (ulong i@ = 1ul << 33, e@ = i@ + R; i@ < e@; ++i@) { ... }", "ulong i@"),
]
APART = [
    ("for (uint i@ = lid; i@ < N; i@ += S) { ... }", "uint i@; M[i@]"),
    ("for (int i@ = U % N; i@ >= 0; i@ -= 3) { ... }", "int i@; M[i@]"),
    ("for (int i@ = 0; i@ < N && C; ++i@) { ... }", "int i@; M[i@]"),
    ("for (uint i@ = 0; i@ < N && M[i@] != V; ++i@) { ... }", "uint i@; M[i@]"),
    ("for (ulong i@ = U % N; ; ++i@) { if (i@ >= N || C) break; ... }", "ulong i@; M[i@]"),
    ("for (uint i@ = 0; i@ < N; i@ += 1 + (U & 3)) { ... }", "uint i@; M[i@]"),
    ("for (uint i@ = U % N, j@ = 0; j@ < R; ++j@, i@ = (uint)M[i@] % N) { ... }", "uint i@; M[i@]"),
    ("int s@ = -1; for (int i@ = 0; s@ < 0 && i@ < N; ++i@) { if (C) s@ = i@; ... } if (s@ >= 0) { ... }",
     "int i@; M[i@]", "int s@; M[s@]"),
    ("uint a@ = 0, b@ = N; while (a@ < b@) { const uint m@ = (a@ + b@) / 2; if (M[m@] < V) a@ = m@ + 1; else b@ = m@; "
     "... } if (a@ < N) { ... }", "uint m@; M[m@]", "uint a@; M[a@]"),
    ("for (Q *p@ = M + U % N, *e@ = M + N; p@ != e@; ++p@) { ... }", "p@[0]"),
    ("for (Q *p@ = C ? M : M + U % N; p@ < M + N; ++p@) { ... }", "p@[0]"),
    ("Q *p@ = M; while (p@ < M + N) { const K v@ = p@[0]; ++p@; ... }", "K v@"),
    ("Q *p@ = M, *q@ = M + N; while (p@ != q@) { const K v@ = C ? *p@++ : *--q@; ... }", "K v@"),
    ("Q *p@ = M + N; while (p@-- > M + U % N) { ... }", "p@[0]"),
    ("int a@ = 0, b@ = N; while (a@ < b@) { const K v@ = M[a@] < M[b@ - 1] ? M[a@++] : M[--b@]; ... }", "K v@"),
    ("for (uint t@ = U & 255; t@; t@ &= t@ - 1) { ... }", "uint t@"),
    ("ulong t@ = U; for (int i@ = 0; t@ > 1 && i@ < R; ++i@) { t@ = t@ & 1 ? t@ * 3 + 1 : t@ / 2; ... }",
     "int i@; ulong t@"),
    ("for (int i@ = 0, e@ = U & 7; i@ < e@; ++i@) { ... }", "int i@"),
    ("for (uint i@ = 0; i@ <= (I & 7); ++i@) { ... }", "uint i@"),
    ("int i@ = 0; do { ... } while (++i@ < R && C);", "int i@"),
]
# What work-items do for each other. L and H are arrays of the group with an element for each, G their address space.
MEETINGS = [
    ("L[lid] = V; BARRIER; { ... } BARRIER;", "array L"),
    ("K x@ = V; for (int d@ = 1; d@ < S; d@ *= 2) { L[lid] = x@; BARRIER; if (lid >= d@) x@ += L[lid - d@]; BARRIER; } "
     "{ ... }", "K x@"),
    ("L[lid] = V; BARRIER; for (uint d@ = 128; d@; d@ /= 2) { if (lid < d@ && lid + d@ < S) L[lid] += L[lid + d@]; "
     "BARRIER; } { ... } BARRIER;", "array L"),
    ("for (int t@ = 0; t@ < N; t@ += S) { if (t@ + lid < N) L[lid] = M[t@ + lid]; BARRIER; "
     "for (int j@ = 0; j@ < S && t@ + j@ < N; ++j@) { ... } BARRIER; }", "int j@; L[j@]"),
    ("G K *a@ = L, *b@ = H; for (int j@ = 0; j@ < R; ++j@) { a@[lid] = V; BARRIER; { ... } "
     "G K *const t@ = a@; a@ = b@; b@ = t@; } BARRIER;", "array a@"),
    ("L[lid] = 0; BARRIER; { ... } BARRIER; { ... } BARRIER;", "count L", "array L"),
    ("int i@ = 0; do { BARRIER; if (lid == 0) L[0] = 0; BARRIER; if (C) atomic_or(L, 1u); BARRIER; { ... } } "
     "while (L[0] && ++i@ < R); BARRIER;", "int i@"),
]
# All may do these, in any order.
ATOMICS = ["atomic_add(total, U)", "atomic_sub(total, U)", "atomic_max(total + 1, U)", "atomic_min(total + 2, U)",
           "atomic_or(total + 3, U)", "atomic_and(total + 4, U)", "atomic_xor(total + 5, U)",
           "atom_add((global ulong *)total + 3, (ulong)U << 9)", "atom_max((global ulong *)total + 4, (ulong)U << 7)"]
TOTALS = "u32[10]:0,0,4294967295,0,4294967295,0"

# use: "index" that nobody changes, "small" numbers with a sign, "read", "sum" of small ones, "any" change.
Value = namedtuple("Value", "text kind count use")
Memory = namedtuple("Memory", "name pointer kind count use length most")      # length is a text, and at most `most`
Function = namedtuple("Function", "name kind count memory argument")
# common: indices that all have alike; busy: local arrays in use; meets: all of a group come here; exits: how to leave
# loops and functions; counts: a local array to which all may add.
Place = namedtuple("Place", "values memories common busy rounds depth meets exits counts")


def type_of(kind, count):
    return kind + str(count) * (count > 1)


def literal(kind, count, number):
    return f"{number}{SUFFIXES[kind]}" if count == 1 and kind in SUFFIXES else f"({type_of(kind, count)})({number})"


def read(memory, index, name=None):
    name = name or memory.name
    return f"vload_half{'4' * (memory.count > 1)}({index}, {name})" if "half" in memory.pointer else f"{name}[{index}]"


def use_of(memory):
    """That of an element."""
    return "read" if "half" in memory.pointer else memory.use


def write(memory, index, value):
    half = "half" in memory.pointer
    return f"vstore_half({value}, {index}, {memory.name});" if half else f"{memory.name}[{index}] = {value};"


class Program(generators.Choices):
    def __init__(self, seed):
        super().__init__(seed)
        self.size, self.groups = self.pick(SIZES), self.pick([1, 1, 2])
        self.types = [(self.pick(KINDS), self.pick(WIDTHS)) for _ in range(self.random.randint(1, 3))]
        self.types += [(self.pick(["uint", "uint", "ulong", "float"]), 1), (self.pick(KINDS), 1)]
        self.lines, self.functions, self.arrays, self.result = [], [], {}, None
        self.parameters = ["global ulong *out", "global uint *total", "read_only image2d_t uints",
                           "read_only image2d_t floats"]
        self.arguments = [TOTALS, *(f"{kind[0]}32image2d[5,3]:{self.numbers(kind, 60)}" for kind in ("uint", "float"))]
        given = [self.given(f"in{i}", f"n{i}") for i in range(self.random.randint(2, 4))]
        for _ in range(self.pick([0, 1, 1, 2])):
            self.function(self.pick(given))
        functions, self.lines = self.lines, []
        lengths = [memory.length for memory in given]
        values = [Value(name, "int", 1, "index") for name in (*lengths, "lid", "item", "group")]
        self.place = Place(values, given, [*lengths, "group"], [], 1, 3, True, [], None)
        for _ in range(self.pick([3, 4, 5, 6, 12])):
            self.declare()
        for _ in range(self.pick([0, 1, 2])):
            self.own()
        for _ in range(self.random.randint(5, 18)):
            self.statement()
        results = [f"out[item * RESULTS + {i}] = {value};" for i, value in enumerate(self.results())]
        self.lines += results
        if self.chance(0.2):                              # some leave before the others
            self.place = self.place._replace(meets=False, exits=["return"])
            self.loop()
            self.lines += results
        arrays = [array for name in self.arrays for array in self.declared(name)]
        self.lines = [HEAD, f"enum {{ SIZE = {self.size}, RESULTS = {len(results)} }};", *functions,
                      f"kernel void k({', '.join(self.parameters)}) {{", *arrays, self.ids(),
                      "const int group = get_group_id(0);", *self.lines, "}"]
        self.arguments.insert(0, f"u64[{self.size * self.groups * len(results)}]:0")

    def ids(self):
        size = self.pick(["SIZE", "get_local_size(0)"])
        return f"const int S = {size}, lid = get_local_id(0), item = get_global_id(0);"

    def text(self):
        """With each line as far to the right as braces are open."""
        lines, depth = [], 0
        for line in self.lines:
            lines.append("  " * (depth - line.startswith("}")) + line)
            depth += line.count("{") - line.count("}")
        return "\n".join(lines) + "\n"

    def remember(self, **new):
        """The place has one more of these."""
        self.place = self.place._replace(**{name: [*getattr(self.place, name), one] for name, one in new.items()})

    # ---- Memory

    def numbers(self, kind, count):
        """Small ones, if they have a sign."""
        return ",".join(str(self.random.getrandbits(BITS[kind]) if kind[0] == "u" and self.chance(0.5) else
                            self.random.randint(0 if kind[0] == "u" else -100, 100)) for _ in range(count))

    def given(self, name, length):
        """Memory that the kernel gets, and its length."""
        kind, count = self.pick([*self.types, ("half", self.pick([1, 4]))])
        most = self.pick([1, 2, 7, 20, 33, 64, 70, 130])
        pointer = f"{self.pick(['global const', 'global const', 'constant'])} {type_of(kind, count)}"
        bits, letter = BITS.get(kind, 16), "u" if kind[0] == "u" else "i"
        if kind in ("half", *FLOATS):
            letter, kind, pointer = "f", kind.replace("half", "float"), pointer.replace("half4", "half")
        self.parameters += [f"{pointer} *{name}", f"int {length}"]
        stored = most * (count + (count == 3))
        self.arguments += [f"{letter}{bits}[{stored}]:{self.numbers(kind, min(stored, 50))}", f"i32:{most}"]
        return Memory(name, pointer, kind, count, "small" if letter == "i" else "read", length, most)

    def own(self):
        """Some elements that each work-item has for itself."""
        kind, count = self.pick(self.types)
        count, length = min(count, 4), 4 if count > 1 else self.pick([4, 8])
        # Copies of three elements take along a fourth one, of which private memory has no value.
        space = self.pick(["global", "local", "private" if count != 3 else "global", "half"])
        name, element = self.name("own"), type_of(kind, count)
        if space == "half":
            space, kind, count, element = "global", "float", 1, "half"
            self.parameters.append(f"global half *all_{name}")
            self.arguments.append(f"f16[{length * self.size * self.groups}]:0")
            self.lines.append(f"global half *const {name} = all_{name} + item * {length};")
        elif space == "private":
            self.lines.append(f"{element} {name}[{length}];")
        else:
            array = self.array(space, kind, count, length)
            self.lines.append(f"{space} {element} *const {name} = {array} + lid * {length};")
        memory = Memory(name, f"{space} {element}", kind, count, "any", str(length), length)
        self.lines.append(f"for (int i = 0; i < {length}; ++i) {write(memory, 'i', self.value(kind, count))}")
        self.remember(memories=memory)

    def array(self, *wanted):
        """An array of the group that no one uses here: its address space, type, and elements for each work-item."""
        free = [name for name, array in self.arrays.items() if array == wanted and name not in self.place.busy]
        name = self.one(free) or self.name("l")
        self.arrays[name] = wanted
        self.remember(busy=name)
        return name

    def declared(self, name):
        """An array of the group, unless the kernel gets it."""
        space, kind, count, length = self.arrays[name]
        element, bits = type_of(kind, count), self.size * length * (count + (count == 3)) * BITS[kind]
        if space == "global":
            self.parameters.append(f"global {element} *all_{name}")
            self.arguments.append(f"u{BITS[kind]}[{bits // BITS[kind] * self.groups}]:0")
            return [f"global {element} *const {name} = all_{name} + get_group_id(0) * SIZE * {length};"]
        if self.chance(0.7):
            return [f"local {element} {name}[SIZE * {length}];"]
        self.parameters.append(f"local {element} *{name}")
        self.arguments.append(f"local:{bits // 8}")
        return []

    # ---- Values

    def known(self, kind, count=1):
        """A value of this type that is there, maybe in another form."""
        forms = ([self.same] * 12 + [self.element] * 2 + [self.part] * 2 + [self.chosen, self.call, self.texel] +
                 [self.converted] * 3 + [self.counted] * 2 + [self.bits, self.number, self.number])
        while not (text := self.pick(forms)(kind, count)):
            pass
        return text

    def same(self, kind, count):
        return self.one([value.text for value in self.place.values if (value.kind, value.count) == (kind, count)])

    def one(self, texts):
        return self.pick(texts) if texts else None

    def number(self, kind, count):
        return literal(kind, count, self.pick([0, 1, 1, 2, 3, 5, 7, 31, 100]))

    def element(self, kind, count):
        memory = self.one([memory for memory in self.place.memories if (memory.kind, memory.count) == (kind, count)])
        return memory and read(memory, f"{self.known('uint')} % {memory.length}")

    def chosen(self, kind, count):
        memory = self.one([memory for memory in self.place.memories if (memory.kind, memory.count) == (kind, count)])
        if memory and count == 1:
            index = self.index()
            return f"({kind})({index} < {memory.length} ? {read(memory, index)} : {self.number(kind, 1)})"

    def part(self, kind, count):
        vector = self.one([value for value in self.place.values if value.kind == kind and value.count > 1])
        return vector and f"{vector.text}.s" + "".join(f"{self.random.randrange(vector.count):x}" for _ in range(count))

    def call(self, kind, count):
        calls = [(function, memory) for function in self.functions for memory in self.place.memories
                 if (function.kind, function.count) == (kind, count) and function.memory[1:5] == memory[1:5]]
        if calls and self.place.rounds < 20:
            function, memory = self.pick(calls)
            return f"{function.name}({memory.name}, {memory.length}, {self.known(*function.argument)})"

    def texel(self, kind, count):
        if kind in ("uint", "float") and count in (1, 4) and not self.result:
            at = f"(int2)({self.known('int')}, {self.known('int')})"
            texel = f"read_image{'f' if kind == 'float' else 'ui'}({kind}s, nearest, {at})"
            return texel if count == 4 else f"{texel}.{self.pick('xyzw')}"

    def converted(self, kind, count):
        value = self.one([value for value in self.place.values if value.count in (1, count)])
        if not value:
            return None
        wanted, text = type_of(kind, count), value.text
        if value.kind in FLOATS and kind not in FLOATS:
            text = f"SMALL({type_of(*value[1:3])}, {text})"
            text = f"(int){text}" if value.count == 1 else f"CONVERT(int{count}, {text})"
        return f"({wanted})({text})" if value.count == 1 else f"CONVERT({wanted}, {text})"

    def counted(self, kind, count):
        form = self.pick(["{} & 3", "{} % 4", "{} % 3", "{} / 3", "{} * 12", "{} >> 1", "{} << 4", "{} + 5", "9 - {}"])
        return f"({type_of(kind, count)})({form.format(self.index())})"

    def bits(self, kind, count):
        """A value of as many bits."""
        value = self.one([value for value in self.place.values if value.kind not in FLOATS and value.count != 3 and
                          BITS[value.kind] * value.count == BITS[kind] * count])
        return kind not in FLOATS and count != 3 and value and f"as_{type_of(kind, count)}({value.text})"

    def small(self, kind, count):
        """Numbers with a sign, of which some can be multiplied."""
        texts = [value.text if value[1:3] == (kind, count) else f"({type_of(kind, count)})({value.text})"
                 for value in self.place.values if value.use in ("index", "small") and value.count in (1, count) and
                 (value.count == 1 or value.kind == kind)]
        return self.pick([literal(kind, count, self.pick([1, 2, 3, 7])), *texts])

    def value(self, kind, count=1, depth=2):
        """An expression of this type."""
        if not depth or self.chance(0.2):
            return self.known(kind, count)
        wanted, bits = type_of(kind, count), BITS[kind]
        wraps = kind[0] == "u" and (count > 1 or kind != "ushort")           # two of those become an int
        rows = REAL if kind in FLOATS else WHOLE + (UNSIGNED if wraps else SIGNED)
        text = self.pick(rows).replace("L", {8: "T11", 16: "T181"}.get(bits, "T1000"))
        text = re.sub(r"\bT(\d+)", lambda number: literal(kind, count, number[1]), text)
        text = re.sub(r"\bA\b", lambda _: self.value(kind, count, depth - 1), text)
        text = re.sub(r"\bX\b", lambda _: self.small(kind, count), text)
        return f"({wanted})({text})" if bits < 32 and count == 1 else f"({text})"

    def index(self):
        return self.pick(value.text for value in self.place.values if value.use == "index")

    def condition(self):
        form, memories = self.random.randrange(4), [memory for memory in self.place.memories if memory.count == 1]
        if form == 0 and memories:
            memory, index, than = self.pick(memories), self.index(), self.pick(["< 3", "> 0", "!= 7", "> 50"])
            return f"{index} < {memory.length} && {read(memory, index)} {than}"
        if form == 1:
            form = self.pick(["({} & 1) == 0", "({} & 3) != 1", "{} % 3 == 1", "{} == 2", "{} > 3"])
            return form.format(self.index())
        kind = self.pick(self.types)[0]
        return f"{self.value(kind, 1, 1)} {self.pick(['<', '>', '==', '!=', '<=', '>='])} {self.value(kind, 1, 1)}"

    # ---- Statements

    def block(self, before, after="}", **changes):
        """Statements within braces. What they declare, nobody knows behind them."""
        outside = self.place
        self.lines.append(before)
        self.place = outside._replace(depth=outside.depth - 1, **changes)
        for _ in range(self.random.randint(1, 4)):
            self.statement()
        self.place = outside
        self.lines.append(after)

    def statement(self):
        place = self.place
        forms = [self.change] * 8 + [self.declare] + [self.leave] * 2 * bool(place.exits)
        if not self.result:                               # functions don't know the arrays
            forms += [self.add]
        if place.depth > 0:
            forms += [self.guard] * 2 + [self.choose] + [self.loop] * 4 + [self.carry] * 3
            forms += [self.meet] * 3 * place.meets
        self.pick(forms)()

    def declare(self):
        kind, count = self.pick(self.types)
        name = self.name("v")
        self.lines.append(f"{type_of(kind, count)} {name} = {self.known(kind, count)};")
        sums = kind in ("int", "long") and count == 1 and self.chance(0.5)
        self.remember(values=Value(name, kind, count, "sum" if sums else "any"))

    def change(self):
        variables = [value for value in self.place.values if value.use in ("any", "sum")]
        memories = [memory for memory in self.place.memories if memory.use == "any"]
        if memories and (not variables or self.chance(0.2)):
            name, pointer, kind, count, use, length, _ = memory = self.pick(memories)
            if count == 1 and self.chance(0.3) and "half" not in pointer:
                width = self.pick([2, 3, 4])
                return self.lines.append(f"vstore{width}({self.value(kind, width, 1)}, 0, {name});")
            index = f"{self.value('uint', 1, 1)} % {length}"
            if "half" in pointer:
                return self.lines.append(write(memory, index, self.value("float")))
            target = f"{name}[{index}]"
        elif variables:
            target, kind, count, use = self.pick(variables)
        else:
            return None
        if use == "sum":
            small, other = self.small(kind, 1), self.small(kind, 1)
            added = self.pick([small, f"{small} * {other}", f"{self.value(kind)} % 1000"])
            return self.lines.append(f"{target} += {added};")
        if count > 1 and self.chance(0.4):
            parts = self.pick(width for width in WIDTHS if width <= count)
            target += ".s" + "".join(f"{i:x}" for i in self.random.sample(range(count), parts))
            count = parts
        wraps = kind in FLOATS or kind[0] == "u" and kind != "ushort"
        sign = self.pick(["", "+", "-", "*"] if wraps else ["", "", "&", "^"])
        self.lines.append(f"{target} {sign}= {self.value(kind, count, self.pick([0, 1, 1, 2]))};")

    def add(self):
        counts = [f"atomic_add({self.place.counts} + U % SIZE, U)"] * 9 if self.place.counts else []
        self.lines.append(re.sub(r"\bU\b", lambda _: self.value("uint", 1, 1), self.pick(ATOMICS + counts)) + ";")

    def leave(self):
        exit = self.pick(self.place.exits)
        if exit == "return" and self.result:
            exit += f" {self.value(*self.result)}"
        condition = self.condition()
        if self.place.meets:                              # all together, or no one
            condition = f"({self.pick(self.place.common)} + {self.pick(self.place.common)}) % 3 == 1"
        self.lines.append(f"if ({condition}) {exit};")

    def guard(self):
        """Loads and divisions that only some may do."""
        memory, index, far = self.pick(self.place.memories), self.index(), self.random.randint(1, 9)
        condition, at = self.pick([
            (f"{index} < {memory.length}", index), (f"{index} + {far} < {memory.length}", f"{index} + {far}"),
            (f"{index} >= {far} && {index} - {far} < {memory.length}", f"{index} - {far}"),
            (f"{index} * 2 + 1 < {memory.length}", f"{index} * 2 + 1"),
            (f"{index} < {memory.length}", f"{memory.length} - 1 - {index}")])
        element = Value(read(memory, at), *memory[2:4], use_of(memory))
        if memory.count == 1 and "half" not in memory.pointer and self.chance(0.4):
            width = self.pick([2, 3, 4, 8])
            condition = f"{index} < {memory.length} && {index} + {width - 1} < {memory.length}"      # some end at ~0u
            element = Value(f"vload{width}(0, {memory.name} + {index})", memory.kind, width, "read")
        elif self.chance(0.2):
            condition, element = f"{index} != 0", Value(f"(int)({self.pick([7, 1000003])} / {index})", "int", 1, "read")
        self.block(f"if ({condition}) {{", values=[*self.place.values, element], meets=False, exits=self.own_exits())

    def choose(self):
        exits = self.own_exits()
        if self.chance(0.3):
            self.lines.append(f"switch ({self.value('uint', 1, 1)} & 3) {{")
            for label in ("case 0", "case 2", "default"):
                self.block(f"{label}: {{", self.pick(["} break;", "}"]), meets=False, exits=exits)
            return self.lines.append("}")
        self.block(f"if ({self.condition()}) {{", "} else {", meets=False, exits=exits)
        self.block("", meets=False, exits=exits)

    def own_exits(self):
        """Those that each work-item may take for itself."""
        return [] if self.place.meets else self.place.exits

    def loop(self):
        together, label = self.chance(0.6), self.name("out")
        meets = self.place.meets and together
        exits = ["break", "continue"] + [exit for exit in self.own_exits() if exit not in ("break", "continue")]
        goes = not meets and self.chance(0.1)
        self.rows(*self.pick(TOGETHER if together else APART), meets=meets, exits=exits + [f"goto {label}"] * goes)
        if goes:
            self.lines.append(f"{label}: ;")

    def carry(self):
        """A loop that computes a value from the last one, of which one element matters."""
        outside, (kind, count), name = self.place, self.pick(self.types), self.name("v")
        self.lines.append(f"{type_of(kind, count)} {name} = {self.known(kind, count)};")
        values = [value for value in outside.values if value.use == "index"] + [Value(name, kind, count, "any")]
        self.place = outside._replace(values=values, memories=outside.memories[:1], depth=1)
        self.loop()
        self.place = outside
        element = f"{name}.s{self.random.randrange(count):x}" if count > 1 else name
        self.lines.append(f"{kind} {name}_ = {element};")
        self.remember(values=Value(f"{name}_", kind, 1, "any"))

    def meet(self):
        self.rows(*self.pick(MEETINGS), meets=True, exits=[])

    def rows(self, text, *known, meets, exits):
        """Writes a row, with statements at each "...". """
        place, number = self.place, self.name("")
        walks, adds, atomic = "N" in text, re.search(r"\+= [Lx]", text), "atomic" in text or "count L" in known
        memories = place.memories if walks else [
            Memory("", "", kind, min(count, 4), "read", "S", self.size) for kind, count in [("uint", 1), *self.types]]

        def rounds(memory):
            return place.rounds * (memory.most if walks else 1 if text.startswith(("L", "K")) else 7)
        fitting = [memory for memory in memories
                   if rounds(memory) <= ROUNDS
                   and (memory.count == 1 or not re.search(r"(!=|<) [VM]|\(uint\)M", text))
                   and (memory.count < 5 or "L" not in text)
                   and (memory.kind in FLOATS or memory.kind[0] == "u" or not adds)
                   and (memory.kind not in FLOATS or "(uint)M" not in text)
                   and ("half" not in memory.pointer or "*--" not in text)
                   and (memory[2:4] == ("uint", 1) or not atomic)]
        if not fitting:
            return self.change()
        memory = self.pick(fitting)
        kind, count = memory[2:4]
        element = type_of(kind, count)
        space = self.pick(["local", "local", "global"])
        arrays = {letter: self.array(space, kind, count, 1) for letter in "LH" if re.search(rf"\b{letter}\b", text)}
        words = {"@": lambda: number, "M": lambda: memory.name, "N": lambda: memory.length, "K": lambda: element,
                 "Q": lambda: memory.pointer, "L": lambda: arrays["L"], "H": lambda: arrays["H"], "G": lambda: space,
                 "V": lambda: self.value(kind, count, 1), "U": lambda: self.value("uint", 1, 1), "C": self.condition,
                 "I": self.index,
                 "R": lambda: self.pick(["2", "3", "6", f"({self.pick(place.common)} & 3) + 1"])}

        def word(found):
            return words[found[0]]() if found[0] in words else read(memory, filled(found[2]), filled(found[1]))

        def filled(part):
            return re.sub(r"\b(M|p@)\[(.*?)\]|@|\b[MNKQLHGVUICR]\b", word, part)

        before, *behind = filled(text).split(" ... ")
        for end, names in zip(behind, known):
            inside = {name: list(getattr(place, name)) for name in ("values", "memories", "common")}
            for what, name in re.findall(r"(?:(\w+) )?([^;]+)(?:; )?", names):
                name = filled(name)
                if what == "count":
                    inside["counts"] = name
                elif what == "array":
                    inside["memories"].append(Memory(name, f"{space} {element}", kind, count, "read", "S", self.size))
                elif what in ("", "K"):
                    inside["values"].append(Value(name, kind, count, "read" if what or arrays else use_of(memory)))
                else:
                    inside["values"].append(Value(name, what, 1, "index"))
                    inside["common"] += [name] * meets
            self.block(before, end, rounds=rounds(memory), meets=meets, exits=exits, **inside)
            before, exits = "", [] if meets else self.own_exits()
        self.place = place

    # ---- Around them

    def function(self, memory):
        (kind, count), argument, name = self.pick(self.types), self.pick(self.types), self.name("f")
        values = [Value("x", *argument, "any"), *(Value(index, "int", 1, "index") for index in ("n", "lid"))]
        memory = memory._replace(name="m", length="n")
        self.place = Place(values, [memory], ["n"], [], ROUNDS // 100, 2, False, ["return"], None)
        self.result = kind, count
        start = self.pick(["", "", "__attribute__((noinline)) "]) + f"static {type_of(kind, count)} {name}"
        self.lines += [f"{start}({memory.pointer} *m, int n, {type_of(*argument)} x) {{", self.ids()]
        self.block("{")
        self.lines += [f"return {self.value(kind, count)};", "}"]
        self.functions.append(Function(name, kind, count, memory, argument))
        self.result = None

    def results(self):
        """What variables hold in the end, and the memory that each has for itself."""
        values = [value[:3] for value in self.place.values if value.use in ("any", "sum")]
        values += [(read(memory, i), *memory[2:4]) for memory in self.place.memories if memory.use == "any"
                   for i in range(memory.most)]
        for text, kind, count in values:
            for i in self.random.sample(range(count), self.pick([1, count])):
                part = f"{text}.s{i:x}" if count > 1 else text
                number = f"as_uint({part})" if kind == "float" else f"as_ulong({part})"
                yield f"{part} != {part} ? 0 : {number}" if kind in FLOATS else part      # all NaNs are alike


CLANG = ["clang-14", "-O0", "-w", "-mf16c"]
CHECKS = ["-fsanitize=undefined,float-cast-overflow", "-fsanitize-trap=all"]
OPENCL = ["-x", "cl", "-cl-std=CL1.2", "-Xclang", "-finclude-default-header", "-Xclang", "-fdeclare-opencl-builtins",
          "-ffp-contract=off", "-fPIC", "-shared", "-nostdlib"]


def differences(host, run, seed):
    program, choices = Program(seed), random.Random(seed)
    size, items = str(program.size), str(program.size * program.groups)
    gpus = choices.sample(generators.GPUS, choices.choice([1, 2]))
    ways = [("-O" + choices.choice("0123"),)]
    ways += [(f"{choices.choice(generators.GPU_LEVELS[1:])} {choices.choice(GPU_OPTIONS)}", "-t", gpu,
              *choices.choice([[], ["-w"]])) for gpu in gpus]
    messages = []
    with tempfile.TemporaryDirectory() as folder:
        source, library = pathlib.Path(folder, "loops.cl"), pathlib.Path(folder, "loops.so")
        source.write_text(program.text())

        def judged(*options):
            built = limited.run([*CLANG, *OPENCL, *options, source, "-o", library])
            return built if built.returncode else limited.run([host, library, "2", items, size, *program.arguments])
        right = judged()
        if right.returncode:
            messages, ways = [f"clang: {right.returncode} {right.stderr[:1000]}"], []
        for level, *way in ways:
            options = " ".join([level, "-w", *(f"-D{name}=1" for name in EXTENSIONS)])
            command = [*run.split(), *way, "-o", options, "-g", items, "-l", size, source, *program.arguments]
            found = limited.run(command, 120)
            if found.returncode:
                messages.append(f"{level} {' '.join(way)} ends with {found.returncode}: {found.stderr[-500:]}")
            elif found.stdout.splitlines()[:2] != right.stdout.splitlines():
                messages.append(f"{level} {' '.join(way)} gives other results")
        if messages and judged(*CHECKS).returncode != -signal.SIGILL:
            kept = pathlib.Path(tempfile.gettempdir(), f"random-loops-{seed}.cl")
            kept.write_text(source.read_text())
            return [f"seed {seed}, {kept}: {message}" for message in messages]
    return []


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as folder:
        host = pathlib.Path(folder, "host")
        subprocess.run([*CLANG, "-rdynamic", pathlib.Path(__file__).with_name("loops_host.c"), "-o", host], check=True)
        generators.main(lambda *words: differences(host, *words), Program, at_once=int(os.environ.get("AT", 2)))
