"""Controls across drivers, from every side that may give one to Modbus and DNP3 devices.

Each of them counts its controls in its own way, so the site lets no two numbers agree by chance:
two devices share each port, the first digital of a device has no control, and the forwarding
ports serve the devices in reverse. What counts is what the devices have done: after each command
the meant output has moved, in the meant direction, once, and no other.
"""

import dataclasses
import itertools
import struct
import unittest

import broker
import configtool
import dnp3
import hostlink
import mms
import modbusdevice
import rail
import sandbox
import serial103
import switchyard
from configtool import EXECUTE, SELECT
from sandbox import LOCAL, PEERS, TCP_CLIENT, TCP_SERVER, port, wait_for

# --- the field --------------------------------------------------------------------------

MODBUS, DNP3_DIRECT, DNP3_SELECTED, DNP3_DOUBLE = FIELD_PORTS = 40, 41, 42, 43
DNP3_MODES = {DNP3_DIRECT: 2, DNP3_SELECTED: 1, DNP3_DOUBLE: 0}
POINT_NAMES = "Alarm", "Breaker", "Isolator"


@dataclasses.dataclass(frozen=True)
class Switch:
    port: int
    device: int  # its address, 1 or 2
    output: int  # 0 the breaker, 1 the isolator

    @property
    def control(self):
        """Its place among the port's controls, from 0. A double point takes two."""
        return (2 * (self.device - 1) + self.output) * (2 if self.port == DNP3_DOUBLE else 1)

    @property
    def unit(self):
        return f"Bay{self.port}{self.device}"

    @property
    def name(self):
        return POINT_NAMES[1 + self.output]


# In the order in which the forwarding ports serve them.
UNITS = [(number, device) for number in FIELD_PORTS[::-1] for device in (2, 1)]
SWITCHES = [Switch(*unit, output) for unit in UNITS for output in (0, 1)]


def served(switch):
    """Its place among a forwarding port's controls, from 0."""
    return SWITCHES.index(switch)


def units(*names):
    return (f"\nrtubegin,{len(names)}," + "0,3,0,0,0,0," * len(names)
            + "".join(f"{name},,,," for name in names) + "end")


def collecting(number, driver, protocol):
    # A control on digital 0 has no point: it only keeps the number of a double point's other half.
    groups = ([f"{digital},0,1,0,0,1" for digital in (2, 3, 5, 6)] if number == DNP3_DOUBLE
              else ["2,0,2", "5,0,2"])
    return (port(number, driver, net=(7000 + number, LOCAL, TCP_CLIENT), di=6,
                 controls=8 if number == DNP3_DOUBLE else 4, retry=1, retry_time=10, wait_time=0.01,
                 table=",".join(groups), names=POINT_NAMES * 2)
            + units(f"Bay{number}1", f"Bay{number}2") + f"\nprotocolbegin,{protocol},end")


def modbus_devices(*templates):
    return "2" + "".join(f",{n},,,1,unit{n},,,,,,,,,,,,,,,,{name}" for n, name in enumerate(templates, 1))


def outstations(number):
    controls = 4 if number == DNP3_DOUBLE else 2
    return "0,0,1024,1,2" + "".join(
        f",{n + 1},0,0,12,1,{DNP3_MODES[number]},3,2,0,0,1,1,0,0,1,0,1,{3 * n + 1},1,"
        f"{controls * n + 1},0,1,60,1,1" for n in (0, 1))


def modbus_controls(first, count, function=5):
    return f"{count},YKCMD" + "\n,".join(
        f",{function},1,0,{first + n},0,0,1,{first + n},65280,0" for n in range(count)) + "\n"


