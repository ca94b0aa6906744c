#!/usr/bin/env python3
"""Changes bytes of a precompiled header and cuts it. The program behind it has to stay the same, or the run ends with a
message; with a right check sum, too, nothing may crash. SEED and N choose the changes."""
import os
import pathlib
import random
import struct
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import limited  # noqa: E402

HEADERS = {"--c99": """typedef struct { int a; struct in { char c[3]; } b; } cell;
#define T(x) ((x) + (x))
int area(cell c);
static inline int first(cell c) { for (int i = 0; i < 3; ++i) if (c.b.c[i]) return c.a; return 7; }
""", "--c++": """namespace N { struct cell { int a; cell() : a(3) {} virtual int of(int x = 1) { return a + x; } }; }
#define T(x) ((x) + (x))
using namespace N;
template <class T> struct box : cell { T v; int of(int x) { return v.a + x; } static int n; };
template <class T> int box<T>::n = 4;
template <class T> struct box<T *> { T *v; };
template <class T> int first(T c) { box<T> b; return b.of(c.a) + box<int>::n; }
inline int area(cell c) { return first(c); }
"""}
WANTED = os.environ.get("N", "40")
COUNT = max(4, 40 * int(WANTED[:-1]) // 100) if WANTED.endswith("%") else int(WANTED)    # a share, as in random_cases.h
FACTOR, WORD = 0x9E3779B97F4A7C15, (1 << 64) - 1
rng = random.Random(int(os.environ.get("SEED", 1)))


def run(*options):
    command = [*sys.argv[1].split(), "--opencl=0", language, "--il", *options, "a.cl"]
    done = limited.run(command)
    return done.returncode, done.stdout, done.stderr


def check_sum(data):
    sums, at = [1, 2, 3, 4], 0
    for at in range(0, len(data) - 31, 32):
        for i, word in enumerate(struct.unpack_from("<4Q", data, at)):
            value = (sums[i] ^ word) * FACTOR & WORD
            sums[i] = value ^ value >> 32
    for byte in data[len(data) // 32 * 32:]:
        sums[0] = (sums[0] ^ byte) * FACTOR & WORD ^ sums[0] >> 29
    total = len(data)
    for value in sums:
        total = (total ^ value) * FACTOR & WORD ^ total >> 31
    return total


for language, header in HEADERS.items():
    open("h.h", "w").write(header)
    open("a.cl", "w").write('#include "h.h"\nint g(cell c) { return T(area(c)) + first(c); }\n')
    plain = run()
    assert not plain[0], plain
    run("--create_pch=h.pch")
    assert run("--use_pch=h.pch")[:2] == plain[:2]
    good = open("h.pch", "rb").read()
    start = good.index(b"\0") + 5                              # behind the head and the word that tells it's complete
    assert struct.unpack("<Q", good[-8:])[0] == check_sum(good[start:-8])

    # A file of another build is refused. The linker notes a number for each: 20 bytes behind "GNU".
    program = open(sys.argv[1].split()[-1], "rb").read()
    build = program[program.index(b"\x14\0\0\0\x03\0\0\0GNU\0") + 12:][:20]
    other = bytearray(good)
    other[good.index(build)] ^= 1
    other[-8:] = struct.pack("<Q", check_sum(bytes(other[start:-8])))
    open("x.pch", "wb").write(other)
    assert "either invalid or not generated" in run("--use_pch=x.pch")[2]

    for n in range(COUNT):
        data, forged = bytearray(good), n % 2
        for _ in range(rng.choice([1, 2, 8])):
            data[rng.randrange(start, len(good) - 8)] = rng.randrange(256)
        if forged:
            data[-8:] = struct.pack("<Q", check_sum(bytes(data[start:-8])))
        elif n % 4 == 0:
            data = good[:rng.randrange(len(good))]
        open("x.pch", "wb").write(data)
        code, text, messages = run("--use_pch=x.pch")
        # Forged values that no field can have are noted by sanitizers; they may do no more harm than that.
        crashed = code < 0 or "AddressSanitizer" in messages or (not forged and "runtime error" in messages)
        if crashed or (not forged and (code, text) != plain[:2]) or (code and not messages):
            sys.exit(f"{language}, change {n}: result {code}\n{messages}")
