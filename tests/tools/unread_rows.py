#!/usr/bin/env python3
"""Rows of tables that nobody reads: whoever gives such an option waits for nothing, and no program has such an opcode.

A row that has no effect says so in its table, and then has no field that anybody could read.
"""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parents[2]

# Of each table: its rows, and what stands in front of a row's name where others read it. An assignment reads nothing.
TABLES = [
    ("common/options.def", r"^VTC_OPTION\((\w+)", r"(?:\b(?:v|values)\.|\bOption(?:Values)?::)"),
    ("common/llvm_compile_options.h", r"^  [^/\n(]*?\b(\w+)(?: = [^;\n]*)?;", r"(?:\.|->)"),
    ("frontend/base/settings.h", r"^  [^/\n(]*?\b(\w+)(?: = [^;\n]*)?;", r"(?:\b(?:opt|settings)\.|&settings::)"),
    ("frontend/diagnostics/messages.def", r"^FE_MESSAGE\(\d+, *(\w+?)(?:_needs_cplusplus)?, +\w+, +\"[^\"]",
     r"\b(?:msg_|NEEDS_CPLUSPLUS\()"),                   # a message that nobody reports is an FE_UNHEARD row
    ("sc/core/switches.def", r"^SC_SWITCH\( *\d+, (\w+)", r"\bSwitch::"),
    ("sc/core/opcodes.def", r"^SC_OPCODE\( *\d+, (\w+),.*?\), +\d+, +\d+, none,", r"\b"),   # no hardware has these
]


def main():
    texts = {}
    for folder in root.iterdir():
        if (folder / "CMakeLists.txt").exists() and folder.name not in ("tests", "bench", "examples"):
            for file in folder.rglob("*"):
                if file.suffix in (".cpp", ".h", ".def"):
                    texts[str(file.relative_to(root))] = re.sub(r"//.*", "", file.read_text())
    # Steps of IL instructions ask for a switch by its number.
    names = dict(re.findall(r"^SC_SWITCH\( *(\d+), (\w+)", texts["sc/core/switches.def"], re.M))
    steps = "sc/decode/steps.def"
    texts[steps] = re.sub(r"\bif switch (\d+)", lambda asked: "Switch::" + names[asked[1]], texts[steps])
    found = False
    for table, rows, reads in TABLES:
        others = "\n".join(text for name, text in texts.items() if name != table)
        read = set(re.findall(reads + r"(\w+)\b(?!\s*=[^=])", others))
        for name in re.findall(rows, texts[table], re.M):
            if name not in read:
                found = True
                print(f"{table}: nobody reads {name}")
    sys.exit(found)


main()
