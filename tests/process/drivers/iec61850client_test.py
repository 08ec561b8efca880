"""The IEC 61850 client and the pass-through. Their IED is a second gateway, which serves a Modbus
device; tshark judges all that passes between the two."""

import signal
import struct
import tempfile
import unittest

import configtool
import dnp3
import hostlink
import mms
import protecthost
import sandbox
from configtool import CANCEL, EXECUTE, OFF, ON, SELECT
from modbusdevice import Device, Unit
from protecthost import EVENT
from sandbox import GATEWAY, LOCAL, PEERS, TWIN, port, wait_for
from twin_test import wait_for_pair

FILE = "iec61850server_port41.cid"
NO_POLLS = {"0,1,1,0,1,65000": "0,1,1,0,5000,65000"}
OUTSTATION = port(42, "DNP3.0", net=(20000, LOCAL, sandbox.TCP_SERVER), forwarding=True, di=4,
                  table="40,1,0,4,1,2",
                  protocol="0,0,3,2,1,1025,0,0,12,1,1,3,2,0,0,0,1,0,0,1,0,1,1,1,1,0,0,0,0,0,end")


class Master:
    """Of OUTSTATION. `told` are the breakers that have moved, from 0."""

    def __init__(self):
        self.station, self.told = dnp3.Station(sandbox.connect((LOCAL, 20000)).source, 1025, 3), []

    def moved(self):
        self.told += self.station.ask(1, "3c 02 06")[1].get((2, 2), ())
        return self.told


class WithIed(unittest.TestCase):
    def start_ied(self, ied=None):
        self.unit = Unit(registers={0: [230, 50], 20: [0, 9]})
        self.addCleanup(Device({1: self.unit}, (PEERS[0], 7502)).stop)
        ied = ied or sandbox.site("iec61850server")
        ied["config.ini"] = ied["config.ini"].replace(b"7502,127.0.0.1", f"7502,{PEERS[0]}".encode())
        self.enterContext(sandbox.start(ied, twin=True)).wait_log("listening")
        self.taps = [mms.Tap((address, 10102), (TWIN, 10102)) for address in (LOCAL, "127.0.0.2")]
        for tap in self.taps:
            self.addCleanup(tap.close)

    def start(self, site, ied=None):
        self.start_ied(ied)
        self.gateway = self.enterContext(sandbox.start(site))
        self.tool = self.enterContext(configtool.Tool())

    def assert_well_formed(self):
        for tap in self.taps:
            if tap.talks:
                services, complaints = tap.judged()
                self.assertEqual(complaints, [])
                self.judged = getattr(self, "judged", set()) | services
        self.assertIn(4, self.judged)

    def coils(self):
        return [int(self.unit.coils[i]) for i in range(4)]


