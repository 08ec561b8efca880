#!/usr/bin/env python3
"""Puts a site into a gateway's /opt folder.

    tools/installsite.py SITE OPT [--serial TEXT]

SITE is a folder with config.ini and the device templates in inf/. It becomes the
configuration archive OPT/DSFileSystem.dfs. A gateway without a parameter store gets a
fresh one, OPT/data/eeprom.bin, with the serial number TEXT (16 characters at most); one that has
a store keeps its number. OPT/log is made, where the gateway logs its connections.

Key files that are missing are written, too. OPT/data/relay_access.key gets the access codes that
MiCOM relays have when they are new, OPT/data/mqtt_broker.key the cloud broker's usual password,
OPT/data/pelimar_access.key the access-key id of the pelimar platform, and OPT/data/s7_plc.key the
password of S7 PLCs whose port names none. OPT/data/gate_signing.key gets the key that turnstiles
sign with; change it.

The gateway reads GB2312, so .ini and .inf files that are written in UTF-8 are converted. Lines
of .inf files that begin with # are comments and are left out, and so is the folder SITE/sites.
"""

import argparse
import codecs
import contextlib
import os
import pathlib
import re
import struct
import sys

STORE_BYTES = 950
SECRET = 0o600  # an archive has brokers' passwords and private keys in it, too
KEYS = {
    "relay_access.key": b"QRZT,MWKD\n",
    "mqtt_broker.key": b"tqmvbex584\n",
    "s7_plc.key": b"40271953\n",
    "gate_signing.key": b"h7Kq2vXn9d\n",
    "pelimar_access.key": b"mqtt.pelimar.example,Xq8rTmV2pLc7NwK4hZs9BdJ3,pelimar\n",
}


def converted(content):
    """GB2312 for UTF-8. What is GB2312 already stays, even where it could be read as UTF-8."""
    if 4 * content.count(0) > len(content):
        raise ValueError("UTF-16 without its mark")
    try:
        text = content.decode("utf-8-sig")
    except UnicodeDecodeError:
        content.decode("gb18030")  # which GB2312 is a part of
        return content
    others = set(filter(lambda c: c > "\x7f", text)) - {"°"}  # 掳 in GB2312, which no site needs
    if others and max(others) < "\u0800" and not content.startswith(codecs.BOM_UTF8):
        with contextlib.suppress(UnicodeDecodeError):  # no Chinese in it, if it were UTF-8
            content.decode("gb2312")
            return content
    return text.encode("gb2312")


def read_site(site):
    """{name: content} of a site's folder, as the archive holds it."""
    members = {}
    for path in sorted(site.rglob("*")):
        name = path.relative_to(site).as_posix()
        if not path.is_file() or name.startswith("sites/"):
            continue
        content = path.read_bytes()
        if path.suffix == ".inf":
            # For the gateway an empty template is as good as none.
            content = re.sub(rb"(?m)^#.*\n?", b"", content) or b"\n"
        if path.suffix in (".ini", ".inf"):
            try:
                content = converted(content)
            except UnicodeEncodeError as error:
                raise ValueError(f"{path}: GB2312 has no {error.object[error.start]!r}") from None
            except ValueError:
                raise ValueError(f"{path} is neither in UTF-8 nor in GB2312") from None
        members[name] = content
    return members


def pack(members):
    """The archive of (name, content) pairs: 32-bit big-endian numbers, no gaps."""
    archive = struct.pack(">ii", len(members), 8)
    for name, content in members:
        name = name.encode("gb2312") + b"\0"
        archive += struct.pack(">iii", len(name) + len(content), 12 + len(name), len(name))
        archive += name + content
    return archive


def replace(path, content, mode=0o666):
    """Whoever reads the file finds the old one or the new one, never a part."""
    path.parent.mkdir(parents=True, exist_ok=True)
    beside = path.with_name(path.name + ".new")
    beside.unlink(missing_ok=True)
    with open(beside, "xb", opener=lambda name, flags: os.open(name, flags, mode)) as file:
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

    try:
        archive = pack(read_site(given.site).items())
    except ValueError as error:
        sys.exit(str(error))
    replace(given.opt / "DSFileSystem.dfs", archive, SECRET)
    (given.opt / "log").mkdir(exist_ok=True)
    store = given.opt / "data/eeprom.bin"
    if not store.exists():
        replace(store, serial.ljust(STORE_BYTES, b"\0"))
    elif serial and (kept := store.read_bytes()[:16].rstrip(b"\0")) != serial:
        print(f"{store} keeps its serial number: {kept.decode('ascii', 'replace') or 'none'}",
              file=sys.stderr)
    for name, content in KEYS.items():
        key = given.opt / "data" / name
        if not key.exists():
            replace(key, content, SECRET)


if __name__ == "__main__":
    main()
