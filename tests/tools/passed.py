"""What has passed already, so that `make quick` runs only tests that may end otherwise by now.

A test passed with certain files: programs, the libraries of the build that these name, data. Their contents count, not
their times: a new comment changes no program. The environment variable PASSED names the folder that keeps what passed;
without it each test runs."""
import functools
import hashlib
import os
import pathlib

COMPILED = (".cpp", ".h", ".def", ".pyc")                # programs have them in them


@functools.cache
def contents(path):
    if not path.is_dir():
        return hashlib.sha1(path.read_bytes()).digest()
    total = hashlib.sha1()
    for file in sorted(path.iterdir()):
        if file.suffix not in COMPILED and file.name != "__pycache__":
            total.update(file.name.encode() + contents(file))
    return total.digest()


@functools.cache
def libraries_of(program):
    text = program.read_bytes()
    build = program.parents[program.parent.name == "tests"]
    return [library for library in sorted(build.glob("*.so")) if library.stem.encode() in text]


def state(files, programs, more=""):
    """What FILES, folders among them, and PROGRAMS are now."""
    total = hashlib.sha1(more.encode())
    for place in map(pathlib.Path, files):
        total.update(str(place).encode() + contents(place))
    for program in map(pathlib.Path, programs):
        for file in [program, *libraries_of(program)]:
            total.update(contents(file))
    return total.hexdigest()


def code(build, others):
    """What the library is made of, but for the folders OTHERS."""
    return sorted(file for file in build.glob("*/lib*.a") if file.parent.name not in {*others, "tests"})


def unless_before(name, states_now, run):
    """run(), which returns what went wrong, unless the test passed in one of the states that it is in now."""
    if "PASSED" not in os.environ:
        return run()
    note = pathlib.Path(os.environ["PASSED"], name.replace("/", "~"))
    if note.exists() and set(note.read_text().split()) & set(states_now()):
        return None
    print(f"Testing {name}\n", end="", flush=True)
    wrong = run()
    if not wrong:
        note.write_text("\n".join(states_now()))
    return wrong
