"""Bytes flow both ways on every kind of port, and lines come back after they were lost."""

import contextlib
import os
import random
import socket
import unittest

import dnp3
import meters
import sandbox
from modbusdevice import Device, Unit
from sandbox import GATEWAY, LOCAL, PEERS, TWIN, Line, port

ECHO = os.environ["VELOX_ECHO"]
GROUP = "239.1.1.1"


def site(*ports):
    return {"config.ini": sandbox.config(*ports)}


class Ports(unittest.TestCase):
    def start(self, *ports, **more):
        gateway = sandbox.start(site(*ports), program=ECHO, **more)
        self.enterContext(gateway)
        gateway.wait_running()
        return gateway

    def talk(self, line, text=b"hello"):
        line.send(text)
        line.expect(text)

    def test_serial_line(self):
        gateway = self.start(port(1, "DEMO1", serial="9600,N,8,1"),
                             port(2, "DEMO1", serial="115200,E,7,2"), serial=2)
        self.talk(gateway.serial[1])
        self.talk(gateway.serial[2])

    def test_tcp_server_knows_its_clients_by_address(self):
        self.start(port(40, "DEMO1", net=(5000, PEERS[0], sandbox.TCP_SERVER)),
                   port(41, "DEMO1", net=(5000, PEERS[1], sandbox.TCP_SERVER)))
        first = sandbox.connect((GATEWAY, 5000), PEERS[0])
        second = sandbox.connect((GATEWAY, 5000), PEERS[1])
        self.talk(first, b"first")
        self.talk(second, b"second")
        first.close()
        self.talk(sandbox.connect((GATEWAY, 5000), PEERS[0]), b"back again")

    def test_tcp_client_finds_its_server_again(self):
        gateway = self.start(port(40, "DEMO1", net=(5001, PEERS[0], sandbox.TCP_CLIENT)))
        for text in (b"one", b"two"):
            server = sandbox.listen(5001)
            line = Line(server.accept()[0])
            self.talk(line, text)
            line.close()
            server.close()
        self.assertIsNone(gateway.process.poll())

    def test_udp(self):
        self.start(port(40, "DEMO1", net=(5002, PEERS[0], sandbox.UDP)),
                   port(41, "DEMO1", net=(5004, PEERS[1], sandbox.UDP_PEER_NEXT)))
        for peer, own, theirs in ((PEERS[0], 5002, 5002), (PEERS[1], 5005, 5004)):
            line = sandbox.datagrams(own, peer)
            stranger = sandbox.datagrams(own, PEERS[5])
            stranger.sendto(b"not for you", (GATEWAY, theirs))
            line.sendto(b"hello", (GATEWAY, theirs))
            self.assertEqual(line.recv(100), b"hello")

    def test_multicast(self):
        self.start(port(40, "DEMO1", net=(5006, GROUP, sandbox.MULTICAST),
                        second=(5006, GROUP, sandbox.MULTICAST)), twin=True)
        station = sandbox.datagrams(5006, "")
        membership = socket.inet_aton(GROUP) + socket.inet_aton(GATEWAY)
        station.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP, membership)
        station.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_IF, socket.inet_aton(GATEWAY))
        station.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_LOOP, 0)
        for text in (b"first", b"second"):  # the gateway doesn't answer its own answers
            station.sendto(text, (GROUP, 5006))
            self.assertEqual(station.recv(100), text)

    def test_a_megabyte_in_one_burst_arrives_whole(self):
        self.start(port(40, "DEMO1", net=(5000, PEERS[0], sandbox.TCP_SERVER)))
        line = sandbox.connect((GATEWAY, 5000), PEERS[0])
        self.talk(line)
        burst = random.Random(1).randbytes(1 << 20)
        line.source.setblocking(False)
        sent = 0

        def flow():  # both directions at once, as fast as they go
            nonlocal sent
            try:
                sent += line.source.send(burst[sent:]) if sent < len(burst) else 0
            except BlockingIOError:
                pass
            line.poll()
            return len(line.got) >= len(burst)

        sandbox.wait_for(flow, lambda: f"{len(burst)} bytes, got {len(line.got)}")
        self.assertEqual(line.got, burst)

    def test_a_shared_listener_knows_who_has_a_port(self):
        self.start(port(40, "DEMO1", net=(5000, PEERS[0], sandbox.TCP_SERVER_SHARED)),
                   port(41, "DEMO1", net=(5000, PEERS[1], sandbox.TCP_SERVER_SHARED)))
        line = sandbox.connect((GATEWAY, 5000), PEERS[0])
        self.talk(line)
        again = sandbox.connect((GATEWAY, 5000), PEERS[0]).source
        again.settimeout(sandbox.PATIENCE)
        self.assertEqual(again.recv(1), b"", "port 41 is idle, but has another one's points")
        self.talk(sandbox.connect((GATEWAY, 5000), PEERS[1]))

    def test_a_listener_that_many_share(self):
        self.start(port(40, "DEMO1", net=(5000, "0.0.0.1", sandbox.TCP_SERVER_SHARED)),
                   port(41, "DEMO1", net=(5000, "0.0.0.1", sandbox.TCP_SERVER_SHARED)),
                   port(42, "bypass", net=(5009, PEERS[8], sandbox.TCP_CLIENT)))
        lines = [sandbox.connect((GATEWAY, 5000), PEERS[n]) for n in (3, 4)]
        for line in lines:
            self.talk(line, b"hello")
        refused = sandbox.connect((GATEWAY, 5000), PEERS[5]).source
        refused.settimeout(sandbox.PATIENCE)
        self.assertEqual(refused.recv(10), b"", "no port is left for a third one")

    def test_a_master_that_lost_power_in_the_middle_of_an_answer_frees_its_port(self):
        self.start(port(40, "DEMO1", net=(5000, "0.0.0.1", sandbox.TCP_SERVER_SHARED)), twin=True)
        lost = sandbox.connect((TWIN, 5000), PEERS[9])
        self.talk(lost)
        lost.source.setblocking(False)
        lost.source.send(bytes(1 << 20))
        sandbox.ip(f"addr del {PEERS[9]}/24 dev plant")
        self.addCleanup(sandbox.ip, f"addr add {PEERS[9]}/24 dev plant noprefixroute")

        def served():
            line = sandbox.connect((TWIN, 5000), PEERS[8]).source
            line.settimeout(1)
            with line:
                try:
                    line.sendall(b"hello")
                    return line.recv(10) == b"hello"
                except OSError:
                    return False

        sandbox.wait_for(served, "a port for the next master", 2 * sandbox.PATIENCE)


