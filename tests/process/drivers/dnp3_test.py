"""A gateway asks an outstation in the field, and is an outstation itself, which another of its
ports asks in turn. What they say to each other is judged by tshark."""

import struct
import time
import unittest

import dnp3
import sandbox
from configtool import EVENTS, ON, SELECT, Tool
from sandbox import GATEWAY, LOCAL, PEERS, port, wait_for

FIELD_PORT = 20002
FIELD = {  # what a read of (group, variation) gets
    (60, 1): bytes.fromhex("1e 02 00 00 02 01 d2 04 01 fb ff 01 ff 7f  01 01 00 00 03 05"),
    (20, 1): bytes.fromhex("14 01 00 00 01 01 70 11 01 00 01 05 00 00 00"),
}
ANALOGS, DIGITALS, COUNTERS = [1234, -5, 32767], [1, 0, 1, 0], [70000, 5]
CLASSES = "3c 02 06 3c 03 06 3c 04 06"
STAMP = struct.pack("<Q", 1709280000250)[:6].hex()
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

    def tell(self, field, events):
        """The outstation indicates class 1 until it is read. Only events move its states now."""
        del field.objects[60, 1]
        field.objects[60, 2] = bytes.fromhex(events)
        field.indications = b"\x02\0"
        wait_for(lambda: (60, 2) not in field.objects, "the read of the event")
        field.indications = b"\0\0"

    def talk(self, gateway, master_port, tap):
        """Values come over the tapped line, controls go the other way."""
        field = self.field()
        self.tool.expect(40, analog=ANALOGS, digital=DIGITALS, counter=COUNTERS)
        self.tool.expect(master_port, analog=ANALOGS, digital=DIGITALS, counter=COUNTERS)

        # A change is told without waiting for the next read of everything; an event has its time.
        self.tool.send(master_port, EVENTS, b"\1")  # before it happens
        self.tool.values(master_port, "digital")
        self.tell(field, "02 02 28 01 00 01 00 81" + STAMP)
        self.assertEqual(self.tool.event(master_port)[:3], (1, 1, 250))

        self.assertTrue(self.tool.control(master_port, 1, ON, SELECT))
        self.tool.send_control(master_port, 1, ON)
        wait_for(lambda: field.controls == [(3, 1, 0x41), (5, 1, 0x41)],
                 lambda: f"selection and execution, got {field.controls}")

        self.judge(tap.kept, {0x3C01, 0x1E02, 0x0102, 0x1401, 0x0202, 0x0C01})
        self.assertGreater(dnp3.count_frames(tap.kept), 20)

    def judge(self, kept, expected):
        kept = list(kept)
        frames, objects, complaints = dnp3.judge(kept)
        self.assertEqual(complaints, [])
        self.assertEqual(frames, dnp3.count_frames(kept))
        self.assertLessEqual(expected, objects)

    def test_a_standard_master(self):
        self.start(sandbox.site("dnp3"))
        field = self.field()
        self.tool.expect(40, analog=ANALOGS, digital=DIGITALS, counter=COUNTERS)
        station = dnp3.Station(sandbox.connect((LOCAL, 20000)).source, 1025, 3)

        # It starts without a reset of the link, and goes on only when each step is answered.
        now = struct.pack("<Q", int(time.time() * 1000))[:6].hex()
        for function, objects in (21, CLASSES), (2, "50 01 00 07 07 00"), (2, "32 01 07 01" + now):
            self.assertEqual(station.ask(function, objects), (b"\0\0", {}))
        indications, found = station.ask(1, CLASSES + "3c 01 06")
        self.assertEqual(indications[1], 0)
        self.assertEqual(found[30, 2], {i: struct.pack("<Bh", 1, v) for i, v in enumerate(ANALOGS)})
        self.assertEqual(found[1, 2], {i: bytes([1 | on << 7]) for i, on in enumerate(DIGITALS)})
        self.assertEqual(station.ask(1, "14 00 06")[1][20, 1],
                         {i: struct.pack("<BI", 1, v) for i, v in enumerate(COUNTERS)})
        station.link(0xC9)
        self.assertEqual(station.hear(), 0x0B)

        # An event outlasts the request for unsolicited responses, and is told once.
        event = bytes.fromhex("01" + STAMP)
        self.tell(field, "02 02 17 01 02" + event.hex())
        self.tool.expect(40, digital=[1, 0, 0, 0])
        self.assertEqual(station.ask(20, CLASSES), (b"\x02\0", {}))
        self.assertEqual([station.ask(1, CLASSES)[1] for _ in range(3)],
                         [{(2, 1): {2: b"\x01"}}, {(2, 2): {2: event}}, {}])

        for function, close in (3, True), (4, True), (5, False):
            self.assertTrue(station.command(function, 1, close))
        self.assertEqual(field.moved, [(7, 1, 0x41), (7, 1, 0x81)])  # when it is told, it has moved
        self.judge(station.kept, {0x1E02, 0x0102, 0x1401, 0x0201, 0x0202, 0x0C01})

    def test_an_outstation_with_more_to_tell(self):
        self.start(sandbox.site("dnp3"))
        field = self.field({
            # Double bits, a float, an output; the second analog value has lost its source.
            (60, 1): bytes.fromhex("03 01 00 00 04 aa 02  1e 05 00 03 03 01 00 00 20 41"
                                   "28 01 00 00 00 01 05 00 00 00  01 01 00 00 03 05"
                                   "1e 02 00 00 02 01 d2 04 04 00 00 00 07 00"),
            (20, 1): FIELD[20, 1] + bytes.fromhex("15 01 00 00 00 02 00 00 00 00")})
        self.tool.expect(40, analog=[1234, None, 7], digital=DIGITALS, counter=COUNTERS)
        self.tell(field, f"04 02 17 01 00 81 {STAMP}  0b 02 17 01 00 81 {STAMP}"
                         f"20 07 17 01 03 01 00 00 20 41 {STAMP}  02 02 17 01 01 81 {STAMP}")
        self.tool.expect(40, digital=[1, 1, 1, 0])
        field.peer.link(0x49)
        wait_for(lambda: field.links == [0x8B], lambda: f"the link's status, got {field.links}")
        self.judge(field.peer.kept, {0x0301, 0x1E05, 0x2801, 0x0402, 0x0B02, 0x2007, 0x0202})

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
                station = dnp3.Station(line, 1025, 3)
                began = time.monotonic()
                found = station.ask(1, CLASSES + "3c 01 06")[1]
                took = time.monotonic() - began
                print(f"{name}: {many} points, {station.fragments} fragments, {took:.2f} s")
                self.assertEqual(list(found.get((30, 2), ())), list(range(ai)))
                self.assertEqual(list(found.get((1, 2), ())), list(range(di)))
                self.judge(station.kept, {0x1E02 if ai else 0x0102})
                self.assertLess(took, 5)
                line.close()
                self.doCleanups()


if __name__ == "__main__":
    sandbox.main()
