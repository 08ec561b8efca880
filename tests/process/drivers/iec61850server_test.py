"""A scripted client at the IEC 61850 server, with a Modbus device behind it."""

import time
import unittest

import a101feeders
import mms
import sandbox
from a101feeders import words
from mms import Bits, Unsigned, order
from modbusdevice import Device, Unit
from sandbox import LOCAL, port, wait_for

SERVER, TAP = (LOCAL, 10102), (LOCAL, 10200)
GOOD, INVALID = Bits("0" * 13), Bits("01" + "0" * 11)
OFF, ON = Bits("01"), Bits("10")
DENIED, UNAVAILABLE, WRONG_TYPE, NO_SUCH_OBJECT = 3, 2, 7, 10
POWER = "BAY1CTRL/MMXU1$MX$TotW"
FILE = "iec61850server_port41.cid"


def switch(n, rest):
    return f"BAY1CTRL/CSWI{n}$CO$Pos${rest}"


class Server(unittest.TestCase):
    def start(self, changes=None):
        self.unit = Unit(registers={0: [230, 50], 20: [0, 9]})
        self.units = {1: self.unit}
        self.addCleanup(Device(self.units, (LOCAL, 7502)).stop)
        self.gateway = self.enterContext(sandbox.start(sandbox.site("iec61850server", changes)))
        self.tap = mms.Tap(TAP, SERVER)
        self.addCleanup(self.tap.close)
        client = mms.Client(TAP, most=1000)
        wait_for(lambda: client.read("BAY1CTRL/MMTR1$ST$TotWh")[:2] == [9, GOOD], "the first poll")
        wait_for(lambda: client.read("BAY1CTRL/CSWI4$ST$Pos$q") == GOOD, "the first states")
        return client

    def assert_well_formed(self, *services):
        self.assertEqual(self.tap.judged(), (set(services), []))

    def test_browsing_and_data_sets(self):
        client = self.start({"A.phsA.cVal": "A.phsX.cVal"})
        self.assertIn('analog 2 "BAY1$CTRL$MMXU1$MX$A.phsX.cVal.mag.f" isn\'t served', self.gateway.log)
        self.assertEqual(mms.inside(client.ask(mms.tlv(0x82)), 0x80), b"velox")
        self.assertEqual(client.names(9), ["BAY1CTRL", "BAY1PROT"])
        self.assertEqual(client.names(2, "BAY1CTRL"), ["LLN0$Measurements", "LLN0$Positions"])
        names = client.names(0, "BAY1CTRL")  # in many pages
        self.assertEqual(names, sorted(set(names)))
        self.assertLess({"CSWI1", "CSWI4$CO$Pos$Oper$origin$orIdent", "LLN0$BR$brcbPos02$EntryID",
                         "MMXU1$MX$PhV$phsC$t"}, set(names))
        described = client.ask(mms.tlv(0xA6, mms.tlv(0xA0, mms.name(POWER + "$mag"))))
        self.assertEqual(described.hex(), "800100a213a211a10f300d800166a108a706020120020108")

        magnitude, quality, stamp = client.read(POWER)
        self.assertEqual((magnitude, quality), ([230], GOOD))
        self.assertLess(abs(stamp - time.time()), 600)
        self.assertEqual(client.read("BAY1CTRL/MMXU1$MX$Hz$q", "BAY1CTRL/LLN0$ST$Beh$q", POWER + "X"),
                         [INVALID, GOOD, NO_SUCH_OBJECT])
        self.assertEqual(client.write(POWER + "$mag$f", 1.0), DENIED)
        self.assertEqual(client.write(POWER + "$mag$f", True), WRONG_TYPE)

        for name in "BAY1CTRL/LLN0$Mine", "@mine":
            client.define(name, POWER + "$mag$f", "BAY1PROT/PTOC1$SG$OpDlTmms")
            self.assertEqual(client.read_set(name), [230, [300]])
            self.assertRaises(mms.Refused, client.define, name, POWER)
            self.assertEqual(client.delete(name), (1, 1))
            self.assertRaises(mms.Refused, client.read_set, name)
        self.assertEqual(client.delete("BAY1CTRL/LLN0$Positions"), (1, 0))
        self.assertRaises(mms.Refused, client.ask, mms.tlv(0xBF4D))  # no files
        client.release()
        self.assert_well_formed(1, 2, 4, 5, 6, 11, 13, 77)

    def test_changes_are_reported(self):
        client = self.start({"adp,1,0,3,30": "adp,1,0,3,5"})
        block = "BAY1CTRL/LLN0$RP$urcbMeas01$"

        def report():
            names, (name, _, _, included, *rest) = client.unasked()
            self.assertEqual((names, name), (["RPT"], "measurements"))
            return included, rest[0][:2], rest[-1]

        for field in "RptEna", "GI":
            self.assertIsNone(client.write(block + field, True))
        self.assertEqual(report(), ("11", [[230], GOOD], "000001"))
        self.assertEqual(mms.Client(TAP).write(block + "RptEna", False), UNAVAILABLE)
        self.unit.registers[0] = 231
        self.assertEqual(report(), ("10", [[231], GOOD], "010000"))
        self.units.clear()
        self.assertEqual(report()[1:], ([[231], INVALID], "001000"))
        for field, value in (("RptEna", False), ("TrgOps", Bits("000010")), ("IntgPd", Unsigned(50))):
            self.assertIsNone(client.write(block + field, value))
        client.waiting.clear()
        client.write(block + "RptEna", True)
        self.assertEqual(report(), ("11", [[231], INVALID], "000010"))
        self.assert_well_formed(4, 5)

    def test_a_buffered_block_goes_on_where_its_client_stopped(self):
        client = self.start()
        block = "BAY1CTRL/LLN0$BR$brcbPos01$"
        client.write(block + "PurgeBuf", True)
        client.write(block + "RptEna", True)
        self.unit.coils[0] = True
        *_, entry, included, (position, _, _), _ = client.unasked()[1]
        self.assertEqual((included, position), ("1000", ON))
        client.release()

        client = mms.Client(TAP)
        for on in True, False:
            self.unit.coils[1] = on
            wait_for(lambda: client.read("BAY1CTRL/CSWI2$ST$Pos$stVal") == (ON if on else OFF), "it")
        self.assertIsNone(client.write(block + "EntryID", entry))
        client.write(block + "RptEna", True)
        missed = [client.unasked()[1] for _ in range(2)]
        self.assertEqual([(one[-3], one[-2][0]) for one in missed], [("0100", ON), ("0100", OFF)])
        self.assert_well_formed(4, 5)

    def command(self, client, n, on):
        """Of the control model n. None, or the cause of its failure."""
        if n == 2:
            self.assertNotEqual(client.read(switch(n, "SBO")), "")
        if n == 4:
            self.assertIsNone(client.write(switch(n, "SBOw"), order(on)))
        refused = client.write(switch(n, "Oper"), order(on))
        if n <= 2 and refused is None:
            return None
        names, values = client.unasked()
        if n >= 3:
            self.assertEqual((refused, names[-1], values[-1]), (None, switch(n, "Oper"), order(on)))
        return values[0][4] if names[0] == "LastApplError" else None

    def test_each_control_model_moves_its_switch(self):
        client = self.start()
        for n in 1, 2, 3, 4:
            for on in True, False:
                self.assertIsNone(self.command(client, n, on))
                self.assertEqual([self.unit.coils[i] for i in range(4)],
                                 [on and i == n - 1 for i in range(4)])
        self.assert_well_formed(4, 5)

    def test_refusals_come_back(self):
        client = self.start({"0,0,1,0,65280": "0,0,1,5000,65280",
                             "0,0,1,1,65280": "0,0,1,5001,65280", "0,0,1,2,65280": "0,0,1,5002,65280",
                             "0,0,1,3,65280": "0,0,1,5003,65280"})  # coils that it doesn't have
        for n in 1, 2, 3, 4:
            self.assertEqual(self.command(client, n, True), 9)  # blocked by the process
        self.assert_well_formed(4, 5)

    def test_what_must_not_move_a_switch(self):
        client, other = self.start(), mms.Client(TAP)

        def cause(who, reference, value):
            self.assertEqual(who.write(reference, value), DENIED)
            names, [(named, _, origin, number, why)] = who.unasked()
            self.assertEqual((names, named, origin, number), (["LastApplError"], reference, value[1], 7))
            return why

        self.assertEqual(cause(client, switch(1, "Oper"), order(True, test=True)), 8)
        self.assertEqual(cause(client, switch(2, "Oper"), order(True)), 18)  # not selected
        self.assertEqual(client.write(switch(1, "Oper$ctlVal"), True), DENIED)
        self.assertIsNone(client.write(switch(4, "SBOw"), order(True)))
        self.assertEqual(cause(other, switch(4, "Oper"), order(True)), 27)  # another's
        self.assertEqual(cause(other, switch(1, "Oper"), order(True)), 14)  # one at a time
        self.assertIsNone(client.write(switch(4, "Cancel"), order(True)[:-1]))
        self.assertEqual(cause(client, switch(4, "Oper"), order(True)), 18)
        self.assertIsNone(client.write(switch(4, "SBOw"), order(False)))
        self.assertEqual(cause(client, switch(4, "Oper"), order(True)), 26)  # the other way

        self.assertIsNone(client.write(switch(4, "SBOw"), order(True)))
        client.line.close()  # and its selection goes with it
        wait_for(lambda: other.write(switch(4, "SBOw"), order(False)) is None, "the switch to be free")
        self.assertEqual([self.unit.coils[i] for i in range(4)], [False] * 4)

    def test_who_says_nothing_keeps_no_client_out(self):
        first = self.start()
        mute = [sandbox.connect(SERVER) for _ in range(20)]
        clients = [first, *(mms.Client(SERVER) for _ in range(15))]
        mute.append(sandbox.connect(SERVER))
        self.assertEqual(mute[-1].source.recv(1), b"")  # all places have clients now
        self.assertEqual([client.read(POWER + "$mag$f") for client in clients], [230] * 16)

    def test_a_broken_file_costs_its_port_only(self):
        site = sandbox.site("iec61850server", {'lnType="MMTR"/>': 'lnType="METER"/>'})
        line = site[FILE][:site[FILE].index(b"METER")].count(b"\n") + 1
        with sandbox.listen(7502, LOCAL) as device, sandbox.start(site) as gateway:
            gateway.wait_log(f"{FILE}: line {line}: there is no LNodeType METER")
            self.assertTrue(device.accept()[0].recv(1))


