"""MODBUS as master, on TCP and on a serial line, and as slave."""

import socket
import struct
import time

from modbusdevice import Device, Unit
from sandbox import LOCAL
from station import Station, again


class ModbusMaster(Station):
    controls = (1, 2)

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("modbus", 40, {"7502": self.tcp}, templates=["device"])

    def start(self):
        self.unit = Unit()
        Device({1: self.unit}, (LOCAL, self.tcp))

    def carries(self, value):
        self.unit.registers[0] = value
        return self.tool.values(self.port, "analog")[0]

    def operated(self):
        return [(coil - 15, bool(values[0])) for _, coil, values in self.unit.written]


class ModbusSerialMaster(ModbusMaster):
    controls = (1, 2, 3, 4)

    def plan(self):
        self.port = self.take("modbus", 1, templates=["device"])

    def start(self):
        self.unit, self.second = Unit(), Unit()
        Device({1: self.unit, 2: self.second}, line=self.line(self.port))

    def operated(self):
        return self.merged(super().operated(),
                           [(coil - 13, bool(values[0])) for _, coil, values in self.second.written])


class ModbusSlave(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(12, 6, 3)
        table = "1,1,,8,40,1,,4,1,1,0,4,40,1,0,2,1,6,1,1,,2,40,1,,1,AOCTRL,3,1,5,9"
        self.port = self.take("modbus", 42, {
            "1502": self.tcp, table: f"{source},1,,12,{source},1,0,6,1,6,{source},1,,3"},
            templates=["map"])

    def start(self):
        self.seen = None
        again(self.poll)

    def poll(self):
        with socket.create_connection((LOCAL, self.tcp), 5) as master:
            while True:
                master.sendall(struct.pack(">HHHBBHH", 7, 0, 6, 1, 3, 0, 1))
                self.seen = struct.unpack(">9xH", master.recv(11))[0]
                time.sleep(0.5)

    def carries(self, value):
        return self.seen
