#!/usr/bin/env python3
"""wrong_rules.py SC-FOLDER: mistakes in peephole rules stop the build, with their line and a plain message."""
import pathlib
import subprocess
import sys
import tempfile

sc = pathlib.Path(sys.argv[1]).resolve()

# Lines of a rule, and what the last one is told; nothing: they are right.
CASES = [
    ("s0 = V_ADD_U32(a, b)\nt0>s0 = V_SUB_U32(a, b)", ""),
    ("s0 = V_ADD_U32(a)", "too few operands: V_ADD_U32 reads 2, not 1"),
    ("s0 = V_ADD_U32(a, b)\nt0>s0 = V_MOV_B32|V_NOT_B32(a, b)", "too many operands: V_MOV_B32 reads 1, not 2"),
    ("s0 = V_MAD_F32|V_MUL_F32(a, b)", "too few operands: V_MAD_F32 reads 3, not 2"),
    ("s0 = V_CNDMASK_B32(a, b)", "too few operands: V_CNDMASK_B32 reads 3, not 2"),
    ("s0 = S_AND_B32(a, b, c)", "too many operands: S_AND_B32 reads 2, not 3"),
    ("s0 = V_MOV_B32(a, b?)\nt0>s0 = V_NOT_B32(a, b)", ""),
    ("s0 = DS_WRITE_B32(a)", "too few operands: DS_WRITE_B32 reads 2, not 1"),
    ("s0 = BUFFER_LOAD_DWORD(a, b, c, d?)\nt0>s0 = BUFFER_LOAD_DWORD(b, a, c, d)", ""),
    ("s0 = V_ADD_U33(a, b)", "there is no opcode V_ADD_U33"),
    ("s0 = V_ADD_U32(a, b)\nt0>s0 = V_SUB_U32(a, c)", "c isn't in the sources"),
]

with tempfile.TemporaryDirectory() as folder:
    own = pathlib.Path(folder)
    for part in sc.iterdir():
        if part.name != "peephole":
            (own / part.name).symlink_to(part)
    (own / "peephole").mkdir()
    rules = own / "peephole/rules.txt"
    for text, message in CASES:
        lines = ["rule Tried", *text.split("\n")]
        rules.write_text("\n  ".join(lines) + "\n")
        done = subprocess.run([sys.executable, sc / "peephole/compile_rules.py", own, own / "out.cpp"],
                              capture_output=True, text=True)
        expected = f"{rules}:{len(lines)}: {message}\n" if message else ""
        if done.stderr != expected or bool(done.returncode) != bool(message):
            sys.exit(f"{text}\n{done.stderr}instead of\n{expected}")
