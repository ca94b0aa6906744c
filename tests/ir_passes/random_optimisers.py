#!/usr/bin/env python3
"""Random programs as other compilers may hand them over: clang's SPIR behind any of LLVM's passes, in any order. Hosts and
GPUs must get from it what clang gets:

    random_optimisers.py BUILD/run x86-64 1-100         those that differ stay in /tmp
"""
import pathlib
import random
import re
import subprocess
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parent.parent / "translator"))
import random_programs  # noqa: E402
from random_programs import generators  # noqa: E402

HOSTS = {"x86": "spir", "x86-64": "spir64"}
LEVELS = ["-O0", "-O1 -g", "-O2", "-O3", "-Oz", "-O2 -fno-inline", "-O2 -Xclang -disable-llvm-passes"]
OF_FUNCTIONS = """sroa early-cse gvn newgvn gvn-hoist gvn-sink jump-threading correlated-propagation simplifycfg instcombine
reassociate nary-reassociate sccp adce bdce dse memcpyopt mergeicmps mldst-motion mem2reg reg2mem lowerswitch scalarizer
consthoist constraint-elimination separate-const-offset-from-gep slsr slp-vectorizer loop-vectorize vector-combine
load-store-vectorizer loop-unroll loop-distribute loop-fusion tailcallelim flattencfg speculative-execution sink
loop-mssa(licm) loop(indvars) loop(loop-rotate) loop(loop-idiom) loop(simple-loop-unswitch<nontrivial>) loop(loop-reduce)
loop(loop-interchange) lowerswitch,loop-simplify,fix-irreducible,unify-loop-exits,structurizecfg""".split()
OF_MODULES = ["mergefunc", "hotcoldsplit", "partial-inliner", "cgscc(argpromotion)", "deadargelim", "ipsccp", "iroutliner",
              "cgscc(inline)", "globalopt", "function(loop-simplify),loop-extract"]
OPTIONS = ["-force-vector-width=4", "-unroll-count=3", "-slp-threshold=-5", "-hotcoldsplit-threshold=-1"]


def differences(run, host, seed):
    choices = random.Random(seed)
    inputs = choices.choices([0, 1, -1, 7, -123456789, 2**31 - 1], k=4)
    target = choices.choice(list(HOSTS.values()))
    passes = ",".join(choices.choice(OF_MODULES) if choices.random() < 0.2 else f"function({choices.choice(OF_FUNCTIONS)})"
                      for _ in range(choices.randrange(1, 20)))
    runs = [["-t", choices.choice(generators.GPUS), *["-w"] * (target == "spir64"),
             "-o", choices.choice(generators.GPU_LEVELS) + " -w"]]
    if target == HOSTS[host]:
        runs.append(["-o", choices.choice(["-O0", "-O1", "-O2", "-O3"])])
    with tempfile.TemporaryDirectory() as directory:
        scratch = pathlib.Path(directory)
        source, module, plain = scratch / "program.cl", scratch / "program.ll", scratch / "plain.ll"
        source.write_text(random_programs.Program(seed, divides_floats=False).text())
        expected = random_programs.clangs_result(source, inputs)
        subprocess.run(["clang-14", *random_programs.OPENCL, "-w", *choices.choice(LEVELS).split(), "-ffp-contract=off",
                        "-target", target, "-S", "-emit-llvm", "-o", module, source], check=True)
        # For a processor, vectors are worth their while.
        done = random_programs.run_limited(["opt-14", "-S", "-mtriple=x86_64", f"-passes={passes}", *choices.sample(OPTIONS, 2),
                                            module])
        module.write_text(re.sub(r"(?m)^target triple.*", f'target triple = "{target}"', done.stdout))
        plain.write_text(re.sub(r"(?m)^target .*|\b(spir_func|spir_kernel|dso_local) ", "", done.stdout))
        if done.returncode or random_programs.clangs_result(plain, inputs, ["-x", "ir"]) != expected:
            return []                                        # LLVM's own fault

        def message(options):
            done = random_programs.run_limited([*run.split(), *options, module, f"u64[{random_programs.OUTPUTS}]:0",
                                                "i32[]:" + ",".join(map(str, inputs))])
            if done.stdout.split("\n")[0] == expected:
                return []
            kept = pathlib.Path(tempfile.gettempdir()) / f"random-optimisers-{seed}.ll"
            kept.write_text(module.read_text())
            return [f"seed {seed}, {passes}, {' '.join(options)}: {kept} gives other results\n{done.stderr[-1000:]}"]

        return sum(map(message, runs), [])


if __name__ == "__main__":
    generators.main(differences)
