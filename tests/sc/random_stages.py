#!/usr/bin/env python3
"""Random programs of all stages, one behind the other: do they draw what a plain model says?

    random_stages.py BUILD/draw 1-100         what is wrong stays in /tmp
    random_stages.py SEED                     prints one

Bits go from stage to stage, and each changes them with ifs, loops, switches, functions, private arrays and memory.
Registers choose inputs and outputs: those of a vertex, of a patch's points, of a triangle's corners. Geometry programs
emit anywhere, in several streams. In the end each pixel has vertices of its own, and shows what has become of them;
some outputs go to memory, too.

Every statement is made as its text and as what it does to one lane. The IL has registers for these:

    r0 …     what programs compute with: the model knows no others
    r20 …    places in arrays, and conditions
    r26 …    the place of what a geometry program emits, and how many there are
    r40      numbers of the vertex, point, patch, primitive or pixel
    r50 …    counters of loops
"""
import os
import pathlib
import re
import struct
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

ALL = 0xFFFFFFFF
REGISTERS = 5
ROWS = 8                                         # of the private array
LITERALS = [[0, 1, 2, 3], [4, 7, 15, 31], [5, 0x9E3779B9, 255, 0x12345678], [0x80000000, 0xFFFFFFFB, 1000003, 16]]
PRIMITIVES = {"point": 1, "line": 2, "line_adj": 4, "triangle": 3, "triangle_adj": 6, "patch5": 5}
DECLARATIONS = [
    *(f"dcl_literal l{i}, " + ", ".join(map(str, row)) for i, row in enumerate(LITERALS)),
    f"dcl_indexed_temp_array x0[{ROWS}]", "dcl_cb cb0[4]", "dcl_raw_uav_id(0)", "dcl_raw_uav_id(1)",
    "dcl_resource_id(0)_type(2d)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)"]
FIRST_CONSTANT = 8                               # of patches: those in front are factors


def signed(a):
    return a - (a >> 31 << 32)


OPERATIONS = [
    ("iadd", 2, lambda a, b: a + b), ("ixor", 2, lambda a, b: a ^ b), ("iand", 2, lambda a, b: a & b),
    ("ior", 2, lambda a, b: a | b), ("ishl", 2, lambda a, b: a << (b & 31)), ("ushr", 2, lambda a, b: a >> (b & 31)),
    ("imul", 2, lambda a, b: a * b), ("imax", 2, lambda a, b: max(signed(a), signed(b))), ("umin", 2, min),
    ("ilt", 2, lambda a, b: -(signed(a) < signed(b))), ("ieq", 2, lambda a, b: -(a == b)),
    ("cmov_logical", 3, lambda a, b, c: b if a else c), ("imad", 3, lambda a, b, c: a * b + c), ("mov", 1, lambda a: a)]


class Jump(Exception):
    """One way or another out of statements."""


class Break(Jump):
    text = "break"


class Continue(Jump):
    text = "continue"


class Return(Jump):
    text = "ret"


class End(Jump):
    """Of the whole program, or phase."""
    text = "ret_dyn"


class Discard(Jump):
    text = "discard"


class TooLong(Exception):
    pass


class Lane:
    """What a program has while it runs for one vertex, point, primitive or pixel."""

    def __init__(self, inputs, memory):
        self.r = [[0] * 4 for _ in range(REGISTERS)]
        self.x = [[0] * 4 for _ in range(ROWS)]
        self.inputs, self.memory = inputs, memory
        self.o = {}
        self.emitted = []                        # the stream and the outputs of each vertex
        self.left = 3000                         # statements


def run(body, lane):
    for statement in body:
        lane.left -= 1
        if lane.left < 0:
            raise TooLong
        statement(lane)


def run_until(jumps, body, lane):
    try:
        run(body, lane)
    except jumps:
        pass


def write(row, places, values):
    values = list(values)
    for i in places:
        row[i] = values[i]


def number(value):
    """A literal that has it."""
    return next(f"l{i}.{'xyzw'[row.index(value)]}" for i, row in enumerate(LITERALS) if value in row)


