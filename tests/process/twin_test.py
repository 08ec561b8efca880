"""Two front ends beside each other: one of them polls the devices, and which one it is
follows what happens to them and to the network between them."""

import os
import re
import signal
import time
import unittest

import mms
import sandbox
from configtool import ON, Tool
from sandbox import GATEWAY, LOCAL, PEERS, TWIN, wait_for

PING = 5  # seconds: longer than from one ping to the next one
TAKEOVER = 10, 25  # seconds of silence after which the other unit polls: at least, at most
PAUSE = 1  # seconds without a question, as a loaded machine makes them, are no change yet
HALT = 2  # more seconds without one that such a machine may make

SITE = {"config.ini": sandbox.config(sandbox.port(1, "METER", serial="9600,N,8,1"),
                                     i8=GATEWAY, i10=TWIN, i15=1)}

PAIR, A_SENDS_AND_BOTH_ARE_HEARD = 0x0217, 0b1101  # the tool's question for it


def wait_for_pair():
    """Until each of the two has heard the other one, and A polls."""
    for address in GATEWAY, TWIN:
        with Tool(address) as tool:
            wait_for(lambda: tool.ask(1, PAIR, b"")[0] == A_SENDS_AND_BOTH_ARE_HEARD, "a pair")


def hurries(unit):
    """Whether it pings twice a second, and not every three seconds: it knows that it is cut off."""
    sent, end = unit.datagrams(), time.monotonic() + 2
    while time.monotonic() < end:
        if unit.datagrams() >= sent + 2:
            return time.monotonic() < end
        time.sleep(0.01)
    return False


