#!/usr/bin/env python3
"""Random functions of LLVM IR, run on a GPU and on the host's processor, as written and after LLVM's -O3:

    random_functions.py IL RUN [-t GPU] [-w] 1-100      the functions of these seeds; those that differ stay in /tmp
    random_functions.py SEED                            prints them

They have integers of all widths, floats and vectors of all lengths; branches, switches and loops that are left early,
with phis where ways meet; calls, and arrays in private memory. Nothing undefined happens: divisors aren't 0, shifts
stay below the width. What floats become is kept where both sides must agree.
"""
import os
import pathlib
import random
import re
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import limited  # noqa: E402

WIDTHS = [1, 3, 8, 8, 11, 16, 16, 24, 32, 32, 32, 32, 33, 48, 57, 64, 64, 64, 65, 100, 128]
LAYOUT = "e-p:%d:%d:%d-i64:64-f80:32-v24:32-v48:64-v96:128-v192:256-a0:0:64-n32:64"
PROCESSORS = {"hestel": "hestel00", "galvor1": "galvor04"}
OUTPUTS = 400
INPUTS = 8


class Type:
    def __init__(self, element, count=0):
        self.element, self.count = element, count
        self.is_float = element in ("float", "double")
        self.bits = {"float": 32, "double": 64}.get(element) or int(element[1:])

    def __str__(self):
        return self.of(self.element)

    def of(self, element):
        return "<%d x %s>" % (self.count, element) if self.count else element

    @property
    def is_odd(self):
        """LLVM has wrong code for x86 then: for funnel shifts, and for lanes whose numbers aren't constant."""
        return self.bits & (self.bits - 1) != 0

    def constant(self, value):
        text = "%.1f" % value if self.is_float else str(value)
        return "<%s>" % ", ".join(["%s %s" % (self.element, text)] * self.count) if self.count else text

    @property
    def suffix(self):
        name = {"float": "f32", "double": "f64"}.get(self.element, self.element)
        return "v%d%s" % (self.count, name) if self.count else name