class Strangers(unittest.TestCase):
    READ = bytes.fromhex("0001 0000 0006 01 03 0000 0001")
    METER = bytes.fromhex("68 770000000000 68")
    CASES = {  # by TCP port: a request, and what its answer begins with
        1502: (READ, READ[:4]),
        1503: (READ, READ[:4]),
        20000: (dnp3.frame(0xC9, 3, 1025), b"\x05\x64\x05\x0b"),
        6450: (meters.closed(METER + bytes.fromhex("11 04 33333433")), METER),
    }

    def served(self, number):
        request, answer = self.CASES[number]
        with sandbox.connect((LOCAL, number)).source as line, contextlib.suppress(OSError):
            line.settimeout(sandbox.PATIENCE)
            line.sendall(request)
            return line.recv(len(answer), socket.MSG_WAITALL) == answer

    def test_who_speaks_another_protocol_keeps_no_master_out(self):
        site = sandbox.site("bams") | sandbox.site("modbus", ports=[
            port(43, "BAMS", net=(1503, LOCAL, sandbox.TCP_SERVER), forwarding=True, ai=4, table="40,1,,4",
                 protocol="0,0,,,,0,1,1,1,1,,1,gateway,,,served,,,,,,,,,,end"),
            port(44, "DNP3.0", net=(20000, LOCAL, sandbox.TCP_SERVER), forwarding=True, ai=4, table="40,1,,4",
                 protocol="0,0,3,2,1,1025,0,0,12,1,1,3,2,0,0,0,1,0,0,1,0,1,1,1,1,0,0,0,0,0,end"),
            port(45, "DLT645", net=(6450, LOCAL, sandbox.TCP_SERVER), forwarding=True, pi=1, table="40,1,,1",
                 protocol="0,0,1,77,meter,2007,0,1,0,1,0,meter,end")])
        self.addCleanup(Device({1: Unit(registers={20: [0, 9]})}, (LOCAL, 7502)).stop)
        self.enterContext(sandbox.start(site, serial=2)).wait_running()
        strangers = [sandbox.connect((LOCAL, number)) for number in (1502, *self.CASES)]  # 1502 has two ports

        def gets_in(number):
            for stranger in strangers:
                with contextlib.suppress(OSError):
                    stranger.send(b"\x01")
            return self.served(number)
        for number in self.CASES:
            sandbox.wait_for(lambda: gets_in(number), f"an answer from port {number}")


if __name__ == "__main__":
    sandbox.main()
