"""TN103 between scripted relays, a protection host, the tool and a Modbus master."""

import datetime
import pathlib
import struct
import subprocess
import threading
import unittest

import comtrade
import protecthost
import sandbox
from configtool import CANCEL, OFF, ON, SELECT, Tool
from protecthost import DONE, TAKEN
from sandbox import LOCAL, wait_for

SETTINGS, SETTING_GROUP, RECORD, EVENT = 3, 8, 15, 20
SAMPLES = 340  # more than the link to the host can hold


def item(group, entry, kind, value, kod=1):
    return bytes([group, entry, kod, kind, len(value), 1]) + value


def real(value):
    return struct.pack("<f", value)


class Relays(threading.Thread):
    """The far end of the link. Only the relays in `alive` say anything."""

    def __init__(self, alive, framed=True):
        super().__init__(daemon=True)
        self.alive, self.framed = alive, framed
        self.listener = sandbox.listen(2103, LOCAL)
        self.heard, self.operated = [], []
        self.setting_group = 0
        self.settings = [(7, real(1.5)), (4, struct.pack("<h", 30)), (1, b"BAY")]
        self.lock = threading.Lock()
        self.start()

    def close(self):
        self.listener.close()
        self.join(sandbox.PATIENCE)  # the gateway has hung up
        self.line.close()

    def send(self, *asdu):
        data = b"".join(bytes(part) for part in asdu)
        with self.lock:
            self.line.sendall(b"\x68\x68" + struct.pack("<HI", len(data) + 4, 0) + data)

    def generic(self, address, cause, inf, items):
        self.send([10, 0x81, cause, address, 254, inf, 0, len(items)], *items)

    def command(self, stream):
        if self.framed:
            start, length, control = struct.unpack("<HHI", stream.read(8))
            assert (start, control) == (0x6868, 0)
            return stream.read(length - 4)
        asdu = stream.read(7)
        asdu += stream.read({6: 6, 7: 0, 10: 1, 20: 1, 21: 4, 24: 5, 25: 5}[asdu[0]])
        for _ in range(asdu[7] if asdu[0] == 10 else 0):
            head = stream.read(6)
            asdu += head + stream.read(head[4])
        return asdu

    def run(self):
        self.line, _ = self.listener.accept()
        with self.line.makefile("rb") as stream:
            try:
                while stream.peek(1):
                    asdu = self.command(stream)
                    self.heard.append(asdu)
                    if asdu[3] in self.alive:
                        self.answer(asdu, asdu[3])
            except ConnectionError:
                pass

    def answer(self, asdu, address):
        if asdu[0] == 20:
            self.send([5, 0x81, 5, address, 254, 4, 2], b"BAY UNIT", bytes(4))
        elif asdu[0] == 7:
            self.generic(address, 9, 241, [item(14, 1, 9, b"\2")])
            self.send([8, 0x81, 10, address, 255, 0, asdu[6]])
        elif asdu[0] == 21:
            self.generic(address, 42, 241, self.group(asdu[8], asdu[10], address))
        elif asdu[0] == 10 and asdu[2] == 40:
            if asdu[5] == 250:
                self.execute(address, asdu[8:])
            self.send([10, 0x81, 44 if asdu[5] == 249 else 40], asdu[3:])
        elif asdu[0] in (24, 25):
            self.record(address, asdu[6], asdu[8:10])

    def group(self, group, kod, address):
        if group == 2:
            return [item(2, n + 1, 1, b"set%d" % n, 10) if kod == 10 else item(2, n + 1, *setting)
                    for n, setting in enumerate(self.settings)]
        return {6: [item(6, 1, 7, real(address + 0.5))],
                7: [item(7, 1, 12, b"\x34\x12"), item(7, 2, 7, real(50))],
                8: [item(8, 1, 9, b"\2"), item(8, 2, 9, b"\1")],
                9: [item(9, 1, 10, b"\1")],
                10: [item(10, 1, 3, struct.pack("<I", 70000 * address))]}[group]

    def execute(self, address, items):
        while items:
            group, entry, _, kind, size, _ = items[:6]
            value, items = items[6:6 + size], items[6 + size:]
            if group == 2:
                self.settings[entry - 1] = (kind, value)
            elif (group, entry) == (0, 2):
                self.setting_group = value[0]
            else:
                self.operated.append((address, group, entry, value[0]))

    def record(self, address, order, fan):
        head = lambda kind: [kind, 0x81, 31, address, 178]
        if order == 24:
            self.send([23, 1, 31, address, 178, 0], struct.pack("<HBH5B", 12345, 1, 2123, 15, 10, 5, 3, 24))
        elif order == 1:
            self.next = 0
            self.send(head(26), [2, 1, 1], fan, struct.pack("<HBHHI", 1, 3, SAMPLES, 1000, 0))
        elif order == 2 and self.next < SAMPLES:
            rows = range(self.next, min(self.next + 200, SAMPLES))
            self.next = rows.stop
            self.send(head(30), [0, 0, 1], fan, [255, len(rows)],
                      *(struct.pack("<IIhhB", n, 1000 * n, n, -n, n >= 100) for n in rows))
        elif order == 2:
            self.send(head(31), [0, 32, 1], fan, [255])
        else:
            self.send([7, 0x81, 31, address])


