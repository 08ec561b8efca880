"""A101 with two scripted devices on one line, the tool, and a stand-in for the IEC 61850 server."""

import datetime
import os
import pathlib
import struct
import subprocess
import unittest

import comtrade
import sandbox
from a101feeders import LEAP_DAY_NOON, SAMPLES, Line, words
from configtool import OFF, ON, SELECT, Tool
from sandbox import LOCAL, wait_for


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
        second = card / "FTU2$01$001_20240229_120000100.cfg"
        wait_for(second.exists, lambda: list(card.iterdir()))
        record = comtrade.load(second)
        self.assertEqual((record.station, record.rate, record.times[2]), ("FTU2", 12800, 156.25))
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
