"""A protection relay that speaks IEC 60870-5-103 on TCP, behind packet heads or bare.

    relay = self.enterContext(Relay(10103, address=2, headed=True))     # waits for the gateway
    relay.event(TRIPS, 1, ON, (12, 34, 56789))
    wait_for(lambda: relay.operated == [(BREAKERS, 1, ON)], ...)

What is sent to other addresses stays without an answer: those relays are dead.
"""

import socket
import struct
import threading

import sandbox

OFF, ON = 1, 2
SYSTEM, SETTINGS, TRIPS, MEASURANDS, STATES, COUNTERS, BREAKERS, CHANNELS = 0, 2, 4, 7, 8, 10, 11, 25
VALUE, RANGE, PRECISION, UNIT, NAME = 1, 3, 5, 9, 10
TEXT, UNSIGNED, INTEGER, REAL, DOUBLE_POINT, TIMED = 1, 3, 4, 7, 9, 18
PREPARE, EXECUTE = 249, 250

# Its disturbance record: a fault at 10:15:02.010 on 5 March 2024, recorded from 110 ms before.
FAULT = 12345
SAMPLES = {1: [100 * n - 3000 for n in range(60)], 5: [-n for n in range(60)]}  # by channel
TRIP_AT = 10


def data_set(group, entry, kind, *elements, kod=VALUE):
    return bytes([group, entry, kod, kind, len(elements[0]), len(elements)]) + b"".join(elements)


def real(value):
    return struct.pack("<f", value)


