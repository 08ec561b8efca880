"""Whose word it is: what becomes of a control, and what whoever gave it hears.

Nine sources of controls each command three devices, and nine devices each obey three sources. The
device does it, refuses it, doesn't get it, answers when nobody waits any more, loses its line, or
somebody else commands the same breaker meanwhile. Whoever hears "done" must find his breaker moved
by his own order, and what was told as failed must not move later. A Modbus master, a cloud and a
display panel are answered at once or not at all: of theirs it is seen only that they arrive.

    controls_pairs_test.py STATION...     only these devices
"""

import contextlib
import itertools
import os
import struct
import sys
import threading
import unittest

import a101feeders
import bridges_stations
import broker
import dnp3
import dnp3_stations
import hostlink
import mms
import modbus_stations
import net103relay
import protection_stations
import rail
import sandbox
import serial103
import switchyard
import tn103relays
import wholesite
from configtool import EXECUTE, OFF, ON, SELECT
from sandbox import LOCAL, PATIENCE, PEERS, TCP_SERVER, port, wait_for
from station import Station, again, beside

# --- the devices, each behind a gate ------------------------------------------------------


class Gated(Station):
    """Orders may get lost on their way to the device, and its answers be held up. `refused` are the
    directions that the device refuses."""
    inner = None

    def plan(self):
        super().plan()
        if hasattr(self, "tcp"):
            self.inner = self.site.net_port()

    def start(self):
        self.loses, self.refused, self.answers, self.callers = False, set(), threading.Event(), []
        self.answers.set()
        if self.inner:
            outer, self.tcp = self.tcp, self.inner
            super().start()
            super().accept(outer, self.connect)
        else:
            super().start()

    def connect(self, caller):
        device = sandbox.connect((LOCAL, self.inner)).source
        self.callers.append(caller)
        self.join(caller.fileno(), device.fileno(), caller, device)

    def line(self, number):
        near, far = sandbox.socket.socketpair()
        beside(self.join, self.descriptors[number], near.fileno(), near)
        return sandbox.Line(far)

    def join(self, gateway, device, *kept):
        def pump(source, sink, towards_device):
            with contextlib.suppress(OSError):
                while data := os.read(source, 65536):
                    if not towards_device:
                        self.answers.wait()
                    if not (towards_device and self.loses):
                        os.write(sink, data)
            for end in kept:
                with contextlib.suppress(OSError):
                    end.shutdown(sandbox.socket.SHUT_RDWR)
        beside(pump, device, gateway, False)
        pump(gateway, device, True)

    def manner(self, loses=False, holds=False, refuses=()):  # of the device, from now on
        self.loses, self.refused = loses, set(refuses)
        self.answers.clear() if holds else self.answers.set()
        return True

    def cut(self):
        for caller in self.callers:
            with contextlib.suppress(OSError):
                caller.shutdown(sandbox.socket.SHUT_RDWR)
        self.callers.clear()

    def recovered(self):  # what was lost before plays no part any more
        return True


class Modbus(Gated, modbus_stations.ModbusMaster):
    def start(self):
        super().start()
        context, write = self.unit.context, self.unit.context.setValues

        def unless_refused(function, address, values):
            if bool(values[0]) in self.refused:
                raise ValueError("refused")
            write(function, address, values)
        context.setValues = unless_refused


class Dnp3(Gated, dnp3_stations.Dnp3Master):
    def start(self):
        station = self

        class Field(dnp3.Field):
            def answer(self, request):
                closes = len(request) > 9 and request[9] >> 6 == 1
                if request[1] in (dnp3.OPERATE, dnp3.DIRECT_OPERATE) and closes in station.refused:
                    refusal = bytes([0xC0 | request[0] & 15, 0x81]) + self.indications + request[2:-1]
                    return self.peer.say(refusal + bytes([4]))
                return super().answer(request)
        dnp3_stations.dnp3 = type("", (), {"Field": Field})
        super().start()


