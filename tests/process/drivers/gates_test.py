"""The gate relay. Terminals are curl and a script that hands its requests over byte by byte; the
platform and the turnstile's server are Python's HTTP server; the cloud is mosquitto's clients."""

import hashlib
import json
import socket
import subprocess
import tempfile
import unittest

import broker
import sandbox
from gates import API, Server, Terminal, success
from sandbox import LOCAL, PATIENCE

STORE = b"SN7" + sandbox.store()[3:]
ASK_KEY = "/gsk?RegionNo=R2&RegionType=1&GateNo=G7&GateType=1"


def md5(*pieces):
    return hashlib.md5("".join(map(str, pieces)).encode()).hexdigest().upper()


def status(gate, key):
    time = "2024-05-06 07:08:09"
    return {"Md5Info": md5(gate, 1, time, key).lower(),
            "BaseInfo": {"GateNo": gate, "Status": "1", "UpdateTime": time}}


def curl(target, body=None, port=8080):
    data = [] if body is None else ["--data-binary", json.dumps(body, ensure_ascii=False)]
    return subprocess.Popen(["curl", "-sS", "--noproxy", "*", "-m", str(PATIENCE), *data,
                             f"http://{LOCAL}:{port}{API}{target}"], stdout=subprocess.PIPE)


def result(process):
    return json.loads(process.communicate()[0])


class GateTest(unittest.TestCase):
    def start(self, name, changes=None, ports=(), root=None):
        gateway = sandbox.start(sandbox.site(name, changes, ports=ports), parameters=STORE, root=root)
        (gateway.opt / "log").mkdir(exist_ok=True)
        (gateway.opt / "data/gate_signing.key").write_text("SiteKey123\n")
        return gateway

    def assert_never_shown(self, gateway, key):
        packets = "".join(f.read_text("utf-8", "replace") for f in (gateway.opt / "log").iterdir())
        self.assertIn("/gsk", packets)
        self.assertNotIn(key, packets + gateway.log + gateway.console)


class Cpsb(GateTest):
    def setUp(self):
        self.platform = self.enterContext(Server(8090))

    def test_a_terminal_gets_its_key_and_is_believed_with_it(self):
        with self.start("cpsb") as gateway:
            with Terminal() as terminal:
                self.assertEqual(terminal.ask("/ugs", status("IN1", ""))["Code"], "00002")
                terminal.send(ASK_KEY, bytewise=True)
                request = self.platform.next()
                self.assertEqual((request.path, request.headers["Host"]),
                                 (API + ASK_KEY, "platform.example:8090"))
                request.answer(success("PlatformKey"), chunked=True)
                self.assertEqual(json.loads(terminal.answer()), success("PlatformKey"))
                self.assertEqual(terminal.ask("/ugs", status("G7", "PlatformKey"), bytewise=True),
                                 {"Code": "00000", "Message": "Request Success", "Content": "设备状态接收成功"})
            for gate, key in ("G7", ""), ("G8", ""), ("G8", "PlatformKey"):
                self.assertEqual(result(curl("/ugs", status(gate, key)))["Code"], "00002")

            picture = {"BaseInfo": {"ImgData": "9j/reg/gsk", "VehicleNo": "京A1"}}
            sending = curl("/viu", picture)
            request = self.platform.next()
            self.assertEqual((request.suffix, request.json), ("/viu", picture))
            request.answer(success())
            self.assertEqual(result(sending), success())
            self.assert_never_shown(gateway, "PlatformKey")

    def test_a_late_reply_answers_nothing_else(self):
        with self.start("cpsb", {"0,2,30,0.03,1": "0,20,2,0.03,1"}) as gateway, Terminal() as terminal:
            terminal.send("/endu", {"n": 1})
            terminal.send("/exdu", {"n": 2})
            late, again = self.platform.next(), self.platform.next()
            self.assertEqual([late.json, again.json], [{"n": 1}] * 2)
            self.assertNotEqual(late.client_address, again.client_address)
            late.answer(success("late"))
            while again.json == {"n": 1}:  # on a slow machine there may be more repeats
                again.answer(success("first"))
                again = self.platform.next()
            again.answer(success("second"))
            self.assertEqual([json.loads(terminal.answer())["Content"] for _ in "12"], ["first", "second"])

    def test_a_key_goes_only_to_the_connection_that_asked(self):
        with self.start("cpsb"):
            with Terminal() as first:
                first.send(ASK_KEY)
                request = self.platform.next()
            with Terminal() as second:
                second.send("/endu", {})
                request.answer(success("PlatformKey"))
                self.platform.next().answer(success("yours"))
                self.assertEqual(json.loads(second.answer())["Content"], "yours")

    def test_a_port_without_a_peer_signs_as_its_gates_would(self):
        gateway = self.start("cpsb", {",40,platform.example,1,0,60,0,0,": ",0,platform.example,1,0.3,0.5,0.3,0.3,"})
        keys, seen, ids = {"IN1": "KeyIn", "OUT1": "KeyOut"}, set(), []
        with gateway:
            while seen != {"/gsk", "/ugs", "/endu", "/exdu", "/viu", "/vpids", "/vis"}:
                request = self.platform.next()
                seen.add(request.suffix)
                if request.suffix == "/gsk":
                    request.answer(success(keys[request.query["GateNo"]]))
                    continue
                base = request.json["BaseInfo"]
                if request.suffix == "/ugs":
                    signed = "IN1", 0, base["UpdateTime"], "KeyIn"
                elif "ImgData" in base:
                    self.assertIn(base["RecordId"], ids)
                    signed = (base["RecordId"], base["ImgType"], base["ImgName"],
                              "KeyIn" if base["ImgName"] == "in.jpg" else "KeyOut")
                else:
                    self.assertNotIn(base["RecordId"], ids)
                    ids.append(base["RecordId"])
                    signed = {"/endu": ("京A12345", 1, "R1", "KeyIn"), "/exdu": ("京B67890", 1, "R1", "KeyOut"),
                              "/vpids": ("京B67890", 1, "R1", 2, "KeyOut")}[request.suffix]
                self.assertEqual(request.json["Md5Info"], md5(*signed), request.suffix)
                request.answer(success())


