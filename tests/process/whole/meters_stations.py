"""Electricity and water meters, and clocks."""

import re

import meters
from meters import bcd
from sandbox import port
from station import Station, again


class _Meters(Station):
    def serve(self, kind, known):
        """The meters go on after a frame that they can't make out, as real ones do."""
        self.bus = kind(self.line(self.port), known)

        def run():
            self.bus.line.got = b""
            self.bus.run()
        again(run, pause=0)


class Dlt645Master(_Meters):
    def plan(self):
        self.port = self.take("dlt645", 1, {"begin,1,1,3,": "begin,{port},1,3,"}, templates=["meter"])

    def start(self):
        self.values = {0xB611: bcd(0, 2), 0x9010: bcd(0, 4)}
        self.serve(meters.ElectricityMeters, dict.fromkeys((1001, 1002, 1003), self.values))

    def carries(self, value):
        self.values[0xB611] = bcd(value, 2)
        return self.tool.values(self.port, "analog")[2]


class Dlt645Slave(Station):
    def plan(self):
        self.port = self.take("dlt645", 3, {"2,1,,5": f"{self.source(counters=5)},1,,5"})

    def start(self):
        self.far = self.line(self.port)

    def carries(self, value):
        """The answer to the last call's request."""
        head, energy = b"\x68" + bcd(77, 6) + b"\x68", b"\x33\x33\x34\x33"
        self.far.poll()
        got, self.far.got = self.far.got, b""
        self.far.send(meters.closed(head + b"\x11\x04" + energy))
        digits = got.split(head + b"\x91\x08" + energy)[1][:4]
        return int(bytes(b - 0x33 for b in digits)[::-1].hex())


class Qz645(_Meters):
    def plan(self):
        self.port = self.take("qz645", 1, {"begin,1,1,2,": "begin,{port},1,2,"})

    def start(self):
        self.values = {0x00010000: bcd(0, 4)}
        self.serve(meters.ElectricityMeters, dict.fromkeys((11, 12), self.values))

    def carries(self, value):
        self.values[0x00010000] = bcd(100 * value, 4)
        return self.tool.values(self.port, "counter")[1]


class Cj188(_Meters):
    def plan(self):
        self.port = self.take("cj188", 1, {"begin,1,33,": "begin,{port},33,"})

    def start(self):
        self.serve(meters.WaterMeters, dict.fromkeys((12345, 12346), (0, 0, 0)))

    def carries(self, value):
        self.bus.meters[bcd(12346, 7)] = (100 * value, 0, 0)
        return self.tool.values(self.port, "analog")[2]


class Dlt719(_Meters):
    def plan(self):
        self.port = self.take("dlt719", 1)

    def start(self):
        self.serve(meters.Terminals, dict.fromkeys((1, 2, 3), (0, 0)))

    def carries(self, value):
        self.bus.meters[1] = (value, 0)
        return self.tool.values(self.port, "counter")[0]


class _Clock(Station):
    """No number travels, so a message has to come after the first call."""
    value = None

    def start(self):
        self.far = self.line(self.port)

    def came(self, value, pattern):
        self.far.poll()
        if value != self.value:
            self.value, self.far.got = value, b""
        return value if re.search(pattern, self.far.got) else None


class HeardClock(_Clock):
    """Of a type that is acknowledged. The port may not set this machine's clock."""

    def plan(self):
        self.port = self.add(port(self.number(), "GPSCLOCK", serial="9600,N,8,1", check_time=0,
                                  protocol="4,17,0,0,,0,end"))

    def carries(self, value):
        acknowledged = self.came(value, b"B\n")
        self.far.send(b"BJT 240305 070400")
        return acknowledged


class PlayedClock(_Clock):
    def plan(self):
        self.port = self.take("gpsclock", 2)

    def carries(self, value):
        return self.came(value, rb"BJT \d{6} \d{6}")