class _RefusingNet103(net103relay.Relay):
    def write(self, asdu):
        if asdu[5] == net103relay.EXECUTE and (asdu[-1] == net103relay.ON) in self.station.refused:
            return self.generic(41, asdu[5], [asdu[8:]], asdu[6])
        return super().write(asdu)


class _Net103(Gated):
    def start(self):
        _RefusingNet103.station = self
        protection_stations.net103relay = type("", (), {"Relay": _RefusingNet103})
        super().start()


class Net103(_Net103, protection_stations.Net103):
    pass


class Siprotect4(_Net103, protection_stations.Siprotect4Net103):
    pass


class Tn103(Gated, protection_stations.Tn103):
    def start(self):
        station = self

        class Relays(tn103relays.Relays):
            def answer(self, asdu, address):
                if asdu[0] == 10 and asdu[5] == 250 and bool(asdu[9] % 2) in station.refused:
                    return self.send([10, 0x81, 41], asdu[3:])
                return super().answer(asdu, address)
        protection_stations.tn103relays = type("", (), {"Relays": Relays})
        super().start()


class SpaBus(Gated, protection_stations.SpaBus):
    def start(self):
        super().start()
        self.readings, tells = 0, self.relays.data

        def data(*what):
            self.readings += 1
            return tells(*what)
        self.relays.data = data

    def recovered(self):
        """Until it has told values again, it is asked to choose once more ahead of an execution."""
        before = self.readings
        wait_for(lambda: self.readings > before + 3, "its values")
        return True

    def operated(self):  # also what nobody has selected
        return [(int(text[0]) - 4, text[4] == "5") for text in self.relays.written
                if text[1:] in ("W2V4:1", "W2V5:1")]

    def manner(self, *manner):
        super().manner(*manner)
        self.relays.refused = {f"W2V{4 + on}:1" for on in self.refused}
        return True


class A101(Gated, protection_stations.A101):
    def start(self):
        super().start()
        for feeder in self.devices.feeders.values():
            feeder.answer = lambda code, data, does=feeder.answer: (
                (code + 0x20, b"\xEE") if code == 5 and (data[0] == 7) in self.refused
                else does(code, data))


class LateWord(Gated):
    """It takes one request at a time. An order can't leave while a reading waits for its answer, so
    only the order's own one is held up."""
    holds = False

    def manner(self, loses=False, holds=False, refuses=()):
        self.holds = holds
        return super().manner(loses, False, refuses)

    def ordered(self):
        if self.holds:
            self.answers.clear()


class Serial103(LateWord, protection_stations.Serial103Master):
    def start(self):
        super().start()
        for relay in self.relays:
            def command(asdu, relay=relay, does=relay.command):
                self.ordered()
                if (asdu[6] & 3 == serial103.ON) in self.refused:
                    return relay.say(1, 21, asdu[4], asdu[5], [asdu[6], 0, 0, 0, 0, asdu[7]])
                return does(asdu)
            relay.command = command


class Iec61850(LateWord, bridges_stations.Iec61850Client):
    def start(self):
        super().start()
        does = self.ied._answer

        def answer(ied, tag, request):
            if tag == 0xA5 and b"$Oper" in request:
                self.ordered()
                value = mms.values_of(mms.elements(request)[1][1])[0][0]
                if value in self.refused:
                    return ied.answer(mms.tlv(0xA5, mms.tlv(0x80, b"\3")))
            return does(ied, tag, request)
        self.ied._answer = answer


DEVICES = [Modbus, Dnp3, Net103, Siprotect4, Tn103, SpaBus, A101, Serial103, Iec61850]

# --- the sources --------------------------------------------------------------------------


