#!/usr/bin/env bash
# The program in the README builds and runs as the README says, also when the library is loaded into a program that
# already runs: tests/readme.sh BUILD
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
cd "$(mktemp -d)"
trap 'rm -r "$PWD"' EXIT
ln -s "$root/include" include
ln -s "$1" build
sed -n '/^```c$/,/^```$/{/^```/d;p}' "$root/README.md" > host.c
command=$(grep '^gcc .*host\.c' "$root/README.md")
bash -ec "$command"
bash -ec "${command/-o host/-shared -fPIC -o host.so}"
for run in ./host "python3 -c 'import ctypes; ctypes.CDLL(\"./host.so\").main()'"; do
  bash -ec "$run" > shown
  [ "$(head -4 shown | xargs)" = "1 2 3 4" ]
  grep -q '^  s_endpgm ' shown
done
