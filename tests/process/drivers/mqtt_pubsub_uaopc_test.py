"""MQTTPUBSUBUAOPC between two pymodbus devices and mosquitto. node-opcua and a subscriber written
from the standard read what it publishes; openssl makes its certificates and opens its payloads."""

import base64
import contextlib
import hashlib
import json
import random
import signal
import struct
import subprocess
import threading
import unittest

import broker
import configtool
import dnp3
import sandbox
import uadp
from modbusdevice import Device, Unit
from nodepeer import NodePeer
from sandbox import LOCAL, wait_for

SERIAL = b"GW7".ljust(950, b"\0")
TOPICS = ["meter_M1_feeder1_1001", "meter_M1_feeder2_1002"]
VOLTAGE, BREAKER = "IED1LD0/MMXU1$MX$PhV", "IED1LD0/XCBR1$ST$Pos"
PLAIN = ",127.0.0.1,1883,,,,20,wills/41,gone,,,0,1,,,,,,"


def start(changes=None, files=None):
    return sandbox.start(sandbox.site("mqtt_pubsub_uaopc", changes) | (files or {}),
                         parameters=SERIAL)


def openssl(words, data=b""):
    return subprocess.run(["openssl", *words.split()], input=data, check=True,
                          capture_output=True).stdout


def folder(gateway, device):
    return gateway.opt / f"app/NETFILE/provport041_device{device:03d}/port040"


def drop(gateway, device, name, content):
    """As a collecting driver does it: whole, by a rename."""
    path = folder(gateway, device) / name
    path.parent.mkdir(parents=True, exist_ok=True)
    (gateway.opt / "record").write_bytes(content)
    (gateway.opt / "record").rename(path)
    return path


def play_broker(listener, answer):
    """One of MQTT 5, the only one that can refuse a message. Of a topic and a message at QoS 1,
    `answer` makes its reason code; none, and it throws the message away."""
    def run(stream):
        with contextlib.suppress(ConnectionError):
            while True:
                first = stream.read(1)[0]
                body = stream.read(broker._length(stream.read))
                end = 2 + int.from_bytes(body[:2], "big")
                if first >> 4 == 1:
                    stream.send(bytes.fromhex("20 03 00 00 00"))
                elif first >> 4 == 3 and first & 6:
                    reason = answer(body[2:end], body[end + 2:])
                    if reason is not None:
                        stream.send(b"\x40\x03" + body[end:end + 2] + bytes([reason]))
                elif first >> 4 == 10:
                    stream.send(b"\xb0\x04" + body[:2] + b"\0\x11")
                elif first >> 4 == 12:
                    stream.send(b"\xd0\0")

    threading.Thread(target=run, args=(sandbox.Stream(listener.accept()[0]),), daemon=True).start()