class ControlRoom(Station):
    """The forwarding ports. Each serves the first control of each device, in their order."""

    def plan(self):
        stations = [self.other(kind) for kind in DEVICES]
        count = len(stations)
        points = ",".join(f"{s.port},{(s.digitals or s.controls)[0]},0,1" for s in stations)
        self.numbers = {}

        def add(driver, protocol, names=None, more="", **link):
            number = self.numbers[driver] = self.number()
            self.add(port(number, driver, **link, forwarding=True, di=count, controls=count,
                          wait_time=0.01, table=f"{points},1,{count}", names=names) +
                     more + f"\nprotocolbegin,{protocol},end")
            return number

        def net():
            self.tcp = self.net_port()
            return self.tcp, LOCAL, TCP_SERVER

        def controls(function, first, value):
            return f"{count},YKCMD" + "\n,".join(
                f",{function},1,0,{first + n},0,0,1,{first + n},{value},0" for n in range(count)) + "\n"

        add("BUBAN103", "1,30,,,,,,,1,255,,1,5,,pairs103,1,1,1,1,1", serial="9600,E,8,1")
        self.file("inf/pairs103.inf", f"{count},YK" + "\n,".join(f",64,160,{n},1" for n in range(count)) + "\n")
        add("Z4000E", "1,600,600,100,200,300,400,500,pairspanel", serial="9600,N,8,1")
        self.file("inf/pairspanel.inf", controls(5, 600, 1))
        self.coils = net()[0]
        add("MODBUS", "0,0,a,1,0,60,30,0,1,1,1,,,1,pairs,,,,,,,,,,,,,,,,pairscoils",
            net=(self.coils, LOCAL, TCP_SERVER))
        self.file("inf/pairscoils.inf", f"1,YAOXINCMD,1,0,{count}\n" + controls(5, 100, 65280))
        self.dnp3 = net()[0]
        add("DNP3.0", "0,0,3,2,1,1025,0,0,12,1,1,3,2,0,0,0,1,0,0,1,0,1,1,1,1,0,0,0,0,0",
            net=(self.dnp3, LOCAL, TCP_SERVER))
        self.mms = net()[0]
        number = add("IEC61850SERVER", switchyard.items(clients=4),
                     list(map(switchyard.attribute, range(1, count + 1))),
                     net=(0, "0.0.0.0", TCP_SERVER))
        self.file(f"iec61850server_port{number}.cid",
                  switchyard.model([switchyard.SELECTED_ENHANCED] * count, self.mms))
        items = {3: "hub", 5: 2, 7: LOCAL, 32: 1}
        cloud = ",".join([str(items.get(n, "")) for n in range(1, 33)] + ["orvel,2,ads,,7,600" + "," * 8])
        add("MQTTPUBSUB", cloud, [f"Breaker{n}" for n in range(count)],
            f"\nrtubegin,1,0,{count},0,0,0,0,all,,,,end", net=(self.net_port(), LOCAL, TCP_SERVER))
        self.front_end(i4=PEERS[0], i5=PEERS[1], i25=1)


