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
from tn103relays import SAMPLES, Relays, item, real

SETTINGS, SETTING_GROUP, RECORD, EVENT = 3, 8, 15, 20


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
        listener = self.enterContext(sandbox.listen(2103, LOCAL))
        threading.Thread(target=lambda: self.relays.serve(listener.accept()[0]), daemon=True).start()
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
        # Until the relay has answered the execution its port is busy.
        wait_for(lambda: host.command(25, group=2) == TAKEN, "the switch to be taken")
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
