#!/usr/bin/env python3
"""Random IL programs that read more values of other lanes than there are vector registers:

    other_lanes.py BUILD/run 1-20

Some lanes read while others are off, and values change between. Whatever is spilled, a program gives what it gives with
all registers."""
import os
import pathlib
import random
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
from generators import GPUS  # noqa: E402


def program(seed):
    pick = random.Random(seed)
    count = pick.randint(20, 50)
    value = lambda: f"r{10 + pick.randrange(count)}.x"
    literals = "".join(f"dcl_literal l{n}, {n}, {pick.randrange(1 << 32)}, {2 * n + 1}, 0\n" for n in range(64))
    lines = ["mov r1.x___, vAbsTidFlat.x", "mov r2.x___, l0.x", "lane_id r6.x"]
    for i in range(count):
        lines += [f"imad r1.x___, r1.x, l{pick.randrange(64)}.z, l{pick.randrange(64)}.y", f"mov r{10 + i}.x___, r1.x"]

    def body(depth):
        for _ in range(pick.randint(2, 8)):
            kind = pick.randrange(10)
            if kind < 5:
                lines.extend([f"readlane r3.x, {value()}, l{pick.randrange(64)}.x", "ixor r2.x___, r2.x, r3.x",
                              f"imad r2.x___, r2.x, l{pick.randrange(64)}.z, {value()}"])
            elif kind < 7 and not depth:
                to = value()
                lines.append(f"ixor {to}___, {to}, r6.x")
            elif kind < 9 and depth < 2:
                lines.extend([f"iand r4.x___, r6.x, l{pick.choice([1, 2, 4, 8, 32])}.x", "if_logicalnz r4.x"])
                body(depth + 1)
                lines.append("endif")
            elif depth < 1:
                lines.extend(["mov r5.x___, l0.x", "whileloop", f"ige r4.x___, r5.x, l{pick.randint(1, 4)}.x",
                              "break_logicalnz r4.x", "iadd r5.x___, r5.x, l1.x"])
                body(depth + 1)
                lines.append("endloop")

    for _ in range(6):
        body(0)
    lines += [f"iadd r2.x___, r2.x, r{10 + i}.x" for i in range(count)]
    return (f"il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_cb cb1[1]\ndcl_wavesize 64\n{literals}"
            "dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)\n" + "\n".join(lines) +
            "\nimad r0.x___, vAbsTidFlat.x, l4.x, cb1[0].x\nuav_raw_store_id(11) mem0.x___, r0.x, r2.x\nendmain\nend\n")


if __name__ == "__main__":
    first, last = map(int, sys.argv[2].split("-"))
    failed = False
    with tempfile.TemporaryDirectory() as folder:
        for seed in range(first, last + 1):
            source = os.path.join(folder, f"{seed}.il")
            with open(source, "w") as file:
                file.write(program(seed))
            results = []
            for options in ("-O2", "-O2 -limit-vector-registers=16"):
                command = [*sys.argv[1].split(), "-t", GPUS[seed % len(GPUS)], "-o", options, "-g", "64", "-l", "64", source,
                           "u32[64]:0"]
                results.append(subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True).stdout)
            if results[0] != results[1] or not results[0].startswith("u32[]"):
                failed = True
                print(f"seed {seed} on {GPUS[seed % len(GPUS)]}\n{results[1]}instead of\n{results[0]}")
    sys.exit(failed)
