#!/usr/bin/env python3
"""Checks what the compiler does not: formatting, and that no room includes a later one."""

import pathlib
import re
import subprocess
import sys

root = pathlib.Path(__file__).resolve().parents[2]
tracked = subprocess.run(["git", "ls-files", "-co", "--exclude-standard", "*.c", "*.h", "*.cpp", "*.hpp"], cwd=root,
                         capture_output=True, text=True, check=True).stdout.split()
sources = [name for name in tracked if (root / name).exists()]

rooms = re.search(r"set\(ZELTO_ROOMS\s+([^)]*)\)", (root / "CMakeLists.txt").read_text()).group(1).split()
faults = []

for name in sources:
    parts = pathlib.PurePath(name).parts
    if parts[0] != "src" or len(parts) < 3:
        continue
    if parts[1] not in rooms:
        faults.append(f"{name}: the folder is no room")
        continue
    for included in re.findall(r'^#include "([^"/]+)/', (root / name).read_text(), re.MULTILINE):
        if included in rooms and rooms.index(included) > rooms.index(parts[1]):
            faults.append(f"{name}: the room {parts[1]} comes before {included} and can't use it")

formatted = subprocess.run(["clang-format-19", "--dry-run", "--Werror", *sources], cwd=root, capture_output=True, text=True)
faults += [line for line in formatted.stderr.splitlines() if "error:" in line]

print("\n".join(faults) if faults else f"{len(sources)} files are in order")
sys.exit(bool(faults))
