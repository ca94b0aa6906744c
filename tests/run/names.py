#!/usr/bin/env python3
"""What a program calls its functions, variables and types changes nothing but the names in its machine code:

    names.py BUILD/binaries 1-100 [x86]        x86: what a library of 32 bits calls its host; else x86-64

Where the library decides by a piece of a name, a program may have such a name, too. So the names that a program gives
get such pieces, in front or behind, taken from the library's own sources. The same program with pieces that mean
nothing, but sort alike, must become the same code. Each round has one program with every piece, and some of tests/run
and tests/builtins with a few; it is for the host or a GPU, from source or by way of SPIR. What differs stays in /tmp."""
import bisect
import functools
import os
import pathlib
import random
import re
import subprocess
import sys
import tempfile

TESTS = pathlib.Path(__file__).resolve().parent.parent
FOLDERS = ["api", "common", "gpu_backend", "il_backend", "ir_passes", "spir", "translator"]
ASKS = re.compile(r'(?:starts_?with|ends_?with|contains|consume_front|consume_back|find|starts)\([^()"]*"([^"]+)"', re.I)
HOST = (sys.argv[3:] or ["x86-64"])[0]
TARGETS = [(HOST, "Generic"), ("zoril", "Ilkmar"), (HOST, "Haswell"), ("zoril64", "Deverel")]
OPTIONS = "-w -fno-bin-llvmir -fno-use-jit -Dcl_khr_fp64=1 "
TOKEN = re.compile(r'''//[^\n]*|/\*.*?\*/|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|\w+|.''', re.S)
KINDS = """
constant int constant{0}[2] = {{{0}, 7}};
struct structure{0} {{ int a, b; }};
struct opaque{0};
__attribute__((noinline)) int function{0}(int x) {{ return x * 3 + {0}; }}
kernel void kernel{0}(global struct structure{0}* s, global struct opaque{0}* t, global int* o) {{
  local int array{0}[4];
  array{0}[o[1] & 3] = o[2];
  barrier(CLK_LOCAL_MEM_FENCE);
  o[0] = function{0}(s->b) + constant{0}[o[3] & 1] + array{0}[o[4] & 3] + (t == 0);
}}"""

# SPIR as clang makes it, with names for overloaded functions: "_Z5powerff".
FUNCTIONS = """
define spir_func float @unary{0}(float %x) noinline {{
  %1 = fadd float %x, 1.0
  ret float %1
}}
define spir_func float @binary{0}(float %x, float %y) noinline {{
  %1 = fsub float %x, %y
  ret float %1
}}"""
CALLS = """
  %a{0} = call spir_func float @unary{0}(float 0.0)
  %b{0} = call spir_func float @binary{0}(float %a{0}, float 2.0)
  store volatile float %b{0}, float addrspace(1)* %o"""
CALLER = """target triple = "spir64-unknown-unknown"
{0}
define spir_kernel void @k(float addrspace(1)* %o) {{{1}
  ret void
}}
!opencl.kernels = !{{!0}}
!0 = !{{void (float addrspace(1)*)* @k, !1, !2, !3, !4, !5}}
!1 = !{{!"kernel_arg_addr_space", i32 1}}
!2 = !{{!"kernel_arg_access_qual", !"none"}}
!3 = !{{!"kernel_arg_type", !"float*"}}
!4 = !{{!"kernel_arg_base_type", !"float*"}}
!5 = !{{!"kernel_arg_type_qual", !""}}
"""


def pieces():
    """What the library looks for in names, and the built-in functions."""
    asked = set()
    for folder in FOLDERS:
        for file in sorted((TESTS.parent / folder).rglob("*.*")):
            if file.suffix in (".cpp", ".h"):
                for text in ASKS.findall(file.read_text()):
                    asked.update(re.findall(r"\w*[a-zA-Z]\w+", text))
    functions = re.findall(r"^LIB_FUNC\((\w+)", (TESTS.parent / "ir_passes/lib_func.def").read_text(), flags=re.M)
    return sorted(asked), sorted(functions)


