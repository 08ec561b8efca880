"""Protection relays of each maker behind Modbus, as a protection host sees them."""

import contextlib
import datetime
import struct
import unittest

import configtool
import modbusrelays as makers
import sandbox
from protecthost import DATA, SETTINGS, SYNC, Host

TIME = datetime.datetime(2024, 3, 5, 6, 7, 8, 9000)
PORTS = {1: 1, 2: 1, 3: 2, 4: 2, 5: 2, 6: 2, 7: 40, 8: 3, 9: 41}
SEPAM, L90, F650, ABB, HLT, SEL, P127, P14X, P63X = PORTS
RECORD, EVENT = 15, 19
CFG, DAT = b"station,1\r\n" * 30, bytes(range(256)) * 2 + b"end."


def channels(samples, start=0):
    return [[start + (-1) ** i * (100 * channel + i) for i in range(samples)] for channel in range(9)]


class Station(Host):
    """Keeps what every relay says, and puts the files of records together."""

    def __init__(self):
        super().__init__(relay=None)
        self.messages, self.parts, self.files, self.order = [], {}, {}, []

    def tell(self, relay, function, data=b""):
        self.relay, self.port = relay, PORTS[relay]
        self.ask(function, data)

    def listen(self):
        self.line.poll()
        while len(got := self.line.got[max(self.line.got.find(SYNC), 0):]) >= 18 and got[:6] == SYNC:
            kind, _, length = struct.unpack(">III", got[6:18])
            if len(got) < 18 + length:
                return
            self.line.got, data = got[18 + length:], got[18:18 + length]
            if kind == DATA:
                _, relay, _, _, function, _ = struct.unpack(">IIBBII", data[:18])
                if function == RECORD and data[18] == 1:
                    self.frame(relay, data[19], data[21:])
                else:
                    self.messages.append((relay, function, data[18:]))

    def frame(self, relay, place, rest):
        key, text = (relay, rest[1:rest[0]].decode()[-3:].lower()), rest[rest[0] + 2:]
        self.parts[key] = (b"" if place & 0x80 else self.parts.get(key, b"")) + text
        if place & 0x40:
            self.files[key] = self.parts.pop(key)
        if self.order[-1:] != [relay]:
            self.order.append(relay)

    def take(self, relay, function):
        def there():
            self.listen()
            return next((m for m in self.messages if m[:2] == (relay, function)), None)
        message = sandbox.wait_for(there, f"function {function} of relay {relay}")
        self.messages.remove(message)
        return message[2]

    def record(self, relay):
        keys = [(relay, "cfg"), (relay, "dat")]
        sandbox.wait_for(lambda: self.listen() or all(key in self.files for key in keys),
                         f"the record of relay {relay}")
        return tuple(self.files.pop(key) for key in keys)


