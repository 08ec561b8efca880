"""DNP3.0 as master and as outstation."""

import socket
import struct
import time

import dnp3
from sandbox import LOCAL
from station import Station, again


class Dnp3Master(Station):
    controls, digitals = (0, 1), (1, 2)

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("dnp3", 40, {"20002": self.tcp})

    def start(self):
        self.objects, self.fields = {}, []
        self.accept(self.tcp, lambda line: self.fields.append(dnp3.Field(line, 7, 1024, self.objects)))

    def carries(self, value):
        # Class 0: analog 0 with its flags, and four digitals.
        self.objects[60, 1] = (bytes.fromhex("1e 02 00 00 00 01") + struct.pack("<h", value) +
                               bytes.fromhex("01 01 00 00 03 05"))
        return self.tool.values(self.port, "analog")[0]

    def operated(self):
        return [(index, code >> 6 == 1) for field in self.fields for _, index, code in field.moved]


class Dnp3Outstation(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(3, 4, 2)
        self.port = self.take("dnp3", 41, {"20000": self.tcp, "40,1,": f"{source},1,"})

    def start(self):
        self.seen = None
        again(self.poll)

    def poll(self):
        with socket.create_connection((LOCAL, self.tcp)) as line:
            master = dnp3.Station(line, 1025, 3)
            while True:
                self.seen = struct.unpack("<xh", master.ask(1, "3c 01 06")[1][30, 2][0])[0]
                time.sleep(0.5)

    def carries(self, value):
        return self.seen
