#!/usr/bin/env python3
"""What a kernel costs depends on its work, not on the chip or on how wide its pointers and counters are:

    costs.py BUILD/run 1-12 [-v]               -v: instructions, accesses to memory, to private memory, cycles

Random kernels of three kinds run on all GPU families, with pointers and counters of 32 and 64 bits: loops in which all
lanes read the same words, arrays that lanes change at places of their own, sums by exchanges between lanes. All runs of a
kernel must give the same and take about as long. They are compared with each other, so nothing is stored here."""
import concurrent.futures
import os
import pathlib
import random
import re
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
from generators import GPUS  # noqa: E402

RUNNING = "i32:20"


def loop(pick):
    """All lanes read the same words; rounds are known or not, and ifs that all lanes take alike may stand around."""
    rounds = pick(["n", "n", "24", "40"])
    step = pick([1, 1, 2, 3])
    place = pick(["i", "i + 1", "2 * i", "i ^ 1", f"{pick([30, 63])} - (int)i % 24"])
    body = f"x = {pick([3, 5, 31])} * x {pick(['+', '^'])} in[{place}];"
    if pick([0, 0, 1]):
        body = f"if (n > {pick([3, 100])}) {{ {body} }} else x += i;"
    unroll = pick(["", "#pragma unroll 1\n"])
    return f"{unroll}  for (COUNTER i = 0; i < {rounds}; i += {step}) {{ {body} }}"


def array(pick):
    """Each lane changes words at places of its own."""
    size = pick([8, 16, 32])
    place = f"(uint)(i * {pick([1, 3, 7])} + x) & {size - 1}"
    change = pick(["a[{0}] += i;", "a[{0}] = x ^ a[(uint)(i + 1) & {1}];", "x += a[{0}] + i;"]).format(place, size - 1)
    return f"""  uint a[{size}], sum = 0;
  for (uint i = 0; i < {size}; ++i) a[i] = x * i;
  for (COUNTER i = 0; i < n; ++i) {{ {change} }}
  for (uint i = 0; i < {size}; ++i) sum ^= a[i] * (i + 1);
  x += sum;"""


def exchange(pick):
    """Lanes read those whose number differs in some bits."""
    lines = ["  uint lane = __zoril_lane_id_u32(), sum = x;"]
    for bits in random.Random(pick(range(1000))).sample(range(1, 32), pick([1, 2, 3, 5])):
        lines.append(f"  sum += __zoril_receivelane_u32({pick(['x', 'sum'])}, lane ^ {bits}, 0, 0);")
    return "\n".join(lines + ["  x = sum;"])


def kernel(seed):
    pick = random.Random(seed).choice
    body = [loop, array, exchange][seed % 3](pick)
    return f"""uint __zoril_lane_id_u32(void);
uint __zoril_receivelane_u32(uint, uint, uint, uint);
kernel void k(global uint* o, global const uint* in, int n) {{
  uint x = get_global_id(0);
{body}
  o[get_global_id(0)] = x;
}}
"""


def measure(run, source, chip, counter, wide):
    command = [*run.split(), "-t", chip, "-c", "-o", f"-O2 -DCOUNTER={counter}", "-g", "64", "-l", "64"] + ["-w"] * wide
    result = subprocess.run(command + [source, "u32[64]:0", "u32[128]:" + ",".join(str(7 * i % 29) for i in range(128)),
                                       RUNNING], stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
    numbers = re.search(r"instructions: (\d+)\naccesses: memory (\d+).* private (\d+).*\n.* alone (\d+)", result.stdout)
    if result.returncode or not numbers:
        return result.stdout, (0, 0, 0, 0)
    return result.stdout.split("shared")[1].split("\n", 1)[1], tuple(map(int, numbers.groups()))


def problems(run, seed, pool, folder):
    text = kernel(seed)
    source = os.path.join(folder, f"{seed}.cl")
    pathlib.Path(source).write_text(text)
    names = [(chip, counter, wide) for chip in GPUS for counter in ("int", "long") for wide in (0, 1)]
    results = list(pool.map(lambda name: measure(run, source, *name), names))
    found = []
    for name, (output, _) in zip(names, results):
        if output != results[0][0]:
            found.append(f"{name} gives\n{output}instead of\n{results[0][0]}")
    costs = {name: numbers for name, (_, numbers) in zip(names, results)}
    # What chips and widths take differs by some instructions a round. Faults cost many times as much.
    for what, kind, times, more in ((0, "instructions", 3, 150), (1, "accesses to memory", 1, 1), (3, "cycles", 3, 1000)):
        best = min(names, key=lambda name: costs[name][what])
        worst = max(names, key=lambda name: costs[name][what])
        if costs[worst][what] > times * costs[best][what] + more:
            found.append(f"{worst} takes {costs[worst][what]} {kind}, {best} {costs[best][what]}\n")
    if "-v" in sys.argv:
        print("\n".join(f"{seed} {name} {costs[name]}" for name in names))
    return found, text


if __name__ == "__main__":
    first, last = map(int, sys.argv[2].split("-"))
    failed = False
    with tempfile.TemporaryDirectory() as folder, concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
        for seed in range(first, last + 1):
            found, text = problems(sys.argv[1], seed, pool, folder)
            for problem in found:
                failed = True
                print(f"seed {seed}: {problem}\n{text}")
    sys.exit(failed)