class Twins(unittest.TestCase):
    def start(self, twin):
        gateway = sandbox.start(SITE, serial=1, program=os.environ["VELOX_ECHO"], twin=twin)
        self.polls[twin] = -1000.0
        self.units[twin] = self.enterContext(gateway)

    def stop(self, twin):
        self.units.pop(twin).stop()

    def watch(self):
        """Who polls at the moment: a meter is asked ten times a second."""
        now = time.monotonic()
        for twin, unit in self.units.items():
            line = unit.serial[1]
            line.poll()
            if line.got:
                self.polls[twin] = now
            line.got = b""
        polling = {twin for twin in self.units if now - self.polls[twin] < PAUSE}
        if len(polling) == 2:
            self.both += now - self.last
        self.last = now
        return polling

    def until(self, polling, seconds, what):
        """Seconds until only these units, or this many, poll; and they go on."""
        began = self.last = time.monotonic()
        self.both = 0.0
        def so():
            now = self.watch()
            return now if polling in (now, len(now)) else None
        polling = sandbox.wait_for(so, what, seconds)
        took = time.monotonic() - began
        now, seen = polling, time.monotonic()
        steady = seen + PING
        while time.monotonic() < steady or now != polling:
            now = self.watch()
            self.assertLessEqual(now, polling, what)  # nobody else
            seen = time.monotonic() if now == polling else seen
            self.assertLess(time.monotonic() - seen, HALT, what)
            time.sleep(0.01)
        print(f"  {what}: {took:.1f} s, both polled for {self.both:.1f} s", flush=True)
        return took

    def test_one_of_them_polls(self):
        a, b = False, True
        self.units, self.polls = {}, {}
        self.start(a)
        self.start(b)
        self.until(1, sandbox.PATIENCE, "both start: one of them polls")  # the first, or else A
        self.assertLess(self.both, 1)

        self.units[b].cut()
        took = self.until({a, b}, TAKEOVER[1], "the network is cut: each polls what it reaches")
        self.assertGreater(took, TAKEOVER[0] - PING)
        self.units[b].mend()
        self.until({a}, 2 * PING, "the network is back: A goes on")

        self.stop(a)
        took = self.until({b}, TAKEOVER[1], "A stops: B polls")
        self.assertGreater(took, TAKEOVER[0] - PING)
        self.start(a)
        self.units[a].wait_running()
        self.until({b}, PING, "A is back: B goes on")
        self.assertEqual(self.both, 0)
        with Tool(GATEWAY) as tool:
            self.assertFalse(tool.control(1, 3, ON), "a unit in reserve carries nothing out")

        self.stop(b)
        self.until({a}, TAKEOVER[1], "B stops: A polls")

        self.start(b)
        self.units[b].wait_running()
        self.until({a}, PING, "B is back: A goes on")
        self.units[a].signal(signal.SIGSTOP)
        self.until({b}, TAKEOVER[1], "A hangs: B polls")
        self.units[a].signal(signal.SIGCONT)
        self.units[a].wait_log("asks its twin who sends")
        self.watch()  # a question that it had begun still leaves
        self.polls[a] = -1000.0
        self.until({b}, PING, "A is awake again: B goes on")
        self.assertEqual(self.both, 0)

    def test_who_was_cut_off_serves_no_old_values(self):
        from modbusdevice import Device, Unit  # it has threads
        from pymodbus.client import ModbusTcpClient
        from pymodbus.exceptions import ConnectionException
        site = sandbox.site("modbus", {
            sandbox.front_end(): sandbox.front_end(i8=TWIN, i10=GATEWAY, i15=1),
            "portbegin,40,7502,127.0.0.1": f"portbegin,40,502,{PEERS[0]}"})
        unit = Unit(registers={0: [10]})
        units = {1: unit}
        device = Device(units, (PEERS[0], 502))
        self.addCleanup(device.stop)
        a = self.enterContext(sandbox.start(site, serial=2, twin=True))
        a.wait_log("front end A sends")
        self.enterContext(sandbox.start(site, serial=2))

        def read(address):
            """What a master gets there: "busy" without a value, None when nobody serves him."""
            master = ModbusTcpClient(address, 1502, timeout=PAUSE)
            try:
                if not master.connect():
                    return None
                answer = master.read_holding_registers(8, 1, slave=1)
                return "busy" if answer.isError() else answer.registers[0]
            except ConnectionException:  # it has just closed
                return None
            finally:
                master.close()
        wait_for(lambda: read(TWIN) == 10, "a value")
        wait_for_pair()
        self.assertIsNone(read(GATEWAY), "a unit in reserve")
        a.cut()
        unit.registers[0] = 20
        wait_for(lambda: read(GATEWAY) == 20, "B's value")
        wait_for(lambda: hurries(a), "A to know that it is cut off")
        del units[1]  # until a master has read what A says before it has heard the device
        a.mend()
        wait_for(lambda: read(GATEWAY) is None, "B's end")
        self.assertEqual(wait_for(lambda: read(TWIN), "A's answer"), "busy")
        units[1] = unit
        wait_for(lambda: read(TWIN) == 20, "A's value")

    def test_behind_a_short_cut_an_ied_that_only_reports_is_asked_anew(self):
        ied = mms.Bay((PEERS[1], 10102))
        site = sandbox.site("iec61850client", {
            sandbox.front_end(): sandbox.front_end(i8=TWIN, i10=GATEWAY, i15=1),
            "0,1,1,0,1,65000": "0,1,1,0,5000,65000",  # no polls
            "B,127.0.0.2": ",",
            f">{LOCAL}<": f">{PEERS[1]}<"})
        site["bay.cid"] = re.sub(rb"(?s)<ReportControl.*?</ReportControl>", b"", site["bay.cid"])
        a = self.enterContext(sandbox.start(site, twin=True))
        a.wait_log("front end A sends")
        b = self.enterContext(sandbox.start(site))
        wait_for_pair()

        def shows(address, power):
            with Tool(address) as tool:
                wait_for(lambda: tool.values(40, "analog")[0] == power, f"{power} MW", TAKEOVER[1])
        shows(TWIN, 0)
        ied.power = 1  # no report tells it
        a.cut()
        b.wait_log("port 40 collects")
        shows(GATEWAY, 1)
        # By itself the IED's silence tells it half a minute later.
        wait_for(lambda: hurries(a), "A to know that it is cut off", 2 * PING)
        a.mend()
        shows(TWIN, 1)


if __name__ == "__main__":
    sandbox.main()
