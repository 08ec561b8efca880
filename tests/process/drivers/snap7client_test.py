"""The sample site's S7 client, with the server of node-snap7 as its PLC and tshark on the line."""

import signal
import struct
import subprocess
import tempfile
import unittest

import broker
import configtool
import sandbox
from configtool import OFF, ON, SELECT
from nodepeer import NodePeer
from sandbox import LOCAL, PEERS, wait_for

ANALOGS = [-2, -70000, 12.5, 65535, -3, 65533, 100000, 200, 0x1234, 0x2345, 0x0345, 0x2127]
DIGITALS = [0, 0, 1, 0, 0, 1, 0, 1] + [1] + [0] * 7 + [0, 1] + [0] * 6
QUICK = {"adp,10,30": "adp,1,5"}


def memory():
    block = bytearray(1000)
    block[0:16] = struct.pack(">hifHhh", -2, -70000, 12.5, 65535, -3, -3)
    block[100:104] = struct.pack(">I", 100000)
    block[200:208] = struct.pack(">If", 123456, 0.25)
    block[998:] = b"\x01\x02"
    return {"DB300": block.hex(), "DB5": "ff" * 10 + "a401", "PE": "0000c8", "PA": "020000001234",
            "MK": "00" * 6 + "2345",
            # This server has counter or timer n at byte n // 2, for its own client too.
            "CT": "000345" + "00" * 13, "TM": "2127" + "00" * 14}


def master(kind, address, value):
    """A Modbus master writes a coil (0) or a register (4). False when it is refused."""
    return subprocess.run(["mbpoll", "-0", "-1", "-o", "10", "-p", "1502", "-t", str(kind), "-r",
                           str(address), LOCAL, str(value)], capture_output=True).returncode == 0


