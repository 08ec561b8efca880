"""A protection host, at a port with the driver LRWORKSPROTECT.

    host = Host(relay=17)           # the relay's address; it is on the gateway's port 1
    host.ask(1)                     # a function, and its data
    port, message, function, data = host.message()
"""

import struct
import time

import sandbox

SYNC = b"\xEB\x90" * 3
NOBODY = 0xFFFFFFFF
COMMAND, DATA, ALIVE = 1, 2, 240
TAKEN, SETTINGS, DONE, EVENT = 2, 3, 4, 19


class Host:
    def __init__(self, relay, port=1, address=(sandbox.LOCAL, 7000), own=None):
        self.relay, self.port = relay, port
        self.line = sandbox.connect(address, own)

    def ask(self, function, data=b"", message=5):
        content = struct.pack(">IIBBII", message, self.relay, 255, 1, function, 0) + data
        self.line.send(SYNC + struct.pack(">III", COMMAND, self.port - 1, len(content)) + content)

    def message(self, skip=None):
        """Port, message number, function and data of the next message that isn't a sign of life, nor of
        the function `skip`."""
        end = time.monotonic() + sandbox.PATIENCE
        while True:
            assert time.monotonic() < end, "nothing but signs of life"
            self.line.expect(SYNC)
            kind, number, length = struct.unpack(">III", self.line.read(12))
            data = self.line.read(length)
            if kind == DATA:
                message, address, _, _, function, _ = struct.unpack(">IIBBII", data[:18])
                assert address == self.relay, address
                if function == skip:
                    continue
                return number, message, function, data[18:]

    def close(self):
        self.line.close()
