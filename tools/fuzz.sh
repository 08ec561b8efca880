#!/bin/sh
# Coverage-guided fuzzing of a stack, under the sanitizers:
#
#     tools/fuzz.sh opcua 600 UAOPCSERVER UAOPCCLIENT
#
# runs tests/unit/stacks/opcua/*_fuzz.cpp for 600 seconds. The frames of each named file of
# tests/hostile, one behind the other, are a first input. What it learns and what it finds stays in
# build/fuzz/opcua.
set -eu
cd "$(dirname "$0")/.."
. tools/need.sh
need $build_packages python3 clang libclang-rt-dev
stack=$1 seconds=$2
shift 2
out=build/fuzz/$stack
mkdir -p "$out/inputs"

cmake --preset release >/dev/null
cmake --build --preset release --target velox_base
clang++ -std=gnu++20 -O1 -g1 -funsigned-char -fsanitize=fuzzer,address,undefined \
  -fno-sanitize-recover=undefined -Ivelox -Ivelox/veloxlib -o "$out/fuzz" \
  tests/unit/stacks/"$stack"/*_fuzz.cpp \
  $(find "velox/stacks/$stack" velox/stacks/isotcp -name '*.cpp' | sort -u) \
  build/release/libvelox_base.a -lcrypto -lpugixml
for name; do
  sed -n 's/^frame //p' "tests/hostile/$name.txt" |
    python3 -c 'import sys; sys.stdout.buffer.write(bytes.fromhex(sys.stdin.read()))' \
      >"$out/inputs/$name"
done
exec "$out/fuzz" -max_total_time="$seconds" -artifact_prefix="$out/" "$out/inputs"