class Relay:
    def __init__(self, port, address, headed, wide_counts=False, neighbours=()):
        """port: where it waits, or a connection. wide_counts: the number of samples in a message
        takes two octets. neighbours: more addresses that it answers at."""
        self.alive, self.voltage = (address, *neighbours), 230.5
        self.moved = []  # as `operated`, but with the address in place of the group
        self.address, self.headed, self.wide_counts = address, headed, wide_counts
        self.settings, self.setting_group = [1.5, 20.0, 0.25], 1
        self.prepared, self.operated, self.acknowledged = [], [], []
        self.asked = set()  # addresses, also those of others
        self.interrogated = self.selections = 0
        self.failure = None
        self.lock = threading.Lock()
        self.socket = port
        if isinstance(port, int):
            with sandbox.listen(port, sandbox.LOCAL) as server:
                self.socket = server.accept()[0]
        self.stream = self.socket.makefile("rb")
        self.thread = threading.Thread(target=self.serve, daemon=True)
        self.thread.start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.socket.shutdown(socket.SHUT_RDWR)
        self.thread.join()
        if self.failure:
            raise self.failure

    # --- the line

    def read(self, count):
        data = self.stream.read(count)
        if len(data) < count:
            raise EOFError
        return data

    def command(self):
        """Whom the next one is for, and its ASDU."""
        if self.headed:
            first, length, second = struct.unpack("<HIH", self.read(8))
            assert first == second == 0xEB90, "a command without its packet head"
            rest = self.read(length)
            return struct.unpack_from("<H", rest, 6)[0], rest[20:]
        asdu = self.read(8)
        if asdu[0] == 10:
            for _ in range(asdu[7] & 63):
                asdu += self.read(6)
                asdu += self.read(asdu[-2] * asdu[-1])
        else:
            asdu += self.read({6: 13, 7: 8, 20: 8, 21: 11, 255: 41}[asdu[0]] - 8)
        return (None if asdu[0] == 255 else asdu[3]), asdu

    def send(self, *asdus):
        """All in one piece."""
        def framed(asdu):
            return struct.pack("<HIH10H", 0xEB90, 20 + len(asdu), 0xEB90, 0, self.address, 0, 100,
                               0, 0, 0, 0, 0, 0) + asdu if self.headed else asdu
        with self.lock:
            self.socket.sendall(b"".join(map(framed, asdus)))

    def serve(self):
        try:
            while True:
                address, asdu = self.command()
                self.asked.add(address)
                if address in self.alive:
                    self.address = address
                    self.send(*self.answer(asdu))
        except (EOFError, OSError):
            pass
        except Exception as failure:
            self.failure = failure

    # --- generic services

    def generic(self, cause, inf, sets, rii=0):
        return bytes([10, 0x81, cause, self.address, 254, inf, rii, len(sets)]) + b"".join(sets)

    def answer(self, asdu):
        if not asdu:
            return [b""]
        if asdu[0] == 20:
            return [bytes([5, 0x81, 5, self.address, 254, 4, 2]) + b"RELAY   v1.0"]
        if asdu[0] in (7, 21) and asdu[2] == 9:
            self.interrogated += 1
            # Only an interrogation tells of the third state.
            return [self.generic(9, 245 if self.headed else 241,
                                 [data_set(STATES, 3, DOUBLE_POINT, bytes([ON]))]),
                    bytes([8, 0x81, 10, self.address, 255, 0, asdu[-1]])]
        if asdu[0] == 21:
            return [self.generic(42, asdu[5], self.group(asdu[8], asdu[10]), asdu[6])]
        if asdu[0] == 10:
            return [self.write(asdu)]
        if asdu[0] in (24, 25):
            return self.transfer(asdu[6], asdu[10])
        return []

    def group(self, group, kod):
        def entries(kind, values):
            return [data_set(group, n + 1, kind, *(v if isinstance(v, list) else [v]), kod=kod)
                    for n, v in enumerate(values)]
        return entries(*{
            (MEASURANDS, VALUE): (REAL, [real(self.voltage), real(-5)]),
            (STATES, VALUE): (DOUBLE_POINT, [bytes([ON]), bytes([OFF])]),
            (COUNTERS, VALUE): (UNSIGNED, [struct.pack("<I", n) for n in (70000, 5)]),
            (SETTINGS, NAME): (TEXT, [b"I>", b"U<", b"t"]),
            (SETTINGS, PRECISION): (UNSIGNED, [[b"\2", b"\3"]] * 3),
            (SETTINGS, UNIT): (TEXT, [b"A", b"V", b"s"]),
            (SETTINGS, RANGE): (REAL, [[real(0), real(100), real(0.25)]] * 3),
            (SETTINGS, VALUE): (REAL, map(real, self.settings)),
            (CHANNELS, NAME): (TEXT, [b"iL1", b"uL1,\r\nE", b"Trip"]),
            (CHANNELS, UNIT): (TEXT, [b"A", b"kV"]),
            (CHANNELS, VALUE): (UNSIGNED, [b"\0"]),
        }[group, kod])

    def write(self, asdu):
        inf, sets, rest = asdu[5], [], asdu[8:]
        while rest:
            sets.append(rest[:6 + rest[4] * rest[5]])
            rest = rest[len(sets[-1]):]
        if inf == PREPARE:
            self.prepared = sets
            # With this identifier a relay without heads has its confirmation sent back.
            return self.generic(44, inf, sets, asdu[6] if self.headed else 0x81)
        for group, entry, _, kind, _, _, *value in (sets or self.prepared) if inf == EXECUTE else []:
            if group == SETTINGS:
                self.settings[entry - 1] = (int.from_bytes(value, "little") if kind < 5
                                            else struct.unpack("<f", bytes(value))[0])
            elif group == SYSTEM:
                self.setting_group = value[0]
            else:
                self.operated.append((group, entry, value[0]))
                self.moved.append((self.address, entry, value[0]))
        return self.generic(40, inf, sets, asdu[6])

    def event(self, group, entry, state, time):
        """time: hour, minute, milliseconds."""
        tag = struct.pack("<BHBB", state, time[2], time[1], time[0])
        self.send(self.generic(1, 244, [data_set(group, entry, TIMED, tag)]))

    # --- disturbance records

    def disturbance(self, kind, layout, *fields, count=0x81):
        return bytes([kind, count, 31, self.address, 128, 0]) + struct.pack("<" + layout, *fields)

    def list_record(self):
        self.send(self.disturbance(23, "HBHBBBBB", FAULT, 1, 2010, 15, 10, 5, 3, 24, count=1))

    def transfer(self, order, channel):
        def end(what, channel=0):
            return self.disturbance(31, "BBHB", what, 1, FAULT, channel)

        def samples(first):
            part = SAMPLES[channel][first:first + 25]
            return self.disturbance(30, f"BBHB{'H' if self.wide_counts else 'B'}H{len(part)}h", 0, 1,
                                    FAULT, channel, len(part), first, *part)

        if order == 1:
            self.selections += 1
            return [self.disturbance(26, "BBHHBHHHBB", 0, 1, FAULT, 1, 2, 60, 1000, 1900, 15, 10)]
        if order == 2:
            return [self.disturbance(28, "HH", 0, FAULT)]
        if order == 16:
            return [self.disturbance(29, "HBHBBB", FAULT, 1, at, 128, 68, state)
                    for at, state in ((0, OFF), (TRIP_AT, ON))] + [end(38)]
        if order == 8:
            return [*map(samples, (0, 25, 50)), end(35, channel)]
        self.acknowledged.append(order)
        later = [c for c in SAMPLES if c > channel]
        if order in (66, 68):
            return [self.disturbance(27, "BBHBfff", 0, 1, FAULT, later[0], 600, 5, 4)
                    if later else end(32)]
        return [b""]