class Sources:
    """Each gives a control to a device, by its place, and says what was heard: True for done, False
    for failed, None where nothing is said of it. `between` is called before the execution."""

    def __init__(self, stack, site, room, host, platform):
        self.site, self.room, self.host, self.platform = site, room, host, platform
        self.hosts, self.link = threading.Lock(), threading.Lock()
        connect = {name: stack.enter_context(contextlib.closing(sandbox.connect((LOCAL, tcp))))
                   for name, tcp in (("coils", room.coils), ("dnp3", room.dnp3))}
        self.coils, self.station = connect["coils"], dnp3.Station(connect["dnp3"].source, 1025, 3)
        self.client = mms.Client((LOCAL, room.mms))
        stack.enter_context(contextlib.closing(self.client.line))
        self.iec103 = serial103.Master(site.gateway.serial[room.numbers["BUBAN103"]], 5)
        self.panel = stack.enter_context(rail.Panel(site.gateway.serial[room.numbers["Z4000E"]]))
        host.accept()
        host.announce()
        again(self._live, 2)
        for topic in "ads/command/control/7", "/sys/GW7/down/#":
            platform.wait_subscribed(topic)

    def _live(self):
        """A silent host is given up."""
        with self.hosts:
            self.host.send(240, 0, b"")

    def publish(self, topic, payload):
        with self.link:
            self.platform.publish(topic, payload)

    def _device(self, place):
        station = self.site[DEVICES[place]]
        return station.port, station.controls[0]

    def _both(self, step, between):
        if not step(SELECT):
            return False
        between()
        return step(EXECUTE)

    def tool(self, place, on, between):
        number, control = self._device(place)
        return self._both(lambda step: self.site.tool.control(number, control, ON if on else OFF, step), between)

    def host_step(self, place, on, step):
        number, control = self._device(place)
        answered = (53, number - 1, struct.pack("<H", control))

        def heard():
            with self.hosts:
                found = [m for m in self.host.read() if (m[0], m[1], m[2][:2]) == answered]
                for message in found:
                    self.host.messages.remove(message)
                return [m[2][2] for m in found]
        heard()
        with self.hosts:
            self.host.send(53, number - 1, struct.pack("<BHBB", 0, control, step, ON if on else OFF))
        answers = wait_for(heard, f"an answer to the host, port {number}")
        assert len(answers) == 1, f"the host hears {answers}"
        return answers == [1]

    def host_link(self, place, on, between):
        return self._both(lambda step: self.host_step(place, on, step), between)

    def management(self, place, on, between):
        number, _ = self._device(place)

        def heard():
            with self.link:
                found = [m for m in self.platform.seen("/sys/GW7/up/YkYtAck") if m.json["port"] == number]
                for message in found:
                    self.platform.messages.remove(message)
            return [message.json["ack"] for message in found]

        def step(step):
            self.publish("/sys/GW7/down/YkytSet",
                         {"port": number, "point": 1, "value": int(on), "ykstep": step})
            return wait_for(heard, f"an answer to the management link, port {number}") == [1]
        return self._both(step, between)

    def dnp3(self, place, on, between):
        return self._both(lambda step: self.station.command(
            dnp3.SELECT if step == SELECT else dnp3.OPERATE, place, on), between)

    def relay_master(self, place, on, between):
        state = serial103.ON if on else serial103.OFF

        def step(step):
            self.iec103.send(64, 20, serial103.FUN, place, [state | (0x80 if step == SELECT else 0), 7])
            return self.iec103.until(lambda asdu: asdu[0] == 64 and asdu[5] == place)[-1][2] == 20
        return self._both(step, between)

    def iec61850(self, place, on, between):
        name = f"BAY1CTRL/CSWI{place + 1}$CO$Pos$"

        def step(step):
            order = name + ("SBOw" if step == SELECT else "Oper")
            if self.client.write(order, mms.order(on)) is not None:
                with contextlib.suppress(Exception):
                    self.client.unasked()
                return False
            return step == SELECT or self.client.unasked()[0] == [order]
        return self._both(step, between)

    def modbus(self, place, on, between):
        between()
        request = struct.pack(">BHH", 5, 100 + place, 0xFF00 * on)
        self.coils.send(struct.pack(">HHHB", 1, 0, 1 + len(request), 1) + request)
        self.coils.read(struct.unpack(">HHH", self.coils.read(6))[2])

    def cloud(self, place, on, between):
        between()
        self.publish("ads/command/control/7", {
            "adsid": "GW7", "cmdsn": "2024030108000020004",
            "message": {"tagname": f"Breaker{place}", "valuetype": "bool", "value": int(on)}})

    def display_panel(self, place, on, between):
        between()
        self.panel.line.send(self.panel.key(600 + place, int(not on)))


SOURCES = [Sources.tool, Sources.dnp3, Sources.modbus, Sources.host_link, Sources.relay_master,
           Sources.cloud, Sources.management, Sources.iec61850, Sources.display_panel]

# --- the walk -----------------------------------------------------------------------------


MANNERS = ("loses", False), ("holds", False), ("refuses", ())


