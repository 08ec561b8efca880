"""A101 feeder devices at the addresses 1 and 2 of a serial line, as example/sites/a101 has them.

    with Line(gateway.serial[1]) as line:
        line.feeders[1].operated        # the device's numbers: 7 closes, 8 opens
"""

import struct

import linedevice

LEAP_DAY_NOON = (31 + 28) * 86400 + 12 * 3600
SAMPLES = 600


def crc(data):
    rest = 0
    for byte in data:
        rest ^= byte
        for _ in range(8):
            rest = (rest << 1 ^ (7 if rest & 0x80 else 0)) & 0xFF
    return bytes([rest ^ 0xFF])


def words(*values):
    return b"".join(struct.pack(">H", v & 0xFFFF) for v in values)


def reals(*values):
    return b"".join(b[2:] + b[:2] for b in (struct.pack(">f", v) for v in values))


class Feeder:
    def __init__(self, address):
        self.address, self.section, self.inspections = address, 0, 0
        self.coefficients = words(1000 * address, 1000 * address + 1)
        self.config = words(*range(100 * address, 100 * address + 66))
        self.settings = [words(500 + address, 0b10, 30), words(600 + address, 0b01, 40)]
        self.reports, self.operated, self.energy = [], [], 70000 * address

    def wave(self, number):
        head = struct.pack(">HIH8x", 2024, LEAP_DAY_NOON, 100) + reals(5, 100, 0.25, 0.5)
        samples = words(*[0] * 10, *[0xFFFF] * 886, *(v for n in range(SAMPLES) for v in (n, -n)))
        parts = [head + samples[:900]] + [samples[at:at + 1200] for at in range(900, len(samples), 1200)]
        status = 0xAA if number == 0 else 0x55 if number == len(parts) - 1 else 0
        frame = struct.pack(">3BH3BH", 0x80, self.address, 0xBF, len(parts[number]), 0, 1, status,
                            number) + parts[number]
        return frame + bytes([sum(frame) & 0xFF])

    def answer(self, code, data):
        if code == 0x02:
            self.inspections += 1
            return self.reports.pop(0) if self.reports else [
                (0x3D, reals(self.address + 0.5, -2, 50)), (0x3C, bytes([self.address, 0, 0, 0])),
                (0x3E, struct.pack(">I", self.energy))][self.inspections % 3]
        if code == 0x05:
            self.operated.append(data[0])
        elif code == 0x07:
            assert data[-2:] == crc(data[4:-2]) + b"\0"
            self.offered = data[4:-2]
        elif code == 0x08:
            self.settings[data[0]] = self.offered
        elif code == 0x09:
            data = words(self.address, data[0]) + self.settings[data[0]] + crc(self.settings[data[0]]) + b"\0"
        elif code in (0x0A, 0x0B):
            self.section = data[1] if code == 0x0B else self.section
            data = bytes([self.section])
        elif code in (0x0C, 0x12, 0x15, 0x16):
            name = "coefficients" if code < 0x15 else "config"
            if len(data) > 1:
                assert data[-1:] == crc(data[1:-1])
                setattr(self, name, data[1:-2])
            data = getattr(self, name) + crc(getattr(self, name)) + b"\0"
        elif code in (0x82, 0x83):
            return code + 0x40, struct.pack(">HH7B", data[0], 2024, 12, 31, 23, 59, 58, 0x80, self.address)
        elif code == 0x80:
            return 0xC0, bytes([self.address, 23])
        return code + 0x20, {0x0D: b"\3\7", 0x0F: struct.pack(">HIH", 2024, 0, 0), 0x70: bytes(4),
                             0x71: words(3, 0, 1, 1)}.get(code, data)


class Line(linedevice.Device):
    def __init__(self, line):
        super().__init__(line)
        self.feeders = {1: Feeder(1), 2: Feeder(2)}
        self.heard = {1: [], 2: []}

    def serve(self):
        head = self.read(8)
        feeder, code = self.feeders[head[0]], head[2]
        rest = self.read(2 if code == 0x1F else head[3] + 1)
        self.heard[head[0]].append(code)
        if code == 0x1F:
            assert rest[1] == sum(head + rest[:1]) & 0xFF
            return self.line.send(feeder.wave(head[7] << 8 | rest[0]))
        assert rest[-1:] == crc(head + rest[:-1])
        code, data = feeder.answer(code, rest[:-1])
        frame = bytes([0x80, feeder.address, code, len(data), 0, 1, 0, 0]) + data
        self.line.send(b"\xFF\x80" + frame + crc(frame))
