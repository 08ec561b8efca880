"""MQTTPUBSUB between a pymodbus device and mosquitto. openssl judges the payloads' ciphers, and
OpenSSH takes the day log."""

import base64
import hashlib
import json
import pathlib
import re
import struct
import subprocess
import tempfile
import unittest

import broker
import sandbox
import sftpserver
from modbusdevice import Device, Unit
from sandbox import GATEWAY, LOCAL, PEERS, wait_for

SERIAL = b"GW-7".ljust(950, b"\0")
UP, DOWN, ZVQ = "/sys/GW7/up", "/GW7/down", "Topic/city/zvq/0001/system"


def cloud_port(number, *devices, **items):
    """One more port for the sample's points: all of one device's, or Ua and Breaker of the first one
    of two. Items by their number, as i29=1."""
    values = {5: 2, 7: LOCAL, 32: len(devices)} | {int(name[1:]): value for name, value in items.items()}
    line = [values.get(i, "") for i in range(1, 33)]
    for device in devices:
        line += (device.split(",") + [""] * 14)[:14]
    units = "1,2,2,1,0,0,0,101,,," if len(devices) == 1 else "2,1,1,0,0,0,0,1,1,1,0,0,0,101,,,,102,,,"
    return (sandbox.port(number, "MQTTPUBSUB", net=(0, LOCAL, 3), forwarding=True, ai=2, di=2, pi=1,
                         controls=2, table="40,1,,2,40,1,0,2,1,2,40,1,,1",
                         names=["电压", "Ia", "Breaker", "Pump", "Energy"])
            + f"\r\nrtubegin,{units},end\r\nprotocolbegin,"
            + ",".join(map(str, line)) + ",end")


def start(changes=None, ports=()):
    return sandbox.start(sandbox.site("mqtt_pubsub", changes, ports=ports), parameters=SERIAL)


def openssl(words, data=b""):
    return subprocess.run(["openssl", *words.split()], input=data, check=True,
                          capture_output=True).stdout


