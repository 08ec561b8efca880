"""Reports to environmental and hydrological platforms: HJ212, SL651 and XMLSW."""

import datetime
import os
import tempfile
import time
import unittest
from unittest import mock
from xml.etree import ElementTree

import sandbox
from configtool import Tool
from modbusdevice import Device, Unit
from reportplatforms import FtpPlatform, Hj212Collector, Hj212Platform, Sl651Centre
from sandbox import LOCAL, wait_for

SECOND = datetime.timedelta(seconds=1)


class Reports(unittest.TestCase):
    def start(self, site):
        """The gateway lives in a time zone where it will be midnight in four seconds."""
        self.offset = -(int(time.time()) + 4) % 86400
        self.began = self.local_time()
        self.midnight = (self.began + 60 * SECOND).replace(hour=0, minute=0, second=0, microsecond=0)
        with mock.patch.dict(os.environ, TZ=f"FAR-{datetime.timedelta(seconds=self.offset)}"):
            return self.enterContext(sandbox.start(site))

    def local_time(self):
        return datetime.datetime(1970, 1, 1) + (time.time() + self.offset) * SECOND

    def gauge(self, *registers):
        self.addCleanup(Device({1: Unit(registers={0: list(registers)})}, (LOCAL, 7502)).stop)

    def next(self, platform, condition):
        """The first report from now on that meets it."""
        seen = len(platform.reports)
        found = wait_for(lambda: platform.faults or [*filter(condition, platform.reports[seen:])],
                         lambda: f"another report than {platform.reports[-3:]}")
        self.assertEqual(platform.faults, [])
        return found[0]

    def assert_times(self, times, period):
        """Local ones, and no more than the period allows. Some have whole seconds only."""
        self.assertTrue(self.began - SECOND <= times[0] and times[-1] <= self.local_time(), times)
        for periods, later in enumerate(times):
            self.assertGreaterEqual((later - times[0]) / SECOND, periods * period - 1, times)

    def test_hj212_from_a_collector_to_a_platform(self):
        platform, collector = self.enterContext(Hj212Platform(9212)), Hj212Collector(9211)
        collector.values, collector.noise = {"w01001": 7.2, "w01018": 41.5}, b"\0##0200QN=2024;ST"
        gateway = self.start(sandbox.site("hj212", {"40,1,180,": "40,1,3,", "180,30,": "180,2,"}))
        tool = self.enterContext(Tool())

        def flagged(flag):
            return self.next(platform, lambda r: r.CN == "2011" and r.data["w01001-Flag"] == flag)
        with collector:
            tool.expect(40, analog=[None] * 5 + [7.2, 41.5, None, None], digital=[1])
            report = flagged("N")
            self.assertEqual((report.ST, report.PW, report.MN, report.Flag),
                             ("32", "654321", "88888880000001", "4"))
            self.assertEqual(report.data, {
                "w01001-Rtd": "7.200000", "w01001-Flag": "N", "w01001-SampleTime": report.QN[:14],
                "w01018-Rtd": "41.500000", "w01018-Flag": "N", "w01018-SampleTime": report.QN[:14]})
            collector.password = "guessed"
            tool.expect(40, analog=[None] * 9, digital=[0])
            self.assertEqual(flagged("B").data["w01001-Rtd"], "7.200000")
        wait_for(lambda: any(r.CN == "2061" for r in platform.reports), "the hourly report")
        platform.stop()
        platform.start()
        collector.password = "123456"
        with collector:
            flagged("N")

        hourly, = [r for r in platform.reports if r.CN == "2061"]
        self.assertEqual(hourly.data["DataTime"], f"{self.midnight - SECOND:%Y%m%d}230000")
        self.assertEqual((hourly.QN[:12], hourly.Flag), (f"{self.midnight:%Y%m%d}0000", "5"))
        self.assert_times([r.time for r in platform.reports if r.CN == "2011"], 2)
        for secret in ("123456", "654321", "guessed"):
            self.assertNotIn(f"PW={secret}", gateway.console + gateway.log)

    def test_sl651_station_reports_to_its_centre(self):
        self.gauge(1234, 30000, 0x10000 - 550)
        centre = self.enterContext(Sl651Centre(9651))
        self.start(sandbox.site("sl651", {"300,40": "2,3"}))
        report = self.next(centre, lambda r: r.time > self.midnight and r.elements.get(0x39))
        self.assertEqual(report.elements, {0x39: 12.34, 0x27: 300, 0x02: -5.5})
        self.assertEqual((report.centre, report.station, report.password, report.category),
                         (1, "4103020010", "1234", "H"))
        self.next(centre, lambda r: r.function == 0x2F)
        reports = list(centre.reports)
        self.assertEqual([r.function for r in reports[:2]], [0x2F, 0x32])
        timed = [r for r in reports if r.function == 0x32]
        self.assertEqual([r.serial for r in timed], list(range(len(timed))))
        self.assert_times([r.time for r in timed], 2)
        self.assert_times([r.time for r in reports if r.function == 0x2F], 3)

    def test_xmlsw_file_arrives_once_the_server_lets_it_in(self):
        self.gauge(*range(1250, 2250, 100))
        folder = self.enterContext(tempfile.TemporaryDirectory())
        gateway = self.start(sandbox.site("xmlsw", {"dev1,60": "dev1,1"}))
        gateway.wait_console("curl_easy_perform() failed: Couldn't connect")
        with FtpPlatform(folder, password="other") as strict:
            gateway.wait_console("curl_easy_perform() failed: Login denied")
        self.assertEqual(strict.files, [])

        def records(content):
            return ElementTree.fromstring(content.decode("gb2312")).findall("UploadData/EMDataRecord")

        def sampled(content):
            return datetime.datetime.fromisoformat(records(content)[0].get("SamplingTime"))
        with FtpPlatform(folder) as platform:
            name, content = wait_for(lambda: [
                (name, content) for name, content in platform.files[1:]
                if b"12.500000" in content and sampled(content) > self.midnight], "the file")[0]
        self.assertEqual(name, "/TVR_6042.xml")
        self.assertIn('\tEMGUID="EM-7"\tSiteId="东厂区"'.encode("gb2312"), content)
        self.assertEqual([(int(r.get("Code")), float(r.get("Value"))) for r in records(content)],
                         [(code, 12.5 + i) for i, code in enumerate([*range(101, 109), 301, 302])])
        self.assert_times([sampled(content) for _, content in platform.files], 1)
        self.assertEqual(len(records((gateway.opt / "TVR_6042.xml").read_bytes())), 10)
        gateway.wait_console("szbuf = 127.0.0.1")  # 0.0.0.0 would reach this server too
        self.assertNotIn("dev1", gateway.console + gateway.log)

    def test_xmlsw_server_that_says_nothing_holds_up_neither_polling_nor_the_stop(self):
        unit, mute = Unit(), self.enterContext(sandbox.listen(21, LOCAL))
        self.addCleanup(Device({1: unit}, (LOCAL, 7502)).stop)
        gateway = self.start(sandbox.site("xmlsw"))
        self.enterContext(mute.accept()[0])
        unit.registers[0] = 700
        self.enterContext(Tool()).expect(40, analog=[7] + [0] * 9)
        self.assertNotIn("curl_easy_perform", gateway.console)
        self.assertEqual(gateway.stop(), 0)
        self.assertIn("failed: Operation was aborted", gateway.console)


if __name__ == "__main__":
    sandbox.main()
