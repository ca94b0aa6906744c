#!/usr/bin/env python3
"""Random C programs from several files: does the joined program print the checksum of the whole one?

    random_programs.py BUILD/ir 1-100           those that differ stay in the current folder

csmith writes them. All files have its structures, headers and static helpers; the variables and functions of a program
are dealt out among the files.
"""
import pathlib
import random
import re
import subprocess
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

FILES = 3
# What headers of clang and glibc say in other words than C.
WORDS = ["-U__GNUC__", "-D__builtin_va_list=void*", "-D__float128=double", "-D__attribute__(x)=", "-D__extension__=",
         "-D__inline=", "-D__restrict=", "-D__asm__(x)=", "-D__asm(x)="]


def output(*command, **options):
    return limited.run(command, stderr=None, check=True, **options).stdout


def deal_out(program, rng):
    """The texts of the files; the first one has main."""
    types, rest = program.split("/* --- GLOBAL VARIABLES --- */\n")
    variables, functions = re.split(r"/\* --- FORWARD DECLARATIONS --- \*/\n", rest)
    files = [types] * FILES
    for line in variables.splitlines():
        shared = line.startswith("static ")
        line = re.sub(r"^static ", "", line)
        owner = rng.randrange(FILES)
        for i in range(FILES):
            files[i] += line + "\n" if i == owner else re.sub(r"^(.*?) = .*", r"extern \1;", line) + "\n" if shared else ""
    functions = re.sub(r"^static (?=.*\bfunc_)", "", functions, flags=re.M)
    declarations, functions = functions.split("\n\n", 1)
    files = [text + declarations + "\n" for text in files]
    for function in re.split(r"(?<=\n}\n)", functions):
        files[0 if " main " in function or " main(" in function else rng.randrange(FILES)] += function
    return files


def differences(ir, seed):
    program = output("csmith", "-s", str(seed), "--no-argc", "--bitfields", "--packed-struct", "--max-funcs", "6")
    names = []
    for i, text in enumerate([program] + deal_out(program, random.Random(seed))):
        names.append(f"joined_{seed}_{i}.c")
        output("clang-14", "-E", "-P", "-I/usr/include/csmith", *WORDS, "-xc", "-", "-o", names[-1], input=text)
    sums = []
    for files in names[:1], names[1:]:
        others = [word for name in files[1:] for word in ("--with", name)]
        module = output(*ir.split(), "--opencl=0", "--march=x86-64", "-w", *others, files[0])
        try:
            sums.append(output("lli-14", "-", seconds=5, input=module))
        except subprocess.CalledProcessError as error:
            sums.append(error.returncode)
            if error.returncode == limited.HANGS and len(sums) == 1:
                break                                    # a program without end
    if sums[0] == limited.HANGS or (sums[0] == sums[1] and str(sums[0]).startswith("checksum")):
        for name in names:
            pathlib.Path(name).unlink()
        return []
    return [f"{names}: {sums}"]


if __name__ == "__main__":
    generators.main(differences)
