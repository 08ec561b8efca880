"""The site that ./run serves, put in place and kept running as on a gateway."""

import os
import pathlib
import re
import signal
import shutil
import struct
import subprocess
import sys
import tempfile
import unittest

import sandbox  # puts tools/ on the path
import configtool
import ports
from modbusdevice import Device, Unit
from sandbox import LOCAL, PROJECT, installsite

TOOL_PORT = 65025
RESTART = b"\xeb\x90" * 3 + struct.pack(">BHH", 0, 0x0255, 0)


class Site(unittest.TestCase):
    def setUp(self):
        self.opt = pathlib.Path(tempfile.mkdtemp(prefix="site-"))
        self.addCleanup(shutil.rmtree, self.opt, ignore_errors=True)
        (self.opt / "app").mkdir()
        for _ in range(2):  # a second site leaves the parameter store alone
            subprocess.run([sys.executable, PROJECT / "tools/installsite.py", PROJECT / "example",
                            self.opt, "--serial", "EXAMPLE"], check=True)
            with open(self.opt / "data/eeprom.bin", "r+b") as store:
                store.seek(852)
                store.write(struct.pack(">H", 4))
        shutil.copy(os.environ["VELOX"], self.opt / "velox")
        self.launch = ["unshare", "-m", "sh", "-c", f"mount --rbind {self.opt} /opt && "
                       f"exec {PROJECT}/tools/launch.sh /opt/velox"]
        self.launcher = subprocess.Popen(
            self.launch, stdout=open(self.opt / "console", "wb"), stderr=subprocess.STDOUT,
            start_new_session=True)
        self.addCleanup(self.launcher.kill)

    def starts(self):
        return struct.unpack(">H", (self.opt / "data/eeprom.bin").read_bytes()[852:854])[0]

    def test_it_is_served_and_started_again_when_asked(self):
        sandbox.connect(("127.0.0.1", 7001), "127.0.0.1").close()
        self.assertEqual(self.starts(), 5)
        second = subprocess.run(self.launch, capture_output=True, timeout=sandbox.PATIENCE)
        self.assertEqual((second.returncode, self.starts()), (1, 5))
        self.assertIn(b"Another launcher", second.stderr)
        tool = sandbox.connect(("127.0.0.1", TOOL_PORT), "127.0.0.1")
        tool.send(RESTART)
        # The launcher counts each start, and an ordered one comes behind none that has failed.
        sandbox.wait_for(lambda: self.starts() == 1, "a second start")
        tool.close()
        sandbox.connect(("127.0.0.1", 7001), "127.0.0.1").close()

        os.killpg(self.launcher.pid, signal.SIGINT)  # as Ctrl-C does
        self.assertEqual(self.launcher.wait(sandbox.PATIENCE), 0)
        log = (self.opt / "app/veloxrunning.log").read_text("utf-8", "replace")
        self.assertIn("pthread_mutex_destroy", log, "it didn't stop in order")
        self.assertEqual(self.starts(), 0, "an orderly stop counts as a start that failed")

    def test_starts_that_fail_lead_to_the_simplest_mode(self):
        log = self.opt / "app/veloxrunning.log"
        sandbox.connect(("127.0.0.1", 7001), "127.0.0.1").close()
        (self.opt / "DSFileSystem.dfs").write_bytes(
            sandbox.pack({"config.ini": sandbox.config(i24="V2.08")}))  # ends it with 1
        with open(self.opt / "data/eeprom.bin", "r+b") as store:
            store.seek(852)
            store.write(struct.pack(">H", 8))
        os.kill(int(re.search(rb"pid-(\d+)", log.read_bytes())[1]), signal.SIGKILL)
        sandbox.wait_for(lambda: b"only the maintenance service" in log.read_bytes(),
                         "the simplest mode")
        self.assertEqual(re.findall(rb"ended with (\d+)", (self.opt / "console").read_bytes()),
                         [b"137", b"1", b"1"])
        self.assertIn(b"KernelVersion", (self.opt / "console").read_bytes())  # why it ended
        self.launcher.terminate()
        self.assertEqual(self.launcher.wait(sandbox.PATIENCE), 0)


