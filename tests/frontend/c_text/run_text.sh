#!/usr/bin/env bash
# run_text.sh HOST MAIN FILE...
# Compiles C text together with a main function, by clang and by gcc, and runs both programs.
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
bits=(); [ "$1" = x86 ] && bits=(-m32)
scratch=$(mktemp -d); trap 'rm -rf "$scratch"' EXIT
printf '#include <stdio.h>\n%s\n' "$2" >"$scratch/main.c"
for compiler in clang-14 gcc; do
  "$compiler" "${bits[@]}" -w -O1 -fms-extensions -fwrapv -I"$here/../../include" "$scratch/main.c" "${@:3}" \
    -lm -o "$scratch/program"
  ${EMULATOR:-} "$scratch/program"
done
