"""The sample site's OPC UA servers, with node-opcua as their client."""

import socket
import struct
import threading
import unittest

import configtool
import modbusdevice
import opcua
import sandbox
from nodepeer import PeerError
from sandbox import LOCAL, wait_for

OPEN, GUARDED = f"opc.tcp://{LOCAL}:4840", f"opc.tcp://{LOCAL}:4841"
LOGIN = {"user": "operator", "password": "sample"}
ANALOGS = [f"ns=1;s=041_040a{n:04}" for n in range(1, 5)]
DIGITAL, COUNTER = "ns=1;s=041_040d0002", "ns=1;s=041_040p0001"


class Tap:
    """Passes a TCP port on to another and keeps what the callers have sent."""

    def __init__(self, port, to):
        self.listener, self.to, self.sent = sandbox.listen(port, LOCAL), to, b""
        self.listener.settimeout(None)
        threading.Thread(target=self.accept, daemon=True).start()

    def accept(self):
        while True:
            caller = self.listener.accept()[0]
            server = socket.create_connection((LOCAL, self.to))
            for way in ((caller, server, True), (server, caller, False)):
                threading.Thread(target=self.carry, args=way, daemon=True).start()

    def carry(self, source, sink, keep):
        try:
            while data := source.recv(65536):
                self.sent += data if keep else b""
                sink.sendall(data)
            sink.shutdown(socket.SHUT_WR)
        except OSError:
            pass


