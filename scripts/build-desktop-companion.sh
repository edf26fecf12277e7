#!/usr/bin/env bash
# Builds keldo-mac-helper, the companion that reaches the phone over Bluetooth and reads its codes with the camera. It
# lands beside keldo-cli, which finds it there.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/setup
[ -e build/build.ninja ] || cmake -B build -G Ninja -DBUILD_TESTING=OFF >/dev/null
cmake --build build --target keldo-mac-helper
build/bin/keldo-mac-helper --self-test
