#!/usr/bin/env python3
"""Calls the built-in functions of every version of OpenCL C, from source, by way of SPIR and without the front end's
table of them, for the host and a GPU. Whatever the front end declares must be defined:

    defined.py FE BINARIES [N]      every Nth overload of each function; else one for each number of arguments"""
import os
import pathlib
import re
import subprocess
import sys
import tempfile

SOURCES = pathlib.Path(__file__).resolve().parent.parent.parent / "frontend/opencl"
EXTENSIONS = [name for name in re.findall(r"^FE_EXTENSION\((\w+)", (SOURCES / "extensions.def").read_text(), flags=re.M)
              if name not in ("all", "cl_zor_semaphore")]                   # no device has semaphores
HOST = sys.argv[4] if len(sys.argv) > 4 else "x86-64"  # x86: what a library of 32 bits calls it
TARGETS = [(HOST, "Generic", HOST, ["1.0", "1.1", "1.2", "2.0"]), ("zoril", "Pellow", "gpu", ["1.0", "1.1", "1.2"])]
LEFT_OUT = ("__zor_get_region_mem_addr", "__zor_get_local_mem_addr", "as_")    # the front end's own
HEAD = "".join(f"#pragma OPENCL EXTENSION {name} : enable\n" for name in EXTENSIONS)
GPUS_LACK = re.compile("memory_order|counter64|atomic_(init|load|store|exchange|fetch|compare|flag)")
HOSTS_LACK = re.compile("counter")
AT_ONCE = 40
WAYS = {"": ("", {}), " through SPIR": ("", {"ZOR_OPENCL_SPIR": "1"}), " without table": (" -Wf,--no_table_builtin", {})}


def call(line, number):
    """A kernel that calls the function."""
    name, _, signature = line.split(" ", 2)
    result, parameters = re.match(r"(.*?) \((.*)\)$", signature).groups()
    own, variables, arguments = [], [], []
    for i, parameter in enumerate([] if parameters == "void" else parameters.split(", ")):
        pointer = re.match(r"(.*?)(\w+) \*$", parameter)
        space = pointer and re.search(r"__(\w+)", pointer[1])
        if "pipe" in name and i == 0:
            own.append(f"{'write' if 'write' in name else 'read'}_only pipe {pointer[2]} p{i}")
        elif "image" in parameter:
            own.append(f"{'write' if name.startswith('write') else 'read'}_only {parameter} p{i}")
        elif space and space[1] in ("global", "local", "constant"):
            own.append(f"{space[1]} {pointer[2]} *p{i}")
        elif space:
            variables.append(f"region {pointer[2]} p{i}[1];")
        elif pointer:
            variables.append(f"ulong16 v{i}; {pointer[2]} *p{i} = ({pointer[2]} *)&v{i};")
        elif parameter.startswith("counter"):
            own.append(f"{parameter} p{i}")
        elif parameter == "...":
            continue
        elif parameter in ("sampler_t", "cl_mem_fence_flags", "memory_order", "memory_scope"):
            variables.append(f"const {parameter} p{i} = ({parameter})0;")
        elif parameter in ("event_t", "reserve_id_t"):
            variables.append(f"{parameter} p{i} = 0;")
        else:
            variables.append(f"{parameter} p{i} = ({parameter})(*o & 1);")
        arguments.append(f"p{i}")
    called = f"{name}({', '.join(arguments)});"
    return (f"kernel void k{number}({', '.join([f'global int *o', *own])}) {{ {' '.join(variables)} "
            f"{'' if result == 'void' else f'{result} r = '}{called} }}")


def chosen(lines, step):
    if step:
        return lines[::step]
    kinds = {}
    for line in lines:
        kinds.setdefault((line.split(" ")[0], line.count(",")), line)
    return list(kinds.values())


class Check:
    def __init__(self, tool, target, version, way, folder):
        option, environment = WAYS[way]
        self.command = [*tool, "compile", *target]
        self.options = f"-cl-std=CL{version} " + " ".join(f"-D{e}=1" for e in EXTENSIONS) + option
        self.environment = {**os.environ, **environment}
        self.folder = folder
        self.missing = []

    def logs(self, groups):
        paths = [self.folder / f"{i}.cl" for i in range(len(groups))]
        for path, group in zip(paths, groups):
            path.with_suffix(".cl.elf").unlink(missing_ok=True)
            path.write_text(HEAD + "\n".join(call(line, i) for i, line in enumerate(group)) + "\n")
        subprocess.run(self.command + [word for path in paths for word in (self.options, str(path))],
                       env=self.environment, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        return [(path.with_suffix(".cl.elf").exists(), path.with_suffix(".cl.log").read_text()) for path in paths]

    def run(self, groups):
        """Notes what is missing, and what doesn't compile alone."""
        halves = []
        for group, (compiles, log) in zip(groups, self.logs(groups)):
            if compiles and "but not defined" not in log:
                continue
            if len(group) == 1:
                self.missing.append((group[0], next((l for l in log.splitlines() if "rror" in l or "not defined" in l), log)))
            else:
                halves += [group[:len(group) // 2], group[len(group) // 2:]]
        if halves:
            self.run(halves)


def main():
    fe, tool, step = sys.argv[1].split(), sys.argv[2].split(), int(sys.argv[3]) if len(sys.argv) > 3 else 0
    wrong = count = 0
    with tempfile.TemporaryDirectory() as directory:
        folder = pathlib.Path(directory)
        (folder / "extensions.h").write_text(HEAD)
        for *target, processor, versions in TARGETS:
            for version in versions:
                listed = subprocess.run([*fe, "--builtins", f"--opencl={version}", f"--march={processor}", "-w",
                                         f"--preinclude={folder}/extensions.h", *[f"-D{e}=1" for e in EXTENSIONS]],
                                        stdout=subprocess.PIPE, text=True, check=True).stdout.splitlines()
                listed = [line for line in listed if not (GPUS_LACK if processor == "gpu" else HOSTS_LACK).search(line)]
                lines = chosen([line for line in dict.fromkeys(listed) if not line.startswith(LEFT_OUT) and
                                not (version == "1.0" and re.search(r"[a-z]3\b", line))], step)
                for way in WAYS:
                    check = Check(tool, target, version, way, folder)
                    check.run([lines[i:i + AT_ONCE] for i in range(0, len(lines), AT_ONCE)])
                    count += len(lines)
                    wrong += len(check.missing)
                    for line, problem in check.missing:
                        print(f"{version} {processor}{way}: {line}\n    {problem}")
    print(f"{count - wrong} of {count} calls are right")
    sys.exit(wrong > 0)


if __name__ == "__main__":
    main()
