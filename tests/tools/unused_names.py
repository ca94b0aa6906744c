#!/usr/bin/env python3
"""Functions and members that nothing in the library uses: what their headers promise doesn't happen.

Such a name stands only where it is declared and defined. What has a namesake that is used isn't found, nor functions
that call each other. Those the linker finds: `unused_names.py FOLDER` builds the library in FOLDER, which takes some
minutes, and names what no export reaches. What tests and their tools need in the library stands in KEPT, with the
reason: files or names.
"""
import os
import pathlib
import re
import subprocess
import sys

root = pathlib.Path(__file__).resolve().parents[2]

KEPT = {
    r"sc/isa_asm/.*": "the assembler language: tests write programs in it, and read listings back",
    r"sc/(core|oldir)/text": "graphs as text, for tests of steps",
    r"sc/core/dbg_map": "listings of build/run and build/draw name the IL's registers",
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
    r"spir/(passes|name_translator|x86_adapter)": "build/opt runs single passes",
    r"deallocate|Visit\w+": "containers of the standard library, and classes of instructions, call it",
    r"BarrierDetect|ByteStore|printNumber": "what LLVM makes of the target's tables names it",
}

# Whole files, and what has namesakes: only the linker finds these.
KEPT_BY_LINKER = {
    r"frontend/c_text/.*|compare_positions": "build/fe --c-text prints programs as C text",
    r"frontend/il/display": "build/fe --il prints programs",
    r"ir_passes/vector_coarsening|(SPIR|OpenCLIR)(Loader|Verifier|Transform)|runOnModule|getPassName|"
    r"getAnalysisUsage|initialize\w+PassOnce": "build/opt runs single passes",
    r"translator/type_reflection": "build/ir --types prints the table of types",
    r"CreateObjectDescriptor|FindStepIn|Find": "graphs as text",
    r"dump": "tests see by it what a parser has read",
    r"addendOf": "a library of 32 bits",
}


def is_kept(files, name, kept):
    stems = [pathlib.Path(file).with_suffix("").as_posix() for file in files]
    return any(re.fullmatch(row, text) for row in kept for text in (*stems, name))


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
            yield (next(file for file, *_ in found if file.endswith(".h")),), name


def names_without_a_way_from_the_exports(build):
    """Each function in a section of its own, as the source has it: an inlined one would seem unused. The linker doesn't
    say in which folder a file lies: all of that name are given."""
    def files(folder, stem):
        return tuple(sorted(str(file.relative_to(root)) for file in folder.rglob(stem + ".cpp")))

    sections = "-ffunction-sections -fdata-sections"
    subprocess.run(["cmake", "-S", root, "-B", build, "-G", "Ninja", f"-DCMAKE_CXX_FLAGS={sections}",
                    "-DCMAKE_SHARED_LINKER_FLAGS=-Wl,--gc-sections,--print-gc-sections"],
                   stdout=subprocess.DEVNULL, check=True)
    rules = build / "build.ninja"
    rules.write_text(rules.read_text().replace(" -O2 ", " -O0 "))
    (build / "libvtc.so").unlink(missing_ok=True)
    linked = subprocess.run(["ninja", "-C", build, "vtc"], capture_output=True, text=True, check=True).stdout
    left = re.findall(r"removing unused section '\.text\.(\w+)(?:\[\w+\])?' in file "
                      r"'(\w+)/lib\w+\.a\((\w+)\.cpp\.o\)'", linked)
    symbols = subprocess.check_output(["nm", build / "libvtc.so"], text=True)
    reached = {line.split()[-1] for line in symbols.splitlines()}
    left = sorted({entry for entry in left if entry[0] not in reached})
    texts = subprocess.run(["c++filt", "-p"], input="\n".join(name for name, *_ in left), capture_output=True,
                           text=True).stdout.splitlines()
    for (_, folder, stem), text in zip(left, texts):
        if not re.search(r"\b(std|llvm|__gnu_cxx)::|\{lambda|~", text):
            yield files(root / folder, stem), re.sub(r"\[abi:\w+\]|<.*>", "", text).split("::")[-1]
    # What nothing links at all isn't in that list.
    for archive in build.glob("*/lib*.a"):
        for member in subprocess.check_output(["ar", "t", archive], text=True).split():
            if f"{archive.name}({member})" not in linked:
                yield files(root / archive.parent.name, member[:-len(".cpp.o")]), "anything in it"


def main():
    if sys.argv[1:]:
        names, kept = names_without_a_way_from_the_exports(pathlib.Path(sys.argv[1])), {**KEPT, **KEPT_BY_LINKER}
    else:
        names, kept = names_that_stand_alone(), KEPT
    found = sorted({(files, name) for files, name in names if not is_kept(files, name, kept)})
    for files, name in found:
        print(f"{' or '.join(files)}: nothing uses {name}")
    sys.exit(bool(found))


main()
