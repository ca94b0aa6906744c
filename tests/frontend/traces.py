#!/usr/bin/env python3
"""Whatever the front end tells its developers, it compiles the same program: random ones of C++ and damaged ones, with all
levels, flags and displays.

    traces.py build/fe FIRST-LAST
"""
import pathlib
import random
import re
import subprocess
import sys
import tempfile

import damaged_programs
from damaged_programs import limited

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "run/cplusplus"))
import random_programs  # noqa: E402

here = pathlib.Path(__file__).parent
FLAG = re.compile(r'(?:is_traced|trace_line|trace_entity|debug_flag_is_set\w*)\("(\w+)"')
FLAGS = sorted({flag for file in (here.parents[1] / "frontend").rglob("*.cpp") for flag in FLAG.findall(file.read_text())})


def outcome(options, file):
    done = limited.run([*sys.argv[1].split(), *options, file], 60)
    text = re.sub(r"/\*.*?\*/|#line[^\n]*", "", done.stdout, flags=re.S)         # where C text comes from
    return done.returncode, "".join(text.split()), "internal error" in done.stderr


def program(seed, rng, sources):
    """Options and text. A quarter each: damaged, one that runs, one for the compiler alone, two that are joined."""
    if seed % 4 == 0:
        return rng.choice(damaged_programs.DIALECTS), "".join(damaged_programs.damage(rng, sources))
    options = ["--opencl=0", "--c++", "--march=x86-64", "--exceptions", "--rtti", "--il"]
    if seed % 4 == 2:
        generator = here / f"random_{rng.choice(['classes', 'overloads', 'templates'])}.py"
        return options, subprocess.run([sys.executable, generator, str(seed)], capture_output=True, text=True).stdout
    if seed % 4 == 3:
        options += ["--with", str(here.parent / "run/cplusplus" / rng.choice(["inheritance.cl", "templates.cl"]))]
    return options, "\n".join(random_programs.Program(seed, rng.choice(["plain", "exceptions"])).lines)


def main():
    first, last = map(int, sys.argv[2].split("-"))
    sources = damaged_programs.programs([*here.glob("*_test.cpp"), *(here.parent / "run/cplusplus").glob("*.cl")])
    failed = False
    for seed in range(first, last + 1):
        rng = random.Random(seed)
        options, text = program(seed, rng, sources)
        trace = rng.choice(["--db_ocl=3", "--db_ocl=6", "--db_ocl=" + ",".join("-" + flag for flag in FLAGS)])
        with tempfile.NamedTemporaryFile("w", suffix=".cl") as file:
            file.write(text)
            file.flush()
            usual = outcome(["--no_warnings", *options], file.name)
            traced = outcome(["--no_warnings", trace, *options], file.name)
        if traced != usual or traced[0] not in (0, 2, 4):
            failed = True
            print(f"program {seed}, {' '.join(options)} {trace[:12]}: {usual[0]} and {traced[0]}")
    sys.exit(failed)


main()
