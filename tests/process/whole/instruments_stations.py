"""SZY206 on both sides, WEFPS, UPS_EK3 and TDS100."""

import instruments
import sandbox
from station import Station


class Szy206Centre(Station):
    def plan(self):
        self.port = self.take("szy206", 1, {"protocolbegin,1,": "protocolbegin,{port},"},
                              templates=["station"])

    def start(self):
        self.flows = {4103020011: 0}
        instruments.WaterStations(self.line(self.port), self.flows).start()

    def carries(self, value):
        self.flows[4103020010] = value
        return self.tool.values(self.port, "analog")[0]


class Szy206Remote(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(2)
        self.port = self.take("szy206", 40, {
            "7206": self.tcp, "measurebegin,1,": f"measurebegin,{source},"}, templates=["station"])

    def start(self):
        self.accept(self.tcp, self.listen)

    def listen(self, connection):
        if before := getattr(self, "centre", None):
            before.stopping = True
        self.centre = instruments.WaterCentre(sandbox.Line(connection))
        self.centre.start()

    def carries(self, value):
        return self.centre.reports[-1][1][0] / 1000


class Wefps(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("wefps", 40, {
            "7098": self.tcp, "protocolbegin,40,": "protocolbegin,{port},"})

    def start(self):
        self.detectors = {}
        instruments.FireMonitor(self.tcp, self.detectors).start()

    def carries(self, value):
        self.detectors[1, 4, 1] = [10 * value]
        return self.tool.values(self.port, "analog")[0]


class UpsEk3(Station):
    def plan(self):
        self.port = self.take("ups_ek3", 1, {"protocolbegin,1,": "protocolbegin,{port},"})

    def start(self):
        self.replies = {}
        instruments.Ups(self.line(self.port), self.replies).start()

    def carries(self, value):
        self.replies["QBV"] = f"({value:05.1f} 02 01 068 255"
        return self.tool.values(self.port, "analog")[11]


class Tds100(Station):
    def plan(self):
        self.port = self.take("tds100", 1, {"protocolbegin,1,": "protocolbegin,{port},"})

    def start(self):
        self.codes = {"DQH": 0, "DI+": 0}
        instruments.FlowMeters(self.line(self.port), {1: self.codes, 2: self.codes}).start()

    def carries(self, value):
        self.codes["DQH"] = value
        return self.tool.values(self.port, "analog")[0]
