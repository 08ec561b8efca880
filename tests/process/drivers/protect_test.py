"""A protection host reads and writes a relay's settings; their tables leave as archives."""

import os
import struct
import subprocess
import unittest

import sandbox
from protecthost import ALIVE, DONE, NOBODY, SETTINGS, SYNC, TAKEN, Host
from sandbox import LOCAL, PEERS, port

RELAY = 17  # its address


def settings(host):
    host.ask(1)
    taken, data = host.message(), host.message()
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
            port(40, "LRWORKSPROTECT", net=(7000, LOCAL, sandbox.TCP_SERVER), forwarding=True,
                 protocol="1,17,1,end"),
            port(41, "MQTTPUBSUBUAOPC", net=(1883, PEERS[1], sandbox.TCP_CLIENT), forwarding=True,
                 fix=3, fix_groups=1, table="1,1,,0,1,,3"))}
        with sandbox.start(site, serial=1, program=os.environ["VELOX_ECHO"]) as gateway:
            host = Host(RELAY)
            self.assertEqual(settings(host), [0.5, 1.5, 3.0])
            host.ask(22, struct.pack(">IBBf", 2, 0, 255, 2.5))
            self.assertEqual(host.message(), (0, 5, DONE, b""))
            host.close()

            host = Host(RELAY)  # the link comes back
            self.addCleanup(host.close)
            self.assertEqual(settings(host), [0.5, 2.5, 3.0])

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
