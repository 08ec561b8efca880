"""SPA-bus with two scripted relays on a line that echoes, the tool and a protection host."""

import re
import struct
import unittest

import protecthost
import sandbox
from configtool import CANCEL, OFF, ON, SELECT, Tool
from protecthost import DONE, EVENT, SETTINGS, TAKEN
from sandbox import wait_for
from spabus import Relays


class SpaBus(unittest.TestCase):
    def test_values_events_controls_clock_and_settings(self):
        site = sandbox.site("spabusv25")
        gateway = self.enterContext(sandbox.start(site, serial=1))
        relays = self.enterContext(Relays(gateway.serial[1]))
        tool = self.enterContext(Tool())
        tool.expect(1, analog=[5.5, -2, 3.25, 6.5, -2, 3.25], counter=[5000, 6000],
                    digital=[0, 1, None, 0, 1, None, 1, 1])

        relays.refused.add("W2V1:1")
        self.assertFalse(tool.control(1, 2, OFF, SELECT))
        gateway.wait_console("端口1,地址为6的装置(addressed data is impossible to write or read)！")
        self.assertTrue(tool.control(1, 2, ON, SELECT))
        self.assertTrue(tool.control(1, 2, ON, CANCEL))
        self.assertFalse(tool.control(1, 3, ON))
        self.assertTrue(tool.control(1, 2, ON))
        tool.expect(1, digital=[0, 1, None, 1, 1, None, 1, 1])
        relays.events.append("12.345 1E5/12.400 E50")
        wait_for(lambda: "6WC:0" in relays.written, "the clearing")
        tool.expect(1, digital=[0, 1, None, 1, 1, 1, 1, 1])
        self.assertEqual(relays.written, ["6W2V2:1", "6W2V3:1", "6W2V2:1", "6W2V5:1", "6WC:0"])

        host = protecthost.Host(18)
        self.addCleanup(host.close)
        self.assertEqual(host.message()[2], EVENT)
        host.ask(1)
        self.assertEqual([host.message()[2:] for _ in range(3)],
                         [(TAKEN, b""), (SETTINGS, struct.pack(">BIBfBfBf", 1, 1, 0, 1.5, 0, 30, 0, 0.25)),
                          (DONE, b"")])
        relays.written.clear()
        host.ask(21, struct.pack(">IHfHfHf", 1, 0, 2.5, 0, 40, 0, -0.125))
        self.assertEqual(host.message()[2], DONE)
        wait_for(lambda: len(relays.written) == 3, lambda: relays.written)
        self.assertEqual(relays.written, ["6WV160:1", "6W1S101/103:2.5/40/-0.125", "6WV151:1"])
        wait_for(lambda: any(re.fullmatch(r"WT:\d\d\.\d{3}", t) for t in relays.clock), "the second")


if __name__ == "__main__":
    sandbox.main()
