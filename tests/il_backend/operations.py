#!/usr/bin/env python3
"""Runs each operation of LLVM IR on values of many types, on a GPU and on the host's processor: equal bits, please.

    operations.py IL RUN [-t GPU] [-v] [WORD...]      only operations or types with one of these words

The same code is made for both: it loads its operands from a buffer, computes, and stores the results."""
import itertools
import pathlib
import random
import re
import struct
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import limited  # noqa: E402

INTS = ["i8", "i16", "i24", "i32", "i33", "i48", "i64"]
INT_VECTORS = ["<%d x %s>" % (n, t) for t in ("i8", "i16", "i32", "i64") for n in (2, 3, 4, 8, 16)]
FLOATS = ["float", "double"]
FLOAT_VECTORS = ["<%d x %s>" % (n, t) for t in FLOATS for n in (2, 3, 4, 8)]
ALL_INTS, ALL_FLOATS = INTS + INT_VECTORS, FLOATS + FLOAT_VECTORS


def parts(type_):
    match = re.match(r"<(\d+) x (\w+)>", type_)
    return (int(match[1]), match[2]) if match else (1, type_)


def like(type_, element):
    count, _ = parts(type_)
    return "<%d x %s>" % (count, element) if type_.startswith("<") else element


def bits(type_):
    element = parts(type_)[1]
    return {"float": 32, "double": 64}.get(element) or int(element[1:])


def suffix(type_):
    count, element = parts(type_)
    name = {"float": "f32", "double": "f64"}.get(element, element)
    return "v%d%s" % (count, name) if type_.startswith("<") else name


def splat(type_, value):
    count, element = parts(type_)
    return "<%s>" % ", ".join(["%s %s" % (element, value)] * count) if type_.startswith("<") else str(value)


