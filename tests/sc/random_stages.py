#!/usr/bin/env python3
"""Random programs of all stages, one behind the other: do they draw what a plain model says?

    random_stages.py BUILD/draw 1-100         what is wrong stays in /tmp
    random_stages.py SEED                     prints one

Bits go from stage to stage, and each changes them with ifs, loops, switches, functions and private arrays. Registers
choose inputs and outputs: those of a vertex, of a patch's points, of a triangle's corners. Geometry programs emit points
anywhere, in several streams. In the end each pixel has one value of its own, and shows it.

Every statement is made as its text and as what it does to one lane."""
import os
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

ALL = 0xFFFFFFFF
REGISTERS = 5
ROWS = 8                                         # of the private array
LITERALS = [[0, 1, 2, 3], [4, 7, 15, 31], [5, 0x9E3779B9, 255, 0x12345678], [0x80000000, 0xFFFFFFFB, 1000003, 16]]
signed = lambda a: a - (a >> 31 << 32)
OPERATIONS = [
    ("iadd", 2, lambda a, b: a + b), ("ixor", 2, lambda a, b: a ^ b), ("iand", 2, lambda a, b: a & b),
    ("ior", 2, lambda a, b: a | b), ("ishl", 2, lambda a, b: a << (b & 31)), ("ushr", 2, lambda a, b: a >> (b & 31)),
    ("imul", 2, lambda a, b: a * b), ("imax", 2, lambda a, b: max(signed(a), signed(b))),
    ("umin", 2, min), ("ilt", 2, lambda a, b: -(signed(a) < signed(b))), ("ieq", 2, lambda a, b: -(a == b)),
    ("cmov_logical", 3, lambda a, b, c: b if a else c), ("imad", 3, lambda a, b, c: a * b + c), ("mov", 1, lambda a: a)]


class Break(Exception):
    pass


class Continue(Exception):
    pass


class Return(Exception):
    pass


class End(Exception):
    """Of the whole program, or phase."""


class Discard(Exception):
    pass


class TooLong(Exception):
    pass


class Lane:
    """What a program has while it runs for one vertex, point or pixel."""

    def __init__(self, inputs, memory):
        self.r = [[0] * 4 for _ in range(REGISTERS)]
        self.x = [[0] * 4 for _ in range(ROWS)]
        self.inputs, self.memory = inputs, memory
        self.o = {}
        self.emitted = []
        self.left = 3000


