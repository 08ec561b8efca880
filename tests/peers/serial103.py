"""Both ends of an IEC 60870-5-103 line, after the standard.

    with Bus(gateway.serial[1], [Relay(1), Relay(2)]) as bus: ...   # answers in a thread
    master = Master(gateway.serial[2], 5)
    master.send(asdu); master.until(lambda asdu: asdu[0] == 8)

Both keep the frames of their line in `frames`, for dissect().
"""

import collections
import select
import struct
import subprocess
import tempfile
import threading

from sandbox import wait_for

FUN = 160
OFF, ON = 1, 2
SAMPLES = {1: [0, 100, -100, 50], 5: [7, 8, 9, -10]}
FAULT = struct.pack("<HBBBBB", 2345, 15, 10, 5, 3, 24)  # 2024-03-05 10:15:02.345


def frame(control, address, asdu=b""):
    body = bytes([control, address]) + asdu
    head = bytes([0x68, len(body), len(body), 0x68]) if asdu else b"\x10"
    return head + body + bytes([sum(body) % 256, 0x16])


def take(line):
    """Whole frame, control field, address and ASDU of the next frame; None until it is there."""
    line.poll()
    got = line.got
    if len(got) < 5 or (got[0] == 0x68 and len(got) < got[1] + 6):
        return None
    body = got[4:4 + got[1]] if got[0] == 0x68 else got[1:3]
    whole = frame(body[0], body[1], body[2:])
    assert got.startswith(whole), f"a bad frame: {got.hex(' ')}"
    line.got = got[len(whole):]
    return whole, body[0], body[1], body[2:]


def data_set(group, entry, kind, value):
    return bytes([group, entry, 1, kind, len(value), 1]) + value


def data_sets(asdu):
    """Group, entry and value bytes."""
    at = 8
    for _ in range(asdu[7] & 0x3F):
        end = at + 6 + asdu[at + 4] * asdu[at + 5]
        yield asdu[at], asdu[at + 1], asdu[at + 6:end]
        at = end


class Relay:
    FORMS = {1: (7, "<f"), 2: (4, "<h"), 3: (3, "<B")}  # of the settings

    def __init__(self, address, has_record=False):
        self.address, self.has_record = address, has_record
        self.states = {16: OFF, 17: ON, 68: OFF}
        self.settings, self.prepared, self.energy = {1: 1.5, 2: 20, 3: 1}, {}, 70000
        self.operated, self.selected, self.clock, self.mute = [], None, None, False
        self.urgent = collections.deque()
        self.fcb = self.last = None

    def say(self, kind, cause, fun, inf, rest=b"", vsq=0x81):
        self.urgent.append(bytes([kind, vsq, cause, self.address, fun, inf]) + bytes(rest))

    def trip(self):
        self.states[68] = ON
        self.say(2, 1, FUN, 68, struct.pack("<BHHHBBB", ON, 35, 12, 56789, 34, 0, 0))

    def answer(self, control, asdu):
        function, fcb = control & 15, control & 0x20
        if function in (0, 7):
            self.fcb = 0
            if function == 0:  # the whole unit, with all that it has kept
                self.urgent.clear()
            self.say(5, 3 if function else 4, 255, 2 if function else 3, b"\2SCRIPTED\0\0\0\1")
            return frame(0x20, self.address)
        assert control & 0x10 and self.fcb is not None, f"{control:02X} without a reset or FCV"
        if fcb != self.fcb:
            self.fcb, self.last = fcb, self.fresh(function, asdu)
        return self.last

    def fresh(self, function, asdu):
        if function == 3:
            assert asdu[3] == self.address
            {6: self.set_clock, 7: self.interrogation, 10: self.write, 20: self.command,
             21: self.read, 24: self.order, 25: self.order}[asdu[0]](asdu)
            return frame(0x20, self.address) if self.urgent else b"\xE5"
        if function == 11:
            data = struct.pack("<6B2h", 9, 2, 2, self.address, FUN, 148, self.address * 800, -40)
        elif self.urgent:
            data = self.urgent.popleft()
        else:
            return b"\xE5"
        return frame(0x28 if self.urgent else 8, self.address, data)

    def set_clock(self, asdu):
        self.clock = asdu[6:]
        self.urgent.append(asdu)

    def interrogation(self, asdu):
        for inf, state in self.states.items():
            self.say(1, 9, FUN, inf, [state, 0, 0, 0, 0, asdu[6]])
        self.say(8, 10, 255, 0, asdu[6:])

    def command(self, asdu):
        self.operated.append((asdu[5], asdu[6]))
        self.say(1, 20, asdu[4], asdu[5], [asdu[6], 0, 0, 0, 0, asdu[7]])

    def read(self, asdu):
        sets = {2: [data_set(2, n, kind, struct.pack(form, self.settings[n]))
                    for n, (kind, form) in self.FORMS.items()],
                7: [data_set(7, 1, 7, struct.pack("<f", 49.5))],
                8: [data_set(8, 1, 3, struct.pack("<I", self.energy))]}[asdu[8]]
        self.say(10, 42, 254, asdu[5], bytes([asdu[6], len(sets)]) + b"".join(sets))

    def write(self, asdu):
        inf, sets, good = asdu[5], list(data_sets(asdu)), True
        if sets and sets[0][0] == 11:
            good = inf == 249 or self.selected == sets
            self.selected = sets if inf == 249 else None
            if good and inf == 250:
                self.operated.append(("entry", sets[0][2][0]))
        elif inf == 249:
            self.prepared = {n: struct.unpack(self.FORMS[n][1], value)[0] for _, n, value in sets}
            good = all(value <= 100 for value in self.prepared.values())
        else:
            self.settings.update(self.prepared if inf == 250 else {})
            self.prepared = {}
        self.say(10, 41 if not good else 44 if inf == 249 else 40, 254, inf, asdu[6:])

    def order(self, asdu):
        too, acc = asdu[6], asdu[10]

        def send(kind, form, *values, vsq=0x81):
            self.say(kind, 31, FUN, 0, struct.pack("<" + form, *values), vsq)

        def channel(number):
            send(27, "BBHBfff", 0, 1, 12, number, 600, 5, 100)

        if too == 24:
            send(23, "HB7s", 12, 1, FAULT, vsq=1) if self.has_record else send(23, "", vsq=0)
        elif too == 1:
            send(26, "BBHHBHHHBB", 0, 1, 12, 1, 2, 4, 1000, 2343, 15, 10)
        elif too == 2:
            send(28, "BBH", 0, 0, 12)
        elif too == 16:
            send(29, "HBH3B", 12, 1, 0, FUN, 68, OFF)
            send(29, "HBH3B", 12, 1, 2, FUN, 68, ON)
            send(31, "BBHB", 38, 1, 12, 0)
        elif too == 68 or (too, acc) == (66, 1):
            channel(1 if too == 68 else 5)
        elif too == 8:
            send(30, "BBHBBH4h", 0, 1, 12, acc, 4, 0, *SAMPLES[acc])
            send(31, "BBHB", 35, 1, 12, acc)
        elif too == 66:
            send(31, "BBHB", 32, 1, 12, 0)