class Names:
    """Two new names for each old one: with a piece that may mean something, and with one that can't. They sort alike, and
    end alike with what keeps its name: an object file has the text of "s" at the end of "bits"."""

    def __init__(self, known, kept=()):
        self.known, self.kept, self.strange, self.plain = known, kept, {}, {}
        self.sorted = [], []

    def meaningless(self, piece):
        """Pieces that differ in a letter, those that sort nearest first."""
        for at in reversed(range(len(piece))):
            for step in (1, -1, 2, -2):
                other = piece[:at] + chr(ord(piece[at]) + step) + piece[at + 1:]
                if other[at].isalnum() and piece[at].isalnum() and not any(k in other and k not in piece for k in self.known):
                    yield other

    def add(self, name, piece, is_in_front, link="", is_all=False):
        for other in self.meaningless(piece):
            pair = [p if is_all else p + link + name if is_in_front else name + link + p for p in (piece, other)]
            places = [bisect.bisect(known, new) for known, new in zip(self.sorted, pair)]
            # Nor does a program of its own call something "roundf": that is the C library's.
            is_own = is_all or re.sub("[fl]$", "", pair[0]) not in self.known
            if any(pair[0].endswith(kept) != pair[1].endswith(kept) for kept in self.kept):
                continue
            if places[0] == places[1] and all(re.match("_?[a-z]", new) for new in pair) and is_own:
                self.strange[name], self.plain[name] = pair
                for known, new in zip(self.sorted, pair):
                    bisect.insort(known, new)
                return True
        return False

    def plain_code(self, code):
        plain = {new.encode(): new.encode() for new in self.plain.values()}
        plain.update({self.strange[name].encode(): self.plain[name].encode() for name in self.strange})
        # Types that only an instance computes stand in a template's name as their text, without underscores.
        plain.update({old.replace(b"_", b"_5f"): new.replace(b"_", b"_5f") for old, new in plain.items()})
        spelled = re.compile(b"|".join(sorted(plain, key=len, reverse=True)) or b"$^")
        word = functools.lru_cache(None)(lambda text: spelled.sub(lambda match: plain[match[0]], text))
        code = re.sub(rb"_0__[0-9a-f]{8}", b"unit", code)      # a source is called after its first function
        return re.sub(rb"\w+", lambda match: word(match[0]), code)


class Program:
    def __init__(self, name, text):
        runs = re.findall(r"RUN:.*%run.*", text)
        quoted = re.search(r"-o (?:'([^']*)'|\"([^\"$]*?)(?: -\w*\$|[\"$])|(-\S+))", runs[0]) if runs else None
        self.name = name
        self.options = OPTIONS + ("".join(t or "" for t in quoted.groups()) if quoted else "")
        self.tokens = TOKEN.findall(re.sub(r"^(//|;) [-A-Z]+:.*\n", "", text, flags=re.M))
        self.names = []

    def read_names(self, listing):
        """Those that the program declares, but for members: vectors have some of their own."""
        members = set(re.findall(r"(?:\.|->)\s*([a-zA-Z_]\w*)", self.text({})))
        declared = {line.split("\t")[1].split("::")[-1] for line in listing.splitlines() if line.split("\t")[2] == "D"}
        self.names = sorted(n for n in declared if re.fullmatch(r"[a-zA-Z]\w*", n) and n not in members and n != "main")

    def text(self, names):
        return "".join(names.get(token, token) for token in self.tokens)


def choose(rng, program, asked, functions):
    names = Names({*asked, *functions}, {t for t in program.tokens if t.isidentifier()} - {*program.names})
    for name in program.names:
        while not names.add(name, rng.choice(rng.choice([asked, functions])), rng.randrange(2), rng.choice(["", "_"])):
            pass
    return names