class Code(generators.Choices):
    """One program, or one phase of it. `inputs`: how many rows there are by name, or (vertices, rows); `outputs`: the
    registers that it may write; `emits`: the streams in which a geometry program may leave points."""

    def __init__(self, choices, inputs, outputs, emits=(), first_function=1, ends=True, discards=False, corners=1):
        self.random = choices.random
        self.inputs, self.outputs, self.emits = inputs, outputs, emits
        self.lines, self.loops, self.functions = [], 0, []
        self.read = self.written = range(REGISTERS)
        self.first_function, self.discards, self.corners = first_function, discards, corners
        texts = []
        for number in range(self.random.randrange(3)):
            self.lines = []
            own = self.body(2, {Return})
            texts.append((number, self.lines))
            self.functions.append(own)
        self.lines = []
        self.first = []
        self.lines += [f"mov r{i}, l0.xxxx" for i in range(REGISTERS)]
        self.lines += [f"mov x0[{i}], l0.xxxx" for i in range(ROWS)]
        for i in range(REGISTERS):
            source, value = self.source(0.8)
            self.lines.append(f"ixor r{i}, {source}, l{i % 4}")
            self.first.append(value)
        self.lines += [f"mov o{i}, l0.xxxx" for i in outputs]
        self.main = self.body(3, {End} if ends else frozenset())
        for i in outputs:
            if self.chance(0.7):
                self.main.append(self.store_output(i))
        self.function_lines = [line for number, lines in texts for line in [f"func {number + first_function}", *lines, "ret", "endfunc"]]

    def run(self, lane):
        for i, value in enumerate(self.first):
            lane.r[i] = [a ^ b for a, b in zip(value(lane), LITERALS[i % 4])]
        lane.o = {i: [0] * 4 for i in self.outputs}
        try:
            run(self.main, lane)
        except End:
            pass
        return lane

    # ---- Operands

    def swizzle(self):
        places = [self.random.randrange(4) for _ in range(4)]
        return "." + "".join("xyzw"[i] for i in places), places

    def mask(self):
        places = [i for i in range(4) if self.chance(0.6)] or [self.random.randrange(4)]
        return "." + "".join("xyzw"[i] if i in places else "_" for i in range(4)), places

    def scalar(self):
        i, c = self.pick(self.read), self.random.randrange(4)
        return f"r{i}.{'xyzw'[c]}", lambda lane: lane.r[i][c]

    def condition(self, rarely=False):
        """Often of one bit, so that lanes part."""
        text, value = self.scalar()
        if not rarely and self.chance(0.3):
            return text, value
        bits, wanted = (7, 5) if rarely else (self.pick([1, 2, 4]), None)
        self.lines.append(f"iand r20.x, {text}, {number(bits)}")
        if wanted:
            self.lines.append(f"ieq r20.x, r20.x, {number(wanted)}")
        return "r20.x", lambda lane: (value(lane) & bits) == wanted if wanted else value(lane) & bits

    def index(self, count, reg):
        """A number below count: its text, and the same for a lane."""
        if self.chance(0.5) or count < 2:
            i = self.random.randrange(count)
            return str(i), lambda lane: i
        bits = 1 << (self.random.randrange(count.bit_length() - 1) + 1) if count > 3 else 2
        bits = min(bits, 1 << count.bit_length() - 1)
        first = self.random.randrange(count - bits + 1)
        text, value = self.scalar()
        self.lines += [f"iand {reg}.x, {text}, {number(bits - 1)}"]
        return f"{reg}.x" + (f"+{first}" if first or self.chance(0.2) else ""), lambda lane: (value(lane) & bits - 1) + first

    def row(self, inputs):
        """A source of four channels, without its swizzle."""
        kind = 9 if self.chance(inputs) else self.random.randrange(12)
        if kind < 4:
            i = self.pick(self.read)
            return f"r{i}", lambda lane: lane.r[i]
        if kind < 5:
            i = self.random.randrange(4)
            return f"l{i}", lambda lane: LITERALS[i]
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
        if count is None:                        # a single value
            return name, lambda lane: lane.inputs[name]
        if isinstance(count, tuple):
            vertex, which = self.index(count[0], "r22")
            text, at = self.index(count[1], "r23")
            return f"{name}[{vertex}][{text}]", lambda lane: lane.inputs[name][which(lane)][at(lane)]
        text, at = self.index(count, "r22")
        first = 1 if name == "v" else 8 if name == "vpc" else 0        # what comes in front isn't for all
        if text.isdigit():
            text = f"{name}{first + int(text)}" if name == "v" else f"{name}[{first + int(text)}]"
        else:
            reg, _, more = text.partition("+")
            text = f"{name}[{reg}+{first + int(more or 0)}]"
        return text, lambda lane: lane.inputs[name][at(lane)]

    def loaded(self):
        text, value = self.scalar()
        self.lines.append(f"iand r50, {text}, l0.wyxx")
        if self.chance(0.5):
            self.lines.append("load_resource(0) r51, r50")
            return "r51", lambda lane: lane.memory["texels"][(value(lane) & 3) + 4 * (value(lane) & 1)]
        self.lines += ["ishl r50.x___, r50.x, l1.x", "uav_raw_load_id(1) r51, r50.x"]
        return "r51", lambda lane: lane.memory["table"][value(lane) & 3]

    def source(self, inputs=0):
        """From the inputs, in some cases more often than usual."""
        text, row = self.row(inputs)
        swizzle, places = self.swizzle()
        return text + swizzle, lambda lane: [row(lane)[i] for i in places]

    # ---- Statements

    def body(self, depth, around=frozenset(), count=None):
        return [self.statement(depth, around) for _ in range(count or self.random.randint(2, 5))]

    def statement(self, depth, around):
        kind = self.random.randrange(26)
        if not kind and self.read == self.written and self.chance(0.5):
            return self.loads_for_later()
        if kind < 4 and depth:
            return self.choice(depth, around)
        if kind < 6 and depth:
            return self.loop(depth, around)
        if kind < 7 and depth:
            return self.switch(depth, around)
        if kind < 9 and around:
            return self.jump(around)
        if kind < 10 and self.discards:
            text, value = self.condition(rarely=True)
            self.lines.append(f"discard_logicalnz {text}")
            return lambda lane: discard(value(lane))
        if kind < 11 and self.discards:
            text, value = self.scalar()
            self.lines += [f"iand r50.x___, {text}, l1.y", "ishl r50.x___, r50.x, l0.z", f"uav_add_id(0) r50.x, {text}"]
            return lambda lane: add(lane.memory["sums"], value(lane))
        if kind < 12 and self.functions:
            which = self.random.randrange(len(self.functions))
            self.lines.append(f"call {which + self.first_function}")
            function = self.functions[which]
            return lambda lane: call(function, lane)
        if kind < 13:
            text, at = self.index(ROWS, "r20")
            mask, places = self.mask()
            # The index stays while the source is read.
            self.lines.append("mov r24.x, r20.x")
            text = text.replace("r20", "r24")
            source, value = self.source()
            self.lines.append(f"mov x0[{text}]{mask}, {source}")
            return lambda lane: write(lane.x[at(lane)], places, value(lane))
        if kind < 16 and self.outputs:
            return self.store_output()
        if kind < 20 and self.emits:
            return self.emit()
        return self.operation()

    def operation(self):
        name, count, does = self.pick(OPERATIONS)
        i = self.pick(self.written)
        mask, places = self.mask()
        texts, values = zip(*[self.source() if k == 0 else self.plain() for k in range(count)])
        self.lines.append(f"{name} r{i}{mask}, {', '.join(texts)}")
        return lambda lane: write(lane.r[i], places, [does(*of) & ALL for of in zip(*[value(lane) for value in values])])

    def plain(self):
        """A source that needs no register of its own."""
        i, (swizzle, places) = self.pick([*self.read, *range(REGISTERS, REGISTERS + 4)]), self.swizzle()
        if i < REGISTERS:
            return f"r{i}{swizzle}", lambda lane: [lane.r[i][c] for c in places]
        return f"l{i - REGISTERS}{swizzle}", lambda lane: [LITERALS[i - REGISTERS][c] for c in places]

    def store_output(self, own=None):
        mask, places = self.mask() if own is None else (".xyzw", range(4))
        if own is not None:
            text, at = str(own), lambda lane: own
        else:
            text, place = self.index(len(self.outputs), "r20")
            first = self.outputs[0]
            at = lambda lane: first + place(lane)
            if text.isdigit():
                text = str(first + int(text))
            else:
                reg, _, more = text.partition("+")
                text = f"[r25.x+{first + int(more or 0)}]"
                self.lines.append("mov r25.x, r20.x")
        source, value = self.source()
        self.lines.append(f"mov o{text}{mask}, {source}")
        return lambda lane: write(lane.o[at(lane)], places, value(lane))

    def emit(self):
        """The next point of this program: its pixel is known by its number."""
        stream = self.pick(self.emits)
        stores = [self.store_output(self.pick(self.outputs)) for _ in range(self.random.randrange(4))]
        more = f"_stream {stream}" if len(self.emits) > 1 else ""
        self.lines += ["ilt r26.x, r27.x, r27.y", "if_logicalnz r26.x", "iadd r26.x, r27.z, r27.x", "itof r26.x, r26.x",
                       "mad r28.x, r26.x, l9.x, l9.y", "add o0, r28, l11.xyzz" if self.corners > 1 else "mov o0, r28", f"emit{more}"]
        others = []
        if self.corners > 1:                     # only the first one has what the pixel gets
            self.lines += ["add o0, r28, l10.xyzz", f"emit{more}"]
            others = [self.store_output(self.pick(self.outputs)) for _ in range(self.random.randrange(2))]
            self.lines += ["add o0, r28, l10.zwzz", f"emit{more}", f"cut{more}"]
        self.lines += ["iadd r27.x, r27.x, l0.y", "endif"]

        def emits(lane):
            run(stores, lane)
            if len(lane.emitted) < lane.most:
                lane.emitted.append((stream, {i: row[:] for i, row in lane.o.items()}))
                run(others, lane)
        return emits

    def choice(self, depth, around):
        text, value = self.condition()
        self.lines.append(f"if_logicalnz {text}")
        then = self.body(depth - 1, around)
        other = []
        if self.chance(0.5):
            self.lines.append("else")
            other = self.body(depth - 1, around)
        self.lines.append("endif")
        return lambda lane: run(then if value(lane) else other, lane)

    def loads_for_later(self):
        """Both ways through an if load something, and work on it; it is needed much later."""
        text, value = self.condition()
        ways = []
        self.written = [0]
        for line in "else", "endif":
            self.lines += [f"if_logicalnz {text}"] if not ways else []
            source, load = self.loaded()
            self.lines.append(f"mov r0, {source}")
            ways.append([lambda lane, load=load: write(lane.r[0], range(4), load(lane)),
                         *(self.operation() for _ in range(self.random.randint(1, 3)))])
            self.lines.append(line)
        self.read, self.written = range(1, REGISTERS), range(2, REGISTERS)
        between = [self.operation() for _ in range(self.random.randint(8, 16))]
        if self.chance(0.3):
            between.append(self.choice(1, frozenset()))
        self.read = self.written = range(REGISTERS)
        return lambda lane: (run(ways[0] if value(lane) else ways[1], lane), run(between, lane))

    def loop(self, depth, around):
        counter = f"r{30 + self.loops}"
        self.loops += 1
        limit, most = number(3), lambda lane: 3
        self.lines.append(f"mov {counter}.x, l0.x")
        if self.chance(0.5):
            text, value = self.scalar()
            self.lines.append(f"iand {counter}.y, {text}, l0.w")
            limit = f"{counter}.y"
            most = lambda lane: value(lane) & 3
        self.lines += ["whileloop", f"ige {counter}.z, {counter}.x, {limit}", f"break_logicalnz {counter}.z",
                       f"iadd {counter}.x, {counter}.x, l0.y"]
        body = self.body(depth - 1, around | {Break, Continue})
        self.lines.append("endloop")

        def loops(lane):
            for _ in range(most(lane)):
                try:
                    run(body, lane)
                except Break:
                    break
                except Continue:
                    pass
        return loops

    def switch(self, depth, around):
        text, value = self.scalar()
        self.lines += [f"iand r20.x, {text}, l0.w", "switch r20.x"]
        bodies = []
        for label in self.random.sample([0, 1, 2, 3, None], self.random.randint(1, 4)):
            self.lines.append("default" if label is None else f"case {label}")
            bodies.append((label, self.body(depth - 1, around | {Break}, 2)))
            ends = self.chance(0.7)
            if ends:
                self.lines.append("break")
            bodies[-1] += (ends,)
        self.lines.append("endswitch")

        def switches(lane):
            chosen = value(lane) & 3
            labels = [label for label, _, _ in bodies]
            if chosen not in labels and None not in labels:
                return
            try:
                for _, body, ends in bodies[labels.index(chosen if chosen in labels else None):]:
                    run(body, lane)
                    if ends:
                        break
            except Break:
                pass
        return switches

    def jump(self, around):
        kind = self.pick(sorted(around, key=JUMPS.get))
        text, value = self.condition(rarely=kind is End)
        self.lines += ([f"if_logicalnz {text}", "ret_dyn", "endif"] if kind is End else [f"{JUMPS[kind]}_logicalnz {text}"])

        def jumps(lane):
            if value(lane):
                raise kind
        return jumps


