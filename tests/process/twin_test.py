"""Two front ends beside each other: one of them polls the devices, and which one it is
follows what happens to them and to the network between them."""

import os
import signal
import time
import unittest

import sandbox
from configtool import ON, Tool
from sandbox import GATEWAY, TWIN

PING = 5  # seconds: longer than from one ping to the next one
TAKEOVER = 10, 25  # seconds of silence after which the other unit polls: at least, at most
PAUSE = 1  # seconds without a question, as a loaded machine makes them, are no change yet
HALT = 2  # more seconds without one that such a machine may make

SITE = {"config.ini": sandbox.config(sandbox.port(1, "METER", serial="9600,N,8,1"),
                                     i8=GATEWAY, i10=TWIN, i15=1)}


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
        self.until({b}, PING, "A is awake again: B goes on")
        self.assertEqual(self.both, 0)


if __name__ == "__main__":
    sandbox.main()
