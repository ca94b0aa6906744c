#!/usr/bin/env python3
"""A program's own things may have any name that the library, the compiler or another dialect has for its own:

    own_names.py BUILD/run 1-100 [all]         all: every name in each round; else some of them

The names come from the library's sources, its built-in functions, and what LLVM's code generators call. A program declares
many, each as something else, and uses them. It also does what becomes calls of the library's own functions: that must give
what it gives in a program without such names. Of a program that is wrong, halves are tried until one name is left."""
import os
import pathlib
import random
import re
import subprocess
import sys
import tempfile

ROOT = pathlib.Path(__file__).resolve().parent.parent.parent
FOLDERS = ["api", "common", "frontend", "gpu_backend", "il_backend", "ir_passes", "spir", "translator"]
PER_PROGRAM = 250

# What a name N can be: its declaration, at file scope or in the kernel (behind a |), and what uses it. K is a number of its
# own, A is 0, and each use is worth K. $ makes a name of the program's other things.
KINDS = {
    "static function": ("static int N(int x) { return x + K; }", "N(A)"),
    "function": ("__attribute__((noinline)) int N(int x) { return x + K; }", "N(A)"),
    "function of nothing": ("__attribute__((noinline)) int N(void) { return K; }", "N()"),
    "function of float": ("__attribute__((noinline)) float N(float x) { return x + K; }", "(int)N((float)A)"),
    "function of floats": ("__attribute__((noinline)) float N(float x, float y) { return x - y; }",
                           "(int)N((float)K, (float)A)"),
    "function of vectors": ("__attribute__((noinline)) float4 N(float4 x) { return x + K; }", "(int)N((float4)(A)).w"),
    "function of pointers":
        ("__attribute__((noinline)) int N(int *x, const int *y, size_t n) { return *x + *y - (int)n; }",
         "({ int own_g = K; N(&own_g, &own_a, A); })"),
    "function declared": ("int N(int x, int y); int own_f$(int x) { return N(x, K); } int N(int x, int y) { return x + y; }",
                          "own_f$(A)"),
    "constant": ("constant int N = K;", "N + A"),
    "constants": ("constant int N[2] = {7, K};", "N[A + 1]"),
    "type": ("typedef struct { char c[K]; } N;", "(int)sizeof(N) + A"),
    "structure": ("struct N { int v; }; int own_f$(struct N *s) { return s->v + K; }",
                  "({ struct N s = {A}; own_f$(&s); })"),
    "member": ("struct own_s$ { int a, N; };", "({ struct own_s$ s = {7, K}; s.N + A; })"),
    "enumerator": ("enum { N = K };", "N + A"),
    "parameter": ("int own_f$(int N) { return N + K; }", "own_f$(A)"),
    "macro": ("#define N K", "N + A"),
    "macro of one": ("#define N(x) (x + K)", "N(A)"),
    "variable": ("|int N = A + K;", "N"),
    "local variable": ("|local int N; N = A + K;", "N"),
    "kernel": ("kernel void N(global int *o, global int *r, global int *u, global int *t) { t[9] = K + *o; }",
               "({ N(o, r, u, t); t[9]; })"),
    "label": ("int own_f$(int x) { if (x) goto N; return K; N: return 7; }", "own_f$(A)"),
}
IN_CPLUSPLUS = {
    "namespace": ("namespace N { int f(int x) { return x + K; } }", "N::f(A)"),
    "function in a namespace": ("namespace own_n$ { int N(int x) { return x + K; } }", "own_n$::N(A)"),
    "method": ("struct own_s$ { int v; int N(int x) { return v + x; } };", "({ own_s$ s = {K}; s.N(A); })"),
    "class": ("struct N { int v; N(int x) : v(x) { } int get() { return v; } };", "N(K).get()"),
    "template": ("template <class T> T N(T x, T y, T z, T u, T v) { return x + v; }", "N(A, 1, 2, 3, K)"),
    "overloaded":
        ("struct own_s$ { int v; }; int N(own_s$ s) { return s.v; } int N(own_s$ s, int x) { return s.v + x; }",
         "({ own_s$ s = {K}; N(s) + N(s, A) - K; })"),
}
# What calls functions of the library, by name or by itself. Each R keeps a result.
WORKS = """
R(((w > 6) ? w : -w).x) R((f < 10 ? f : f * 2).w) R((w == 7).y) R((f != f).x) R((!w).x + (w && 1).y) R((w * w).y)
R(l / (A + 1000) % 1007) R((ulong)l % (A + 77)) R(w.w / (A + 3) + w.z % (A + 5)) R((w / (A + 3)).w) R((w % (A + 3)).w)
R(l * (l + A) >> 40) R(l << (A + 3) >> 20) R((float)l / 1e9f) R((long)(f.x * 1e10f) / 1000) R((uint)f.y) R(f.y / f.x)
R(convert_int4_sat(f * 1e9f).w) R(convert_uchar4_sat_rte(f).z) R(convert_short(f.x)) R(as_int(f.z)) R(as_int4(f).x)
R(sin(f.x) * 1000) R(pow(f.y, 1.5f) * 100) R(exp(f.x) * 100) R(tan(f).w * 100) R(fmod(f.z, 0.7f) * 1000) R(sqrt(f).y * 100)
R(floor(f.x)) R(rint(f).y) R(lgamma(f.x) * 100) R(length(f) * 100) R(distance(f, f.wzyx) * 100) R(normalize(f).x * 1000)
R(cross(f, f.yzxw).x) R(mix(f, 2, 0.5f).x * 100) R(smoothstep(f, 20, 9.0f).z * 1000) R(remquo(f.z, 0.7f, &v) * 100 + v)
R(max(w, 9).x + min(w, 9).w) R(clamp(w, 3, 9).w) R(mad24(w, 3, 4).x + mul_hi(w.x, 1 << 30)) R(rotate(w, 30).x) R(hadd(w, 3).x)
R(popcount(w).w) R(select(w, 3, w > 9).w) R(any(w > 9) + all(w > 9)) R(shuffle(w, (uint4)(3, 2, 1, 0)).x)
R(bitselect(w, 5, 3).w) R(vload4(A, o).y) R(vload_half(A, (global half *)o)) R((vstore4(w, 1, t), t[5]))
R((c = b, c.v[A + 50] = 9, b = c, b.v[50] + b.v[2])) R(sum(b)) R(get_global_size(0)) R(get_local_id(0) + get_group_id(0))
R((s[A] = 5, barrier(CLK_LOCAL_MEM_FENCE), s[A])) R(atomic_add(o, 0)) R((prefetch(o, 1), isequal(f.x, 2.5f) + isnan(f.x)))
R((e = async_work_group_copy(s, o, 2, 0), wait_group_events(1, &e), s[A])) R(d * d * 100 / 3) R((long)(d * 1e12) >> 9)
R(sqrt(d) * 100) R(sin(d) * 1000) R((int)d % 2) R(convert_double4(f).x * 10) R(d > 2 ? fma(d, d, d) : 0) R(fabs(f).x)
"""
FRAME = """struct big { int v[99]; }; int sum(struct big b) { return b.v[0] + b.v[1] + b.v[50]; }
DECLARED
kernel void k(global int *o, global int *r, global int *u, global int *t) {
int a = o[0], i = o[1], v; int4 w = (int4)(7, 12, 17, 22) + A; float4 f = (float4)(2.5f, 7.5f, 12.5f, 17.5f) + A;
long l = A + 1234567890123L; double d = A + 2.25; struct big b = {{A, 2, 3}}, c; local int s[8]; event_t e;
USED
}
"""
LANGUAGES = {"C": "", "C++": "-x vuz++"}
TARGETS = [("host", "-O0"), ("host", ""), ("hestel", ""), ("deverel", "-O0")]


