#!/usr/bin/env python3
"""Runs the tests that may end otherwise than when they last passed, the random ones with few cases: quick.py BUILD"""
import concurrent.futures
import json
import os
import pathlib
import shutil
import subprocess
import sys

tools = pathlib.Path(__file__).resolve().parent.parent / "tests/tools"
sys.path.append(str(tools))
import passed  # noqa: E402

build = pathlib.Path(sys.argv[1]).resolve()
os.environ["PASSED"] = str(build / "quick")
os.environ.setdefault("N", "5%")
os.environ["KNOWN"] = str(build / "quick/known")
(build / "quick").mkdir(exist_ok=True)

# What tests/tools/known.h tells of, and the libraries on which these results don't depend. The last ones are build/run's own.
GPU, FRONT = {"sc", "gpu_backend"}, {"frontend", "translator"}
KNOWN = {"source": GPU, "module": GPU | FRONT, "device": FRONT, "il": None}


def forget_old_results():
    for kind, others in KNOWN.items():
        code = [build / "run"] if others is None else passed.code(build, others)
        folder = build / "quick/known" / kind
        now = passed.state([*code, tools / "known.cpp"], [])
        if not (folder / now).exists():
            shutil.rmtree(folder, ignore_errors=True)
            folder.mkdir(parents=True)
            (folder / now).touch()


def run(test):
    properties = {each["name"]: each["value"] for each in test["properties"]}
    command = test["command"]
    files = [word for word in command if os.path.isfile(word)] + properties.get("REQUIRED_FILES", [])
    programs = [file for file in files if pathlib.Path(file).is_relative_to(build)]

    def states_now():
        return [passed.state([file for file in files if file not in programs], programs)]

    def run_now():
        variables = dict(each.split("=", 1) for each in properties.get("ENVIRONMENT", []))
        done = subprocess.run(command, env=os.environ | variables, cwd=properties["WORKING_DIRECTORY"],
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True, errors="replace")
        return done.returncode and f"{test['name']} fails\n{done.stdout}"

    if command[0].endswith("run_cases.py"):              # it asks for each case
        return run_now()
    return passed.unless_before(test["name"], states_now, run_now)


forget_old_results()
tests = json.loads(subprocess.check_output(["ctest", "--test-dir", build, "--show-only=json-v1"]))["tests"]
with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
    failures = [text for text in pool.map(run, tests) if text]
print("\n".join(failures) or "All tests pass that a change could have broken.")
sys.exit(bool(failures))
