"""Both ends of a battery system's link. Requests are those of Modbus; a reply repeats the register
and counts its bytes in a word, so no Modbus tool can play either.

    clusters = {1: {VOLTAGES: struct.pack(">4H", 3300, 3301, 3302, 3303)}}
    with Battery(clusters, gateway.serial[1]): ...          # on a serial line
    with Battery(clusters, 7503): ...                       # listening at that TCP port
    Master(sandbox.connect(address), tcp=True).read(1, VOLTAGES, 4)

Clusters may be changed, taken out and put back while the battery runs.
"""

import select
import struct

import linedevice
import sandbox
from modbusrelays import crc

VOLTAGES, TEMPERATURES, GENERAL = 0x0800, 0x1000, 0x2000


def framed(body, transaction=None):
    """With a check sum; with a transaction, behind the header of Modbus TCP."""
    if transaction is None:
        return body + crc(body)
    return struct.pack(">HHH", transaction, 0, len(body)) + body


class Battery(linedevice.Device):
    """clusters: {address: {a section's first register: its bytes}}."""

    def __init__(self, clusters, where):
        self.server = sandbox.listen(where, sandbox.LOCAL) if isinstance(where, int) else None
        super().__init__(None if self.server else where)
        self.clusters = clusters

    def answer(self, request):
        address, function, register, count = struct.unpack(">BBHH", request)
        if address not in self.clusters:
            return None
        section = self.clusters[address].get(register & 0xF800, b"")
        data = section[2 * (register & 0x7FF):][:2 * count]
        if len(data) < 2 * count:
            return bytes([address, function | 0x80, 12])
        return request[:4] + struct.pack(">H", len(data)) + data

    def serve(self):
        if self.server:
            return self.serve_socket()
        request = self.read(8)
        if crc(request[:6]) != request[6:]:
            self.line.got = request[1:] + self.line.got
        elif reply := self.answer(request[:6]):
            self.line.send(framed(reply))

    def serve_socket(self):
        self.wait(self.server)
        with self.server.accept()[0] as link:
            try:
                while self.wait(link) and len(request := link.recv(12)) == 12:
                    if reply := self.answer(request[6:]):
                        link.sendall(framed(reply, int.from_bytes(request[:2], "big")))
            except OSError:
                pass  # the gateway calls again

    def wait(self, source):
        while not self.stopping:
            if select.select([source], [], [], 0.02)[0]:
                return True
        self.server.close()
        raise linedevice.Stopped


class Master:
    def __init__(self, line, tcp):
        self.line, self.transaction = line, 0 if tcp else None

    def request(self, address, register, count, function=3):
        if self.transaction is not None:
            self.transaction += 1
        return framed(struct.pack(">BBHH", address, function, register, count), self.transaction)

    def reply(self):
        """Its transaction, and the values' bytes or the exception's code."""
        transaction = None
        if self.transaction is not None:
            transaction, protocol, length = struct.unpack(">HHH", self.line.read(6))
        body = self.line.read(3)
        if not body[1] & 0x80:
            body += self.line.read(3)
            body += self.line.read(int.from_bytes(body[4:], "big"))
        if transaction is None:
            assert self.line.read(2) == crc(body), body
        else:
            assert (protocol, length) == (0, len(body)), body
        return transaction, body[2] if body[1] & 0x80 else body[6:]

    def read(self, *request):
        self.line.send(self.request(*request))
        transaction, result = self.reply()
        assert transaction == self.transaction
        return result