class Cloud(unittest.TestCase):
    def setUp(self):
        self.unit = Unit(holding={50: [230, 5]}, coils={16: [1, 0]}, registers={20: [0, 77]})
        self.device = Device({1: self.unit}, (LOCAL, 7502))
        self.addCleanup(self.device.stop)

    def write(self, cloud, name, value):
        cloud.publish(DOWN, {"cmdId": 87, "devId": 7, "varId": name, "writeValue": value})
        return cloud.expect(UP, lambda m: m.json["cmdId"] == 88).json["msg"]

    def test_each_flavour_publishes_the_devices_value(self):
        def item(name, value):
            return lambda doc: doc[name][0][value]
        flavours = [  # the device, its topic, where the value stands
            ("qrlm_v2,1,factory/all", "factory/all", item("items", "v")),
            ("nq_halden,1,,,,,,key,sn", "/edge/key/sn/rtg", lambda d: d["devs"][0]["d"][0]["v"]),
            ("tpwk,1,,,,,,w,m,1", "data/up/m/MQwm1/dataUpload",
             lambda d: d["data"]["gsscbzdata"][0]["value"]),
            ("mora,1,mora", "mora", lambda d: {i["id"]: i["val"] for i in d["items"]}["电压"]),
            ("sorvan,1", "/dtu/GW-7/data", lambda d: d["value"]["0"]),
            ("bianpozhili,1,slope", "slope/GW-7", item(slice(None), "sdata")),
            ("dovcommon,1,common", "common/GW-7", item(slice(None), "sdata")),
            ("vandor,1,vandor", "vandor", item("data", "value")),
            ("snap7_birchby,1,birchby", "birchby", item("data", "value")),
            ("snap7_jvd,2,jvd,,jvd/set", "jvd", item("data", "value")),
        ]
        devices = [device for device, _, _ in flavours] + ["smzzj,1,gate", "pelimar,1,raw"]
        flavours += [(None, UP, lambda d: d.get("Ua")),
                     (None, ZVQ + "/MonitorData", lambda d: float(d["Data"][1]["value"]))]
        with broker.Broker() as cloud, start(
                ports=[cloud_port(50 + n, device) for n, device in enumerate(devices)]):
            for _, topic, value in flavours:
                cloud.expect(topic, lambda m: value(m.json) == 230)
            cloud.expect("gate/GW-7", lambda m: m.json[0]["messageType"] == "R001")

            cloud.wait_subscribed("jvd/set")
            cloud.publish("jvd/set", [{"name": "电压", "value": 219}])
            self.assertEqual(cloud.expect("jvd/set/ret").json,
                             [{"dev": "GW-7", "name": "电压", "flag": 1}])
            for _, topic, value in flavours:
                cloud.expect(topic, lambda m: value(m.json) == 219)
            self.assertNotIn("GID_server", cloud.log)

    def test_commands_reach_the_device_and_retained_ones_dont(self):
        with broker.Broker() as cloud:
            cloud.publish(DOWN, {"cmdId": 87, "devId": 7, "varId": "Pump", "writeValue": 1}, True)
            cloud.publish(ZVQ + "/Reboot", '"True"', True)
            with start() as gateway:
                gateway.wait_log("the retained message on", 2)
                cloud.expect(UP, lambda m: m.json.get("Breaker") == 1 and m.json["Energy"] == 77)
                self.assertEqual(self.write(cloud, "Breaker", "off"), "failed")
                self.assertEqual(self.write(cloud, "Ua", 225), "success")
                wait_for(lambda: self.unit.holding[50] == 225, "the set point")
                self.assertEqual([self.unit.coils[16], self.unit.coils[17]], [1, 0])
                self.assertEqual(self.write(cloud, "Breaker", 0), "success")
                wait_for(lambda: not self.unit.coils[16], "the open breaker")

                cloud.publish(ZVQ + "/WriteData", {"Data": [{"name": "Feeder_Pump", "value": "1"},
                                                            {"name": "Feeder_Ua", "value": 231}]})
                wait_for(lambda: self.unit.coils[17] and self.unit.holding[50] == 231, "both")
                self.assertFalse(self.unit.coils[16])

                self.device.stop()
                wait_for(lambda: self.write(cloud, "Breaker", 1) == "failed", "a refusal")
                gateway.wait_log("the device's line is closed")

    def test_a_broker_that_comes_late_and_restarts(self):
        stored = {",60,0,0,,,1,rvlp": ",60,1,0,,,1,rvlp"}
        with broker.Broker(started=False) as cloud, start(stored) as gateway:
            kept = wait_for(lambda: list(gateway.opt.glob("zvq_offlinedata/41/[0-9]*")), "a file")
            self.assertTrue(kept[0].read_text().startswith(UP + '\n{"cmdId":103,'))
            for begin in (cloud.start, cloud.restart):
                begin()
                cloud.wait_subscribed(DOWN)
                cloud.forget()
                cloud.expect(UP, lambda m: m.json.get("Ua") == 230)
                self.assertEqual(self.write(cloud, "Pump", 1), "success")
            gateway.process.kill()
            gateway.wait_exit()
            self.assertEqual(cloud.expect("wills/41").text, "gone")

    def test_a_topic_that_the_broker_refuses_silences_no_others(self):
        """mosquitto ends the connection for each of its documents."""
        port = cloud_port(50, "dovcommon,1,common,,5,600", "qrlm_v2,1,factory/warning", i5=3)
        with broker.Broker(forbidden=["common/#"]) as cloud, start(ports=[port]):
            def change(value):
                self.unit.holding[50], self.unit.holding[51] = value, value + 100
                cloud.expect("factory/warning", lambda m: m.json["items"][0]["v"] == value + 100)

            value = 0
            while cloud.log.count("Denied PUBLISH") < 5:
                value += 1
                change(value)
            self.assertEqual(cloud.seen("common/GW-7"), [])
            cloud.forbid()
            cloud.expect("common/GW-7")
            for value in 300, 301:
                change(value)
                cloud.expect("common/GW-7", lambda m: m.json[0]["sdata"] == value)

    def test_an_outage_has_one_line_in_the_log(self):
        with broker.Broker(started=False) as cloud, \
                start(ports=[cloud_port(50, "mora,1,mora,,,0.05")]) as gateway:
            def told():
                return len(re.findall("commid=(?:49|50) .*(?:connLost|Connect failed|Disconnected)", gateway.log))

            def outage():  # of many documents
                calls = gateway.console.count("commid=49 Connect failed")
                gateway.wait_console("commid=49 Connect failed", calls + 2)

            outage()
            self.assertEqual(told(), 1)
            cloud.start()
            gateway.wait_log("commid=50 connected")
            cloud.expect("mora")
            cloud.stop()
            gateway.wait_log("commid=49  connLost")
            outage()
            self.assertEqual(told(), 2)

    def test_a_broker_s_name_that_nobody_knows_stands_in_the_log_once(self):
        with start(ports=[cloud_port(50, "mora,1,mora", i7="broker.invalid")]) as gateway:
            gateway.wait_console("commid=49 Connect failed, rc no such host", 3)
            gateway.wait_log("commid=50 Connect failed, rc no such host")
            self.assertEqual(gateway.log.count("no such host"), 1)

    def test_the_log_names_ports_that_obey_together(self):
        with broker.Broker() as cloud, start(ports=[cloud_port(50, "rvlp,2,,,7")]) as gateway:
            gateway.wait_log("ports 41 and 50 both obey commands for device 7 on /GW7/down (1 such)")
            cloud.expect(UP, lambda m: m.json.get("Ua") == 230)  # a start that is cut off is no end

    def test_a_command_that_another_rvlp_port_obeys_is_not_called_refused(self):
        with broker.Broker() as cloud, start(ports=[cloud_port(50, "rvlp,2,,,8")]) as gateway:
            cloud.wait_subscribed(DOWN, 2)
            cloud.expect(UP, lambda m: m.json.get("Ua") == 230)  # the pump's line is open
            for device in 8, 9:  # nobody is the second one
                cloud.publish(DOWN, {"cmdId": 87, "devId": device, "varId": "Pump", "writeValue": 1})
            for port in 41, 50:
                gateway.wait_log(f'port {port}: the cloud\'s command for "Pump" is refused: '
                                 'no device has the id "9"')
            self.assertNotIn('the id "8"', gateway.log)
            wait_for(lambda: self.unit.coils[17], "the pump")

    def test_the_unit_in_reserve_leaves_the_broker_to_its_twin(self):
        pair = {sandbox.front_end(): sandbox.front_end(i8=GATEWAY, i10=PEERS[1], i15=1)}
        with broker.Broker() as cloud, start(pair) as gateway:
            cloud.expect(UP, lambda m: m.json.get("Ua") == 230)
            cloud.restart()
            gateway.wait_log("commid=40  connLost")
            cloud.expect(UP, lambda m: m.json.get("Ua") == 230)
            twin = sandbox.datagrams(9000, PEERS[1])
            sends = struct.pack("<32s64sBHIIIQ", b"", b"FENDB", 1, 1, 0, 0, 0x30024, 0)

            def left():
                twin.sendto(sends, (GATEWAY, 8124))
                return "commid=41 leaves the broker to the other unit" in gateway.log
            wait_for(left, "the end of the connection")
            cloud.stop()  # and the twin falls silent
            gateway.wait_log("commid=41 Connect failed")
            cloud.start()
            cloud.expect(UP, lambda m: m.json.get("Ua") == 230)

    def test_tls_with_a_password_and_the_properties_of_mqtt_5(self):
        tls = broker.Certificates("localhost", keypass="phrase")
        port = cloud_port(50, "mora,1,mora", i4=1, i5=3, i9="ssl://localhost:8883", i10="site",
                          i11="p*ss", i19="/opt/client.crt", i20="/opt/ca.crt",
                          i21="/opt/client.key", i22="phrase", i25="hall", i26="north")
        gateway = start(ports=[port])
        for file in (tls.ca, tls.cert, tls.key):
            (gateway.opt / file.name).write_bytes(file.read_bytes())
        with broker.Broker(users={"site": "p@ss"}, tls=tls, client_certificates=True) as cloud, gateway:
            message = cloud.expect("mora")
            self.assertTrue(message.retained)
            self.assertIn(b"\x26\0\4hall\0\5north", message.properties)
            for secret in ("p@ss", "p*ss", "phrase"):
                self.assertNotIn(secret, gateway.console + gateway.log)

    def test_openssl_reads_and_writes_the_payloads(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        keys = pathlib.Path(folder.name)
        for name, kind in (("rsa", "RSA"), ("second", "RSA"), ("sm2", "SM2")):
            openssl(f"genpkey -algorithm {kind} -out {keys}/{name}.key")
            openssl(f"pkey -in {keys}/{name}.key -pubout -out {keys}/{name}.pub")
        openssl(f"pkey -in {keys}/sm2.key -aes128 -passout pass:phrase -out {keys}/locked.key")

        def by(words):
            return lambda data: openssl(words, data)

        def blockwise(words):  # of 256 bytes, with two between them
            return lambda data: b"".join(openssl(words, data[at:at + 256])
                                         for at in range(0, len(data), 258))

        derived = hashlib.sha1(hashlib.sha1(b"secret").digest()).digest()[:16].hex()
        ecb = f"enc -aes-128-ecb -K {derived}"
        long_key = b"seventeen letters".ljust(24, b"\0").hex()
        cbc = f"enc -aes-192-cbc -K {long_key} -iv {b'9e1c07b4f25d83a6'.hex()}"
        sm4 = f"enc -sm4-ecb -nopad -K {b'0123456789abcdef'.hex()}"
        ciphers = {  # the key items, how the platform reads, how it writes
            1: ("secret", "", by(ecb + " -d"), by(ecb)),
            2: ("seventeen letters", "", None, by(cbc)),
            3: ("rsa.pub", "", blockwise(f"pkeyutl -decrypt -inkey {keys}/rsa.key"),
                by(f"rsautl -sign -inkey {keys}/rsa.key")),
            4: ("rsa.key", "second.key", blockwise(f"rsautl -verify -pubin -inkey {keys}/rsa.pub"),
                by(f"pkeyutl -encrypt -pubin -inkey {keys}/second.pub")),
            5: ("/opt/sm2.pub", "/opt/locked.key", by(f"pkeyutl -decrypt -inkey {keys}/sm2.key"),
                by(f"pkeyutl -encrypt -pubin -inkey {keys}/sm2.pub")),
            6: ("0123456789abcdef", "", by(sm4 + " -d"), lambda d: openssl(sm4, d.ljust(48, b"\0"))),
        }
        ports = [cloud_port(50 + n, f"snap7_jvd,2,up{n},,down{n}", i22="phrase", i29=n, i30=first,
                            i31=second) for n, (first, second, _, _) in ciphers.items()]
        gateway = start(ports=ports + [cloud_port(60, "mora,1,keyless,,,0.1", i29=3, i30="none.pub")])
        for file in keys.iterdir():
            (gateway.opt / file.name).write_bytes(file.read_bytes())
        with broker.Broker() as cloud, gateway:
            for n, (_, _, read, write) in ciphers.items():
                def opened(message):
                    self.assertEqual(message.payload.endswith(b"\0"), n >= 3)
                    text = message.payload.rstrip(b"\0")
                    plain = read(base64.b64decode(text, validate=True)) if read else text
                    return json.loads(plain.rstrip(b"\0"))

                with self.subTest(aes_type=n):
                    cloud.wait_subscribed(f"down{n}")
                    cloud.expect(f"up{n}", lambda m: opened(m)["data"][1]["value"] == 5)
                    order = json.dumps([{"name": "电压", "value": 200 + n}]).encode()
                    cloud.publish(f"down{n}", order)  # in the clear, it is nobody's
                    gateway.wait_console(f"commid = {50 + n} decode failure")
                    cloud.publish(f"down{n}", base64.b64encode(write(order)))
                    self.assertEqual(opened(cloud.expect(f"down{n}/ret"))[0]["flag"], 1)
                    wait_for(lambda: self.unit.holding[50] == 200 + n, "the set point")
            cloud.wait_log("as GW-7-com60")
            self.assertEqual(cloud.seen("keyless"), [])

    def test_the_day_log_goes_only_to_the_server_that_is_known(self):
        with broker.Broker() as cloud, sftpserver.Server("logger", "a long password " * 3) as server, \
                start() as gateway:
            def day_log():
                return "".join(file.read_text() for file in gateway.opt.glob("2*.log"))

            def ask(url, password="a long password " * 3):
                cloud.publish(ZVQ + "/GetLog", {"name": "getLog", "value": "True", "url": url,
                                                "username": "logger", "password": password})

            def refused(url, why, **more):
                before = day_log().count(why)
                ask(url, **more)
                wait_for(lambda: day_log().count(why) > before, lambda: f"{why!r} in\n{day_log()}")

            cloud.wait_subscribed(ZVQ + "/#")
            refused(server.url, "Couldn't read a file")  # there is no log yet
            refused("", "GetLog but ftp information wrong format")
            refused("file:///opt/data", "Unsupported protocol")
            refused(server.url, "Login denied", password="wrong")
            ask(server.url + "/")
            wait_for(lambda: "".join(f.read_text() for f in server.inbox.iterdir()) == day_log(),
                     lambda: f"the log at the server:\n{server.log}")

            for key_type, why in (("ed25519", "SSH remote key was not OK"), ("ecdsa", "Failed init")):
                server.restart(key_type)
                refused(server.url, why)
                self.assertNotIn("password", server.log)
            self.assertNotIn("long password", gateway.console + gateway.log)

            # A server that says nothing holds up neither the documents nor the gateway's end.
            with sandbox.listen(2223, LOCAL) as silent:
                ask(f"sftp://{LOCAL}:2223/")
                with silent.accept()[0]:
                    cloud.forget()
                    cloud.expect(UP)
                    self.assertEqual(gateway.stop(), 0)


if __name__ == "__main__":
    sandbox.main()
