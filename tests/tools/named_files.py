#!/usr/bin/env python3
"""Files and folders that a document or a comment names, and that don't exist: nobody finds what moved.

The end of a path is enough. Names of one letter, or with capitals in them as NAME.cpp has, are examples. And a step of
the shader compiler is in a file of its name, or its line in passes.h names the file.
"""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parents[2]
SOURCES = {".cpp", ".h", ".c", ".def", ".td", ".txt", ".py", ".cmake", ".inc", ".cl"}
FILE = re.compile(r"(?<![\w./<\"%*-])((?:\w[\w-]*/)*\w[\w-]*\.(?:cpp|h|c|cl|def|td|txt|py|cmake|inc|md))(?![\w.(-])")
EXAMPLE = re.compile(r"(.*/)?(\w*[A-Z]{4}\w*|\w)\.\w+")


def main():
    files = [file.relative_to(root) for top in root.iterdir() if not top.name.startswith((".", "build"))
             for file in ([top] if top.is_file() else top.rglob("*")) if file.is_file()]
    ends = {"/".join(file.parts[i:]) for file in files for i in range(len(file.parts))}
    folders = {"/".join(file.parts[i:end]) for file in files for end in range(1, len(file.parts)) for i in range(end)}
    found = False
    for file in files:
        text = (root / file).read_text(errors="replace") if file.suffix in SOURCES | {".md"} else ""
        if file.suffix == ".md":
            names = re.findall(r"`([\w./-]+\.(?!so)[a-z]+|[\w./-]+/)`", text)
        elif file.parts[0] != "tests" or file.name == "CMakeLists.txt":
            names = FILE.findall("\n".join(re.findall(r"(?://|^#(?! *(?:include|define|embed))|^ \*).*", text, re.M)))
        else:
            names = []
        for name in names:
            if name.rstrip("/") not in (folders if name.endswith("/") else ends) and not EXAMPLE.fullmatch(name):
                found = True
                print(f"{file} names {name}")
        steps = re.findall(r"^void (\w+)\(Compiler\* compiler\);(.*)", text, re.M) if file.name == "passes.h" else []
        for step, comment in steps:
            own = re.sub(r"(?<=[a-z0-9])(?=[A-Z])", "_", step).lower() + ".cpp"
            if not (root / file.parent / own).exists() and not FILE.search(comment) and ".h" not in comment:
                found = True
                print(f"{file} doesn't tell where {step} is")
    sys.exit(found)


main()
