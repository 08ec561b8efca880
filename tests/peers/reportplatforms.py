"""The platforms that HJ212, SL651 and XMLSW report to, and an HJ 212 data collector.

    with Hj212Platform(9212) as platform:       # or start() and stop(), as often as needed
        wait_for(lambda: platform.reports, "a report")

A platform takes one connection after the other. What it can't read is kept in `faults`.
"""

import datetime
import logging
import re
import select
import socket
import struct
import threading
import time
import types

from pymodbus.utilities import computeCRC

import sandbox
from sandbox import LOCAL


class _Peer:
    def start(self):
        self.stopping = threading.Event()
        self.thread = threading.Thread(target=self.run, args=self.prepare(), daemon=True)
        self.thread.start()
        return self

    def prepare(self):
        return ()

    def stop(self):
        self.stopping.set()
        self.thread.join()

    def __enter__(self):
        return self.start()

    def __exit__(self, *_):
        self.stop()


class _Platform(_Peer):
    def __init__(self, port):
        self.port, self.reports, self.faults = port, [], []

    def prepare(self):
        return (sandbox.listen(self.port, LOCAL),)

    def readable(self, source):
        while not self.stopping.is_set():
            if select.select([source], [], [], 0.05)[0]:
                return True
        return False

    def run(self, server):
        with server:
            while self.readable(server):
                with server.accept()[0] as station:
                    try:
                        self.serve(station)
                    except OSError:
                        pass

    def serve(self, station):
        held = b""
        while self.readable(station) and (data := station.recv(4096)):
            held += data
            while length := self.length(held):
                frame, held = held[:length], held[length:]
                try:
                    self.reports.append(self.read(frame, station))
                except (AssertionError, ValueError, TypeError) as fault:
                    self.faults.append((frame, fault))


def hj212_crc(segment):
    """Annex A of HJ 212-2017."""
    crc = 0xFFFF
    for byte in segment:
        crc = (crc >> 8) ^ byte
        for _ in range(8):
            crc = (crc >> 1) ^ 0xA001 if crc & 1 else crc >> 1
    return crc


def hj212_frame(segment):
    segment = segment.encode()
    return b"##%04d%s%04X\r\n" % (len(segment), segment, hj212_crc(segment))


class Hj212Platform(_Platform):
    """A report has the fields as its members, `time` from its QN, and `data`: {key: text}."""

    def length(self, held):
        return held.find(b"\n") + 1

    def read(self, frame, station):
        segment = frame[6:-6].decode()
        assert frame == hj212_frame(segment), "length or CRC"
        head, data = re.fullmatch("(.*);CP=&&(.*)&&", segment).groups()
        report = types.SimpleNamespace(**dict(field.split("=") for field in head.split(";")))
        report.data = dict(entry.split("=") for entry in re.split("[;,]", data) if entry)
        report.time = datetime.datetime.strptime(report.QN, "%Y%m%d%H%M%S%f")
        if int(report.Flag) & 1:
            station.sendall(hj212_frame(
                f"QN={report.QN};ST=91;CN=9014;PW={report.PW};MN={report.MN};Flag=4;CP=&&&&"))
        return report


class Hj212Collector(_Peer):
    """Calls the gateway and sends `values`, {factor: number}, again and again; `noise` goes first."""

    def __init__(self, port, mn="010000A8900016F000169DC0", password="123456"):
        self.port, self.mn, self.password, self.values, self.noise = port, mn, password, {}, b""

    def message(self):
        now = time.strftime("%Y%m%d%H%M%S")
        data = "".join(f";{code}-Rtd={value},{code}-Flag=N" for code, value in self.values.items())
        return hj212_frame(f"QN={now}000;ST=32;CN=2011;PW={self.password};MN={self.mn};Flag=4;"
                           f"CP=&&DataTime={now}{data}&&")

    def run(self):
        while not self.stopping.wait(0.2):
            try:
                with socket.create_connection((LOCAL, self.port), 5) as gateway:
                    while not self.stopping.wait(0.3):
                        gateway.sendall(self.noise + self.message())
            except OSError:
                pass


def sl651_sealed(frame):
    return frame + struct.pack("<H", computeCRC(frame))  # which has its bytes exchanged


class Sl651Centre(_Platform):
    """Confirms timed reports. A report's `elements` are {identifier: value}."""

    def length(self, held):
        length = 17 + int.from_bytes(held[11:13], "big")
        return length if len(held) >= length else 0

    def read(self, frame, station):
        assert frame == sl651_sealed(frame[:-2]), "CRC"
        assert (frame[:2], frame[13], frame[-3]) == (b"\x7e\x7e", 2, 3), "marks"
        body = frame[14:-3]
        report = types.SimpleNamespace(
            centre=frame[2], station=frame[3:8].hex(), password=frame[8:10].hex(),
            function=frame[10], serial=int.from_bytes(body[:2], "big"), elements={},
            time=datetime.datetime.strptime(body[2:8].hex(), "%y%m%d%H%M%S"))
        if report.function == 0x2F:
            assert len(body) == 8
            return report
        assert body[8:15] == b"\xf1\xf1" + frame[3:8] and body[16:23] == b"\xf0\xf0" + body[2:7]
        report.category, rest = chr(body[15]), body[23:]
        while rest:
            identifier, (size, decimals) = rest[0], divmod(rest[1], 8)
            digits, rest = rest[2:2 + size].hex(), rest[2 + size:]
            assert len(digits) == 2 * size, "an element's width"
            report.elements[identifier] = int(re.sub("^ff", "-", digits)) / 10 ** decimals
        station.sendall(sl651_sealed(
            b"\x7e\x7e" + frame[3:8] + frame[2:3] + frame[8:11] + b"\x80\x08\x02" + body[:8] + b"\x04"))
        return report


class FtpPlatform(_Peer):
    """python3-pyftpdlib on TCP 21. `files` are (name, content), in the order of their arrival."""

    def __init__(self, folder, user="site", password="dev1"):
        self.folder, self.login, self.files = folder, (user, password), []

    def prepare(self):
        from pyftpdlib import authorizers, handlers, ioloop, servers
        logging.getLogger("pyftpdlib").addHandler(logging.NullHandler())
        files = self.files

        class Handler(handlers.FTPHandler):
            authorizer, auth_failed_timeout = authorizers.DummyAuthorizer(), 0.01

            def on_file_received(self, path):
                with open(path, "rb") as file:
                    files.append((self.fs.fs2ftp(path), file.read()))
        Handler.authorizer.add_user(*self.login, str(self.folder), perm="elw")
        return (servers.FTPServer((LOCAL, 21), Handler, ioloop.IOLoop()),)

    def run(self, server):
        while not self.stopping.is_set():
            server.ioloop.loop(0.05, blocking=False)
        server.close_all()
