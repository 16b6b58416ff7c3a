#!/usr/bin/env bash
# Runs the tests with the given talker program, after installing what they need from npm.
set -euo pipefail
export TALKER=$1
cd "$(dirname "$0")"
[ node_modules/.package-lock.json -nt package-lock.json ] || npm ci --omit=optional --no-audit --no-fund --loglevel=error
exec node --test --test-reporter=spec .
