#!/usr/bin/env bash
# Builds, then runs the tests of the folders that changed since these last passed, each random test with few cases.
#     tools/quick.sh build
set -euo pipefail
build=$1
stamps=$build/quick
mkdir -p "$stamps"
started=$stamps/.started
touch "$started"                     # what changes from here on is for the next time
make --silent "BITS=$([[ $build = *-32 ]] && echo 32 || echo 64)"

folders=()
for tests in tests/*/; do
  folder=$(basename "$tests")
  [[ $folder = tools || $folder = modules || $folder = accuracy ]] && continue
  places=("$tests" tests/tools tests/*.h)
  [ -d "$folder" ] && places+=("$folder")
  if [ ! -f "$stamps/$folder" ] || [ -n "$(find "${places[@]}" -newer "$stamps/$folder" -print -quit)" ]; then
    folders+=("$folder")
  fi
done
[ ${#folders[@]} -gt 0 ] || { echo "Nothing has changed since the tests passed."; exit; }

names=$(IFS='|'; echo "${folders[*]}")
echo "Testing ${folders[*]}"
N=${N:-5%} CASES="${folders[*]/#/$PWD/tests/}" ctest --test-dir "$build" --output-on-failure -j "$(nproc)" \
  -R "^(($names)[0-9]*|cases)\$" >"$stamps/.log" || { cat "$stamps/.log"; exit 1; }
for folder in "${folders[@]}"; do touch -r "$started" "$stamps/$folder"; done
