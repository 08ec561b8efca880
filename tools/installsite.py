#!/usr/bin/env python3
"""Puts a site into a gateway's /opt folder.

    tools/installsite.py SITE OPT [--serial TEXT]

SITE is a folder with config.ini and the device templates in inf/. It becomes the
configuration archive OPT/DSFileSystem.dfs. A gateway without a parameter store gets a
fresh one, OPT/data/eeprom.bin, with the serial number TEXT (16 characters at most), and one
without OPT/data/relay_access.key the access codes that MiCOM relays have when they are new.
"""

import argparse
import os
import pathlib
import struct

STORE_BYTES = 950


def pack(members):
    """The archive of (name, content) pairs: 32-bit big-endian numbers, no gaps."""
    archive = struct.pack(">ii", len(members), 8)
    for name, content in members:
        name = name.encode("gb2312") + b"\0"
        archive += struct.pack(">iii", len(name) + len(content), 12 + len(name), len(name))
        archive += name + content
    return archive


def replace(path, content):
    """Whoever reads the file finds the old one or the new one, never a part."""
    path.parent.mkdir(parents=True, exist_ok=True)
    beside = path.with_name(path.name + ".new")
    with open(beside, "wb") as file:
        file.write(content)
        file.flush()
        os.fsync(file.fileno())
    beside.replace(path)


def main():
    summary, _, details = __doc__.partition("\n")
    parser = argparse.ArgumentParser(description=summary, epilog=details,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("site", type=pathlib.Path)
    parser.add_argument("opt", type=pathlib.Path)
    parser.add_argument("--serial", default="")
    given = parser.parse_args()
    if not (given.site / "config.ini").is_file():
        parser.error(f"{given.site} has no config.ini")
    serial = given.serial.encode("ascii", "replace")
    if len(serial) > 16:
        parser.error("a serial number has 16 characters at most")

    files = sorted(path for path in given.site.rglob("*") if path.is_file())
    members = [(path.relative_to(given.site).as_posix(), path.read_bytes()) for path in files]
    replace(given.opt / "DSFileSystem.dfs", pack(members))
    store = given.opt / "data/eeprom.bin"
    if not store.exists():
        replace(store, serial.ljust(STORE_BYTES, b"\0"))
    codes = given.opt / "data/relay_access.key"
    if not codes.exists():
        replace(codes, b"QRZT,MWKD\n")
        codes.chmod(0o600)


if __name__ == "__main__":
    main()
