#!/usr/bin/env python3
"""programs.py RUN SPIRCC FILE...: programs with a RUN line give the same from source, through SPIR of our own, and from
clang's SPIR. On the host and on GPUs."""
import os
import pathlib
import re
import shlex
import subprocess
import sys
import tempfile

run, spircc, files = sys.argv[1].split(), sys.argv[2], sys.argv[3:]
wrong = 0
for file in files:
    text = re.sub(r"\\\n.*?RUN:", "", pathlib.Path(file).read_text())
    options, arguments = re.search(r"%run (.*?)%s\s+(.*?)(?:\||>|\n)", text).groups()
    options, arguments = shlex.split(options), shlex.split(arguments)

    def result(program, *more, **environment):
        done = subprocess.run([*run, *options, *more, program, *arguments], capture_output=True, text=True,
                              env={**os.environ, **environment})
        return done.stdout + (done.stderr if done.returncode else "")

    with tempfile.TemporaryDirectory() as directory:
        def spir(*options):
            path = f"{directory}/{len(os.listdir(directory))}.ll"
            with open(path, "w") as output:
                subprocess.run([spircc, *options, file], stdout=output, check=True)
            return path

        expected = result(file)
        results = {"own": result(file, ZOR_OPENCL_SPIR="1"), "own on GPUs": result(file, "-t", "gpus", ZOR_OPENCL_SPIR="1"),
                   "clang": result(spir()), "clang's own form": result(spir("--today", "-O2")),
                   "clang's own form on GPUs": result(spir("--today", "-m32", "-Os"), "-t", "gpus"),
                   "clang -O0": result(spir("-O0")),
                   "clang on GPUs": result(spir("-m32"), "-t", "gpus"),
                   "clang on GPUs with 64 bits": result(spir("-m64", "-O0"), "-t", "gpus", "-w")}
        for name, found in results.items():
            if found != expected:
                wrong += 1
                print(f"{file}: {name}\n{found}instead of\n{expected}")
sys.exit(wrong)