FEEDERS = """<SCL><IED name="F"><AccessPoint name="S1"><Server>%s</Server></AccessPoint></IED>
<DataTypeTemplates><LNodeType id="N"><DO name="Gain" type="SP"/><DO name="Limit" type="CF"/>
 <DO name="Str" type="SG"/><DO name="Tmms" type="SP"/><DO name="PhyNam" type="DPL"/></LNodeType>
<DOType id="DPL" cdc="DPL"><DA name="hwRev" fc="DC" bType="VisString255"/>
 <DA name="swRev" fc="DC" bType="VisString255"/></DOType>%s</DataTypeTemplates></SCL>""" % (
    "".join(f'<LDevice inst="{one}" ldName="{one}"><LN0 lnClass="LLN0" lnType="N">'
            '<SettingControl numOfSGs="2"/></LN0></LDevice>' for one in ("NORTH", "SOUTH")),
    "".join(f'<DOType id="{fc}" cdc="ASG"><DA name="f" fc="{fc}" bType="FLOAT32"/></DOType>'
            for fc in ("SP", "CF", "SG")))


class Feeders(unittest.TestCase):
    """Two A101 devices on one line, each a logical device. Both use their second group."""

    def setUp(self):
        names = ["F$SOUTH$LLN0$SP$Gain$f", "F$SOUTH$LLN0$CF$Limit$f", "F$NORTH$LLN0$SG$Str$f",
                 "F$SOUTH$LLN0$SG$Str$f", "F$SOUTH$LLN0$SP$Tmms$f"]
        site = sandbox.site("a101", {",1,40,0,10,20,20,0,": ",1,0,0,0,0,0,0,"}, ports=[port(
            41, "IEC61850SERVER", net=(0, "0.0.0.0", 2), forwarding=True, ai=2, fix=3, fix_groups=1,
            table="1,274,,1,1,277,,1,1,1,,0,1,,1,1,5,,0,1,,1,1,8,,0,1,,1", names=names, protocol=",end")])
        gateway = self.enterContext(sandbox.start({**site, FILE: FEEDERS}, serial=1))
        line = a101feeders.Line(gateway.serial[1])
        self.north, self.south = line.feeders.values()
        self.north.section = self.south.section = 1
        self.enterContext(line)
        wait_for(lambda: all(0x70 in codes for codes in line.heard.values()), "the start-up")
        self.client = mms.Client((LOCAL, 102))

    def test_words_are_fetched_and_written(self):
        self.south.coefficients = words(21, 22)
        self.assertIsNone(self.client.write("SOUTH/LLN0$SP$Gain$f", 23.0))
        self.assertEqual(self.south.coefficients, words(21, 23))
        self.south.config = words(*range(66))
        self.assertEqual(self.client.read("SOUTH/LLN0$CF$Limit"), [2])
        self.assertIsNone(self.client.write("SOUTH/LLN0$CF$Limit$f", 77.0))
        self.assertEqual(self.south.config, words(0, 1, 77, *range(3, 66)))

    def test_settings_go_to_their_own_group(self):
        client = self.client
        self.assertIsNone(client.write("SOUTH/LLN0$SP$Tmms$f", 0.5))
        self.assertEqual(self.south.settings, [words(502, 0b10, 30), words(602, 0b01, 50)])
        self.assertEqual(client.read("NORTH/LLN0$SP$SGCB$ActSG"), 2)
        self.assertAlmostEqual(client.read("NORTH/LLN0$SG$Str$f"), 6.01, 4)

        self.assertIsNone(client.write("NORTH/LLN0$SP$SGCB$EditSG", Unsigned(1)))
        self.assertIsNone(client.write("NORTH/LLN0$SE$Str$f", 7.0))
        self.assertEqual(client.write("SOUTH/LLN0$SP$SGCB$EditSG", Unsigned(2)), UNAVAILABLE)
        self.assertEqual(client.write("SOUTH/LLN0$SP$Tmms$f", 0.6), UNAVAILABLE)
        self.assertIsNone(client.write("NORTH/LLN0$SP$SGCB$CnfEdit", True))
        self.assertEqual(self.north.settings, [words(700, 0b10, 30), words(601, 0b01, 40)])