class Field:
    """The devices, and what they have done."""

    def __init__(self, test):
        self.units = {n: modbusdevice.Unit() for n in (1, 2)}
        test.addCleanup(modbusdevice.Device(self.units, (LOCAL, 7000 + MODBUS)).stop)
        self.listeners = {n: test.enterContext(sandbox.listen(7000 + n, LOCAL)) for n in DNP3_MODES}

    def accept(self):
        self.lines = {number: dnp3.Field(listener.accept()[0], (1, 2), 1024, {})
                      for number, listener in self.listeners.items()}

    @property
    def moves(self):
        """Switch and direction of each, port by port."""
        moves = [(Switch(MODBUS, n, address - 16), bool(value))
                 for n, unit in self.units.items() for _, address, (value,) in unit.written]
        for number, line in self.lines.items():
            for device, index, code in line.moved:
                if number == DNP3_DOUBLE:  # latched on at the higher number, off at the lower
                    output, on = divmod(index, 2)
                    on = bool(on) if code == (4, 3)[on] else code
                else:
                    output, on = index, {0x43: True, 0x84: False}.get(code, code)
                moves.append((Switch(number, device, output), on))
        return moves

    def forget(self):
        for record in ([unit.written for unit in self.units.values()]
                       + [line.moved for line in self.lines.values()]):
            record.clear()

    def show_alarm(self, state):
        for unit in self.units.values():
            unit.coils[15] = state
        for line in self.lines.values():
            line.objects[60, 1] = bytes.fromhex("01 01 00 00 02") + bytes([state])


# --- those above ------------------------------------------------------------------------

STORE = b"SN7" + sandbox.store()[3:]
HALF = len(SWITCHES) // 2  # of a forwarding port with two devices


def forwarding(number, driver, protocol, names=None, more="", **link):
    digitals = [f"{source},{3 * device - 2},0,3" for source, device in UNITS]
    controls = [f"{3 * n + 2},2" for n in range(len(UNITS))]
    return (port(number, driver, **link or {"net": (7000 + number, LOCAL, TCP_SERVER)},
                 forwarding=True, di=3 * len(UNITS), controls=len(SWITCHES), wait_time=0.01,
                 table=",".join(digitals + controls), names=names)
            + more + f"\nprotocolbegin,{protocol},end")


def cloud(number, devices, names=POINT_NAMES * len(UNITS), more=units(*(s.unit for s in SWITCHES[::2]))):
    items = {3: "hub", 5: 2, 7: LOCAL, 32: len(devices)}
    protocol = [str(items.get(n, "")) for n in range(1, 33)]
    protocol += [device + "," * (13 - device.count(",")) for device in devices]
    return forwarding(number, "MQTTPUBSUB", ",".join(protocol), names, more)


def site():
    attributes = [name for n in range(1, len(SWITCHES), 2)
                  for name in ("Alarm", switchyard.attribute(n), switchyard.attribute(n + 1))]
    return {
        "config.ini": sandbox.config(
            collecting(MODBUS, "MODBUS", "0,0,d,1,0,3,30,0,1," + modbus_devices("bay1", "bay2")),
            *(collecting(number, "DNP3.0", outstations(number)) for number in DNP3_MODES),
            forwarding(1, "BUBAN103", f"1,30,,,,,,,1,255,,2,5,,served,1,1,1,1,1,6,,served,1,13,1,{HALF + 1},1",
                       serial="9600,E,8,1"),
            forwarding(2, "Z4000E", "1,600,600,100,200,300,400,500,panel", serial="9600,N,8,1"),
            forwarding(50, "MODBUS", "0,0,a,1,0,60,30,0,1," + modbus_devices("coils", "coils")),
            forwarding(51, "MODBUS", "0,0,a,1,0,60,30,0,1," + modbus_devices("registers", "registers")),
            forwarding(52, "DNP3.0", "0,0,3,2,1,1025,0,0,12,1,1,3,2,0,0,0,1,0,0,1,0,1,1,1,1,0,0,0,0,0"),
            forwarding(53, "IEC61850SERVER", switchyard.items(), attributes),
            cloud(54, [f"rvlp,2,,,{source}{device},600" for source, device in UNITS]),
            cloud(55, ["zvq,2,,,,600,,w,m,1"]),
            cloud(56, ["aqara,2,up,,down,600"]),
            cloud(57, ["orvel,2,ads,,7,600"], [f"Bay{p}{d}{name}" for p, d in UNITS for name in POINT_NAMES],
                  "\nrtubegin,1,0,24,0,0,0,0,all,,,,end"),
            i4=PEERS[0], i5=PEERS[1], i25=1),
        "inf/bay1.inf": "1,YAOXINCMD,1,15,3\n" + modbus_controls(16, 2),
        "inf/bay2.inf": "1,YAOXINCMD,1,15,3\n" + modbus_controls(16, 2, 6),
        "inf/coils.inf": "1,YAOXINCMD,1,0,12\n" + modbus_controls(100, HALF),
        "inf/registers.inf": "1,YAOXINCMD,1,0,12\n" + modbus_controls(100, HALF, 16),
        "inf/panel.inf": modbus_controls(600, len(SWITCHES)).replace("65280", "1"),
        # Each device's controls are taken in turn by a general command, ASDU 64 and a generic write.
        "inf/served.inf": f"{HALF},YK" + "\n,".join(
            (f",20,160,{n}", f",64,160,{n},1", f",10,,,1,11,{n + 1}")[n % 3] for n in range(HALF))
        + "\n1,GROUP,11,126,0,Controls\n",
        "iec61850server_port53.cid": switchyard.model(map(control_model, SWITCHES)),
    }


