"""The drivers of building sites: boards, instruments, sensors, hoists, partners, piles, ciphers."""

import http.client
import json
import os
import select
import socket
import struct

import gates
import pile
from cloud_stations import WithBroker
from modbusdevice import Device, Unit, sealed
from sandbox import LOCAL, Stream
from station import Station, again, beside


class IoBoards(Station):
    controls, digitals = (1, 2, 8, 9, 16), (9, 10, 16, 17, 24)

    def plan(self):
        self.port = self.take("varnel", 1, {  # with a second relay board
            "16,20,0,0,8,": "16,29,0,0,16,", "9,0,8,": "9,0,16,",
            "protocolbegin,1,17,4,": "protocolbegin,{port},25,5,", ",4,4,end": ",4,4,5,2,end"})

    def prepare(self, gateway):
        (gateway.dev / "ttyVARNEL").symlink_to(f"dscom{self.port:02d}")

    def start(self):
        self.boards = {address: Unit() for address in (1, 2, 3, 4, 5)}
        Device(self.boards, line=self.line(self.port))

    def carries(self, value):
        self.boards[2].holding[0x10] = value
        return sum(state << bit for bit, state in enumerate(self.tool.values(self.port, "digital")[:8]))

    def refuse(self):
        del self.boards[3].coils.block.values[1]
        return True

    def operated(self):
        return self.merged(*([(before + coil, bool(values[0]))
                              for function, coil, values in self.boards[address].written if function == 5]
                             for address, before in ((3, 0), (5, 8))))


class Instruments(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("zoz305", 40, {"7305": self.tcp, "begin,40,": "begin,{port},"})

    def start(self):
        self.value = 0
        self.accept(self.tcp, self.answer)

    def answer(self, connection):
        line = Stream(connection)
        while True:
            line.send(line.read(5)[:3] + b",T=%dC\r\n" % self.value)

    def carries(self, value):
        self.value = value
        return self.tool.values(self.port, "analog")[0]


class SlopeSensor(Station):
    def plan(self):  # only the Modbus device
        self.port = self.take("bianpozhili", 1, {
            "protocolbegin,1,": "protocolbegin,{port},", ",2,0,0,0,1,0,0,2,258,": ",1,"},
            files=["inf/7.inf"])

    def start(self):
        self.unit = Unit()
        Device({1: self.unit}, line=self.line(self.port))

    def carries(self, value):
        self.unit.holding[100] = value
        return self.tool.values(self.port, "analog")[0]


class Hoist(WithBroker, Station):
    """Its monitor's frames go to a cloud, and by ZLAQJG to the safety platform."""

    def plan(self):
        self.mqtt, self.http = self.net_port(), self.net_port()
        self.port, cloud, platform = self.number(), self.number(), self.number()
        self.take("hoists", 1, {"protocolbegin,1,": "protocolbegin,{port},",
                                ",40,41,": f",{cloud},{platform},"}, number=self.port, templates=["hoist"])
        self.take("hoists", 40, {"1883": self.mqtt, "measurebegin,1,": f"measurebegin,{self.port},"},
                  number=cloud)
        self.take("hoists", 41, {"7080": self.http, "1,1,,8,1,": f"{self.port},1,,8,{self.port},"},
                  number=platform, files=["inf/lifter.inf"])

    def start(self):
        super().start()
        self.reported, platform = None, gates.Server(self.http)

        def take():
            request = platform.next()
            request.answer({"errcode": 0})
            self.reported = request.json["PList"][0].get("ssbj")
        again(take, 0)

    def carries(self, value):
        self.line(self.port).send(sealed(
            b"\1\3\x24\2\x14ABCD00001234" + b"operator" + struct.pack("<3H", 25, 305, 10 * value) +
            bytes([1, 20, 5, 14, 11, 55, 12, 0x10])))
        speed = self.cloud.messages[-1].json[2]["sdata"]
        return speed if speed == float(self.reported) else (speed, self.reported)


class Partner(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("partners", 40, {"7081": self.tcp})

    def carries(self, value):
        partner = http.client.HTTPConnection(LOCAL, self.tcp, timeout=10)
        partner.request("POST", "/api/BreskControl/modbus", json.dumps({
            "EventCode": 12, "Type": 32, "SubType": 8, "Command": "open", "Version": 1, "DevAddr": 2,
            "RegAddr": value, "RegAddrNum": 1, "RegValRange": []}))
        answer = json.load(partner.getresponse())
        return value if answer["Code"] == "0" else answer


class Scanner(WithBroker, Station):
    def plan(self):
        self.tcp, self.mqtt = self.net_port(), self.net_port()
        cloud = self.take("partners", 42, {"1883": self.mqtt})
        self.port = self.take("partners", 41, {"7082": self.tcp, ",42,": f",{cloud},"})

    def carries(self, value):
        self.scanner = socket.create_connection((LOCAL, self.tcp), 10)  # it gets no answer
        self.scanner.sendall(b"GET /qa/mcardsea.php?doorstatus=9&cardid=%d&mjihao=3&cjihao=HX1"
                             b"&status=1&time=1700000000 HTTP/1.1\r\nHost: gateway\r\n\r\n" % value)
        return int(self.cloud.messages[-1].json[0]["pdata"][0]["userId"])


class ChargingPile(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("chargingpile", 40, {"7583": self.tcp})

    def carries(self, value):
        with socket.create_connection((LOCAL, self.tcp)) as connection:
            own = pile.Pile(Stream(connection), "000000001001")
            own.key = pile.des(bytes.fromhex(own.ask("2030")[40]), b"pile-key", decrypt=True)
            own.ask("1020", f"00{value:02X}00010008FC0140FF000186A0003C00")
        return self.tool.values(self.port, "analog")[0]


class CipherRelay(Station):
    """DEMO2 and DEMO1: a master reads a slave through both ends of the enciphered link."""

    def plan(self):
        self.near, self.master, self.slaves, self.far = (self.take("cipherrelay", n) for n in (1, 2, 3, 4))

    def start(self):
        self.unit = Unit()
        Device({1: self.unit}, line=self.line(self.slaves))
        for ends in (self.near, self.far), (self.far, self.near):
            beside(self.carry, *map(self.line, ends))

    @staticmethod
    def carry(source, sink):
        while True:
            sink.send(os.read(source.fd, 4096))

    def carries(self, value):
        self.unit.holding[0] = value
        master = self.line(self.master)
        master.poll()
        answer = master.got[-7:]  # to the request of the call before
        master.send(sealed(bytes.fromhex("01 03 0000 0001")))
        select.select([master.fd], [], [], 2)
        return answer[4] if answer == sealed(answer[:5]) else answer
