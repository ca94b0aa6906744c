#!/usr/bin/env python3
"""Random OpenCL C kernels on GPUs: from source, from clang's SPIR, which also hosts get, and from LLVM IR with the library's
own names. The library compiles the same source for the host:

    random_kernels.py BUILD/run 1-100     the kernels of these seeds; those that differ stay in /tmp
    random_kernels.py SEED                prints one

Groups of several waves, in up to three dimensions, share arrays in local memory, variables of the program and a buffer in
global memory. What one work-item writes others read behind a barrier, which also stands in loops and ifs that all of them
take. Between barriers work-items take different ways. Float division is left out: OpenCL lets it differ.
"""
import math
import pathlib
import random
import re
import subprocess
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).parent.parent / "translator"))
from random_programs import BITS, INTEGERS, Program, generators, run_limited  # noqa: E402

GROUPS = [(65,), (100,), (128,), (256,), (33, 2), (16, 8), (8, 32), (7, 19), (5, 5, 5), (8, 4, 4), (4, 8, 8), (2, 3, 11)]
LOCAL_BYTES = 24000          # of 32768: atomics and the caller's array need some, too
TYPE_NAMES = {"uchar": "u8", "short": "i16", "int": "i32", "uint": "u32", "long": "i64", "ulong": "u64"}


