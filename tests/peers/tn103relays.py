"""The relays behind a TN103 link, as example/sites/tn103 has them.

    relays = Relays(alive={1, 2})
    relays.serve(connection)            # until the gateway hangs up
    relays.operated                     # address, group, entry, value
"""

import struct
import threading

SAMPLES = 340  # more than the link to the host can hold


def item(group, entry, kind, value, kod=1):
    return bytes([group, entry, kod, kind, len(value), 1]) + value


def real(value):
    return struct.pack("<f", value)


class Relays:
    """The far end of the link. Only the relays in `alive` say anything."""

    def __init__(self, alive, framed=True):
        self.alive, self.framed = alive, framed
        self.heard, self.operated = [], []
        self.setting_group, self.energy = 0, 70000  # times the address
        self.settings = [(7, real(1.5)), (4, struct.pack("<h", 30)), (1, b"BAY")]
        self.lock = threading.Lock()

    def send(self, *asdu):
        data = b"".join(bytes(part) for part in asdu)
        with self.lock:
            self.line.sendall(b"\x68\x68" + struct.pack("<HI", len(data) + 4, 0) + data)

    def generic(self, address, cause, inf, items):
        self.send([10, 0x81, cause, address, 254, inf, 0, len(items)], *items)

    def command(self, stream):
        if self.framed:
            start, length, control = struct.unpack("<HHI", stream.read(8))
            assert (start, control) == (0x6868, 0)
            return stream.read(length - 4)
        asdu = stream.read(7)
        asdu += stream.read({6: 6, 7: 0, 10: 1, 20: 1, 21: 4, 24: 5, 25: 5}[asdu[0]])
        for _ in range(asdu[7] if asdu[0] == 10 else 0):
            head = stream.read(6)
            asdu += head + stream.read(head[4])
        return asdu

    def serve(self, connection):
        self.line = connection
        with connection, connection.makefile("rb") as stream:
            try:
                while stream.peek(1):
                    asdu = self.command(stream)
                    self.heard.append(asdu)
                    if asdu[3] in self.alive:
                        self.answer(asdu, asdu[3])
            except ConnectionError:
                pass

    def answer(self, asdu, address):
        if asdu[0] == 20:
            self.send([5, 0x81, 5, address, 254, 4, 2], b"BAY UNIT", bytes(4))
        elif asdu[0] == 7:
            self.generic(address, 9, 241, [item(14, 1, 9, b"\2")])
            self.send([8, 0x81, 10, address, 255, 0, asdu[6]])
        elif asdu[0] == 21:
            self.generic(address, 42, 241, self.group(asdu[8], asdu[10], address))
        elif asdu[0] == 10 and asdu[2] == 40:
            if asdu[5] == 250:
                self.execute(address, asdu[8:])
            self.send([10, 0x81, 44 if asdu[5] == 249 else 40], asdu[3:])
        elif asdu[0] in (24, 25):
            self.record(address, asdu[6], asdu[8:10])

    def group(self, group, kod, address):
        if group == 2:
            return [item(2, n + 1, 1, b"set%d" % n, 10) if kod == 10 else item(2, n + 1, *setting)
                    for n, setting in enumerate(self.settings)]
        return {6: [item(6, 1, 7, real(address + 0.5))],
                7: [item(7, 1, 12, b"\x34\x12"), item(7, 2, 7, real(50))],
                8: [item(8, 1, 9, b"\2"), item(8, 2, 9, b"\1")],
                9: [item(9, 1, 10, b"\1")],
                10: [item(10, 1, 3, struct.pack("<I", self.energy * address))]}[group]

    def execute(self, address, items):
        while items:
            group, entry, _, kind, size, _ = items[:6]
            value, items = items[6:6 + size], items[6 + size:]
            if group == 2:
                self.settings[entry - 1] = (kind, value)
            elif (group, entry) == (0, 2):
                self.setting_group = value[0]
            else:
                self.operated.append((address, group, entry, value[0]))

    def record(self, address, order, fan):
        head = lambda kind: [kind, 0x81, 31, address, 178]
        if order == 24:
            self.send([23, 1, 31, address, 178, 0], struct.pack("<HBH5B", 12345, 1, 2123, 15, 10, 5, 3, 24))
        elif order == 1:
            self.next = 0
            self.send(head(26), [2, 1, 1], fan, struct.pack("<HBHHI", 1, 3, SAMPLES, 1000, 0))
        elif order == 2 and self.next < SAMPLES:
            rows = range(self.next, min(self.next + 200, SAMPLES))
            self.next = rows.stop
            self.send(head(30), [0, 0, 1], fan, [255, len(rows)],
                      *(struct.pack("<IIhhB", n, 1000 * n, n, -n, n >= 100) for n in rows))
        elif order == 2:
            self.send(head(31), [0, 32, 1], fan, [255])
        else:
            self.send([7, 0x81, 31, address])
