#!/usr/bin/env python3
"""A small three-phase meter with a breaker, for trying the gateway without devices.

    tools/meter.py [TCP PORT]

It speaks Modbus TCP as unit 1 and ends with the shell that started it.
Registers 0 to 9, input and holding ones: phase voltages in 0.1 V, phase currents in 0.01 A, the
frequency in 0.01 Hz, the power in W as a float, and the power factor in 0.001; 16 and 17, and
again 20 and 21: the energy in Wh. 50 to 53 show the first four until they are written. Coil 0 is
the breaker, 1 to 31 are spare ones; discrete inputs show their states.
"""

import contextlib
import ctypes
import math
import signal
import socketserver
import struct
import sys
import threading
import time


class Meter:
    def __init__(self):
        self.lock = threading.Lock()
        self.closed, self.written = [True] * 32, {}
        self.energy, self.since = 1_234_000.0, time.monotonic()

    def registers(self):
        """Everything it measures now, by register."""
        with self.lock:
            now = time.monotonic()
            wave = [math.sin(now / 7 + phase * 2.1) for phase in range(3)]
            volts = [230 + 2 * w for w in wave]
            amps = [(12 + 3 * w) * self.closed[0] for w in wave]
            power = sum(v * a for v, a in zip(volts, amps))
            self.energy += power * (now - self.since) / 3600
            self.since = now
        words = [round(10 * v) for v in volts] + [round(100 * a) for a in amps]
        words += [5000 + round(2 * wave[0])]
        words += [*struct.unpack(">2H", struct.pack(">f", power)), 1000]
        energy = divmod(int(self.energy), 65536)
        found = dict(enumerate(words)) | {50 + n: words[n] for n in range(4)} | self.written
        return found | dict(zip((16, 17, 20, 21), energy * 2))

    def answer(self, request):
        """The reply to a request, both without address."""
        function, address, value = struct.unpack(">BHH", request[:5])
        if function in (3, 4):
            words = self.registers()
            if all(address + i in words for i in range(value)) and 0 < value <= 125:
                data = struct.pack(f">{value}H", *(words[address + i] for i in range(value)))
                return bytes([function, len(data)]) + data
        elif function in (1, 2):
            asked = self.closed[address:address + value]
            if 0 < len(asked) == value:
                data = sum(on << n for n, on in enumerate(asked)).to_bytes((value + 7) // 8, "little")
                return bytes([function, len(data)]) + data
        elif function == 5:
            if address < len(self.closed) and value in (0, 0xFF00):
                self.closed[address] = value != 0
                return request[:5]
        elif function == 6:
            if 50 <= address < 54:
                self.written[address] = value
                return request[:5]
        else:
            return bytes([function | 0x80, 1])
        return bytes([function | 0x80, 2])


class Connection(socketserver.StreamRequestHandler):
    def handle(self):
        with contextlib.suppress(ConnectionError):
            self.serve()

    def serve(self):
        while len(head := self.rfile.read(7)) == 7:
            transaction, protocol, length, unit = struct.unpack(">HHHB", head)
            request = self.rfile.read(length - 1) if 6 <= length <= 254 else b""
            if protocol != 0 or len(request) < 5:
                return
            if unit == 1:
                reply = self.server.meter.answer(request)
                self.wfile.write(struct.pack(">HHHB", transaction, 0, len(reply) + 1, unit) + reply)


class Server(socketserver.ThreadingTCPServer):
    allow_reuse_address = daemon_threads = True
    meter = Meter()


if __name__ == "__main__":
    ctypes.CDLL(None).prctl(1, signal.SIGTERM)  # when the parent ends
    signal.signal(signal.SIGINT, signal.SIG_DFL)
    with Server(("127.0.0.1", int(sys.argv[1]) if len(sys.argv) > 1 else 7502), Connection) as server:
        server.serve_forever()
