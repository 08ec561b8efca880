"""The gate relays: a terminal's record goes to the platform, and its answer comes back."""

import gates
from station import Station, again


class PlateGate(Station):
    sample = "cpsb"

    def plan(self):
        self.terminals, self.platform = self.net_port(), self.net_port()
        self.port, up = self.number(), self.number()
        self.take(self.sample, 40, {"8080": self.terminals, ",41,": f",{up},"}, number=self.port)
        self.take(self.sample, 41, {"8090": self.platform, ",40,": f",{self.port},"}, number=up)
        self.file("/opt/data/gate_signing.key", "SiteKey123\n")

    def prepare(self, gateway):
        (gateway.opt / "log").mkdir(exist_ok=True)

    def start(self):
        platform = gates.Server(self.platform)

        def echo():
            request = platform.next()
            request.answer(gates.success(request.json["BaseInfo"]["VehicleNo"] if request.json else ""))
        again(echo, 0)

    def carries(self, value):
        record = {"GateNo": "IN1", "RegionNo": "R1", "RegionType": "1", "VehicleNo": str(value)}
        with gates.Terminal(self.terminals) as terminal:
            terminal.socket.settimeout(10)
            return int(terminal.ask("/endu", {"Md5Info": "0", "BaseInfo": record})["Content"])


class PlateGateOrTurnstile(PlateGate):
    sample = "cpsbandsmzzj"
