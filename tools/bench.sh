#!/usr/bin/env bash
# Runs every benchmark of a build, or those that are named: tools/bench.sh build [name...]
set -euo pipefail
build=$1
shift
if [ $# -eq 0 ]; then
  set -- "$build"/bench/bench_*
else
  set -- "${@/#/$build/bench/bench_}"
fi
for benchmark in "$@"; do
  [ -f "$benchmark" ] && [ -x "$benchmark" ] || { echo "no benchmark $benchmark" >&2; exit 1; }
  "$benchmark"
done