class Launcher(unittest.TestCase):
    """What counts as a start that didn't last."""

    RUNS = "touch /opt/runs; while [ -e /opt/runs ]; do sleep 1; done"  # until the test is over

    def launch(self, program):
        opt = pathlib.Path(tempfile.mkdtemp(prefix="launch-"))
        self.addCleanup(shutil.rmtree, opt, ignore_errors=True)
        (opt / "data").mkdir()
        (opt / "data/eeprom.bin").write_bytes(sandbox.store(300))
        (opt / "velox").write_text(program)
        (opt / "velox").chmod(0o755)
        launcher = subprocess.Popen(
            ["unshare", "-m", "sh", "-c", f"mount --rbind {opt} /opt && "
             f"exec {PROJECT}/tools/launch.sh /opt/velox"],
            stdout=subprocess.DEVNULL, stderr=open(opt / "said", "wb"), start_new_session=True)
        self.addCleanup(launcher.kill)
        return launcher, opt

    @staticmethod
    def starts(opt):
        return struct.unpack(">H", (opt / "data/eeprom.bin").read_bytes()[852:854])[0]

    def test_what_the_board_cannot_run_is_no_start(self):
        # The third time it runs.
        program = """#!/bin/sh
            echo >>/opt/tries; [ $(wc -l </opt/tries) = 3 ] || exit {}
            """ + self.RUNS
        for code, counted in ((127, 301), (126, 301), (2, 301), (1, 303), (139, 303)):
            with self.subTest(code):
                launcher, opt = self.launch(program.format(code))
                sandbox.wait_for((opt / "runs").exists, "a program that runs")
                self.assertEqual(self.starts(opt), counted)
                launcher.terminate()
                launcher.wait(sandbox.PATIENCE)
                self.assertEqual(self.starts(opt), 0, "who stops it begins anew")

    def test_who_stops_it_between_two_starts_begins_anew(self):
        launcher, opt = self.launch("#!/bin/sh\nexit 1")
        sandbox.wait_for((opt / "said").read_bytes, "the program's end")
        launcher.terminate()
        self.assertEqual((launcher.wait(sandbox.PATIENCE), self.starts(opt)), (0, 0))

    def test_a_cut_of_the_power_counts(self):
        launcher, opt = self.launch("#!/bin/sh\n" + self.RUNS)
        sandbox.wait_for((opt / "runs").exists, "a program that runs")
        launcher.kill()
        launcher.wait(sandbox.PATIENCE)
        self.assertEqual(self.starts(opt), 301)