class Pair:
    """A source, a device, and the host or the management link as somebody else."""

    def __init__(self, sources, source, place):
        self.sources, self.source, self.place = sources, source, place
        self.peer = sources.site[DEVICES[place]]
        # Hosts also hear how the tool's controls have ended.
        self.rival = (Sources.management if source in (Sources.host_link, Sources.tool) else
                      Sources.host_link)
        self.answers = source not in (Sources.modbus, Sources.cloud, Sources.display_panel)
        self.failures, self.expected = [], []

    def give(self, on, between=lambda: None, source=None):
        return (source or self.source)(self.sources, self.place, on, between)

    def moves(self):
        return [on for number, on in self.peer.ask("operated") if number == self.peer.controls[0]]

    def settle(self):
        """Until the device obeys again. It closes then: what it opens is a late order."""
        self.peer.ask("manner")
        wait_for(lambda: self.give(True, source=self.rival), lambda: f"{self}: to obey again")
        self.peer.ask("recovered")
        if self.expected and False in self.moves()[len(self.expected):]:
            self.failures.append(f"{self}: moves later")
        self.expected = self.moves()

    def check(self, what, heard, told, *moves):
        """`moves` are to come, and no others. What comes later shows in the next situation."""
        self.expected += moves
        with contextlib.suppress(AssertionError):
            wait_for(lambda: len(self.moves()) >= len(self.expected), "the moves", 5)
        if self.answers and heard != told:
            self.failures.append(f"{self}, {what}: hears {heard}, not {told}")
        if self.moves() != self.expected:
            self.failures.append(f"{self}, {what}: moves {self.moves()}, not {self.expected}")
        self.expected = self.moves()

    def __str__(self):
        return f"{self.source.__name__} -> {self.peer.name}"

    def walk(self):
        def manner(**how):
            return lambda: self.peer.ask("manner", *(how.get(name, usual) for name, usual in MANNERS))

        self.settle()
        self.check("done", self.give(False), True, False)

        self.settle()
        if not self.answers:  # he is answered at once, whatever comes of it
            return self.check("done again", self.give(False), True, False)
        self.check("refused", self.give(False, manner(refuses=[False])), False)

        self.settle()
        self.check("silent", self.give(False, manner(loses=True)), False)

        self.settle()
        self.check("late", self.give(False, manner(holds=True)), False, False)
        manner(refuses=[True])()
        self.check("refused behind a late answer", self.give(True), False)

        self.settle()
        cut = self.give(False, lambda: (manner(loses=True)(), self.peer.ask("cut")))
        self.check("cut", cut, False)

        self.settle()
        others = []

        def meanwhile():
            manner(refuses=[True])()
            self.other = threading.Thread(
                target=lambda: others.append(self.give(True, source=self.rival)))
            self.other.start()
        heard = self.give(False, meanwhile)
        self.other.join()
        # Some relays forget a selection when another one comes.
        self.check("somebody else meanwhile", heard, heard, *[False] * heard)
        if others != [False]:
            self.failures.append(f"{self}: the other one hears {others}, though he is refused")
        self.settle()


class Pairs(unittest.TestCase):
    def test_what_is_heard_is_what_has_moved(self):
        failures = []
        with contextlib.ExitStack() as stack:
            platform, host = stack.enter_context(broker.Broker()), hostlink.Host(0)
            stack.callback(host.close)
            site = stack.enter_context(wholesite.Site([ControlRoom]))
            sources = Sources(stack, site, site[ControlRoom], host, platform)
            for peer in map(site.peers.get, ONLY):
                wait_for(lambda: peer.ask("started_up"), f"the start-up of {peer.name}", 2 * PATIENCE)
            for turn in range(3):  # each source is with another device at a time
                pairs = {DEVICES[place].__name__: Pair(sources, SOURCES[(place + turn) % len(SOURCES)], place)
                         for place in range(len(DEVICES)) if DEVICES[place] in ONLY}
                site.each(lambda peer: pairs[peer.name].walk(), map(site.peers.get, ONLY))
                failures += itertools.chain(*(pair.failures for pair in pairs.values()))
        self.assertFalse(failures, "\n" + "\n".join(failures))


if __name__ == "__main__":
    wholesite.enter()
    ONLY = [kind for kind in DEVICES if kind.__name__ in sys.argv[1:] or not sys.argv[1:]]
    unittest.main(argv=sys.argv[:1], verbosity=2, warnings="ignore")
