#!/usr/bin/env python3
"""Random programs, made LLVM IR by clang, give the same results at all levels, after each pass alone, and as the GPU
pipeline leaves them:

    random_programs.py BUILD/run BUILD/opt 1-100         those that differ stay in /tmp
"""
import pathlib
import random
import re
import subprocess
import sys
import tempfile

TESTS = pathlib.Path(__file__).resolve().parent.parent
sys.path.insert(0, str(TESTS / "translator"))
import random_programs  # noqa: E402
from random_programs import generators  # noqa: E402

PASSES = ["zor-prepare-calls", "zor-remove-noalias", "zorfunctionlinkage", "directcall", "inline-all", "dbgmove",
          "zorpeephole", "simplifylib", "usenative", "zormemcombine", "sroa,zormemcombine", "sroa,share-addresses",
          "sroa,vector-coarsen", "zorkernelperfhint"]


def without_target(text):
    return re.sub(r"(?m)^target .*\n", "", text)


def differences(run, opt, seed):
    inputs = random.Random(seed).choices([0, 1, -1, 7, -123456789, 2**31 - 1], k=4)
    with tempfile.TemporaryDirectory() as directory:
        scratch = pathlib.Path(directory)
        source, module = scratch / "program.cl", scratch / "program.ll"
        source.write_text(random_programs.Program(seed).text())
        expected = random_programs.clangs_result(source, inputs)
        subprocess.run(["clang-14", *random_programs.OPENCL, "-w", "-O2", "-Xclang", "-disable-llvm-passes", "-ffp-contract=off",
                        "--target=x86_64-linux-gnu", "-S", "-emit-llvm", "-o", module, source], check=True)
        module.write_text(without_target(module.read_text()))

        def check(what, level, options=None):
            program = module
            if options:
                program = scratch / "optimised.ll"
                done = subprocess.run([*opt.split(), *options, module], capture_output=True, text=True)
                program.write_text(without_target(done.stdout))
            done = subprocess.run([*run.split(), "-k", "k", "-o", level, program, f"u64[{random_programs.OUTPUTS}]:0",
                                   "i32[]:" + ",".join(map(str, inputs))], capture_output=True, text=True)
            if done.stdout.split("\n")[0] == expected:
                return []
            kept = pathlib.Path(tempfile.gettempdir()) / f"random-program-{seed}.ll"
            kept.write_text(module.read_text())
            return [f"seed {seed}, {what}: {kept} gives other results\n{done.stderr[-1000:]}"]

        messages = [check(f"-O{level}", f"-O{level}") for level in range(6)]
        messages += [check(f"after {name}", "-O0", ["-o", "-Wb,-memcombine-max-vec-gen=16", "-p", name])
                     for name in PASSES]
        exact = "-fdiv2fmul=0"          # x / 1.5 stays a quotient
        messages += [check(f"GPU pipeline {level}", "-O0", ["-t", "Deverel", "-o", f"{level} {exact}"])
                     for level in ("-O0", "-O1", "-O3")]
        return sum(messages, [])


if __name__ == "__main__":
    generators.main(differences)