def control_model(switch):
    return served(switch) % 4


class Above:
    """Each method gives one control as its protocol has it, and says whether it was taken."""

    def __init__(self, test, gateway, host, platform):
        self.host, self.platform = host, platform
        self.tool = test.enterContext(configtool.Tool())
        self.lines = {n: sandbox.connect((LOCAL, 7000 + n)) for n in (50, 51, 52)}
        self.station = dnp3.Station(self.lines[52].source, 1025, 3)
        self.client = mms.Client((LOCAL, 10102))
        for line in *self.lines.values(), self.client.line:
            test.addCleanup(line.close)
        self.masters = [serial103.Master(gateway.serial[1], address) for address in (5, 6)]
        self.panel = test.enterContext(rail.Panel(gateway.serial[2]))
        host.accept()
        host.announce()
        for topic in ("/sys/SN7/down/#", "/SN7/down", "Topic/w/m/1/system/#", "down",
                      "ads/command/control/7"):
            platform.wait_subscribed(topic)

    def modbus(self, number, unit, request, answer):
        self.lines[number].send(struct.pack(">HHHB", 1, 0, 1 + len(request), unit + 1) + request)
        length = struct.unpack(">HHH", self.lines[number].read(6))[2]
        return self.lines[number].read(length)[1:] == answer

    def modbus_coil(self, switch, on):
        unit, place = divmod(served(switch), HALF)
        request = struct.pack(">BHH", 5, 100 + place, 0xFF00 * on)
        return self.modbus(50, unit, request, request)

    def modbus_register(self, switch, on):
        unit, place = divmod(served(switch), HALF)
        return self.modbus(51, unit, struct.pack(">BHHBH", 16, 100 + place, 1, 2, 0xFF00 * on),
                           struct.pack(">BHH", 16, 100 + place, 0xFF00 * on))

    def dnp3_direct(self, switch, on):
        return self.station.command(dnp3.DIRECT_OPERATE, served(switch), on)

    def dnp3_selected(self, switch, on):
        return all(self.station.command(step, served(switch), on) for step in (dnp3.SELECT, dnp3.OPERATE))

    def iec103(self, switch, on):
        device, place = divmod(served(switch), HALF)
        master, state = self.masters[device], serial103.ON if on else serial103.OFF

        def command(kind, cause, order, answer):
            master.send(kind, cause, serial103.FUN, place, [order, 7])
            return master.until(lambda asdu: asdu[0] == answer and asdu[5] == place)[-1][2] == cause
        if place % 3 == 0:
            return command(20, 20, state, 1)
        if place % 3 == 1:
            return command(64, 20, 0x80 | state, 64) and command(64, 20, state, 64)
        entry = serial103.data_set(11, place + 1, 9, bytes([state]))
        return master.write(249, entry) == 44 and master.write(250, entry) == 40

    def iec61850(self, switch, on):
        model, name = control_model(switch), f"BAY1CTRL/CSWI{served(switch) + 1}$CO$Pos$"
        if model == switchyard.SELECTED and not self.client.read(name + "SBO"):
            return False
        if model == switchyard.SELECTED_ENHANCED and self.client.write(name + "SBOw", mms.order(on)) is not None:
            return False
        if self.client.write(name + "Oper", mms.order(on)) is not None:
            return False
        return model < switchyard.DIRECT_ENHANCED or self.client.unasked()[0] == [name + "Oper"]

    def display_panel(self, switch, on):
        """Its key 0 switches on and its key 1 off. It gets no answer."""
        self.panel.line.send(self.panel.key(600 + served(switch), int(not on)))
        return True

    def rvlp(self, switch, on):
        self.platform.publish("/SN7/down", {"cmdId": 87, "devId": f"{switch.port}{switch.device}",
                                            "varId": switch.name, "writeValue": int(on)})
        return self.platform.expect("/sys/SN7/up", lambda m: m.json.get("cmdId") == 88).json["msg"] == "success"

    def zvq(self, switch, on, *more):
        self.platform.publish("Topic/w/m/1/system/WriteData", {"Data": [
            {"name": f"{one.unit}_{one.name}", "value": int(on)} for one in (switch, *more)]})
        return True  # it has no answer

    def aqara(self, switch, on):
        payload = [{"did": switch.unit, "data": {switch.name: int(on)}}]
        self.platform.publish("down", {"gatewayId": "hub", "msgType": "receive", "payload": payload})
        return self.platform.expect("up", lambda m: "namespace" not in m.json).json["payload"] == payload

    def orvel(self, switch, on):
        self.platform.publish("ads/command/control/7", {
            "adsid": "SN7", "cmdsn": "2024030108000020004",
            "message": {"tagname": switch.unit + switch.name, "valuetype": "bool", "value": int(on)}})
        return self.platform.expect("ads/command/result/7").json["message"] == "success"

    # These three name the collecting port. A selection's answer must name the control as they did.

    def management_step(self, number, control, on, step):
        self.platform.forget()
        self.platform.publish("/sys/SN7/down/YkytSet",
                              {"port": number, "point": control, "value": int(on), "ykstep": step})
        return self.platform.expect("/sys/SN7/up/YkYtAck", lambda m: (
            m.json["port"], m.json["point"]) == (number, control)).json["ack"] == 1

    def tool_step(self, number, control, on, step):
        return self.tool.control(number, control, 2 - on, step)

    def host_step(self, number, control, on, step):
        self.host.read().clear()
        self.host.send(53, number - 1, struct.pack("<BHBB", 0, control, step, 2 - on))
        answered = (53, number - 1, struct.pack("<H", control))
        return wait_for(lambda: [data[2] for kind, source, data in self.host.read()
                                 if (kind, source, data[:2]) == answered],
                        "the answer to the host") == [1]

    def management(self, switch, on):
        return all(self.management_step(switch.port, switch.control + 1, on, step) for step in (SELECT, EXECUTE))

    def configuration_tool(self, switch, on):
        return all(self.tool_step(switch.port, by_driver(switch), on, step) for step in (SELECT, EXECUTE))

    def host_link(self, switch, on):
        return all(self.host_step(switch.port, by_driver(switch), on, step) for step in (SELECT, EXECUTE))


