"""A101 with two scripted devices on one line, the tool, and a stand-in for the IEC 61850 server."""

import datetime
import os
import pathlib
import struct
import subprocess
import unittest

import comtrade
import linedevice
import sandbox
from configtool import OFF, ON, SELECT, Tool
from sandbox import LOCAL, wait_for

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
        self.reports, self.operated = [], []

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
                (0x3E, struct.pack(">I", 70000 * self.address))][self.inspections % 3]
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


class A101(unittest.TestCase):
    def start(self, changes):
        site = sandbox.site("a101", changes, ports=[
            sandbox.port(40, "DEMO2", net=(7102, LOCAL, sandbox.TCP_SERVER), forwarding=True)])
        self.gateway = self.enterContext(sandbox.start(site, serial=1, program=os.environ["VELOX_FEEDERS"]))
        self.line = self.enterContext(Line(self.gateway.serial[1]))
        self.tool = self.enterContext(Tool())
        self.north, self.south = self.line.feeders.values()
        wait_for(lambda: all(0x70 in codes for codes in self.line.heard.values()), "the start-up")

    def analogs(self, first, wanted):
        shown = lambda: self.tool.values(1, "analog")[first:first + len(wanted)]
        wait_for(lambda: shown() == wanted, shown)

    def test_values_events_controls_and_write_operations(self):
        self.start({",1,40,0,10,20,20,0,": ",1,0,0,0.01,0,0,0,"})
        self.assertEqual(self.line.heard[2][:9], [0x0F, 0x80, 0x0D, 0x12, 0x15, 0x0A, 0x09, 0x09, 0x70])
        self.gateway.wait_console("hardware 02.23, software 03.07")
        self.tool.expect(1, digital=[1, 0, 0, 0, 0, 1, 0, 0, 1, 1], counter=[70000, 140000])
        self.analogs(0, [1.5, -2, 50, 3, 65537, 2.5, -2, 50, 3, 65537, 0x1701, 0x703, 1000, 1001, *range(100, 108), None])
        self.analogs(270, [0x1702, 0x703, 2000, 2001, *range(200, 208), None])

        self.south.reports.append((0x22, struct.pack(">IHBB", LEAP_DAY_NOON + 61, 250, 0x80 + 24, 3)))
        logged = lambda: "".join(f.read_text(errors="replace") for f in (self.gateway.opt / "app").glob("log/port001_soe*"))
        wait_for(lambda: "12:01:01.250" in logged(), logged)
        self.assertIn("2024-02-29", logged())

        self.assertTrue(self.tool.control(1, 1, ON, SELECT))
        self.assertTrue(self.tool.control(1, 1, ON))
        self.assertTrue(self.tool.control(1, 2, OFF))
        self.assertFalse(self.tool.control(1, 3, OFF))
        self.assertEqual((self.north.operated, self.south.operated), ([7], [8]))

        server = sandbox.connect((LOCAL, 7102))
        self.addCleanup(server.close)

        def operate(*lines):
            server.send("".join(f"{line}\n" for line in lines).encode())
            return server.expect(b"\n").decode()

        self.assertEqual(operate("2 2 0 NOBODY"), "2 2 0")
        self.assertEqual(operate("2 2 0 SOUTH"), "2 2 1")
        self.assertEqual((self.north.section, self.south.section), (0, 1))
        self.assertEqual(operate("3 0 0 SOUTH"), "3 2 1")
        self.assertEqual(operate("8 2 0 SOUTH"), "8 2 1")
        self.south.settings[1] = b""
        self.assertEqual(operate("1 2 0 SOUTH"), "1 2 1")
        self.assertEqual(self.south.settings[1], words(602, 0b01, 40))
        self.assertEqual(operate("4 2222 273 SOUTH", "6 0 0 SOUTH"), "6 0 1")
        self.assertEqual(operate("4 77 276 SOUTH", "7 0 0 SOUTH"), "7 0 1")
        self.assertEqual(self.south.coefficients, words(2000, 2222))
        self.assertEqual(self.south.config, words(200, 201, 77, *range(203, 266)))
        self.assertFalse({0x07, 0x0B, 0x0C, 0x16} & set(self.line.heard[1]))
        self.north.coefficients, self.south.coefficients = words(11, 12), words(21, 22)
        self.assertEqual(operate("9 0 0 ALL"), "9 0 1")
        values = self.tool.values(1, "analog")
        self.assertEqual(values[12:14] + values[272:277], [11, 12, 21, 22, 200, 201, 77])
        self.assertEqual(operate("10 0 0 NORTH"), "10 0 1")

    def test_logs_and_waves_go_to_the_card(self):
        card = pathlib.Path("/media/card/COMTRADE")
        card.parent.mkdir()
        self.start({",1,40,0,10,20,20,0,": ",1,0.1,0,0,0.1,0.1,0,"})
        self.south.reports.append(
            (0x2E, struct.pack(">HHI5H", 9, 2024, LEAP_DAY_NOON, 5, 1, 2, 3, 4) + words(*[1234] * 23)))
        log = lambda kind: "".join(f.read_text() for f in card.glob(kind + "_????????.log"))
        for kind, text in [
                ("OperationLog", "OperationLog16\t 2024-12-31 23:59:58\t Close\t point2\n"),
                ("AbnormalLog", "AbnormalLog0\t 2024-12-31 23:59:58\t Close\t point3\n"),
                ("FaultReport", "Unit1\t FaultReport9\t 2024-02-29 12:00:00.005\t FaultId1\t AlaramId2\t "
                                "ExternSwitching3\t FaultPhase4\n\tIap=    12.34A\tIbp=")]:
            wait_for(lambda: text in log(kind), lambda: log(kind))
        second = card / "FTU$01$002_20240229_120000100.cfg"  # the first is the other device's
        wait_for(second.exists, lambda: list(card.iterdir()))
        record = comtrade.load(second)
        self.assertEqual((record.station, record.rate, record.times[2]), ("FTU", 12800, 156.25))
        self.assertEqual(record.first, datetime.datetime(2024, 2, 29, 12))
        self.assertEqual([(c.name, c.component, c.a) for c in record.analogs],
                         [("Ia", "馈线", 0.25), ("Ua", "母线", 0.5)])
        self.assertEqual(record.analogs[1].samples, [-n for n in range(SAMPLES)])
        self.assertEqual(record.digitals[0].states, [0] * 160 + [1] * (SAMPLES - 160))
        self.assertEqual(card.stat().st_mode & 0o700, 0o700)


if __name__ == "__main__":
    sandbox.enter()
    sandbox.own_root()
    pathlib.Path("/media").mkdir(exist_ok=True)
    subprocess.run(["mount", "-t", "tmpfs", "cards", "/media"], check=True)
    unittest.main(verbosity=2, warnings="ignore")
