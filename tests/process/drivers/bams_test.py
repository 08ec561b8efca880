"""BAMS polls scripted battery systems and serves scripted masters, on serial lines and on TCP."""

import struct
import unittest

import sandbox
from bams import GENERAL, TEMPERATURES, VOLTAGES, Battery, Master
from configtool import Tool
from sandbox import LOCAL

ALARMS = [1] + [0] * 14 + [1]


def cluster(n):
    return {VOLTAGES: struct.pack(">4H", *range(3000 + 100 * n, 3004 + 100 * n)),
            TEMPERATURES: struct.pack(">2h", 250 + n, -55),
            GENERAL: struct.pack(">f", -12.5 * n) + b"\x01\x80"}


def analogs(n):
    return [3 + n / 10 + cell / 1000 for cell in range(4)] + [25 + n / 10, -5.5, -12.5 * n]


class Bams(unittest.TestCase):
    def setUp(self):
        self.on_line, self.on_tcp = {1: cluster(1), 2: cluster(2)}, {1: cluster(3)}
        self.enterContext(Battery(self.on_tcp, 7503))
        site = sandbox.site("bams", {"abd,,30": "abd,,5"})
        self.gateway = self.enterContext(sandbox.start(site, serial=2))
        self.enterContext(Battery(self.on_line, self.gateway.serial[1]))
        self.tool = self.enterContext(Tool())
        self.expect_values()

    def expect_values(self):
        self.tool.expect(1, analog=analogs(1) + analogs(2), digital=ALARMS * 2 + [1])
        self.tool.expect(40, analog=analogs(3), digital=ALARMS)

    def test_systems_go_offline_and_come_back(self):
        away = dict(self.on_line), dict(self.on_tcp)
        self.on_line.clear()
        self.on_tcp.clear()
        self.tool.expect(1, analog=[None] * 14, digital=[None] * 32 + [0])
        self.tool.expect(40, analog=[None] * 7)
        self.on_line.update(away[0])
        self.on_tcp.update(away[1])
        self.expect_values()

    def test_masters_read_what_was_polled(self):
        serial = Master(self.gateway.serial[2], tcp=False)
        tcp = Master(sandbox.connect((LOCAL, 1503)), tcp=True)
        for master, served in ((serial, cluster(1)), (tcp, cluster(3))):
            self.assertEqual(master.read(1, VOLTAGES, 4), served[VOLTAGES])
            self.assertEqual(master.read(1, TEMPERATURES, 2), served[TEMPERATURES])
            self.assertEqual(master.read(1, GENERAL, 2), served[GENERAL][:4])
            self.assertEqual(master.read(1, VOLTAGES + 4, 1), 12)
            self.assertEqual(master.read(1, GENERAL, 4), 8)

        # Two requests in one piece are answered each under its own number.
        tcp.line.send(tcp.request(1, TEMPERATURES, 2) + tcp.request(1, 0, 1))
        self.assertEqual([tcp.reply(), tcp.reply()], [(6, cluster(3)[TEMPERATURES]), (7, 12)])


if __name__ == "__main__":
    sandbox.main()
