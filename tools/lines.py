#!/usr/bin/env python3
"""Gives a site's serial ports lines on a machine that has none, and runs a command.

    tools/lines.py SITE FOLDER COMMAND...

Each line is two pseudo-terminals, back to back: FOLDER/dev/dscom01 is the gateway's end of
port 1, FOLDER/line1 the device's. They last as long as the command: the system gives the terminals
to others then, so nothing may lead there.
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


def remove_links(folder):
    for link in [*folder.glob("dev/dscom[0-9]*"), *folder.glob("line[0-9]*")]:
        if link.is_symlink():
            link.unlink()


def carry(wires):
    while True:
        # A signal that comes just before it waits doesn't wake it.
        for end in select.select(list(wires), [], [], 1)[0]:
            try:
                os.write(wires[end], os.read(end, 4096))
            except BlockingIOError:
                pass  # nobody listens: the bytes are lost, as on a wire


def hold_lines(folder, ports, command, up):
    """Until the command ends, in whatever way."""
    for number in (signal.SIGINT, signal.SIGHUP, signal.SIGQUIT):  # the command's affair
        signal.signal(number, signal.SIG_IGN)
    signal.signal(signal.SIGTERM, lambda *_: sys.exit())
    ctypes.CDLL(None).prctl(1, signal.SIGTERM)  # when it ends
    if os.getppid() != command:
        sys.exit()
    try:
        wires = {}
        for port in ports:
            gateway = terminal(folder / f"dev/dscom{port:02d}")
            device = terminal(folder / f"line{port}")
            wires |= {gateway: device, device: gateway}
        os.write(up, b"1")
        carry(wires)
    finally:
        remove_links(folder)


def main():
    if len(sys.argv) < 4:
        sys.exit(__doc__.strip())
    site, folder = map(pathlib.Path, sys.argv[1:3])
    (folder / "dev").mkdir(parents=True, exist_ok=True)
    remove_links(folder)
    if ports := serial_ports((site / "config.ini").read_bytes()):
        command = os.getpid()
        lines, up = os.pipe()
        if os.fork() == 0:
            hold_lines(folder, ports, command, up)
        os.close(up)
        if not os.read(lines, 1):
            sys.exit(1)  # it has said why
    for number in (signal.SIGPIPE, signal.SIGXFSZ):  # Python ignores them; the command needn't
        signal.signal(number, signal.SIG_DFL)
    os.execvp(sys.argv[3], sys.argv[3:])


if __name__ == "__main__":
    main()
