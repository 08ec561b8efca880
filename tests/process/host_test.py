"""The gateway between a meter and the two hosts above it."""

import os
import struct
import time
import unittest

import sandbox
from hostlink import Host
from sandbox import PEERS, port

ECHO = os.environ["VELOX_ECHO"]
METER = PEERS[9]


def processor_seconds(gateway):
    with open(f"/proc/{gateway.process.pid}/stat") as stat:
        times = stat.read().rsplit(")", 1)[1].split()[11:13]
    return sum(map(int, times)) / os.sysconf("SC_CLK_TCK")


class Hosts(unittest.TestCase):
    def start(self, points, **items):
        self.hosts = [Host(0), Host(1)]
        for host in self.hosts:
            self.addCleanup(host.close)
        meters = sandbox.listen(5000, METER)
        self.addCleanup(meters.close)
        site = {"config.ini": sandbox.config(
            port(40, "METER", net=(5000, METER, sandbox.TCP_CLIENT), ai=points, di=8, pi=2,
                 controls=8),
            **{f"i{4 + i}": PEERS[i] for i in range(4)}, **items)}
        gateway = self.enterContext(sandbox.start(site, program=ECHO))
        self.meter = sandbox.Line(meters.accept()[0])
        self.addCleanup(self.meter.close)
        for host in self.hosts:
            self.assertEqual(host.accept(), host.addresses[0])
        self.meter.expect(b"?")
        return gateway

    def test_two_hosts_see_and_command_the_plant(self):
        self.start(4)
        for host in self.hosts:
            host.announce(sums=host.number == 1)
        self.meter.send(b"ai 2 300\ndi 3 1\npi 1 7\n")
        for host in self.hosts:
            host.expect(69, 39, struct.pack("<HIHI", 0, 300, 1, 300))
            host.expect(50, 39, struct.pack("<HBHBHB", 0, 1, 1, 1, 2, 1))
            host.expect(51, 39, struct.pack("<HI", 0, 7))
            host.expect(132, 0, b"\x27\x01")
            host.expect(70, 39, struct.pack("<HII", 0, 300, 300))  # all data
            host.expect(65, 39, b"\0\0\1\1\1")
            host.expect(66, 39, struct.pack("<HI", 0, 7))
        self.meter.send(b"event 2 0\n")
        for host in self.hosts:
            sandbox.wait_for(lambda: [m for m in host.read() if m[0] == 52 and m[2][:3] == b"\2\0\0"],
                             "the event")
        for host, control, result in zip(self.hosts, (5, 6), (1, 0)):
            host.send(53, 39, struct.pack("<BHBB", 0, control, 1, 1))
            for told in self.hosts:
                told.expect(53, 39, struct.pack("<HB", control, result))

    def test_a_lost_host_is_called_at_its_other_address(self):
        self.start(4)
        lost, other = self.hosts
        lost.line.close()
        self.assertEqual(lost.accept(), lost.addresses[1])
        lost.announce()
        other.announce()
        self.meter.send(b"ai 1 5\n")
        for host in self.hosts:
            host.expect(69, 39, struct.pack("<HI", 0, 5))

    def test_ten_thousand_changes_reach_both_hosts(self):
        gateway = self.start(10000)
        for host in self.hosts:
            host.announce()
        for value in (1, 2, 3):
            began, used = time.monotonic(), processor_seconds(gateway)
            self.meter.send(b"ai 10000 %d\n" % value)
            changed = set()
            for host in self.hosts:
                changed.clear()
                def all_changed():
                    for kind, _, data in host.read():
                        if kind == 69:
                            changed.update(p for p, v in struct.iter_unpack("<HI", data)
                                           if v == value)
                    host.messages.clear()
                    return len(changed) == 10000
                sandbox.wait_for(all_changed, lambda: f"all changes, got {len(changed)}")
            took, used = time.monotonic() - began, processor_seconds(gateway) - used
            print(f"  10000 changes at both hosts after {took:.2f} s, {used / took:.0%} of a core",
                  flush=True)


if __name__ == "__main__":
    sandbox.main()
