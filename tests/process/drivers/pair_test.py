"""Two lines lead to the same devices. When one falls silent, everything goes over the other, and
those above don't notice: neither a Modbus master nor a host that calls in later."""

import struct
import unittest

import sandbox
from hostlink import Host
from modbus_slave_test import MASTERS, collecting
from sandbox import GATEWAY, PEERS, port, wait_for

MAP = "\r\n".join(["1,YCCMD,3,0,8", "1,YAOXINCMD,1,0,4", "1,YKCMD,5,1,0,0,0,0,1,0,65280,0",
                   "2,YSCMD,6,200,0", ",,6,201,0", ""])
SITE = {**sandbox.site("modbus"), "config.ini": sandbox.config(
            *(collecting(n, 2, False, serial="19200,N,8,1", master=1, slave=2) for n in (1, 2)),
            port(41, "MODBUS", net=(MASTERS, "127.0.0.1", sandbox.TCP_SERVER_SHARED),
                 forwarding=True, ai=8, di=4, controls=4,
                 table="1,1,,8,1,1,0,4,1,4,AOCTRL,2,1,5",
                 protocol="0,0,a,1,0,60,30,0,1,1,1,,,1,gateway,,,,,,1,,,,,,,,,,map,end"),
            i4=PEERS[0], i5=PEERS[1]),
        "inf/map.inf": MAP}


class Pair(unittest.TestCase):
    def test_the_other_line_takes_over(self):
        gateway = self.enterContext(sandbox.start(SITE, serial=2))
        gateway.wait_running()
        units = {n: Unit(registers={0: [10 * n] * 4}) for n in (1, 2)}
        first, second = (Device(units, line=gateway.serial[n]) for n in (1, 2))
        self.addCleanup(second.stop)
        master = ModbusTcpClient(GATEWAY, MASTERS, timeout=sandbox.PATIENCE)
        self.addCleanup(master.close)

        def shows(value):
            return master.read_holding_registers(4, 1, slave=1).registers == [value]
        wait_for(lambda: shows(20), "a value over the first line")
        first.stop()
        units[2].registers[0] = 777
        wait_for(lambda: shows(777), "a value over the second line")

        self.assertFalse(master.write_coil(0, True, slave=1).isError())
        wait_for(lambda: units[1].coils[16] == 1, "the breaker")
        self.assertFalse(master.write_register(201, 5, slave=1).isError())
        wait_for(lambda: units[2].holding[50] == 5, "the second device's set point")

        host = Host(0)  # it knows both lines as the first port
        self.addCleanup(host.close)
        host.accept()
        host.announce()
        host.send(53, 0, struct.pack("<BHBB", 0, 2, 2, 1))
        host.expect(53, 0, struct.pack("<HB", 2, 1))
        self.assertEqual(units[1].coils[17], 1)


if __name__ == "__main__":
    sandbox.enter()
    # Threads, so only after entering.
    from modbusdevice import Device, Unit
    from pymodbus.client import ModbusTcpClient
    unittest.main(verbosity=2, warnings="ignore")
