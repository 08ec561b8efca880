"""The CAN master, in a row of the test's own, with two scripted devices behind a converter."""

import os
import struct
import unittest

import linedevice
import protecthost
import sandbox
from configtool import OFF, ON, SELECT, Tool
from protecthost import DONE, SETTINGS, TAKEN
from sandbox import LOCAL, port, wait_for

SITE = {
    "config.ini": sandbox.config(
        port(40, "DEMO1", net=(7200, LOCAL, sandbox.TCP_CLIENT), ai=4, di=130, controls=4, retry_time=2,
             table="1,,,,,,1,0,,,,,4,1,0,4", protocol="40,129,30,30,1,2,5,258,17,dvp631,6,259,18,dvp631,end"),
        port(41, "LRWORKSPROTECT", net=(7000, LOCAL, sandbox.TCP_SERVER), forwarding=True,
             protocol="2,17,40,18,40,end")),
    "inf/dvp631.inf": "2,YC,Ia,1,0.5\n2,,f,22,0\n"
                      "5,FIX,I,0,1,0.25\n2,,bits,1,2,1\n3,,angle,10,1,1\n4,,ratio,14,1,1\n5,,mode,15,3,1\n"
                      "2,CTRL,first,1\n2,,third,3\n",
}


def segments(station, kind, data):
    return [bytes([2 * station + 129, kind, n]) + data.ljust(63, b"\0")[7 * n:7 * n + 7] for n in range(9)]


class Converter(linedevice.Device):
    def __init__(self, line):
        super().__init__(line)
        self.commands = []

    def send(self, *frames):
        message = bytes([len(frames)]) + b"".join(bytes([len(f)]) + f for f in frames)
        self.line.send(message[:7])
        self.line.send(message[7:])

    def serve(self):
        frame = self.read(self.read(2)[1])
        station = frame[0] % 128 // 2
        if frame[1] == 0x01:  # the first answer of a turn isn't ready
            data = struct.pack("<2xH40xH4x4H", 10 * station, 2000, station, 0, 0, 0x8000)
            return self.send(*segments(station, 0x48, data + (b"\x11\x11" if frame[2] == 0x40 else b"")))
        self.commands.append(frame.hex(" "))
        if frame[8] == 0x55:  # another device's values come between the segments
            settings = segments(station, 0x68, struct.pack("<2H16xH6x2H", 10, 0b100, 866, 71, 0x0107))
            self.send(*(f for pair in zip(settings, segments(5, 0x48, b"")) for f in pair))
        else:
            self.send(bytes([frame[0], 0x03, 0, frame[8], 0x11 if frame[8] != 0xB7 else 0]))


class Can(unittest.TestCase):
    def test_values_controls_and_settings_in_segments(self):
        listener = self.enterContext(sandbox.listen(7200, LOCAL))
        self.enterContext(sandbox.start(SITE, program=os.environ["VELOX_FEEDERS"]))
        line = sandbox.Line(self.enterContext(listener.accept()[0]))
        converter = self.enterContext(Converter(line))
        tool = self.enterContext(Tool())
        tool.expect(40, analog=[25, 50000, 30, 50000])
        on = lambda: [n for n, state in enumerate(tool.values(40, "digital")) if state]
        wait_for(lambda: on() == [0, 2, 63, 65, 66, 127, 128, 129], on)

        self.assertTrue(tool.control(40, 4, ON, SELECT))
        self.assertTrue(tool.control(40, 4, ON))
        self.assertFalse(tool.control(40, 2, OFF))
        self.assertTrue(tool.control(40, 3, ON, SELECT))
        self.assertFalse(tool.control(40, 5, ON))
        self.assertEqual(converter.commands, ["0d 88 03 01 22 dd 00 00 b8 47", "0d 88 03 01 22 dd 00 00 b9 46",
                                              "0b 88 02 01 22 dd 00 00 b7 48"])

        host = protecthost.Host(18, port=40)
        self.addCleanup(host.close)
        host.ask(28)
        records = struct.pack(">BI" + "Bf" * 7, 1, 1, 0, 2.5, 0, 4, 1, 0, 1, 1, 0, 30, 0, 3.7, 1, 7)
        self.assertEqual([host.message()[2:] for _ in range(3)],
                         [(TAKEN, b""), (SETTINGS, records), (DONE, b"")])
        host.ask(22, struct.pack(">IHf", 2, 0, 299.6))
        self.assertEqual(host.message()[2], TAKEN)
        wait_for(lambda: converter.commands[-1] == "0d 88 03 01 22 dd 2b 01 66 02", lambda: converter.commands)


if __name__ == "__main__":
    sandbox.main()