def number(value):
    """A literal that has it."""
    for i, row in enumerate(LITERALS):
        if value in row:
            return f"l{i}.{'xyzw'[row.index(value)]}"
    raise ValueError(value)


def write(row, places, values):
    values = list(values)
    for i in places:
        row[i] = values[i]


def run(body, lane):
    for statement in body:
        lane.left -= 1
        if lane.left < 0:
            raise TooLong
        statement(lane)


def add(sums, value):
    sums[value & 7] = sums[value & 7] + value & ALL


def discard(condition):
    if condition:
        raise Discard


def call(body, lane):
    try:
        run(body, lane)
    except Return:
        pass


class Program(generators.Choices):
    """All stages. `picture`: what it draws, as BUILD/draw prints it; `words`: the arguments for that."""

    def __init__(self, seed):
        super().__init__(seed)
        self.seed = seed
        self.memory = {name: [[self.bits() for _ in range(4)] for _ in range(count)]
                       for name, count in [("cb0", 4), ("texels", 8), ("table", 4)]}
        self.memory["sums"] = [0] * 8
        self.rows = self.random.randint(1, 6 if self.chance(0.8) else 30)    # that go from stage to stage
        self.times = 2 if self.chance(0.2) else 1        # all is drawn so often
        self.texts, self.fits = [], True
        has_hull, has_geometry = self.chance(0.5), self.chance(0.6)
        self.hasHull, self.hasGeometry = has_hull, has_geometry
        primitives = self.random.randint(1, 5 if has_hull else 30 if self.chance(0.2) else 10)
        if has_hull:
            corners = self.random.randint(1, 5)
        elif has_geometry:
            name, corners = self.pick(PRIMITIVES)
        else:
            corners = 3
        count = primitives * corners
        data = [[[self.bits() for _ in range(4)] for _ in range(3)] for _ in range(count)]
        self.width = primitives                  # pixels, if nobody makes more of them
        positions = [[self.place(i // 3, i % 3) if not (has_hull or has_geometry) else (0, 0, 0, 1)][0] for i in range(count)]
        self.order = [i for i in range(count)]
        if not (has_hull or has_geometry) and self.chance(0.3):          # any triangles, from any corner on
            turns = [(self.random.randrange(primitives), self.random.randrange(3)) for _ in range(self.random.randint(1, 20))]
            self.order = [3 * triangle + (first + i) % 3 for triangle, first in turns for i in range(3)]
        vertices = self.vertex(data, has_hull or has_geometry)
        patches = [vertices[i:i + corners] for i in range(0, len(vertices), corners)]
        if has_hull:
            patches = self.patches(patches, corners, has_geometry)
            name, corners = "triangle", 3
        self.streams = [0]
        if has_geometry:
            pixels = self.geometry(patches, name, corners)
        else:
            pixels = [(i % (len(patches) // self.times), patch[0]) for i, patch in enumerate(patches)]
            if not has_hull:
                pixels = [(self.order[3 * i] // 3, own) for i, own in pixels]
        self.picture = self.pixels(pixels)
        flat = lambda kind, rows: f"{kind}[]:" + ",".join(str(value) for row in rows for value in row)
        self.words = [flat("f32", positions), *(flat("u32", [own[i] for own in data]) for i in range(3)),
                      "u32[8]:0", flat("u32", self.memory["table"]),
                      *("u32x4:" + ",".join(map(str, row)) for row in self.memory["cb0"]),
                      flat("u32image2d", self.memory["texels"]).replace("[]", "[4,2]")]
        self.picture += "".join("u32[]:" + ",".join(map(str, row)) + "\n" for row in
                                [self.memory["sums"], [value for row in self.memory["table"] for value in row]])

    def bits(self):
        return self.random.choice([self.random.getrandbits(32), self.random.randrange(8)])

    def place(self, pixel, corner):
        """Around a pixel's middle."""
        x, y = ((-0.8, -0.9), (0.8, -0.9), (0, 0.9))[corner]
        return (2 * pixel + 1 + x) / self.width - 1, y, 0, 1

    def text(self):
        return "".join(self.texts)

    def stage(self, name, declarations, begin, code, end=()):
        literals = [f"dcl_literal l{i}, " + ", ".join(map(str, row)) for i, row in enumerate(LITERALS)]
        lines = [f"il_{name}_2_0", *declarations, *literals, *SHARED, *begin,
                 *code.lines, *end, "endmain", *code.function_lines, "end"]
        self.texts.append("\n".join(lines) + "\n")

    def vertex(self, data, is_first):
        outputs = range(0 if is_first else 1, self.rows + (not is_first))
        code = Code(self, {"v": 3, "r40": None}, outputs)
        self.stage("vs", [*(f"dcl_input_generic v{i}" for i in range(4)), "dcl_input_vertexid v4.x___", "dcl_input_instanceid v4._y__",
                          *([] if is_first else ["dcl_output_position o0"]),
                          *(f"dcl_output_generic o{i}" for i in outputs)],
                   ["mov r40, v4.xyxy", *([] if is_first else ["mov o0, v0"])], code)
        return [outputs_of(code, {"v": data[i], "r40": [i, time] * 2}, self.memory) for time in range(self.times) for i in self.order]

    def patches(self, patches, corners, is_last):
        """Hull and domain program: each patch becomes triangles."""
        points, instances = self.random.randint(1, 4), self.random.randint(1, 3)
        outputs, constants = range(self.rows), range(8 + instances, 8 + instances + self.random.randint(1, 3))
        is_quad, parts = self.chance(0.5), self.random.randint(1, 2) if is_last else 1
        edges = 4 if is_quad else 3
        point = Code(self, {"vicp": (corners, self.rows), "r40": None}, outputs)
        part = Code(self, {"vicp": (corners, self.rows), "vocp": (points, self.rows), "r40": None}, (), first_function=4, ends=False)
        whole = Code(self, {"vocp": (points, self.rows), "vpc": instances}, constants, first_function=8)
        literals = [f"dcl_literal l{i}, " + ", ".join(map(str, row)) for i, row in enumerate(LITERALS)]
        begin = ["mov r40, l0.xxxx", "mov r40._y__, vPrimIndex.x"]
        self.texts.append("\n".join([
            "il_hs_2_0", f"dcl_num_icp {corners}", f"dcl_num_ocp {points}", f"dcl_ts_domain_{'quad' if is_quad else 'tri'}",
            "dcl_ts_partition_integer", "dcl_ts_output_primitive_triangle_cw", *literals, f"dcl_literal l8, {parts}.0, 0, 0, 0",
            *SHARED,
            "hs_cp_phase", *(f"dcl_output_generic o{i}" for i in outputs), *begin, "mov r40.x___, vOutputControlPointID.x",
            *point.lines, "endphase",
            "hs_fork_phase 1", *(f"dcl_output_{'inside' if i >= edges else 'edge'}_tessfactor o{i}.x___" for i in range(edges * 3 // 2)),
            *(f"mov o{i}.x___, l8.x" for i in range(edges * 3 // 2)), "endphase",
            f"hs_fork_phase {instances}", *(f"dcl_output_generic o{8 + i}" for i in range(instances)), *begin,
            "mov r40.x___, vInstanceID.x", *part.lines, "mov r25.x___, vInstanceID.x", "mov o[r25.x+8], r1", "endphase",
            "hs_join_phase 1", *(f"dcl_output_generic o{i}" for i in constants), *whole.lines, "endphase", "endmain",
            *point.function_lines, *part.function_lines, *whole.function_lines, "end"]) + "\n")

        outputs = range(0 if is_last else 1, self.rows + (not is_last))
        code = Code(self, {"vicp": (points, self.rows), "vpc": instances + len(constants), "r40": None}, outputs)
        place = ["sub r41.x___, vDomain.y, vDomain.x", "itof r41._y__, vPrimIndex.x", "mad r41._y__, r41.y, l9.x, l9.y",
                 "mad r41.x___, r41.x, l8.x, r41.y", "add r41.__z_, vDomain.x, vDomain.y", "mad r41._y__, r41.z, l8.y, l8.z",
                 "mov r41.__zw, l9", "mov o0, r41"]
        self.stage("ds", [*([] if is_last else ["dcl_output_position o0", *self.places(),
                                                f"dcl_literal l8, {0.8 / self.width:.9f}, -1.8, 0.9, 0"]),
                          *(f"dcl_output_generic o{i}" for i in outputs)],
                   ["add r40, vDomain.xyxy, vDomain.xyxy", "ftoi r40, r40", "mov r40.__z_, vPrimIndex.x", "mov r40.___w, l0.x",
                    *([] if is_last else place)], code)
        triangles = []
        for number, patch in self.numbered(patches):
            vocp = [outputs_of(point, {"vicp": patch, "r40": [i, number, 0, 0]}, self.memory) for i in range(points)]
            vpc = [part.run(Lane({"vicp": patch, "vocp": vocp, "r40": [i, number, 0, 0]}, self.memory)).r[1]
                   for i in range(instances)]
            vpc += outputs_of(whole, {"vocp": vocp, "vpc": vpc}, self.memory)
            new = [outputs_of(code, {"vicp": vocp, "vpc": vpc, "r40": [2 * u // parts, 2 * v // parts, number, 0]}, self.memory)
                   for u, v in corners_of_parts(is_quad, parts)]
            triangles += [new[i:i + 3] for i in range(0, len(new) if is_last else 3, 3)]
        return triangles

    def numbered(self, patches):
        return [(i % (len(patches) // self.times), patch) for i, patch in enumerate(patches)]

    def places(self):
        """From a pixel's number to the middle of it."""
        return [f"dcl_literal l9, {2 / self.width:.9f}, {1 / self.width - 1:.9f}, 0, 1.0"]

    def geometry(self, patches, name, corners):
        if self.chance(0.3):
            self.streams = sorted(self.random.sample(range(4), self.random.randint(2, 4)))
        most, instances = self.random.randint(1, 6), self.random.choice([1, 1, 1, 2, 3])
        self.width = len(patches) // self.times * instances * most
        outputs = range(1, self.rows + 1)
        strips = self.chance(0.4)
        code = Code(self, {"v": (corners, self.rows), "r40": None}, outputs, self.streams, corners=3 if strips else 1)
        lanes = min(64, len(patches) * instances)
        self.fits = 16 * (self.rows + 1) * most * (3 if strips else 1) * len(self.streams) * lanes < 1 << 15      # on the chip
        declared = [f"dcl_output_topology_{'triangle_strip' if strips else 'point_list'}", "dcl_output_position o0", *(f"dcl_output_generic o{i}" for i in outputs)]
        if len(self.streams) > 1:
            declared = [line for stream in self.streams for line in [f"dcl_stream {stream}", *declared]]
        self.stage("gs", [f"dcl_input_primitive_{name}", f"dcl_max_output_vertex_count({3 * most if strips else most})", f"dcl_num_instances {instances}",
                          *declared, *self.places(), f"dcl_literal l8, {instances}, {most}, 0, 0",
                          *(f"dcl_literal l{i}, {x / self.width:.9f}, -0.9, 0, 0.9" for i, x in [(10, 0.8), (11, -0.8)])],
                   ["mov r40, l0.xxxx", "mov r40.x___, vPrimIndex.x", "mov r40._y__, vInstanceID.x", "mov r27, l0.xxxx",
                    "mov r27._y__, l8.y", "imad r27.__z_, r40.x, l8.x, r40.y", "imul r27.__z_, r27.z, l8.y", "mov r28, l9.xzzw"], code)
        self.drawn = self.pick([self.streams, [self.pick(self.streams)]])
        pixels = []
        for number, patch in self.numbered(patches):
            for instance in range(instances):
                lane = Lane({"v": patch, "r40": [number, instance, 0, 0]}, self.memory)
                lane.most = most
                code.run(lane)
                for i, (stream, rows) in enumerate(lane.emitted):
                    if stream in self.drawn:
                        pixels.append(((number * instances + instance) * most + i, [rows[k] for k in outputs]))
        return pixels

    def pixels(self, pixels):
        code = Code(self, {"v": self.rows, "r40": None}, (), ends=False, discards=True)
        inputs = [f"dcl_input_generic_interp(constant) v{i + 1}" for i in range(self.rows)]
        if len(self.streams) > 1:
            inputs = [line for stream in self.streams for line in [f"dcl_stream {stream}", *inputs]]
        ends = [line for i in range(4) for line in [f"iand r28, r{i}, l8.xxxx", f"utof o{i}, r28", f"ushr r28, r{i}, l3.wwww",
                                                    f"utof o{i + 4}, r28"]]
        self.stage("ps", [*inputs, *(f"dcl_output_generic o{i}" for i in range(8)), "dcl_literal l8, 65535, 0, 0, 0"],
                   ["ftoi r40, vWinCoord.xxxx"], code, ends)
        rows = [["-"] * self.width for _ in range(8)]
        for pixel, own in pixels:
            try:
                lane = code.run(Lane({"v": own, "r40": [pixel] * 4}, self.memory))
            except Discard:
                continue
            for i in range(4):
                rows[i][pixel] = ",".join("%g" % (value & 65535) for value in lane.r[i])
                rows[i + 4][pixel] = ",".join("%g" % (value >> 16) for value in lane.r[i])
        if all(value == "-" for value in rows[0]):
            return "no pixel\n"
        return "".join(f"color{i}\n{' '.join(row)}\n" for i, row in enumerate(rows))


SHARED = ["dcl_indexed_temp_array x0[8]", "dcl_cb cb0[4]", "dcl_raw_uav_id(0)", "dcl_raw_uav_id(1)",
          "dcl_resource_id(0)_type(2d)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)"]
JUMPS = {Break: "break", Continue: "continue", Return: "ret", End: "ret_dyn"}
PRIMITIVES = [("point", 1), ("line", 2), ("line_adj", 4), ("triangle", 3), ("triangle_adj", 6), ("patch5", 5)]


def outputs_of(code, inputs, constants):
    lane = code.run(Lane(inputs, constants))
    return [lane.o[i] for i in sorted(lane.o)]


def corners_of_parts(is_quad, parts):
    corners = []
    for i in range(parts):
        for j in range(parts):
            if is_quad or i + j < parts:
                corners += [(i, j), (i + 1, j), (i, j + 1)]
            if is_quad or i + j + 1 < parts:
                corners += [(i + 1, j), (i + 1, j + 1), (i, j + 1)]
    return corners


OPTIONS = ["-x GsOnChip", "-x OffChipLds", "-x OffChipLds2", "-x GsRingDescriptors", "-x SpreadLdsBanksGs", "-x SpreadLdsBanksTess",
           "-x HsPointCountFromUserData", "-x HsFindPassThrough", "-x HsRemoveTessFactorWrites", "-x MaxEmitControl",
           "-x LimitEmits", "-x AnalyseEmits", "-x LdsDataFetch", "-x MINIMIZE_VGPRS", "-d vs:2=32", "-d hs:2=32", "-d ds:2=32",
           "-d gs:2=32", "-d ps:2=32"]


SWITCHES = [name for name in re.findall(r"^SC_SWITCH\( *\d+, (\w+)", (generators.FAMILIES.parents[1] / "core/switches.def").read_text(), re.M)
            if name not in ("SgprWrapWorkaround", "BatchOfVertices")]


def differences(draw, seed):
    try:
        program = Program(seed)
    except TooLong:
        return []
    path = pathlib.Path(f"/tmp/random_stages_{seed}_{os.getpid()}.il")
    path.write_text(program.text())
    options = [word for option in OPTIONS if program.chance(0.1) and (program.fits or "OnChip" not in option) for word in option.split()]
    if program.chance(0.2):
        options += [word for _ in range(program.random.randint(1, 6)) for word in ("-x", program.pick(SWITCHES))]
    if not program.hasGeometry and program.chance(0.2):
        options += ["-d", "3687=1"]
    if not (program.hasGeometry or program.hasHull) and program.chance(0.2):
        options += ["-x", "ParamSlots"]
    if program.times > 1:
        options += ["-n", str(program.times)]
    if program.order != list(range(len(program.order))):
        options += ["-i", f"{program.pick([1, 2, 4])}:{','.join(map(str, program.order))}"]
    if len(program.streams) > 1:
        options += ["-d", f"3681=2,3682={sum(1 << stream for stream in program.drawn)}"]
    chip = program.pick(generators.GPUS) if program.chance(0.8) else "gpus"
    words = [*draw.split(), "-t", chip, *options, "-s", f"{program.width},1", str(path), *program.words]
    done = limited.run(words, 60)
    if done.stdout == program.picture:
        path.unlink()
        return []
    path.with_suffix(".sh").write_text(" ".join(words) + "\n")
    path.with_suffix(".expected").write_text(program.picture)
    return [f"{path} {chip} {' '.join(options)}: " + (done.stderr[:300] if done.returncode else "another picture")]


if __name__ == "__main__":
    generators.main(differences, Program)