def by_driver(switch):
    return switch.control + (switch.port == MODBUS)


def always(_):
    return True


def never(_):
    return False


# The way, and for which switches it selects first. An outstation obeys no other, unless its port
# is set to operate directly.
WAYS = [
    (Above.modbus_coil, never),
    (Above.modbus_register, never),
    (Above.dnp3_direct, never),
    (Above.dnp3_selected, always),
    (Above.iec103, lambda switch: served(switch) % HALF % 3 != 0),
    (Above.iec61850, always),
    (Above.display_panel, never),
    (Above.rvlp, never),
    (Above.zvq, never),
    (Above.aqara, never),
    (Above.orvel, never),
    (Above.management, always),
    (Above.configuration_tool, always),
    (Above.host_link, always),
]


class Controls(unittest.TestCase):
    def setUp(self):
        self.field = Field(self)
        platform, host = self.enterContext(broker.Broker()), hostlink.Host(0)
        self.addCleanup(host.close)
        gateway = self.enterContext(sandbox.start(site(), serial=2, parameters=STORE))
        self.field.accept()
        self.above = Above(self, gateway, host, platform)
        self.alarm = 0
        self.settle()

    def settle(self):
        """Until each device has been polled anew. Commands go before polls."""
        self.alarm ^= 1
        self.field.show_alarm(self.alarm)
        for number in FIELD_PORTS:
            wait_for(lambda: self.above.tool.values(number, "digital")[::3] == [self.alarm] * 2,
                     f"a poll on port {number}")

    def assert_moved(self, *moves):
        """What comes late shows in the next case, or when the field has settled."""
        self.above.host.send(240, 0, b"")  # a silent host is given up
        try:
            wait_for(lambda: len(self.field.moves) >= len(moves), lambda: f"{moves}, got {self.field.moves}")
            self.assertCountEqual(self.field.moves, moves)
        finally:
            self.field.forget()

    def test_each_way_moves_the_meant_output(self):
        for way, selects in WAYS:
            with self.subTest(way.__name__):
                for switch, on in itertools.product(SWITCHES, (True, False)):
                    if selects(switch) or switch.port in (MODBUS, DNP3_DIRECT):
                        self.assertTrue(way(self.above, switch, on), f"{switch}, {on} is refused")
                        self.assert_moved((switch, on))
        self.settle()
        self.assert_moved()

    def test_controls_in_a_row_and_those_that_are_none(self):
        above = self.above
        direct = [switch for switch in SWITCHES if switch.port in (MODBUS, DNP3_DIRECT)]
        for on in True, False:
            above.zvq(direct[0], on, *direct[1:])
            self.assert_moved(*((switch, on) for switch in direct))

        # Just before the first control, just behind the last, and a point that has none.
        for step in above.tool_step, above.host_step:
            for number, control in (MODBUS, 0), (MODBUS, 5):
                self.assertFalse(step(number, control, True, SELECT))
                self.assertFalse(step(number, control, True, EXECUTE))
        for number in FIELD_PORTS:
            above.platform.publish("/sys/SN7/down/YkytSet", {"port": number, "point": 0, "value": 1, "ykstep": 2})
            alarm = Switch(number, 2, -1)
            self.assertEqual([way(alarm, True) for way in (above.rvlp, above.aqara, above.orvel)], [False] * 3)
            above.zvq(alarm, True)
        for coil in 99, 100 + HALF:
            request = struct.pack(">BHH", 5, coil, 0xFF00)
            self.assertFalse(above.modbus(50, 0, request, request))
        self.assertFalse(above.station.command(dnp3.DIRECT_OPERATE, len(SWITCHES), True))
        self.settle()
        self.assert_moved()

    def test_an_iec61850_client_hears_of_a_refusal_and_may_cancel(self):
        switch, client = Switch(DNP3_SELECTED, 1, 1), self.above.client
        name = f"BAY1CTRL/CSWI{served(switch) + 1}$CO$Pos$"
        self.assertIsNone(client.write(name + "SBOw", mms.order(True)))
        self.assertIsNone(client.write(name + "Cancel", mms.order(True)[:-1]))
        self.assertIsNone(client.write(name + "SBOw", mms.order(True)))
        self.field.lines[switch.port].selected.clear()  # the outstation has forgotten it
        self.assertIsNone(client.write(name + "Oper", mms.order(True)))
        names, values = client.unasked()
        self.assertEqual((names[0], values[0][4]), ("LastApplError", 9))  # blocked by the process
        self.assert_moved()

    def test_a_selection_is_not_executed_by_another(self):
        for number in MODBUS, DNP3_SELECTED:
            selected, other = Switch(number, 2, 0), Switch(number, 2, 1)
            self.assertTrue(self.above.station.command(dnp3.SELECT, served(selected), True))
            for way in self.above.modbus_coil, self.above.iec61850, self.above.rvlp, self.above.management:
                self.assertFalse(way(other, False), way.__name__)
            self.assertTrue(self.above.station.command(dnp3.OPERATE, served(selected), True))
            self.assert_moved((selected, True))
        self.settle()
        self.assert_moved()


if __name__ == "__main__":
    sandbox.main()
