#!/usr/bin/env python3
"""Programs on libraries of templates compute what clang++ makes of them.

    libraries.py BUILD/run [WORD...]      those in libraries/ whose names have one of the words; all without any

Headers are written for compilers that know some functions without a declaration: libraries/in_front.h has those that are
called, the others are declared here. libraries/behind.h has what the libraries have compiled.
"""
import concurrent.futures
import os
import pathlib
import re
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import limited  # noqa: E402

HERE = pathlib.Path(__file__).resolve().parent / "libraries"
RESULTS = 4
MACROS = ["__deprecated__(...)=deprecated", "__is_assignable(...)=true", "__builtin_operator_new=::operator new",
          "__builtin_operator_delete=::operator delete", "__is_final(...)=false", "NDEBUG"]


def text_of(program):
    flags = ["-std=c++98", "-E", "-P", "-w", "-U__SIZEOF_INT128__", *(f"-D{macro}" for macro in MACROS)]
    headers = [word for name in ("new", "stdexcept", "list", "map", "typeinfo", "ios") for word in ("-include", name)]
    text = subprocess.run(["clang++-14", *flags, *headers, str(program)], capture_output=True, text=True, check=True).stdout
    text = re.sub(r'''\bextern template[^;]*;|\b__asm__ __volatile__\((?:[^"]|"[^"]*")*?\);''', ";", text)
    text = re.sub(r"(aligned_*\s*\(+\s*)(256|512|1024|2048|4096|8192|0x100|0x200|0x400|0x800|0x1000|0x2000)\b", r"\g<1>128", text)
    # What is returned in braces: libstdc++ has that in all dialects.
    text = re.sub(r"\b(\w+(?:<\w+>)?)(\s+\w+\([^()]*\)\s*)\{ return \{ (\w+) \}; \}", r"\1\2{ \1 r = { \3 }; return r; }", text)
    text = text.replace('extern "C" void test(int *o) {', 'extern "C" void _main(void); extern "C" void test(int *o) { _main();')
    in_front = (HERE / "in_front.h").read_text()
    known = {"__builtin_expect", "__builtin_constant_p", "__builtin_va_list", *re.findall(r"\b__builtin_\w+", in_front)}
    unknown = set(re.findall(r"\b__builtin_\w+", text)) - known
    declared = "".join(f'extern "C" double {name}(...);\n' for name in sorted(unknown))
    return in_front + declared + text + (HERE / "behind.h").read_text()


def failure(run, program):
    with tempfile.TemporaryDirectory() as folder:
        binary = f"{folder}/a"
        main = (f'#include <stdio.h>\n#include "{program}"\nint main() {{ int o[{RESULTS}]; test(o); printf("i32[]:%d");'
                .replace('"i32[]:%d"', '"i32[]:' + ",".join(["%d"] * RESULTS) + '\\n", ' + ", ".join(f"o[{i}]" for i in range(RESULTS)))
                + " }\n")
        built = subprocess.run(["clang++-14", "-std=gnu++98", "-w", "-x", "c++", "-", "-o", binary], input=main, text=True,
                               capture_output=True)
        if built.returncode:
            return f"no program of C++: {built.stderr[:300]}"
        right = subprocess.run([binary], capture_output=True, text=True).stdout
        path = pathlib.Path(folder, "a.cl")
        path.write_text(text_of(program))
        options = "-w -O0 -x vuz++ -Wf,--opencl=0 -Wf,--exceptions -Wf,--rtti"
        done = limited.run([*run, "-k", "test", "-o", options, str(path), f"i32[{RESULTS}]:0"])
        return "" if done.stdout == right else f"not {right.strip()}: " + " ".join((done.stdout + done.stderr).split())[:600]


def main():
    run, words = sys.argv[1].split(), sys.argv[2:]
    programs = [p for p in sorted(HERE.glob("*.cpp")) if not words or any(word in p.stem for word in words)]
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count() // 2) as pool:
        failures = [f"{p.stem}: {text}" for p, text in zip(programs, pool.map(lambda p: failure(run, p), programs)) if text]
    print("\n".join(failures))
    sys.exit(bool(failures))


if __name__ == "__main__":
    main()