class Tools(unittest.TestCase):
    def test_what_each_port_has_to_show(self):
        cases = [(40, 0, r"analog +1 .*\nanalog +2 .*\nanalog +3 .*\n"),  # and no other kinds
                 (41, 1, "port 41 collects nothing\n"),
                 (42, 1, "there is no port 42, or no driver serves it\n"),
                 (500, 1, "there is no port 500, or no driver serves it\n")]
        with sandbox.start(sandbox.site("sl651")):
            sandbox.connect((LOCAL, TOOL_PORT)).close()
            for port, code, said in cases:
                shown = subprocess.run([sys.executable, PROJECT / "tools/points.py", str(port), LOCAL],
                                       stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
                self.assertRegex(shown.stdout, f"^{said}$")
                self.assertEqual(shown.returncode, code)

    def test_points_whose_units_fill_the_blocks(self):
        values = list(range(100, 160))
        self.addCleanup(Device({1: Unit(registers={0: values})}, (LOCAL, 7502)).stop)
        site = {"inf/meter.inf": "1,YCCMD,4,0,60\r\n", "config.ini": sandbox.config(sandbox.port(
            40, "MODBUS", net=(7502, LOCAL, 3), ai=60, table="1,,thousand,kilowatt,,,,0,,,,,60",
            protocol="0,0,a,1,0,3,30,0,1,1,1,,,1,meter,,,,,,,,,,,,,,,,meter,end"))}
        with sandbox.start(site), configtool.Tool() as tool:
            sandbox.wait_for(lambda: [value for _, value, _ in tool.points(40, "analog")] == values,
                             "all values")
            told = tool.points(40, "analog")
            self.assertEqual((told[0], told[25], told[26]), (
                (True, 100, "thousandkilowatt"), (None, 125, ""), (True, 126, "thousandkilowatt")))

    def test_where_the_peers_are(self):
        config = (PROJECT / "example/sites/modbus/config.ini").read_text()
        # A double channel of three voting points, on a forwarding port.
        double = "portbegin,3,9600,N,8,1,0,0,,1,0,0,0,MODBUS,,,,2,0,0,0,0,0,0,1,0,2,3,5,9,12,,,,1,end"
        standby = "portbegin,4,9600,N,8,1,0,0,,1,0,0,0,MODBUS,1,4,,2,0,0,0,0,0,0,0,,,,0,end"
        config = "\n".join([config, double, standby]).replace(",", ", ")
        found = {number: (peer, collects) for number, _, peer, collects in ports.ports(config)}
        self.assertEqual({number: collects for number, (_, collects) in found.items()},
                         {"1": True, "2": False, "40": True, "41": False, "42": False, "3": False,
                          "4": False})
        self.assertEqual(found["1"][0], "the pseudo-terminal build/site/line1")
        self.assertIn("127.0.0.1:7502, where tools/meter.py answers", found["40"][0])


class Archive(unittest.TestCase):
    def test_a_gateway_keeps_its_serial_number(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        said = [subprocess.run([sys.executable, PROJECT / "tools/installsite.py", PROJECT / "example",
                                folder, "--serial", serial], check=True, capture_output=True).stderr
                for serial in ("OLD", "OLD", "NEW")]
        self.assertEqual(said[:2], [b"", b""])
        self.assertIn(b"keeps its serial number: OLD", said[2])
        self.assertTrue(pathlib.Path(folder, "log").is_dir())
        secrets = [path for path in pathlib.Path(folder).rglob("*") if path.suffix in (".dfs", ".key")]
        self.assertEqual([path.stat().st_mode & 0o777 for path in secrets], [0o600] * 6)

    def test_what_a_folder_becomes(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        (folder / "sites").mkdir()
        level = bytes.fromhex("cb ae ce bb")  # 水位 in GB2312, and valid UTF-8 by chance
        for name, written, packed in [
                ("config.ini", "# 水位\n".encode(), b"# " + level + b"\n"),
                ("marked.ini", "水位".encode("utf-8-sig"), level),
                ("old.ini", level, level),
                ("units.ini", "V,°C".encode(), "V,°C".encode("gb2312")),
                ("a.inf", "# €\n1,水位\r\n#\r\n,,2".encode(), b"1," + level + b"\r\n,,2"),
                ("a.json", "水位".encode(), "水位".encode()),
                ("sites/config.ini", b"", None)]:
            (folder / name).write_bytes(written)
            self.assertEqual(installsite.read_site(folder).get(name), packed, name)
        (folder / "b.inf").write_bytes("1,€".encode())
        with self.assertRaisesRegex(ValueError, "b.inf: GB2312 has no '€'"):
            installsite.read_site(folder)
        for encoding in ("utf-16", "utf-16-le"):
            (folder / "b.inf").write_bytes("1,YCCMD".encode(encoding))
            with self.assertRaisesRegex(ValueError, "b.inf is neither in UTF-8 nor in GB2312"):
                installsite.read_site(folder)


if __name__ == "__main__":
    sandbox.main()
