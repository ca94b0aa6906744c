#!/usr/bin/env python3
"""Makes clang an OpenCL C compiler for the built-in library, by a header that gives each overload its external name.

    build/fe --builtins | opencl_header.py > opencl_c.h
    clang -x cl -cl-no-stdinc -include opencl_c.h --target=spir64 -S -emit-llvm kernel.cl

The lines read "sin __sin_4f32 float4 (float4)". What a compiler translates itself, without the library, is written out.
"""
import re
import sys

SCALARS = ["char", "uchar", "short", "ushort", "int", "uint", "long", "ulong", "float", "double"]
WIDTHS = ["", "2", "3", "4", "8", "16"]
SIZES = {"char": 1, "short": 2, "int": 4, "long": 8, "float": 4, "double": 8}

PROLOGUE = """\
#pragma OPENCL EXTENSION cl_khr_fp64 : enable
#pragma OPENCL EXTENSION cl_khr_fp16 : enable
typedef unsigned char uchar;
typedef unsigned short ushort;
typedef unsigned int uint;
typedef unsigned long ulong;
typedef __SIZE_TYPE__ size_t;
typedef uint cl_mem_fence_flags;
#define CLK_LOCAL_MEM_FENCE 1
#define CLK_GLOBAL_MEM_FENCE 2
#define INFINITY __builtin_inff()
#define NAN __builtin_nanf("")
#define OVERLOAD __attribute__((overloadable))
#define INLINE static inline __attribute__((overloadable, always_inline))
"""

COMPARISONS = {
    "isequal": "x == y", "isnotequal": "x != y", "isgreater": "x > y", "isgreaterequal": "x >= y", "isless": "x < y",
    "islessequal": "x <= y", "islessgreater": "(x < y) | (x > y)", "isordered": "(x == x) & (y == y)",
    "isunordered": "(x != x) | (y != y)",
}


def size(name):
    return SIZES[name.lstrip("u")]


def is_plain_conversion(to, suffix, source):
    """Whether an LLVM cast does it."""
    directed = any(r in suffix for r in ("_rtp", "_rtn"))
    if to in ("float", "double"):
        return size(to) > size(source) or source == to or not (directed or "_rtz" in suffix)
    if source in ("float", "double"):
        return not (directed or "_sat" in suffix or "_rte" in suffix)
    widening = size(to) > size(source) and (source[0] == "u" or to[0] != "u")
    return widening or "_sat" not in suffix


def declaration(name, external, result, parameters):
    conversion = re.match(r"convert_([a-z]+)(\d*)(.*)$", name)
    if conversion:
        to, width, suffix = conversion.groups()
        source = re.match(r"[a-z]+", parameters).group()
        if is_plain_conversion(to, suffix, source):
            body = f"__builtin_convertvector(x, {result})" if width else f"({result})x"
            return f"INLINE {result} {name}({parameters} x) {{ return {body}; }}"
    if name in COMPARISONS:
        return f"INLINE {result} {name}({parameters.replace(',', ' x,')} y) {{ return {COMPARISONS[name]}; }}"
    if name.startswith("as_"):
        return f"#define {name}(x) __builtin_astype(x, {result})"
    if name == "printf":
        return "int printf(__constant const char* format, ...);"
    overload = "" if external == name else "OVERLOAD "
    return f'{overload}{result} {name}({parameters}) __asm("{external}");'


def main():
    print(PROLOGUE, end="")
    for scalar in SCALARS:
        for width in WIDTHS[1:]:
            print(f"typedef {scalar} {scalar}{width} __attribute__((ext_vector_type({width})));")
    for line in sys.stdin:
        match = re.match(r"(\S+) (\S+) ([^(]+) \((.*)\)$", line)
        if match and match[1] != "vec_step" and not match[1].startswith("__builtin"):  # clang has its own
            print(declaration(*match.groups()))


main()