class Code(generators.Choices):
    """A program, or a phase of it. `inputs`: by name, how many rows there are, or (vertices, rows), or None for a
    single one; `outputs`: the registers that it may write; `jumps`: how it may end."""

    def __init__(self, choices, inputs, outputs, jumps=(End,), first_function=1, streams=(), corners=1):
        self.random = choices.random
        self.inputs, self.outputs = inputs, outputs
        self.first_function = first_function
        self.streams, self.corners = streams, corners        # of geometry programs: their primitives' corners
        self.loops, self.functions, self.function_lines = 0, [], []
        self.read = self.written = range(REGISTERS)
        self.is_pixel = Discard in jumps
        for i in range(self.random.randrange(3)):
            self.lines = []
            body = self.body(2, {Return})
            self.functions.append(body)
            self.function_lines += [f"func {first_function + i}", *self.lines, "ret", "endfunc"]
        self.lines = [f"mov {to}, l0.xxxx" for to in [*(f"r{i}" for i in range(REGISTERS)), *(f"o{i}" for i in outputs),
                                                      *(f"x0[{i}]" for i in range(ROWS))]]
        self.first = []
        for i in range(REGISTERS):
            source, value = self.source(inputs=0.8)
            self.lines.append(f"ixor r{i}, {source}, l{i % 4}")
            self.first.append(value)
        self.main = self.body(3, set(jumps))
        self.main += [self.store_output(i) for i in outputs if self.chance(0.7)]

    def run(self, inputs, memory):
        lane = Lane(inputs, memory)
        lane.o = {i: [0] * 4 for i in self.outputs}
        for i, value in enumerate(self.first):
            lane.r[i] = [a ^ b for a, b in zip(value(lane), LITERALS[i % 4])]
        run_until(End, self.main, lane)
        return lane

    def results(self, inputs, memory):
        return [row for _, row in sorted(self.run(inputs, memory).o.items())]

    # ---- Sources: their text, and what a lane has there

    def swizzle(self):
        places = [self.random.randrange(4) for _ in range(4)]
        return "." + "".join("xyzw"[i] for i in places), places

    def mask(self):
        places = [i for i in range(4) if self.chance(0.6)] or [self.random.randrange(4)]
        return "." + "".join("xyzw"[i] if i in places else "_" for i in range(4)), places

    def scalar(self):
        i, c = self.pick(self.read), self.random.randrange(4)
        return f"r{i}.{'xyzw'[c]}", lambda lane: lane.r[i][c]

    def condition(self, is_rare=False):
        """Often a single bit, so that lanes part."""
        text, value = self.scalar()
        if is_rare:
            self.lines += [f"iand r20.x, {text}, {number(7)}", f"ieq r20.x, r20.x, {number(5)}"]
            return "r20.x", lambda lane: value(lane) & 7 == 5
        if self.chance(0.3):
            return text, value
        bit = self.pick([1, 2, 4])
        self.lines.append(f"iand r20.x, {text}, {number(bit)}")
        return "r20.x", lambda lane: value(lane) & bit

    def index(self, count, reg):
        """A number below count."""
        if count < 2 or self.chance(0.5):
            i = self.random.randrange(count)
            return str(i), lambda lane: i
        choices = 1 << self.random.randint(1, count.bit_length() - 1)
        first = self.random.randint(0, count - choices)
        text, value = self.scalar()
        self.lines.append(f"iand {reg}.x, {text}, {number(choices - 1)}")
        return f"{reg}.x+{first}", lambda lane: (value(lane) & choices - 1) + first

    @staticmethod
    def moved(index, first):
        """The same index, but for registers that begin further on."""
        reg, _, place = index.rpartition("+")
        return (reg + "+" if reg else "") + str(int(place) + first)

    def row(self, inputs):
        """Four channels, without a swizzle. `inputs`: the share of those."""
        kind = 11 if self.chance(inputs) else self.random.randrange(12)
        if kind < 5:
            return self.plain_row()
        if kind < 6:
            text, at = self.index(ROWS, "r20")
            return f"x0[{text}]", lambda lane: lane.x[at(lane)]
        if kind < 7:
            text, at = self.index(4, "r21")
            return f"cb0[{text}]", lambda lane: lane.memory["cb0"][at(lane)]
        if kind < 8:
            return self.loaded()
        name = self.pick(sorted(self.inputs))
        count = self.inputs[name]
        if count is None:
            return name, lambda lane: lane.inputs[name]
        if isinstance(count, tuple):
            (vertex, which), (text, at) = self.index(count[0], "r22"), self.index(count[1], "r23")
            return f"{name}[{vertex}][{text}]", lambda lane: lane.inputs[name][which(lane)][at(lane)]
        text, at = self.index(count, "r22")
        text = self.moved(text, FIRST_CONSTANT if name == "vpc" else 1)        # v0 is the position
        text = text if name == "v" and text.isdigit() else f"[{text}]"
        return name + text, lambda lane: lane.inputs[name][at(lane)]

    def plain_row(self):
        """One that needs no instructions in front."""
        i = self.pick([*self.read, *range(REGISTERS, REGISTERS + 4)])
        if i < REGISTERS:
            return f"r{i}", lambda lane: lane.r[i]
        return f"l{i - REGISTERS}", lambda lane: LITERALS[i - REGISTERS]

    def loaded(self):
        text, value = self.scalar()
        self.lines.append(f"iand r24, {text}, l0.wyxx")
        if self.chance(0.5):
            self.lines.append("load_resource(0) r25, r24")
            return "r25", lambda lane: lane.memory["texels"][(value(lane) & 3) + 4 * (value(lane) & 1)]
        self.lines += ["ishl r24.x___, r24.x, l1.x", "uav_raw_load_id(1) r25, r24.x"]
        return "r25", lambda lane: lane.memory["table"][value(lane) & 3]

    def source(self, inputs=0.0, is_plain=False):
        text, row = self.plain_row() if is_plain else self.row(inputs)
        swizzle, places = self.swizzle()
        return text + swizzle, lambda lane: [row(lane)[i] for i in places]

    # ---- Statements: `jumps` has the ways out of those around

    def body(self, depth, jumps, count=None):
        return [self.statement(depth, jumps) for _ in range(count or self.random.randint(2, 5))]

    def statement(self, depth, jumps):
        kind = self.random.randrange(26)
        if kind < 6 and depth:
            return self.pick([self.choice, self.choice, self.loop])(depth, jumps)
        if kind < 7 and depth:
            return self.switch(depth, jumps)
        if kind < 8 and len(self.read) == REGISTERS:
            return self.loads_for_later()
        if kind < 10 and jumps:
            return self.jump(jumps)
        if kind < 11 and self.is_pixel:
            text, value = self.scalar()
            self.lines += [f"iand r24.x___, {text}, l1.y", "ishl r24.x___, r24.x, l0.z", f"uav_add_id(0) r24.x, {text}"]
            return lambda lane: self.add(lane.memory["sums"], value(lane))
        if kind < 12 and self.functions:
            function = self.pick(self.functions)
            self.lines.append(f"call {self.first_function + self.functions.index(function)}")
            return lambda lane: run_until(Return, function, lane)
        if kind < 14:
            index, at = self.index(ROWS, "r28")
            return self.store(f"x0[{index}]", lambda lane: lane.x[at(lane)])
        if kind < 17 and self.outputs:
            return self.store_output()
        if kind < 21 and self.streams:
            return self.emit()
        return self.operation()

    @staticmethod
    def add(sums, value):
        sums[value & 7] = sums[value & 7] + value & ALL

    def operation(self):
        name, count, does = self.pick(OPERATIONS)
        i = self.pick(self.written)
        mask, places = self.mask()
        texts, values = zip(*[self.source(is_plain=k > 0) for k in range(count)])
        self.lines.append(f"{name} r{i}{mask}, {', '.join(texts)}")
        return lambda lane: write(lane.r[i], places,
                                  [does(*channels) & ALL for channels in zip(*[value(lane) for value in values])])

    def store(self, to, row, mask=None):
        mask, places = mask or self.mask()
        source, value = self.source()
        self.lines.append(f"mov {to}{mask}, {source}")
        return lambda lane: write(row(lane), places, value(lane))

    def store_output(self, own=None):
        """Of all channels, if it is a certain one."""
        if own is not None:
            return self.store(f"o{own}", lambda lane: lane.o[own], (".xyzw", range(4)))
        text, at = self.index(len(self.outputs), "r28")
        first = self.outputs[0]
        text = self.moved(text, first)
        return self.store("o" + (text if text.isdigit() else f"[{text}]"), lambda lane: lane.o[first + at(lane)])

    def emit(self):
        """The next primitive of this program: its pixel is known by its number. That gets what the first corner has."""
        stream = self.pick(self.streams)
        more = f"_stream {stream}" if len(self.streams) > 1 else ""
        body = [self.store_output(self.pick(self.outputs)) for _ in range(self.random.randrange(4))]
        self.lines += ["ilt r26.x, r27.x, r27.y", "if_logicalnz r26.x", "iadd r26.x, r27.z, r27.x", "itof r26.x, r26.x",
                       "mad r29.x, r26.x, l9.x, l9.y"]
        inner = []
        for corner in range(self.corners):
            place = ["l11.xyww", "l10.xyzz", "l10.zwzz"][corner] if self.corners > 1 else "l9.zzzz"
            self.lines += [f"add o0, r29, {place}", f"emit{more}"]
            inner.append(lambda lane: lane.emitted.append((stream, {i: row[:] for i, row in lane.o.items()})))
            inner += [self.store_output(self.pick(self.outputs)) for _ in range(self.random.randrange(2))]
        self.lines += [*([f"cut{more}"] if self.corners > 1 else []), "iadd r27.x, r27.x, l0.y", "endif"]

        def emits(lane):
            run(body, lane)
            if len(lane.emitted) < self.corners * self.most:
                run(inner, lane)
        return emits

    def choice(self, depth, jumps):
        text, value = self.condition()
        self.lines.append(f"if_logicalnz {text}")
        then, other = self.body(depth - 1, jumps), []
        if self.chance(0.5):
            self.lines.append("else")
            other = self.body(depth - 1, jumps)
        self.lines.append("endif")
        return lambda lane: run(then if value(lane) else other, lane)

    def loads_for_later(self):
        """Both ways through an if load something and work on it, and nobody needs that for a while."""
        text, value = self.condition()
        self.lines.append(f"if_logicalnz {text}")
        ways = []
        self.written = [0]
        for end in "else", "endif":
            source, load = self.loaded()
            self.lines.append(f"mov r0, {source}")
            ways.append([lambda lane, load=load: write(lane.r[0], range(4), load(lane)),
                         *(self.operation() for _ in range(self.random.randint(1, 3)))])
            self.lines.append(end)
        self.read, self.written = range(1, REGISTERS), range(2, REGISTERS)
        between = [self.operation() for _ in range(self.random.randint(8, 16))]
        if self.chance(0.3):
            between.append(self.choice(1, set()))
        self.read = self.written = range(REGISTERS)
        return lambda lane: run(ways[0] + between if value(lane) else ways[1] + between, lane)

    def loop(self, depth, jumps):
        counter = f"r{50 + self.loops}"
        self.loops += 1
        self.lines.append(f"mov {counter}, {number(3)}")
        rounds = lambda lane: 3
        if self.chance(0.5):
            text, value = self.scalar()
            self.lines.append(f"iand {counter}.x, {text}, {number(3)}")
            rounds = lambda lane: value(lane) & 3
        self.lines += ["whileloop", f"break_logicalz {counter}.x", f"isub {counter}.x, {counter}.x, {number(1)}"]
        body = self.body(depth - 1, jumps | {Break, Continue})
        self.lines.append("endloop")

        def loops(lane):
            for _ in range(rounds(lane)):
                run_until(Continue, body, lane)
        return lambda lane: run_until(Break, [loops], lane)

    def switch(self, depth, jumps):
        text, value = self.scalar()
        self.lines += [f"iand r20.x, {text}, {number(3)}", "switch r20.x"]
        labels, bodies = self.random.sample([0, 1, 2, 3, None], self.random.randint(1, 4)), []
        for label in labels:
            self.lines.append("default" if label is None else f"case {label}")
            bodies.append(self.body(depth - 1, jumps | {Break}, 2))
            if self.chance(0.7):
                bodies[-1].append(self.jumps_away(Break))
        self.lines.append("endswitch")

        def switches(lane):
            label = value(lane) & 3
            if label not in labels:
                label = None
            if label in labels:
                run([statement for body in bodies[labels.index(label):] for statement in body], lane)
        return lambda lane: run_until(Break, [switches], lane)

    def jumps_away(self, kind):
        self.lines.append(kind.text)

        def jumps(lane):
            raise kind
        return jumps

    def jump(self, jumps):
        kind = self.pick(sorted(jumps, key=lambda jump: jump.text))
        text, value = self.condition(is_rare=kind in (End, Discard))
        if kind is End:
            self.lines += [f"if_logicalnz {text}", kind.text, "endif"]
        else:
            self.lines.append(f"{kind.text}_logicalnz {text}")

        def jumps_where(lane):
            if value(lane):
                raise kind
        return jumps_where


