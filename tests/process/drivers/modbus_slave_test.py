"""The whole road: Modbus devices behind the gateway, Modbus masters in front of it.

Two devices on a serial line and one on TCP have the same registers and coils. Masters see them
all in one map, on TCP and on a serial line: analog values from register 0, counters from 100,
set points from 200, breakers from coil 0. The computed points of the docs stand beside.
"""

import os
import re
import socket
import subprocess
import threading
import tty
import unittest

import sandbox
from sandbox import GATEWAY, LOCAL, PROJECT, port, wait_for

MASTERS = 1502  # the TCP port that they connect to


def collecting(number, devices, tcp, **link):
    """Devices that begin after the gateway are asked again after three seconds."""
    lines = "".join(f"{i},,,1,device{i},,,,,,,,,,,,,,,,device," for i in range(1, devices + 1))
    set_points = "".join(f",{4 * i + 1},0" for i in range(devices))
    return port(number, "MODBUS", **link, ai=4 * devices, di=2 * devices, pi=devices,
                controls=2 * devices, retry_time="0.3", wait_time="0.03",
                table=f"1,,,,,,,0,,,,,{4 * devices},1,0,{2 * devices},,,,,,,,,,{devices},"
                      f"AOCTRL,{devices}{set_points}",
                protocol=f"0,0,adp,1,0,3,30,0,{int(tcp)},{devices},{lines}end")


def forwarding(number, tcp, **link):
    return port(number, "MODBUS", **link, forwarding=True, ai=12, di=6, pi=3, controls=6,
                table="1,1,,8,40,1,,4,1,1,0,4,40,1,0,2,1,6,1,1,,2,40,1,,1,AOCTRL,3,1,5,9",
                protocol=f"0,0,a,1,0,60,30,0,{int(tcp)},1,1,,,1,gateway,,,,,,1,,,,,,,,,,map,end")


DOCS = (PROJECT / "docs/sites.md").read_text()
COMPUTED = re.search(r"(?m)^    portbegin,43,(.*\n    .*){2}", DOCS)[0].replace("\n    ", "\n").strip()
SITE = sandbox.site("modbus", ports=[COMPUTED])


def registers(master, first, count):
    """What it reads; None while the gateway is busy reading its devices."""
    answer = master.read_holding_registers(first, count, slave=1)
    return None if answer.isError() else answer.registers


def coils(master, first, count):
    answer = master.read_coils(first, count, slave=1)
    return None if answer.isError() else answer.bits[:count]


def frame(transaction, words):
    return bytes.fromhex(f"{transaction:04x} 0000 {len(bytes.fromhex(words)):04x}" + words)