class Client(WithIed):
    def test_values_controls_and_settings(self):
        ied = sandbox.site("iec61850server", {"0,0,1,2,65280": "0,0,1,5002,65280"})
        self.start(sandbox.site("iec61850client"), ied)
        self.tool.expect(40, analog=[230, 50], digital=[0, 0, 0, 0], counter=[9])
        self.unit.registers[20] = [1, 0]  # no report tells it
        self.tool.expect(40, counter=[65536])

        for n in 1, 2, 4:  # without a selection
            self.assertTrue(self.tool.control(40, n, ON))
        self.assertFalse(self.tool.control(40, 3, ON))  # the device has no such coil
        self.assertFalse(self.tool.control(40, 5, ON))
        self.tool.expect(40, digital=[1, 1, 0, 1])
        for n in 1, 2, 3, 4:
            before = self.coils()
            self.assertTrue(self.tool.control(40, n, OFF, SELECT))
            self.assertTrue(self.tool.control(40, n, OFF, CANCEL))
            self.assertTrue(self.tool.control(40, n, OFF, SELECT))
            if n % 2 == 0:
                self.assertFalse(self.tool.control(40, n, ON))
            self.assertEqual(self.coils(), before)
            self.assertTrue(self.tool.control(40, n, OFF))
            self.assertEqual(self.coils(), [0] * n + before[n:])

        self.taps[1].cut()
        self.gateway.wait_log("127.0.0.2: the peer has hung up")
        host = protecthost.Host(1, port=40)
        self.addCleanup(host.close)
        names = ["BAY1", "过流定值[BAY1$PROT$PTOC1$SG$StrVal$setMag$f]",
                 "过流延时[BAY1$PROT$PTOC1$SG$OpDlTmms$setVal]"]
        entries = (one.encode("gb2312") for one in names)
        self.assertEqual(host.message(skip=EVENT)[2:],
                         (3, b"\x0a\0\0\0\1" + b"".join(bytes([3, len(e)]) + e for e in entries)))
        self.assertEqual(host.message(skip=EVENT)[2], 4)
        for function, data, answers in [
                (1, b"", [(2, b""), (3, struct.pack(">BIBfBf", 1, 1, 0, 2.5, 0, 300)), (4, b"")]),
                (32, b"\0\0\0\0\2", [(2, b""), (33, struct.pack(">BIBf", 1, 2, 0, 300)), (4, b"")]),
                (7, b"", [(2, b""), (8, b""), (4, b"")]),
                (13, b"", [(2, b""), (4, b"")]), (29, b"", [(4, b"")]), (17, b"", [(4, b"")])]:
            host.ask(function, data)
            self.assertEqual([host.message(skip=EVENT)[2:] for _ in answers], answers, function)
        self.assertTrue(self.tool.control(40, 1, ON))
        while host.message()[2] != EVENT:
            pass
        self.assert_well_formed()

    def test_ports_whose_second_way_is_another_ports_ied(self):
        """IEDs share their file, and what a line leaves out is the file's. Their own IEDs are off.
        Others may have other points there, or other IEDs behind other selectors."""
        here = {"</SubNetwork>": """</SubNetwork><SubNetwork name="B"><ConnectedAP iedName="BAY1" apName="S1">
            <Address><P type="IP">127.0.0.2</P><P type="MMS-Port">10102</P></Address></ConnectedAP></SubNetwork>"""}
        breaker, mode = "BAY1$CTRL$CSWI1$ST$Pos$stVal", "BAY1$CTRL$CSWI1$ST$Beh$stVal"

        def bay(number, point=breaker, selector="", **pair):
            items = {1: "bay.cid", 2: "BAY1", 6: "127.0.0.3", 17: selector, 18: ""}
            return port(number, "IEC61850CLIENT", net=(0, "0.0.0.0", 3), di=1, controls=1, table="1,0,1",
                        names=[point], **pair,
                        protocol=",".join(items.get(i, "") for i in range(1, 19)) + ",end")

        self.start(sandbox.site("iec61850client", here, ports=[
            bay(42), bay(43, selector="0002"),
            bay(44, mode, master=44, slave=45), bay(45, mode, master=44, slave=45)]))
        self.gateway.wait_log("127.0.0.2: associated", 5)
        self.assertTrue(self.tool.control(42, 1, ON))
        self.assertEqual(self.coils(), [1, 0, 0, 0])
        self.gateway.wait_log("ports 40 and 42 both have their points from 127.0.0.2")
        self.assertEqual(self.gateway.log.count("both have their points"), 1)

    def test_links_are_cut_and_restored(self):
        self.start(sandbox.site("iec61850client", NO_POLLS))
        self.gateway.wait_log(" reports\n", 2)
        self.gateway.wait_log(": associated", 2)
        first = 0 if "collects from 127.0.0.1" in self.gateway.log else 1
        self.taps[first].cut()
        self.gateway.wait_log(" reports\n", 4)
        self.unit.registers[0] = 231
        self.tool.expect(40, analog=[231, 50], digital=[0, 0, 0, 0])

        self.taps[1 - first].cut()
        self.tool.expect(40, analog=[None] * 2, digital=[None] * 4, counter=[None])
        self.assertFalse(self.tool.control(40, 1, ON))
        self.unit.coils[1] = True
        self.taps[first].mend()
        self.tool.expect(40, analog=[231, 50], digital=[0, 1, 0, 0], counter=[9])
        self.assertEqual(self.coils(), [0, 1, 0, 0])
        self.assert_well_formed()

    def test_a_block_that_no_longer_reports_is_polled(self):
        periodic = {'datSet="Measurements" rptID': 'datSet="Measurements" intgPd="1000" rptID',
                    'qchg="true"': 'qchg="true" period="true" gi="true"'}
        self.start(sandbox.site("iec61850client", periodic), sandbox.site("iec61850server", periodic))
        self.gateway.wait_log("urcbMeas01 reports")
        self.tool.expect(40, analog=[230, 50])
        for tap in self.taps:
            tap.muted = True
        self.unit.registers[0] = 231
        self.tool.expect(40, analog=[231, 50])
        self.gateway.wait_log("measurements no longer reports")

    def test_what_happened_in_an_outage_is_told_from_a_set_of_our_own(self):
        """The IED's buffered block has no data set until the client gives it one."""
        free = {' datSet="Positions"': ""}
        self.start(sandbox.site("iec61850client", {**NO_POLLS, **free, ",1,0,10,0,0,": ",1,0,10,1,0,"}),
                   sandbox.site("iec61850server", free))
        self.gateway.wait_log("brcbPos01 reports")
        self.tool.expect(40, digital=[0, 0, 0, 0])
        self.tool.send(40, configtool.EVENTS, b"\1")
        for tap in self.taps:
            tap.cut()
        self.tool.expect(40, digital=[None] * 4)
        ied = mms.Client((TWIN, 10102))
        self.addCleanup(ied.line.close)
        for state in True, False, True:
            self.unit.coils[1] = state
            wait_for(lambda: ied.read("BAY1CTRL/CSWI2$ST$Pos$stVal") == mms.Bits("10" if state else "01"),
                     "the position at the IED")
        for tap in self.taps:
            tap.mend()
        events = [self.tool.event(40) for _ in range(3)]
        self.assertEqual([event[:2] for event in events], [(1, 1), (1, 0), (1, 1)])
        self.assertEqual(len({event[2:] for event in events}), 3, "each has its own time")

    def test_behind_a_start_masters_hear_of_those_breakers_that_have_moved(self):
        """The IED has kept its own first readings, too, and they move nothing."""
        self.start_ied()
        ied = mms.Client((TWIN, 10102))
        self.addCleanup(ied.line.close)
        positions = [f"BAY1CTRL/CSWI{n}$ST$Pos$stVal" for n in (1, 2, 3, 4)]
        wait_for(lambda: ied.read(*positions) == [mms.Bits("01")] * 4, "the first readings")
        self.unit.coils[2] = True
        wait_for(lambda: ied.read(positions[2]) == mms.Bits("10"), "the trip")
        self.enterContext(sandbox.start(sandbox.site("iec61850client", ports=[OUTSTATION]))).wait_log(" reports\n", 2)
        master = Master()
        wait_for(master.moved, "the trip")
        self.unit.coils[0] = True
        wait_for(lambda: 0 in master.moved(), "the next one")
        self.assertEqual(master.told, [2, 0])

    def test_behind_a_restart_masters_hear_only_what_has_moved_since(self):
        """The IED would tell again all that it has kept."""
        ied = mms.Recorder((PEERS[1], 10102))
        for breaker in 2, 3:
            ied.move(breaker, True)
        site = sandbox.site("iec61850client", {"127.0.0.2": PEERS[1]}, ports=[OUTSTATION])
        with tempfile.TemporaryDirectory() as root:
            with sandbox.start(site, root=root) as gateway:
                master = Master()
                wait_for(lambda: master.moved() == [1, 2], "both moves")
                wait_for((gateway.run / "iec61850entries40").exists, "the note of what the IED has told")
            ied.move(4, True)
            with sandbox.start(site, root=root):
                master = Master()
                wait_for(lambda: 3 in master.moved(), "the next one")
        self.assertEqual(master.told, [3])

    def test_a_front_end_that_takes_over_tells_what_has_just_happened(self):
        """The IED would tell again all that masters have heard from the other one."""
        ied = mms.Recorder((PEERS[2], 10102))
        for n in range(1000):
            ied.move(2, n % 2 == 0, ago=7000 - n)
        site = sandbox.site("iec61850client", {
            sandbox.front_end(): sandbox.front_end(i8=TWIN, i10=GATEWAY, i15=1),
            "127.0.0.2": PEERS[2]}, ports=[OUTSTATION])
        other = self.enterContext(sandbox.start(site, twin=True))
        other.wait_log(" reports\n")
        gateway = self.enterContext(sandbox.start(site))
        wait_for_pair()
        other.stop()
        ied.move(3, True)
        gateway.wait_log(" reports\n")
        master = Master()
        wait_for(lambda: 2 in master.moved(), "the trip")
        self.assertEqual(master.told, [2])

    def test_an_ied_that_drops_both_links_at_once(self):
        self.start(sandbox.site("iec61850client"))
        self.gateway.wait_log(": associated", 2)
        self.taps[1].cut()  # so that the first address is in use
        self.gateway.wait_log("127.0.0.2: the peer has hung up")
        self.taps[1].mend()
        self.gateway.wait_log(": associated", 3)
        self.tool.expect(40, analog=[230, 50])
        self.gateway.signal(signal.SIGSTOP)
        for tap in self.taps:
            tap.cut()
        self.gateway.signal(signal.SIGCONT)
        self.tool.expect(40, analog=[None] * 2, digital=[None] * 4)

    def test_after_a_first_session_that_broke_off_the_past_comes_first(self):
        """Behind the poll, what a block has kept of the gap would stand for the present."""
        listener = self.enterContext(sandbox.listen(10102, LOCAL))
        self.enterContext(sandbox.start(sandbox.site("iec61850client", NO_POLLS)))
        for first in b"$ST$Pos", b"$RptEna":
            ied = mms.Ied(listener)
            request = ied.request()[1]
            self.assertIn(first, request)
            while b"$RptEna" not in request:
                count = len(mms.elements(mms.inside(request, 0xA1, 0xA0)))
                ied.answer(mms.tlv(0xA4, mms.tlv(0xA1, mms.number(0x80, 10) * count)))
                request = ied.request()[1]
            ied.line.close()

    def test_a_cancellation_stops_only_what_has_not_left(self):
        listener, host = self.enterContext(sandbox.listen(10102, LOCAL)), hostlink.Host(0)
        self.addCleanup(host.close)
        site = sandbox.site("iec61850client", {**NO_POLLS, "configbegin,128,,,,": f"configbegin,128,,,,{PEERS[0]}"})
        gateway = self.enterContext(sandbox.start(site))
        host.accept()
        host.announce()
        ied = mms.Ied(listener)
        gateway.wait_log("collects from")

        def answers(count):
            """Of each its control, and whether it was done."""
            told = lambda: [struct.unpack("<HB", data) for kind, _, data in host.read() if kind == 53]
            found = wait_for(lambda: len(told()) >= count and told(), told)
            host.messages.clear()
            return found

        def command(*steps):
            """There is no control 9. Its refusal tells that the others are queued."""
            for n, step in (*steps, (9, EXECUTE)):
                host.send(53, 39, struct.pack("<BHBB", 0, n, step, ON))
            self.assertEqual(answers(1), [(9, 0)])

        def expect(name):
            """The next request for a control. The IED has no values to give."""
            while b"$CO$" not in (request := ied.request()[1]):
                count = len(mms.elements(mms.inside(request, 0xA1, 0xA0)))
                ied.answer(mms.tlv(0xA4, mms.tlv(0xA1, mms.number(0x80, 10) * count)))
            self.assertIn(name, request)

        written = mms.tlv(0xA5, mms.tlv(0x81))
        command((2, EXECUTE))
        expect(b"CSWI2$CO$Pos$SBO")
        command((1, EXECUTE), (1, CANCEL), (2, CANCEL))
        ied.answer(mms.tlv(0xA4, mms.tlv(0xA1, mms.encode("selected"))))
        expect(b"CSWI2$CO$Pos$Cancel")
        ied.answer(written)
        self.assertEqual(answers(4), [(2, 0), (1, 0), (1, 1), (2, 1)])

        command((1, EXECUTE))
        expect(b"CSWI1$CO$Pos$Oper")
        command((1, CANCEL))
        ied.answer(written)
        self.assertEqual(answers(2), [(1, 1), (1, 0)])

    def test_a_relay_of_two_thousand_attributes(self):
        """48 nodes of 43 attributes. Half of their values are in the file's data set, the others
        go into one of the client's, as far as it holds. Messages are short, so reports have
        segments."""
        objects = ["TotW", "Hz"] + [f"{o}.phs{p}" for o in ("PhV", "A") for p in "ABC"]
        nodes, count = range(2, 50), 48 * 8
        names = [f"BAY1$CTRL$MMXU{n}$MX${o}.{'cVal.' * ('.' in o)}mag.f" for n in nodes for o in objects]
        members = "".join(f'<FCDA ldInst="CTRL" lnClass="MMXU" lnInst="{n}" doName="{o}" fc="MX"/>'
                          for n in nodes[:24] for o in objects)
        scl = sandbox.site("iec61850server", {
            '<LN lnClass="MMTR"': "".join(f'<LN lnClass="MMXU" inst="{n}" lnType="MMXU"/>' for n in nodes)
                                  + '<LN lnClass="MMTR"',
            '<DataSet name="Measurements">': '<DataSet name="Measurements">' + members})[FILE]
        analogs = dict(ai=count, net=(0, "0.0.0.0", 2), names=names)
        ied = {FILE: scl, "inf/bay.inf": "1,YCCMD,4,0,96\r\n", "config.ini": sandbox.config(
            port(40, "MODBUS", net=(7502, LOCAL, 3), ai=96, table="1,,,,,,,0,,,,,96",
                 protocol="0,0,a,1,0,3,30,0,1,1,1,,,1,bay,,,,,,,,,,,,,,,,bay,end"),
            port(41, "IEC61850SERVER", forwarding=True, table=",".join(["40,1,,96"] * 4), **analogs,
                 protocol="," * 14 + "0.0.0.0,end")).encode()}
        items = {1: "bay.cid", 30: 1, 31: 10000, 42: 1}
        self.start({"bay.cid": scl, "config.ini": sandbox.config(
            port(40, "IEC61850CLIENT", table=f"1,,,,,,,0,,,,,{count}", **analogs,
                 protocol=",".join(str(items.get(i, "")) for i in range(1, 43)) + ",end"))}, ied)
        self.gateway.wait_log("urcbFree01 reports")
        for base in 1000, 2000:
            self.unit.registers[0] = list(range(base, base + 96))
            self.tool.expect(40, analog=list(range(base, base + 96)) * 4)
        browser = mms.Client((LOCAL, 10102))
        self.assertGreater(len(browser.names(0, "BAY1CTRL")), 3500)
        self.assertEqual(len(browser.read_set("BAY1CTRL/LLN0$dsurcbFree01")), 100)
        self.assert_well_formed()


