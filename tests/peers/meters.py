"""Meters of DL/T 645, CJ/T 188 and DL/T 719 at the far end of a serial line.

    with ElectricityMeters(gateway.serial[1], {1001: {0xB611: bcd(220, 2)}}): ...
"""

import struct
import threading


def bcd(number, size):
    return bytes.fromhex(f"{number:0{2 * size}d}")[::-1]


def closed(frame, start=0):
    return frame + bytes([sum(frame[start:]) & 255, 0x16])


class Bus(threading.Thread):
    """What is at the far end of a line. serve() takes a request out of line.got, if one is there."""

    def __init__(self, line):
        super().__init__(daemon=True)
        self.line, self.over, self.fault = line, threading.Event(), None

    def take(self, count):
        frame, self.line.got = self.line.got[:count], self.line.got[count:]
        return frame

    def run(self):
        try:
            while not self.over.wait(0.005):
                self.line.poll()
                self.serve(self.line.got)
        except Exception as fault:
            self.fault = fault

    def __enter__(self):
        self.start()
        return self

    def __exit__(self, *_):
        self.over.set()
        self.join()
        if self.fault:
            raise self.fault


class Wire(Bus):
    def __init__(self, line, to):
        super().__init__(line)
        self.to = to

    def serve(self, got):
        self.to.send(self.take(len(got)))


class ElectricityMeters(Bus):
    """meters: {address: {identifier: value bytes}}. They send wake-up bytes, and an error for
    what they don't have."""

    def __init__(self, line, meters):
        super().__init__(line)
        self.meters = {bcd(address, 6): values for address, values in meters.items()}
        self.frozen = []

    def serve(self, got):
        if len(got) < 10 or len(got) < 12 + got[9]:
            return
        frame = self.take(12 + got[9])
        assert frame == closed(frame[:-2]) and frame[0] == frame[7] == 0x68, frame.hex()
        address, control, data = frame[1:7], frame[8], bytes(b - 0x33 & 255 for b in frame[10:-2])
        if address not in self.meters:
            return
        value = self.meters[address].get(int.from_bytes(data, "little"))
        if control == 0x16:
            self.frozen.append(data)
            control, data = 0x96, b""
        elif value is None:
            control, data = control | 0xC0, b"\x02"
        else:
            assert (control, len(data)) in ((0x01, 2), (0x11, 4)), frame.hex()
            control, data = control | 0x80, data + value
        self.line.send(b"\xfe" * 4 + closed(
            frame[:8] + bytes([control, len(data), *(b + 0x33 & 255 for b in data)])))


class WaterMeters(Bus):
    """meters: {address: (volume, volume at settlement, status word)}."""

    def __init__(self, line, meters):
        super().__init__(line)
        self.meters = {bcd(address, 7): values for address, values in meters.items()}

    def serve(self, got):
        if len(got) < 19:
            return
        frame = self.take(19)
        address = frame[5:12]
        assert frame == closed(b"\xfe\xfe\xfe\x68\x10" + address + b"\x01\x03\x1f\x90\0", 3)
        now, settled, status = self.meters[address]
        data = (b"\x1f\x90\0" + bcd(now, 4) + b"\x2c" + bcd(settled, 4) + b"\x2c" +
                bcd(20240301160000, 7) + struct.pack("<H", status))
        self.line.send(b"\xfe\xfe" + closed(frame[3:12] + bytes([0x81, len(data)]) + data))


class Terminals(Bus):
    """meters: {link address: totals}. Like real ones, they do nothing before their link is reset,
    and take a frame whose count bit hasn't changed for a repeated one. Behind a reset it is 1."""

    def __init__(self, line, meters):
        super().__init__(line)
        self.meters, self.waiting, self.last = meters, {}, {}
        self.resets = []

    def serve(self, got):
        size = 6 if got[:1] == b"\x10" else got[1] + 6 if len(got) > 1 else 2
        if len(got) < size:
            return
        frame = self.take(size)
        start = 1 if size == 6 else 4
        assert frame == closed(frame[:-2], start), frame.hex()
        control, address = struct.unpack_from("<BH", frame, start)
        if address not in self.meters:
            return
        if control == 0x40:
            self.resets.append(address)
            self.last[address] = (0, closed(b"\x10\0" + frame[2:4], 1))
        elif self.last[address][0] != control & 0x20:
            self.last[address] = (control & 0x20, self.answer(control & 15, address, frame[7:-2]))
        self.line.send(self.last[address][1])

    def answer(self, function, address, asdu):
        if function == 3:
            assert asdu[:8] == struct.pack("<BBBHBBB", 120, 1, 6, address, 11, 1, 2), asdu.hex()
            totals = b"".join(struct.pack("<BIH", i + 1, total, 0)
                              for i, total in enumerate(self.meters[address]))
            event = bytes.fromhex("03 00 f4 1d 08 07 05 03 18")
            self.waiting[address] = [
                asdu[:2] + b"\x07" + asdu[3:], b"\x02\x02\x05" + asdu[3:6] + totals + asdu[-5:],
                b"\x01\x01\x05" + asdu[3:6] + event, asdu[:2] + b"\x0a" + asdu[3:]]
            return b"\xe5"
        assert function == 10
        body = struct.pack("<BH", 8, address) + self.waiting[address].pop(0)
        return closed(bytes([0x68, len(body), len(body), 0x68]) + body, 4)
