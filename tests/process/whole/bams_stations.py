"""BAMS in both roles, and QZMODBUS."""

import socket
import struct

import bams
import modbus_stations
from sandbox import LOCAL
from station import Station


class BamsMaster(Station):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("bams", 40, {"7503": self.tcp}, templates=["battery"])

    def start(self):
        self.cluster = {bams.VOLTAGES: bytes(8), bams.TEMPERATURES: bytes(4), bams.GENERAL: bytes(6)}
        bams.Battery({1: self.cluster}, self.tcp).start()

    def carries(self, value):
        self.cluster[bams.GENERAL] = struct.pack(">fH", value, 0)
        return self.tool.values(self.port, "analog")[6]


class BamsSlave(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(7)
        self.port = self.take("bams", 41, {"1503": self.tcp, "40,1,,7": f"{source},1,,7"},
                              templates=["served"])

    def carries(self, value):
        with socket.create_connection((LOCAL, self.tcp), 5) as link:
            link.sendall(bams.framed(struct.pack(">BBHH", 1, 3, bams.GENERAL, 2), value))
            return struct.unpack(">f", link.recv(16, socket.MSG_WAITALL)[12:])[0]


class QzModbus(modbus_stations.ModbusMaster):
    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("qzmodbus", 40, {"7504": self.tcp}, templates=["device"])


class QzModbusSerial(modbus_stations.ModbusSerialMaster):
    def plan(self):
        self.port = self.take("qzmodbus", 1, {"begin,1,5,": "begin,{port},5,"}, templates=["device"])