class PassThrough(WithIed):
    def test_a_client_reaches_the_ied(self):
        self.start(sandbox.site("iec61850commclient"))
        client, other = mms.Client((LOCAL, 10103), most=1000), mms.Client((LOCAL, 10103))
        power, block = "BAY1CTRL/MMXU1$MX$TotW$mag$f", "BAY1CTRL/LLN0$RP$urcbMeas01$"
        self.assertEqual(client.names(9), ["BAY1CTRL", "BAY1PROT", "GWLD0"])
        self.assertIn("MMXU1$MX$PhV$phsC$t", client.names(0, "BAY1CTRL"))
        wait_for(lambda: client.read(power, "GWLD0/LLN0$ST$Beh$stVal") == [230, 1], "both values")
        client.define("@mine", power)
        self.assertEqual(client.read_set("@mine"), [230])

        self.assertIsNone(client.write(block + "RptEna", True))
        self.assertEqual(other.write(block + "RptEna", True), 2)  # it has an association of its own
        self.unit.registers[0] = 231
        wait_for(lambda: client.unasked()[1][4][0] == [231], "the change")
        client.waiting.clear()
        self.assertIsNone(other.write("BAY1CTRL/CSWI3$CO$Pos$Oper", mms.order(True)))
        self.assertEqual(other.unasked()[0], ["BAY1CTRL/CSWI3$CO$Pos$Oper"])
        self.assertEqual(self.coils(), [0, 0, 1, 0])
        client.release()
        wait_for(lambda: other.write(block + "RptEna", True) is None, "the block to be free")

        self.taps[0].cut()
        self.assertRaises(ConnectionAbortedError, lambda: [other.unasked() for _ in range(9)])
        client = mms.Client((LOCAL, 10103))
        self.assertRaises(mms.Refused, client.read, power)
        self.assertEqual(client.read("GWLD0/LLN0$ST$Beh$stVal"), 1)
        self.taps[0].mend()
        wait_for(lambda: client.read(power, "GWLD0/LLN0$ST$Beh$stVal")[0] == 231, "the IED")
        self.assert_well_formed()

    def test_a_file_is_read_under_the_numbers_of_each_side(self):
        with sandbox.listen(10102, LOCAL) as listener, sandbox.start(sandbox.site("iec61850commclient")):
            client = mms.Client((LOCAL, 10103))
            ied = mms.Ied(listener)
            name = mms.tlv(0xA0, mms.tlv(0x19, b"COMTRADE/1.cfg")) + mms.number(0x81, 0)
            size, data = mms.tlv(0xA1, mms.number(0x80, 300)), mms.tlv(0x80, bytes(300))
            for tag, asked, passed, answered, back in [
                    (0xBF48, name, name, (0xBF48, b"\x80\1\x55" + size), (0xBF48, b"\x80\1\1" + size)),
                    (0x9F49, b"\1", b"\x55", (0xBF49, data), (0xBF49, data)),
                    (0x9F4A, b"\1", b"\x55", (0x9F4A, b""), (0x9F4A, b""))]:
                client.send(mms.tlv(0xA0, mms.number(2, 99), mms.tlv(tag, asked)))
                self.assertEqual(ied.request(), (tag, passed))
                ied.answer(mms.tlv(*answered))
                self.assertEqual(mms.elements(client.receive()[1]), [(2, b"\x63"), back])
            self.assertRaises(mms.Refused, client.ask, mms.tlv(0x9F49, b"\1"))

            # To obtain a file, the IED opens it at the client.
            client.send(mms.tlv(0xA0, mms.number(2, 99), mms.tlv(0xBF2E, name)))
            self.assertEqual(ied.request()[0], 0xBF2E)
            ied.send(mms.tlv(0xA0, mms.number(2, 77), mms.tlv(0xBF48, name)))
            self.assertEqual(mms.Ied.request(client), (0xBF48, name))
            mms.Ied.answer(client, mms.tlv(0xBF48, b"\x80\1\7" + size))
            self.assertEqual(mms.elements(ied.receive()[1]), [(2, b"\x4D"), (0xBF48, b"\x80\1\7" + size)])
            ied.answer(mms.tlv(0x9F2E))
            self.assertEqual(mms.elements(client.receive()[1]), [(2, b"\x63"), (0x9F2E, b"")])


if __name__ == "__main__":
    sandbox.main()
