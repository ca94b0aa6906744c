#!/usr/bin/env python3
"""Random kernels with local arrays of vectors, walked by index and by pointer, give the same on GPUs, where arrays fall
apart, as on the host:

    random_local_arrays.py BUILD/run 1-100         those that differ stay in /tmp
"""
import pathlib
import random
import subprocess
import sys
import tempfile

TYPES = {"uint4": 4, "ushort8": 8, "ulong2": 2, "uchar16": 16, "ulong4": 4, "uint8": 8}
ITEMS = 32


def kernel(choices):
    arrays = [(f"a{i}", choices.choice(list(TYPES)), choices.choice([32, 64, 64, 96]))
              for i in range(choices.randint(1, 3))]
    lines = ["kernel void k(global uint *o, int n) {", *(f"  local {t} {a}[{size}];" for a, t, size in arrays),
             "  uint l = get_local_id(0), s = 0;"]
    for a, t, size in arrays:
        first = ", ".join(str(choices.randint(0, 99)) for _ in range(TYPES[t]))
        lines.append(f"  for (uint i = l; i < {size}; i += {ITEMS}) {a}[i] = ({t})(i * 7 + 1) + ({t})({first});")
    lines.append("  barrier(CLK_LOCAL_MEM_FENCE);")
    for _ in range(choices.randint(2, 6)):
        a, t, size = choices.choice(arrays)
        lane, other = (f"s{choices.randrange(TYPES[t]):x}" for _ in range(2))
        step, start = choices.randint(1, 3), choices.choice([1, 3, 7])
        lines.append(choices.choice([
            f"  s = s * 31 + (uint){a}[(l + {start}) % {size}].{lane};",
            f"  {{ local {t} *p = {a} + (l & {start});\n"
            f"    for (int i = 0; i < n; ++i, p += {step}) s = s * 7 + (uint)p->{lane}; }}",
            f"  {{ {t} v = {a}[{size - 1} - l]; s = s * 5 + (uint)(v.{lane} - v.{other}); }}",
            f"  barrier(CLK_LOCAL_MEM_FENCE); {a}[l] = {a}[l] * ({t})3 + ({t})(l); barrier(CLK_LOCAL_MEM_FENCE);"]))
    return "\n".join(lines + ["  o[l] = s;", "}", ""])


def differs(run, seed):
    choices = random.Random(seed)
    source = pathlib.Path(tempfile.gettempdir()) / f"random-local-arrays-{seed}.cl"
    source.write_text(kernel(choices))

    def result(*options):
        sizes = ["-g", str(ITEMS), "-l", str(ITEMS)]
        return subprocess.run([*run, *options, *sizes, source, f"u32[{ITEMS}]:0", "i32:5"], capture_output=True,
                              text=True)

    host, gpu = result(), result("-t", choices.choice(["deverel", "jandrel", "hestel"]), *["-w"] * (seed % 2))
    if host.stdout and host.stdout == gpu.stdout:
        source.unlink()
        return False
    print(f"seed {seed}: {source} gives other results\n{host.stderr[-1000:]}{gpu.stderr[-1000:]}")
    return True


if __name__ == "__main__":
    *tool, seeds = sys.argv[1:]  # the tool may have an emulator in front
    first, last = map(int, seeds.split("-"))
    sys.exit(any([differs(tool, seed) for seed in range(first, last + 1)]))