class Function:
    """Code as a list of lines; `values` has what each variable is now, as a name."""

    def __init__(self, program, name, types, arguments):
        self.program, self.random = program, program.random
        self.name, self.types = name, types
        self.lines, self.names = [], 0
        self.block = "entry"
        self.start = []                      # allocations
        self.loops = []                      # [block behind it, [(block, values)]]
        self.values = list(arguments)
        self.budget = self.random.randrange(4, 26)

    def new(self, prefix="v"):
        self.names += 1
        return "%s%d" % (prefix, self.names)

    def emit(self, code):
        name = "%" + self.new()
        self.lines.append("  %s = %s" % (name, code))
        return name

    def line(self, code):
        self.lines.append("  " + code)

    def open(self, label):
        self.lines.append(label + ":")
        self.block = label

    def intrinsic(self, name, result, arguments):
        """arguments: (type, value)"""
        self.program.declarations.add("declare %s @%s(%s)" % (result, name, ", ".join(str(t) for t, _ in arguments)))
        return self.emit("call %s @%s(%s)" % (result, name, ", ".join("%s %s" % a for a in arguments)))

    # ---- Values

    def operand(self, t):
        """A variable's value as one of this type, or a constant."""
        if self.random.random() < 0.2:
            if t.is_float:
                return t.constant(self.random.randrange(-20, 20))
            return t.constant(self.random.choice([0, 1, self.random.getrandbits(t.bits), 5]) & ((1 << t.bits) - 1))
        same = [i for i, other in enumerate(self.types) if str(other) == str(t)]
        at = self.random.choice(same if same and self.random.random() < 0.5 else range(len(self.types)))
        return self.convert(self.values[at], self.types[at], t)

    def convert(self, value, a, b):
        if str(a) == str(b):
            return value
        if a.count * a.bits == b.count * b.bits and a.count and a.bits % 8 == 0 == b.bits % 8 and not a.is_float \
                and not b.is_float and self.random.random() < 0.5:
            return self.emit("bitcast %s %s to %s" % (a, value, b))
        if a.count and a.count != b.count:
            if b.count:
                mask = ", ".join("i32 %s" % self.random.randrange(2 * a.count) for _ in range(b.count))
                value = self.emit("shufflevector %s %s, %s %s, <%d x i32> <%s>" % (a, value, a, a.constant(3), b.count, mask))
                a = Type(a.element, b.count)
            else:
                value = self.emit("extractelement %s %s, i32 %s" % (a, value, self.index(a.count, a.is_odd)))
                a = Type(a.element)
        elif b.count and not a.count:
            element, a = a, Type(a.element, b.count)
            one = self.emit("insertelement %s %s, %s %s, i32 0" % (a, a.constant(1), element, value))
            value = self.emit("shufflevector %s %s, %s %s, <%d x i32> <%s>" % (
                a, one, a, one, b.count, ", ".join("i32 %d" % self.random.randrange(2) for _ in range(b.count))))
        if a.is_float and b.is_float:
            if a.bits != b.bits:
                value = self.emit("%s %s %s to %s" % ("fpext" if a.bits < b.bits else "fptrunc", a, value, b))
        elif a.is_float:                                           # all values lie within a million
            middle = Type("i32", b.count)
            value = self.cast_int(self.emit("fptosi %s %s to %s" % (a, value, middle)), middle, b)
        elif b.is_float:
            middle = Type("i16", b.count)
            value = self.cast_int(value, a, middle)
            value = self.emit("%s %s %s to %s" % (self.random.choice(["sitofp", "uitofp"]), middle, value, b))
        else:
            value = self.cast_int(value, a, b)
        return value

    def cast_int(self, value, a, b):
        if a.bits == b.bits:
            return value
        kind = "trunc" if a.bits > b.bits else self.random.choice(["zext", "sext"])
        return self.emit("%s %s %s to %s" % (kind, a, value, b))

    def index(self, count, fixed=False):
        if fixed or self.random.random() < 0.6:
            return str(self.random.randrange(count))
        return self.emit("urem i32 %s, %d" % (self.operand(Type("i32")), count))

    def condition(self):
        t = self.random.choice([t for t in self.types if not t.count] or [Type("i32")])
        a, b = self.operand(t), self.operand(t)
        if t.is_float:
            return self.emit("fcmp %s %s %s, %s" % (self.random.choice(["olt", "oge", "une", "ueq", "ugt"]), t, a, b))
        return self.emit("icmp %s %s %s, %s" % (self.random.choice(["eq", "ne", "slt", "sge", "ult", "ugt", "sle", "uge"]), t, a, b))

    def operation(self, t):
        pick = self.random.choice
        a, b = self.operand(t), self.operand(t)
        if t.is_float:
            kind = pick(["fadd", "fsub", "fmul", "fma", "floor", "fabs", "copysign", "minnum", "select", "fneg"])
            if kind in ("fadd", "fsub", "fmul"):
                value = self.emit("%s %s %s, %s" % (kind, t, a, b))
            elif kind == "fneg":
                value = self.emit("fneg %s %s" % (t, a))
            elif kind == "select":
                value = self.emit("select i1 %s, %s %s, %s %s" % (self.condition(), t, a, t, b))
            else:
                count = {"fma": 3, "copysign": 2, "minnum": 2}.get(kind, 1)
                value = self.intrinsic("llvm.%s.%s" % (kind, t.suffix), t, [(t, a), (t, b), (t, self.operand(t))][:count])
            # Neither huge nor tiny, and no NaN.
            size = self.intrinsic("llvm.fabs.%s" % t.suffix, t, [(t, value)])
            truth = t.of("i1")
            low = self.emit("fcmp oge %s %s, %s" % (t, size, Type(t.element, t.count).constant(0.5)))
            high = self.emit("fcmp olt %s %s, %s" % (t, size, t.constant(1000000)))
            both = self.emit("and %s %s, %s" % (truth, low, high))
            return self.emit("select %s %s, %s %s, %s %s" % (truth, both, t, value, t, t.constant(1)))
        kinds = ["add", "sub", "mul", "and", "or", "xor", "shl", "lshr", "ashr", "select", "vselect", "smin", "umax",
                 "ctpop", "cttz", "abs", "add", "xor"]
        if t.bits <= 64:
            kinds += ["udiv", "srem", "sdiv", "urem", "uadd.sat", "ssub.sat"] + ["fshl"] * (not t.is_odd)
        if t.bits % 16 == 0:
            kinds += ["bswap"]
        kind = pick(kinds)
        if kind in ("shl", "lshr", "ashr"):
            if t.is_odd:
                b = self.emit("urem %s %s, %s" % (t, b, t.constant(t.bits))) if t.bits <= 64 else t.constant(self.random.randrange(t.bits))
            else:
                b = self.emit("and %s %s, %s" % (t, b, t.constant(t.bits - 1)))
        if kind in ("udiv", "urem"):
            b = self.emit("or %s %s, %s" % (t, b, t.constant(1)))
        if kind in ("sdiv", "srem"):
            if t.bits < 3:
                return a
            b = self.emit("or %s %s, %s" % (t, self.emit("lshr %s %s, %s" % (t, b, t.constant(1))), t.constant(1)))
        if kind in ("add", "sub", "mul", "and", "or", "xor", "shl", "lshr", "ashr", "udiv", "urem", "sdiv", "srem"):
            return self.emit("%s %s %s, %s" % (kind, t, a, b))
        if kind == "select":
            return self.emit("select i1 %s, %s %s, %s %s" % (self.condition(), t, a, t, b))
        if kind == "vselect":
            truth = self.emit("icmp %s %s %s, %s" % (pick(["ult", "sgt", "ne"]), t, a, self.operand(t)))
            return self.emit("select %s %s, %s %s, %s %s" % (t.of("i1"), truth, t, a, t, b))
        arguments = [(t, a)]
        if kind in ("smin", "umax", "fshl", "uadd.sat", "ssub.sat"):
            arguments.append((t, b))
        if kind == "fshl":
            arguments.append((t, self.operand(t)))
        if kind in ("cttz", "abs"):
            arguments.append((Type("i1"), "false"))
        return self.intrinsic("llvm.%s.%s" % (kind, t.suffix), t, arguments)

    # ---- Statements

    def assign(self):
        i = self.random.randrange(len(self.types))
        self.values[i] = self.operation(self.types[i])

    def call(self):
        if not self.program.functions:
            return self.assign()
        callee = self.random.choice(self.program.functions)
        arguments = ", ".join("%s %s" % (t, self.operand(t)) for t in callee.types)
        t = callee.types[0]
        value = self.emit("call %s @%s(%s)" % (t, callee.name, arguments))
        i = self.random.randrange(len(self.types))
        self.values[i] = self.convert(value, t, self.types[i])

    def memory(self):
        """Two writes into an array and a read."""
        fitting = [i for i, t in enumerate(self.types) if t.bits % 8 == 0]
        if not fitting:
            return self.assign()
        i = self.random.choice(fitting)
        t, length = self.types[i], self.random.choice([1, 2, 3, 7, 40])
        array = "%" + self.new("array")
        self.start.append("  %s = alloca [%d x %s]" % (array, length, t))
        clear = self.emit("bitcast [%d x %s]* %s to i8*" % (length, t, array))
        self.program.declarations.add("declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)")
        size = "ptrtoint ([%d x %s]* getelementptr ([%d x %s], [%d x %s]* null, i32 1) to i32)" % ((length, t) * 3)
        self.line("call void @llvm.memset.p0i8.i32(i8* %s, i8 %d, i32 %s, i1 false)" % (clear, 0, size))
        place = lambda: self.emit("getelementptr [%d x %s], [%d x %s]* %s, i32 0, i32 %s" % (length, t, length, t, array, self.index(length)))
        for _ in range(2):
            value = self.operand(t)
            self.line("store %s %s, %s* %s" % (t, value, t, place()))
        self.values[i] = self.emit("load %s, %s* %s" % (t, t, place()))

    def meet(self, label, ways):
        """Begins the block where these ways, (block, values), meet."""
        self.open(label)
        self.values = []
        for i, t in enumerate(self.types):
            names = {values[i] for _, values in ways}
            self.values.append(names.pop() if len(names) == 1 and self.random.random() < 0.7 else self.emit(
                "phi %s %s" % (t, ", ".join("[ %s, %%%s ]" % (values[i], block) for block, values in ways))))

    def go_on(self, after, ways):
        """Goes on behind a statement, if any way leads there."""
        if ways:
            self.meet(after, ways)
        return bool(ways)

    def branch(self, depth):
        condition, then, other, after = self.condition(), self.new("then"), self.new("else"), self.new("after")
        ways = []
        before = list(self.values)
        has_else = self.random.random() < 0.5
        if not has_else:
            ways.append((self.block, before))
        self.line("br i1 %s, label %%%s, label %%%s" % (condition, then, other if has_else else after))
        for label in [then, other][:1 + has_else]:
            self.open(label)
            self.values = list(before)
            if self.body(depth + 1):
                ways.append((self.block, self.values))
                self.line("br label %" + after)
        return self.go_on(after, ways)

    def switch(self, depth):
        t = Type(self.random.choice(["i32", "i32", "i8", "i64", "i16"]))
        count = self.random.randrange(1, 7)
        value = self.emit("urem %s %s, %s" % (t, self.operand(t), count + 1))
        labels, after = [self.new("case") for _ in range(count)], self.new("after")
        default = self.random.choice([after] + labels)
        ways, before = [], list(self.values)
        if default == after:
            ways.append((self.block, before))
        self.line("switch %s %s, label %%%s [ %s ]" % (t, value, default, " ".join(
            "%s %d, label %%%s" % (t, i, label) for i, label in enumerate(labels))))
        start, fallen = self.block, None
        for label in labels:
            into = [(start, before)] * (2 if label == default else 1)
            if fallen:
                into.append(fallen)
            self.meet(label, into)
            fallen = None
            if self.body(depth + 1):
                if label != labels[-1] and self.random.random() < 0.3:   # falls through
                    fallen = (self.block, self.values)
                    self.line("br label %%%s" % labels[labels.index(label) + 1])
                else:
                    ways.append((self.block, self.values))
                    self.line("br label %" + after)
        return self.go_on(after, ways)

    def loop(self, depth):
        head, after = self.new("loop"), self.new("after")
        before, entry = list(self.values), self.block
        self.line("br label %" + head)
        self.open(head)
        at = len(self.lines)
        phis = ["%" + self.new() for _ in self.types]
        counter = "%" + self.new("i")
        self.values = list(phis)
        ways, again = [], []
        self.loops.append((after, ways))
        next_ = self.emit("add i32 %s, 1" % counter)
        more = self.emit("icmp ult i32 %s, %d" % (next_, self.random.randrange(1, 7)))
        tests_first = self.random.random() < 0.5
        if tests_first:
            inside = self.new("inside")
            ways.append((self.block, list(self.values)))
            self.line("br i1 %s, label %%%s, label %%%s" % (more, inside, after))
            self.open(inside)
        if self.body(depth + 1):
            again.append((self.block, self.values))
            if tests_first:
                self.line("br label %" + head)
            else:
                ways.append((self.block, list(self.values)))
                self.line("br i1 %s, label %%%s, label %%%s" % (more, head, after))
        self.loops.pop()
        self.lines[at:at] = ["  %s = phi %s %s" % (phi, t, ", ".join(
            "[ %s, %%%s ]" % (values[i], block) for block, values in [(entry, before)] + again))
            for i, (phi, t) in enumerate(zip(phis, self.types))] + \
            ["  %s = phi i32 %s" % (counter, ", ".join(["[ 0, %%%s ]" % entry] + ["[ %s, %%%s ]" % (next_, b) for b, _ in again]))]
        return self.go_on(after, ways)

    def leave(self):
        """Out of a loop, not always the innermost one, or out of the function."""
        stay, out = self.new("stay"), self.new("out")
        self.line("br i1 %s, label %%%s, label %%%s" % (self.condition(), out, stay))
        before = list(self.values)
        self.open(out)
        self.assign()
        if self.loops and self.random.random() < 0.9:
            after, ways = self.random.choice(self.loops[-2:])
            ways.append((self.block, self.values))
            self.line("br label %" + after)
        else:
            self.line("ret %s %s" % (self.types[0], self.values[0]))
        self.open(stay)
        self.values = before

    def body(self, depth):
        """Statements; false: their end is never reached."""
        for _ in range(self.random.randrange(1, 6)):
            self.budget -= 1
            roll = self.random.random()
            if roll < 0.5 or self.budget < 0 or depth > 5:
                self.assign()
            elif roll < 0.58:
                self.call()
            elif roll < 0.66:
                self.memory()
            elif roll < 0.74:
                self.leave()
            elif not [self.branch, self.branch, self.switch, self.loop][self.random.randrange(4)](depth):
                return False
        return True

    def text(self, attributes):
        return "define %s @%s(%s) %s {\nentry:\n%s\n}\n" % (
            self.types[0], self.name, ", ".join("%s %%a%d" % (t, i) for i, t in enumerate(self.types)), attributes,
            "\n".join(self.start + self.lines))