def with_every_piece(asked):
    """A program in which each piece is in the name of each kind of thing."""
    names, text = Names(asked), ""
    for piece in asked:
        for is_in_front in (0, 1):
            lines = KINDS.format(len(names.strange))
            if all([names.add(kind, piece, is_in_front) for kind in sorted(set(re.findall(r"\b[a-z]+\d+\b", lines)))]):
                text += lines
    return Program("pieces.cl", text), names


def with_every_function(functions):
    """A program whose functions are called much like the built-in ones, or just so."""
    names, text, calls = Names(functions), "", ""
    for i, function in enumerate(functions):
        if names.add(f"unary{i}", function, True) and names.add(f"binary{i}", function, True, is_all=True):
            text += FUNCTIONS.format(i)
            calls += CALLS.format(i)
    for new in names.strange, names.plain:
        for name in new:
            new[name] = f"_Z{len(new[name])}{new[name]}{'f' if name.startswith('unary') else 'ff'}"
    return Program("functions.ll", CALLER.format(text, calls)), names


def compile_all(tool, target, texts, folder, environment, listing=""):
    """The machine code of each program; None: it doesn't compile."""
    folder.mkdir(exist_ok=True)
    command = [*tool, "compile", *target]
    for program, text in texts:
        path = folder / program.name
        path.write_text(text.replace("spir64", "spir") if target[0] in ("zoril", "x86") else text)
        command += [program.options + (f" -Wf,--xref={path}.xref" if listing else ""), str(path)]
    subprocess.run(command, env={**os.environ, **environment}, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    codes = [folder / f"{program.name}.elf" for program, _ in texts]
    return [code.read_bytes() if code.exists() else None for code in codes]


def main():
    tool, (first, last) = sys.argv[1].split(), map(int, sys.argv[2].split("-"))
    asked, functions = pieces()
    programs = [Program(f"{file.parent.name}_{file.name}", file.read_text())
                for folder in ("run", "run/gpu", "run/cplusplus", "builtins", "builtins/programs")
                for file in sorted((TESTS / folder).glob("*.cl"))]
    programs = [program for program in programs if "-g" not in program.options]    # debuggers read names
    wrong = compared = 0
    with tempfile.TemporaryDirectory() as directory:
        folder = pathlib.Path(directory)
        compile_all(tool, TARGETS[0], [(program, program.text({})) for program in programs], folder, {}, "xref")
        for program in programs:
            program.read_names((folder / f"{program.name}.xref").read_text())
        for seed in range(first, last + 1):
            rng = random.Random(seed)
            target, environment = TARGETS[seed % 4], {"ZOR_OPENCL_SPIR": "1"} if (seed + seed // 4) // 2 % 2 else {}
            chosen = [(program, choose(rng, program, asked, functions)) for program in rng.sample(programs, 20)]
            chosen += [with_every_function(functions), with_every_piece(asked)]
            strange = compile_all(tool, target, [(p, p.text(n.strange)) for p, n in chosen], folder / f"{seed}", environment)
            plain = compile_all(tool, target, [(p, p.text(n.plain)) for p, n in chosen], folder / f"{seed}p", environment)
            assert all(plain[-2:]), "these have to compile"
            for (program, names), a, b in zip(chosen, strange, plain):
                compared += b is not None
                if a == b or (a and b and names.plain_code(a) == names.plain_code(b)):
                    continue
                wrong += 1
                kept = pathlib.Path(tempfile.gettempdir()) / f"names-{seed}-{program.name}"
                kept.write_text(program.text(names.strange))
                kept.with_suffix(".plain.cl").write_text(program.text(names.plain))
                print(f"seed {seed}, {' '.join(target)}{' through SPIR' if environment else ''}, {program.options}: {kept} "
                      f"{'differs' if a and b else 'compiles only with other names'}", flush=True)
    print(f"{compared} programs compared, {wrong} differ")
    sys.exit(wrong > 0)


if __name__ == "__main__":
    main()
