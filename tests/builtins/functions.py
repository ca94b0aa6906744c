#!/usr/bin/env python3
"""Calls every built-in function that the front end lists, on GPUs and on the host's processor, and compares:

    functions.py FE RUN [-t CHIP,...] [-w] [-j JOBS] [-s SEED] [-e N] [WORD...]

FE and RUN are the commands that start our tools. Without -t all GPU families are tried; -w gives them pointers of 64
bits, -e takes every Nth function. Words choose functions with one of them in their name, or of that external name; a
word behind "-" leaves them out.

A kernel calls a few dozen functions, in four work-items, with special and random arguments. Integers must be equal,
floats within the limits of both. What can't be compiled or run is split until one function is left.
"""
import argparse
import concurrent.futures
import pathlib
import random
import re
import struct
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

OPTIONS = "-w -Dcl_khr_fp64=1"
IMAGE_SIZES = {"1d": "9", "1da": "9,3", "1db": "9", "2d": "5,4", "2da": "5,4,3", "3d": "5,4,3"}
ITEMS, RESULT, MEMORY = 4, 128, 256   # bytes of a result, and of what a pointer leads to
SLOT = RESULT + MEMORY
LEFT_OUT = ("as_", "__zor_get_gpu_cycle_count")   # the front end makes these itself; the host has no such clock
REGION = 2048                          # bytes of arguments of one kind
SIZES = {"char": 1, "uchar": 1, "short": 2, "ushort": 2, "int": 4, "uint": 4, "long": 8, "ulong": 8, "float": 4,
         "double": 8, "half": 2, "size_t": 4, "bool": 1}
FORMATS = {"char": "b", "uchar": "B", "short": "h", "ushort": "H", "int": "i", "uint": "I", "long": "q", "ulong": "Q",
           "float": "f", "double": "d", "half": "H"}
KINDS = [k for k in FORMATS] + ["small int", "small float", "small double", "int24", "uint24"]

# In units of the last place, of both sides together; functions that aren't here are exact.
LIMITS = {4: "cbrt log1p rsqrt sqrt", 6: "exp exp2 exp10 expm1 log log2 log10",
          8: "acos asin acosh asinh sin cos sincos sinpi cospi sinh cosh hypot",
          10: "acospi asinpi atan atanpi atanh tan tanh", 12: "atan2 atan2pi tanpi",
          32: "erf erfc tgamma pow pown powr rootn", 16384: "half_"}
LOOSE = ("mad lgamma lgamma_r native_ mix smoothstep degrees radians cross dot distance length normalize fast_ "
         "zor_lerp").split()


def limit_of(name):
    for limit, names in LIMITS.items():
        if name in names.split() or (name.startswith("half_") and "half_" in names):
            return limit
    return None if any(name == w or w.endswith("_") and name.startswith(w) for w in LOOSE) else 0


def element(type_):
    match = re.match(r"([a-z_]+?)(2|3|4|8|16)?$", type_)
    return match[1], int(match[2] or 1)


def size_of(type_):
    kind, count = element(type_)
    return SIZES[kind] * (4 if count == 3 else count)


class Function:
    def __init__(self, line):
        self.name, self.external, signature = line.split(" ", 2)
        match = re.match(r"(.*?) \((.*)\)$", signature)
        self.result, self.parameters = match[1], [p for p in match[2].split(", ") if p != "void"]
        self.limit = limit_of(self.name)

    def is_image(self):
        return any("image" in p for p in self.parameters)

    def kind_of(self, type_, source):
        kind = element(type_)[0]
        if self.name in ("mul24", "mad24"):
            return kind + "24"
        if self.name.startswith("convert_") and "_sat" not in self.name and kind in ("float", "double"):
            return "small " + kind if "float" not in self.name and "double" not in self.name else kind
        if self.name.startswith("native_") and kind == "float":
            return "small float"
        return "small int" if kind == "int" and self.name in ("ldexp", "pown", "rootn") and source.random() < 0.8 else kind