class Versions(unittest.TestCase):
    def test_each_server_shows_those_of_what_it_serves(self):
        places = {41: (1, "NORTH"), 42: (1, "SOUTH"), 43: (40, "NORTH")}  # the feeder is port 1's
        site = sandbox.site("a101", {"30,180,2,": "30,180,1,"}, ports=[port(40, "MODBUS", ai=1, net=(
            7502, LOCAL, sandbox.TCP_CLIENT), protocol="end")] + [port(
                number, "IEC61850SERVER", net=(0, "0.0.0.0", 2), forwarding=True, ai=1, table=f"{source},1,,1",
                names=[f"F${device}$LLN0$CF$Limit$f"], protocol="," * 14 + f"127.0.0.{number},end")
            for number, (source, device) in places.items()])
        files = {f"iec61850server_port{number}.cid": FEEDERS for number in places}
        gateway = self.enterContext(sandbox.start({**site, **files}, serial=1))
        self.enterContext(a101feeders.Line(gateway.serial[1]))
        servers = [mms.Client((f"127.0.0.{number}", 102)) for number in places]

        def shown():
            return [server.read(f"{device}/LLN0$DC$PhyNam") for server in servers for device in ("NORTH", "SOUTH")]
        versions, none = ["01.23", "03.07"], ["", ""]
        wait_for(lambda: shown() == [versions, none, none, versions, none, none], shown)


if __name__ == "__main__":
    sandbox.main()
