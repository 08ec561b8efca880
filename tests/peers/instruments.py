"""Scripted peers of SZY206, WEFPS, UPS_EK3, TDS100 and the energy-report uploader.

Each runs in a thread of its own, for `with`, or after start(). Their public members may be changed
meanwhile; `noise` goes in front of all that they send.
"""

import http.server
import json
import socket
import struct
import subprocess
import threading
import time
from xml.etree import ElementTree

import linedevice
import sandbox


class _Instrument(linedevice.Device):
    noise, silent = b"", False

    def until(self, end):
        text = b""
        while not text.endswith(end):
            text += self.read(1)
        return text[:-len(end)]

    def say(self, data):
        """In two pieces."""
        if not self.silent:
            self.line.send(self.noise + data[:7])
            time.sleep(0.02)
            self.line.send(data[7:])


def crc8(data):
    rest = int.from_bytes(data, "big") << 8
    while rest > 0xFF:
        rest ^= 0x1E5 << rest.bit_length() - 9
    return rest


def bcd(number, size=5):
    return bytes.fromhex(f"{number:0{2 * size}d}")[::-1]


class _Water(_Instrument):
    def frame(self):
        """The next sound one: control byte, address, function code, data."""
        self.until(b"\x68")
        length, start = self.read(2)
        if start == 0x68 and length >= 7:
            body, end = self.read(length), self.read(2)
            if end == bytes([crc8(body), 0x16]):
                return body[0], int(body[5:0:-1].hex()), body[6], body[7:]
        return self.frame()


class WaterStations(_Water):
    """flows: {address: value}. With `echo` the line gives requests back first."""

    def __init__(self, line, flows, echo=False):
        super().__init__(line)
        self.flows, self.echo = flows, echo

    @staticmethod
    def framed(body):
        return bytes([0x68, len(body), 0x68, *body, crc8(body), 0x16])

    def serve(self):
        control, address, function, data = self.frame()
        if self.echo:
            self.line.send(self.framed(bytes([control, *bcd(address), function])))
        if (control, function, data) == (1, 0xB0, b"") and address in self.flows:
            self.say(self.framed(b"\xb3" + bcd(address) + b"\xb0" +
                                 bcd(round(self.flows[address] * 1000)) + bytes(4)))


class WaterCentre(_Water):
    """reports: [(address, [digits of each value], (day, hour, minute, second))]"""

    def __init__(self, line):
        super().__init__(line)
        self.reports = []

    def serve(self):
        control, address, function, data = self.frame()
        if (control, function, data[-9:-5], data[-1:]) == (0xB3, 0xC0, bytes(4), b"\0"):
            values = [int(data[at:at + 5][::-1].hex()) for at in range(0, len(data) - 9, 5)]
            self.reports.append((address, values, tuple(int(f"{b:x}") for b in data[-2:-6:-1])))


class Ups(_Instrument):
    """replies: {query: reply}, both without their CR."""

    def __init__(self, line, replies):
        super().__init__(line)
        self.replies = replies

    def serve(self):
        self.say(self.replies.get(self.until(b"\r").decode("latin-1"), "(NAK").encode() + b"\r")


class FlowMeters(_Instrument):
    """meters: {address: {code: value}}"""

    def __init__(self, line, meters):
        super().__init__(line)
        self.meters = meters

    def serve(self):
        request = self.until(b"\r\n")[-5:].decode("latin-1")
        value = self.meters.get(ord(request[1:2] or " ") - 48, {}).get(request[2:])
        if request.startswith("W") and value is not None:
            self.say(f"{value:+.6E}m3/h\r\n".encode())


class FireMonitor(threading.Thread):
    """Calls the gateway, again and again. detectors: {(loop, address, TID): [values]}"""

    noise = b""

    def __init__(self, tcp, detectors, name=b"monitor-1"):
        super().__init__(daemon=True)
        self.tcp, self.detectors, self.id = tcp, detectors, name.ljust(40, b"\0")
        self.stopping, self.heard, self.connection = threading.Event(), [], None

    def send(self, kind, payload=b""):
        self.connection.sendall(self.noise + struct.pack("<HHH", 0x9898, kind, len(payload)) + payload)

    def talk(self):
        self.send(10, self.id)
        self.send(7)
        stream = self.connection.makefile("rb")
        while not self.stopping.is_set() and len(head := stream.read(6)) == 6:
            start, kind, length = struct.unpack("<HHH", head)
            payload = stream.read(length)
            self.heard.append((kind, payload))
            if (start, kind, payload[:40]) == (0x9898, 3, self.id):
                detector = struct.unpack_from("<HHH", payload, 48)
                for index, value in enumerate(self.detectors.get(detector, ())):
                    self.send(4, self.id + struct.pack("<9H", 0, 0, *detector, 0, value, 0, index))

    def run(self):
        while not self.stopping.wait(0.1):
            try:
                with socket.create_connection((sandbox.LOCAL, self.tcp), 10) as self.connection:
                    self.talk()
            except OSError:
                pass

    def __enter__(self):
        self.start()
        return self

    def __exit__(self, *_):
        self.stopping.set()
        self.join()


class EnergyPlatform(http.server.ThreadingHTTPServer):
    """requests: [(head, body, the report in the clear)]. It answers with `result`."""

    def __init__(self, tcp, key, iv=b"9e1c07b4f25d83a6", result="true"):
        super().__init__((sandbox.LOCAL, tcp), _EnergyService)
        self.key, self.iv, self.result, self.requests = key, iv, result, []

    def __enter__(self):
        threading.Thread(target=self.serve_forever, daemon=True).start()
        return self

    def __exit__(self, *_):
        self.shutdown()
        self.server_close()


class _EnergyService(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        platform, body = self.server, self.rfile.read(int(self.headers["Content-Length"]))
        message = ElementTree.fromstring(body).find(".//{http://tempuri.org/}message").text
        report = subprocess.run(
            ["openssl", "enc", "-d", f"-aes-{8 * len(platform.key)}-cbc", "-a", "-A", "-K",
             platform.key.hex(), "-iv", platform.iv.hex()],
            input=message.encode(), capture_output=True, check=True).stdout.decode()
        result = json.dumps({"RESULT": platform.result, "INFO": "",
                             "SERVER_TIME": time.strftime("%Y-%m-%d %H:%M:%S")})
        platform.requests.append(([self.requestline, *self.headers.items()], body.decode(), report))
        answer = ("<Envelope><Body><transportEnergyDataResponse><transportEnergyDataResult>"
                  f"{result}</transportEnergyDataResult></transportEnergyDataResponse></Body>"
                  "</Envelope>").encode()
        self.send_response(200)
        self.send_header("Content-Length", len(answer))
        self.end_headers()
        self.wfile.write(answer)

    def log_message(self, *_):
        pass