def inputs(seed):
    source = random.Random(seed)
    data = b""
    for kind in KINDS:
        small = kind.startswith("small")
        base = kind.split()[-1].replace("24", "")
        form = FORMATS[base]
        width = 8 * SIZES[base]
        region = b""
        while len(region) < REGION:
            if base in ("float", "double"):
                special = [0.0, -0.0, 1.0, -1.0, 0.5, 2.5, -2.5, float("inf"), float("-inf"), float("nan"), 1e30, 3e9, 1e-30]
                value = source.uniform(-10, 10)
                if small:
                    value = source.choice([source.uniform(0, 100), source.randrange(200) / 2])
                elif source.random() < 0.3:
                    value = source.choice(special)
                elif source.random() < 0.2:
                    value = source.uniform(-1, 1) * 2.0 ** source.randrange(-100, 100)
            elif kind == "half":
                value = source.getrandbits(16)
            elif small:
                value = source.randrange(-12, 12)
            else:
                if "24" in kind:
                    width = 24
                value = source.choice([0, 1, 2, 7, 2 ** width - 1, 2 ** (width - 1), 2 ** (width - 1) - 1]
                                      if source.random() < 0.3 else [source.getrandbits(width)])
                value >>= source.choice([0, 0, width // 2, width - 3])
                if not kind.startswith("u") and value >> (width - 1):
                    value -= 2 ** width
            region += struct.pack("<" + form, value)
        data += region
    return data + data[:4096]


def image_name(f):
    """Functions that want the same texels have an image together; each that writes has its own."""
    texel = {"i": "i32", "ui": "u32"}.get(f.name.split("image")[1], "f32")
    return f"{f.parameters[0]}_{texel}_{'written' if f.name.startswith('write') else 'read'}"


class Program:
    """A kernel that calls functions; what each of them needs is prepared beside its call."""

    def __init__(self, functions, seed):
        self.functions = functions
        self.images = {}                 # by name: access, type, argument
        source = random.Random(seed)
        self.lines = []
        for i, function in enumerate(functions):
            self.call(i, function, source)
        images = "".join(f", {access} {type_} {name}" for name, (access, type_, _) in self.images.items())
        self.code = "\n".join(
            ["#pragma OPENCL EXTENSION cl_khr_fp64 : enable", 
             f"kernel void k(global uchar* in, constant uchar* fixed, global uchar* out{images}) {{",
             f"uint g = get_global_id(0); out += g * {SLOT * len(functions)};",
             "ulong m[32]; local ulong l[4][32]; local ulong16 shared[8]; shared[g] = shared[g + 4] = 0; barrier(1);"] + self.lines + ["}\n"])

    def place(self, function, type_, source):
        """Where arguments of this type begin."""
        kind, count = element(type_)
        size = size_of(type_)
        region = KINDS.index(function.kind_of(type_, source)) * REGION
        first = source.randrange(REGION // size - ITEMS + 1 if size * ITEMS < REGION else 1) * size
        return f"{region + first} + g * {size}"

    def call(self, i, f, source):
        result, memory = f"out + {i * SLOT}", f"out + {i * SLOT + RESULT}"
        arguments, before, after = [], [], []
        if f.name == "printf":
            f.parameters, f.result = [], "void"
            self.lines.append('printf("%d %s %v4f\\n", g, "text", (float4)(g));')
            return
        if f.name.startswith("async_work_group"):
            type_ = re.match(r"__(local|global) (\w+)", f.parameters[0])
            stride = ", 2" if "strided" in f.name else ""
            there = f"(global {type_[2]}*)(in + {KINDS.index(element(type_[2])[0]) * REGION})"
            self.lines.append(f"{{ local {type_[2]}* s = (local {type_[2]}*)shared; event_t e;")
            if type_[1] == "local":
                self.lines.append(f"e = {f.name}(s, {there}, 4{stride}, 0); wait_group_events(1, &e);"
                                  f" *(global {type_[2]}*)({result}) = s[g]; barrier(1); }}")
            else:
                self.lines.append(f"s[g] = ({there})[g]; barrier(1); e = {f.name}((global {type_[2]}*)({result} - g * "
                                  f"{SLOT * len(self.functions)}), s, {1 if size_of(type_[2]) > 32 else 4}{stride}, 0);"
                                  " wait_group_events(1, &e); }")
            f.result = type_[2]
            return
        for p in [] if f.is_image() else f.parameters:
            pointer = re.match(r"(const )?(volatile )?(const )?(__\w+ )?(\w+) \*$", p)
            if pointer:
                type_, space = pointer[5], (pointer[4] or "").strip(" _")
                if type_ == "event_t":
                    self.lines.append("{ event_t e = 0; wait_group_events(1, &e); }")
                    return
                at = f"in + {self.place(f, type_, source)}"
                if space == "constant":
                    arguments.append(f"(constant {type_}*)(fixed + {self.place(f, type_, source)})")
                elif space == "global" and "const" in p:
                    arguments.append(f"(global {type_}*)({at})")
                else:
                    room = {"": "m", "local": "l[g]", "global": f"((global ulong*)({memory}))"}[space]
                    arguments.append(f"({space} {type_}*){room}")
                    kind = element(type_)[0]
                    before.append(f"for (int j = 0; j < {MEMORY // SIZES[kind]}; ++j) (({space} {kind.replace('half', 'ushort')}*){room})[j] = "
                                  f"((global {kind.replace('half', 'ushort')}*)(in + {KINDS.index(kind) * REGION} + g * {SIZES[kind]}))[j];")
                    if space != "global":
                        after.append(f"for (int j = 0; j < 32; ++j) ((global ulong*)({memory}))[j] = {room}[j];")
            elif p == "size_t":
                arguments.append("(g & 1)")
            elif f.name in ("barrier", "mem_fence", "read_mem_fence", "write_mem_fence"):
                arguments.append("1")
            elif "cmpxchg" in f.name and len(arguments) == 1:   # what is expected is there in every other work-item
                arguments.append(f"*{arguments[0]} + (g & 1)")
            else:
                arguments.append(f"*(global {p}*)(in + {self.place(f, p, source)})")
        if f.is_image():
            arguments = self.image_arguments(f, source)
        call = f"{f.name}({', '.join(arguments)})"
        if f.result in ("void", "__event_t"):
            call += ";"
        else:
            call = f"*(global {f.result}*)({result}) = {call};"
        self.lines.append("{ " + "\n  ".join(before + [call] + after) + " }")


    def image_arguments(self, f, source):
        """Images are arguments of the kernel. Each work-item asks for another place, some outside."""
        image, *rest = f.parameters
        name = image_name(f)
        texel, is_written = name.split("_")[-2], name.endswith("written")
        kind = image.replace("image", "").replace("_array", "a").replace("_buffer", "b").replace("_t", "")
        values = "0" if is_written else ",".join(str(source.randrange(100)) for _ in range(240))
        self.images.setdefault(name, ("write_only" if is_written else "read_only", image,
                                      f"{texel}image{kind}[{IMAGE_SIZES[kind]}]:{values}"))
        if not rest:
            return [name]
        place, count = element(rest[-1 - is_written])
        sampler = []
        if "sampler_t" in rest:
            modes = ["NONE", "CLAMP", "CLAMP_TO_EDGE"] + ["REPEAT", "MIRRORED_REPEAT"] * (place == "float")
            filters = ["NEAREST"] + ["LINEAR"] * (place == "float" and texel == "f32")
            sampler = [f"CLK_NORMALIZED_COORDS_{str(place == 'float').upper()} | CLK_ADDRESS_{source.choice(modes)} | "
                       f"CLK_FILTER_{source.choice(filters)}"]
        outside = " - 1" if sampler and "NONE" not in sampler[0] else ""
        place = f"(int4)(g{outside}, g & 1, g >> 1, 0)" if place == "int" else \
            f"(float4)(0.3f * g{outside} + 0.1f, 1.1f - 0.4f * g, 0.35f * g, 0)"
        return ([name] + sampler + [f"({place}).s{'0123'[:count]}"] +
                [f"*(global {rest[-1]}*)(in + {self.place(f, rest[-1], source)})"] * is_written)


def run(command):
    done = limited.run(command, 120)
    return done.returncode, done.stdout, done.stderr


def results(command, path, program, data):
    words = "u32[]:" + ",".join(map(str, struct.unpack("<%dI" % (len(data) // 4), data)))
    status, out, error = run(command + ["-g", str(ITEMS), "-l", str(ITEMS), "-o", OPTIONS, path, words, words,
                              "u32[%d]:0" % (len(program.functions) * ITEMS * SLOT // 4)] +
                             [argument for _, _, argument in program.images.values()])
    if status:
        lines = [l for l in error.split("\n") if l.strip()] or [f"status {status}"]
        return None, next((l for l in lines if "error" in l), " | ".join(lines[:2]))
    buffers = [line for line in out.split("\n") if re.match(r"[fiu]\d+\[\]:", line)]
    numbers = buffers[2][6:].split(",")
    return (struct.pack("<%dI" % len(numbers), *map(int, numbers)), dict(zip(program.images, buffers[3:]))), ""


def differences(f, type_, a, b, size):
    """The first pair of elements that should be equal and isn't."""
    kind, count = element(type_)
    if kind not in FORMATS:
        return None
    form = FORMATS[kind]
    count = min(count, size // SIZES[kind])
    values = [struct.unpack_from(f"<{count}{form}", x) for x in (a, b)]
    for x, y in zip(*values):
        if x == y or x != x and y != y:
            continue
        if kind in ("float", "double"):
            tiny, digits = (1.2e-38, 24) if kind == "float" else (2.3e-308, 53)
            if abs(x) <= tiny and abs(y) <= tiny:
                continue
            if f.limit is None and abs(x - y) <= 1e-3 * max(1, abs(x), abs(y)):
                continue
            if f.limit and x - x == 0 == y - y and abs(x - y) <= f.limit * max(abs(x), tiny) * 2.0 ** (1 - digits):
                continue
        return x, y
    return None


class Check:
    def __init__(self, run, pointers, seed):
        self.run, self.pointers, self.seed = run, pointers, seed
        self.data = inputs(seed)
        self.failures = set()

    def report(self, f, text):
        self.failures.add(f.external)
        print(f"{f.external}: {text}"[:230], flush=True)

    def group(self, functions, chips):
        """Compares what each chip gives with what the host gives; what fails is tried again in halves."""
        program = Program(functions, self.seed)
        with tempfile.NamedTemporaryFile("w", suffix=".cl") as file:
            file.write(program.code)
            file.flush()
            on_host, error = results(self.run, file.name, program, self.data)
            failed = [("the host", chips, error)] if on_host is None else []
            for chip in chips if on_host is not None else []:
                on_gpu, error = results(self.run + ["-t", chip] + self.pointers, file.name, program, self.data)
                if on_gpu is None:
                    failed.append((chip, [chip], error))
                else:
                    self.compare(functions, chip, on_gpu, on_host)
        for where, chips, error in failed:
            if len(functions) == 1:
                self.report(functions[0], f"on {where}: {error}")
            else:
                half = len(functions) // 2
                self.group(functions[:half], chips)
                self.group(functions[half:], chips)

    def compare(self, functions, chip, gpu, host):
        (on_gpu, gpu_images), (on_host, host_images) = gpu, host
        for i, f in enumerate(functions):
            image = image_name(f) if f.is_image() else None
            if gpu_images.get(image) != host_images.get(image):
                self.report(f, f"on {chip} {gpu_images[image]} instead of {host_images[image]}")
                continue
            pointers = [re.search(r"(\w+) \*$", p) for p in f.parameters]
            parts = [(f.result, 0, RESULT)] + [(p[1], RESULT, MEMORY) for p in pointers if p]
            for g in range(ITEMS):
                at = (g * len(functions) + i) * SLOT
                wrong = [d for t, start, size in parts
                         if (d := differences(f, t, on_gpu[at + start:], on_host[at + start:], size))]
                if wrong:
                    self.report(f, f"{wrong[0][0]} instead of {wrong[0][1]} on {chip}, work-item {g}")
                    break


def main(arguments):
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument("fe", type=str.split)
    parser.add_argument("run", type=str.split)
    parser.add_argument("-t", default=",".join(generators.GPUS))
    parser.add_argument("-w", action="store_const", const=["-w"], default=[])
    parser.add_argument("-j", type=int, default=2)
    parser.add_argument("-s", type=int, default=1)
    parser.add_argument("-e", type=int, default=1)
    options, words = parser.parse_known_args(arguments)
    listed = subprocess.run(options.fe + ["--builtins"], stdout=subprocess.PIPE, text=True, check=True).stdout
    functions = [Function(line) for line in dict.fromkeys(listed.splitlines()) if not line.startswith(LEFT_OUT)]
    without = [w[1:] for w in words if w.startswith("-")]
    words = [w for w in words if not w.startswith("-")]
    functions = [f for f in functions if (not words or any(w in f.name or w == f.external for w in words)) and
                 not any(w in f.name for w in without)][::options.e]
    groups = []
    for with_images, size in ((False, 32), (True, 8)):      # of one kernel
        chosen = [f for f in functions if f.is_image() == with_images]
        groups += [chosen[i:i + size] for i in range(0, len(chosen), size)]
    check = Check(options.run, options.w, options.s)
    with concurrent.futures.ThreadPoolExecutor(options.j) as pool:
        list(pool.map(lambda group: check.group(group, options.t.split(",")), groups))
    print(f"{len(functions) - len(check.failures)} of {len(functions)} functions are right")
    return bool(check.failures) or not functions


if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
