"""NET103 and SIPROTECT4NET103 between scripted relays, a protection host, the tool and a Modbus
master."""

import datetime
import struct
import subprocess
import time
import unittest

import comtrade
import net103relay
import protecthost
import sandbox
from configtool import OFF, ON, SELECT, Tool
from net103relay import BREAKERS, FAULT, SAMPLES, TRIP_AT, TRIPS, Relay
from protecthost import DONE, EVENT, SETTINGS, TAKEN
from sandbox import LOCAL, PEERS, wait_for

READ, WRITE_GROUP, WRITE_ONE, SWITCH, GIVE_UP = 1, 21, 22, 25, 255
BUSY, GROUP_REPORT, RECORD = 6, 8, 15
DEAD = [None] * 2


class Host(protecthost.Host):
    """It names setting groups, and takes the notices that name no relay."""

    def ask(self, function, data=b"", group=1):
        answer = BUSY
        while answer == BUSY:  # until the relay has answered all of the command before
            for code, rest in ((GIVE_UP, b""), (function, data)):
                content = struct.pack(">IIBBII", 5, self.relay, group, 1, code, 0) + rest
                self.line.send(protecthost.SYNC + struct.pack(">III", 1, self.port - 1, len(content)) + content)
            answer = self.wait(TAKEN, BUSY)[2]

    def wait(self, *functions):
        """Setting group and data of the next message of these functions, and which one it is."""
        end = time.monotonic() + sandbox.PATIENCE
        while True:
            assert time.monotonic() < end, f"none of the functions {functions}"
            self.line.expect(protecthost.SYNC)
            kind, port, length = struct.unpack(">III", self.line.read(12))
            data = self.line.read(length)
            if kind == protecthost.DATA and data[13] in functions:
                assert port == self.port - 1, port
                return data[8], data[18:], data[13]

    def values(self):
        """The board's actual values, and the kinds of description that came before them."""
        kinds = []
        while 1 not in kinds:
            data = self.wait(SETTINGS)[1]
            kinds.append(data[0])
        return kinds, [value for _, value in struct.iter_unpack(">Bf", data[5:])]

    def files(self):
        files, ended = {}, 0
        while ended < 2:
            data = self.wait(RECORD)[1]
            if data[0] == 1:
                name = data[4:3 + data[3]].decode()
                files[name] = files.get(name, b"") + data[5 + data[3]:]
                ended += data[1] >> 6 & 1
        return files


