"""Vehicles, door controllers, the station service and the panel on their sample sites, and the
bridge in a row of the test's own."""

import datetime
import os
import random
import socket
import struct
import unittest

import sandbox
from configtool import Tool
from modbusdevice import Device, Unit
from rail import DMS, OBCU, Door, Doors, Panel, StationService, data_set, message
from sandbox import LOCAL, port, wait_for


class Vehicles(unittest.TestCase):
    # Place, bytes; the analog that they are, and its value.
    FIRST = [(2, "1234", 1, 0x1234), (8, "00012345", 3, 0x12345), (36, "3412", 4, 0x1234),
             (207, "c8", 17, 200), (208, "feff", 18, -2), (376, "0201", 89, 258),
             (452, "05fe", 111, -0.5), (482, "7b08", 119, -12.3), (580, "09", 170, 9),
             (582, "028f", 171, 25), (612, "012c", 184, 0), (614, "0258", 185, 20),
             (764, "45230100", 193, 0x12345), (774, f"{31250000:08x}", 197, 31.25),
             (778, f"{12150000:08x}", 198, 121.5), (798, "0700", 203, 7)]
    SECOND = [(0, "0102", 0, 258), (8, "05", 4, 5), (34, "0201", 12, 258), (182, "06", 103, 6),
              (297, "45230100", 158, 0x12345), (899, "0009", 214, 9)]
    # Place, byte; the digitals that it sets.
    FIRST_BITS = [(12, "01", [0]), (57, "02", [225]), (370, "80", [743]), (488, "80", [1023]),
                  (550, "0a", [1026, 1030, 1032]), (609, "01", [1068]), (967, "80", [2851])]
    SECOND_BITS = [(9, "1b", [27, 30, 33, 36]), (10, "00", [40, 44, 48, 52]), (180, "80", [343]),
                   (205, "01", [424]), (254, "0d", [439]), (800, "80", [735])]

    def test_both_data_sets_of_two_vehicles_through_one_port(self):
        gateway = self.enterContext(sandbox.start(sandbox.site("trdp")))
        tool = self.enterContext(Tool())
        train = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        first = {at: text for at, text, *_ in self.FIRST + self.FIRST_BITS}
        second = {at: text for at, text, *_ in self.SECOND + self.SECOND_BITS}
        messages = [message(1001, data_set(101, 968, first)),
                    message(1001, data_set(102, 974, {**first, 968: "010203040506"})),
                    message(1002, data_set(101, 901, second)),
                    message(1002, data_set(102, 901, second)),
                    message(1001, data_set(103, 968, {57: "02"}))]

        def arrived():
            for each in messages:
                train.sendto(each, (LOCAL, 17224))
            return None not in tool.values(40, "analog") + tool.values(41, "analog")
        wait_for(arrived, "all analogs")
        gateway.wait_console("all port have no vehicle id set to 103")

        on = {n for *_, points in self.FIRST_BITS for n in points} | {3588}
        on |= {2852 + n for *_, points in self.SECOND_BITS for n in points}
        for number, vehicle, city in (40, 101, []), (41, 102, [1, 2, 3, 4, 5, 6]):
            analogs = []
            for signals, count, named, more in (self.FIRST, 204, 190, city), (self.SECOND, 215, 163, []):
                values = {named: vehicle, **{point: value for *_, point, value in signals}}
                analogs += [values.get(n, 0) for n in range(count)] + more
            tool.expect(number, analog=analogs, digital=[int(n in on) for n in range(3589)])


class DoorControllers(unittest.TestCase):
    def test_they_are_asked_in_turn_and_one_is_silent(self):
        site = sandbox.site("doorcon", {",0.5,": ",3,"})  # a slow machine silences nobody
        gateway = self.enterContext(sandbox.start(site, serial=1))
        doors = self.enterContext(Doors(gateway.serial[1], {
            12: Door(OBCU, "10.0.1.1", on={0, 7}), 14: Door(DMS, "10.0.1.3", on={4, 8, 23, 231})}))
        tool = self.enterContext(Tool())
        large = [int(n in {4, 8, 23, 231}) for n in range(232)]
        tool.expect(1, digital=[1, 0, 0, 0, 0, 0, 0, 1] + [None] * 8 + large + [1, 0, 1])
        wait_for(lambda: len(doors.requests) >= 6, "a second round")
        # Behind the silent one's turn those that answer have theirs.
        self.assertEqual([(r[10], r[2]) for r in doors.requests[:6]],
                         [(12, 0), (13, 0), (12, 1), (14, 0), (12, 2), (13, 1)])
        self.assertEqual(doors.requests[3][:14].hex(" "), "5c 12 00 6f 0a 00 00 01 00 07 0e 0e 00 00")

        doors.doors[13] = Door(OBCU, "10.0.1.2", on={1})
        doors.doors[12].on = set()
        tool.expect(1, digital=[0] * 8 + [0, 1, 0, 0, 0, 0, 0, 0] + large + [1, 1, 1])


