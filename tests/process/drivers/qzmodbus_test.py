"""QZMODBUS polls and controls devices that python3-pymodbus plays, on a serial line and on TCP."""

import struct
import unittest

import sandbox
from configtool import OFF, ON, SELECT, Tool
from modbusdevice import Device, Unit
from sandbox import LOCAL


def analogs(n):
    return [-100 * n, -100000 * n, 230.5 + n]


def unit(n):
    words = struct.unpack(">5H", struct.pack(">hif", *analogs(n)))
    return Unit(registers={0: list(words), 20: [n, 5]}, coils={16: [1, 0]})


class QzModbus(unittest.TestCase):
    def setUp(self):
        self.on_line, self.on_tcp = {1: unit(1), 2: unit(2)}, {1: unit(3)}
        self.addCleanup(Device(self.on_tcp, (LOCAL, 7504)).stop)
        site = sandbox.site("qzmodbus", {"adp,3,30": "adp,3,5"})
        self.gateway = self.enterContext(sandbox.start(site, serial=1))
        self.addCleanup(Device(self.on_line, line=self.gateway.serial[1]).stop)
        self.tool = self.enterContext(Tool())
        self.expect_values()

    def expect_values(self):
        self.tool.expect(1, analog=analogs(1) + analogs(2), digital=[1, 0, 1, 0, 1, 1],
                         counter=[65541, 131077])
        self.tool.expect(40, analog=analogs(3), digital=[1, 0], counter=[196613])

    def test_controls_reach_their_device(self):
        self.assertTrue(self.tool.control(1, 1, OFF, SELECT))
        self.assertFalse(self.tool.control(1, 5, ON))
        self.assertTrue(self.tool.control(1, 4, ON))
        self.assertTrue(self.tool.control(40, 1, OFF))
        self.tool.expect(1, digital=[1, 0, 1, 1, 1, 1])
        self.tool.expect(40, digital=[0, 0])

    def test_devices_go_offline_and_come_back(self):
        away = self.on_line.pop(1), self.on_tcp.pop(1)
        self.tool.expect(1, analog=[None] * 3 + analogs(2), digital=[None, None, 1, 0, 0, 1],
                         counter=[None, 131077])
        self.tool.expect(40, analog=[None] * 3)
        self.gateway.wait_console("端口40 QzModbus关闭Tcp通讯")
        self.on_line[1], self.on_tcp[1] = away
        self.expect_values()


if __name__ == "__main__":
    sandbox.main()