def own(text):
    """Names of one letter get longer: the program may have such ones. Not elements of vectors, nor numbers."""
    text = re.sub(r"\bA\b", "a", text)
    return re.sub(r"((?<!\.)\b[xyzw]|\b[a-vT]|\bbig|\bsum)\b", r"own_\1", text)


RESULTS = [own(text) for text in re.findall(r"R\((.*?)\)(?= R\(|\n)", WORKS)]
# What stands in a scope of its own.
INNER = {"structure", "member", "parameter", "macro", "variable", "local variable", "label", "function in a namespace",
         "method"}
FIXED = set(re.findall(r"\w+", own(FRAME + " ".join(sum([*KINDS.values(), *IN_CPLUSPLUS.values()], ())))))


def names(tool, works):
    """What is called by `works`, by the library or by LLVM; words of the library's sources; the built-in functions."""
    *emulator, build = *tool[:-1], pathlib.Path(tool[-1]).parent
    run = lambda *command: subprocess.run(command, capture_output=True, text=True, check=True).stdout
    builtins = [line.split()[:2] for line in run(*emulator, build / "fe", "--builtins").splitlines()]
    modules = run("llvm-nm-14", *(build / "builtins").glob("*.bc"))
    called = set(re.findall(r" ([A-Za-z_]\w*)$", modules, flags=re.M))
    called -= {link_name for _, link_name in builtins}                   # there are thousands
    called.update(re.findall(r"@(?!__OpenCL_)(\w+)", run(*emulator, build / "ir", "-Dcl_khr_fp64=1", works)))
    headers = pathlib.Path(run("llvm-config-14", "--includedir").strip())
    called.update(re.findall(r'"(\w+)"', (headers / "llvm/IR/RuntimeLibcalls.def").read_text()))
    words = {name for name, _ in builtins}
    for folder in FOLDERS:
        for file in (ROOT / folder).rglob("*.*"):
            if file.suffix in (".cpp", ".h", ".def", ".td") and file.name != "messages.def":
                for text in re.findall(r'"((?:\\.|[^"\\\n])*)"', file.read_text()):
                    words.update(re.findall(r"\b[A-Za-z_]\w*", text))
    return sorted(called - FIXED), sorted(words - called - FIXED), {name for name, _ in builtins}


