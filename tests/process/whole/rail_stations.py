"""A vehicle, door controllers, a station's service and a display panel."""

import socket
import struct

import rail
from sandbox import LOCAL
from station import Station


def bits(value):
    return [value >> n & 1 for n in range(7)]


def number(states):
    return sum(state << n for n, state in enumerate(states))


class Trdp(Station):
    def plan(self):
        self.udp = self.net_port()
        self.port = self.take("trdp", 40, {"17224": self.udp, "40,3589": "{port},3589"})

    def carries(self, value):
        with socket.socket(type=socket.SOCK_DGRAM) as train:
            for com_id in 1001, 1002:
                data = rail.data_set(101, 968, {0: f"{value:04x}", 57: "02"})
                train.sendto(rail.message(com_id, data), (LOCAL, self.udp))
        return self.tool.values(self.port, "analog")[204]


class DoorCon(Station):
    def plan(self):
        self.port = self.take("doorcon", 1, {"1,249": "{port},249"})

    def start(self):
        self.door = rail.Door(rail.DMS, "10.0.1.3")
        rail.Doors(self.line(self.port), {12: rail.Door(rail.OBCU, "10.0.1.1"),
                                          13: rail.Door(rail.OBCU, "10.0.1.2"), 14: self.door}).start()

    def carries(self, value):
        self.door.on = {n for n, bit in enumerate(bits(value)) if bit}
        return number(self.tool.values(self.port, "digital")[16:23])


class Zxesi(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.file("inf/sevendevices.inf", "7,DEVICES,1,7\n")
        self.port = self.take("zxesi", 40, {"8086": self.tcp, ",0,6,0,": ",0,8,0,",
                                            "10,/state": "1,/state", "station": "sevendevices"})

    def start(self):
        self.service = rail.StationService(self.tcp).__enter__()

    def carries(self, value):
        self.service.states = {"device_state": [{"deviceId": n + 1, "state": bit}
                                                for n, bit in enumerate(bits(value))]}
        return number(self.tool.values(self.port, "digital")[1:])


class Z4000e(Station):
    def plan(self):
        source = self.source(2, 2)
        self.port = self.take("z4000e", 1, {"40,1,10,1,40,2,1,1,40,1": f"{source},1,1,2,{source},1"},
                              templates=["panel"])

    def start(self):
        self.panel = rail.Panel(self.line(self.port))
        self.panel.start()

    def carries(self, value):
        return struct.unpack("<2H", self.panel.registers[200])[0]
