#!/usr/bin/env python3
"""Functions and members that nothing in the library uses: what their headers promise doesn't happen.

Such a name stands only where it is declared and defined. What has a namesake that is used isn't found. What tests and
their tools need in the library stands in KEPT, with the reason: files or names.
"""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parents[2]

KEPT = {
    r"sc/isa_asm/.*": "the assembler language: tests write programs in it, and read listings back",
    r"sc/(core|oldir)/text": "graphs as text, for tests of steps",
    r"FindStep|FindIrOpcode|SCOpcodeTable::Find": "names that tests and texts give",
    r"CompileGroup": "build/draw compiles the stages of a drawing together",
    r"SetRounding": "the tests' executor computes as the chip is set",
    r"(Is|Set)Switch(Enabled)?": "tests turn on single switches",
    r"IsOperandUniform|SetChunkSize|bucketCount|variableCount": "tests judge a result by it",
    r"sc/interface/(records|export_table)|binary/kernel_metadata_record": "clients and stored programs need the place",
    r"list_opencl_builtins": "build/fe --builtins",
    r"c_gen_back_end|emit_kind_output_file|token_cache_text": "tests of the front end see its outcome by it",
    r"make_assignment_statement|unnamed_field_symbol_header": "tests of the front end write programs with it",
    r"db_\w+": "for who looks at a record in a debugger",
    r"spir/(passes|name_translator|x86_adapter)|initializeOpenCLPasses": "build/opt runs single passes",
    r"deallocate|Visit\w+": "containers of the standard library, and classes of instructions, call it",
    r"BarrierDetect|ByteStore|printNumber": "what LLVM makes of the target's tables names it",
}


def is_kept(file, name):
    return any(re.fullmatch(kept, pathlib.Path(file).with_suffix("").as_posix()) or re.fullmatch(kept, name)
               for kept in KEPT)


# What stands in front of a name that is declared or defined: a type; for a member, also others of the same type.
TYPE = (r"^\s*(?!.*\b(return|else|case|using|typedef|enum|class|struct|goto|throw|delete|new)\b)"
        r"\w[\w:<>,*& ]*(?<![,: ])[ *&]+")
FUNCTION = TYPE + r"(\w+(<\w+>)?::)*$"
MEMBER = TYPE + r"(\w+( = [\w.:\-]+|\[\w+\]( = \{\})?)?, )*$"


def names_that_stand_alone():
    texts = {}
    for folder in root.iterdir():
        if (folder / "CMakeLists.txt").exists() and folder.name not in ("tests", "bench", "examples", "builtins"):
            for file in folder.rglob("*"):
                if file.suffix in (".cpp", ".h", ".def", ".td", ".txt", ".py") and file.name != "CMakeLists.txt":
                    texts[str(file.relative_to(root))] = re.sub(r'//.*|"(\\.|[^"\n\\])*"', '""', file.read_text())
    places = {}
    for file, text in texts.items():
        for word in re.finditer(r"[A-Za-z_]\w+", text):
            places.setdefault(word[0], []).append((file, text, word))
    for name, found in places.items():
        if len(found) > 4 or not any(file.endswith(".h") for file, *_ in found) or \
                not all(file.endswith((".h", ".cpp")) for file, *_ in found):
            continue
        for file, text, word in found:
            before = text[text.rfind("\n", 0, word.start()) + 1:word.start()]
            behind = re.match(r"[^;{]*[;{]?", text[word.end():])[0]
            is_function = behind.startswith("(") and re.search(FUNCTION, before)
            is_member = re.match(r"(\[\w+\])?( = [^;]*|\{\}| : \d+)?[;,]", behind) and re.search(MEMBER, before)
            if "override" in behind or not (is_function or (is_member and file.endswith(".h"))):
                break
        else:
            yield next(file for file, *_ in found if file.endswith(".h")), name


def main():
    found = sorted((file, name) for file, name in names_that_stand_alone()
                   if not is_kept(file, name))
    for file, name in found:
        print(f"{file}: nothing uses {name}")
    sys.exit(bool(found))


main()
