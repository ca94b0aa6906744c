#!/usr/bin/env python3
"""Random C programs as C text: clang and gcc make programs of it that print the same checksum as the source does.

    random_c.py build/fe x86-64 1-200         x86: 32-bit programs. Those that differ stay in /tmp
"""
import os
import pathlib
import shutil
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

HEADERS = "/usr/include/csmith"
OWN_HEADERS = pathlib.Path(__file__).resolve().parents[2] / "include"
# What clang's and glibc's headers write for GNU's compilers alone.
WITHOUT_GNU = ["-U__GNUC__", "-D__attribute__(x)=", "-D__asm__(x)=", "-D__extension__=", "-D__inline=inline",
               "-D__restrict=", "-D__signed__=signed", "-D__builtin_va_list=char*"]
COMPILERS = ["clang-14", "gcc"]


def run(command, seconds=60, folder=None):
    return limited.run(command, seconds, cwd=folder)


def difference(fe, host, seed, scratch):
    """Nothing when all agree."""
    bits = ["-m32"] if host == "x86" else []
    emulator = os.environ.get("EMULATOR", "").split()
    source, plain, text, program = (scratch / f"{seed}{end}" for end in (".c", ".i", ".text.c", ""))
    generator = ["csmith", "--seed", str(seed), "--bitfields", "--packed-struct"]
    source.write_text(run(generator, folder=scratch).stdout)             # it leaves a file where it runs
    built = run(["clang-14", *bits, "-w", "-fwrapv", f"-I{HEADERS}", str(source), "-o", str(program)])
    if built.returncode:
        return f"seed {seed}: no program of C: {built.stderr[:500]}"
    expected = run([*emulator, str(program)], 5)
    if expected.returncode == limited.HANGS:
        return None                    # some never end
    expected = expected.stdout
    run(["clang-14", *bits, "-E", "-P", *WITHOUT_GNU, f"-I{HEADERS}", str(source), "-o", str(plain)])
    done = run([*fe.split(), "--no_warnings", "--opencl=0", f"--march={host}", "--c-text", "-o", str(text), str(plain)])
    if done.returncode:
        return f"seed {seed}: the front end ends with {done.returncode}: {(done.stdout + done.stderr)[:500]}"
    for compiler in COMPILERS:
        built = run([compiler, *bits, "-w", "-O1", "-fms-extensions", "-fwrapv", f"-I{OWN_HEADERS}", str(text), "-o",
                     str(program)])
        if built.returncode:
            return f"seed {seed}: {compiler} refuses the text: {built.stderr[:500]}"
        found = run([*emulator, str(program)]).stdout
        if found != expected:
            return f"seed {seed}, {compiler}: {found.strip()}, expected {expected.strip()}"
    return None


def differences(fe, host, seed):
    with tempfile.TemporaryDirectory() as scratch:
        message = difference(fe, host, seed, pathlib.Path(scratch))
        return [f"{message} {shutil.copy(f'{scratch}/{seed}.i', f'/tmp/random_c_{seed}.i')}"] if message else []


if __name__ == "__main__":
    generators.main(differences)
