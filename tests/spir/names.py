#!/usr/bin/env python3
"""Checks that every built-in function is found by its SPIR name: names.py FE SPIRCC OPT

clang gives each function that the front end lists its SPIR name, here by calls from functions that are called like the
library's. The loader must call the library."""
import re
import subprocess
import sys

fe, spircc, opt = sys.argv[1:]
WIDTHS = ["2", "3", "4", "8", "16"]
TYPES = {"uchar": "unsigned char", "ushort": "unsigned short", "uint": "unsigned int", "ulong": "unsigned long"}

source = ["#pragma OPENCL EXTENSION cl_khr_fp64 : enable", "#pragma OPENCL EXTENSION cl_khr_fp16 : enable",
          "#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable", "typedef __SIZE_TYPE__ size_t;",
          "typedef unsigned cl_mem_fence_flags;"]
source += [f"typedef {long} {short};" for short, long in TYPES.items()]
for scalar in ["char", "short", "int", "long", *TYPES, "float", "double"]:
    source += [f"typedef {scalar} {scalar}{w} __attribute__((ext_vector_type({w})));" for w in WIDTHS]

expected, declared = set(), set()
for line in subprocess.run([*fe.split(), "--builtins"], stdout=subprocess.PIPE, text=True, check=True).stdout.splitlines():
    name, library, result, parameters = re.match(r"(\w+) (\w+) (.+) \((.*)\)$", line).groups()
    if parameters.endswith("...") or name == "__zor_get_gpu_cycle_count":   # no mangled names
        continue
    if name.startswith("write_image"):
        parameters = "write_only " + parameters
    types = [] if parameters == "void" else parameters.split(", ")
    if (name, parameters) not in declared:
        source.append(f"{result} __attribute__((overloadable)) {name}({parameters});")
        declared.add((name, parameters))
    arguments = ", ".join(f"{t} a{i}" for i, t in enumerate(types))
    passed = ", ".join(f"a{i}" for i in range(len(types)))
    source.append(f"{result} call.{library}({arguments or 'void'}) {{ return {name}({passed}); }}".replace("call.", "call_"))
    expected.add(library)

source = "\n".join(source).replace("vec_step(", "vec_stop(")   # clang's is an operator
compiled, today = (subprocess.run([spircc, *form, "-cl-no-stdinc", "-O0", "-"], input=source, stdout=subprocess.PIPE,
                                  text=True, check=True).stdout.replace("vec_stop", "vec_step")
                   for form in ([], ["--today"]))
wrong, found = [], set()


def own_spelling(match):
    """Our own front end's code for a vector is u2v4f, which is written out each time."""
    known = re.findall(r"Dv\d+_(?:Dh|.)|\d+ocl_image\dd(?:array|buffer)?", match[0])
    name = re.sub(r"S(0?)_", lambda s: known[len(s[1])] if len(known) > len(s[1]) else s[0], match[0])
    return re.sub(r"Dv(\d+)_", lambda w: f"u{1 + len(w[1])}v{w[1]}", name)


spellings = [compiled, today, re.sub(r"@_Z\w+", own_spelling, compiled)]
for text in spellings:
    loaded = subprocess.run([*opt.split(), "-l", "/dev/stdin"], input=text, stdout=subprocess.PIPE, text=True).stdout
    for function, body in re.findall(r"(?ms)^define [^\n]*?@call_(\w+)\(.*?\n(.*?)^}", loaded):
        called = set(re.findall(r"call [^\n]*?@(\w+)\(", body))
        found.add(function)
        if called - {function, "llvm"}:   # relations and simple conversions become instructions
            wrong.append(f"{function}: {called}")
print("\n".join(wrong[:50]))
print(f"{len(expected & found)} names, {len(wrong)} wrong")
sys.exit(bool(wrong) or found != expected)
