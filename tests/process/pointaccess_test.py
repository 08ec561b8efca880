"""The point-access service, with a client on Python's protobuf."""

import importlib
import os
import struct
import subprocess
import sys
import tempfile
import unittest

import sandbox
from sandbox import LOCAL

with tempfile.TemporaryDirectory() as folder:
    subprocess.run(["protoc", "-I", sandbox.PROJECT / "velox/veloxlib/link/pointaccess",
                    f"--python_out={folder}", "scadata.proto"], check=True)
    sys.path.append(folder)
    pb = importlib.import_module("scadata_pb2")

# Port 2 is serial and port 40 isn't: their lines have their counts in other places.
SITE = {"config.ini": sandbox.config(
    sandbox.port(2, "bypass", serial="9600,N,8,1", ai=2, di=1, pi=1,
                 table="1,,,,,,,0,,,,,2,1,0,1,,,,,,,,,,1"),
    sandbox.port(40, "DEMO1", net=(7000, LOCAL, sandbox.TCP_SERVER), ai=1, table="1,,,,,,,0,,,,,1"),
    sandbox.port(41, "bypass", net=(7001, LOCAL, sandbox.TCP_SERVER), ai=1, forwarding=True,
                 table="2,1,,1"))}


def framed(body):
    return struct.pack(">i", len(body)) + body


def frame(kind, message):
    return framed(pb.NetFrame(frame_type=kind, binary=message.SerializeToString()).SerializeToString())


def children(node):
    return pb.LocationContainer.FromString(node.children).nodes


class PointAccess(unittest.TestCase):
    def setUp(self):
        self.gateway = self.enterContext(
            sandbox.start(SITE, serial=2, program=os.environ["VELOX_POINTACCESS"]))
        self.client = self.connect()

    def connect(self):
        line = sandbox.connect((LOCAL, 4000))
        self.addCleanup(line.close)
        return line

    def next_frame(self):
        return self.client.read(struct.unpack(">i", self.client.read(4))[0])

    def ask(self, kind, request, response):
        self.client.send(frame(kind, request))
        answer = pb.NetFrame.FromString(self.next_frame())
        message = response.FromString(answer.binary)
        self.assertEqual((answer.frame_type, message.seq), (kind + 1, request.seq))
        return message.result

    def get(self, *keys):
        results = self.ask(3, pb.GetValueRequest(seq=-1, keys=keys), pb.GetValueResponse)
        return [r.l if r.val_type == pb.SINT64 else r.f for r in results]

    def set(self, *pairs):
        request = pb.SetValueRequest(seq=5)
        for key, value in pairs:
            kind, field = {int: (pb.SINT64, "l"), float: (pb.DOUBLE, "f"), str: (pb.STRING, "s")}[type(value)]
            request.variable.add(key=key, val_type=kind, **{field: value})
        return [r.status for r in self.ask(5, request, pb.SetValueResponse)]

    def test_every_point_of_the_tree_can_be_written_and_read(self):
        (root,) = self.ask(1, pb.LocationRequest(seq=1), pb.LocationResponse)
        tree = {port.key: {group.text: [(p.key, p.var_iec_type) for p in children(group)]
                           for group in children(port)} for port in root.nodes}
        self.assertEqual((root.key, tree), ("ROOT", {
            "厂站2-bypass": {"遥测点": [("2A1", 10), ("2A2", 10)], "遥信点": [("2D1", 1)], "电度点": [("2Y1", 10)]},
            "厂站40-DEMO1": {"遥测点": [("40A1", 10)], "遥信点": [], "电度点": []}}))
        empty = children(root.nodes[1])[1]
        self.assertEqual((empty.HasField("children"), empty.HasField("desc")), (False, True))

        self.assertEqual(self.set(("2A1", 2.5), ("2 a+2x", 1), ("2d1", 0.5), ("2Y1", 77.0), ("40A1", -4.0)),
                         [True] * 5)
        self.assertEqual(self.get("2A1", "2A2", "2D1", "2P1", "2y1", "40A1"), [2.5, 1, 1, 77, 77, -4])
        self.assertEqual(self.set(("2D1", 2)), [True])  # only 1 is on
        self.assertEqual(self.get("2D1"), [0])

    def test_what_cannot_be_written_is_not_reported_as_written(self):
        self.assertEqual(self.set(("2A1", 3.0), ("2A2", "7"), ("2A2", float("nan")), ("41A1", 9.0),
                                  ("40A1", 1.0), ("2A3", 1.0), ("2A1", 8.0)),
                         [True, False, False, False, True, False, False])
        self.assertEqual(self.get("2A1", "2A2"), [3, 0])
        for key in "2X1", "0A1", "2A0", "2A", "A2", "2A-1", "2A3", "3A1", "4294967298A1", "2A4294967297", "":
            self.assertEqual(self.get("2A1", key, "2A1"), [3], key)

    def test_frames_as_they_stand_on_the_wire(self):
        put = "08 05 12 14 08 05 1B 1A 03 32 41 31 20 02 31 00 00 00 00 00 00 F8 3F 1C"
        no_seq, heartbeat, get = "08 03 12 00", "08 07 12 00", "08 03 12 07 08 01 1A 03 32 41 31"
        self.client.send(b"".join(framed(bytes.fromhex(f)) for f in (put, no_seq, heartbeat, get)))
        self.assertEqual(self.next_frame().hex(" "), "08 06 12 0b 08 05 13 1a 03 32 41 31 20 01 14")
        self.assertEqual(self.next_frame().hex(" "),
                         "08 04 12 14 08 01 1b 1a 03 32 41 31 20 02 31 00 00 00 00 00 00 f8 3f 1c")

    def test_a_bad_frame_closes_only_its_own_connection(self):
        def heartbeat(size):
            return frame(7, pb.HeartBeatMessage(seq=1, sender="x" * (size - 16)))
        self.assertEqual(len(heartbeat(1114112)), 1114112)
        for bad in b"\xff\xff\xff\xfe", framed(b""), framed(b"\x08\x08\x12\x00"), heartbeat(1114113):
            other = self.connect().source
            other.settimeout(sandbox.PATIENCE)
            with self.assertRaises(ConnectionError):
                other.sendall(bad)
                if other.recv(1) == b"":
                    raise ConnectionError
        self.client.send(heartbeat(1114112))
        self.assertEqual(self.get("2D1"), [0])

    def test_a_client_that_never_reads_is_closed(self):
        greedy = self.connect().source
        greedy.settimeout(sandbox.PATIENCE)
        request = frame(3, pb.GetValueRequest(seq=1, keys=["2A1"] * 1000))
        with self.assertRaises(ConnectionError):
            for _ in range(4000):
                greedy.sendall(request)
        self.assertEqual(self.get("2D1"), [0])


if __name__ == "__main__":
    sandbox.main()
