#!/usr/bin/env python3
"""Loads and stores of every type, at even and at odd places of every memory, on all GPU families:

    accesses.py RUN [-w]          with -w, pointers have 64 bits
    accesses.py MEMORY            prints the kernel for global, local, private or constant memory

Each access has 160 bytes of its own. A value is loaded from one place there and stored at another: its bytes must have
moved, and no others changed."""
import random
import subprocess
import sys
import tempfile

ELEMENTS = {"i8": 1, "i16": 2, "i32": 4, "i64": 8, "half": 2, "float": 4, "double": 8}
SPACES = {"private": 0, "global": 1, "constant": 2, "local": 3}
ROOM = 160


def types():
    """Yields each type, its size and its alignment."""
    for element, size in ELEMENTS.items():
        yield element, size, size
        for lanes in (2, 3, 4, 8, 16):
            if size * lanes <= 64:
                yield "<%d x %s>" % (lanes, element), size * lanes, size * (4 if lanes == 3 else lanes)
    yield "<{ i8, i32, i16, double }>", 15, 1


def kernel(memory):
    """The kernel's instructions, and its moves: from, to, size."""
    space, moves, code = SPACES[memory], [], []
    target = SPACES["global"] if memory == "constant" else space
    for type_, size, alignment in types():
        for align in sorted({alignment, 1}):
            n, begin = len(moves), ROOM * len(moves)
            places = (begin, begin + 64) if align > 1 else (begin + 3, begin + 65 + size % 2)
            for name, place, of in (("from", places[0], space), ("to", places[1], target)):
                base = "y" if of == SPACES["global"] else "array"
                code += [f"%{name}{n}.n = add i32 %zero, {place}",
                         f"%{name}{n}.b = getelementptr i8, i8 addrspace({of})* %{base}, i32 %{name}{n}.n",
                         f"%{name}{n} = bitcast i8 addrspace({of})* %{name}{n}.b to {type_} addrspace({of})*"]
            code += [f"%v{n} = load {type_}, {type_} addrspace({space})* %from{n}, align {align}",
                     f"store {type_} %v{n}, {type_} addrspace({target})* %to{n}, align {align}"]
            moves.append((*places, size))
    return code, moves


def module(memory, data):
    code, moves = kernel(memory)
    total, space = ROOM * len(moves), SPACES[memory]
    array = "[%d x i8]" % total
    place = "%s addrspace(%d)* %s" % (array, space, "%own" if not space else "@array")
    begin = "%%array = getelementptr %s, %s, i32 0, i32 0" % (array, place)
    loop = """  br label %{0}
{0}:
  %i{0} = phi i32 [ 0, %{1} ], [ %n{0}, %{0} ]
  %f{0} = getelementptr i8, i8 addrspace({2})* {3}, i32 %i{0}
  %t{0} = getelementptr i8, i8 addrspace({4})* {5}, i32 %i{0}
  %v{0} = load i8, i8 addrspace({2})* %f{0}
  store i8 %v{0}, i8 addrspace({4})* %t{0}
  %n{0} = add i32 %i{0}, 1
  %c{0} = icmp ult i32 %n{0}, {6}
  br i1 %c{0}, label %{0}, label %{7}
{7}:"""
    own = memory in ("local", "private")
    lines = ['target triple = "zoril-pc-unknown-zoropencl"',
             "define void @__OpenCL_k_kernel(i8 addrspace(1)* %y, i32 %zero) {", "entry:"]
    if memory == "private":
        lines.append("  %%own = alloca %s, align 64" % array)
    if memory != "global":
        lines.append("  " + begin)
    if own:
        lines.append(loop.format("in", "entry", 1, "%y", space, "%array", total, "work"))
    lines += ["  " + line for line in code]
    if own:
        lines.append(loop.format("out", "work", space, "%array", 1, "%y", total, "end"))
    lines += ["  ret void", "}"]
    lists = "null"
    if memory == "local":
        lines.append("@array = internal addrspace(3) global %s undef, align 64" % array)
        lines.append("@lvgv = internal constant [1 x i8*] [i8* addrspacecast (i8 addrspace(3)* getelementptr (%s, %s, "
                     "i32 0, i32 0) to i8*)]" % (array, place))
        lists = "bitcast ([1 x i8*]* @lvgv to i8*)"
    if memory == "constant":
        text = "".join("\\%02X" % byte for byte in data)
        lines.append('@array = internal addrspace(2) constant %s c"%s", align 64' % (array, text))
    lines += ["@sgv = internal constant [1 x i8] zeroinitializer",
              "@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8* }] [{ i8*, i8*, i8*, i8* } { "
              "i8* bitcast (void (i8 addrspace(1)*, i32)* @__OpenCL_k_kernel to i8*), "
              'i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* %s }], '
              'section "llvm.metadata"' % lists]
    return "\n".join(lines) + "\n", moves


def is_wrong(run, memory):
    values = random.Random(memory)
    data = bytearray(values.randrange(256) for _ in range(ROOM * len(kernel(memory)[1])))
    text, moves = module(memory, data)
    expected = bytearray(data)
    for source, to, size in moves:
        expected[to:to + size] = data[source:source + size]
    with tempfile.NamedTemporaryFile("w", suffix=".ll") as file:
        file.write(text)
        file.flush()
        done = subprocess.run(run + [file.name, "u8[]:" + ",".join(map(str, data)), "i32:0"], capture_output=True,
                              text=True)
    if done.returncode:
        print("%s: %s" % (memory, done.stderr[-2000:]))
        return True
    found = [int(value) for value in done.stdout.split(":")[1].split(",")]
    wrong = [i for i in range(len(expected)) if found[i] != expected[i]]
    for i in sorted({i // ROOM for i in wrong}):
        print("%s, access %d from %d to %d, %d bytes: wrong are %s" %
              (memory, i, *(p - ROOM * i for p in moves[i][:2]), moves[i][2], [w - ROOM * i for w in wrong if w // ROOM == i]))
    return bool(wrong)


if __name__ == "__main__":
    if sys.argv[1] in SPACES:
        print(module(sys.argv[1], bytes(ROOM * len(kernel(sys.argv[1])[1])))[0])
    else:
        sys.exit(any([is_wrong(sys.argv[1:], memory) for memory in SPACES]))
