"""The seven drivers of building and audio-visual equipment."""

import time

import hall
from configtool import ON
from station import Station


class _Equipment(Station):
    kind = sample = None
    templates = ()
    changes = None
    frames = {}  # of the controls: what each does

    def plan(self):
        self.port = self.take("building", self.sample, self.changes, templates=self.templates)

    def start(self):
        self.peer = self.kind(self.line(self.port))
        self.peer.start()

    def operated(self):
        return [next((done for start, done in self.frames.items() if frame.startswith(start)), frame)
                for frame in self.peer.orders]

    def byte(self):
        return sum(int(state) << n for n, state in enumerate(self.tool.values(self.port, "digital")[:8]))


class Dooya3(_Equipment):
    kind, sample, templates = hall.Curtains, 1, ["curtain"]
    changes = {"protocolbegin,1,": "protocolbegin,{port},"}
    controls = (1, 3)
    frames = {f"55 12 0{motor} 03 0{2 - on}": (2 * motor - 1, on) for motor in (1, 2) for on in (True, False)}

    def carries(self, value):
        self.peer.registers[0x12, 1][2] = value
        return self.tool.values(self.port, "analog")[0]


class Mr368(_Equipment):
    kind, sample, templates = hall.Module, 4, ["module"]
    changes = {"protocolbegin,4,": "protocolbegin,{port},"}
    controls = (1, 2)
    frames = {"ae 20 07 05 02 01 01": (1, True), "ae 20 07 05 02 01 00": (1, False),
              "ae 20 07 29 03 02 01 02": (2, True), "ae 20 07 29 03 02 00 00": (2, False)}

    def carries(self, value):
        self.peer.inputs = value
        return self.byte()


class Matrix(_Equipment):
    kind, sample = hall.Matrix, 6
    # With a second control, for output 5.
    changes = {"protocolbegin,6,2,": "protocolbegin,{port},3,", "1,2,0,0,1,": "1,3,0,0,2,",
               "1,0,1,end": "1,0,2,end", ",,,matrix,,,matrix,": ",,,matrix,,,twooutputs,"}
    controls = (1, 2)
    frames = {b"12,3,Y".hex(" "): (1, True), b"04,3,Y".hex(" "): (1, False),
              b"02,5,Y".hex(" "): (2, True), b"01,5,Y".hex(" "): (2, False)}

    def plan(self):
        super().plan()
        self.file("inf/twooutputs.inf",
                  "1,YCCMD,1,3,1\n2,YKCMD,2,1,0,3,4,0,1,3,12,0\n,,2,1,0,5,1,0,1,5,2,0\n")

    def carries(self, value):
        self.peer.inputs[3] = value
        return self.tool.values(self.port, "analog")[0]


class Zarored(_Equipment):
    controls = (2, 10)
    frames = {"4c 1c 07 01 02 81": (2, True), "4c 1c 07 01 02 01": (2, False),
              "81 01 04 3f 02 05": (10, True), "81 01 04 3f 02 00": (10, False)}

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("building", 40, {"7510": self.tcp, "protocolbegin,40,": "protocolbegin,{port},"},
                              files=[f"inf/{model}.inf" for model in ("manager", "usr", "camera")])

    def start(self):
        self.peer = hall.AudioVisual(self.tcp)
        self.peer.start()

    def carries(self, value):
        self.peer.channels, self.peer.readings = [value >> n & 1 for n in range(8)], [value, 0]
        return self.byte() == value and self.tool.values(self.port, "analog")[0]


class _OnlyControlled(_Equipment):
    """Nothing comes from it, so control 2 has to arrive there."""
    second = None  # its frame
    value, seen, given = None, 0, 0

    def carries(self, value):
        if value != self.value:
            self.value, self.seen, self.given = value, len(self.peer.orders), 0
        if self.second in self.peer.orders[self.seen:]:
            return value
        if time.monotonic() - self.given > 1:
            self.given = time.monotonic()
            self.tool.send_control(self.port, 2, ON)
        return None


class AdsAudio(_OnlyControlled):
    kind, sample, templates = hall.Amplifier, 2, ["outputs"]
    head = "5a 5a 5a 00 00 5a 00 00 00 00 04 00 31"
    second = f"{head} 02 10 10 37 aa"
    controls = (1, 2)
    frames = {f"{head} 01 10": (1, True), f"{head} 01 00": (1, False),
              f"{head} 02 10": (2, True), f"{head} 02 00": (2, False)}


class Shimeile(_OnlyControlled):
    kind, sample, templates = hall.Lights, 3, ["outputs"]
    second = "23 31 00 02 05 2c 10 21"
    controls = (1, 2)
    frames = {f"23 31 00 0{n} 05 2c {on:d}0": (n, on) for n in (1, 2) for on in (True, False)}


class Jingshi(_OnlyControlled):  # its frames have no direction
    kind, sample = hall.Scenes, 5
    second = "5a aa 04 00 00 02 00 fb"
    controls = only_on = (1, 2)
    frames = {"5a aa 04 00 00 01 00 fc": (1, True), second: (2, True)}