class Program:
    """Its things are (name, kind, number)."""

    def __init__(self, things, kinds):
        self.things = things
        words = {name for name, kind, _ in things}
        self.kept = [i for i, text in enumerate(RESULTS) if not words & set(re.findall(r"\w+", text))]
        declared, used = [], []
        for place, (name, kind, number) in enumerate(things):
            texts = [own(re.sub(r"\bK\b", str(number), text)).replace("$", str(number)) for text in kinds[kind]]
            declaration, use = (re.sub(r"\bN\b", name, text) for text in texts)
            at_file_scope, _, in_kernel = declaration.partition("|")
            declared.append(at_file_scope)
            used.append(f"{{ {in_kernel} own_u[{place}] = {use}; }}")
        first, rest = own(FRAME).split("DECLARED\n")
        between, last = rest.split("USED\n")
        results = [f"own_r[{i}] = (int)({RESULTS[i]});" for i in self.kept]
        self.lines = [*first.splitlines(), *declared, *between.splitlines(), *results, *used, *last.splitlines()]
        self.places = {}
        for first in len(first.splitlines()), len(self.lines) - len(used) - len(last.splitlines()):
            self.places.update({first + i + 1: i for i in range(len(things))})

    def run(self, tool, target, language, environment, path):
        """What each thing is worth, and the results; or what the tool says. One of the program's kernels runs by itself."""
        path.write_text("\n".join(self.lines))
        chip, options = target
        command = [*tool, "-t", chip, "-o", f"-w {options} {LANGUAGES[language]} -Dcl_khr_fp64=1"]
        buffers = ["i32[16]:0,1,2,3", f"i32[{len(RESULTS)}]:0", f"i32[{len(self.things) + 1}]:0", "i32[16]:0"]
        kernels = [(name, i) for i, (name, kind, _) in enumerate(self.things) if kind == "kernel"][:1]
        for kernel, place in [*kernels, ("own_k", None)]:
            done = subprocess.run([*command, "-k", kernel, path, *buffers], env={**os.environ, **environment},
                                  capture_output=True, text=True, timeout=100)
            if done.returncode or done.stdout.count("i32[]:") != 4:
                return None, f"{kernel} ended with {done.returncode}: {done.stdout}{done.stderr}"
            _, results, values, last = ([int(v) for v in line[6:].split(",")] for line in done.stdout.splitlines())
            if place is not None and last[9] != self.things[place][2]:
                return None, f"{kernel} alone: {last[9]}"
        return values, results


