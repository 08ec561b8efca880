"""A gateway asks an outstation in the field, and is an outstation itself, which another of its
ports asks in turn. What they say to each other is judged by tshark."""

import struct
import time
import unittest

import dnp3
import sandbox
from configtool import ON, SELECT, Tool
from sandbox import GATEWAY, LOCAL, PEERS, port, wait_for

FIELD_PORT = 20002
FIELD = {  # what a read of (group, variation) gets
    (60, 1): bytes.fromhex("1e 02 00 00 02 01 d2 04 01 fb ff 01 ff 7f  01 01 00 00 03 05"),
    (20, 1): bytes.fromhex("14 01 00 00 01 01 70 11 01 00 01 05 00 00 00"),
}
ANALOGS, DIGITALS, COUNTERS = [1234, -5, 32767], [1, 0, 1, 0], [70000, 5]
COLLECTED = "1,,,,,,1,0,,,,,3,1,0,2,,,,,,,,,,2"  # signed values


def peers(own, *addresses, polls="2,60,1,1,20,1,1"):
    """Protocol items of a port: its address, and its peers with what they are asked for."""
    each = "".join(f",{a},0,0,12,1,1,3,2,0,0,0,1,0,0,1,0,1,1,1,1,0,{polls}" for a in addresses)
    return f"0,0,{own},2,{len(addresses)}{each},end"


def master(number, own, outstation, **link):
    return port(number, "DNP3.0", **link, ai=3, di=4, pi=2, controls=2, table=COLLECTED, retry=1,
                retry_time="0.5", protocol=peers(own, outstation))


def outstation(number, own, station, source, ai=3, di=4, pi=2, **link):
    return port(number, "DNP3.0", **link, ai=ai, di=di, pi=pi, controls=2 if di else 0,
                forwarding=True,
                table=(f"{source},1,,{ai}," if ai else "") + (
                    f"{source},1,0,{di},1,2," if di else "") + f"{source},1,,{pi}",
                protocol=peers(own, station, polls="0,0,0,0"))


class Dnp3(unittest.TestCase):
    def start(self, site, **more):
        gateway = self.enterContext(sandbox.start(site, **more))
        gateway.wait_running()
        self.tool = self.enterContext(Tool())
        return gateway

    def field(self, objects=FIELD):
        """An outstation at the far end of port 40."""
        with sandbox.listen(FIELD_PORT, LOCAL) as server:
            connection = server.accept()[0]
        return dnp3.Field(connection, 7, 1024, dict(objects))

    def talk(self, gateway, master_port, tap):
        """Values come over the tapped line, controls go the other way."""
        field = self.field()
        self.tool.expect(40, analog=ANALOGS, digital=DIGITALS, counter=COUNTERS)
        self.tool.expect(master_port, analog=ANALOGS, digital=DIGITALS, counter=COUNTERS)

        # A change is told without waiting for the next read of everything; an event has its time.
        field.objects[60, 2] = bytes.fromhex("02 02 28 01 00 01 00 81") + struct.pack(
            "<Q", 1709280000250)[:6]
        field.indications = b"\x02\0"
        wait_for(lambda: (60, 2) not in field.objects, "the read of the event")
        field.indications = b"\0\0"
        self.assertEqual(self.tool.event(master_port)[:3], (1, 1, 250))

        self.assertTrue(self.tool.control(master_port, 1, ON, SELECT))
        self.tool.send_control(master_port, 1, ON)
        wait_for(lambda: field.controls == [(3, 1, 0x43), (4, 1, 0x43)],
                 lambda: f"selection and execution, got {field.controls}")

        kept = list(tap.kept)
        frames, objects, complaints = dnp3.judge(kept)
        self.assertEqual(complaints, [])
        self.assertEqual(frames, dnp3.count_frames(kept))
        self.assertGreater(frames, 20)
        self.assertLessEqual({0x3C01, 0x2002, 0x0101, 0x1401, 0x0202, 0x0C01}, objects)

    def test_over_tcp(self):
        gateway = self.start(sandbox.site("dnp3", ports=[
            master(42, 1025, 3, net=(20001, PEERS[2], sandbox.TCP_CLIENT))]))
        with sandbox.listen(20001, PEERS[2]) as server:
            asking = server.accept()[0]
        self.talk(gateway, 42, dnp3.Tap(asking, sandbox.connect((LOCAL, 20000)).source))

    def test_over_a_serial_line(self):
        gateway = self.start(sandbox.site(
            "dnp3", {"41,20000,127.0.0.1,2,0,0.0.0.0,0": "1,19200,N,8,1,0,0,,1,0,0,0"},
            ports=[master(2, 1025, 3, serial="19200,N,8,1")]), serial=2)
        self.talk(gateway, 2, dnp3.Tap(gateway.serial[2].fd, gateway.serial[1].fd))

    def test_a_field_device_that_restarts(self):
        self.start(sandbox.site("dnp3"))
        field = self.field()
        self.tool.expect(40, analog=ANALOGS)
        field.stop()
        changed = dict(FIELD)
        changed[60, 1] = bytes.fromhex("1e 02 00 00 00 01 2a 00")
        field = self.field(changed)
        field.indications = b"\x90\0"  # it restarted, and wants to know the time
        self.tool.expect(40, analog=[42, *ANALOGS[1:]])
        wait_for(lambda: field.written, "the time")
        header, stamp = field.written[0][:4], field.written[0][4:]
        self.assertEqual(header, bytes([50, 1, 7, 1]))
        self.assertLess(abs(time.time() * 1000 - int.from_bytes(stamp, "little")), 10000)
        field.indications = b"\x80\0"
        wait_for(lambda: bytes([80, 1, 0, 7, 7, 0]) in field.written, "the end of the restart")

    def test_ten_thousand_points(self):
        many = 10000
        for name, ai, di in (("analog", many, 0), ("digital", 0, many), ("mixed", many // 2, many // 2)):
            with self.subTest(name):
                table = (f"1,,,,,,,0,,,,,{ai}," if ai else "") + (f"1,0,1" if di else "")
                self.start({"config.ini": sandbox.config(
                    port(40, "DNP3.0", net=(FIELD_PORT, PEERS[0], sandbox.TCP_CLIENT), ai=ai, di=di,
                         table=table.strip(","), protocol=peers(1024, 7)),
                    outstation(41, 3, 1025, 40, ai, di, 0,
                               net=(20000, PEERS[1], sandbox.TCP_SERVER)))})
                line = sandbox.connect((GATEWAY, 20000), PEERS[1]).source
                station = dnp3.Peer(line, 1025, 3, dnp3.MASTER | dnp3.USER_DATA)
                began = time.monotonic()
                station.say(bytes.fromhex("c0 01 3c 01 06"))
                size = fragments = 0
                while True:
                    fragment = station.hear()
                    size, fragments = size + len(fragment), fragments + 1
                    station.say(bytes([0xC0 | fragment[0] & 15, 0]))
                    if fragment[0] & dnp3.FIN:
                        break
                took = time.monotonic() - began
                print(f"{name}: {many} points, {fragments} fragments, {size} bytes, {took:.2f} s")
                self.assertGreaterEqual(size, 5 * ai + di // 8)
                self.assertLess(took, 5)
                line.close()
                self.doCleanups()


if __name__ == "__main__":
    sandbox.main()
