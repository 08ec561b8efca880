"""BUBAN103 on pseudo-terminals, between scripted relays, a master station and a protection host.
What it sends on either line is judged by tshark."""

import datetime
import struct
import unittest

import comtrade
import configtool
import protecthost
import sandbox
from sandbox import wait_for
from serial103 import FUN, OFF, ON, SAMPLES, Bus, Master, Relay, data_set, data_sets, dissect

FIELDS = ("ctrl_prm", "linkaddr", "asdu_address", "func_type", "info_num")


class Buban103(unittest.TestCase):
    def start(self, changes=None, has_record=False):
        self.gateway = self.enterContext(sandbox.start(sandbox.site("buban103", changes), serial=2))
        self.first, self.second = Relay(1, has_record), Relay(2)
        self.bus = self.enterContext(Bus(self.gateway.serial[1], [self.first, self.second]))
        self.gateway.wait_running()
        self.tool = self.enterContext(configtool.Tool())
        self.tool.expect(1, analog=[100, -5, 49.5, 200, -5, 49.5], counter=[70000] * 2,
                         digital=[0, 1, 0, 0, 1, 0, 1, 1])

    def assert_today(self, octets):
        milliseconds, minute, hour, day, month, year = struct.unpack("<H5B", octets)
        told = datetime.datetime(2000 + year, month, day & 31, hour, minute, milliseconds // 1000)
        self.assertLess(abs(datetime.datetime.now() - told), datetime.timedelta(minutes=2))

    def test_relays_are_polled_and_commanded(self):
        self.start({"255,30,2": "255,4,2", "protocolbegin,0,30": "protocolbegin,0,1"})
        self.assert_today(self.second.clock)
        self.tool.send(1, 0x0312, b"\1")
        self.tool.values(1, "digital")  # the wish for events has arrived
        self.second.trip()
        self.assertEqual(self.tool.event(1), (5, 1, 789, 56, 34, 0))

        self.assertTrue(self.tool.control(1, 3, configtool.ON))
        self.assertTrue(self.tool.control(1, 2, configtool.OFF, configtool.SELECT))
        self.assertEqual(self.first.operated, [])
        self.assertTrue(self.tool.control(1, 2, configtool.OFF))
        self.assertFalse(self.tool.control(1, 5, configtool.OFF))
        self.assertEqual((self.first.operated, self.second.operated), ([("entry", OFF)], [(19, ON)]))

        self.first.mute = True
        self.tool.expect(1, digital=[None] * 3 + [0, 1, 1, 0, 1])
        self.first.mute = False
        self.tool.expect(1, digital=[0, 1, 0, 0, 1, 1, 1, 1])

        seen = set(dissect(list(self.bus.frames), "asdu_typeid_ctrl", "cot_ctrl", *FIELDS, "dco"))
        self.assertEqual({row[-1] for row in seen}, {None})
        self.assertLessEqual({(6, 8, 1, 2, 2, 255, 0, None, None), (7, 9, 1, 1, 1, 255, 0, None, None),
                              (20, 20, 1, 2, 2, FUN, 19, ON, None),
                              (None, None, 0, 2, 2, FUN, 148, None, None)}, seen)
        links = dissect(list(self.bus.frames), "linkaddr", "ctrl_func_pri_to_sec", "ctrl_fcv", "ctrl_fcb")
        to_second = [row[1:4] for row in links if row[0] == 2 and row[1] is not None]
        self.assertEqual(to_second[0], (7, 0, 0))
        self.assertEqual(next(row for row in to_second if row[1]), (10, 1, 1))
        self.assertLessEqual({(function, 1, fcb) for function in (3, 10, 11) for fcb in (0, 1)}, set(to_second))

    def test_master_station_is_served(self):
        self.start()
        master = Master(self.gateway.serial[2], 5)
        self.assertEqual(master.until(lambda asdu: asdu[0] == 5)[-1][7:15], b"LR-WORKS")
        master.send(6, 8, 255, 0, bytes([0, 0, 0, 0, 1, 1, 24]))
        self.assert_today(master.until(lambda asdu: asdu[0] == 6)[-1][6:])
        master.send(7, 9, 255, 0, [77])
        answers = master.until(lambda asdu: asdu[0] == 8)
        self.assertEqual([(a[5], a[6]) for a in answers if a[0] == 1], [(16, OFF), (17, ON), (68, OFF)])
        self.assertEqual([a[6:] for a in answers if a[0] == 50], [b"\x40\x06\xD8\xFF"])
        self.assertEqual(list(data_sets(answers[-2])), [(7, 1, struct.pack("<f", 49.5))])

        self.second.trip()
        self.assertEqual(master.until(lambda asdu: asdu[0] == 2)[-1][5:],
                         struct.pack("<BBHHHBBB", 68, ON, 35, 12, 56789, 34, 0, 0))

        master.send(20, 20, FUN, 19, [ON, 33])
        master.until(lambda asdu: asdu[0] == 1 and asdu[2] == 20)
        wait_for(lambda: self.second.operated == [(19, ON)], "the command")
        self.assertEqual(master.write(249, data_set(11, 1, 9, bytes([OFF]))), 44)
        self.assertEqual(len(self.second.operated), 1)
        self.assertEqual(master.write(250, data_set(11, 1, 9, bytes([OFF]))), 40)
        wait_for(lambda: self.second.operated[1:] == [("entry", OFF)], "the execution")
        self.assertEqual(self.first.operated, [])

        seen = set(dissect(master.frames, "asdu_typeid_mon", "cot_mon", *FIELDS, "dpi", "sin", "scn"))
        self.assertEqual({row[-1] for row in seen}, {None})
        self.assertLessEqual({(5, 4, 0, 5, 5, 255, 3, None, None, None, None),
                              (6, 8, 0, 5, 5, 255, 0, None, None, None, None),
                              (1, 9, 0, 5, 5, FUN, 17, ON, 77, None, None),
                              (8, 10, 0, 5, 5, 255, 0, None, None, 77, None),
                              (1, 20, 0, 5, 5, FUN, 19, ON, 33, None, None)}, seen)

    def test_a_trip_from_before_the_start_is_told_with_its_time(self):
        gateway = self.enterContext(sandbox.start(sandbox.site("buban103"), serial=2))
        relay = Relay(2)
        relay.trip()
        self.enterContext(Bus(gateway.serial[1], [Relay(1), relay]))
        wait_for(lambda: relay.clock, "the polls")
        event = Master(gateway.serial[2], 5).until(lambda asdu: asdu[0] == 2)[-1]
        self.assertEqual(event[5:], struct.pack("<BBHHHBBB", 68, ON, 35, 12, 56789, 34, 0, 0))

    def test_master_station_writes_settings_through_to_the_relay(self):
        self.start()
        master = Master(self.gateway.serial[2], 5)
        self.assertEqual(master.write(249, data_set(2, 1, 7, struct.pack("<f", 101))), 41)
        self.assertEqual(master.write(251), 41)
        sets = data_set(2, 1, 7, struct.pack("<f", 2.25)), data_set(2, 2, 4, struct.pack("<h", -5))
        self.assertEqual(master.write(249, *sets), 44)
        self.assertEqual(self.second.settings[1], 1.5)
        self.assertEqual(master.write(250, *sets), 40)
        self.assertEqual((self.first.settings, self.second.settings),
                         ({1: 1.5, 2: 20, 3: 1}, {1: 2.25, 2: -5, 3: 1}))

        def read():
            master.send(21, 42, 254, 241, [4, 1, 2, 0, 1])
            answer = master.until(lambda asdu: asdu[0] == 10 and asdu[5] == 241)[-1]
            return [value for _, _, value in data_sets(answer)]
        wait_for(lambda: read() == [sets[0][6:], sets[1][6:], b"\1"], "the new settings")

    def test_host_reads_and_writes_settings(self):
        self.start()
        host = protecthost.Host(relay=18)
        self.addCleanup(host.close)
        self.second.trip()
        self.assertEqual(host.message()[2], protecthost.EVENT)
        host.ask(1, message=1)  # a number that forwarding ports use, too
        messages = [host.message()[2:] for _ in range(6)]
        self.assertIn((protecthost.DONE, b""), messages)
        lists = {data[0]: data[5:] for function, data in messages if function == protecthost.SETTINGS}
        self.assertEqual(list(lists), [10, 5, 9, 3, 1])
        self.assertEqual(lists[10], b"".join(bytes([3, len(name)]) + name for name in (
            text.encode("gb2312") for text in ("定值组2", "过流I段", "Offset", "Reclose"))))
        self.assertEqual(list(struct.iter_unpack(">Bf", lists[1])), [(0, 1.5), (0, 20), (1, 1)])

        host.ask(21, struct.pack(">IBBfBBf", 2, 0, 0, -5, 1, 0, 0))
        wait_for(lambda: self.second.settings == {1: 1.5, 2: -5, 3: 0}, "the written settings")
        self.assertEqual(self.first.settings, {1: 1.5, 2: 20, 3: 1})

    def test_record_becomes_comtrade_files(self):
        self.start(has_record=True)
        path = self.gateway.opt / "app/COMTRADE/W001_001_001_00012_20240305_101502.cfg"
        wait_for(path.exists, "the record")
        record = comtrade.load(path)
        self.assertEqual((record.station, record.device, record.rate), ("North", "17", 1000))
        self.assertEqual([(a.name, a.a, a.ratio, a.samples) for a in record.analogs],
                         [("Ia", 0.01, (600, 5), SAMPLES[1]), ("Ua", 0.01, (600, 5), SAMPLES[5])])
        self.assertEqual(record.digitals[0].states, [0, 0, 1, 1])
        self.assertEqual((record.first, record.trigger), tuple(
            datetime.datetime(2024, 3, 5, 10, 15, 2, micro) for micro in (343000, 345000)))


if __name__ == "__main__":
    sandbox.main()