def keywords(tool, options, names, path):
    """And macros: words that can't even be a variable in a block. SPIR has a few more."""
    lines = [f"{{ int {name}(int x); }} {{ int {name} = 1; {{ {name}; }} }}" for name in names]
    path.write_text("\n".join(["void own_f() {", *lines, "}"]))
    command = [*tool, "-o", f"-w -Dcl_khr_fp64=1 -Wf,--error_limit=99999 {options}", path]
    errors = subprocess.run(command, env={**os.environ, "ZOR_OPENCL_SPIR": "1"}, capture_output=True, text=True).stderr
    lines = map(int, re.findall(r", line (\d+): error", errors))
    return {names[line - 2] for line in lines if 2 <= line < len(names) + 2}


TYPES = (r"(u?(char|short|int|long)|float|double|half|bool)\d*|\w+_t|\w+_FENCE|cl_mem_fence_flags|_?memory_\w+|__\w+_TYPE__|"
         r"__builtin_\w+|__spir_\w+|CL_VERSION_\w+|as_\w+")


def may_be(kind, name, builtins, is_cplusplus):
    """Built-in functions, types and enumerators are declared in front of the program, at file scope."""
    if name == "main" and kind in ("template", "overloaded"):              # of it there is one
        return False
    if re.fullmatch(TYPES, name):
        return kind in INNER and not (kind == "structure" and is_cplusplus)
    return kind in INNER or "function" in kind or kind == "kernel" or not (
        name in builtins or re.match("convert_|__zor_|debug_break", name))


def check(things, kinds, run, expected):
    """What is wrong: lines."""
    if not things:
        return []
    program = Program(things, kinds)
    values, results = run(program)
    if values:
        wrong = [f"{kind} {name}: {value}, not {number}"
                 for (name, kind, number), value in zip(things, values) if value != number]
        other = [RESULTS[i] for i in program.kept if results[i] != expected[i]]
        if not other:
            return wrong
        if len(things) == 1:
            return wrong + [f"{things[0][1]} {things[0][0]}: changes {other}"]
    elif len(things) == 1:
        return [f"{things[0][1]} {things[0][0]}: {' '.join(results.split())[:300]}"]
    else:
        places = {program.places.get(int(line)) for line in re.findall(r", line (\d+): error", results)} - {None}
        if 0 < len(places) < 20:
            return (check([thing for place, thing in enumerate(things) if place not in places], kinds, run, expected) +
                    [line for place in sorted(places) for line in check([things[place]], kinds, run, expected)])
    half = len(things) // 2
    return check(things[:half], kinds, run, expected) + check(things[half:], kinds, run, expected)


def main():
    tool, (first, last) = sys.argv[1].split(), map(int, sys.argv[2].split("-"))
    with tempfile.TemporaryDirectory() as directory:
        path = pathlib.Path(directory, "k.cl")
        _, expected = Program([], {}).run(tool, TARGETS[0], "C", {}, path)
        called, words, builtins = names(tool, path)
        reserved = {language: keywords(tool, options, called + words, path) for language, options in LANGUAGES.items()}
        count = wrong = 0
        for seed in range(first, last + 1):
            rng = random.Random(seed)
            chosen = rng.sample(called + words, len(called + words)) if len(sys.argv) > 3 else (
                rng.sample(called, PER_PROGRAM // 2) + rng.sample(words, PER_PROGRAM // 2))
            for start in range(0, len(chosen), PER_PROGRAM):
                language, target = rng.choice(list(LANGUAGES)), rng.choice(TARGETS)
                environment = rng.choice([{}, {"ZOR_OPENCL_SPIR": "1"}])
                kinds = {**KINDS, **IN_CPLUSPLUS} if language == "C++" else KINDS
                things = []
                for name in chosen[start:start + PER_PROGRAM]:
                    kind = rng.choice(list(kinds))
                    if name not in reserved[language] and may_be(kind, name, builtins, language == "C++"):
                        things.append((name, kind, len(things) + 11))
                run = lambda program: program.run(tool, target, language, environment, path)
                for line in check(things, kinds, run, expected):
                    print(seed, language, *target, *environment, line, flush=True)
                    wrong += 1
                count += len(things)
        print(f"{count} names, {wrong} wrong")
        sys.exit(wrong > 0 or not count)


if __name__ == "__main__":
    main()
