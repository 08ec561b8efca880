"""Scripted meters of DL/T 645, CJ/T 188 and DL/T 719 on pseudo-terminals, and the gateway's own
DL/T 645 master reading its slave."""

import unittest

import sandbox
from configtool import ON, Tool
from meters import ElectricityMeters, Terminals, WaterMeters, Wire, bcd
from sandbox import port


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
