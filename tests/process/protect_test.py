"""A protection host reads and writes a relay's settings; their tables leave as archives."""

import os
import struct
import subprocess
import unittest

import sandbox
from sandbox import GATEWAY, PEERS, port

SYNC = b"\xEB\x90" * 3
NOBODY = 0xFFFFFFFF
COMMAND, DATA, ALIVE = 1, 2, 240
TAKEN, SETTINGS, DONE = 2, 3, 4
RELAY = 17  # its address


class Host:
    def __init__(self, relay=RELAY):
        self.relay = relay
        self.line = sandbox.connect((GATEWAY, 7000))

    def ask(self, function, data=b"", message=5):
        content = struct.pack(">IIBBII", message, self.relay, 255, 1, function, 0) + data
        self.line.send(SYNC + struct.pack(">III", COMMAND, 0, len(content)) + content)

    def message(self):
        """Port, message number, function and data of the next message that isn't a sign of life."""
        while True:
            self.line.expect(SYNC)
            kind, number, length = struct.unpack(">III", self.line.read(12))
            data = self.line.read(length)
            if kind == DATA:
                message, address, _, _, function, _ = struct.unpack(">IIBBII", data[:18])
                assert address == self.relay, address
                return number, message, function, data[18:]

    def settings(self):
        self.ask(1)
        taken, data = self.message(), self.message()
        assert taken == (0, 5, TAKEN, b""), taken
        assert data[:3] == (0, NOBODY, SETTINGS), data
        kind, first, *values = struct.unpack(">BI" + "Bf" * 3, data[3])
        assert (kind, first) == (1, 1), data
        return values[1::2]


class Protection(unittest.TestCase):
    def test_settings_of_a_relay(self):
        site = {"config.ini": sandbox.config(
            port(1, "DEMO2", serial="9600,N,8,1", fix=3, fix_groups=1, table=",0,1,,,,,,3")
            + "\r\nrtubegin,1,0,0,0,0,3,1,relay,,,,end",
            port(40, "LRWORKSPROTECT", net=(7000, PEERS[0], sandbox.TCP_SERVER), forwarding=True,
                 protocol="1,17,1,end"),
            port(41, "MQTTPUBSUBUAOPC", net=(1883, PEERS[1], sandbox.TCP_CLIENT), forwarding=True,
                 fix=3, fix_groups=1, table="1,1,,0,1,,3"))}
        with sandbox.start(site, serial=1, program=os.environ["VELOX_ECHO"]) as gateway:
            host = Host()
            self.assertEqual(host.settings(), [0.5, 1.5, 3.0])
            host.ask(22, struct.pack(">IBBf", 2, 0, 255, 2.5))
            self.assertEqual(host.message(), (0, 5, DONE, b""))
            host.line.close()

            host = Host()  # the link comes back
            self.addCleanup(host.line.close)
            self.assertEqual(host.settings(), [0.5, 2.5, 3.0])

            table = gateway.opt / "port001_bay 1_relay_SettingsValue.csv"
            self.assertEqual(table.read_bytes(),
                             b"Setting name,value\r\nI1,0.5A\r\nI2,2.5A\r\nI3,3A\r\n")
            folder = gateway.opt / "app/NETFILE/provport041_device001/port001"
            archives = sorted(folder.iterdir())
            self.assertEqual([a.name.split("@")[0] for a in archives],
                             ["SettingsChange", "SettingsValue"])
            for archive in archives:
                subprocess.run(["unzip", "-t", archive], check=True, stdout=subprocess.DEVNULL)
            change = subprocess.run(["unzip", "-p", archives[0]], check=True, capture_output=True)
            self.assertEqual(change.stdout,
                             b"Setting name,Old value,New value\r\nI2,1.5A,2.5A\r\n")

            def alive():
                host.line.poll()
                return SYNC + struct.pack(">III", ALIVE, 39, 0) in host.line.got
            sandbox.wait_for(alive, "a sign of life")


if __name__ == "__main__":
    sandbox.main()
