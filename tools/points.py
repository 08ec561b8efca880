#!/usr/bin/env python3
"""Shows what a gateway knows of the devices on a port.

    tools/points.py PORT [HOST]

PORT counts from 1, as in config.ini. On a terminal the values are followed until Ctrl-C. `-` is an
invalid value; behind `?` nobody knows, for the units of the points before it have taken the room.
"""

import socket
import struct
import sys
import time

SYNC = bytes.fromhex("eb90eb90eb90")
SERVICE = 65025  # the configuration tool's, over TCP
KINDS = {"analog": (0x0213, 26), "digital": (0x0214, 256), "counter": (0x0215, 26)}
PORTS, LOAD = 0x0311, 0x0205  # the ports with a driver; how busy the gateway is
MOST_PORTS = 161


class Gateway:
    """The service's side that shows points; one tool is served at a time."""

    def __init__(self, host="localhost", source=None):
        self.socket = socket.create_connection((host, SERVICE), 10, source)
        self.socket.settimeout(10)
        self.got = b""

    def send(self, port, command, data):
        self.socket.sendall(SYNC + struct.pack(">BHH", port - 1, command, len(data)) + data)

    def ask(self, port, command, data):
        self.send(port, command, data)
        return self.answer(port, command)

    def answer(self, port, command):
        while True:
            on, code, answer = self._frame()
            if (on, code) == (port - 1, command | 0x8000):  # others report on their own
                return answer

    def _frame(self):
        while True:
            # Until it has been asked something, the gateway reports without the sync head.
            self.got = self.got[max(self.got.find(SYNC), 0):]
            if self.got.startswith(SYNC) and len(self.got) >= 11:
                on, code, length = struct.unpack(">BHH", self.got[6:11])
                if len(self.got) >= 11 + length:
                    frame = on, code, self.got[11:11 + length]
                    self.got = self.got[11 + length:]
                    return frame
            more = self.socket.recv(65536)
            if not more:
                raise ConnectionError("the gateway has closed the connection")
            self.got += more

    def kinds(self, port):
        """The kinds of points that the port collects; None when no driver serves it. The gateway
        doesn't answer for a kind that the port lacks, but it answers in order."""
        if not 1 <= port <= MOST_PORTS:
            return None
        for command, _ in KINDS.values():
            self.send(port, command, struct.pack(">HBB", 0, 0, 0xCC))
        self.send(port, PORTS, b"")
        self.send(port, LOAD, b"")
        answers = {}
        while LOAD not in answers:
            on, code, answer = self._frame()
            if on == port - 1:
                answers[code & 0x7FFF] = answer
        if port - 1 not in answers.get(PORTS, b"")[::2]:
            return None
        return [kind for kind, (command, _) in KINDS.items() if command in answers]

    def points(self, port, kind):
        """(valid, value, unit) of every point; values of analog points are floats. Where long units
        fill the gateway's blocks, it tells only the values of the last ones: their valid is None."""
        command, per_block = KINDS[kind]

        def blocks(form, read):
            block = 0
            while found := list(read(self.ask(port, command, struct.pack(">H", block) + form)[2:])):
                yield found
                block += 1

        plain = [value for found in blocks(b"", list if kind == "digital" else floats) for value in found]
        points = [(None, value, "") for value in plain]
        for block, found in enumerate(blocks(b"\0\xCC", states if kind == "digital" else values)):
            start = block * per_block
            points[start:start + per_block] = (found + points[start + len(found):])[:per_block]
        return points


def short(value, exact=False):
    """Six digits, or all before the point; of a counter, whose last ones count, all that there are."""
    for places in range(4 if exact and abs(value) < 1e9 else 0):
        text = f"{value:.{places}f}"
        if struct.pack(">f", float(text)) == struct.pack(">f", value):
            return text
    return f"{value:.0f}" if 1e6 <= abs(value) < 1e9 else f"{value:.6g}"


def floats(data):
    return (value for value, in struct.iter_unpack(">f", data))


def states(data):
    for valid, state in zip(data[::2], data[1::2]):
        yield bool(valid), state, ""


def values(data):
    at = 0
    while len(data) >= at + 11:
        valid, value, _ = struct.unpack_from(">Bff", data, at)
        at += 9
        unit = ""
        for _ in range(2):  # its multiplier, then the unit itself
            length = data[at] if at < len(data) else 0
            unit += data[at + 1:at + 1 + length].decode("gb2312", "replace")
            at += 1 + length
        yield bool(valid), value, unit


def main():
    if len(sys.argv) not in (2, 3) or not sys.argv[1].isdigit():
        sys.exit(__doc__.strip())
    port, gateway = int(sys.argv[1]), Gateway(*sys.argv[2:])
    kinds = gateway.kinds(port)
    if not kinds:
        sys.exit(f"port {port} collects nothing" if kinds is not None else
                 f"there is no port {port}, or no driver serves it")
    follow = sys.stdout.isatty()
    while True:
        lines = []
        for kind in kinds:
            for number, (valid, value, unit) in enumerate(gateway.points(port, kind), 1):
                shown = f"{short(value, kind == 'counter')} {'?' if valid is None else unit}" if valid is not False else "-"
                lines.append(f"{kind:8}{number:4}  {shown}")
        print(("\033[H\033[J" if follow else "") + "\n".join(lines), flush=True)
        if not follow:
            return
        time.sleep(1)


if __name__ == "__main__":
    try:
        main()
    except KeyboardInterrupt:
        print()
    except OSError as error:
        sys.exit(f"no gateway answers: {error}")
