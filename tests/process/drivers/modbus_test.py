"""The gateway polls Modbus devices that python3-pymodbus plays, over TCP and a serial line."""

import struct
import time
import unittest

import sandbox
from configtool import OFF, ON, Tool
from sandbox import PEERS, port, wait_for

METER = """\
1,YCCMD,4,0,9
4,AIREG,1,1,l2,1,f2,1,f4,1
1,YAOXINCMD,1,16,3
1,YMCMD,4,20,2
1,SOECMD,3,100,4
3,YKCMD,5,1,0,16,0,0,1,16,65280,0
,,6,2,0,40,1,600,41,2,0,1,40,3,600,41,4,0
,,5,1,0,18,0,0,1,18,65280,0
1,YSCMD,16,50,0
1,CHKTIMECMD,16,60,4
""".replace("\n", "\r\n")
ANALOGS = [-1234, -123456, 230.5, 50.0625]
COUNT = 70000


def registers(number, order, code):
    """A number in the device's byte order, as registers."""
    data = struct.pack(code, number)
    words = [data[i:i + 2] for i in range(0, len(data), 2)]
    if order in (0, 2):
        words.reverse()
    if order in (0, 3):
        words = [w[::-1] for w in words]
    return [int.from_bytes(w, "big") for w in words]


def unit(order=1):
    analogs = [word for number, code in zip(ANALOGS, (">h", ">i", ">f", ">d"))
               for word in registers(number, order, code)]
    return Unit(registers={0: analogs, 20: registers(COUNT, order, ">I")}, coils={16: [1, 0, 1]})


def line(number, orders=(1,), *, tcp, offline=30, retry_time=1, **more):
    """A port with a device for each byte order, at addresses 1, 2, ... One that answers late, or
    begins after the gateway, is asked again after three seconds."""
    count = len(orders)
    meters = "".join(f"{i},,,{order},meter{i},,,,,,,,,,,,,,,,meter," for i, order in
                     enumerate(orders, 1))
    link = {"net": (502, PEERS[0], sandbox.TCP_CLIENT)} if tcp else {"serial": "19200,N,8,1"}
    controls = 3 * count
    return port(number, "MODBUS", **link, ai=4 * count, di=3 * count, pi=count, controls=controls,
                table=f"1,,,,,,,0,,,,,{4 * count},1,0,{controls},,,,,,,,,,{count},AOCTRL,1,1,1",
                protocol=f"0,0,adpe,1,0,3,{offline},0,{int(tcp)},{count},{meters}end",
                retry_time=retry_time, wait_time="0.03", **more)


class Modbus(unittest.TestCase):
    def start(self, *ports, serial=0):
        gateway = sandbox.start({"config.ini": sandbox.config(*ports), "inf/meter.inf": METER},
                                serial=serial)
        self.enterContext(gateway)
        gateway.wait_running()
        self.tool = self.enterContext(Tool())
        return gateway

    def device(self, units, **where):
        device = Device(units, **where)
        self.addCleanup(device.stop)
        return device

    def wait_points(self, on, kind, expected, seconds=sandbox.PATIENCE):
        def seen():
            return self.tool.points(on, kind)
        wait_for(lambda: [(valid, round(value, 4)) for valid, value, _ in seen()] == expected,
                 lambda: f"{expected}, got {seen()}", seconds)

    def expect_values(self, on, devices):
        self.wait_points(on, "analog", [(True, round(v, 4)) for v in ANALOGS] * devices)
        self.wait_points(on, "digital", [(True, 1), (True, 0), (True, 1)] * devices)
        self.wait_points(on, "counter", [(True, COUNT)] * devices)

    def test_values_in_every_format_and_byte_order(self):
        units = {i + 1: unit(i) for i in range(4)}
        self.device(units, address=(PEERS[0], 502))
        gateway = self.start(line(1, range(4), tcp=False), line(40, range(4), tcp=True), serial=1)
        self.device(units, line=gateway.serial[1])
        self.expect_values(1, 4)
        self.expect_values(40, 4)
        units[1].coils[17] = 1
        self.wait_points(40, "digital", [(True, 1)] * 3 + [(True, s) for s in (1, 0, 1)] * 3)

    def test_controls_set_points_and_events(self):
        for tcp in (True, False):
            with self.subTest(tcp=tcp):
                gateway = self.start(line(40 if tcp else 1, tcp=tcp), serial=1)
                on, relay = 40 if tcp else 1, unit()
                self.device({1: relay}, **({"address": (PEERS[0], 502)} if tcp else
                                           {"line": gateway.serial[1]}))
                self.expect_values(on, 1)
                self.assertTrue(self.tool.control(on, 1, OFF))
                self.assertEqual(relay.coils[16], 0)
                self.assertTrue(self.tool.control(on, 3, OFF))
                self.wait_points(on, "digital", [(True, 0)] * 3)

                # Two steps, 0.6 s apart; nobody answers for a register.
                asked = time.monotonic()
                self.tool.send_control(on, 2, ON)
                wait_for(lambda: relay.holding[40] == 3, "the first step")
                wait_for(lambda: relay.holding[41] == 4, "the second step")
                self.assertGreater(time.monotonic() - asked, 0.5)

                self.tool.set_point(on, 1, 12.5)
                wait_for(lambda: [relay.holding[50], relay.holding[51]] ==
                         registers(12.5, 1, ">f"), "the set point")

                # Point 2 went on at 2024-03-01 07:56:48.250 UTC.
                relay.holding[100] = [0x0201, 0x65E1, 0x8A40, 250]
                self.assertEqual(self.tool.event(on)[:5], (1, 1, 250, 48, 56))
                self.doCleanups()

    def test_a_device_that_is_pulled_away(self):
        line_units, net_units = {1: unit(), 2: unit()}, {1: unit()}
        self.device(net_units, address=(PEERS[0], 502))
        gateway = self.start(line(1, (1, 1), tcp=False, offline=5, retry_time=0.3),
                             line(40, tcp=True, offline=5, retry_time=0.3), serial=1)
        self.device(line_units, line=gateway.serial[1])
        self.expect_values(1, 2)
        self.expect_values(40, 1)

        away = line_units.pop(1), net_units.pop(1)
        gone = [(False, round(v, 4)) for v in ANALOGS]
        here = [(True, round(v, 4)) for v in ANALOGS]
        self.wait_points(1, "analog", gone + here)
        self.wait_points(40, "analog", gone)
        line_units[2].coils[17] = 1  # the other one is polled on
        self.wait_points(1, "digital", [(False, 1), (False, 0), (False, 1)] + [(True, 1)] * 3)

        line_units[1], net_units[1] = away
        self.wait_points(40, "analog", here)
        self.wait_points(1, "analog", here + here)

    def test_the_clock_is_set_at_the_full_minute(self):
        meter = unit()
        self.device({1: meter}, address=(PEERS[0], 502))
        self.start(line(40, tcp=True, check_time=3, clock_every=30))
        wait_for(lambda: meter.holding[60] != 0, "the clock", 60 + sandbox.PATIENCE)
        now = time.localtime()
        year, day, minute, second = (meter.holding[60 + i] for i in range(4))
        self.assertEqual((year, day), (now.tm_year, now.tm_mon << 8 | now.tm_mday))
        self.assertLess((now.tm_hour * 60 + now.tm_min - (minute >> 8) * 60 - (minute & 255)), 2)
        self.assertLess(second, 5000)  # requests that wait for an answer go first


if __name__ == "__main__":
    sandbox.enter()
    from modbusdevice import Device, Unit  # noqa: E402 (threads, so only after entering)
    unittest.main(verbosity=2)
