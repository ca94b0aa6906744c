#!/usr/bin/env python3
"""cc [clang's options] FILE.cl: prints the LLVM IR of an OpenCL C file that calls the built-in library.

Without a triple and clang's calling conventions it is a program for any target. Each kernel gets the stub and the
description by which a host runs it."""
import re
import subprocess
import sys

BITS = @VTC_BITS@
SIZES = {"float": 4, "double": 8, "half": 2}


def sizeOf(type):
    if type.endswith("*"):
        return BITS // 8
    if type[0] == "<":
        count, element = re.match(r"<(\d+) x (.+)>", type).groups()
        return (4 if count == "3" else int(count)) * sizeOf(element)
    return SIZES.get(type) or int(type[1:]) // 8


def stubOf(name, parameters):
    """Its argument block holds the arguments in order, each at the next multiple of its alignment."""
    lines, arguments, offset = [], [], 0
    for i, parameter in enumerate(filter(None, re.split(r", (?![^<(]*[>)])", parameters))):
        type = re.match(r"(<[^>]+>|%[\w.\"]+|\w+)( addrspace\(\d\))?\**", parameter).group().strip()
        size = sizeOf(type)
        align = min(size, 16)
        offset = (offset + align - 1) // align * align
        lines += [f"  %o{i} = getelementptr i8, i8* %block, i{BITS} {offset}",
                  f"  %p{i} = bitcast i8* %o{i} to {type}*",
                  f"  %v{i} = load {type}, {type}* %p{i}, align {align}"]
        arguments.append(f"{type} %v{i}")
        offset += size
    return (f"define void @__OpenCL_{name}_stub(i8* %block) {{\n" + "\n".join(lines) +
            f"\n  call void @{name}({', '.join(arguments)})\n  ret void\n}}\n"
            f"@__OpenCL_{name}_metadata = global [8 x i{BITS}] zeroinitializer\n")


command = ["@LLVM_BIN@/clang", "-x", "cl", "-cl-std=CL1.2", "-cl-no-stdinc", "-include", "@opencl_header@",
           "--target=spir" + ("" if BITS == 32 else "64"), "-O1", "-S", "-emit-llvm", "-o", "-"] + sys.argv[1:]
done = subprocess.run(command, stdout=subprocess.PIPE, text=True)
if done.returncode:
    sys.exit(done.returncode)
text = re.sub(r"(?m)^(target|source_filename) .*\n", "", done.stdout)
kernels = re.findall(r"(?m)^define .*spir_kernel void @(\w+)\((.*)\) local_unnamed_addr", text)
stubs = [stubOf(*kernel) for kernel in kernels]
print(re.sub(r"spir_(kernel|func) ", "", text) + "\n" + "\n".join(stubs))
