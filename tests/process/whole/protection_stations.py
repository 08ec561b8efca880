"""The relays' drivers, most with two relays on their port, and the protection host's link."""

import contextlib
import socket
import struct

import a101feeders
import net103relay
import protecthost
import serial103
import spabus
import tn103relays
from modbusdevice import Device, Unit
from sandbox import LOCAL, Stream
from serial103 import ON
from station import Station, again


class _Counted(Station):
    def counter(self):
        return self.tool.values(self.port, "counter")[0]


class Serial103Master(_Counted):
    controls, digitals = (1, 2, 3, 4), (1, 2, 4, 5)

    def plan(self):
        self.port = self.take("buban103", 1, {"0,30,1,7,": "0,3,{port},7,"}, templates=["relay"])

    def start(self):
        self.relays = [serial103.Relay(1), serial103.Relay(2)]
        # Relays that have been restarted hear nothing but a reset of their link.
        again(lambda: serial103.Bus(self.line(self.port), self.relays).run(), pause=0)

    def carries(self, value):
        self.relays[0].energy = value
        return self.counter()

    def operated(self):
        return self.merged(*([(2 * place + {19: 1, "entry": 2}[what], state == ON)
                              for what, state in relay.operated]
                             for place, relay in enumerate(self.relays)))


class Serial103Slave(Station):
    def plan(self):
        source = self.source(3, 3, 1)
        self.port = self.take("buban103", 2, {
            "3,3,1,0,2,3,1,0": "3,3,1,0,0,0,0,0",
            "1,4,,3,1,4,0,3,1,2,1,2,,1,1,4,,0,1,,3": f"{source},1,,3,{source},1,0,3,{source},1,,1"},
            templates=["served"])

    def carries(self, value):
        line = self.line(self.port)
        line.poll()
        line.got = b""
        master = serial103.Master(line, 5)
        master.send(7, 9, 255, 0, [value])
        answers = master.until(lambda asdu: asdu[0] == 8 and asdu[6] == value)
        return [struct.unpack("<f", data)[0] for asdu in answers if asdu[0] == 10
                for group, _, data in serial103.data_sets(asdu) if group == 7][-1]


class Net103(Station):
    controls, digitals = (1, 2, 3, 4), (4, 5, 12, 13)
    addresses, headed = (1, 2), True

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("net103", 40, {"10103": self.tcp, ",40,17,": ",{port},17,"})

    def start(self):
        self.relays = []
        self.accept(self.tcp, lambda line: self.relays.append(net103relay.Relay(
            line, self.addresses[0], self.headed, neighbours=self.addresses[1:])))

    def carries(self, value):
        self.relays[-1].voltage = value
        return max(self.tool.values(self.port, "analog")[:2])

    def number_of(self, address, entry):
        return {(1, 1): 1, (1, 2): 2, (2, 1): 3, (2, 2): 4, (1, 3): 7}[address, entry]

    def operated(self):
        return [(self.number_of(address, entry), state == ON)
                for relay in self.relays for address, entry, state in relay.moved]


class Net103Bare(Net103):
    controls, digitals = (1, 2, 3, 4, 7), (4, 5, 12, 13, 8)
    headed = False

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("net103", 41, {  # controls 5 to 7 are straps of the first relay
            "10104": self.tcp, ",41,17,": ",{port},17,", "4,18,4,0,4,": "4,18,4,0,7,",
            "12,0,2,": "12,0,2,6,0,3,", "0,0,0,0,7,1,bay1": "0,0,5,3,7,1,bay1"})


class Siprotect4Net103(Net103):
    controls, digitals = (1, 2), (3, 4)
    addresses = (5,)

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("siprotect4net103", 40, {"10103": self.tcp}, templates=["feeder"])

    def number_of(self, _, entry):
        return {17: 1, 23: 2}[entry]


class Tn103(_Counted):
    controls, digitals = (1, 2, 3, 4), (1, 2, 7, 8)

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("tn103", 40, {"2103": self.tcp, "begin,40,": "begin,{port},",
                                            "0,0,5,600": "0,0,1,600"}, templates=["bay"])

    def start(self):
        self.relays = tn103relays.Relays({1, 2})
        self.accept(self.tcp, self.relays.serve)

    def carries(self, value):
        self.relays.energy = value
        return self.counter()

    def started_up(self):
        return {asdu[3] for asdu in list(self.relays.heard) if asdu[0] == 7} >= {1, 2}

    def operated(self):
        # A switch has one entry to close, and the next to open.
        places = {(11, 1, ON): (1, True), (11, 2, 1): (1, False), (11, 3, ON): (2, True), (11, 4, 1): (2, False)}
        return [(2 * (address - 1) + number, on) for address, *order in self.relays.operated
                for number, on in [places[tuple(order)]]]


class A101(_Counted):
    controls, digitals = (1, 2), (1, 5)

    def plan(self):
        # Without fault waves and logs, which would go to the machine's own folders.
        self.port = self.take("a101", 1, {"begin,1,9,30,": "begin,{port},9,3,",
                                          ",1,40,0,10,20,20,0,": ",1,0,0,0,0,0,0,"}, templates=["ftu"])

    def start(self):
        self.devices = a101feeders.Line(self.line(self.port))
        self.devices.start()

    def carries(self, value):
        self.devices.feeders[1].energy = value
        return self.counter()

    def operated(self):
        return self.merged(*([(address, {7: True, 8: False}[number]) for number in feeder.operated]
                             for address, feeder in self.devices.feeders.items()))


class SpaBus(_Counted):
    controls, digitals = (1, 2), (1, 4)

    def plan(self):
        self.port = self.take("spabusv25", 1, {"begin,1,7,adpet,60,": "begin,{port},7,adpet,3,"},
                              templates=["feeder"])

    def start(self):
        self.relays = spabus.Relays(self.line(self.port))
        self.relays.start()

    def carries(self, value):
        self.relays.energy["5"] = value
        return self.counter()

    def refuse(self):
        self.relays.refused |= {"W2V4:1", "W2V5:1"}
        return True

    def operated(self):
        """V1 and V2 select for opening and closing; V4 and V5 must follow their own selection."""
        written = self.relays.written
        return [(int(text[0]) - 4, {"14": False, "25": True}[before[4] + text[4]])
                for before, text in zip(written, written[1:]) if text[1:] in ("W2V4:1", "W2V5:1")]


class ProtectionHost(Station):
    """It reads a setting of a Modbus relay."""

    def plan(self):
        self.tcp, self.relay = self.net_port(), self.take("lrworksprotect", 1, templates=["relay"])
        self.port = self.take("lrworksprotect", 40, {"7000": self.tcp, "2,1,1,2,1": f"1,1,{self.relay}"})

    def start(self):
        self.unit = Unit()
        Device({1: self.unit, 2: Unit()}, line=self.line(self.relay))

    def carries(self, value):
        self.unit.holding[100] = value
        with contextlib.closing(protecthost.Host(1, self.relay, (LOCAL, self.tcp))) as host:
            host.line.source.setsockopt(socket.SOL_SOCKET, socket.SO_RCVTIMEO, struct.pack("ll", 2, 0))
            host.line = Stream(host.line.source)
            host.ask(255)  # or the relay's port may still be busy
            host.ask(1)
            while True:  # past the answers to earlier calls; silence ends it with an exception
                _, _, function, data = host.message()
                if function == protecthost.SETTINGS and struct.unpack_from(">BIBf", data)[3] == value:
                    return value