class Publishing(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.judge = cls.enterClassContext(NodePeer("uadp.js"))

    def setUp(self):
        self.units = {
            1: Unit(holding={50: [230, 5]}, coils={16: [1, 0]}, registers={20: [0, 77]}),
            2: Unit(holding={50: [110, 6]}, coils={16: [0, 1]}, registers={20: [0, 88]})}
        self.device = Device(self.units, (LOCAL, 7502))
        self.addCleanup(self.device.stop)

    def subscribers(self, cloud, **more):
        return [uadp.Subscriber(cloud, self.judge, "plant/", topic, **more) for topic in TOPICS]

    def expect_points(self, one, two, volts, on):
        one.expect("t", {VOLTAGE: (0, volts), "Port40Telemeter1": (0, 77, 0.5)})
        one.expect("e", {BREAKER: (0, on), "Port40Telemeter2": (0, False)})
        two.expect("t", {"Port40Telemeter3": (0, 110), "Port40Telemeter2": (0, 88, 0.5)})
        two.expect("e", {"Port40Telemeter3": (0, 1), "Port40Telemeter4": (0, 2)})

    def test_two_devices_before_and_after_the_broker_restarts(self):
        record = random.Random(1).randbytes(9_000_000)  # more chunks than the client holds
        gateway = start()
        unused = drop(gateway, 3, "FaultRecord@0.zip", b"of a device that is gone")
        foreign = drop(gateway, 1, "Anything.txt", b"holds nothing up")
        drop(gateway, 1, "FaultRecord@1.zip", record)
        drop(gateway, 2, "nameless", b"small")
        with broker.Broker() as cloud, gateway, configtool.Tool() as tool:
            one, two = self.subscribers(cloud)
            self.expect_points(one, two, 230, True)
            self.assertEqual([(f["type"], f["properties"]) for f in one.meta["t"]["fields"]],
                             [("MeasuredValue", {"Prefix": "k", "Unit": "V"})] * 2
                             + [("CounterValue", {"Prefix": "k", "Unit": "Wh"})])
            self.assertEqual([s.meta["e"]["fields"][0]["type"] for s in (one, two)],
                             ["SPSEvent", "DPSEvent"])
            tool.expect(40, digital=[1, 0, 0, 1, 1, 1])
            self.assertTrue(one.expect_file("FaultRecord@1.zip") == record)
            self.assertEqual(two.expect_file("nameless.zip"), b"small")
            for subscriber, serial in (one, "1001"), (two, "1002"):
                table = json.loads(subscriber.expect_file("AssetInfo@"))["ProductComponentsTable"]
                self.assertEqual((table[0]["ProdCompSerialNumber"], table[4]["Protocol"]),
                                 (serial, "MODBUS"))
            wait_for(lambda: list(gateway.opt.glob("app/NETFILE/*/*/*")) == [foreign], "deletions")
            self.assertFalse(unused.parent.parent.exists())
            self.assertEqual([len(one.files()), len(two.files())], [2, 2])
            self.assertRegex(cloud.log, r"as meter_M1_feeder._100._GW7 ")
            self.assertEqual(cloud.log.count("New client connected"), 2)  # with the platform

            self.units[1].holding[50], self.units[1].coils[16] = 231, 0
            self.expect_points(one, two, 231, False)
            self.assertIn(("t", uadp.DELTA), [frame[:2] for frame in one.frames])

            cloud.stop()
            tool.expect(40, digital=[0, 0, 0, 1, 0, 0])
            self.units[1].holding[50], self.units[1].coils[16] = 232, 1
            waiting = [drop(gateway, n, "FaultRecord@2.zip", b"late %d" % n) for n in (1, 2)]
            gateway.signal(signal.SIGSTOP)  # until the platform listens again
            cloud.forget()
            cloud.start()
            gateway.signal(signal.SIGCONT)
            one, two = self.subscribers(cloud)  # they know nothing
            self.expect_points(one, two, 232, True)
            self.assertEqual([s.expect_file("FaultRecord@2.zip") for s in (one, two)],
                             [b"late 1", b"late 2"])
            wait_for(lambda: not any(path.exists() for path in waiting), "deletions")

            self.assertEqual(gateway.stop(), 0)
            cloud.wait_log("Received DISCONNECT from meter_")
            self.assertEqual(cloud.seen("wills/41"), [])

    def test_a_record_that_the_connection_took_along_is_sent_again(self):
        record = random.Random(2).randbytes(16_000_000)  # more than the sockets hold
        with broker.Broker() as cloud, start() as gateway:
            for subscriber in self.subscribers(cloud):
                subscriber.expect_file("AssetInfo@")
            # Its devices send nothing else until the broker has acknowledged these.
            wait_for(lambda: not list(gateway.opt.glob("app/NETFILE/*/*/*")), "deletions")
            cloud.process.send_signal(signal.SIGSTOP)
            path = drop(gateway, 1, "FaultRecord@1.zip", record)
            gateway.wait_log("descname = meter_M1_feeder1_1001@FaultRecord@1.zip", 2)
            cloud.stop()
            gateway.wait_log("uaopcconnlost")
            self.assertTrue(path.exists())
            gateway.signal(signal.SIGSTOP)
            cloud.forget()
            cloud.start()
            gateway.signal(signal.SIGCONT)
            self.assertTrue(self.subscribers(cloud)[0].expect_file("FaultRecord@1.zip") == record)
            wait_for(lambda: not path.exists(), "its deletion")

    def test_a_file_that_the_cloud_refuses_holds_up_no_others(self):
        with sandbox.listen(1883, LOCAL) as listener, start({"40,5,,0,2,": "40,5,,0,3,"}) as gateway:
            play_broker(listener, lambda topic, _: 0x87 if topic.endswith(b"/d/f") else 0)
            gateway.wait_log("json, which leaves again in")
            path = drop(gateway, 1, "FaultRecord@1.zip", b"record")
            gateway.wait_log("FaultRecord@1.zip, which leaves again in")
            self.assertTrue(path.exists())

    def test_events_that_the_broker_throws_away_leave_again(self):
        came = []

        def answer(topic, message):
            if topic.endswith(b"/d/e"):
                came.append((topic, message))
            return None if len(came) == 1 and topic.endswith(b"/d/e") else 0

        changes = {"40,5,,0,2,": "40,5,,0,3,", ",20,wills/41": ",2,wills/41"}
        with sandbox.listen(1883, LOCAL) as listener, start(changes):
            play_broker(listener, answer)
            wait_for(lambda: came and came.count(came[0]) == 2, "the first events once more")

    def test_trips_that_a_dead_link_took_along_arrive(self):
        """In place of the Modbus devices an outstation, whose events have their own times."""
        self.device.stop()
        modbus = "0,0,adp,1,0,3,30,0,1,2,1,,,1,feeder1,,,,,,,,,,,,,,,,device,2,,,1,feeder2" \
                 + "," * 16 + "device,end"
        changes = {"MODBUS": "DNP3.0", modbus: "0,0,1024,2,1,7,0,0,12,1,2,3,2,0,0,0,1,0,0,1,0,1,1,"
                                               "1,1,0,1,60,1,1,end"}
        trips = [(on, 1709280000000 + 250 * i) for i, on in enumerate([True, False, True, False])]
        events = b"".join(struct.pack("<HB", 0, 1 | on << 7) + struct.pack("<Q", time)[:6]
                          for on, time in trips)

        def told(subscriber):
            subscriber.poll()
            heard = [(fields[BREAKER][2], fields[BREAKER][1] // 10000 - 11644473600000)
                     for kind, _, fields in subscriber.frames if kind == "e" and BREAKER in fields]
            return [one for one in dict.fromkeys(heard) if one in trips]

        with broker.Broker() as cloud, start(changes) as gateway:
            with sandbox.listen(7502, LOCAL) as server:
                field = dnp3.Field(server.accept()[0], 7, 1024, {(60, 1): bytes.fromhex(
                    "1e 02 00 00 03" + "01 07 00" * 4 + "01 01 00 00 03 00 14 02 00 00 01"
                    + "01 07 00" * 2)})
            self.subscribers(cloud)[0].expect("e", {BREAKER: (0, False)})
            cloud.process.send_signal(signal.SIGSTOP)  # nobody says that the link is dead
            field.objects[60, 2] = bytes.fromhex("02 02 28 04 00") + events
            field.indications = b"\x02\0"
            # The first trip has left, or waits with the others behind an earlier frame.
            wait_for(lambda: "soemsg.bStatus" in gateway.log or "uaopcconnlost" in gateway.log,
                     "a trip on its way")
            cloud.stop()
            gateway.wait_log("uaopcconnlost")
            gateway.signal(signal.SIGSTOP)
            cloud.forget()
            cloud.start()
            gateway.signal(signal.SIGCONT)
            one = self.subscribers(cloud)[0]
            wait_for(lambda: told(one) == trips, lambda: f"{trips}, came {told(one)}")

    def test_behind_an_outage_devices_with_trips_go_first(self):
        """Twelve feeders of an outstation, with a breaker each. The last six trip in the outage."""
        self.device.stop()
        units = ("\r\nrtubegin,12" + ",0,1,0,0,0,0" * 12 + ",Feeder,,," * 12
                 + ",end\r\nprotocolbegin,")
        feeders = [f"meter_M1_F{n}_{n}".encode() for n in range(12)]
        ports = [sandbox.port(40, "DNP3.0", net=(7502, LOCAL, 3), di=12) + units
                 + "0,0,1024,2,1,7,0,0,12,1,2,3,2,0,0,0,1,0,0,1,0,1,1,1,1,0,1,60,1,1,end",
                 sandbox.port(41, "MQTTPUBSUBUAOPC", net=(0, LOCAL, 3), di=12, forwarding=True,
                              table="40,1,0,12") + units
                 + f"0,0,,0,3,,{LOCAL},1883,,,,20" + "," * 18 + "plant/,12,"
                 + ",".join(f"modbus,1,meter,M1,F{n},{n},0,30,15" for n in range(12)) + ",end"]
        heard, ends = {}, threading.Event()

        def answer(topic, _):
            if ends.is_set():
                raise ConnectionError
            heard[topic.split(b"/")[1]] = True
            return 0

        with sandbox.listen(1883, LOCAL) as listener, sandbox.listen(7502, LOCAL) as server, \
                sandbox.start({"config.ini": sandbox.config(*ports).encode()},
                              parameters=SERIAL) as gateway:
            field = dnp3.Field(server.accept()[0], 7, 1024, {
                (60, 1): bytes.fromhex("01 02 00 00 0b") + b"\x81" * 12})
            play_broker(listener, answer)
            wait_for(lambda: len(heard) == 12, lambda: f"all feeders, came {list(heard)}")
            ends.set()
            gateway.wait_log("uaopcconnlost")
            trips = b"".join(struct.pack("<HB", n, 1) + struct.pack("<Q", 1709280000000)[:6]
                             for n in range(6, 12))
            for events in bytes.fromhex("02 02 28 06 00") + trips, b"":  # asked again, it has them
                field.objects[60, 2], field.indications = events, b"\x02\0"
                wait_for(lambda: (60, 2) not in field.objects, "a poll of the events")
            heard.clear()
            ends.clear()
            play_broker(listener, answer)
            wait_for(lambda: len(heard) >= 8, lambda: f"eight feeders, came {list(heard)}")
            self.assertLessEqual(set(feeders[6:]), set(list(heard)[:8]))

    def test_a_late_broker_and_devices_that_die(self):
        changes = {"adp,1,0,3,30": "adp,1,0,1,5", "40,5,,0,2,": "40,5,,0,3,"}  # and MQTT 5
        with broker.Broker(started=False) as cloud, start(changes) as gateway:
            gateway.wait_console("Connect failed")
            gateway.signal(signal.SIGSTOP)
            cloud.start()
            gateway.signal(signal.SIGCONT)
            one, two = self.subscribers(cloud)
            self.expect_points(one, two, 230, True)
            self.device.stop()
            one.expect("t", {VOLTAGE: (1, 230), "Port40Telemeter1": (1, 77, 0.5)})
            two.expect("e", {"Port40Telemeter4": (1, 2)})

    def test_a_device_does_not_wait_for_a_dead_one_of_its_source_port(self):
        second = self.units.pop(2)
        with broker.Broker() as cloud, start() as gateway:
            one, two = self.subscribers(cloud)
            one.expect("t", {VOLTAGE: (0, 230)})
            self.assertNotIn("idevidx = 2, begin", gateway.log)
            self.units[2] = second
            two.expect("t", {"Port40Telemeter3": (0, 110)})

    def test_tls_with_a_bundle_or_a_key_and_its_password(self):
        made = broker.Certificates("localhost", keypass="of-the-key")
        bundle = f"pkcs12 -export -in {made.cert} -inkey {made.key} -passin pass:of-the-key " \
                 f"-certfile {made.ca} -passout pass:pin4711"
        files = {f"mqttopcpubsub/{name}": content for name, content in {
            "ca.crt": made.ca.read_bytes(), "gw.crt": made.cert.read_bytes(),
            "own.key": made.key.read_bytes(), "own.txt": b"of-the-key\n", "gw.pin": b"pin4711",
            "gw.p12": openssl(bundle), "old.p12": openssl(bundle + " -legacy")}.items()}

        def line(host, items):
            return {PLAIN: f",,,ssl://{host}:8883,,,20,,,,,0,1,{items},"}
        for items in ("gw.p12,ca.crt,,gw.pin,HIGH", "old.p12,ca.crt,,gw.pin,",
                      "gw.crt,ca.crt,own.key,own.txt,"):
            with self.subTest(items), broker.Broker(tls=made, client_certificates=True) as cloud, \
                    start(line("localhost", items), files) as gateway:
                self.subscribers(cloud)[0].expect("t", {VOLTAGE: (0, 230)})
                key, = gateway.opt.glob("*.key")
                self.assertEqual(key.stat().st_mode & 0o777, 0o600)
                self.assertIn("ENCRYPTED", key.read_text())
                self.assertNotRegex(gateway.log + gateway.console, "pin4711|of-the-key")
        with broker.Broker(tls=made) as cloud, \
                start(line("127.0.0.1", "gw.p12,ca.crt,,gw.pin,"), files) as gateway:
            gateway.wait_console("Connect failed")  # the certificate has another name
            self.assertNotIn("meter_", cloud.log)

    def test_payloads_are_encrypted_or_stay_at_home(self):
        key = hashlib.sha1(hashlib.sha1(b"secret").digest()).hexdigest()[:32]
        with broker.Broker() as cloud, start({",0,,,plant/": ",1,secret,,plant/"}):
            one, _ = self.subscribers(cloud, decrypt=lambda payload: openssl(
                f"enc -d -aes-128-ecb -K {key}", base64.b64decode(payload, validate=True)))
            one.expect("t", {VOLTAGE: (0, 230)})
        with broker.Broker() as cloud, start({",0,,,plant/": ",3,missing.pem,,plant/"}) as gateway:
            gateway.wait_log("PubSub MQTT: Publish failed", 12)
            self.assertNotIn("Received PUBLISH", cloud.log)
            self.assertEqual(len(list(folder(gateway, 1).glob("AssetInfo@*"))), 1)

    def test_a_client_that_cannot_be_made_is_tried_again(self):
        with start({",127.0.0.1,1883,,": ",,,unknown://broker,"}) as gateway:
            gateway.wait_log("deviceidx = 1]: Failed to create client", 2)

    def test_a_stop_while_the_workers_wait_for_their_source(self):
        self.units.clear()  # they are waited for as long as a slow machine takes
        with start({",,3,0.03,": ",,60,0.03,"}) as gateway:
            gateway.wait_running()
            self.assertEqual(gateway.stop(), 0)
            self.assertEqual(gateway.log.count("mqttpubsubuaopcrunning = 0"), 2)


if __name__ == "__main__":
    sandbox.main()
