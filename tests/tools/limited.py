#!/usr/bin/env python3
"""Runs a program that may hang: limited.run is subprocess.run, but what uses more than SECONDS of the processor ends
with the result HANGS, and its message says so. On the command line: limited.py SECONDS COMMAND...

The clock would count what other processes do, too, and call a right program wrong on a busy machine. So what waits for
ever is known by the processor, too: neither it nor what it has started uses any for a long time."""
import contextlib
import os
import pathlib
import resource
import signal
import subprocess
import sys

HANGS = -signal.SIGXCPU
EMULATED = 10                 # times as long as on the processor itself
IDLE = 300                    # seconds; on the busiest machine a process gets some hundredths of them


def family(first):
    """The processor's time that a process and all that it has started have used, and their numbers."""
    children, used = {}, {}
    for stat in pathlib.Path("/proc").glob("[0-9]*/stat"):
        try:
            fields = stat.read_text().rpartition(")")[2].split()
        except OSError:                                      # it has ended meanwhile
            continue
        number = int(stat.parent.name)
        children.setdefault(int(fields[1]), []).append(number)
        used[number] = sum(map(int, fields[11:15]))          # its own, and that of children which have ended
    members = [first]
    for member in members:
        members += children.get(member, [])
    return sum(used.get(member, 0) for member in members) / os.sysconf("SC_CLK_TCK"), members


def wait(process, input):
    """What it prints; nothing more, and the result HANGS, where it waits for ever."""
    before = 0
    while True:
        try:
            return process.communicate(input, timeout=IDLE), process.returncode
        except subprocess.TimeoutExpired:
            input = None                                     # it has been given already
        now, members = family(process.pid)
        if now - before < 0.05:
            for member in reversed(members):                 # with the group of each: some may be on their own by now
                for kill in (os.killpg, os.kill):
                    with contextlib.suppress(ProcessLookupError):
                        kill(member, signal.SIGKILL)
            return process.communicate(), HANGS
        before = now


def run(command, seconds=60, input=None, check=False, **options):
    seconds *= EMULATED if os.environ.get("EMULATOR") else 1
    hard = resource.getrlimit(resource.RLIMIT_CPU)[1]
    options = {"stdout": subprocess.PIPE, "stderr": subprocess.PIPE, "text": True, "errors": "replace", **options}
    stdin = subprocess.DEVNULL if input is None else subprocess.PIPE
    limit = ["prlimit", f"--cpu={seconds if hard < 0 else min(seconds, hard)}:"]
    with subprocess.Popen([*limit, *command], stdin=stdin, start_new_session=True, **options) as process:
        (stdout, stderr), result = wait(process, input)
    if result in (HANGS, 128 - HANGS):                       # a shell tells it of its last command
        result = HANGS
        if stderr is None:
            stdout = f"{stdout or ''}takes too long"
        else:
            stderr += "takes too long"
    if check and result:
        raise subprocess.CalledProcessError(result, command, stdout, stderr)
    return subprocess.CompletedProcess(command, result, stdout, stderr)


if __name__ == "__main__":
    done = run(sys.argv[2:], int(sys.argv[1]), stdout=None, stderr=None)
    print(done.stdout or "", end="")
    sys.exit(done.returncode and 1)
