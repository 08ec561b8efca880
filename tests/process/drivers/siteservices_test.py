"""A hoist on its way to a cloud and the safety platform; partners, scanners and a charging pile."""

import http.server
import json
import socket
import struct
import subprocess
import threading
import unittest

from pymodbus.utilities import computeCRC

import broker
import pile
import sandbox
from configtool import Tool
from sandbox import LOCAL, wait_for


class Platform(http.server.BaseHTTPRequestHandler):
    """Takes every message, and closes the connection behind each answer."""
    protocol_version = "HTTP/1.1"

    def do_POST(self):
        body = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
        self.send_response(200)
        self.send_header("Content-Length", "15")
        self.end_headers()
        self.wfile.write(b'{"errcode":0\r\n}')
        self.close_connection = True
        self.server.posts.append((self.path, self.headers["Host"], body["PList"][0]))

    def log_message(self, *_):
        pass


class Services(unittest.TestCase):
    def subscribe(self, cloud, topic, count=1):
        """mosquitto_sub, for that many messages, a line each."""
        reader = subprocess.Popen(["mosquitto_sub", "-h", LOCAL, "-t", topic, "-C", str(count)],
                                  stdout=subprocess.PIPE)
        self.addCleanup(reader.kill)
        cloud.wait_subscribed(topic)
        return lambda: [json.loads(line) for line in
                        reader.communicate(timeout=sandbox.PATIENCE)[0].splitlines()]

    def test_a_hoists_frame_reaches_points_cloud_and_platform(self):
        server = http.server.ThreadingHTTPServer((LOCAL, 7080), Platform)
        server.posts = posts = []
        server.handle_error = lambda *_: None  # the gateway's end resets the connection
        threading.Thread(target=server.serve_forever, daemon=True).start()
        self.addCleanup(server.server_close)
        self.addCleanup(server.shutdown)
        cloud = self.enterContext(broker.Broker())
        message = self.subscribe(cloud, "hoists/#")
        crane = "SC200,lifter,0,0,600,tower,D2,U2,,,tower,"
        site = sandbox.site("hoists", {"sample-token,1,": "sample-token,2,", "SC200,lifter,": crane})
        gateway = self.enterContext(sandbox.start(site, serial=1))
        gateway.wait_console("MakeZlaqjgLifterRealData: zz is invalid")
        cranes = [posts.pop(0)[2] for _ in "12"]  # it has no points to wait for
        self.assertEqual((cranes[0]["License"], cranes[1]["TC_Multiple"]), ("沪A-456", "2"))
        self.assertEqual([path for path, _, _ in posts],
                         [f"/api/lifter/{name}?token=sample-token" for name in ("ele_info", "ele_par")])
        _, host, info = posts[0]
        self.assertEqual((host, info["Dev_Name"], info["License"], info["Com_zzs"], info["Com_wds"]),
                         ("platform.example:7080", "一号升降机", "沪A-123", "Com_zzs", "unconfiged"))
        self.assertEqual([posts[1][2][key] for key in ("L_Height", "L_Sections")], ["150.0", "40"])

        frame = (b"\1\3\x24\2\x14ABCD00001234" + "张三".encode("gbk") + bytes(4) +
                 struct.pack("<3H", 25, 305, 6) + bytes([1, 20, 5, 14, 11, 55, 12, 0x10]))
        gateway.serial[1].send(b"\x55\1\3\xf0" + frame + struct.pack(">H", computeCRC(frame)))
        [values] = message()
        self.assertEqual(values[0], {"sensor_device_id": 77, "device_num": 1234, "device_version": "1.4",
                                     "operator_name": "张三", "port_id": 0, "ainame": "载重", "sdata": 2.5})
        self.assertEqual([v["sdata"] for v in values], [2.5, 30.5, 0.6, 1, "2020-05-14 11:55:12", 16])
        self.enterContext(Tool()).expect(1, digital=[0, 0, 1, 0, 1, 0, 1, 1])
        report = wait_for(lambda: posts[2:], "a report")[0][2]
        self.assertEqual([report[key] for key in ("zz", "gd", "yxsk", "sxw", "zz_alarm", "lr")],
                         ["   2.5000", "  30.5000", "2020-05-14 11:55:12", "1", "0", "unconfiged"])
        self.assertNotIn("sample-token", gateway.console + gateway.log)

    def test_partners_and_scanners_call_with_curl(self):
        cloud = self.enterContext(broker.Broker())
        messages = self.subscribe(cloud, "scans/#", 4)
        self.enterContext(sandbox.start(sandbox.site("partners"))).wait_running()

        def post(path, order):
            answer = wait_for(lambda: subprocess.run(
                ["curl", "-s", "--noproxy", "*", "--data-binary", json.dumps(order, indent=1).replace("\n", "\r\n"),
                 f"http://{LOCAL}:7081{path}"], capture_output=True).stdout, "an answer")
            return list(json.loads(answer).values())
        order = {"EventCode": 12, "Type": "32", "SubType": 8, "Command": "open", "Version": 1,
                 "DevAddr": 2, "RegAddr": 3, "RegAddrNum": 1, "RegValRange": []}
        self.assertEqual(post("/api/BreskControl/modbus", order), ["0", "下传成功", "下传成功"])
        self.assertEqual(post("/api/BreskControl/modbus", {**order, "Type": 1}), ["1", "下传失败", "下传失败"])
        self.assertEqual(post("/api/other", order), ["1", "下传失败", "使用了不支持的接口"])

        hanging = self.enterContext(socket.create_connection((LOCAL, 7082)))
        hanging.sendall(b"GET /qa")
        for _ in range(4):  # each ends without an answer, and lets the next one through
            subprocess.run(["curl", "-s", "--noproxy", "*", f"http://{LOCAL}:7082/qa/mcardsea.php"
                            "?doorstatus=9&cardid=QR42&mjihao=3&cjihao=HX1&status=1&time=1700000000"],
                           timeout=sandbox.PATIENCE)
        [scan] = messages()[0]
        self.assertRegex(scan["pdata"][0].pop("time"), r"^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}$")
        self.assertEqual(scan, {"sensor_device_id": 78, "port_id": 0, "mjihao": 3, "cjihao": "HX1",
                                "pdata": [{"userId": "QR42", "status": 1}]})

    def test_the_scripts_des_is_the_standard_one_but_for_its_two_changes(self):
        key, data = bytes.fromhex("133457799BBCDFF1"), bytes(range(256)) * 2
        theirs = subprocess.run(["openssl", "enc", "-des-ede3", "-nopad", "-K", key.hex() * 3],
                                input=data, capture_output=True, check=True).stdout
        self.assertEqual(b"".join(pile.des(data[i:i + 8], key, standard=True)
                                  for i in range(0, len(data), 8)), theirs)

    def test_a_piles_day(self):
        cards = "6222000011112222" * 30
        gateway = self.enterContext(sandbox.start(sandbox.site("chargingpile", {"6222000011112222": cards})))
        own = pile.Pile(sandbox.connect((LOCAL, 7583)), "000000001001")
        hello = own.ask("2020")
        self.assertRegex(hello.pop(4), "^[0-9A-Za-z]{32}$")
        self.assertEqual(hello, {0: "2021", 5: "127000000001".zfill(80), 6: "app.example", 7: "00000600", 39: "00"})
        own.key = pile.des(bytes.fromhex(own.ask("2030")[40]), b"pile-key", decrypt=True)
        self.assertRegex(own.key, rb"^\d{8}$")

        prices = own.ask("1040")
        self.assertEqual([prices[n] for n in (4, 5, 9, 17)], ["01", "00000080", "2400120".zfill(60), "20240301000000"])
        black = own.ask("1030")
        self.assertEqual([black[n] for n in (23, 41, 61)], ["001", "001".ljust(12), cards])
        beat = own.ask("1020", "00" "55" "000100" "08FC" "0140" "FF" "000186A0" "003C" "00")
        self.assertEqual([beat[n] for n in (39, 44, 52)], ["00", "00070060", "00004000030000200001"])
        self.enterContext(Tool()).expect(40, analog=[85, 2300, 320, 100000, 60], digital=[1, 1, 0, 1, 0, 1])
        sales = [own.ask("2010") for _ in range(2)]
        self.assertRegex(sales[0][11], r"^\d{20}$")
        self.assertNotEqual(sales[0][11], sales[1][11])
        alarm = own.ask("4040")
        for signed in (prices, black, beat, sales[0], alarm):
            self.assertIn(63, signed)
        self.assertEqual(pile.Pile(own.line, "000000009999").ask("2030"), {0: "2031", 39: "01"})

        # Half a frame of one connection is nothing to the next.
        own.line.send(own.frame("1040")[:20])
        own.line.source.shutdown(socket.SHUT_WR)
        own.line.source.settimeout(sandbox.PATIENCE)
        self.assertEqual(own.line.source.recv(1), b"")
        own.line = sandbox.connect((LOCAL, 7583))
        self.assertEqual(own.ask("2020")[39], "00")
        self.assertNotIn(own.key.decode(), gateway.console + gateway.log)


if __name__ == "__main__":
    sandbox.main()
