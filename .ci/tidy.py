#!/usr/bin/env python3
"""clang-tidy over the gateway's sources, as many at once as there are processors.

    .ci/tidy.py BUILD [SOURCE...]

A source that passed is looked at again only when it, a header of it or the checks change.
"""

import concurrent.futures
import hashlib
import json
import os
import pathlib
import shlex
import subprocess
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent
KNOWN = pathlib.Path(os.environ.get("XDG_CACHE_HOME", pathlib.Path.home() / ".cache"), "velox-tidy")


def preprocessed(entry):
    """What the compiler sees, without its line marks."""
    words = shlex.split(entry["command"])
    start = next(i for i, w in enumerate(words) if w.endswith("++"))
    words = words[start:words.index("-o")] + ["-E", "-P", entry["file"]]
    seen = subprocess.run(words, cwd=entry["directory"], capture_output=True)
    return seen.stdout + seen.stderr


def look(build, entry):
    name = os.path.relpath(entry["file"], ROOT)
    text = (ROOT / ".clang-tidy").read_bytes() + name.encode() + preprocessed(entry)
    passed = KNOWN / hashlib.sha256(text).hexdigest()
    if passed.exists():
        return name, ""
    # The compile command is GCC's; its warnings are GCC's matter.
    tidy = subprocess.run(["clang-tidy", "-p", build, "--quiet", "--extra-arg=-w", entry["file"]],
                          capture_output=True, text=True)
    if tidy.returncode == 0:
        passed.touch()
        return name, ""
    return name, tidy.stdout or tidy.stderr


def main(build, *only):
    KNOWN.mkdir(parents=True, exist_ok=True)
    entries = json.loads(pathlib.Path(build, "compile_commands.json").read_text())
    entries = [e for e in entries if e["file"].startswith(f"{ROOT}/velox/")]
    if only:
        entries = [e for e in entries if os.path.relpath(e["file"], ROOT) in only]
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
        found = [r for r in pool.map(lambda e: look(build, e), entries) if r[1]]
    for name, text in found:
        print(f"--- {name}\n{text}")
    print(f"clang-tidy: {len(entries)} sources, faults in {len(found)}")
    return 1 if found else 0


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]))