class Program:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.declarations, self.functions, self.texts = set(), [], []
        pool = [self.any_type() for _ in range(3)]
        for number in range(self.random.randrange(1, 4)):
            types = [self.random.choice(pool) if self.random.random() < 0.7 else self.any_type()
                     for _ in range(self.random.randrange(1, 6))]
            function = Function(self, "f%d" % number, types, ["%%a%d" % i for i in range(len(types))])
            if function.body(0):
                function.line("ret %s %s" % (types[0], function.values[0]))
            self.texts.append(function.text(self.random.choice(["noinline", "noinline", ""])))
            self.functions.append(function)

    def any_type(self):
        element = self.random.choice(["float", "double"]) if self.random.random() < 0.2 else "i%d" % self.random.choice(WIDTHS)
        return Type(element, self.random.choice([2, 2, 3, 3, 4, 4, 5, 8, 16]) if self.random.random() < 0.35 else 0)

    def code(self, on_gpu):
        """The kernel calls each function with values from memory and writes out what they give."""
        state = self.random.getstate()
        space = " addrspace(1)" if on_gpu else ""
        kernel = Function(self, "test", [Type("i32")] * INPUTS, [])
        for i in range(INPUTS):
            place = kernel.emit("getelementptr i32, i32%s* %%in, i32 %d" % (space, i))
            kernel.values.append(kernel.emit("load i32, i32%s* %s" % (space, place)))
        output = 0
        for function in self.functions:
            for _ in range(2):
                t = function.types[0]
                value = kernel.emit("call %s @%s(%s)" % (t, function.name, ", ".join(
                    "%s %s" % (other, kernel.operand(other)) for other in function.types)))
                for lane in range(t.count or 1):
                    part = kernel.emit("extractelement %s %s, i32 %d" % (t, value, lane)) if t.count else value
                    if t.is_float:
                        part = kernel.emit("bitcast %s %s to i%d" % (t.element, part, t.bits))
                    if t.bits < 128:
                        part = kernel.emit("zext i%d %s to i128" % (t.bits, part))
                    for shift in range(0, t.bits, 32):
                        moved = kernel.emit("lshr i128 %s, %d" % (part, shift))
                        word = kernel.emit("trunc i128 %s to i32" % moved)
                        # Else LLVM joins the stores, and forgets on all targets to clear the bits above an i33.
                        word = kernel.emit("xor i32 %s, %d" % (word, output + 1))
                        place = kernel.emit("getelementptr i32, i32%s* %%out, i32 %d" % (space, output))
                        kernel.line("store i32 %s, i32%s* %s" % (word, space, place))
                        output += 1
        assert output < OUTPUTS
        self.random.setstate(state)
        pointers = "i32%s* %%in, i32%s* %%out" % (space, space)
        body = "(%s) {\n%s\n  ret void\n}\n" % (pointers, "\n".join(kernel.lines))
        text = "\n".join(sorted(self.declarations)) + "\n" + "\n".join(self.texts)
        if not on_gpu:
            return text + "define void @test" + body
        row = "{ i8*, i8*, i8*, i8*, i8*, i32 }"
        return ("target triple = \"zoril-pc-unknown-zoropencl\"\n@sgv = internal constant [1 x i8] zeroinitializer\n"
                "@llvm.global.annotations = appending global [1 x %s] [%s { i8* bitcast (void (%s)* "
                "@__OpenCL_test_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, "
                "i8* null, i8* null, i32 0 }], section \"llvm.metadata\"\n%sdefine void @__OpenCL_test_kernel%s" %
                (row, row, re.sub(r" %\w+", "", pointers), text, body))