class Makers(unittest.TestCase):
    """One gateway serves all tests, so that the wait for a full minute is spent on the others."""

    @classmethod
    def setUpClass(cls):
        stack = contextlib.ExitStack()
        cls.addClassCleanup(stack.close)
        kinds = (makers.Sepam, makers.L90, makers.F650, makers.Abb, makers.Hlt, makers.Sel551,
                 makers.P127, makers.P14x, makers.P63x)
        cls.relays = relays = {address: kind() for address, kind in zip(PORTS, kinds)}
        for port in (7502, 7503):
            stack.callback(makers.Bus(relays, port=port).stop)
        gateway = stack.enter_context(sandbox.start(sandbox.site("modbusrelays"), serial=3))
        for line in (1, 2, 3):
            stack.callback(makers.Bus(relays, line=gateway.serial[line]).stop)
        cls.tool = stack.enter_context(configtool.Tool())
        cls.host = Station()
        stack.callback(cls.host.close)
        cls.host.line.expect(SYNC)

    def assert_rebuilt(self, files, samples, frequency=1):
        cfg, dat = (file.decode("gb2312") for file in files)
        self.assertIn("\r\n24, 8A, 16D\r\n", cfg)
        self.assertTrue(cfg.endswith("24/03/05, 06:07:08.000009\r\nASCII\r\n"), cfg)
        rows = [[float(field) for field in row.split(",")] for row in dat.strip().split("\r\n")]
        self.assertEqual(rows, [[i + 1, 1250 * i, *row[:7], row[7] * frequency,
                                 *(row[8] >> bit & 1 for bit in range(16))]
                                for i, row in enumerate(zip(*samples))])

    def test_1_values_and_events(self):
        for port, analog in {1: [35, 7, 50, 7], 2: [35, 7] * 4, 40: [35000, 7], 3: [35000, 7],
                             41: [35, 7]}.items():
            self.tool.expect(port, analog=analog)
            sandbox.wait_for(lambda: set(self.tool.values(port, "digital")[::2]) == {1}, f"the states of {port}")
        sandbox.wait_for(lambda: self.relays[L90].counted and self.relays[F650].counted, "the counts")
        telling = [relay for relay in PORTS if relay != SEL]
        for relay in telling:
            self.relays[relay].events.append(TIME)
        for relay in telling:
            with self.subTest(relay=relay):
                event = self.host.take(relay, EVENT)
                self.assertEqual(struct.unpack(">6HI", event[:16]), (2024, 3, 5, 6, 7, 8, 9))
                self.assertEqual(event[19:].decode("gb2312"), "动作")

    def test_2_settings(self):
        def settings(relay, kind="f"):
            return struct.unpack(">BI" + ("B" + kind) * 2, self.host.take(relay, SETTINGS))[3::2]
        write = struct.pack(">IBBfBBf", 1, 0, 0, 20, 0, 0, 9)
        self.host.tell(L90, 1)
        self.assertEqual(settings(L90), (500, 7.5))
        self.host.tell(SEPAM, 1)
        self.assertEqual(settings(SEPAM, "I"), (500, 7))
        self.host.tell(SEPAM, 21, write)
        self.host.take(SEPAM, SETTINGS)
        self.assertEqual(self.relays[SEPAM].settings, struct.pack(">II", 20, 9))
        for relay in (P127, P14X, P63X):
            with self.subTest(relay=relay):
                self.host.tell(relay, 1)
                self.assertEqual(settings(relay), (500, 7))
                self.host.tell(relay, 21, write)
                self.assertEqual(settings(relay), (20, 9))
                self.assertEqual(self.relays[relay].read(512, 2), makers.words(40, 9))

    def test_3_records(self):
        relays, host = self.relays, self.host
        relays[SEPAM].record, relays[L90].record = (TIME, CFG, DAT), (CFG, DAT)
        relays[P127].record, relays[P63X].record = (TIME, channels(130)), (TIME, channels(20))
        relays[P14X].record = CFG, DAT
        host.tell(L90, 13, b"\x11")
        names = host.take(L90, RECORD)
        self.assertEqual(names[3], 1)
        host.tell(L90, 13, b"\1" + names[4:])

        self.assertEqual(host.record(SEPAM), (CFG, DAT))
        self.assertEqual(host.record(L90), (CFG, DAT))
        count = len(DAT) // 2
        self.assertEqual(host.record(P14X), (CFG, struct.pack(f"<{count}H", *struct.unpack(f">{count}H", DAT))))
        self.assert_rebuilt(host.record(P127), channels(130), frequency=4)
        self.assert_rebuilt(host.record(P63X), channels(20))

    def test_4_a_relay_falls_silent_in_mid_record(self):
        relays, host = self.relays, self.host
        host.order.clear()
        relays[P127].fails_at = 4
        relays[P127].record = TIME.replace(year=2025), channels(5, start=3)
        sandbox.wait_for(lambda: relays[P127].silent, "the fifth channel")
        relays[P63X].record = TIME, channels(5, start=7)
        self.assert_rebuilt(host.record(P63X), channels(5, start=7))
        self.tool.expect(40, analog=[None, None])

        relays[P127].fails_at, relays[P127].silent = None, False
        cfg, dat = host.record(P127)
        self.assert_rebuilt((cfg.replace(b"25/03", b"24/03"), dat), channels(5, start=3), frequency=4)
        self.assertEqual(host.order, [P63X, P127])

    def test_5_clocks(self):
        # The places of the hour and the minute.
        places = {SEPAM: (4, 5), L90: (4, 5), ABB: (3, 4), HLT: (7, 9), SEL: (5, 3), P127: (4, 5),
                  P14X: (4, 5), P63X: (4, 5)}
        for relay, (hour, minute) in places.items():
            with self.subTest(relay=relay):
                clock = sandbox.wait_for(lambda: self.relays[relay].clock, "the clock", 60 + sandbox.PATIENCE)
                now = datetime.datetime.now()
                self.assertLess(((now.hour - clock[hour]) * 60 + now.minute - clock[minute]) % 1440, 3)


if __name__ == "__main__":
    sandbox.main()
