"""Scripted meters of DL/T 645, CJ/T 188 and DL/T 719 on pseudo-terminals, and the gateway's own
DL/T 645 master reading its slave."""

import struct
import threading
import unittest

import sandbox
from configtool import ON, Tool
from sandbox import port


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
    and take a frame whose count bit hasn't changed for a repeated one."""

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
            self.last[address] = (None, closed(b"\x10\0" + frame[2:4], 1))
        elif self.last[address][0] != control & 0x20:
            self.last[address] = (control & 0x20, self.answer(control & 15, address, frame[7:-2]))
        self.line.send(self.last[address][1])

    def answer(self, function, address, asdu):
        if function == 3:
            assert asdu[:8] == struct.pack("<BBBHBBB", 120, 1, 6, address, 11, 1, 2), asdu.hex()
            totals = b"".join(struct.pack("<BIH", i + 1, total, 0)
                              for i, total in enumerate(self.meters[address]))
            event = bytes.fromhex("03 00 4c 1d 08 07 05 03 18")
            self.waiting[address] = [
                asdu[:2] + b"\x07" + asdu[3:], b"\x02\x02\x05" + asdu[3:6] + totals + asdu[-5:],
                b"\x01\x01\x05" + asdu[3:6] + event, asdu[:2] + b"\x0a" + asdu[3:]]
            return b"\xe5"
        assert function == 10
        body = struct.pack("<BH", 8, address) + self.waiting[address].pop(0)
        return closed(bytes([0x68, len(body), len(body), 0x68]) + body, 4)


class Meters(unittest.TestCase):
    def start(self, site, serial):
        gateway = self.enterContext(sandbox.start(site, serial=serial))
        gateway.wait_running()
        self.tool = self.enterContext(Tool())
        return gateway

    def test_old_edition_with_a_silent_meter_between_two_others(self):
        gateway = self.start(sandbox.site("dlt645"), 3)
        self.enterContext(ElectricityMeters(gateway.serial[1], {
            1001: {0xB611: bcd(220, 2), 0x9010: bcd(123450, 4)}, 1003: {0xB611: bcd(231, 2)}}))
        self.tool.expect(1, analog=[220, None, 231], counter=[1234.5, None, None],
                         digital=[1, None, 1])
        gateway.wait_console("Error Packet, error type = 0x35")
        self.assertFalse(self.tool.control(1, 1, ON))

    def test_new_edition_and_our_master_reading_our_slave(self):
        master = port(4, "DLT645", serial="2400,E,8,1", pi=2, table=",,,,,,,,,2",
                      protocol="0,0,1,77,meter,2007,0,1,2,1,5,2,5,meter,end")
        gateway = self.start(sandbox.site("dlt645", ports=[master]), 4)
        energies = b"".join(bcd(value, 4) for value in (100025, 10000, 20000, 30000, 40025))
        meter = self.enterContext(ElectricityMeters(gateway.serial[2], {
            202403010001: {0x02030000: bcd(812500, 3), 0x0001FF00: energies}}))
        self.enterContext(Wire(gateway.serial[3], gateway.serial[4]))
        self.enterContext(Wire(gateway.serial[4], gateway.serial[3]))
        self.tool.expect(2, analog=[-1.25], counter=[1000.25, 100, 200, 300, 400.25])
        self.tool.expect(4, counter=[100025, 10000])
        self.assertEqual(meter.frozen[0], b"\0\x99\x99\x99")

    def test_qz645(self):
        gateway = self.start(sandbox.site("qz645", {"2,11,meter": "2,4711,meter"}), 1)
        self.enterContext(ElectricityMeters(
            gateway.serial[1], {11: {0x00010000: bcd(1150, 4)}, 12: {0x00010000: bcd(1250, 4)}}))
        self.tool.expect(1, counter=[11.5, 12.5], digital=[1, 1])

    def test_water_meters(self):
        gateway = self.start(sandbox.site("cj188"), 1)
        self.enterContext(WaterMeters(gateway.serial[1],
                                      {12345: (1250, 1000, 0), 12346: (25, 0, 0x0104)}))
        self.tool.expect(1, analog=[12.5, 10, 0.25, 0],
                         digital=[int(i in (18, 24, 32, 33)) for i in range(34)])
        self.assertFalse(self.tool.control(1, 1, ON))

    def test_dlt719_reads_on_behind_a_silent_meter(self):
        gateway = self.start(sandbox.site("dlt719"), 1)
        bus = self.enterContext(Terminals(gateway.serial[1], {1: [11, 12], 3: [31, 32]}))
        self.tool.expect(1, counter=[11, 12, None, None, 31, 32])
        gateway.wait_console("port=1,point=2,SPA:3,SPQ:0,SPI:0,soetime:2024-3-5 7:8:7.500")
        bus.meters.update({1: [13, 14], 2: [21, 22]})
        self.tool.expect(1, counter=[13, 14, 21, 22, 31, 32])
        self.assertIn(2, bus.resets)


if __name__ == "__main__":
    sandbox.main()