class Road(unittest.TestCase):
    def setUp(self):
        self.devices = [Unit(registers={0: [10 * n + i for i in range(4)], 20: [n, n]},
                             coils={16: [n % 2, 1]}) for n in (1, 2, 3)]
        self.addCleanup(Device({1: self.devices[2]}, (LOCAL, 7502)).stop)
        self.gateway = self.enterContext(sandbox.start(SITE, serial=2))
        self.gateway.wait_running()
        self.addCleanup(Device({1: self.devices[0], 2: self.devices[1]},
                               line=self.gateway.serial[1]).stop)

    def master(self, tcp=MASTERS):
        client = ModbusTcpClient(GATEWAY, tcp, timeout=sandbox.PATIENCE)
        self.assertTrue(client.connect())
        self.addCleanup(client.close)
        return client

    def mbpoll(self, *words, line=None, write=()):
        """What mbpoll read, or None when it reports a failure."""
        where = ["-m", "rtu", "-b", "19200", "-P", "none", line] if line else [
            "-p", str(MASTERS), GATEWAY]
        done = subprocess.run(["mbpoll", "-o", "10", "-0", "-1", "-q", *words, *where, *write],
                              capture_output=True, text=True)
        if done.returncode or "failed" in done.stderr:
            return None
        return [int(row.split()[1]) for row in done.stdout.splitlines() if row.startswith("[")]

    def terminal(self, line, gives_back=False):
        """A name by which a program can open the far end of one of the gateway's lines. Its
        converter may give back what the gateway sends."""
        far, near = os.openpty()
        tty.setraw(near)

        def pump(source, sink):
            try:
                while data := os.read(source, 4096):
                    os.write(sink, data)
                    if gives_back and source == line.fd:
                        os.write(source, data)
            except OSError:
                pass
        for ends in ((far, line.fd), (line.fd, far)):
            threading.Thread(target=pump, args=ends, daemon=True).start()
        return os.ttyname(near)

    def test_values_go_up(self):
        values = [10 * n + i for n in (1, 2, 3) for i in range(4)]
        master, line = self.master(), self.terminal(self.gateway.serial[2])
        wait_for(lambda: registers(master, 0, 12) == values, "values")
        wait_for(lambda: coils(master, 0, 6) == [1, 1, 0, 1, 1, 1], "states")
        counters = [1, 1, 2, 2, 3, 3]
        wait_for(lambda: registers(master, 100, 6) == counters, "counters")
        for where in (None, line):
            self.assertEqual(self.mbpoll("-t", "4", "-r", "0", "-c", "12", line=where), values)
            self.assertEqual(self.mbpoll("-t", "0", "-r", "0", "-c", "6", line=where),
                             [1, 1, 0, 1, 1, 1])
        self.devices[1].registers[2] = 777
        self.devices[2].coils[16] = 0
        wait_for(lambda: registers(master, 6, 1) == [777], "a change")
        wait_for(lambda: coils(master, 4, 1) == [False], "the breaker's state")

    def test_computed_points(self):
        master = self.master(1503)

        def shows(analogs, digitals):
            wait_for(lambda: (registers(master, 0, 2), coils(master, 0, 2)) == (analogs, digitals),
                     f"{analogs} and {digitals}")
        shows([30, 30], [True, False])
        self.devices[0].coils[16] = self.devices[2].coils[16] = 0
        self.devices[1].registers[0] = 700
        shows([710, 0], [False, False])
        self.devices[2].coils[16] = 1
        shows([710, 30], [False, True])
        shows([710, 30], [False, False])

    def test_writes_reach_their_device_and_answers_their_master(self):
        first, other = self.master(), self.master()
        wait_for(lambda: registers(first, 8, 1) == [30], "values")
        for number in range(6):
            before = [unit.coils[16 + i] for unit in self.devices for i in (0, 1)]
            after = [bool(state) != (i == number) for i, state in enumerate(before)]
            answer = first.write_coil(number, after[number], slave=1)
            self.assertEqual(answer.value, after[number])
            wait_for(lambda: [unit.coils[16 + i] for unit in self.devices for i in (0, 1)] == after,
                     f"breaker {number} alone")
        for number, unit in enumerate(self.devices):
            self.assertFalse(first.write_registers(200 + number, [500 + number], slave=1).isError())
            wait_for(lambda: unit.holding[50] == 500 + number, "the set point")
        # A breaker that isn't there: the answer isn't what was written, but reason 1.
        other.socket.sendall(frame(7, "01 05 0006 FF00"))
        line = sandbox.Line(other.socket)
        self.assertEqual(line.read(12), frame(7, "01 05 0006 8100"))
        self.assertEqual(line.got, b"")
        self.assertEqual(self.mbpoll("-t", "4", "-r", "0", "-c", "1"), None)  # both ports are taken

    def test_a_converter_gives_no_orders(self):
        line = self.terminal(self.gateway.serial[2], gives_back=True)

        def reads():
            return self.mbpoll("-t", "4", "-r", "8", "-c", "1", line=line) == [30]
        wait_for(reads, "a value")
        for orders in (1, 2):
            self.mbpoll("-t", "0", "-r", "0", line=line, write=["0"])
            wait_for(lambda: len(self.devices[0].written) >= orders, "the order")
            for _ in range(5):
                self.assertTrue(reads())
            self.assertEqual(len(self.devices[0].written), orders)

    def test_the_next_master_is_served(self):
        read, answer = "01 03 0000 0001", "01 03 02 000a"
        master = self.master()  # keeps one of the two ports
        wait_for(lambda: registers(master, 0, 1) == [10], "values")
        strange = [frame(1, read)[:7], frame(1, read)[:5] + b"\x40\x01\x03", b"GET / HTTP/1.1\r\n\r\n",
                   frame(1, read), frame(1, read) * 3]  # the last two don't wait for their answers

        def ask(turn):
            """The first 22 bytes that a new master hears; nothing when the port isn't free yet."""
            with socket.create_connection((GATEWAY, MASTERS), sandbox.PATIENCE) as line:
                try:
                    line.sendall(frame(2 * turn, read) + frame(2 * turn + 1, read))
                    return line.recv(22, socket.MSG_WAITALL)
                except ConnectionError:
                    return b""
        for turn in range(6 * len(strange)):
            rude = sandbox.connect((GATEWAY, MASTERS))
            rude.send(strange[turn % len(strange)])
            rude.close()
            self.assertEqual(wait_for(lambda: ask(turn), "an answer"),
                             frame(2 * turn, answer) + frame(2 * turn + 1, answer))


