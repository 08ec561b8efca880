"""A host above the gateway, which the gateway calls. The front end's line names its addresses.

    host = Host(0)                  # before the gateway starts, with i4=PEERS[0], i5=PEERS[1]
    host.accept()
    host.announce()
    host.send(53, 39, struct.pack("<BHBB", 0, 1, 2, 1))   # kind, port from 0, data
    host.expect(53, 39, struct.pack("<HB", 1, 1))
"""

import struct

import sandbox
from sandbox import GATEWAY, PEERS

SYNC = b"\xeb\x90" * 3


class Host:
    """Host 0 or 1, at two addresses."""

    def __init__(self, number):
        self.number = number
        self.addresses = PEERS[2 * number:2 * number + 2]
        self.doors = [sandbox.listen(7119, a) for a in self.addresses]
        for door in self.doors:
            door.setblocking(False)
        self.sums = False
        self.line = None

    def accept(self):
        """The address at which the gateway has called."""
        def called():
            for address, door in zip(self.addresses, self.doors):
                try:
                    self.line = sandbox.Line(door.accept()[0])
                    return address
                except BlockingIOError:
                    pass
        self.messages = []
        return sandbox.wait_for(called, f"a call for host {self.number}")

    def announce(self, main=0, sums=False):
        """As hosts do: a datagram with their role, and whether they want check sums."""
        self.sums = sums
        role = 1 if main == self.number else 2
        with sandbox.datagrams(0, self.addresses[0]) as s:
            s.sendto(bytes(96) + struct.pack("<BHIII", 2, self.number, 0, 0, role | sums << 24),
                     (GATEWAY, 8124))

    def send(self, kind, number, data):
        if self.sums:
            data += struct.pack("<H", sum(data) & 0xFFFF)
        self.line.send(SYNC + struct.pack("<BBH", kind, number, len(data)) + data)

    def read(self):
        """Takes the whole frames out of what has come."""
        self.line.poll()
        got, at = self.line.got, 0
        while len(got) >= at + 10:
            assert got[at:at + 6] == SYNC, got[at:at + 20]
            kind, number, length = struct.unpack_from("<BBH", got, at + 6)
            if len(got) < at + 10 + length:
                break
            data = got[at + 10:at + 10 + length]
            if self.sums and kind != 239:
                assert struct.unpack("<H", data[-2:])[0] == sum(data[:-2]) & 0xFFFF, data
                data = data[:-2]
            self.messages.append((kind, number, data))
            at += 10 + length
        self.line.got = got[at:]
        return self.messages

    def expect(self, kind, number, data):
        sandbox.wait_for(lambda: (kind, number, data) in self.read(),
                         lambda: f"{kind}, {number}, {data!r} at host {self.number}, got "
                                 f"{self.messages[-20:]}")

    def close(self):
        for s in [self.line, *self.doors]:
            if s:
                s.close()
