#!/usr/bin/env python3
"""Do the vector functions of x86 give what gcc's code gives? All of them at once, for random vectors.

    x86_functions.py BUILD/run"""
import pathlib
import random
import re
import struct
import subprocess
import sys
import tempfile

run = sys.argv[1].split()           # perhaps behind an emulator
if pathlib.Path(run[-1]).read_bytes()[4] == 1:         # a 32-bit program: some functions need 64-bit registers
    sys.exit()
table = pathlib.Path(__file__).resolve().parents[2] / "frontend/opencl/x86_builtins.def"
SIZES = dict(char=1, uchar=1, short=2, ushort=2, int=4, uint=4, long=8, ulong=8, ulonglong=8, float=4, double=8)
C_TYPES = dict(uchar="unsigned char", ushort="unsigned short", ulonglong="unsigned long long")
FLAGS = "-mavx2 -maes -mpclmul -mcrc32 -mfma -mpopcnt".split()
# They wait, change how the processor computes, ask for the time, or their result is undefined for some vectors.
LEFT_OUT = {"monitor", "mwait", "ldmxcsr", "stmxcsr", "rdpmc", "rdtsc", "rdtscp", "bsrsi", "emms", "rcpps", "rcpss",
            "rsqrtps", "rsqrtss"}
NUMBERS = 1, 0x1b, 40        # for arguments that have to be constants


def parsed(text):
    letters, count, pointer = re.fullmatch(r"(?:const )?([a-z]+)(\d*)(\*?)", text.strip()).groups()
    return letters, int(count or 1), bool(pointer)


def functions():
    group = ""
    for line in table.read_text().splitlines():
        group = line if line.startswith("FE_X86_GROUP") else group
        row = re.match(r'FE_X86(?:_OF_TWO)?\("([^"]+)",\s*"([^"(]+)\((.*?)\)"', line)
        if row and "SSE5" not in group and row[1] not in LEFT_OUT and "1" not in re.findall(r"long(1)\b", row[0]):
            yield row[1], row[2], [a for a in row[3].split(",") if a]


def name_of(text):
    letters, count, _ = parsed(text)
    return letters + (str(count) if count > 1 else "")


def body(name, result, arguments, number):
    """The arguments are at in[64 * i], pointers go to mem."""
    code, values = "", []
    for i, argument in enumerate(arguments):
        letters, count, is_pointer = parsed(argument)
        if is_pointer:
            values.append(f"({argument.strip()})mem")
        elif count == 1 and i and letters in ("int", "uint", "uchar", "char", "short", "ushort"):
            values.append(str(number))                   # many have to be constants
        else:
            code += f"{name_of(argument)} a{i}; COPY(&a{i}, in + {64 * i}, {SIZES[letters] * count}); "
            values.append(f"a{i}")
    call = f"__builtin_ia32_{name}({', '.join(values)});"
    if result == "void":
        return code + call
    letters, count, _ = parsed(result)
    return f"{code}{name_of(result)} r = ({name_of(result)}){call} COPY(out, &r, {SIZES[letters] * count});"


def numbers(arguments):
    data = b""
    for i in range(6):
        letters = parsed(arguments[i])[0] if i < len(arguments) else "char"
        if letters in ("float", "double"):
            values = [random.choice([random.uniform(-9, 9), random.uniform(-999, 999), 2.5]) for _ in range(16)]
            data += struct.pack("<16f" if letters == "float" else "<8d", *values[:16 if letters == "float" else 8])
        else:
            data += bytes(random.choice([random.randrange(256), 0, 127, 128, 255]) for _ in range(64))
    return data


def gcc_text(chosen):
    text = "#include <stdio.h>\n#include <string.h>\n#include <sys/types.h>\n#define COPY memcpy\n"
    for letters, size in SIZES.items():
        text += f"typedef {C_TYPES.get(letters, letters)} {letters}_;\n"
        for count in (2, 4, 8, 16, 32):
            if 8 <= size * count <= 32:
                text += f"typedef {letters}_ {letters}{count} __attribute__((vector_size({size * count}), may_alias));\n"
    text += "".join(f"#define {t} {t}_\n" for t in C_TYPES)
    return text + "".join(f"void f{i}(unsigned char *in, unsigned char *mem, unsigned char *out) {{ {body(*f, s)} }}\n"
                          for i, (f, s, _) in enumerate(chosen))


