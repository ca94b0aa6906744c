#!/usr/bin/env python3
"""Random OpenCL C kernels, which clang turns into LLVM IR, on GPUs; the library compiles the same source for the host:

    random_kernels.py BUILD/run 1-100     the kernels of these seeds; those that differ stay in /tmp
    random_kernels.py SEED                prints one

Their work-items take different ways, have arrays in local memory that they share behind barriers, read tables in constant
memory and count in global memory. Float division is left out: OpenCL lets it differ.
"""
import pathlib
import random
import re
import subprocess
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).parent.parent / "translator"))
from random_programs import INTEGERS, Program  # noqa: E402

FAMILIES = ["deverel", "ilkmar", "jandrel", "orbeck", "pellow", "galvor1", "hestel"]
ITEMS, GROUP, OUTPUTS = 16, 8, 300
TYPE_NAMES = {"uchar": "u8", "short": "i16", "int": "i32", "uint": "u32", "long": "i64", "ulong": "u64"}


class Kernel(Program):
    def __init__(self, seed):
        self.built_ins = {}      # the library's name: result, name in OpenCL C, parameters
        self.shared = []         # (name, type, elements of each work-item)
        self.in_kernel = False
        super().__init__(seed)
        # clang calls the library's functions by their own names.
        head = ["#ifdef __clang__"]
        head += [f"{result} {name}({', '.join(parameters)}) __attribute__((const));"
                 for name, (result, _, parameters) in sorted(self.built_ins.items())]
        head += ["#else"] + [f"#define {name} {c_name}" for name, (_, c_name, _) in sorted(self.built_ins.items())]
        numbers = ", ".join(f"{self.random.randrange(1 << 32)}u" for _ in range(16))
        head += ["#endif", f"constant uint table[16] = {{{numbers}}};",
                 "constant short3 threes[4] = {(short3)(1, 2, 3), (short3)(4, 5, 6), (short3)(-7, 8, 9), (short3)(10, -11, 12)};"]
        self.lines[1:1] = head

    def integer(self, kind, depth):
        form = self.random.random() if depth > 0 else 1
        index = lambda count: f"{self.integer('uint', depth - 1)} % {count}"
        if form < 0.12 and kind in TYPE_NAMES:
            function = self.pick(["max", "min", "mul_hi", "rotate", "clz", "popcount", "add_sat", "sub_sat", "hadd"])
            parameters = [kind] * (1 if function in ("clz", "popcount") else 2)
            name = f"__{function}_{TYPE_NAMES[kind]}"
            self.built_ins[name] = (kind, function, parameters)
            return f"{name}({', '.join(self.integer(kind, depth - 1) for _ in parameters)})"
        if form < 0.17:
            return f"({kind})table[{index(16)}]"
        if form < 0.2:
            return f"({kind})threes[{index(4)}].{self.pick('xyz')}"
        if form < 0.28 and self.shared:
            return f"({kind}){self.own_element()}"
        return super().integer(kind, depth)

    def floating(self, kind, depth):
        return super().floating(kind, depth).replace(" / ", " * ")

    def own_element(self):
        name, _, count = self.pick(self.shared)
        return f"{name}[lid * {count} + {self.integer('uint', 0)} % {count}]"

    def change(self, level):
        if self.shared and self.chance(0.2):
            self.write(f"{self.own_element()} = {self.integer('int', 2)};", level)
        elif self.in_kernel and self.chance(0.06):
            self.write(self.pick([f"atomic_add(&sum, {self.integer('int', 1)});", "atomic_inc(total + 1);",
                                  f"atomic_xor(total, {self.integer('uint', 1)});"]), level)
        else:
            super().change(level)

    def function(self, name):
        begin = len(self.lines)
        super().function(name)
        if self.chance(0.5):
            self.lines[begin] = self.lines[begin].replace("static inline", "__attribute__((noinline)) static")

    def kernel(self):
        self.variables, self.in_kernel = [], True
        barrier = lambda: self.write("barrier(CLK_LOCAL_MEM_FENCE);", 1)
        self.write("kernel void k(global ulong* out, global const int* in, global uint* total, local char* extra) {", 0)
        self.write(f"const int lid = get_local_id(0); in += 4 * get_global_id(0); out += {OUTPUTS} * get_global_id(0);", 1)
        shared = [(f"s{i}", self.pick(INTEGERS), self.random.randrange(1, 5)) for i in range(self.random.randrange(1, 4))]
        for name, kind, count in shared:
            self.write(f"local {kind} {name}[{count * GROUP}];", 1)
        self.shared = shared + [("extra", "char", 3)]
        self.write("local int sum; if (!lid) sum = 5;", 1)
        for name, _, count in self.shared:
            self.write(f"for (int i = 0; i < {count}; ++i) {name}[lid * {count} + i] = (uint)in[i & 3] + i;", 1)
        barrier()
        for i in range(4):
            self.declare_scalar(self.pick(INTEGERS), f"in[{i}]")
        for _ in range(self.random.randrange(1, 3)):
            for _ in range(self.random.randrange(4, 12)):
                self.statement(1, 3)
            barrier()
            for name, kind, count in self.shared:
                self.declare_scalar(kind, f"{name}[({GROUP - 1} - lid) * {count} + {self.random.randrange(count)}]")
            barrier()
        self.write("*out++ = sum;", 1)
        for value in self.values()[:OUTPUTS - 1]:
            self.write(f"*out++ = {value};", 1)
        self.write("}", 0)

    def declare_scalar(self, kind, value):
        name = self.new_name()
        self.write(f"{kind} {name} = ({kind}){value};", 1)
        self.variables.append((name, "scalar", kind, 1))