class Pair(unittest.TestCase):
    def test_the_other_line_takes_over(self):
        lines = (collecting(n, 1, False, serial="19200,N,8,1", master=1, slave=2) for n in (1, 2))
        master_line = forwarding(41, True, net=(MASTERS, "127.0.0.1", sandbox.TCP_SERVER_SHARED))
        gateway = self.enterContext(sandbox.start(
            {**SITE, "config.ini": sandbox.config(*lines, master_line)}, serial=2))
        gateway.wait_running()
        device = Unit(registers={0: [10, 11, 12, 13]})
        first = {1: device}
        self.addCleanup(Device(first, line=gateway.serial[1]).stop)
        master = ModbusTcpClient(GATEWAY, MASTERS, timeout=sandbox.PATIENCE)
        self.addCleanup(master.close)

        def values():
            return registers(master, 0, 4)
        wait_for(lambda: values() == [10, 11, 12, 13], "values")
        master.write_coil(0, True, slave=1)
        wait_for(lambda: device.coils[16], "the breaker")
        gateway.serial[2].poll()
        self.assertEqual(gateway.serial[2].got, b"", "the line in reserve was used")

        self.addCleanup(Device({1: device}, line=gateway.serial[2]).stop)
        del first[1]
        device.registers[3] = 77
        wait_for(lambda: values() != [10, 11, 12, 13], "the other line")
        self.assertEqual(values(), [10, 11, 12, 77])
        master.write_coil(0, False, slave=1)
        wait_for(lambda: not device.coils[16], "the breaker, by the other line")


class Example(unittest.TestCase):
    def test_masters_read_the_meter_of_the_example(self):
        meter = subprocess.Popen([PROJECT / "tools/meter.py", "7502"])
        self.addCleanup(meter.wait)
        self.addCleanup(meter.kill)
        sandbox.connect(("127.0.0.1", 7502), "127.0.0.1").close()
        self.enterContext(sandbox.start(PROJECT / "example")).wait_running()

        def mbpoll(*words):
            done = subprocess.run(["mbpoll", "-o", "10", "-p", str(MASTERS), *words],
                                  capture_output=True, text=True)
            return [float(row.split()[1]) for row in done.stdout.splitlines() if row[:1] == "["]

        def values():
            return mbpoll("-1", "-t", "4:float", "-c", "8", "localhost")
        wait_for(lambda: [round(v / 10) for v in values()[:3]] == [23, 23, 23], "the voltages")
        self.assertAlmostEqual(values()[6], 50, delta=0.1)
        self.assertGreater(values()[7], 1)  # kW
        wait_for(lambda: mbpoll("-1", "-t", "0", "localhost") == [1], "the breaker's state")
        mbpoll("-t", "0", "localhost", "0")
        wait_for(lambda: mbpoll("-1", "-t", "0", "localhost") == [0], "the breaker to open")
        wait_for(lambda: values()[7] == 0, "no power behind it")


if __name__ == "__main__":
    sandbox.enter()
    # Threads, so only after entering.
    from modbusdevice import Device, Unit
    from pymodbus.client import ModbusTcpClient
    unittest.main(verbosity=2, warnings="ignore")