def cases():
    """Yields name, type of the operands, how many, type of the result, code of %r from %a, %b and %c."""
    for t in ALL_INTS:
        one, mask = splat(t, 1), splat(t, bits(t) - 1)
        for op in ("add", "sub", "mul", "and", "or", "xor"):
            yield op, t, 2, t, "%%r = %s %s %%a, %%b" % (op, t)
        for op in ("shl", "lshr", "ashr"):
            count = "urem %s %%b, %s" % (t, splat(t, bits(t)))
            yield op, t, 2, t, "%%n = %s\n%%r = %s %s %%a, %%n" % (count, op, t)
        for op in ("udiv", "urem"):
            yield op, t, 2, t, "%%d = or %s %%b, %s\n%%r = %s %s %%a, %%d" % (t, one, op, t)
        for op in ("sdiv", "srem"):  # no overflow
            yield op, t, 2, t, ("%%e = lshr %s %%b, %s\n%%d = or %s %%e, %s\n%%r = %s %s %%a, %%d" %
                                (t, one, t, one, op, t))
        for code in ("eq", "ne", "ugt", "uge", "ult", "ule", "sgt", "sge", "slt", "sle"):
            yield "icmp." + code, t, 3, t, ("%%q = icmp %s %s %%a, %%b\n%%r = select %s %%q, %s %%a, %s %%c" %
                                            (code, t, like(t, "i1"), t, t))
        for op in ("smin", "smax", "umin", "umax", "sadd.sat", "uadd.sat", "ssub.sat", "usub.sat"):
            yield op, t, 2, t, "%%r = call %s @llvm.%s.%s(%s %%a, %s %%b)" % (t, op, suffix(t), t, t)
        for op in ("sshl.sat", "ushl.sat"):
            yield op, t, 2, t, ("%%n = urem %s %%b, %s\n%%r = call %s @llvm.%s.%s(%s %%a, %s %%n)" %
                                (t, splat(t, bits(t)), t, op, suffix(t), t, t))
        for op in ("smul.fix.sat", "umul.fix.sat", "smul.fix", "umul.fix"):
            yield op, t, 2, t, "%%r = call %s @llvm.%s.%s(%s %%a, %s %%b, i32 3)" % (t, op, suffix(t), t, t)
        if t.startswith("<"):
            element = parts(t)[1]
            for op in ("add", "mul", "and", "or", "xor", "smin", "smax", "umin", "umax"):
                yield "reduce." + op, t, 1, element, "%%r = call %s @llvm.vector.reduce.%s.%s(%s %%a)" % (element, op, suffix(t), t)
        for op in ("fshl", "fshr"):
            yield op, t, 3, t, "%%r = call %s @llvm.%s.%s(%s %%a, %s %%b, %s %%c)" % (t, op, suffix(t), t, t, t)
        for op in ("sadd", "uadd", "ssub", "usub", "smul", "umul"):
            pair = "{%s, %s}" % (t, like(t, "i1"))
            yield op + ".with.overflow", t, 2, t, (
                "%%p = call %s @llvm.%s.with.overflow.%s(%s %%a, %s %%b)\n%%v = extractvalue %s %%p, 0\n"
                "%%o = extractvalue %s %%p, 1\n%%x = xor %s %%v, %s\n%%r = select %s %%o, %s %%x, %s %%v" %
                (pair, op, suffix(t), t, t, pair, pair, t, splat(t, 5), like(t, "i1"), t, t))
            # One flag at a time.
            count = parts(t)[0]
            if count > 1:
                lines, last = [], "zeroinitializer"
                for lane in range(count):
                    lines.append("%%f%d = extractelement %s %%o, i32 %d\n%%z%d = zext i1 %%f%d to i32\n"
                                 "%%r%s = insertelement %s %s, i32 %%z%d, i32 %d" %
                                 (lane, like(t, "i1"), lane, lane, lane, lane if lane < count - 1 else "", like(t, "i32"),
                                  last, lane, lane))
                    last = "%%r%d" % lane
                yield op + ".with.overflow.flags", t, 2, like(t, "i32"), (
                    "%%p = call %s @llvm.%s.with.overflow.%s(%s %%a, %s %%b)\n%%o = extractvalue %s %%p, 1\n%s" %
                    (pair, op, suffix(t), t, t, pair, "\n".join(lines)))
        for op in ("ctpop", "bitreverse") + (("bswap",) if bits(t) % 16 == 0 else ()):
            yield op, t, 1, t, "%%r = call %s @llvm.%s.%s(%s %%a)" % (t, op, suffix(t), t)
        for op in ("ctlz", "cttz", "abs"):
            yield op, t, 1, t, "%%r = call %s @llvm.%s.%s(%s %%a, i1 false)" % (t, op, suffix(t), t)
        yield "freeze", t, 1, t, "%%r = freeze %s %%a" % t
        for to in ("i8", "i16", "i32", "i64"):
            if bits(to) < bits(t):
                yield "trunc." + to, t, 1, like(t, to), "%%r = trunc %s %%a to %s" % (t, like(t, to))
            if bits(to) > bits(t):
                for op in ("zext", "sext"):
                    yield op + "." + to, t, 1, like(t, to), "%%r = %s %s %%a to %s" % (op, t, like(t, to))
        for to in FLOATS:
            for op in ("sitofp", "uitofp"):
                yield op + "." + to, t, 1, like(t, to), "%%r = %s %s %%a to %s" % (op, t, like(t, to))
    for t in ALL_FLOATS:
        for op in ("fadd", "fsub", "fmul"):
            yield op, t, 2, t, "%%r = %s %s %%a, %%b" % (op, t)
        if bits(t) == 64:
            yield "fdiv", t, 2, t, "%%r = fdiv %s %%a, %%b" % t
        yield "fneg", t, 1, t, "%%r = fneg %s %%a" % t
        for code in ("oeq", "ogt", "oge", "olt", "ole", "one", "ord", "ueq", "ugt", "uge", "ult", "ule", "une", "uno"):
            yield "fcmp." + code, t, 3, t, ("%%q = fcmp %s %s %%a, %%b\n%%r = select %s %%q, %s %%a, %s %%c" %
                                            (code, t, like(t, "i1"), t, t))
        for op in ("fabs", "floor", "ceil", "trunc", "rint", "nearbyint"):
            yield op, t, 1, t, "%%r = call %s @llvm.%s.%s(%s %%a)" % (t, op, suffix(t), t)
        for op in ("copysign", "minnum", "maxnum"):
            yield op, t, 2, t, "%%r = call %s @llvm.%s.%s(%s %%a, %s %%b)" % (t, op, suffix(t), t, t)
        yield "fma", t, 3, t, "%%r = call %s @llvm.fma.%s(%s %%a, %s %%b, %s %%c)" % (t, suffix(t), t, t, t)
        for to in ("i8", "i16", "i32", "i64"):
            small = splat(t, "1.0")
            yield "fptosi." + to, t, 1, like(t, to), "%%r = fptosi %s %%s to %s" % (t, like(t, to))
            yield "fptoui." + to, t, 1, like(t, to), "%%r = fptoui %s %%u to %s" % (t, like(t, to))
        if bits(t) == 32:
            yield "fpext", t, 1, like(t, "double"), "%%r = fpext %s %%a to %s" % (t, like(t, "double"))
        else:
            yield "fptrunc", t, 1, like(t, "float"), "%%r = fptrunc %s %%a to %s" % (t, like(t, "float"))
    for from_, to in (("i32", "<4 x i8>"), ("<4 x i8>", "i32"), ("<2 x i16>", "i32"), ("i32", "<2 x i16>"),
                      ("i64", "<4 x i16>"), ("<4 x i16>", "i64"), ("<8 x i8>", "i64"), ("i64", "<8 x i8>"),
                      ("i64", "<2 x i32>"), ("<2 x i32>", "i64"), ("double", "i64"), ("double", "<2 x i32>"),
                      ("<4 x i8>", "<2 x i16>"), ("<2 x i64>", "<4 x i32>"), ("<2 x i64>", "<8 x i16>"),
                      ("<4 x i32>", "<8 x i16>"), ("<8 x i16>", "<4 x i32>"), ("<2 x float>", "i64")):
        yield "bitcast." + to, from_, 1, to, "%%r = bitcast %s %%a to %s" % (from_, to)
    for t in ("<2 x i32>", "<4 x i32>", "<4 x float>", "<2 x i64>", "<2 x double>", "<4 x i8>", "<8 x i16>"):
        count, element = parts(t)
        yield "extractelement", t, 1, element, "%%i = urem i32 %%k, %d\n%%r = extractelement %s %%a, i32 %%i" % (count, t)
        yield "insertelement", t, 2, t, ("%%e = extractelement %s %%b, i32 %d\n%%i = urem i32 %%k, %d\n"
                                         "%%r = insertelement %s %%a, %s %%e, i32 %%i" % (t, count - 1, count, t, element))
        mask = ", ".join("i32 %d" % ((7 * i + 3) % (2 * count)) for i in range(count))
        yield "shufflevector", t, 2, t, "%%r = shufflevector %s %%a, %s %%b, <%d x i32> <%s>" % (t, t, count, mask)