class Bus(threading.Thread):
    def __init__(self, line, relays):
        super().__init__(daemon=True)
        self.line, self.relays = line, {relay.address: relay for relay in relays}
        self.frames, self.running, self.failure = [], True, None

    def run(self):
        try:
            while self.running:
                select.select([self.line.fd], [], [], 0.05)
                while request := take(self.line):
                    whole, control, address, asdu = request
                    self.frames.append(whole)
                    if address in self.relays and not self.relays[address].mute:
                        answer = self.relays[address].answer(control, asdu)
                        self.frames.append(answer)
                        self.line.send(answer)
        except Exception as failure:
            self.failure = failure

    def __enter__(self):
        self.start()
        return self

    def __exit__(self, *_):
        self.running = False
        self.join()
        if self.failure:
            raise self.failure


class Master:
    def __init__(self, line, address):
        self.line, self.address = line, address
        self.fcb, self.acd, self.frames = 0, False, []
        assert self.exchange(0x40)[0] == 0

    def exchange(self, control, asdu=b""):
        if control & 0x10:
            self.fcb ^= 0x20
            control |= self.fcb
        self.line.send(frame(control, self.address, asdu))
        answer = []
        wait_for(lambda: answer.append(take(self.line)) or answer[-1], "an answer")
        whole, control, address, asdu = answer[-1]
        assert address == self.address and not control & 0x40
        self.frames.append(whole)
        self.acd = bool(control & 0x20)
        return control & 15, asdu

    def send(self, kind, cause, fun, inf, rest):
        asdu = bytes([kind, 0x81, cause, self.address, fun, inf]) + bytes(rest)
        assert self.exchange(0x53, asdu)[0] == 0, "no acknowledgement"

    def until(self, wanted):
        """Polls, for class 1 only on ACD, and gives the ASDUs up to the wanted one."""
        got = []

        def there():
            if asdu := self.exchange(0x5A if self.acd else 0x5B)[1]:
                got.append(asdu)
            return asdu and wanted(asdu)
        wait_for(there, lambda: f"an ASDU, got {[asdu.hex(' ') for asdu in got]}")
        return got

    def write(self, inf, *sets):
        """A generic write, and the cause of its answer."""
        self.send(10, 40, 254, inf, bytes([9, len(sets)]) + b"".join(sets))
        return self.until(lambda asdu: asdu[0] == 10 and asdu[5] == inf)[-1][2]


def dissect(frames, *fields):
    """What tshark makes of each frame: these fields, and its complaints."""
    with tempfile.NamedTemporaryFile(suffix=".pcap") as file:
        file.write(struct.pack("<IHHiIII", 0xA1B2C3D4, 2, 4, 0, 0, 65535, 101))
        sent = 0
        for data in frames:
            packet = struct.pack(">BBHHHBBHII", 0x45, 0, 40 + len(data), 0, 0, 64, 6, 0, 1, 2)
            packet += struct.pack(">HHIIBBHHH", 40000, 10103, sent, 1, 0x50, 0x18, 65535, 0, 0) + data
            file.write(struct.pack("<IIII", 0, 0, len(packet), len(packet)) + packet)
            sent += len(data)
        file.flush()
        names = [f"iec60870_5_103.{field}" for field in fields] + ["_ws.expert.message"]
        output = subprocess.run(
            ["tshark", "-r", file.name, "-d", "tcp.port==10103,iec60870_5_103", "-T", "fields",
             "-o", "tcp.analyze_sequence_numbers:false", *(w for name in names for w in ("-e", name))],
            check=True, capture_output=True, text=True).stdout
    return [tuple(int(text, 0) if text[:1].isdigit() else text or None for text in line.split("\t"))
            for line in output.splitlines()]
