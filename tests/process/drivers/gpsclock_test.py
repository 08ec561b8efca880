"""Every type of clock on a pseudo-terminal, heard and played. The gateway of these tests only says
what it would set the machine's clock to."""

import functools
import operator
import os
import re
import struct
import time
import unittest
from datetime import datetime, timedelta, timezone

import sandbox
from sandbox import port

os.environ["TZ"] = "CST-8"
ZONE = timezone(timedelta(hours=8))

# type: head character, length, and the message for strftime. <...> is hex, which makes BCD of a
# number; # stands for a byte that only the clock knows.
PLAYED = {
    0: ("A", 15, "A%Y%m%d%H%M%S"),
    1: ("", 21, "UTC%H:%M:%S  %y-%m-%d"),
    2: ("", 17, "B<%H%M%S%Y%m%d>\n"),
    3: ("", 8, "B<%H%M%S%y%m%d>\n"),
    4: ("", 17, "BJT %y%m%d %H%M%S"),
    5: ("", 16, "ST%H%M%S%d%m%y"),
    6: ("", 30, "$A%Y%m%d%H%M%S###"),
    7: ("", 9, "B<%H%M%S%Y%m%d>\n"),
    8: (".", 34, "$GPZDA,%H%M%S.## %d %m %Y"),
    9: ("B", 13, "B%H%M%S%y%m%d"),
    10: ("S", 18, "ST%H%M%S%d%m%Y#A"),
    11: ("", 17, "B<%H%M%S%Y%m%d>\n"),
    12: ("S", 17, "SBT%H%M%S%Y%m%d"),
    13: ("", 15, "B<%H%M%S%Y%m%d>"),
    14: ("0xff", 8, None),
    15: ("", 20, "<01>%y:%m:%d.%H:%M:%S"),
    16: ("", 16, "B<%H%M%S%y%m%d>"),
    17: ("", 27, "$B%Y%m%d%H%M%S0###<0000>.<000000>&"),
    18: ("B", 38, "BJT,%y%m%d,%H%M%S"),
    19: ("", 8, "B<%H%M%S%y%m%d>\r"),
    20: ("", 27, "$GPRMC,%H%M%S<0000000000000000>%d%m%y"),
    25: ("", 16, "ST%H%M%S%d%m%Y"),
}


def xor(data):
    return functools.reduce(operator.xor, data)


def played(kind, t, unknown=b"0", quote=bytes):
    _, length, form = PLAYED[kind]
    if kind == 14:
        return quote(bytes([0xFF, 0x81, t.year % 100, t.month, t.day, t.hour, t.minute, t.second]))
    parts = []
    for part in re.findall(r"<\w*>|.", t.strftime(form), re.S):
        data = bytes.fromhex(part[1:-1]) if part[0] == "<" else part.encode()
        parts += [unknown] if part == "#" else [quote(bytes([b])) for b in data]
    return b"".join(parts) + quote(bytes(length - len(parts)))


def sentence(text):
    return b"$%s*%02X\r\n" % (text.encode(), xor(text.encode()))


def heard(kind, t):
    def text(form):
        return t.strftime(form).encode()
    if kind == 8:
        utc = t.astimezone(timezone.utc)
        return (sentence(utc.strftime("GPRMC,%H%M%S.00,A,3114.5,N,12128.0,E,0.0,,%d%m%y,,,A")) +
                sentence(utc.strftime("GPZDA,%H%M%S.00,%d,%m,%Y,00,00")))
    if kind == 21:
        return text("SA%Y%m%d%H%M%S") + b"%02X\r\n" % xor(text("SA%Y%m%d%H%M%S"))
    if kind == 22:
        return text("#0000%H%M%S%Y%m%d") + b"%02X\r\n" % xor(text("0000%H%M%S%Y%m%d"))
    if kind in (23, 24):
        body = b"Ha" + struct.pack(">BBHBBB", t.month, t.day, t.year, t.hour, t.minute, t.second)
        return b"@@" + body.ljust(49 if kind == 23 else 149, b"\0") + bytes([xor(body)]) + b"\r\n"
    if kind == 26:
        return text("BJT,%Y%m%d,%H%M%S").ljust(41)
    return played(kind, t) + (b"\r\n" if kind == 25 else b"")


def clock(number, kind, **more):
    head, length, _ = PLAYED.get(kind, ("", 0, ""))
    return port(number, "GPSCLOCK", serial="9600,N,8,1", protocol=f"{kind},{length},0,0,{head},0,end",
                **more)


class Clocks(unittest.TestCase):
    def start(self, site, serial):
        gateway = self.enterContext(
            sandbox.start(site, serial=serial, program=os.environ["VELOX_CLOCK"]))
        gateway.wait_running()
        return gateway

    def test_every_type_sets_the_clock(self):
        lines = {kind: 1 if kind == 8 else kind + 3 for kind in range(27)}
        gateway = self.start(sandbox.site(
            "gpsclock", {",,,,0,0,end": ",,,,0,1,end", "30,0,60,end": "0,0,0,end"},
            ports=[clock(n, kind, check_time=1) for kind, n in lines.items() if n != 1]), 29)
        for kind, number in lines.items():
            with self.subTest(kind):
                moment = datetime(datetime.now(ZONE).year, 3, 5, 7, kind, tzinfo=ZONE)
                gateway.serial[number].send(b"\x7f" + heard(kind, moment))
                gateway.wait_console(f"the clock would be set to {moment.timestamp():.0f}.")
                if kind in (2, 3, 4, 7, 11):
                    gateway.serial[number].expect(b"B\n")

    def test_every_type_that_can_be_played_tells_the_local_time(self):
        lines = {kind: 2 if kind == 4 else kind + 3 for kind in PLAYED}
        began = int(time.time())
        gateway = self.start(sandbox.site("gpsclock", ports=[
            clock(n, kind, forwarding=True, wait_time=1) for kind, n in lines.items() if n != 2]), 28)
        for kind, number in lines.items():
            with self.subTest(kind):
                message = gateway.serial[number].read(PLAYED[kind][1])
                since = (datetime.fromtimestamp(s, ZONE) for s in range(began, int(time.time()) + 1))
                self.assertTrue(any(re.fullmatch(played(kind, t, b".", re.escape), message, re.S)
                                    for t in since), message)


if __name__ == "__main__":
    sandbox.main()
