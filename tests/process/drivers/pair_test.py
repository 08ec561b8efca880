"""Two lines lead to the same devices. When one falls silent, everything goes over the other, and
those above don't notice: neither a Modbus master nor a host that calls in later."""

import struct
import unittest

import sandbox
from hostlink import Host
from modbus_slave_test import MASTERS, registers
from sandbox import GATEWAY, PEERS, wait_for

HOSTS = ["configbegin,128,,,,,", f"configbegin,128,,,,{PEERS[0]},{PEERS[1]}"]


class Pair(unittest.TestCase):
    def test_the_other_line_takes_over(self):
        gateway = self.enterContext(sandbox.start(sandbox.site("pair", {HOSTS[0]: HOSTS[1]}), serial=2))
        gateway.wait_running()
        units = {n: Unit(registers={0: [10 * n] * 4}) for n in (1, 2)}
        first, second = (Device(units, line=gateway.serial[n]) for n in (1, 2))
        self.addCleanup(second.stop)
        master = ModbusTcpClient(GATEWAY, MASTERS, timeout=sandbox.PATIENCE)
        self.addCleanup(master.close)

        def shows(value):
            return registers(master, 4, 1) == [value]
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
