"""Runs a program that may hang: limited.run is subprocess.run, but what uses more than SECONDS of the processor ends
with the result HANGS, and its message says so.

The clock would count what other processes do, too, and call a right program wrong on a busy machine. It is asked only
behind that, for what waits for ever and so uses nothing."""
import contextlib
import os
import resource
import signal
import subprocess

HANGS = -signal.SIGXCPU
EMULATED = 10                 # times as long as on the processor itself
CLOCK = 1800                  # seconds, whatever it is


def run(command, seconds=60, input=None, check=False, **options):
    seconds *= EMULATED if os.environ.get("EMULATOR") else 1
    hard = resource.getrlimit(resource.RLIMIT_CPU)[1]
    options = {"stdout": subprocess.PIPE, "stderr": subprocess.PIPE, "text": True, "errors": "replace", **options}
    stdin = subprocess.DEVNULL if input is None else subprocess.PIPE
    with subprocess.Popen(command, stdin=stdin, start_new_session=True, **options) as process:
        with contextlib.suppress(OSError):                   # it may have ended already
            resource.prlimit(process.pid, resource.RLIMIT_CPU, (seconds if hard < 0 else min(seconds, hard), hard))
        try:
            stdout, stderr = process.communicate(input, timeout=CLOCK)
            result = process.returncode
        except subprocess.TimeoutExpired:
            os.killpg(process.pid, signal.SIGKILL)           # with all that it has started
            stdout, stderr = process.communicate()
            result = HANGS
    if result in (HANGS, 128 - HANGS):                       # a shell tells it of its last command
        result = HANGS
        if stderr is None:
            stdout = f"{stdout or ''}takes too long"
        else:
            stderr += "takes too long"
    if check and result:
        raise subprocess.CalledProcessError(result, command, stdout, stderr)
    return subprocess.CompletedProcess(command, result, stdout, stderr)