def run(command):
    done = limited.run(command)
    return (done.stdout if not done.returncode else None), done.stderr


def differs(il, execute, gpu, wide, seed):
    program = Program(seed)
    source = random.Random(seed)
    inputs = [source.choice([0, 1, 2**32 - 1, 7, source.getrandbits(32), source.getrandbits(8)]) for _ in range(INPUTS)]
    buffers = ["u32[]:" + ",".join(map(str, inputs)), "u32[%d]:0" % OUTPUTS]
    with tempfile.TemporaryDirectory() as scratch:
        write = lambda name, text: open(scratch + name, "w").write(text)
        write("/host.ll", program.code(False))
        write("/gpu.ll", program.code(True))
        expected, error = run(execute + ["-k", "test", "-o", "-O0", scratch + "/host.ll"] + buffers)
        if expected is None:
            problem = "the host: " + error
        else:
            problem = ""
            for level in ("as written", "after -O3"):
                module = scratch + "/gpu.ll"
                if level != "as written":
                    module = scratch + "/optimised.ll"
                    triple, text = program.code(True).split("\n", 1)
                    write("/plain.ll", 'target datalayout = "%s"\n%s' % (LAYOUT % ((64 if wide else 32,) * 3), text))
                    text, error = run(["opt-14", "-S", "-O3", scratch + "/plain.ll"])
                    write("/optimised.ll", triple + "\n" + (text or ""))
                features = "+macro-call" + (",+64bitptr" if wide else "")
                text, error = run(il + ["-c", PROCESSORS.get(gpu, gpu), "-f", features, module])
                if text is not None:
                    write("/test.il", text)
                    result, error = run(execute + ["-t", gpu] + ["-w"] * wide + [scratch + "/test.il"] + buffers)
                    if result == expected:
                        continue
                    if result is not None:
                        error = "another result"
                problem = "%s: %s" % (level, error.strip()[:300])
                break
        if problem:
            kept = os.path.join(tempfile.gettempdir(), "random-function-%d.ll" % seed)
            with open(kept, "w") as file:
                file.write(program.code(True))
            print("seed %d, %s (%s)" % (seed, problem, kept), flush=True)
        return bool(problem)


def main(arguments):
    if len(arguments) == 1:
        print(Program(int(arguments[0])).code(True))
        return 0
    il, execute = arguments[0].split(), arguments[1].split()
    rest, gpu, wide = arguments[2:], "deverel", False
    while rest[0].startswith("-"):
        if rest[0] == "-w":
            wide, rest = True, rest[1:]
        else:
            gpu, rest = rest[1], rest[2:]
    first, last = map(int, (rest[0] + "-" + rest[0]).split("-")[:2])
    failures = sum(differs(il, execute, gpu, wide, seed) for seed in range(first, last + 1))
    print("%d of %d are right" % (last + 1 - first - failures, last + 1 - first))
    return failures > 0


if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