class Program(generators.Choices):
    """All stages. `picture`: what BUILD/draw prints; `options` and `arguments`: what it needs for that."""

    def __init__(self, seed):
        super().__init__(seed)
        self.texts, self.options = [], []
        self.memory = {name: self.rows_of_bits(count) for name, count in [("cb0", 4), ("texels", 8), ("table", 4)]}
        self.memory["sums"] = [0] * 8
        self.rows = self.size()                  # that go on to the next stage
        self.times = 2 if self.chance(0.2) else 1        # all is drawn so often
        self.streams = self.drawn = [0]
        self.stored = [[], [], [], []]           # outputs of each stream's vertices, as they go to memory
        self.has_patches, self.has_geometry = self.chance(0.5), self.chance(0.6)
        self.fits_on_chip = True
        primitives = self.random.randint(1, 5 if self.has_patches else 30 if self.chance(0.2) else 10)
        name, corners = self.pick(PRIMITIVES.items())
        if self.has_patches:
            corners = self.random.randint(1, 5)
        elif not self.has_geometry:
            corners = 3
        self.width = primitives                  # pixels, if nobody makes more of them
        data = [self.rows_of_bits(3) for _ in range(primitives * corners)]

        vertices = self.vertices(data)
        primitives = [vertices[i:i + corners] for i in range(0, len(vertices), corners)]
        if self.has_patches:
            primitives = self.patches(primitives, corners)
            name, corners = "triangle", 3
        if self.has_geometry:
            pixels = self.geometry(primitives, name, corners)
        else:
            self.stored[0] = [[[0] * 4, *own] for primitive in primitives for own in primitive]
            if not self.has_patches:             # their vertices know where
                pixels = [(number // 3, own) for number, own in zip(self.order * self.times, vertices)][::3]
            else:                                # of each patch's triangles only the first one covers a pixel
                each = len(primitives) // self.width // self.times
                pixels = [(i % self.width, own[0]) for i, own in enumerate(primitives[::each])]
        self.picture = self.pixels(pixels)
        if self.chance(0.3):
            self.picture += self.memory_of_outputs()

        def words(kind, rows):
            return f"{kind}[]:" + ",".join(str(value) for row in rows for value in row)
        self.arguments = [words("f32", [self.place(*divmod(i, 3)) for i in range(len(data))]),
                          *(words("u32", [own[i] for own in data]) for i in range(3)),
                          "u32[8]:0", words("u32", self.memory["table"]),
                          *("u32x4:" + ",".join(map(str, row)) for row in self.memory["cb0"]),
                          words("u32image2d[4,2]", self.memory["texels"]).replace("][]", "]")]
        self.picture += "".join(words("u32", rows) + "\n" for rows in ([self.memory["sums"]], self.memory["table"]))

    def rows_of_bits(self, count):
        return [[self.random.choice([self.random.getrandbits(32), self.random.randrange(8)]) for _ in range(4)]
                for _ in range(count)]

    def size(self):
        return self.random.randint(1, 6 if self.chance(0.9) else 30)

    def text(self):
        return "\n".join(self.texts) + "\n"

    def numbered(self, primitives):
        return [(i % (len(primitives) // self.times), own) for i, own in enumerate(primitives)]

    # ---- Where pixels are: all in one row

    def place(self, pixel, corner):
        x, y = ((-0.8, -0.9), (0.8, -0.9), (0, 0.9))[corner]
        return (2 * pixel + 1 + x) / self.width - 1, y, 0, 1

    def literals_for_places(self):
        """l9: from a pixel's number to its middle. l10, l11: from there to the corners around it."""
        step = 1 / self.width
        return [f"dcl_literal l9, {2 * step:.9f}, {step - 1:.9f}, 0, 1.0",
                f"dcl_literal l10, {0.8 * step:.9f}, -0.9, 0, 0.9",
                f"dcl_literal l11, {-0.8 * step:.9f}, -0.9, -1.8, 0"]

    # ---- Stages: each writes its program, and does what it says

    def stage(self, name, declarations, begin, code, end=()):
        self.texts += [f"il_{name}_2_0", *DECLARATIONS, *declarations, *begin, *code.lines, *end, "endmain",
                       *code.function_lines, "end"]

    def vertices(self, data):
        is_last = not (self.has_patches or self.has_geometry)
        self.order = list(range(len(data)))
        if is_last and self.chance(0.3):         # any triangles, from any corner on
            self.order = [3 * self.random.randrange(len(data) // 3) + (first + i) % 3
                          for first in range(self.random.randint(1, 20)) for i in range(3)]
            self.order = [self.order[i - i % 3] // 3 * 3 + own % 3 for i, own in enumerate(self.order)]
            self.options += ["-i", f"{self.pick([1, 2, 4])}:{','.join(map(str, self.order))}"]
        outputs = range(is_last, self.rows + is_last)
        code = Code(self, {"v": 3, "r40": None}, outputs)
        self.stage("vs", [*(f"dcl_input_generic v{i}" for i in range(4)), "dcl_input_vertexid v4.x___",
                          "dcl_input_instanceid v4._y__", *(["dcl_output_position o0"] if is_last else []),
                          *(f"dcl_output_generic o{i}" for i in outputs)],
                   ["mov r40, v4.xyxy", *(["mov o0, v0"] if is_last else [])], code)
        return [code.results({"v": data[i], "r40": [i, time] * 2}, self.memory)
                for time in range(self.times) for i in self.order]

    def patches(self, patches, corners):
        """Hull and domain program: each patch becomes triangles."""
        came, points, parts = self.rows, corners, self.random.randint(1, 2) if self.has_geometry else 1
        way = self.pick(["computed", "computed", "the same", "the same, by a phase"])        # the patch's new points
        if way == "computed":
            points, self.rows = self.random.randint(1, 4), self.size()
        is_quad, number = self.chance(0.5), self.random.randint(1, 3)
        edges, outputs = 4 if is_quad else 3, range(self.rows)
        constants = range(FIRST_CONSTANT + number, FIRST_CONSTANT + number + self.random.randint(1, 3))
        of_patch = {"vicp": (corners, came), "r40": None}
        point = Code(self, of_patch, outputs)
        part = Code(self, {**of_patch, "vocp": (points, self.rows)}, (), (), first_function=4)
        whole = Code(self, {"vocp": (points, self.rows), "vpc": number}, constants, first_function=8)
        begin = ["mov r40, l0.xxxx", "mov r40._y__, vPrimIndex.x"]
        pass_on = [f"mov o{i}, vicp[r40.x][{i}]" for i in outputs]
        factors = {f"o{i}.x___": "inside" if i >= edges else "edge" for i in range(edges * 3 // 2)}
        self.texts += [
            "il_hs_2_0", f"dcl_num_icp {corners}", f"dcl_num_ocp {points}",
            f"dcl_ts_domain_{'quad' if is_quad else 'tri'}", "dcl_ts_partition_integer",
            "dcl_ts_output_primitive_triangle_cw", *DECLARATIONS, f"dcl_literal l8, {parts}.0, 0, 0, 0",
            *([] if way == "the same" else [
                "hs_cp_phase", *(f"dcl_output_generic o{i}" for i in outputs), *begin,
                "mov r40.x___, vOutputControlPointID.x", *(point.lines if way == "computed" else pass_on), "endphase"]),
            "hs_fork_phase 1", *(f"dcl_output_{what}_tessfactor {to}" for to, what in factors.items()),
            *(f"mov {to}, l8.x" for to in factors), "endphase",
            f"hs_fork_phase {number}", *(f"dcl_output_generic o{FIRST_CONSTANT + i}" for i in range(number)), *begin,
            "mov r40.x___, vInstanceID.x", *part.lines, f"mov o[r40.x+{FIRST_CONSTANT}], r1", "endphase",
            "hs_join_phase 1", *(f"dcl_output_generic o{i}" for i in constants), *whole.lines, "endphase", "endmain",
            *(point.function_lines if way == "computed" else []), *part.function_lines, *whole.function_lines, "end"]

        on_points, self.rows, is_last = self.rows, self.size(), not self.has_geometry
        outputs = range(is_last, self.rows + is_last)
        code = Code(self, {"vicp": (points, on_points), "vpc": number + len(constants), "r40": None}, outputs)
        place = ["sub r41.x___, vDomain.y, vDomain.x", "itof r41._y__, vPrimIndex.x", "mad r41._y__, r41.y, l9.x, l9.y",
                 "mad r41.x___, r41.x, l10.x, r41.y", "add r41.__z_, vDomain.x, vDomain.y",
                 "mad r41._y__, r41.z, l11.z, l10.w", "mov r41.__zw, l9", "mov o0, r41"]
        self.stage("ds", [*(["dcl_output_position o0", *self.literals_for_places()] if is_last else []),
                          *(f"dcl_output_generic o{i}" for i in outputs)],
                   ["add r40, vDomain.xyxy, vDomain.xyxy", "ftoi r40, r40", "mov r40.__z_, vPrimIndex.x",
                    "mov r40.___w, l0.x", *(place if is_last else [])], code)

        triangles = []
        for i, patch in self.numbered(patches):
            given = {"vicp": patch, "vocp": patch}
            if way == "computed":
                given["vocp"] = [point.results({**given, "r40": [k, i, 0, 0]}, self.memory) for k in range(points)]
            given["vpc"] = [part.run({**given, "r40": [k, i, 0, 0]}, self.memory).r[1] for k in range(number)]
            given["vpc"] += whole.results(given, self.memory)
            given["vicp"] = given["vocp"]
            new = [code.results({**given, "r40": [2 * u // parts, 2 * v // parts, i, 0]}, self.memory)
                   for u, v in corners_of_parts(is_quad, parts)]
            triangles += [new[k:k + 3] for k in range(0, len(new), 3)]
        return triangles

    def geometry(self, primitives, name, corners):
        """Each instance may emit a few primitives, all of one kind."""
        came, self.rows = self.rows, self.size()
        most, instances, new_corners = self.random.randint(1, 6), self.pick([1, 1, 1, 2, 3]), self.pick([1, 1, 3])
        if self.chance(0.3):
            self.streams = sorted(self.random.sample(range(4), self.random.randint(2, 4)))
            self.drawn = self.pick([self.streams, [self.pick(self.streams)]])
            self.options += ["-d", f"3681=2,3682={sum(1 << stream for stream in self.drawn)}"]
        self.width = len(primitives) // self.times * instances * most
        lanes = min(64, len(primitives) * instances)
        taken = came * corners * len(primitives)
        emitted = (self.rows + 1) * most * new_corners * len(self.streams) * lanes
        self.fits_on_chip = 16 * max(taken, emitted) < 1 << 15
        outputs = range(1, self.rows + 1)
        code = Code(self, {"v": (corners, came), "r40": None}, outputs, streams=self.streams, corners=new_corners)
        code.most = most
        declared = [f"dcl_output_topology_{'point_list' if new_corners == 1 else 'triangle_strip'}",
                    "dcl_output_position o0", *(f"dcl_output_generic o{i}" for i in outputs)]
        if len(self.streams) > 1:
            declared = [line for stream in self.streams for line in [f"dcl_stream {stream}", *declared]]
        self.stage("gs", [f"dcl_input_primitive_{name}", f"dcl_max_output_vertex_count({new_corners * most})",
                          f"dcl_num_instances {instances}", *declared, *self.literals_for_places(),
                          f"dcl_literal l8, {instances}, {most}, 0, 0"],
                   ["mov r40, l0.xxxx", "mov r40.x___, vPrimIndex.x", "mov r40._y__, vInstanceID.x", "mov r27, l8.zyzz",
                    "imad r27.__z_, r40.x, l8.x, r40.y", "imul r27.__z_, r27.z, l8.y", "mov r29, l9.xzzw"], code)
        pixels = []
        for i, primitive in self.numbered(primitives):
            for instance in range(instances):
                lane = code.run({"v": primitive, "r40": [i, instance, 0, 0]}, self.memory)
                for k, (stream, rows) in enumerate(lane.emitted):
                    self.stored[stream].append(rows)
                    if k % new_corners == 0 and stream in self.drawn:
                        pixel = (i * instances + instance) * most + k // new_corners
                        pixels.append((pixel, [rows[o] for o in outputs]))
        return pixels

    def pixels(self, pixels):
        code = Code(self, {"v": self.rows, "r40": None}, (), (Discard,))
        inputs = [f"dcl_input_generic_interp(constant) v{i + 1}" for i in range(self.rows)]
        if len(self.streams) > 1:
            inputs = [line for stream in self.streams for line in [f"dcl_stream {stream}", *inputs]]
        show = [line for i in range(4) for line in [f"iand r28, r{i}, l8.xxxx", f"utof o{i}, r28",
                                                    f"ushr r28, r{i}, {number(16)}", f"utof o{i + 4}, r28"]]
        self.stage("ps", [*inputs, *(f"dcl_output_generic o{i}" for i in range(8)), "dcl_literal l8, 65535, 0, 0, 0"],
                   ["ftoi r40, vWinCoord.xxxx"], code, show)
        targets = [["-"] * self.width for _ in range(8)]
        for pixel, own in pixels:
            try:
                lane = code.run({"v": own, "r40": [pixel] * 4}, self.memory)
            except Discard:
                continue
            for i in range(4):
                targets[i][pixel] = ",".join(str(value & 0xFFFF) for value in lane.r[i])
                targets[i + 4][pixel] = ",".join(str(value >> 16) for value in lane.r[i])
        if set(targets[0]) == {"-"}:
            return "no pixel\n"
        return "".join(f"color{i}\n{' '.join(row)}\n" for i, row in enumerate(targets))

    def memory_of_outputs(self):
        """Channels of some outputs go to the client's buffers, perhaps with gaps between them."""
        buffers = [(self.pick(self.drawn), []) for _ in range(4)]          # for each dword an output's channel
        declared = []
        for _ in range(self.random.randint(1, 8)):
            buffer, reg = self.random.randrange(4), self.random.randint(1, self.rows)
            stream, dwords = buffers[buffer]
            channels = [c for c in range(4) if self.chance(0.6)] or [0]
            dwords += [None] * self.pick([0, 0, 0, 1])
            declared.append((reg, sum(1 << c for c in channels), buffer, len(dwords), stream))
            dwords += [(reg, c) for c in channels]
        self.options += ["-o", ",".join(":".join(map(str, own)) for own in declared)]
        text = ""
        for i, (stream, dwords) in enumerate(buffers):
            vertices = [",".join(as_float(rows[place[0]][place[1]] if place else 0) for place in dwords)
                        for rows in self.stored[stream]]
            if dwords and vertices:
                text += f"stream-out {i}\n{' '.join(vertices)}\n"
        return text


def as_float(bits):
    value = struct.unpack("f", struct.pack("I", bits))[0]
    return ("-nan" if bits >> 31 else "nan") if value != value else "%g" % value if value else "0"


def corners_of_parts(is_quad, parts):
    """Of the triangles, in the order in which they are made."""
    corners = []
    for i in range(parts):
        for j in range(parts if is_quad else parts - i):
            corners += [(i, j), (i + 1, j), (i, j + 1)]
            if is_quad or i + j + 1 < parts:
                corners += [(i + 1, j), (i + 1, j + 1), (i, j + 1)]
    return corners


OPTIONS = [
    "-x OffChipLds", "-x OffChipLds2", "-x GsRingDescriptors", "-x SpreadLdsBanksGs", "-x SpreadLdsBanksTess",
    "-x HsPointCountFromUserData", "-x HsFindPassThrough", "-x HsRemoveTessFactorWrites", "-x MaxEmitControl",
    "-x LimitEmits", "-x AnalyseEmits", "-x LdsDataFetch",
    "-d vs:2=32", "-d hs:2=32", "-d ds:2=32", "-d gs:2=32", "-d ps:2=32"]                # few vector registers
SWITCHES = re.findall(r"^SC_SWITCH\( *\d+, (\w+)",
                      (generators.FAMILIES.parents[1] / "core/switches.def").read_text(), re.M)
for other_use in "SgprWrapWorkaround", "BatchOfVertices":        # fewer registers; a kernel that calls the program
    SWITCHES.remove(other_use)


def differences(draw, seed):
    try:
        program = Program(seed)
    except TooLong:
        return []
    options = program.options + (["-n", str(program.times)] if program.times > 1 else [])
    chosen = [option for option in OPTIONS if program.chance(0.1)]
    if program.fits_on_chip and program.chance(0.2):
        chosen.append("-x GsOnChip")
    if not program.has_geometry and "-o" not in options and program.chance(0.2):
        chosen.append("-d 3687=1")               # they reject triangles themselves, where chips let them
    if not (program.has_geometry or program.has_patches) and program.chance(0.2):
        chosen.append("-x ParamSlots")
    if program.chance(0.2):
        chosen += ["-x " + program.pick(SWITCHES) for _ in range(program.random.randint(1, 6))]
    options += [word for option in chosen for word in option.split()]
    chip = program.pick(generators.GPUS) if program.chance(0.8) else "gpus"
    path = pathlib.Path(f"/tmp/random_stages_{seed}_{os.getpid()}.il")
    path.write_text(program.text())
    words = [*draw.split(), "-t", chip, *options, "-s", f"{program.width},1", str(path), *program.arguments]
    done = limited.run(words, 60)
    if done.stdout == program.picture:
        path.unlink()
        return []
    path.with_suffix(".sh").write_text(" ".join(words) + "\n")
    path.with_suffix(".expected").write_text(program.picture)
    return [f"{path} {chip} {' '.join(options)}: " + (done.stderr[:300] if done.returncode else "another picture")]


if __name__ == "__main__":
    generators.main(differences, Program)