class Kernel(Program):
    def __init__(self, seed):
        self.built_ins = {}      # the library's name: result, name in OpenCL C, parameters
        self.shared = []         # (name, type, elements of each work-item, components that are integers)
        self.common = []         # what all work-items of a group agree on
        self.in_kernel = False
        choices = random.Random(-seed)
        self.group = choices.choice(GROUPS)
        self.size = math.prod(self.group)
        self.groups = choices.choice([1, 1, 2])
        self.is_plain = choices.random() < 0.4       # each access of local memory names its array
        self.has_tables = choices.random() < 0.3     # some of the arrays are static: clang's OpenCL C has no such thing
        self.tables = set()
        super().__init__(seed)
        head = ["#ifdef HAS_LIBRARY_NAMES"]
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
        name, _, count, parts = self.pick(self.shared)
        return f"{name}[lid * {count} + {self.integer('uint', 0)} % {count}]{self.pick(parts)}"

    def change(self, level):
        if self.shared and self.chance(0.2):
            self.write(f"{self.own_element()} = {self.integer('int', 2)};", level)
        elif self.in_kernel and self.chance(0.06):
            self.count(level)
        else:
            super().change(level)

    def count(self, level):
        """An atomic operation: each place has one of its own, so that their order doesn't matter."""
        array = "total" if self.is_plain else self.pick(["sums", "total"])
        operations = ["atomic_add({0}, {1})", "atomic_xor({0} + 1, {1})", "atomic_min({0} + 2, {1})", "atomic_max({0} + 3, {1})",
                      "atomic_or({0} + 4, {1})", "atomic_and({0} + 5, {1})", "atomic_add({0} + 6, 3 * atomic_inc({0} + 7))",
                      "atomic_sub({0}, {1})"]
        kind = "int" if array == "sums" else "uint"
        self.write(self.pick(operations).format(array, self.integer(kind, 1)) + ";", level)

    def function(self, name):
        begin = len(self.lines)
        super().function(name)
        if self.chance(0.5):
            self.lines[begin] = self.lines[begin].replace("static inline", "__attribute__((noinline)) static")

    # ---- What a group does together

    def choose_arrays(self):
        """Arrays of scalars, vectors and structs in local memory."""
        room = LOCAL_BYTES
        for i in range(self.random.randrange(1, 5)):
            kind = self.pick(INTEGERS)
            width = self.pick([1, 1, 1, 2, 3, 4, 8])
            type_, parts, bytes_ = kind, [""], BITS[kind] // 8 * (4 if width == 3 else width)
            if width > 1:
                type_, parts = f"{kind}{width}", [f".s{k}" for k in range(width)]
            elif self.chance(0.2):
                type_, parts, bytes_ = "struct S", [f".{member}" for member, _ in self.members], 8 * len(self.members) + 8
            count = min(self.random.randrange(1, 5), room // (bytes_ * self.size))
            if count:
                is_table = self.has_tables and (not i or self.chance(0.4))
                name = f"{'group' if is_table else 's'}{i}"
                self.shared.append((name, type_, count, parts))
                if is_table:
                    self.tables.add(name)
                    self.write(f"static {type_} all{i}[{count * self.size * self.groups}];", 0)
                    self.write(f"#define {name} " + (f"(all{i} + (item - lid) * {count})" if self.groups > 1 else f"all{i}"), 0)
                else:
                    room -= count * bytes_ * self.size

    def helpers(self):
        """Functions that get local pointers. One has barriers."""
        scalars = [entry for entry in self.shared if entry[1] in BITS and not self.is_plain]
        for name, kind, _, _ in scalars:
            attribute = self.pick(["", "__attribute__((noinline)) "])
            space, fence = ("", "CLK_GLOBAL_MEM_FENCE") if name in self.tables else ("local ", "CLK_LOCAL_MEM_FENCE")
            self.write(f"{attribute}static {kind} own_{name}({space}{kind}* p, uint n, uint i) {{ {kind} old = p[i % n]; "
                       f"if (i & 1) p[i / 2 % n] = (ulong)old * 3 + i; return (ulong)p[n - 1] + old; }}", 0)
            attribute = self.pick(["", "__attribute__((noinline)) "])
            self.write(f"{attribute}static {kind} other_{name}({space}{kind}* p, uint i) {{ barrier({fence}); "
                       f"{kind} found = p[i]; barrier({fence}); return found; }}", 0)
        return scalars

    def other_item(self):
        return self.pick([f"({self.size - 1} - lid)", f"((lid + {self.random.randrange(self.size)}) % {self.size})",
                          f"(lid * {self.random.randrange(100)} % {self.size})"])

    def exchange(self, level, scalars):
        """Each work-item reads what others wrote."""
        form = self.random.random()
        if scalars and form < 0.2:
            name, kind, count, _ = self.pick(scalars)
            return self.declare_scalar(kind, f"other_{name}({name}, {self.other_item()} * {count})", level)
        if scalars and form < 0.3:
            name, kind, count, _ = self.pick(scalars)
            return self.declare_scalar(kind, f"own_{name}({name} + lid * {count}, {count}, {self.integer('uint', 1)})", level)
        is_global = self.chance(0.3)
        if is_global:
            self.write(f"board[item] = {self.integer('int', 1)};", level)
        fence = "CLK_LOCAL_MEM_FENCE" + " | CLK_GLOBAL_MEM_FENCE" * (is_global or self.has_tables)
        self.write(f"barrier({fence});", level)
        found = len(self.variables)
        for name, _, count, parts in self.random.sample(self.shared, self.random.randrange(1, len(self.shared) + 1)):
            place = f"{self.other_item()} * {count} + {self.random.randrange(count)}"
            self.declare_scalar(self.pick(INTEGERS), f"{name}[{place}]{self.pick(parts)}", level)
        if is_global:
            self.declare_scalar("int", f"board[item - lid + {self.other_item()}]", level)
        if self.chance(0.3):
            name, _, count, parts = self.pick(self.shared)
            self.declare_scalar("int", f"{name}[{self.random.randrange(self.size * count)}]{self.pick(parts)}", level)
            self.common.append(self.variables.pop()[0])      # nobody changes it
        self.write(f"barrier({fence});", level)
        for name, _, _, _ in self.variables[found:]:
            target, _, kind, _ = self.random.choice([v for v in self.variables[:found] if v[1] == "scalar"])
            way = f"if ({self.integer('int', 1)}) " if self.chance(0.5) else ""
            self.write(f"{way}{target} = ({kind})((ulong){target} * 5 + {name});", level)

    def together(self, level, depth, scalars):
        common = lambda: f"({self.pick(self.common)} >> {self.random.randrange(4)})"
        form = self.random.random() if depth else 1
        known = len(self.variables), len(self.common)

        def block():
            for _ in range(self.random.randrange(1, 4)):
                self.together(level + 1, depth - 1, scalars)
            del self.variables[known[0]:], self.common[known[1]:]
        if form < 0.2:
            self.write(f"if ({common()} & 1) {{", level)
            block()
            if self.chance(0.5):
                self.write("} else {", level)
                block()
            self.write("}", level)
        elif form < 0.45:
            counter = self.new_name()
            self.write(f"for (uint {counter} = 0; {counter} < 1 + ({common()} & 3); ++{counter}) {{", level)
            self.common.append(counter)
            if self.chance(0.3):
                self.write(f"if (({common()} & 7) == 5) {self.pick(['break', 'continue'])};", level + 1)
            block()
            self.write("}", level)
        elif form < 0.7 or not depth:
            self.exchange(level, scalars)
        else:
            for _ in range(self.random.randrange(1, 5)):
                self.statement(level, 2)

    def kernel(self):
        self.variables, self.in_kernel = [], True
        self.choose_arrays()
        scalars = self.helpers()
        own = self.shared
        if not self.is_plain:
            self.shared = self.shared + [("extra", "char", 3, [""])]
        self.write("kernel void k(global ulong* out, global const int* in, global uint* total, global int* board, "
                   f"int same{'' if self.is_plain else ', local char* extra'}) {{", 0)
        x, y = (self.group + (1, 1))[:2]
        self.write(f"const uint lid = get_local_id(0) + {x} * (get_local_id(1) + {y} * get_local_id(2));", 1)
        self.write(f"const uint item = lid + {self.size} * (get_global_id(0) / {x}); in += 4 * item;", 1)
        start = len(self.lines)
        for name, type_, count, _ in own:
            if name not in self.tables:
                self.write(f"local {type_} {name}[{count * self.size}];", 1)
        if not self.is_plain:
            self.write("local int sums[8]; if (lid < 8) sums[lid] = lid;", 1)
        for name, _, count, parts in self.shared:
            body = " ".join(f"{name}[lid * {count} + i]{part} = (uint)in[{k} + i & 3] + i;" for k, part in enumerate(parts))
            self.write(f"for (int i = 0; i < {count}; ++i) {{ {body} }}", 1)
        self.write("barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);", 1)
        self.common = ["same", "table[3]"]
        for i in range(4):
            self.declare_scalar(self.pick(INTEGERS), f"in[{i}]", 1)
        for _ in range(self.random.randrange(3, 9)):
            self.together(1, 2, scalars)
        self.write("barrier(CLK_LOCAL_MEM_FENCE);", 1)
        values = [f"sums[{i}]" for i in range(8) if not self.is_plain] + self.values()
        for value in values:
            self.write(f"*out++ = {value};", 1)
        self.write("}", 0)
        self.outputs = len(values)
        self.lines.insert(start, f"  out += {self.outputs} * item;")

    def values(self):
        # Where hosts have a denormal float, GPUs have a zero of its sign.
        return [re.sub(r"as_uint\((\w+)\)$", r"as_uint(\1) & (as_uint(\1) & 0x7f800000 ? ~0u : 1u << 31)", value)
                for value in super().values()]

    def declare_scalar(self, kind, value, level):
        name = self.new_name()
        self.write(f"{kind} {name} = ({kind}){value};", level)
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


def spir(source, level, is_wide, *options):
    command = ["clang-14", "-x", "cl", "-cl-std=CL1.2", "-target", "spir64" if is_wide else "spir", "-Xclang",
               "-finclude-default-header", "-w", "-ffp-contract=off", level, *options, "-S", "-emit-llvm", "-o", "-", source]
    return subprocess.run(command, check=True, capture_output=True, text=True).stdout


def llvm_ir(source, level, is_wide):
    """What clang makes of the kernel k, with the names and the lists that the library knows."""
    text = spir(source, level, is_wide, "-DHAS_LIBRARY_NAMES")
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


def differences(run, seed):
    choices = random.Random(seed)
    kernel = Kernel(seed)
    items = kernel.size * kernel.groups
    inputs = choices.choices([0, 1, -1, 7, -123456789, 2**31 - 1, 42, 99], k=4 * items)
    arguments = [f"u64[{items * kernel.outputs}]:0", "i32[]:" + ",".join(map(str, inputs)), "u32[8]:0", f"i32[{items}]:0",
                 f"i32:{choices.getrandbits(31)}"] + [f"local:{3 * kernel.size}"] * (not kernel.is_plain)
    local = kernel.group
    sizes = ["-g", ",".join(map(str, (local[0] * kernel.groups, *local[1:]))), "-l", ",".join(map(str, local))]
    level, is_wide = choices.choice(["-O0", "-O1", "-O2", "-O3", "-Os", "-Oz"]), choices.random() < 0.5
    form = ".cl" if kernel.has_tables else choices.choice([".cl", ".ll", ".spir"])
    with tempfile.TemporaryDirectory() as directory:
        source, program = pathlib.Path(directory) / "kernel.cl", pathlib.Path(directory) / f"kernel{form}"
        source.write_text(kernel.text())
        if form == ".ll":
            program.write_text(llvm_ir(source, level, is_wide))
        elif form == ".spir":
            program.write_text(spir(source, level, is_wide, *choices.choice([[], ["-g"], ["-fno-discard-value-names"]])))
        start = lambda file, *options: run_limited([*run.split(), *options, *sizes, file, *arguments])
        host = start(source, "-o", "-w -Dcl_khr_fp64=1")
        family, own_level = choices.choice(generators.GPUS), choices.choice(generators.GPU_LEVELS)
        if form == ".spir" and is_wide and choices.random() < 0.5:
            family = "host"
        options = ["-t", family, "-o", f"{own_level} -w -Dcl_khr_fp64=1"] + ["-w"] * (is_wide and family != "host")
        found = start(program, *options)
        if not host.returncode and host.stdout == found.stdout:
            return []
        kept = pathlib.Path(tempfile.gettempdir()) / f"random-kernel-{seed}"
        kept.with_suffix(".cl").write_text(source.read_text())
        kept.with_suffix(form).write_text(program.read_text())
        problem = "gives other results than the host's" if found.returncode >= 0 else f"ends with signal {-found.returncode}"
        made = f", clang {level}" if form != ".cl" else ""
        return [f"seed {seed}{made}, {' '.join(options + sizes)}: {kept}{form} {problem}\n"
                f"{host.stderr[-1000:]}{found.stderr[-1000:]}"]


if __name__ == "__main__":
    generators.main(differences, Kernel)