class Turnstiles(GateTest):
    def setUp(self):
        self.cloud = self.enterContext(broker.Broker())

    def subscriber(self, topic):
        process = subprocess.Popen(["mosquitto_sub", "-h", LOCAL, "-t", topic, "-C", "1", "-W", str(int(PATIENCE))],
                                   stdout=subprocess.PIPE)
        self.addCleanup(process.kill)
        self.cloud.wait_subscribed(topic)
        return process

    def command(self, message):
        self.cloud.wait_subscribed("site/down")
        subprocess.run(["mosquitto_pub", "-h", LOCAL, "-t", "site/down", "-m", json.dumps(message)], check=True)

    def uploaded(self, kind):
        return self.cloud.expect("site/up/SN7", lambda m: m.json[0]["messageType"] == kind).json[0]

    def test_plate_records_reach_the_platform_and_the_cloud(self):
        for kind in "cpsb", "smzzj":
            self.cloud.restart()
            gateway = self.start("cpsbandsmzzj", {"dov_sub_cpsb": "dov_sub_" + kind})
            if kind == "smzzj":  # the relay knows only the other flavour's names
                (gateway.opt / "dov").mkdir()
                (gateway.opt / "dov/smzzj").symlink_to("cpsb")
                (gateway.opt / "reg_smzzj_data").symlink_to("reg_cpsb_data")
            with self.subTest(kind), Server(8090) as platform, gateway:
                with Terminal() as terminal:
                    terminal.send(ASK_KEY)
                    platform.next().answer({"Code": "00009"}, code=403)
                    self.assertEqual(terminal.answer(),
                                     '{"Code": "00001","Message": "请求失败","Message": "鉴权接口错误"}')
                    terminal.send(ASK_KEY)
                    platform.next().answer(success("PlatformKey"), chunked=True)
                    self.assertEqual(json.loads(terminal.answer()), success("PlatformKey"))
                    self.assertEqual(terminal.ask("/ugs", status("G7", "PlatformKey"))["Code"], "00000")

                passage = self.subscriber("/P/D/child/C/event/realtimeData")
                record = {"GateNo": "G7", "RegionNo": "R2", "RegionType": "1", "VehicleNo": "京A1"}
                sending = curl("/endu", {"Md5Info": "0", "BaseInfo": record})
                platform.next().answer(success())
                self.assertEqual(result(sending), success())
                for topic, serial, given in ("/SN7", "SN7", "D"), ("/P/D/child/G7", "G7", "C"):
                    self.cloud.expect(topic + "/register")
                    self.cloud.publish(topic + "/register/reply",
                                       {"deviceSn": serial, "productId": "P", "deviceId": given})
                self.assertEqual(result(passage)["data"], record | {"Iostate": "1"})
                self.assert_never_shown(gateway, "PlatformKey")
            self.cloud.forget()

    def test_a_turnstile_and_its_cloud(self):
        query = "?RegionNo=R2&RegionType=1&GateNo=T1&GateType=3&GateDirection=0"
        root = self.enterContext(tempfile.TemporaryDirectory())
        own = self.enterContext(Server(40100))
        with self.start("cpsbandsmzzj", root=root) as gateway:
            with Terminal(8082, "127.0.0.2") as stranger:
                self.assertEqual(stranger.socket.recv(1), b"")
            terminal = self.enterContext(Terminal(8082))
            self.assertEqual(terminal.ask("/reg" + query + "&GatePort=12&GateChannel=3&HttpServerPort=40100"),
                             {"Code": "00000", "Message": "注册成功", "Content": ""})
            self.assertEqual(terminal.ask("/gsk" + query)["Content"], "SiteKey123")
            self.assertEqual(terminal.ask("/ugs", status("T2", "SiteKey123"))["Code"], "00004")
            self.assertEqual(terminal.ask("/ugs", status("T1", "SiteKey123"))["Code"], "00000")
            self.assertEqual(self.uploaded("R002")["sensor_device_id"], 12)
            passage = {"RecordId": "1", "GateNo": "T1", "userId": "u1", "time": "t", "status": "2"}
            self.assertEqual(terminal.ask("/endx", {"Md5Info": "0", "BaseInfo": passage})["Code"], "00000")
            self.assertEqual(self.uploaded("R003")["pdata"][0]["userId"], "u1")

            self.command({"sensor_device_id": 12, "port_id": "3", "messageType": 101, "messageId": "m1",
                          "pdata": [{"userId": 7, "picture": 'a"b', "type": "1"}, {"userId": "u2", "type": "0"}]})
            own.next().answer(success(), code=503)
            request = own.next()
            first, second = request.json["BaseInfo"]
            self.assertEqual((request.suffix, request.headers["Host"]), ("/pic", "127.0.0.1:40100"))
            self.assertNotEqual(first.pop("RecordId"), second["RecordId"])
            self.assertEqual(first, {"GatePort": "12", "GateChannel": "3", "MessageId": "m1", "userId": "7",
                                     "picture": 'a"b', "type": "1"})
            request.answer(success())
            answer = self.uploaded("R008")
            self.assertEqual((answer["messageId"], answer["pdata"][1]), ("m1", {"userId": "u2", "status": "0"}))

            opening = {"sensor_device_id": 12, "port_id": 3, "messageType": "401", "pdata": [{"type": "2"}]}
            self.command([opening | {"messageId": "m2"}, opening | {"messageId": "m3"}])
            request = own.next()
            self.assertEqual((request.suffix, request.json["Md5Info"]), ("/dctl", md5(second["RecordId"], 12, 3, 2)))
            request.answer(None)  # a bare 200 ends it too
            request = own.next()
            self.assertEqual(request.json["BaseInfo"][0]["MessageId"], "m3")
            request.answer(success())
            self.assertEqual(self.uploaded("R010")["pdata"], [{"status": "0"}])
            self.assert_never_shown(gateway, "SiteKey123")

        self.cloud.restart()
        with self.start("cpsbandsmzzj", root=root), Terminal(8082) as terminal:  # it is still known
            self.assertEqual(terminal.ask("/gsk" + query)["Content"], "SiteKey123")
            self.command(opening | {"messageId": "m4"})
            self.assertEqual(own.next().json["BaseInfo"][0]["MessageId"], "m4")


if __name__ == "__main__":
    sandbox.main()
