"""HJ212 on both sides, SL651 and XMLSW."""

import re

from reportplatforms import FtpPlatform, Hj212Collector, Hj212Platform, Sl651Centre
from station import Station


class Hj212Collecting(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("hj212", 40, {"9211": self.tcp, "40,1,180": "{port},1,180"},
                              templates=["water"])

    def start(self):
        self.collector = Hj212Collector(self.tcp).start()

    def carries(self, value):
        self.collector.values = {"001": value}
        return self.tool.values(self.port, "analog")[0]


class Hj212Reporting(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(2)
        self.port = self.take("hj212", 41, {"9212": self.tcp, "40,6,,2": f"{source},1,,2",
                                            "180,30": "180,1"}, templates=["water"])

    def start(self):
        self.platform = Hj212Platform(self.tcp).start()

    def carries(self, value):
        return float(self.platform.reports[-1].data["w01001-Rtd"])


class Sl651(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(3)
        self.port = self.take("sl651", 41, {"9651": self.tcp, "40,1,,3": f"{source},1,,3",
                                            "300,40": "1,40"}, templates=["river"])

    def start(self):
        self.centre = Sl651Centre(self.tcp).start()

    def carries(self, value):
        return self.centre.reports[-1].elements[0x39]


class Xmlsw(Station):
    needs_disk = True

    def plan(self):
        self.net_port(21)
        self.port = self.take("xmlsw", 41, {
            "9642": self.net_port(), "40,1,,10": f"{self.source(10)},1,,10", "dev1,60": "dev1,1"},
            templates=["codes"])

    def start(self):
        folder = self.opt.parent / "ftp"
        folder.mkdir(exist_ok=True)
        self.platform = FtpPlatform(folder).start()

    def carries(self, value):
        return float(re.search(b'Value="(.*?)"', self.platform.files[-1][1])[1])