class Plc(unittest.TestCase):
    def setUp(self):
        self.serve()

    def serve(self, **how):
        self.plc = self.enterContext(NodePeer("s7plc.js"))
        self.plc.ask("serve", areas=memory(), **how)

    def start(self, changes=None, ports=(), files=None):
        self.gateway = sandbox.start(sandbox.site("snap7client", changes, ports=ports))
        for name, text in (files or {}).items():
            (self.gateway.opt / name).write_text(text)
        self.enterContext(self.gateway)
        self.tool = self.enterContext(configtool.Tool())

    def holds(self, area, at, wanted):
        def held():
            return self.plc.ask("get", area=area)[2 * at:2 * at + len(wanted)]
        wait_for(lambda: held() == wanted, lambda: f"{wanted} in {area}, not {held()}")

    def writes(self):
        return [event for event in self.plc.events if "Write request" in event]

    def test_values_of_every_type_and_area(self):
        self.start()
        self.tool.expect(40, analog=ANALOGS, digital=DIGITALS + [1], counter=[123456, 0.25])
        self.plc.ask("set", area="DB300", at=0, bytes="7fff")
        self.tool.expect(40, analog=[32767] + ANALOGS[1:])

    def test_a_read_that_is_longer_than_a_message(self):
        self.start({"1,YMCMD,300,200,8,132": "1,YMCMD,300,0,1000,132",
                    "2,PIREG,dword,1,real,1": "500,PIREG,word,500",
                    "12,25,2,0,3": "12,25,500,0,3", ",,2,AOCTRL": ",,500,AOCTRL"})
        self.tool.expect(40, counter=list(struct.unpack(">500H", bytes.fromhex(memory()["DB300"]))))

    def test_controls_set_their_bit_and_no_other(self):
        self.start()
        self.tool.expect(40, analog=ANALOGS)
        self.assertTrue(self.tool.control(40, 1, ON, SELECT))
        self.assertFalse(self.tool.control(40, 4, ON))
        self.assertFalse(self.tool.control(40, 3, OFF))  # it has no such direction
        self.tool.send_control(40, 2, ON)
        self.holds("DB5", 0, "ff" * 10 + "a601")
        self.assertTrue(master(0, 0, 1))
        self.holds("DB5", 0, "ff" * 10 + "a701")
        self.assertTrue(master(0, 1, 0))
        self.holds("DB5", 0, "ff" * 10 + "a501")
        self.tool.send_control(40, 3, ON)
        self.holds("PA", 0, "820000001234")
        wait_for(lambda: len(self.writes()) >= 4, "four writes")
        self.assertEqual(len(self.writes()), 4)

    def test_set_points_are_written_by_their_type_and_read_back(self):
        self.start({",adp,": ",d,"})  # only the reading back brings analogs
        self.tool.expect(40, digital=DIGITALS + [1])
        for number, value in [(1, 70000), (2, float("nan")), (4, 1), (1, -300), (2, 0.5), (3, -1e6)]:
            self.tool.set_point(40, number, value)
        self.holds("DB300", 0, struct.pack(">hifH", -300, -1000000, 0.5, 65535).hex())
        wait_for(lambda: self.tool.values(40, "analog")[:3] == [-300, -1e6, 0.5], "the values")
        self.assertTrue(master(4, 201, 300))
        self.assertTrue(master(4, 200, 65531))
        self.holds("DB300", 0, struct.pack(">hif", -5, -1000000, 300).hex())
        wait_for(lambda: len(self.writes()) >= 5, "five writes")
        self.assertEqual(len(self.writes()), 5)

    def test_a_write_that_the_plc_refuses_is_not_called_done(self):
        self.start({",,300,6,132": ",,301,6,132"})
        self.tool.expect(40, analog=ANALOGS)
        self.tool.set_point(40, 2, 1)
        self.gateway.wait_log("set point 2 failed: there is no such block")
        self.assertNotIn("Value OK", self.gateway.console)

    def test_a_plc_falls_silent_and_restarts_while_the_other_ports_go_on(self):
        self.start(QUICK)
        self.tool.expect(40, analog=ANALOGS)
        self.tool.send_control(40, 1, ON)
        self.holds("DB5", 10, "a5")
        self.plc.process.send_signal(signal.SIGSTOP)
        other = sandbox.connect((LOCAL, 1502))
        self.addCleanup(other.close)
        answers = 0
        while self.tool.values(40, "digital")[24] != 0:
            other.send(bytes.fromhex("000100000006 010300000001"))
            # Its value, or "busy": the PLC can fall silent between the tool's question and this one.
            other.expect(bytes.fromhex("0001000000"))
            answers += 1
        self.assertGreater(answers, 10)  # a loop that waits for the PLC turns twice in that time
        self.tool.expect(40, analog=[None] * 12, digital=[None] * 24 + [0], counter=[None] * 2)
        self.assertFalse(self.tool.control(40, 2, ON))
        self.plc.stop()
        self.gateway.wait_log(f"commid = 40, {LOCAL}: the PLC can't be reached")
        self.serve()
        self.tool.expect(40, analog=ANALOGS, digital=DIGITALS + [1])
        self.tool.send_control(40, 2, ON)
        self.holds("DB5", 10, "a6")

    def test_the_first_control_after_a_restart_arrives(self):
        self.start({",adp,": ",,"})  # no read notices the restart
        self.gateway.wait_log("front end A sends")
        for _ in range(2):
            self.tool.send_control(40, 1, ON)
            self.holds("DB5", 10, "a5")
            self.plc.stop()
            self.serve()

    def test_a_plc_with_one_connection_is_read_and_takes_commands(self):
        self.plc.stop()
        self.serve(clients=1)
        self.start()
        self.tool.expect(40, analog=ANALOGS)
        self.assertTrue(self.tool.control(40, 1, ON, SELECT))
        self.tool.send_control(40, 2, ON)
        self.holds("DB5", 10, "a6")
        self.tool.set_point(40, 1, 7)
        self.tool.expect(40, analog=[7] + ANALOGS[1:])
        # Behind a restart a command is there first, and the readings get the connection back.
        self.plc.stop()
        self.serve(clients=1)
        self.tool.send_control(40, 2, ON)
        self.holds("DB5", 10, "a6")
        self.tool.expect(40, analog=ANALOGS)

    def test_of_a_pair_that_only_writes_the_line_that_has_the_plc_is_used(self):
        both = {"SNAP7CLIENT,,,": "SNAP7CLIENT,40,42,", ",adp,": ",,"}
        lines = sandbox.site("snap7client", both)["config.ini"].decode("gb2312")
        second = lines[lines.index("portbegin,40,"):lines.index("portbegin,41,")]
        second = second.replace("n,40,102," + LOCAL, "n,42,102," + PEERS[0])
        self.start(both, ports=[second])
        self.gateway.wait_log("front end A sends")
        for address in PEERS[0], LOCAL, PEERS[0]:
            self.plc.stop()
            self.serve(at=address)

            def written(kind, register, value, area, at, wanted):
                master(kind, register, value)
                return self.plc.ask("get", area=area)[2 * at:].startswith(wanted)
            wait_for(lambda: written(4, 201, 300, "DB300", 6, "43960000"), "a set point")
            wait_for(lambda: written(4, 200, 5, "DB300", 0, "0005"), "another one")
            wait_for(lambda: written(0, 0, 1, "DB5", 10, "a5"), "a control")

    def test_tshark_reads_the_tsaps_and_the_password(self):
        out = self.enterContext(tempfile.TemporaryFile("w+"))
        fields = "cotp.src-tsap cotp.dst-tsap s7comm.param.pdu_length s7comm.resp.data _ws.malformed _ws.col.Info tcp.payload"
        shark = subprocess.Popen(["tshark", "-i", "lo", "-f", "tcp dst port 102", "-l", "-Y", "cotp",
                                  "-T", "fields", *[f"-e{name}" for name in fields.split()]],
                                 stdout=out, stderr=out)
        self.addCleanup(shark.wait)
        self.addCleanup(shark.terminate)

        def seen():
            return open(f"/proc/self/fd/{out.fileno()}").read()
        wait_for(lambda: "Capture started" in seen(), seen)
        self.start({"0,0,0,S7-300,0,,": "2,0x0203,0x1001,CP243,1,,"},
                   files={"data/s7_plc.key": "AB\n"})
        self.tool.expect(40, analog=ANALOGS)
        self.tool.send_control(40, 1, ON)
        # "AB" and six blanks: each character xor 55, and xor the result two places before.
        wait_for(lambda: seen().count("1417616214176162") == 2 and "\t01\t" in seen(), seen)
        self.assertEqual(seen().count("0x0203\t0x1001"), 2)
        self.assertEqual(seen().count("[Security]"), 2)
        self.assertEqual(seen().count("\t480\t"), 2)
        self.assertNotIn("alformed", seen())
        self.assertTrue([event for event in self.plc.events if "password" in event.lower()])

    def test_a_cloud_is_told_where_the_values_lie(self):
        line = ",,,,2,,127.0.0.1" + "," * 25 + "1,snap7_birchby,1,plc,,,0.2" + "," * 8 + ",end"
        cloud = sandbox.port(50, "MQTTPUBSUB", net=(0, LOCAL, 3), forwarding=True, ai=7,
                             table="40,1,,7", names=list("abcdefg"))
        with broker.Broker() as mosquitto:
            self.start(ports=[cloud + "\r\nrtubegin,1,7,0,0,0,0,0,101,,,,end\r\nprotocolbegin," + line])
            data = mosquitto.expect("plc", lambda m: float(m.json["data"][6]["value"]) != 0).json["data"]
        self.assertEqual([(int(one["block"]), int(one["addr"]), float(one["value"])) for one in data],
                         list(zip([300] * 7, [0, 2, 6, 10, 12, 14, 100], ANALOGS)))


if __name__ == "__main__":
    sandbox.main()