with tempfile.TemporaryDirectory() as folder:
    random.seed(1)
    calls = [(f, s, numbers(f[2])) for f in functions() for s in NUMBERS]
    c, program, kernel = f"{folder}/all.c", f"{folder}/all", f"{folder}/all.cl"
    gcc = ["gcc", "-O1", "-flax-vector-conversions", "-Werror=implicit-function-declaration", *FLAGS, c]
    for _ in range(4):                                   # gcc knows some no longer, and others not with these numbers
        text = gcc_text(calls)
        pathlib.Path(c).write_text(text)
        errors = subprocess.run([*gcc, "-c", "-fmax-errors=0", "-o", program], capture_output=True, text=True).stderr
        refused = {int(n) for n in re.findall(r"all\.c:(\d+):\d+: error", errors)}
        if not refused:
            break
        first = text[:text.index("void f0(")].count("\n") + 1
        calls = [call for i, call in enumerate(calls) if first + i not in refused]
    data = b"".join(call[2] for call in calls)
    text = gcc_text(calls) + "static unsigned char data[] __attribute__((aligned(64))) = {" + ",".join(map(str, data)) + "};\n"
    names = ",".join(f"f{i}" for i in range(len(calls)))
    text += f"static void (*const all[])(unsigned char *, unsigned char *, unsigned char *) = {{{names}}};\n"
    text += f"""int main(void) {{
      static unsigned char mem[64] __attribute__((aligned(64))), out[64] __attribute__((aligned(64)));
      for (int i = 0; i < {len(calls)}; ++i) {{
        memcpy(mem, data + 384 * i + 320, 64), memset(out, 0, 64), all[i](data + 384 * i, mem, out);
        for (int j = 0; j < 64; ++j) printf("%d,", out[j]);
        for (int j = 0; j < 64; ++j) printf("%d,", mem[j]);
      }}
    }}"""
    pathlib.Path(c).write_text(text)
    subprocess.run([*gcc, "-o", program], check=True, capture_output=True)
    expected = subprocess.run([program], capture_output=True, text=True, check=True).stdout.rstrip(",").split(",")

    text = "constant uchar data[] = {" + ",".join(map(str, data)) + "};\n"
    text += "#define COPY(a, b, n) copy((uchar*)(a), (const uchar*)(b), n)\n"
    text += "void copy(uchar* a, const uchar* b, int n) { for (int i = 0; i < n; i++) a[i] = b[i]; }\n"
    for i, (f, s, _) in enumerate(calls):
        text += f"void f{i}(uchar* in, uchar* mem, uchar* out) {{ {body(*f, s)} }}\n"
    text += "kernel void k(global uchar* o) { long8 in[6], mem, out;\n"
    for i in range(len(calls)):
        text += f"for (int i = 0; i < 384; i++) ((uchar*)in)[i] = data[{384 * i} + i];\n"
        text += f"mem = in[5]; out = 0; f{i}((uchar*)in, (uchar*)&mem, (uchar*)&out);\n"
        text += f"for (int i = 0; i < 64; i++) o[{128 * i} + i] = ((uchar*)&out)[i], o[{128 * i + 64} + i] = ((uchar*)&mem)[i];\n"
    pathlib.Path(kernel).write_text(text + "}\n")
    command = [*run, "-t", "Haswell", "-o", "-w -O0 -Dcl_khr_fp64=1 -Wf,--mavx", kernel,
               f"u8[{128 * len(calls)}]:0"]
    done = subprocess.run(command, capture_output=True, text=True)
    if done.returncode:
        sys.exit(done.stderr[-2000:])
    found = done.stdout.splitlines()[0].split(":")[1].split(",")
    wrong = {calls[i][0][0] for i in range(len(calls)) if found[128 * i:128 * i + 128] != expected[128 * i:128 * i + 128]}
    if wrong:
        sys.exit("other results than gcc's: " + " ".join(sorted(wrong)))
    print(len({call[0][0] for call in calls}), "functions agree")
