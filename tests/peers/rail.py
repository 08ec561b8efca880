"""Vehicles, door controllers, a station's service and a display panel.

    message(1001, data_set(101, 968))                       # what a vehicle sends by UDP
    with Doors(line, {12: Door(OBCU, "10.0.1.1")}) as doors: ...    # by their station
    with StationService(8086) as service: ...
    with Panel(line) as panel: ...
"""

import http.server
import json
import socket
import struct
import threading
import urllib.parse
import zlib

import linedevice
from pymodbus.utilities import computeCRC


def data_set(vehicle, size, content=None):
    """content: {place: bytes in hex}."""
    data = bytearray(size)
    for at, text in {754: f"{vehicle:04x}", **(content or {})}.items():
        data[at:at + len(bytes.fromhex(text))] = bytes.fromhex(text)
    return bytes(data)


def message(com_id, data, sequence=0):
    """Process data of IEC 61375-2-3."""
    header = struct.pack(">IH2sI8xI12x", sequence, 0x0100, b"Pd", com_id, len(data))
    return header + struct.pack("<I", zlib.crc32(header)) + data + bytes(-len(data) % 4)


OBCU, DMS = (0x3C, 0xC3, 8), (0x5C, 0xC5, 232)  # start of requests and of replies; doors


class Door:
    def __init__(self, kind, address, on=()):
        self.kind, self.address, self.on = kind, address, set(on)

    def reply(self, request):
        _, start, count = self.kind
        # 2 is on; each of the other values is off.
        bits = sum((2 if i in self.on else (0, 1, 3)[i % 3]) << 2 * i for i in range(count))
        words = [bits >> shift & 0xFFFFFFFF for shift in range(16, 2 * count, 32)]
        body = (request[2:4] + socket.inet_aton(self.address) + struct.pack("<H", bits & 0xFFFF)
                + struct.pack(f">{len(words)}I", *words))
        frame = bytes([start, len(body) + 6]) + body
        return frame + struct.pack(">I", zlib.crc32(frame))


class Doors(linedevice.Device):
    def __init__(self, line, doors):
        super().__init__(line)
        self.doors, self.requests = doors, []

    def serve(self):
        request = self.read(18)
        while zlib.crc32(request[:14]) != int.from_bytes(request[14:], "big"):
            request = request[1:] + self.read(1)
        self.requests.append(request)
        door = self.doors.get(request[10])
        if door and request[0] == door.kind[0]:
            self.line.send(door.reply(request))


class StationService(http.server.ThreadingHTTPServer):
    """Closes the connection behind every answer, as HTTP/1.0 has it. Its alarms come again and again.

    manners: {path: [how its next answers come]}, of "split", "chunked", "error", "cut" and
    "garbage". requests: (path, {key: value}, manner) of all that came.
    """

    def __init__(self, port, states=None, alarms=(), manners=None):
        super().__init__(("127.0.0.1", port), _Answer)
        self.states, self.alarms = states or {}, list(alarms)
        self.manners, self.requests = manners or {}, []

    def handle_error(self, *_):
        pass  # a lost connection

    def __enter__(self):
        threading.Thread(target=self.serve_forever, args=(0.02,), daemon=True).start()
        return self

    def __exit__(self, *_):
        self.shutdown()
        self.server_close()


class _Answer(http.server.BaseHTTPRequestHandler):
    disable_nagle_algorithm = True

    def do_POST(self):
        self.answer(self.path, self.rfile.read(int(self.headers["Content-Length"])).decode())

    def do_GET(self):
        self.answer(*self.path.split("?"))

    def answer(self, path, form):
        service = self.server
        manner = (service.manners.get(path) or ["whole"]).pop(0)
        service.requests.append((path, dict(urllib.parse.parse_qsl(form)), manner))
        rows = [alarm | {"lastCreateTime": len(service.requests)} for alarm in service.alarms]
        content = service.states if path == "/state" else {"rows": rows}
        body = b"<html>busy</html>" if manner == "garbage" else json.dumps(content).encode()
        if manner == "chunked":
            pieces = [body[:9], body[9:], b""]
            return self.wfile.write(b"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n" +
                                    b"".join(b"%x\r\n%s\r\n" % (len(p), p) for p in pieces))
        status = b"500 Error" if manner == "error" else b"200 OK"
        whole = b"HTTP/1.0 %s\r\nContent-Length: %d\r\n\r\n%s" % (status, len(body), body)
        if manner != "split":
            return self.wfile.write(whole[:-5] if manner == "cut" else whole)
        for at in range(0, len(whole), 30):
            self.wfile.write(whole[at:at + 30])
            threading.Event().wait(0.02)  # a slow network


class Panel(linedevice.Device):
    """registers: the last data written to each. frames: (command, register, data) of all."""

    def __init__(self, line, address=1):
        super().__init__(line)
        self.address, self.registers, self.frames = address, {}, []

    def serve(self):
        if self.read(1) != b"\x1b" or self.read(1)[0] != self.address:
            return
        body = self.read(self.read(1)[0])
        if self.read(2) != self.framed(body)[-2:]:
            return
        command, register = struct.unpack_from("<BH", body)
        self.registers[register] = body[3:]
        self.frames.append((command, register, body[3:]))

    def framed(self, body):
        frame = bytes([0x1B, self.address, len(body)]) + body
        return frame + struct.pack(">H", computeCRC(frame))

    def key(self, register, operation):
        return self.framed(struct.pack("<BHB", 0x1D, register, operation))