class Serving(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.client = cls.enterClassContext(opcua.peer())

    def setUp(self):
        self.client.events.clear()

    def start(self, site):
        gateway = self.enterContext(sandbox.start(site))
        self.addCleanup(self.client.ask, "disconnect")
        return gateway

    def device(self):
        unit = modbusdevice.Unit(registers={0: [230, 50, 0xFFFB, 0]}, coils={16: [0, 1]})
        self.addCleanup(modbusdevice.Device({1: unit}, (LOCAL, 7502)).stop)
        return unit

    def values(self, *nodes, **more):
        return [one["value"] if one["status"] == "Good" else one["status"]
                for one in self.client.ask("read", nodes=nodes, **more)]

    def changes(self, index):
        return [e[1] for e in self.client.events if isinstance(e, list) and e[0] == index]

    def test_a_client_finds_and_reads_the_points(self):
        self.device()
        self.start(sandbox.site("uaopcserver", {"2,0,4840,": "2,0,5000,"}))
        ask = self.client.ask
        ask("connect", url=OPEN)
        self.assertEqual(ask("endpoints"), [["None", "None", ["Anonymous"]]])
        self.assertEqual(ask("servers"), ["urn:velox:server"])
        objects = ask("browse", node="i=85")
        self.assertEqual(set(objects), {"Server", "1:ZovIvar", "1:AiData", "1:DiData", "1:PiData"})
        self.assertEqual(ask("browse", node=objects["1:AiData"], most=3),
                         {f"1:Port40Telemeter{n + 1}": node for n, node in enumerate(ANALOGS)})
        self.assertEqual(self.values(*ask("browse", node=objects["1:ZovIvar"]).values()),
                         ["Lakeside Relay Works Ltd.", "QM7310C", True])
        for start, way, node in [
                ("i=84", "/Objects/1:DiData/1:Port40RemoteSignaling2", DIGITAL),
                ("i=85", "/1:PiData/1:Port40Cumulant1", COUNTER),
                ("i=86", "/ObjectTypes/BaseObjectType/1:DeviceType/1:ZovIvarType", "ns=1;i=1001"),
                ("i=85", "/1:FixData", "BadNoMatch")]:
            self.assertEqual(ask("translate", start=start, way=way), node)
        self.assertIn("SoeEventType", ask("browse", node="i=2041"))

        wait_for(lambda: self.values(*ANALOGS, DIGITAL) == [230, 50, -5, 0, True], "the values")
        self.assertEqual([one["type"] for one in ask("read", nodes=[ANALOGS[0], DIGITAL, COUNTER])],
                         ["Float", "Boolean", "Float"])
        self.assertEqual(self.values(ANALOGS[0], DIGITAL, attribute="DataType"),
                         ["ns=0;i=10", "ns=0;i=1"])
        self.assertEqual(self.values(COUNTER, attribute="Description"),
                         [{"locale": "en-US", "text": "Port40Cumulant1"}])
        namespaces, state, status, nothing = self.values("i=2255", "i=2259", "i=2256", "ns=1;s=x")
        self.assertEqual(namespaces, ["http://opcfoundation.org/UA/", "urn:velox:server"])
        self.assertEqual((state, status["state"], status["buildInfo"]["productName"], nothing),
                         (0, "Running", "velox", "BadNodeIdUnknown"))

    def test_each_change_comes_once_and_again_after_a_restart(self):
        unit = self.device()
        gateway = self.start(sandbox.site("uaopcserver"))
        self.client.ask("connect", url=OPEN)
        wait_for(lambda: self.values(ANALOGS[0], DIGITAL) == [230, True], "the values")
        self.client.ask("subscribe", nodes=[ANALOGS[0], DIGITAL])
        for before, value in [(230, 231), (231, 229), (229, 231)]:
            wait_for(lambda: self.changes(0)[-1:] == [before], f"the change to {before}")
            unit.registers[0] = value
        unit.coils[17] = 0
        wait_for(lambda: len(self.changes(0)) >= 4 and len(self.changes(1)) >= 2, "the changes")
        quiet = self.client.events.count("keepalive")
        wait_for(lambda: self.client.events.count("keepalive") > quiet, "a keep-alive")
        self.assertEqual((self.changes(0), self.changes(1)), ([230, 231, 229, 231], [True, False]))

        self.assertEqual(gateway.stop(), 0)
        unit.registers[0] = 7
        gateway.start()
        wait_for(lambda: self.changes(0)[-1] == 7, "a change after the restart")

    def test_writes_change_the_image_where_they_are_allowed(self):
        gateway = self.start(sandbox.site("uaopcserver"))  # no device overwrites them
        write = lambda node, kind, value: self.client.ask("write", node=node, type=kind, value=value)
        self.client.ask("connect", url=OPEN)
        self.assertEqual(write(ANALOGS[3], "Float", 1), "BadWriteNotSupported")
        self.client.ask("connect", url=GUARDED, **LOGIN)
        for node, kind, value, status in [
                (ANALOGS[0], "Float", 12.5, "Good"), (ANALOGS[1], "Double", -3.25, "Good"),
                (DIGITAL, "Boolean", True, "Good"), (COUNTER, "Float", 900, "Good"),
                (ANALOGS[0], "Int32", 1, "BadTypeMismatch"), (DIGITAL, "Float", 0, "BadTypeMismatch"),
                (ANALOGS[0], "String", "1", "BadTypeMismatch"),
                (ANALOGS[0], "Float", "NaN", "BadOutOfRange"), ("i=2259", "Int32", 1, "BadNotWritable")]:
            self.assertEqual(write(node, kind, value), status, (node, kind))
        self.assertEqual(self.values(*ANALOGS, DIGITAL, COUNTER), [12.5, -3.25, *["UncertainLastUsableValue"] * 2, True, 900])
        with configtool.Tool() as tool:
            self.assertEqual(tool.values(40, "analog"), [12.5, -3.25, None, None])
        self.assertEqual(gateway.console.count("Server started. Waiting for announce of LDS"), 1)

    def test_the_log_names_a_tcp_port_that_another_one_has(self):
        site = sandbox.site("uaopcserver", {"4,4841,": "4,4840,"})  # another program, or a server
        with sandbox.listen(4840, LOCAL), sandbox.start(site) as gateway:
            for remedy in "free it, and restart", "the gateway's first one takes it":
                gateway.wait_log(f"port 41: its OPC UA server can't have TCP port 4840: {remedy}")

    def test_logins(self):
        gateway = self.start(sandbox.site("uaopcserver"))
        for login, refusal in [({}, "ANONYMOUS"),
                               ({"user": "operator", "password": "sampl"}, "BadUserAccessDenied"),
                               ({"user": "nobody", "password": "sample"}, "BadUserAccessDenied")]:
            with self.assertRaisesRegex(PeerError, refusal):
                self.client.ask("connect", url=GUARDED, **login)
        self.client.ask("connect", url=GUARDED, **LOGIN)
        self.assertEqual(self.client.ask("servers"), ["urn:lrworks.server.application"])
        self.assertNotIn("sample", gateway.console + gateway.log)

    def test_secured_modes_with_long_messages_and_new_tokens(self):
        own, scada = opcua.Identity("urn:lrworks.server.application"), opcua.Identity("urn:scada", 3072)
        site = sandbox.site("uaopcserver", {"1,,,operator": "1,cert.der,key.der,operator"})
        gateway = self.start({**site, "uaopcserver/cert.der": own.certificate,
                              "uaopcserver/key.der": own.key})
        gateway.wait_console(f"certificate.length = {len(own.certificate)}\n")
        gateway.wait_console("Server started.")
        tap = Tap(4842, 4841)
        for mode, readable in [("None", True), ("Sign", True), ("SignAndEncrypt", False)]:
            with self.subTest(mode):
                tap.sent = b""
                how = {"url": f"opc.tcp://{LOCAL}:4842", "mode": mode, "identity": scada.files}
                with self.assertRaisesRegex(PeerError, "BadUserAccessDenied"):
                    self.client.ask("connect", **how, user="operator", password="other")
                self.client.ask("connect", **how, **LOGIN, options={"tokenRenewalInterval": 500})
                self.client.events.clear()
                wait_for(lambda: self.client.events.count("renewed") >= 2, "two new tokens")
                self.assertEqual(self.client.ask("write", node=COUNTER, type="Float", value=5), "Good")
                self.assertEqual(self.values(*[COUNTER] * 6000), [5] * 6000)  # chunks both ways
                self.assertNotIn("lost", self.client.events)
                self.assertNotIn(b"sample", tap.sent)
                self.assertEqual(b"041_040p0001" in tap.sent, readable)
        self.assertEqual(self.client.ask("endpoints"),
                         [["None", "None", ["UserName"]], ["Sign", "Basic256Sha256", ["UserName"]],
                          ["SignAndEncrypt", "Basic256Sha256", ["UserName"]]])

    def test_a_caller_that_does_not_read_holds_up_nobody_and_loses_nothing(self):
        def frame(kind, layout, *items):
            content = struct.pack("<" + layout, *items)
            return kind + struct.pack("<I", 8 + len(content)) + content

        def next_frame():
            head = slow.recv(8, socket.MSG_WAITALL)
            return head + slow.recv(struct.unpack("<4xI", head)[0] - 8, socket.MSG_WAITALL)

        self.start(sandbox.site("uaopcserver"))
        slow = self.enterContext(sandbox.connect((LOCAL, 4840)).source)
        none, url = b"http://opcfoundation.org/UA/SecurityPolicy#None", b"opc.tcp://" + b"x" * 3000
        slow.sendall(frame(b"HELF", f"6I{len(url)}s", 0, 65535, 65535, 0, 0, len(url), url) +
                     frame(b"OPNF", "II47s8xIIHH29x5I", 0, 47, none, 1, 1, 1, 446, 0, 0, 1, 0, 0))
        next_frame()
        channel = struct.unpack_from("<I", next_frame(), 8)[0]
        # GetEndpoints: each answer holds the address twice, so they are 18 MB.
        requests = b"".join(frame(b"MSGF", "4IHH41x", channel, 1, n, n, 1, 428) for n in range(2, 3002))
        threading.Thread(target=slow.sendall, args=[requests], daemon=True).start()
        self.client.ask("connect", url=OPEN)
        self.assertEqual(self.values("i=2259"), [0])
        self.assertEqual([struct.unpack_from("<IHH", next_frame(), 20) for _ in range(3000)],
                         [(n, 1, 431) for n in range(2, 3002)])

    def test_a_server_that_cannot_start_leaves_the_others_alone(self):
        for change, text in [
                ({"4,4841,": "3,4840,"}, "Could not start the server. StatusCode BadInvalidArgument"),
                ({"1,,,operator": "1,no.der,no.key,operator"}, "are not a certificate")]:
            with self.subTest(text), sandbox.start(sandbox.site("uaopcserver", change)) as gateway:
                gateway.wait_console(text)
                line = sandbox.connect((LOCAL, 4840))
                line.send(b"GET / HTTP/1.1\r\n")
                self.assertEqual(line.read(12), b"ERRF\x10\0\0\0\0\0\x7e\x80")
                line.close()


if __name__ == "__main__":
    sandbox.main()
