"""The sample site's OPC UA client, with node-opcua as its server."""

import signal
import struct
import subprocess
import unittest

import configtool
import opcua
import sandbox
from configtool import CANCEL, OFF, ON, SELECT
from sandbox import LOCAL, wait_for

BREAKER, PUMP, FAN = "ns=1;s=Feeder.Breaker", "ns=1;i=2001", "ns=1;s=风机"
VOLTAGE, SPEED = "ns=1;s=Feeder.Voltage", "ns=1;i=2002"
VARIABLES = {BREAKER: "Boolean", PUMP: "Boolean", FAN: "Boolean", VOLTAGE: "Float", SPEED: "Float"}
ACTIVATED = "A session with the server is activated"
SAMPLE = "1,plant,127.0.0.1,4850,0,0,urn:velox:site,,,,,,,0,0,"
OUTPUT = 0x0316


def master(kind, address, value):
    """A Modbus master writes a coil (0) or a register (4). False when it is refused."""
    return subprocess.run(["mbpoll", "-0", "-1", "-o", "10", "-p", "1502", "-t", str(kind), "-r",
                           str(address), LOCAL, str(value)], capture_output=True).returncode == 0


class Writing(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.plant = opcua.Identity("urn:plant")
        cls.own = opcua.Identity("urn:velox:site", 3072)
        cls.serve()
        cls.addClassCleanup(lambda: cls.server.stop())

    @classmethod
    def serve(cls):
        cls.server = opcua.peer()
        cls.server.ask("serve", port=4850, variables=VARIABLES, identity=cls.plant.files,
                       logins={"gateway": "s3cret"})

    def setUp(self):
        wait_for(lambda: self.server.ask("sessions") == [], "the end of the last test's sessions")
        self.server.events.clear()

    def written(self, *writes):
        """Exactly these have come since the last call."""
        wait_for(lambda: len(self.server.events) >= len(writes),
                 lambda: f"{writes}, got {self.server.events}")
        self.assertEqual(self.server.events, [[n, VARIABLES[n], value] for n, value in writes])
        self.server.events.clear()

    def connected(self, gateway, tool):
        gateway.wait_log("front end A sends")
        wait_for(lambda: tool.control(40, 1, ON, SELECT), "a selection that is taken")
        self.assertTrue(tool.control(40, 1, ON, CANCEL))

    def test_commands_of_a_master_and_of_the_tool_reach_their_nodes(self):
        with sandbox.start(sandbox.site("uaopcclient")) as gateway, configtool.Tool() as tool:
            self.connected(gateway, tool)
            for kind, address, value in [(0, 0, 1), (0, 1, 0), (0, 2, 1), (4, 200, 1234), (4, 201, 65531)]:
                self.assertTrue(master(kind, address, value))
            self.written((BREAKER, True), (PUMP, False), (FAN, True), (VOLTAGE, 1234), (SPEED, -5))

            self.assertTrue(tool.control(40, 2, ON, SELECT))
            tool.send_control(40, 2, ON)
            tool.send_control(40, 1, OFF)
            tool.set_point(40, 2, float("nan"))
            tool.set_point(40, 2, 12.5)
            tool.send(40, OUTPUT, struct.pack(">HB", 3, 2))
            self.written((PUMP, True), (BREAKER, False), (SPEED, 12.5), (FAN, False))
        wait_for(lambda: self.server.ask("sessions") == [], "the goodbye", seconds=30)

    def test_a_refused_write_is_logged_and_an_unknown_number_refused(self):
        site = sandbox.site("uaopcclient", {"Numeric,2001": "Numeric,9999", "风机,3": "风机,7"})
        with sandbox.start(site) as gateway, configtool.Tool() as tool:
            self.connected(gateway, tool)
            self.assertFalse(tool.control(40, 3, ON))
            gateway.wait_console("MakeUAOpcClientYkYtCommand: ykpoint = 3 unconfiged")
            tool.send_control(40, 2, ON)
            gateway.wait_log("control 2 failed: BadNodeIdUnknown")
            tool.send_control(40, 1, ON)
            self.written((BREAKER, True))
            self.assertEqual(gateway.console.count(ACTIVATED), 1)

    def test_nothing_waits_for_a_server_that_is_gone(self):
        with sandbox.start(sandbox.site("uaopcclient")) as gateway, configtool.Tool() as tool:
            self.connected(gateway, tool)
            self.server.process.send_signal(signal.SIGSTOP)
            tool.send_control(40, 1, ON)
            tool.send_control(40, 2, ON)
            self.assertTrue(tool.control(40, 1, ON, CANCEL))  # the main loop turns meanwhile
            self.assertNotIn("the connection has ended", gateway.log)
            gateway.wait_log("control 2 failed: the connection has ended")
            self.server.stop()
            gateway.wait_log("Not connected. Retrying to connect in 1 second")
            self.assertFalse(tool.control(40, 1, ON))
            self.assertFalse(master(4, 200, 1))
            self.serve()
            self.connected(gateway, tool)
            tool.send_control(40, 3, ON)
            self.written((FAN, True))

    def secured(self, *devices):
        """Device n of (mode, policy, trusted, user, password) has set point n."""
        line = ",".join(f"d{n},127.0.0.1,4850,{mode},{policy},urn:velox:site,own.der,own.key,,{trusted},"
                        f"{user},{password},0,0,"
                        for n, (mode, policy, trusted, user, password) in enumerate(devices, 1))
        site = sandbox.site("uaopcclient", {SAMPLE: f"{len(devices)},{line}"})
        site.update({f"inf/d{n}.inf": f"1,YS,1,String,Feeder.Voltage,{n}" for n in range(1, 10)})
        return {**site, "uaopcclient/own.der": self.own.certificate, "uaopcclient/own.key": self.own.key,
                "uaopcclient/plant.der": self.plant.certificate,
                "uaopcclient/other.der": opcua.Identity("urn:plant").certificate}

    def test_modes_policies_and_logins(self):
        login = ("gateway", "s3cret")
        cases = [((0, 3, "", *login), [None, "None", "None"]),
                 ((1, 3, "", *login), ["gateway", "None", "None"]),
                 ((3, 0, "", "", ""), [None, "None", "None"]),
                 ((2, 3, "plant.der", *login), ["gateway", "Sign", "Basic256Sha256"]),
                 ((3, 3, "plant.der", *login), ["gateway", "SignAndEncrypt", "Basic256Sha256"]),
                 ((3, 2, "plant.der", "", ""), [None, "SignAndEncrypt", "Basic256"]),
                 ((3, 4, "plant.der", *login), ["gateway", "SignAndEncrypt", "Aes128_Sha256_RsaOaep"])]
        with sandbox.start(self.secured(*(c[0] for c in cases))) as gateway, configtool.Tool() as tool:
            gateway.wait_console("stateCallback12", len(cases))
            gateway.wait_log("front end A sends")
            self.assertCountEqual(self.server.ask("sessions"), [c[1] for c in cases])
            wait_for(lambda: min(self.server.ask("tokens")) >= 2, "a new token on each channel")
            for n in range(1, len(cases) + 1):
                tool.set_point(40, n, n)
                self.written((VOLTAGE, n))
            self.assertEqual(gateway.console.count(ACTIVATED), len(cases))
            self.assertNotIn("s3cret", gateway.console + gateway.log)

    def test_strangers_and_wrong_logins_get_no_session(self):
        site = self.secured((3, 3, "other.der", "", ""), (2, 3, "", "", ""), (3, 9, "plant.der", "", ""),
                            (1, 0, "", "gateway", "wrong"))
        with sandbox.start(site) as gateway:
            gateway.wait_log("4850: BadCertificateUntrusted", 2)
            gateway.wait_log("4850: BadSecurityPolicyRejected")
            gateway.wait_log("4850: BadUserAccessDenied")
            self.assertNotIn(ACTIVATED, gateway.console)


if __name__ == "__main__":
    sandbox.main()