def edge(t, number, source):
    """The bytes of a value: special ones, and any."""
    count, element = parts(t)
    data = b""
    for _ in range(count):
        width = bits(t)
        if element in FLOATS:
            special = [0.0, -0.0, 1.0, -1.5, 2.5, -2.5, 0.49999997, 1e10, -3e9, 123456.75, float("inf"), float("nan")]
            value = special[source.randrange(12)] if source.random() < 0.5 else source.uniform(-1000, 1000)
            data += struct.pack("<f" if width == 32 else "<d", value)
        else:
            special = [0, 1, 2 ** width - 1, 2 ** (width - 1), 2 ** (width - 1) - 1, 2, 7]
            value = special[source.randrange(7)] if source.random() < 0.4 else source.getrandbits(width)
            value >>= source.choice([0, 0, width // 2])
            data += value.to_bytes(8 if width > 32 else 4 if width > 16 else width // 8, "little")
    return data


ROOM = 128          # bytes for a value


class Program:
    def __init__(self, chosen, rounds):
        self.chosen, self.rounds = chosen, rounds
        source = random.Random(1)
        self.input = bytearray()
        for _, t, count, _, _ in chosen:
            for _ in range(rounds * 3):
                self.input += edge(t, 0, source).ljust(ROOM, b"\0")
        self.outputs = len(chosen) * rounds

    def code(self, on_gpu):
        space = " addrspace(1)" if on_gpu else ""
        declarations, body = {}, []
        def pointer(name, base, offset, t):
            return ("%%%s.b = getelementptr i8, i8%s* %%%s, i32 %d\n%%%s = bitcast i8%s* %%%s.b to %s%s*" %
                    (name, space, base, offset, name, space, name, t, space))
        for i, (name, t, count, result, code) in enumerate(self.chosen):
            for declaration in re.findall(r"call (.*?) (@llvm[\w.]+)\((.*)\)", code):
                types = re.sub(r" (%\w+|false|3)", "", declaration[2])
                declarations[declaration[1]] = "declare %s %s(%s)" % (declaration[0], declaration[1], types)
            for k in range(self.rounds):
                tag, at = "v%d.%d." % (i, k), (i * self.rounds + k)
                lines = []
                element = parts(t)[1]
                memory = t if bits(t) in (8, 16, 32, 64) else ("i64" if bits(t) > 32 else "i32")
                for n, letter in enumerate("abc"[:count]):
                    lines.append(pointer("p" + letter, "in", (at * 3 + n) * ROOM, memory))
                    if memory == t:
                        lines.append("%%%s = load %s, %s%s* %%p%s" % (letter, t, t, space, letter))
                    else:
                        lines.append("%%w%s = load %s, %s%s* %%p%s" % (letter, memory, memory, space, letter))
                        lines.append("%%%s = trunc %s %%w%s to %s" % (letter, memory, letter, t))
                if "%k" in code:
                    lines.append(pointer("pk", "in", (at * 3 + 2) * ROOM, "i32"))
                    lines.append("%%k = load i32, i32%s* %%pk" % space)
                if "%s to" in code or "%u to" in code:  # in range
                    limit = "100.0"
                    lines.append("%%f1 = fcmp olt %s %%a, %s\n%%f2 = fcmp ogt %s %%a, %s" %
                                 (t, splat(t, limit), t, splat(t, "-" + limit if "%s to" in code else "0.0")))
                    lines.append("%%f3 = and %s %%f1, %%f2" % like(t, "i1"))
                    lines.append("%%%s = select %s %%f3, %s %%a, %s %s" %
                                 ("s" if "%s to" in code else "u", like(t, "i1"), t, t, splat(t, "7.5")))
                lines.append(code)
                stored = result if bits(result) in (8, 16, 32, 64) else ("i64" if bits(result) > 32 else "i32")
                value = "%r"
                if stored != result:
                    lines.append("%%z = zext %s %%r to %s" % (result, stored))
                    value = "%z"
                lines.append(pointer("po", "out", at * ROOM, stored))
                lines.append("store %s %s, %s%s* %%po" % (stored, value, stored, space))
                body.append(re.sub(r"%([a-z][\w.]*)", lambda m: m[0] if m[1] in ("in", "out") else "%" + tag + m[1],
                                   "\n".join(lines)))
        signature = "(i8%s* %%in, i8%s* %%out)" % (space, space)
        text = "\n".join(declarations.values()) + "\n"
        if not on_gpu:
            return text + "define void @test%s {\n%s\nret void\n}\n" % (signature, "\n".join(body))
        plain = re.sub(r" %\w+", "", signature)
        row = "{ i8*, i8*, i8*, i8*, i8*, i32 }"
        return ("target triple = \"zoril-pc-unknown-zoropencl\"\n@sgv = internal constant [1 x i8] zeroinitializer\n"
                "@llvm.global.annotations = appending global [1 x %s] [%s { i8* bitcast (void %s* "
                "@__OpenCL_test_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, "
                "i8* null, i8* null, i32 0 }], section \"llvm.metadata\"\n%s"
                "define void @__OpenCL_test_kernel%s {\n%s\nret void\n}\n" %
                (row, row, plain, text, signature, "\n".join(body)))


def run(arguments):
    done = limited.run(arguments, 30)
    return done.returncode, done.stdout, done.stderr


def results(command, program):
    words = struct.unpack("<%dI" % (len(program.input) // 4), program.input)
    status, out, error = run(command + ["u32[]:" + ",".join(map(str, words)), "u32[%d]:0" % (program.outputs * ROOM // 4)])
    if status:
        return None, error
    return list(map(int, out.split("\n")[1][6:].split(","))), ""


def same(t, a, b):
    """Equal bits, or any NaN for a NaN."""
    count, element = parts(t)
    size = count * (8 if bits(t) > 32 else 4 if bits(t) > 16 else bits(t) // 8)
    a, b = (struct.pack("<%dI" % len(x), *x)[:size] for x in (a, b))
    if element not in FLOATS:
        return a == b
    form = "<%d%s" % (count, "f" if element == "float" else "d")
    return all(x == y and str(x) == str(y) or x != x and y != y or abs(x) < 1.2e-38 > abs(y)
               for x, y in zip(struct.unpack(form, a), struct.unpack(form, b)))


def check(tools, gpu, chosen, scratch, report):
    il, execute = tools
    program = Program(chosen, 4)
    paths = {}
    for on_gpu in (True, False):
        paths[on_gpu] = "%s/%d.ll" % (scratch, on_gpu)
        with open(paths[on_gpu], "w") as file:
            file.write(program.code(on_gpu))
    status, text, error = run(il + ["-f", "+macro-call", paths[True]])
    if status == 0:
        with open(scratch + "/test.il", "w") as file:
            file.write(text)
        on_gpu, error = results(execute + ["-t", gpu, scratch + "/test.il"], program)
        if on_gpu:
            on_host, error = results(execute + [paths[False]], program)
    if error and status == 0 and "on_host" in locals() and on_host is None:
        report("the host: " + error)
        return
    if error or status:
        if len(chosen) > 1:
            half = len(chosen) // 2
            check(tools, gpu, chosen[:half], scratch, report)
            check(tools, gpu, chosen[half:], scratch, report)
        else:
            report("%s %s: %s" % (chosen[0][0], chosen[0][1], error.strip().split("\n")[0][:150]))
        return
    for i, (name, t, count, result, _) in enumerate(chosen):
        for k in range(4):
            at = (i * 4 + k) * ROOM // 4
            if not same(result, on_gpu[at:at + ROOM // 4], on_host[at:at + ROOM // 4]):
                words = 2 * parts(result)[0]
                inputs = [struct.unpack("<%dI" % words, program.input[((i * 4 + k) * 3 + n) * ROOM:][:4 * words])
                          for n in range(count)]
                show = lambda v: " ".join("%x" % w for w in v[:words])
                report("%s %s: %s gives %s, not %s" % (name, t, " and ".join(map(show, inputs)),
                                                      show(on_gpu[at:]), show(on_host[at:])))
                break


def main(arguments):
    tools, rest = [tool.split() for tool in arguments[:2]], arguments[2:]
    gpu = "deverel"
    if rest[:1] == ["-t"]:
        gpu, rest = rest[1], rest[2:]
    chosen = [c for c in cases() if not rest or set(rest) & {c[0], c[0].split(".")[0], c[1]}]
    failures = []

    def report(text):
        failures.append(text)
        print(text, flush=True)
    with tempfile.TemporaryDirectory() as scratch:
        for _, group in itertools.groupby(chosen, lambda c: c[1]):
            group = list(group)
            for i in range(0, len(group), 24):
                check(tools, gpu, group[i:i + 24], scratch, report)
    print("%d of %d operations are right" % (len(chosen) - len(failures), len(chosen)))
    return bool(failures) or not chosen


if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
