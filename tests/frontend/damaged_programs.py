#!/usr/bin/env python3
"""Programs with tokens lost, doubled, exchanged or taken from elsewhere, and cut ones, in every dialect. Whatever the
front end says to them, it has to end by itself, without an internal error.

    damaged_programs.py build/fe FIRST-LAST [FILE...]      damages the files; else this folder's programs and C++ kernels

With build-sanitize/fe it also shows whether each run frees its memory. A program that fails is printed, made small."""
import pathlib
import random
import re
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import limited  # noqa: E402

DIALECTS = [["--opencl=0", "--c++", "--il"], ["--opencl=0", "--c++11", "--exceptions", "--il"], ["--c++", "--il"],
            ["--c++11", "--exceptions", "--c-text"], ["--opencl=0", "--c++11", "--c-text"], ["--il"],
            ["--opencl=0", "--c++", "--microsoft"], ["--opencl=0", "--microsoft", "--c-text"],
            ["--opencl=0", "--g++", "--relax", "--il"], ["--opencl=0", "--g++", "--c++11", "--relax", "--exceptions", "--il"],
            ["--c++11", "--microsoft"], ["--opencl=0", "--c++11", "--no_defer_parse_function_templates"]]
TOKEN = re.compile(r'\s*(?:#[^\n]*\n|//[^\n]*|"(?:\\.|[^"\\\n])*"|\'(?:\\.|[^\'\\\n])*\'|\w+|[-+*/%&|^<>=!.:]{1,3}|.)', re.S)
STRING = re.compile(r'R"\((.*?)\)"|((?:"(?:\\.|[^"\\\n])*"\s*)+)', re.S)
AT_ONCE = 25                                                   # programs in one process


def programs(files):
    """The tokens of each, also of those that stand in the unit tests."""
    found = []
    for file in files:
        text = file.read_text(errors="replace")
        if file.suffix == ".cpp":
            found += [raw or "".join(re.findall(r'"((?:\\.|[^"\\\n])*)"', plain)).replace("\\n", "\n").replace('\\"', '"')
                      for raw, plain in STRING.findall(text)]
        else:
            found.append(re.sub(r"^// (RUN|CHECK).*\n", "", text, flags=re.M))
    return [tokens for tokens in map(TOKEN.findall, found) if len(tokens) > 10]


def damage(rng, sources):
    tokens = list(rng.choice(sources))
    if rng.randrange(2):                                       # other names, types and operators: most still parse
        for _ in range(rng.choice([1, 2, 4])):
            at = rng.randrange(len(tokens))
            same_kind = [t for t in tokens if t.strip()[:1].isalnum() == tokens[at].strip()[:1].isalnum()]
            tokens[at] = rng.choice(same_kind)
        return tokens
    for _ in range(rng.choice([1, 1, 2, 3, 8])):
        at, length = rng.randrange(len(tokens) + 1), rng.choice([1, 1, 1, 2, 5, 20])
        piece, kind = tokens[at:at + length], rng.randrange(12)
        if kind < 3:
            del tokens[at:at + length]
        elif kind < 5:
            tokens[at:at] = piece
        elif kind < 7:
            tokens[at:at + length] = reversed(piece)
        elif kind < 11:
            other = tokens if kind < 9 and tokens else rng.choice(sources)
            start = rng.randrange(len(other))
            tokens[at:at + rng.choice([0, length])] = other[start:start + length]
        elif rng.randrange(3) == 0:
            del tokens[at:]
    return tokens


def failure(runs):
    """What is wrong when these programs are compiled one behind the other, or nothing."""
    with tempfile.TemporaryDirectory() as folder:
        command = []
        for number, (options, tokens) in enumerate(runs):
            name = f"{folder}/{number}.cl"
            pathlib.Path(name).write_text("".join(tokens))
            command += ["--then"] * bool(number) + ["-w", *options, name]
        done = limited.run(sys.argv[1].split() + command, 20 + 10 * len(runs))
    if done.returncode not in (0, 2, 4) or "internal error" in done.stderr:
        return f"{done.stderr[-6000:]}\nresult {done.returncode}"


def smaller(options, tokens):
    """The program without what the failure doesn't need."""
    length = len(tokens) // 2
    while length:
        at = 0
        while at < len(tokens):
            rest = tokens[:at] + tokens[at + length:]
            if failure([(options, rest)]):
                tokens = rest
            else:
                at += length
        length //= 2
    return tokens


def main():
    first, last = map(int, sys.argv[2].split("-"))
    here = pathlib.Path(__file__).parent
    files = [pathlib.Path(name) for name in sys.argv[3:]] or sorted(
        [*here.rglob("*.cl"), *here.glob("*_test.cpp"), *(here.parent / "run/cplusplus").glob("*.cl")])
    sources = programs(files)
    failures = 0
    for start in range(first, last + 1, AT_ONCE):
        runs = []
        for seed in range(start, min(start + AT_ONCE, last + 1)):
            rng = random.Random(seed)
            runs.append((rng.choice(DIALECTS), damage(rng, sources)))
        together = failure(runs)
        if not together:
            continue
        alone = [(start + i, run) for i, run in enumerate(runs) if failure([run])]
        for seed, (options, tokens) in alone:
            tokens = smaller(options, tokens)
            print(f"program {seed}, {' '.join(options)}:\n{''.join(tokens)}\n{failure([(options, tokens)])}\n", flush=True)
        if not alone:
            print(f"programs {start}-{start + len(runs) - 1}, only together:\n{together}\n", flush=True)
        failures += 1
    sys.exit(failures > 0)


if __name__ == "__main__":
    main()
