"""Controls from an IEC 61850 client to the devices of every collecting driver that takes them.

Of all that give controls it asks most of a driver: it names a point, not a control's number, and
waits for the device's word on the selection and on the execution. The cases are the stations'
`controls` (station.py). After each one the device has done that, once, and nothing else.

    controls_drivers_test.py STATION...     only these stations
"""

import sys
import time
import unittest

import mms
import sandbox
import switchyard
import wholesite
from sandbox import LOCAL, wait_for
from station import Station

# Their rows have a handler, but it refuses every control, or only hears other ports' answers.
WITHOUT_CONTROLS = {
    "BAMS", "BIANPOZHILI", "CHARGINGPILE", "CJ188", "DEMO1", "DEMO2", "DLT645", "DOORCON", "HJ212",
    "IEC61850SERVER", "LRWORKSPROTECT", "MQTTPUBSUB", "MQTTPUBSUBUAOPC", "OPCXMLDASERVER", "QZ645",
    "SL651", "SZY206", "TDS100", "UPS_EK3", "WEFPS", "XMLSW", "ZOZ305"}

BLOCKED_BY_PROCESS = 9
KINDS = [kind for kind in wholesite.all_stations() if kind.controls]


class ControlRoom(Station):
    """An IED that has a switch for each control of the others."""

    def plan(self):
        self.tcp, self.switches, points = self.net_port(), {}, []
        for kind in KINDS:
            station = self.other(kind)
            for number, digital in zip(station.controls, station.digitals or station.controls, strict=True):
                points.append(f"{station.port},{digital},0,1")
                self.switches[station.port, number] = len(points)
        count = len(points)
        self.port = self.add(sandbox.port(
            self.number(), "IEC61850SERVER", net=(0, "0.0.0.0", sandbox.TCP_SERVER), forwarding=True,
            di=count, controls=count, table=",".join(points) + f",1,{count}",
            names=list(map(switchyard.attribute, self.switches.values())),
            protocol=switchyard.items(clients=len(KINDS)) + ",end"))
        self.file(f"iec61850server_port{self.port}.cid",
                  switchyard.model([switchyard.SELECTED_ENHANCED] * max(count, 4), self.tcp))


def command(client, switch, on, second):
    """Selects, and then takes the second step. None, or the cause of the failure."""
    for step in "SBOw", second:
        order = mms.order(on)[:-1] if step == "Cancel" else mms.order(on)
        if client.write(f"BAY1CTRL/CSWI{switch}$CO$Pos${step}", order) is not None or step == "Oper":
            names, values = client.unasked()
            return values[0][4] if names[0] == "LastApplError" else None
    return None


def go_through(room, peer):
    cases = [(number, on) for number in peer.controls for on in (True, False)
             if on or number not in peer.only_on]
    client = mms.Client((LOCAL, room.tcp))

    def give(number, on, second="Oper"):
        return command(client, room.switches[peer.port, number], on, second)

    def done():
        return peer.ask("operated")

    with client.line.source:
        wait_for(lambda: peer.ask("started_up") or time.sleep(0.1), "the driver's start-up")
        # A driver refuses until the device is linked, and what is given up may still have moved.
        for place, case in enumerate(cases):
            wait_for(lambda: give(*case) is None or time.sleep(0.2),
                     lambda: f"{case} to be taken: {give(*case)}")
            wait_for(lambda: done()[-1:] == [case], lambda: f"{case}, got {done()}")
            assert set(done()) <= set(cases[:place + 1]), f"after {case}: {done()}"
        # From here on each counts. What comes late, or twice, shows in the case behind it.
        expected = done()
        failure = give(*cases[-1], "Cancel")
        assert failure is None, f"a cancellation fails with cause {failure}"
        for case in cases + cases[:1]:
            expected.append(case)
            failure = give(*case)
            assert failure is None, f"{case} fails with cause {failure}; the device has done {done()}"
            wait_for(lambda: len(done()) >= len(expected), lambda: f"{case}, got {done()}")
            assert done() == expected, f"after {case}: {done()}"
        if peer.ask("refuse"):
            assert give(*cases[1]) == BLOCKED_BY_PROCESS, "the device's refusal doesn't come back"
    return len(cases)


class Drivers(unittest.TestCase):
    def test_every_driver_that_takes_controls_has_cases(self):
        handled = {name for name, row in wholesite.driver_rows().items()
                   if ".YkYtProcess" in row or "DriverOfMember" in row}
        self.assertEqual(handled - WITHOUT_CONTROLS, wholesite.Site(KINDS).protocols())
        for kind in KINDS:
            self.assertGreater(len(kind.controls), 1, f"{kind.__name__} can't tell two apart")

    def test_each_control_moves_the_meant_output(self):
        with wholesite.Site([ControlRoom]) as site:
            cases = site.each(lambda peer: go_through(site[ControlRoom], peer), map(site.peers.get, KINDS))
        print(f"{sum(cases.values())} cases at {len(cases)} stations")


if __name__ == "__main__":
    wholesite.enter()
    tests = ["Drivers"]
    if sys.argv[1:]:
        KINDS = [kind for kind in KINDS if kind.__name__ in sys.argv[1:]]
        tests = ["Drivers.test_each_control_moves_the_meant_output"]
    unittest.main(argv=[sys.argv[0], *tests], verbosity=2, warnings="ignore")