class Host(protecthost.Host):
    def __init__(self, relay):
        super().__init__(relay, port=40)
        self.ask(255)  # the link answers this one itself, once it is up
        self.next(DONE)

    def next(self, function):
        return wait_for(lambda: [m[3] for m in [self.message()] if m[2] == function], function)[0]

    def command(self, function, data=b"", group=1):
        """The gateway's first answer."""
        self.ask(255)  # ends the command before, or the relays' port is busy for 15 s
        content = struct.pack(">IIBBII", 5, self.relay, group, 1, function, 0) + data
        self.line.send(protecthost.SYNC + struct.pack(">III", 1, 39, len(content)) + content)
        return wait_for(lambda: [m[2] for m in [self.message()] if m[1] == 5], "an answer")[0]

    def file(self):
        text = b""
        while True:
            frame = self.next(RECORD)
            text += frame[5 + frame[3]:]
            if frame[1] == 0x40:
                return frame[4:3 + frame[3]].decode(), text


class Tn103(unittest.TestCase):
    def start(self, alive, changes=None, framed=True):
        self.relays = Relays(alive, framed)
        self.addCleanup(self.relays.close)
        self.gateway = self.enterContext(sandbox.start(sandbox.site("tn103", changes)))
        self.tool = self.enterContext(Tool())

    def wait_second_relay(self):
        self.tool.expect(40, analog=[None] * 3 + [2.5, -0x234, 50], counter=[None, 140000],
                         digital=[None] * 6 + [1, 0, 1, 1, None, None, 1])

    def test_points_events_and_controls_beside_a_dead_relay(self):
        pathlib.Path("/log").mkdir(exist_ok=True)
        self.start({2})
        self.wait_second_relay()
        host = Host(2)
        self.addCleanup(host.close)
        self.relays.generic(2, 1, 244, [item(4, 3, 19, struct.pack("<BHHHBB", 2, 35, 7, 1500, 4, 0))])
        self.assertRegex(host.next(EVENT)[2:].decode("gb2312"),
                         r"^\d{4}-\d\d-\d\d_00:04:01.500@@厂站40@@过流I段--动作@\(相对时间=35ms, 故障序号=7\)$")
        wait_for(lambda: self.tool.values(40, "digital")[10] == 1, "the fault's point")

        self.assertTrue(self.tool.control(40, 3, ON, SELECT))
        self.assertTrue(self.tool.control(40, 3, ON, CANCEL))
        self.assertEqual(self.relays.operated, [])
        self.assertTrue(self.tool.control(40, 3, ON))
        self.assertFalse(self.tool.control(40, 1, OFF))
        self.assertFalse(self.tool.control(40, 5, OFF))
        subprocess.run(["mbpoll", "-p", "1502", "-t", "0", "-r", "4", "-o", "10", LOCAL, "0"],
                       check=True, capture_output=True)
        wait_for(lambda: len(self.relays.operated) == 2, "the master's control")
        self.assertEqual(self.relays.operated, [(2, 11, 1, 2), (2, 11, 4, 1)])
        log = "".join(f.read_text("gb2312") for f in pathlib.Path("/log").glob("provykyt*.dat"))
        self.assertRegex(log, r"遥控方式=遥控执行, 操作状态=控合\)\(\d+:\d+\.\d+\), 端口号=40, 控点号=3\n"
                              r"TN103 收到遥控遥调返校信号\(.*\), 端口号=40, 控点号=3\n")

    def test_settings_with_bare_commands(self):
        self.start({2}, {",bay,1,0,": ",bay,1,1,"}, framed=False)
        self.wait_second_relay()
        host = Host(2)
        self.addCleanup(host.close)
        self.assertEqual(host.command(1, group=3), TAKEN)
        self.assertEqual([host.next(SETTINGS) for _ in range(6)],
                         [struct.pack(">BIBB4s", 10, n + 1, 3, 4, b"set%d" % n) for n in range(3)] +
                         [struct.pack(">BIBf", 1, 1, 0, 1.5), struct.pack(">BIBf", 1, 2, 0, 30),
                          struct.pack(">BIBB3s", 1, 3, 3, 3, b"BAY")])
        values = struct.pack(">IBBfBBfBB5s", 1, 0, 0, 2.25, 0, 0, -5, 3, 5, b"NORTH")
        self.assertEqual(host.command(21, values, group=3), TAKEN)
        wanted = [(7, real(2.25)), (4, b"\xFB\xFF"), (1, b"NORTH")]
        wait_for(lambda: self.relays.settings == wanted, lambda: self.relays.settings)
        host.next(SETTING_GROUP)
        self.assertEqual(host.command(25, group=2), TAKEN)
        host.next(SETTING_GROUP)
        self.assertEqual(self.relays.setting_group, 2)

    def test_a_record_reaches_the_host_and_the_folder_whole(self):
        self.start({2})
        self.wait_second_relay()
        host = Host(2)
        self.addCleanup(host.close)
        self.assertEqual(host.command(17, b"\x11"), TAKEN)
        name = b"W4002$12345$01$20240305_101502.123\n\0"
        self.assertEqual(host.next(RECORD), bytes([17, 0xC0, 0, 1, len(name)]) + name)
        self.assertEqual(host.command(13, bytes([1, len(name)]) + name), TAKEN)
        (config_name, config), (data_name, data) = host.file(), host.file()
        self.assertEqual(config_name, "W4002$12345$20240305_101502.123.cfg")
        self.assertEqual(config, pathlib.Path("/COMTRADE", config_name).read_bytes())
        self.assertEqual(data, pathlib.Path("/COMTRADE", data_name).read_bytes())

        record = comtrade.read(config, data)
        self.assertEqual((record.station, record.rate), ("厂站40", 1000))
        self.assertEqual(record.first, datetime.datetime(2024, 3, 5, 10, 15, 2, 123000))
        self.assertEqual([(c.name, c.component, c.a) for c in record.analogs],
                         [("Ia", "进线", 0.01), ("Ua", "母线", 0.1)])
        self.assertEqual(record.analogs[1].samples, [-n for n in range(SAMPLES)])
        self.assertEqual(record.digitals[0].name, "跳闸(178;068)")
        self.assertEqual(record.digitals[0].states, [0] * 100 + [1] * (SAMPLES - 100))
        thanks = bytes.fromhex("19 81 1F 02 B2 00 40 01 39 30 FF 00")
        wait_for(lambda: thanks in self.relays.heard, "the acknowledgement")


if __name__ == "__main__":
    sandbox.enter()
    sandbox.own_root()
    unittest.main(verbosity=2, warnings="ignore")
