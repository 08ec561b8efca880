"""A protection host reads and writes a relay's settings; their tables leave as archives."""

import os
import socket
import struct
import subprocess
import unittest

import sandbox
from net103relay import TRIPS, Relay
from protecthost import ALIVE, DATA, DONE, EVENT, NOBODY, SETTINGS, SYNC, TAKEN, Host
from sandbox import LOCAL, PEERS, TWIN, port, wait_for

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
            wait_for(alive, "a sign of life")


class Outage(unittest.TestCase):
    HOST, BAY = PEERS[9], PEERS[1]

    def call(self):
        def taken():  # a gateway that still believes in the last connection hangs up
            host = Host(2, 40, (TWIN, 7000), self.HOST)
            try:
                return host.line.source.recv(1, socket.MSG_PEEK) and host
            except ConnectionResetError:
                return None
        return wait_for(taken, "a port for the host")

    def unheard(self):
        """Bytes that the gateway has sent to the host in vain."""
        with open(f"/proc/{self.gateway.process.pid}/net/tcp") as connections:
            for _, own, _, state, queues, *_ in map(str.split, connections):
                if own.endswith(f":{7000:04X}") and state == "01":
                    return int(queues.split(":")[0], 16)
        return 0

    def lose(self, host):
        host.line.source.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        host.close()
        sandbox.ip(f"addr add {self.HOST}/24 dev plant noprefixroute")

    def test_what_an_outage_swallows_comes_behind_it_once_and_in_order(self):
        self.gateway = self.enterContext(sandbox.start(sandbox.site("net103", {
            "40,10103,127.0.0.1": f"40,10103,{self.BAY}",
            "7000,127.0.0.1": f"7000,{self.HOST}"}), twin=True))
        with sandbox.listen(10103, self.BAY) as bay:
            relay = self.enterContext(Relay(bay.accept()[0], 2, headed=True))

        def trip(*numbers):
            for number in numbers:
                relay.event(TRIPS, 2, 1 + number % 2, (0, 34, number))

        def told(host, count):
            messages = [host.message() for _ in range(count)]
            self.assertEqual({m[2] for m in messages}, {EVENT})
            return [struct.unpack(">I", m[3][12:16])[0] for m in messages]

        host = self.call()
        trip(1)
        self.assertEqual(told(host, 1), [1])
        with relay.lock:  # it answers when nobody hears it any more
            host.ask(1)
            self.assertEqual(host.message()[2], TAKEN)
            sandbox.ip(f"addr del {self.HOST}/24 dev plant")
        answer = wait_for(lambda: self.unheard() > 50 and self.unheard(), "the answer")
        trip(2, 3, 4, 5, 6)
        wait_for(lambda: self.unheard() > answer + 5 * 59, "the events")
        self.lose(host)

        host = self.call()
        trip(7)
        self.assertEqual(told(host, 6), [2, 3, 4, 5, 6, 7])

        def state(on):  # of the trip's digital
            return struct.pack(">III10xIIHHHB", DATA, 0, 29, 39, 0, 0, 10, 1, on)
        host.line.expect(state(1))
        sandbox.ip(f"addr del {self.HOST}/24 dev plant")
        trip(8)
        wait_for(lambda: self.unheard() >= 59 + 37, "an event and the new state")
        self.lose(host)
        host = self.call()
        self.assertEqual(told(host, 1), [8])
        host.line.expect(state(0))
        host.close()
        host = self.call()
        self.assertEqual(host.line.read(6), SYNC)  # a sign of life, and no state
        trip(9)
        self.assertEqual(told(host, 1), [9])


if __name__ == "__main__":
    sandbox.main()
