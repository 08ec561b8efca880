"""Water-resources stations, fire detectors, power supplies, flow meters and energy reports."""

import os
import re
import time
import unittest
from unittest import mock

import instruments
import sandbox
from configtool import ON, SELECT, Tool
from modbusdevice import Device, Unit
from sandbox import LOCAL, wait_for


def midnight_in(seconds):
    """For `with`: programs live in a zone where the day ends that soon. Gives the next day too."""
    midnight = int(time.time()) + seconds
    behind = midnight % 86400
    zone = f"ZZZ+{behind // 3600}:{behind // 60 % 60}:{behind % 60}"
    return mock.patch.dict(os.environ, TZ=zone), time.gmtime(midnight)


class Instruments(unittest.TestCase):
    def start(self, site, **options):
        gateway = self.enterContext(sandbox.start(site, **options))
        gateway.wait_running()
        self.tool = self.enterContext(Tool())
        return gateway

    def test_flows_are_collected_and_reported_across_midnight(self):
        zone, tomorrow = midnight_in(9)
        with zone, sandbox.listen(7206, LOCAL) as server:
            gateway = self.start(sandbox.site("szy206"), serial=1)
            centre = self.enterContext(instruments.WaterCentre(sandbox.Line(server.accept()[0])))
        stations = instruments.WaterStations(
            gateway.serial[1], {4103020010: 12.345, 4103020011: 789.6}, echo=True)
        stations.noise = b"\x68\x40\x68\x16"
        with stations:
            self.tool.expect(1, analog=[12.345, 789.6], digital=[1, 1])
            wait_for(lambda: len(centre.reports) > 1 and centre.reports[-1][1] == [12345, 790],
                     lambda: f"the values in {centre.reports}")
        (address, _, before), (_, _, after) = centre.reports[-2:]
        self.assertEqual((address, after[:2]), (4103020099, (tomorrow.tm_mday, 0)))
        self.assertEqual(before[0] == after[0], before[1] == 0)
        self.assertIn((after[3] - before[3]) % 60, range(10, 20))

    def test_detectors_are_polled_for_a_monitor_that_calls_again(self):
        self.start(sandbox.site("wefps"))
        for value in (100, 200):
            monitor = instruments.FireMonitor(
                7098, {(1, 5, 1): [value, 2, 3, 4, 5, 6, 7777], (2, 9, 1): [65535]})
            monitor.noise = b"\x00\x98"
            with monitor:
                wanted = [value / 10, 0.2, 0.3, 0.4, 0.5, 0.6, 6553.5]
                wait_for(lambda: self.tool.values(40, "analog")[6:13] == wanted and
                         (8, b"") in monitor.heard, lambda: self.tool.values(40, "analog"))
            self.assertIn((7, b""), monitor.heard)
        self.assertIn((3, monitor.id + bytes.fromhex("0300 0200 0100 0100 0100 0500 0100")),
                      monitor.heard)
        self.tool.expect(40, analog=[None] * 18, digital=[0, 0])  # it has hung up

    def test_power_supplies_of_both_kinds_are_read_and_missed(self):
        gateway = self.start(sandbox.site("ups_ek3", {"1,13,180": "1,13,3"}), serial=2)
        phases = "(220.1 220.2 220.3 380.9 380.5 381.6"
        plain = instruments.Ups(gateway.serial[1], {
            "QGS": "(220.2 50.0 219.5 50.7 003.5 028 370.0 371.5 241.0 241.5 031.5 100100000011",
            "QBV": "(026.5 02 01 068 255", "Q3PV": phases, "Q3OV": phases})
        counted = lambda first, end: f"^D099{','.join(map(str, range(first, end)))}"
        prefixed = instruments.Ups(gateway.serial[2], {
            "^P005Q3GS": counted(0, 19) + ",01100000001xx", "^P004QBV": counted(19, 27) + "xx",
            "^P004Q3Y": counted(27, 34) + "xx", "^P005Q3LD": counted(34, 40) + "xx"})
        plain.noise = prefixed.noise = b"\xff"
        with plain, prefixed:
            self.tool.expect(
                1, analog=[220.2, 50, 219.5, 50, 3.5, 28, 370, 371.5, 241, 241.5, 31.5, 26.5, 2, 1,
                           68, 255, *[220.1, 220.2, 220.3, 380, 380.5, 381] * 2],
                digital=[1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1, 1, 1])
            self.tool.expect(2, analog=range(40), digital=[0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 1, 1])
            plain.silent = True
            self.tool.expect(1, analog=[None] * 28, digital=[None] * 12 + [0])

    def test_flow_meters_are_read_missed_and_found_again(self):
        with_control = {"TDS100,,,,4,2,0,0,0": "TDS100,,,,4,2,0,0,1", ",4,end": ",4,1,0,1,end"}
        gateway = self.start(sandbox.site("tds100", with_control), serial=1)
        first, second = {"DQH": -12.5, "DI+": 1234567}, {"DQH": 0.25, "DI+": 8}
        with instruments.FlowMeters(gateway.serial[1], {1: first, 2: second}) as bus:
            bus.noise = b"\xff\x00"
            self.tool.expect(1, analog=[-12.5, 1234567, 0.25, 8], digital=[1, 1])
            self.assertFalse(self.tool.control(1, 1, ON, SELECT))
            del bus.meters[2]
            first["DQH"] = 3
            self.tool.expect(1, analog=[3, 1234567, None, None], digital=[1, 0])
            bus.meters[2] = second
            self.tool.expect(1, analog=[3, 1234567, 0.25, 8], digital=[1, 1])


