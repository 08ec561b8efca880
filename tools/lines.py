#!/usr/bin/env python3
"""Gives a site's serial ports lines on a machine that has none, and runs a command.

    tools/lines.py SITE FOLDER COMMAND...

Each line is two pseudo-terminals, back to back: FOLDER/dev/dscom01 is the gateway's end of
port 1, FOLDER/line1 the device's. They last as long as the command.
"""

import ctypes
import os
import pathlib
import re
import select
import signal
import sys
import tty


def serial_ports(config):
    """A network port has an address where a serial port has its parity."""
    ports = re.findall(rb"^portbegin, *(\d+) *,[^,\n]*,([^,\n]*)", config, re.MULTILINE)
    return sorted({int(number) for number, second in ports if b"." not in second})


def terminal(name):
    far, near = os.openpty()  # near stays open: the line is up while nobody holds it
    tty.setraw(near)
    os.set_blocking(far, False)
    name.symlink_to(os.ttyname(near))
    return far


def carry(wires):
    while True:
        for end in select.select(list(wires), [], [])[0]:
            try:
                os.write(wires[end], os.read(end, 4096))
            except BlockingIOError:
                pass  # nobody listens: the bytes are lost, as on a wire


def main():
    if len(sys.argv) < 4:
        sys.exit(__doc__.strip())
    site, folder = map(pathlib.Path, sys.argv[1:3])
    (folder / "dev").mkdir(parents=True, exist_ok=True)
    for old in [*folder.glob("dev/dscom[0-9]*"), *folder.glob("line[0-9]*")]:
        if old.is_symlink():
            old.unlink()
    wires = {}
    for port in serial_ports((site / "config.ini").read_bytes()):
        gateway, device = terminal(folder / f"dev/dscom{port:02d}"), terminal(folder / f"line{port}")
        wires |= {gateway: device, device: gateway}
    if wires and os.fork() == 0:
        ctypes.CDLL(None).prctl(1, signal.SIGTERM)  # when the command ends
        signal.signal(signal.SIGINT, signal.SIG_IGN)
        carry(wires)
    for number in (signal.SIGPIPE, signal.SIGXFSZ):  # Python ignores them; the command needn't
        signal.signal(number, signal.SIG_DFL)
    os.execvp(sys.argv[3], sys.argv[3:])


if __name__ == "__main__":
    main()