class Net103(unittest.TestCase):
    def start(self, site, **more):
        gateway = self.enterContext(sandbox.start(site, **more))
        gateway.wait_running()
        self.tool = self.enterContext(Tool())
        return gateway

    def operate(self, relay, port, control, entry):
        self.assertTrue(self.tool.control(port, control, ON, SELECT))
        self.assertEqual(relay.operated, [])
        self.assertTrue(self.tool.control(port, control, ON))
        self.assertEqual(relay.operated, [(BREAKERS, entry, net103relay.ON)])
        self.assertFalse(self.tool.control(port, 9, OFF))

    def trip(self, relay, port, point):
        self.tool.send(port, 0x0312, b"\1")
        self.tool.values(port, "digital")  # the wish for events has arrived
        relay.event(TRIPS, 2, net103relay.ON, (0, 34, 56789))
        self.assertEqual(self.tool.event(port), (point, 1, 789, 56, 34, 0))

    def set_and_switch(self, relay, host, passes, written):
        host.wait(EVENT)  # the trip
        host.ask(READ)
        self.assertEqual(host.values(), (passes, [1.5, 20, 0.25]))
        while relay.settings != written:  # the relay of a busy machine confirms too late, and the host hears that
            host.ask(WRITE_GROUP, struct.pack(">I", 1) + b"".join(struct.pack(">BBf", 0, 0, v) for v in written))
            host.wait(SETTINGS, DONE)
        host.ask(SWITCH, group=3)
        while host.wait(GROUP_REPORT)[0] != 3:
            pass
        self.assertEqual(relay.setting_group, 3)

    def check(self, record, names, units, tag):
        self.assertEqual([(a.name, a.unit, a.a, a.ratio, a.samples) for a in record.analogs],
                         [(n, u, 0.25, (600, 5), s) for n, u, s in zip(names, units, SAMPLES.values())])
        self.assertEqual([(d.name, d.states) for d in record.digitals],
                         [(tag, [0] * TRIP_AT + [1] * (60 - TRIP_AT))])
        self.assertEqual((record.station, record.rate, record.first),
                         ("North", 1000, datetime.datetime(2024, 3, 5, 10, 15, 1, 900000)))

    def second_relay(self, port, relay, coil):
        """Of the port's two relays the first is dead."""
        self.tool.expect(port, analog=DEAD + [230.5, -5], counter=DEAD + [70000, 5],
                         digital=[None] * 11 + [1, 0, 1] + DEAD + [0, 1])
        self.assertIn(1, relay.asked)
        self.trip(relay, port, 9)
        self.operate(relay, port, 3, 1)

        master = sandbox.connect((LOCAL, 1502))
        request = struct.pack(">HHHBBHH", 1, 0, 6, 1, 5, coil, 0)
        master.send(request)
        self.assertEqual(master.read(12), request)
        wait_for(lambda: relay.operated[1:] == [(BREAKERS, 2, net103relay.OFF)], "the master's control")
        self.assertFalse(self.tool.control(port, 1, ON, SELECT))

    def test_behind_packet_heads(self):
        self.start(sandbox.site("net103", {"1,1,1,30,5": "1,1,1,2,5"}))
        with Relay(10103, 2, headed=True, wide_counts=True) as relay:
            self.second_relay(40, relay, coil=1)
            host = Host(relay=2, port=40)
            self.set_and_switch(relay, host, [10, 5, 9, 3, 1], [2.5, 30, 0.5])

            relay.list_record()
            part = b""
            while part[:1] != b"\1" or b".dat" not in part:
                part = host.wait(RECORD)[1]
            host.close()  # the next one gets it whole
            files = Host(relay=2, port=40).files()
            name = f"W4002${FAULT}$20240305_101501"
            self.check(comtrade.read(files[name + ".cfg"], files[name + ".dat"]), ["Ia", "Ua"], "AV",
                       "(Fun=128;Inf=068)")
            wait_for(lambda: relay.acknowledged == [68, 66, 66, 64], lambda: f"the end, got {relay.acknowledged}")

    def test_bare(self):
        self.start(sandbox.site("net103"))
        with Relay(10104, 2, headed=False) as relay:
            self.second_relay(41, relay, coil=3)
            self.set_and_switch(relay, Host(relay=2, port=41), [1], [7, 30, 0.5])

    def test_start_frames_call_the_relays(self):
        with sandbox.datagrams(1032, PEERS[1]) as relay:
            self.start(sandbox.site("net103", {
                "41,10104,127.0.0.1,3,0,0.0.0.0,0": f"41,10104,127.0.0.1,2,1032,{PEERS[1]},1",
                "protocolbegin,1,0,0,0,0,0,0,2,1,0,1,1,1,30,5,0": "protocolbegin,4,0,0,0,0,0,0,2,1,0,1,1,1,30,5,1"}))
            self.assertEqual(relay.recv(100), b"A" * 11)

    def test_one_relay_with_files(self):
        cloud = sandbox.port(43, "MQTTPUBSUBUAOPC", net=(1883, LOCAL, sandbox.TCP_CLIENT), ai=2,
                             forwarding=True, table="40,1,,2")
        gateway = self.start(sandbox.site("siprotect4net103", {"1,1,1,30,10": "1,1,1,2,30"}, ports=[cloud]))
        with Relay(10103, 5, headed=True) as relay:
            self.tool.expect(40, analog=[-5, 230], counter=[70000, 5], digital=DEAD + [1, 0, 1, None])
            self.trip(relay, 40, 1)
            self.operate(relay, 40, 2, 23)
            host = Host(relay=5, port=40)
            self.set_and_switch(relay, host, [10, 5, 9, 3, 1], [2.5, 30, 0.5])
            host.ask(WRITE_ONE, struct.pack(">IBBf", 2, 0, 0, 24.75))
            host.wait(DONE)
            wait_for(lambda: relay.settings == [2.5, 24.75, 0.5], "the single setting")

            relay.list_record()
            copies = gateway.opt / "app/NETFILE/provport043_device001/port040"
            copy, = wait_for(lambda: list(copies.glob("FaultRecord@*.zip")), "the record's copy")
            name = f"W4005_{FAULT}_20240305_101501"
            record = comtrade.load(gateway.opt / f"app/COMTRADE/{name}.cfg")
            self.check(record, ["iL1", "uL1E"], ["A", "kV"], "Trip(128;068)")
            self.assertEqual(record.form, "BINARY")
            tested = subprocess.check_output(["unzip", "-t", copy], text=True)
            for suffix in ("cfg", "dat"):
                self.assertRegex(tested, rf"{name}\.{suffix} +OK")


if __name__ == "__main__":
    sandbox.main()