class EnergyReports(unittest.TestCase):
    KEY = b"sample-key".ljust(16, b"\0")

    def start(self, changes, seconds):
        zone, self.day = midnight_in(seconds)
        gateway = sandbox.start(sandbox.site("energyreport", changes),
                                program=os.environ["VELOX_ENERGY"])
        (gateway.opt / "energy_sequence").write_text("41")
        with zone:
            self.enterContext(gateway)
        self.cached = lambda: list(gateway.opt.glob("energyreport/41/[0-9]*"))
        return gateway

    def test_a_report_is_kept_until_the_platform_is_back_and_takes_it(self):
        meter = Unit(registers={0: [230, 5, 7], 20: [0, 1234]}, coils={0: [1]})
        self.addCleanup(Device({1: meter}, (LOCAL, 7502)).stop)
        gateway = self.start({}, 12)
        kept = wait_for(self.cached, "the report of midnight")[0]
        stamp = time.strftime("%Y%m%d000000", self.day)
        self.assertRegex(kept.name, rf"^{stamp[:12]}\d{{5}}$")
        message = kept.read_text()
        with instruments.EnergyPlatform(7109, self.KEY, result="false") as platform:
            gateway.wait_log("the platform hasn't taken")
            self.assertEqual(self.cached(), [kept])
            platform.result = "true"
            wait_for(lambda: not self.cached(), "the confirmation")

        head, body, report = platform.requests[-1]
        self.assertEqual(head, ["POST /energy.asmx HTTP/1.0",
                                ("Content-Type", "application/soap+xml; charset=utf-8"),
                                ("Content-Length", str(len(body)))])
        sent = re.search(time.strftime(r"%Y-%m-%dT00:0.:..", self.day), body)[0]
        self.assertEqual(body, (
            '<?xml version="1.0" encoding="utf-8"?> <soap12:Envelope '
            'xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" '
            'xmlns:xsd="http://www.w3.org/2001/XMLSchema" '
            'xmlns:soap12="http://www.w3.org/2003/05/soap-envelope">   <soap12:Body>     '
            '<transportEnergyData xmlns="http://tempuri.org/">       <buildingId>B001</buildingId>'
            f'       <dateTime>{sent}</dateTime>       <message>{message}</message>     '
            '</transportEnergyData>   </soap12:Body> </soap12:Envelope>'))
        records = "".join(
            f'<meter id="{n}" name="{source}" conn="conn"><function id="{n}001" '
            f'name="{source}-{name}" coding="01000" error="192" sample_time="{stamp}">{value:f}'
            '</function></meter>' for n, source, name, value in (
                (1, "电压", "U", 230), (2, "Ia", "I", 5), (1, "Breaker", "on", 1),
                (1, "Energy", "kWh", 1234), (1, "R&amp;D", "P", 7)))
        self.assertEqual(report, (
            '<?xml version="1.0" encoding="utf-8" ?><root><common><building_id>B001</building_id>'
            '<gateway_id>G01</gateway_id><type>report</type></common><data operation="report">'
            f'<sequence>41</sequence><parser>yes</parser><time>{stamp}</time>{records}'
            '</data></root>'))
        self.assertEqual((gateway.opt / "energy_sequence").read_text(), "42")
        self.assertNotIn("sample-key", gateway.console + gateway.log)

    def test_a_report_of_many_points_arrives_whole(self):
        with instruments.EnergyPlatform(7109, b"k" * 32, b"short".ljust(16, b"\0")) as platform:
            gateway = self.start({"BUBANCDT,,,,3": "BUBANCDT,,,,600", "40,1,,3,": "40,1,,3," * 200,
                                  "rtubegin,2,2": "rtubegin,2,9999",
                                  "sample-key,,": "k" * 40 + ",short,"}, 2)
            gateway.wait_log("send cachefile,remove")
        self.assertEqual([report.count("<meter ") for *_, report in platform.requests], [602])


if __name__ == "__main__":
    sandbox.main()
