#!/usr/bin/env bash
# The program in the README builds and runs as the README says: tests/readme.sh BUILD
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
cd "$(mktemp -d)"
trap 'rm -r "$PWD"' EXIT
ln -s "$root/include" include
ln -s "$1" build
sed -n '/^```c$/,/^```$/{/^```/d;p}' "$root/README.md" > host.c
bash -ec "$(grep '^gcc ' "$root/README.md")"
./host > shown
[ "$(head -4 shown | xargs)" = "1 2 3 4" ]
grep -q '^  s_endpgm ' shown