def split(text):
    """The parts between commas that no bracket holds."""
    parts, depth = [""], 0
    for c in text:
        depth += (c in "<{([") - (c in "]})>")
        if c == "," and not depth:
            parts.append("")
        else:
            parts[-1] += c
    return [part.strip() for part in parts if part.strip()]


def llvm_ir(source, level, is_wide):
    """What clang makes of the kernel k, with the names and the lists that the library knows."""
    command = ["clang-14", "-x", "cl", "-cl-std=CL1.2", "-target", "spir64" if is_wide else "spir", "-Xclang",
               "-finclude-default-header", "-w", "-ffp-contract=off", level, "-S", "-emit-llvm", "-o", "-", source]
    text = subprocess.run(command, check=True, capture_output=True, text=True).stdout
    text = re.sub(r"^(target|source_filename) .*$", "", text, flags=re.M)
    text = re.sub(r"\bspir_(func|kernel) ", "", text)
    text = re.sub(r"@_Z\d+(get_global_id|get_local_id|barrier)j", r"@\1", text)
    text = re.sub(r"@_Z\d+(atomic_[a-z]+?)PU3AS([13])V([ij])[ij]*",
                  lambda m: f"@__{m[1]}_{'gl'[m[2] == '3']}{'iu'[m[3] == 'j']}32", text)
    text = re.sub(r"@k\b(?!\.)", "@__OpenCL_k_kernel", text)
    arguments = re.search(r"@__OpenCL_k_kernel\((.*?)\) ", text)[1]
    type_ = "void (%s)*" % ", ".join(re.match(r"\S+( addrspace\(\d\)\*)?", a)[0] for a in split(arguments))
    arrays = re.findall(r"^@(k\.[\w.]+) = internal (?:unnamed_addr )?addrspace\(3\) global (.*?) undef", text, flags=re.M)
    rows = ", ".join(f"i8* addrspacecast (i8 addrspace(3)* bitcast ({t} addrspace(3)* @{name} to i8 addrspace(3)*) to i8*)"
                     for name, t in arrays)
    return f"""target triple = "zoril{'64' if is_wide else ''}-pc-unknown-zoropencl"
{text}
@sgv = internal constant [1 x i8] zeroinitializer
@lvgv = internal constant [{len(arrays)} x i8*] [{rows}]
@llvm.global.annotations = appending global [1 x {{ i8*, i8*, i8*, i8* }}] [{{ i8*, i8*, i8*, i8* }} {{
  i8* bitcast ({type_} @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null,
  i8* bitcast ([{len(arrays)} x i8*]* @lvgv to i8*) }}], section "llvm.metadata"
"""


def differs(run, seed):
    choices = random.Random(seed)
    inputs = choices.choices([0, 1, -1, 7, -123456789, 2**31 - 1, 42, 99], k=4 * ITEMS)
    arguments = [f"u64[{ITEMS * OUTPUTS}]:0", "i32[]:" + ",".join(map(str, inputs)), "u32[2]:0", f"local:{3 * GROUP}"]
    level, is_wide = choices.choice(["-O0", "-O3"]), choices.random() < 0.5
    with tempfile.TemporaryDirectory() as directory:
        source, ir = pathlib.Path(directory) / "kernel.cl", pathlib.Path(directory) / "kernel.ll"
        source.write_text("\n".join(Kernel(seed).lines) + "\n")
        ir.write_text(llvm_ir(source, level, is_wide))
        start = lambda *options: subprocess.run([*run, *options, "-g", str(ITEMS), "-l", str(GROUP)] + [
            source if "-t" not in options else ir, *arguments], capture_output=True, text=True)
        host = start("-o", "-w -Dcl_khr_fp64=1")
        gpu_options = ["-t", choices.choice(FAMILIES), "-o", choices.choice(["-O0", "-O3"])] + ["-w"] * is_wide
        gpu = start(*gpu_options)
        if not host.returncode and host.stdout == gpu.stdout:
            return False
        kept = pathlib.Path(tempfile.gettempdir()) / f"random-kernel-{seed}"
        kept.with_suffix(".cl").write_text(source.read_text())
        kept.with_suffix(".ll").write_text(ir.read_text())
        print(f"seed {seed}, clang {level}, {' '.join(gpu_options)}: {kept}.ll gives other results than the host\n"
              f"{host.stderr[-1000:]}{gpu.stderr[-1000:]}")
        return True


if __name__ == "__main__":
    if len(sys.argv) == 2:
        print("\n".join(Kernel(int(sys.argv[1])).lines))
    else:
        *tool, seeds = sys.argv[1:]  # the tool may have an emulator in front
        first, last = map(int, seeds.split("-"))
        sys.exit(any([differs(tool, number) for number in range(first, last + 1)]))