class Service(unittest.TestCase):
    def start(self, method, **content):
        service = self.enterContext(StationService(8086, **content))
        site = sandbox.site("zxesi", {"POST,,,10,/state,1,20": f"{method},,,1,/state,1,1"})
        self.enterContext(sandbox.start(site))
        return service, self.enterContext(Tool())

    def test_split_and_chunked_answers_to_get(self):
        states = {"center_state": "1", "device_state": [{"deviceId": "1001", "state": 0},
                                                        {"deviceId": 1002, "state": 1}]}
        alarms = [{"stationId": 12, "devId": 1002, "alarmCode": "9"},
                  {"stationId": 13, "devId": 1001, "alarmCode": 5}]
        _, tool = self.start("GET", states=states, alarms=alarms,
                             manners={"/state": ["split"] * 999, "/alarms": ["chunked"] * 999})
        tool.expect(40, digital=[1, 0, 1, None, None, 1])
        self.assertEqual(tool.event(40)[:2], (5, 1))

    def test_a_tool_that_watches_gets_the_front_of_an_answer_too_long_for_it(self):
        _, tool = self.start("POST", states={"center_state": 1, "remark": "x" * 70000})
        tool.ask(40, 0x0161, b"\0")  # show the port's traffic
        shown = wait_for(lambda: b"remark" in (data := tool._frame()[2]) and data, "the answer")
        self.assertEqual(len(shown), 65000)
        tool.expect(40, digital=[1] + [None] * 5)

    def test_failing_answers_lose_no_alarm(self):
        service, tool = self.start("POST", states={"center_state": 1},
                                   alarms=[{"stationId": 12, "devId": 1001, "alarmCode": 6}],
                                   manners={"/alarms": ["error", "cut", "garbage"]})

        def windows():
            return [(form["startTime"], form["endTime"])
                    for path, form, _ in service.requests if path == "/alarms"]
        wait_for(lambda: len(windows()) >= 5, "five requests for alarms")
        starts, ends = zip(*[map(datetime.datetime.fromisoformat, w) for w in windows()[:5]])
        self.assertEqual(starts, (starts[0],) * 5)  # the service's clock may be behind
        self.assertGreater(ends[3], starts[0])
        tool.expect(40, digital=[1, None, None, None, 1, None])


class DisplayPanel(unittest.TestCase):
    def test_feed_warnings_and_controls_down_to_a_modbus_device(self):
        unit = Unit(registers={0: [12, 3]}, coils={16: [0, 1]})
        self.addCleanup(Device({1: unit}, (LOCAL, 7502)).stop)
        gateway = self.enterContext(sandbox.start(sandbox.site("z4000e"), serial=1))
        panel = self.enterContext(Panel(gateway.serial[1]))
        fed = {200: struct.pack("<2H", 120, 3), 100: b"\0", 101: b"\1"}
        wait_for(lambda: fed.items() <= dict(panel.registers).items(), lambda: panel.registers)

        def warning(text):
            def found():
                frames = panel.frames[:]
                return [frames[i:i + 4] for i in range(len(frames) - 3)
                        if frames[i][2].startswith(text.encode("gbk"))]
            (command, slot, whole), *flags = wait_for(found, lambda: (text, panel.frames))[0]
            self.assertRegex(whole.decode("gbk")[len(text):], r"^ \d{4}-\d\d-\d\d \d\d:\d\d:\d\d$")
            self.assertEqual([command, *flags], [0x1E, (0x1C, slot + 200, b"\1"),
                                                 (0x1A, 0xAB, b"\3"), (0x1C, 400, b"\1")])
        unit.registers[0] = [150, 5]
        warning("电流 (值:150.00) 过流")
        warning("保护 (值:5.00) 速断动作\n")

        # Behind a spoilt key and one that is too short, the panel's "open", which switches on.
        panel.line.send(panel.key(601, 1)[:-1] + b"\0" + panel.framed(b"\x1d\x59\x02") + panel.key(600, 0))
        warning("开关 (状态:合) 变位")
        panel.line.send(panel.key(601, 1))
        wait_for(lambda: panel.registers[101] == b"\0", "the second coil on the panel")
        self.assertEqual([(coil, bool(values[0])) for _, coil, values in unit.written],
                         [(16, True), (17, False)])


class Bridge(unittest.TestCase):
    def test_bytes_pass_both_ways(self):
        site = {"config.ini": sandbox.config(
            port(1, "GPSCLOCK", serial="115200,N,8,1", protocol="40,end"),
            port(40, "GPSCLOCK", net=(7400, LOCAL, sandbox.TCP_SERVER), protocol="1,end"))}
        gateway = self.enterContext(sandbox.start(site, serial=1, program=os.environ["VELOX_FEEDERS"]))
        gateway.wait_running()
        client, device = sandbox.connect((LOCAL, 7400)), gateway.serial[1]
        self.addCleanup(client.close)
        for data in b"\x06", bytes(range(256)), random.Random(1).randbytes(8191):
            for source, sink in (client, device), (device, client):
                source.send(data)
                self.assertEqual(sink.read(len(data)), data)


if __name__ == "__main__":
    sandbox.main()
