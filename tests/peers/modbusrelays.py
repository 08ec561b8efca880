"""Protection relays that speak Modbus, with the registers of example/sites/modbusrelays.

    relays = {1: Sepam(), 2: L90()}
    Bus(relays, line=gateway.serial[1])        # or port=7502
    relays[1].events.append(TIME)              # an event of its second point
    relays[1].record = ...                     # each says what a record of its kind is

A relay whose `silent` is set answers nothing.
"""

import select
import struct
import threading

import sandbox


def crc(frame):
    value = 0xFFFF
    for byte in frame:
        value ^= byte
        for _ in range(8):
            value = value >> 1 ^ (0xA001 if value & 1 else 0)
    return struct.pack("<H", value)


def words(*values):
    return b"".join(struct.pack(">H", value & 0xFFFF) for value in values)


def stamp(t):
    """The eight bytes in which most of them tell a datetime."""
    return struct.pack(">HBBBBH", t.year - 2000, t.month, t.day, t.hour, t.minute,
                       t.second * 1000 + t.microsecond // 1000)


class Relay:
    """Plain registers, of which the first input is on. What isn't plain is in read() and write()."""
    registers = {100: words(35, 7)}
    clock_at = None

    def __init__(self):
        self.memory = {start + i: data[2 * i:2 * i + 2]
                       for start, data in self.registers.items() for i in range(len(data) // 2)}
        self.events, self.record, self.clock, self.silent = [], None, None, False
        self.counted = False  # it has told how many events it has

    def answer(self, request):
        function = request[0]
        if function == 7:
            return bytes([7, self.status()])
        address, count = struct.unpack(">HH", request[1:5])
        if function == 2:
            return bytes([2, (count + 7) // 8]) + b"\1".ljust((count + 7) // 8, b"\0")
        if function in (3, 4):
            data = self.read(address, count).ljust(2 * count, b"\0")[:2 * count]
            return bytes([function, len(data)]) + data
        data = request[6:] if function == 16 else request[3:5]
        if address == self.clock_at:
            self.clock = data
        else:
            self.write(address, data)
        return request[:5]

    def read(self, address, count):
        return b"".join(self.memory.get(address + i, b"\0\0") for i in range(count))

    def write(self, address, data):
        for i in range(0, len(data), 2):
            self.memory[address + i // 2] = data[i:i + 2]


class Sepam(Relay):
    """record: (time, cfg, dat)"""
    registers, clock_at = {262: words(35, 7)}, 2
    settings, exchange, unit, stream = struct.pack(">II", 500, 7), 0, b"", b""

    def read(self, address, count):
        if address == 64:
            return bytes([3, len(self.events)]) + b"".join(
                words(0x800, 0x1011, 0, 1) + stamp(t) for t in self.events)
        if address == 7680:
            return self.unit + self.settings
        if address == 8708 and self.record:
            time, cfg, dat = self.record
            return struct.pack(">4xHIH", len(cfg), len(dat), 1) + stamp(time)
        if address == 8960 and self.stream:
            return bytes([self.exchange, len(self.stream[:248])]) + self.stream[:248]
        return super().read(address, count)

    def write(self, address, data):
        if (address, data) == (64, b"\3\0"):
            self.events.clear()
        elif address == 7680 + 128:
            self.unit = data
        elif address == 7680 + 256:
            self.settings = data[2:]
        elif (address, data) == (8704, stamp(self.record[0])):
            self.stream = self.record[1] + self.record[2]
        elif (address, data) == (8960, bytes([self.exchange, 0])):
            self.stream, self.exchange = self.stream[248:], self.exchange + 1


class L90(Relay):
    """record: (cfg, dat), its number 17"""
    registers = {6144: struct.pack(">fH", 0.5, 7), 20480: struct.pack(">Hf", 500, 7.5)}
    clock_at, file, position = 16800, b"", 0

    def read(self, address, count):
        if address == 12288:
            self.counted = True
            return struct.pack(">III", len(self.events), len(self.events), 0)
        if address == 12304:
            return struct.pack(">HHI", 17, 1 if self.record else 0, 1700000000)
        if address == 12800:
            start, block = self.position, self.file[self.position:self.position + 244]
            self.position += len(block)
            return struct.pack(">IH", start, len(block)) + block
        return super().read(address, count)

    def write(self, address, data):
        name, self.position = data.rstrip(b"\0").decode(), 0
        if name.startswith("EVT"):
            lines = [f"SHORT_EVENT,{i + 1},{t:%b %d %Y %H:%M:%S.%f},1A2B,Trip\r\n"
                     for i, t in enumerate(self.events)][int(name[3:-4]) - 1:]
            self.file = ("FORMAT,SHORT_EVENT,Number,Time,Cause,Text\r\n" + "".join(lines)).encode()
        else:
            self.file = dict(zip(("OSC17.CFG", "OSC17.DAT"), self.record))[name]


class F650(Relay):
    def read(self, address, count):
        if address == 200:
            self.counted = True
            return words(len(self.events))
        if address >= 0xFD00:
            t = self.events[address - 0xFD00]
            since = t - t.replace(2000, 1, 1, 0, 0, 0, 0)
            return words(1, 161, 1) + struct.pack(">Q", round(since.total_seconds() * 1000))
        return super().read(address, count)


class Abb(Relay):
    def answer(self, request):
        if request[0] == 21:
            self.clock = request[9:]
            return request
        if request[0] != 20:
            return super().answer(request)
        data = words(len(self.events))
        if request[3:5] == words(12):
            data = words(9, 0, 2, 0, 0, 0, 0) + stamp(self.events.pop(0))[1:] + b"\0"
        return bytes([20, len(data) + 2, len(data) + 1, 6]) + data


class Hlt(Relay):
    clock_at = 300

    def answer(self, request):
        if request[:3] != b"\3" + words(200):
            return super().answer(request)
        if not self.events:
            return b"\3\0"
        t = self.events.pop(0)
        return b"\3\x0A\1\1" + stamp(t)[1:6] + bytes([t.second]) + words(t.microsecond // 1000)


class Sel551(Relay):
    registers, clock_at = {100: words(35, 7), 200: words(0x10)}, 300


class Micom(Relay):
    clock_at = 2048

    def status(self):
        return (4 if self.events else 0) | (0x10 if self.record else 0)


class P127(Micom):
    """record: (time, nine channels of samples). It falls silent at the channel `fails_at`."""
    registers = {48: words(35000, 0, 7, 0), 16: words(1), 512: words(1000, 7)}
    channel, fails_at = 0, None

    def read(self, address, count):
        if address == 13824:
            return words(52, 0, 4, 0) + stamp(self.events[0])
        if address == 15616:
            return words(1, 1) + stamp(self.record[0]) if self.record else b""
        if 14336 <= address < 14336 + 9:
            self.channel = address - 14336
            self.silent = self.channel == self.fails_at
            return words(len(self.record[1][self.channel]), 0, 0, 1, 1, 0, 0, 1, 1)
        if 2304 <= address < 8704:
            page, first = divmod(address - 2304, 256)
            return words(*self.record[1][self.channel][250 * page + first:])
        return super().read(address, count)

    def write(self, address, data):
        self.events.pop(0) if address == 1037 else super().write(address, data)


class P63x(Micom):
    """record: (time, channels of samples), in pages of 16"""
    registers = {100: words(35, 7), 512: words(1000, 7)}

    def read(self, address, count):
        if address == 13824:
            return words(0, 1, 0x0902, 0) + stamp(self.events[0])
        if address == 15616:
            return words(0x2000, 0x400, len(self.record[1]), 16)
        if address == 0x2080:
            return words(1) + stamp(self.record[0])
        if 0x2000 <= address < 0x2080:
            samples, first = len(self.record[1][address - 0x2000]), 0x4000 + address - 0x2000
            pages, rest = divmod(samples - 1, 16)
            return words(samples, *[0] * 8, first, first + 256 * pages, rest + 1)
        if address >= 0x4000:
            page, channel = divmod(address - 0x4000, 256)
            return words(*self.record[1][channel][16 * page:])
        return super().read(address, count)

    def write(self, address, data):
        if address != 1024:
            super().write(address, data)
        elif data == words(0x1000):
            self.record = None
        else:
            self.events.pop(0)


class P14x(Micom):
    """record: (cfg, dat)"""
    registers = {100: words(0, 35000, 0, 7), 722: words(0, 1), 512: words(1000, 7)}
    files = []

    def read(self, address, count):
        if address == 0:
            return words(self.status())
        if address == 200:
            return stamp(self.events[0])[::-1] + words(0, 0, 0, 513, 0x8000 | 300)
        if address == 800:
            return words(2 if self.files[0] else 3 if self.files[1:] else 4)
        if address == 801:
            return words(len(self.files[0][:254]) // 2)
        return self.files[0] if address == 802 else super().read(address, count)

    def write(self, address, data):
        order = data[1]
        if address != 399:
            super().write(address, data)
        elif order == 2:
            self.events.pop(0)
        elif order == 4:
            self.files = list(self.record)
        elif order == 16:
            self.files[0] = self.files[0][254:]
        elif order == 32:
            self.files.pop(0)
        elif order == 8:
            self.record = None


class Bus(threading.Thread):
    """The relays of a serial line, or of a TCP port."""

    def __init__(self, relays, line=None, port=None):
        super().__init__(daemon=True)
        self.relays, self.line, self.ended = relays, line, False
        self.door = port and sandbox.listen(port, sandbox.LOCAL)
        self.start()

    def run(self):
        while not self.ended:
            ready = select.select([s for s in (self.door, self.line and self.line.fd) if s], [], [], 0.05)[0]
            if self.door in ready:
                self.line = sandbox.Line(self.door.accept()[0])
            elif ready:
                had = len(self.line.got)
                self.line.poll()
                if self.door and len(self.line.got) == had:
                    self.line.close()
                    self.line = None
                else:
                    self.serve(self.line.got)

    def serve(self, got):
        if self.door:
            if len(got) < 6 or len(got) < 6 + got[5]:
                return
            frame, self.line.got = got[6:6 + got[5]], got[6 + got[5]:]
        else:
            end = next((n for n in range(4, len(got) + 1) if crc(got[:n]) == b"\0\0"), None)
            if end is None:
                return
            end += got[end:] == b"\0"  # a check sum may end with a zero
            frame, self.line.got = got[:end - 2], got[end:]
        relay = self.relays[frame[0]]
        if not relay.silent:
            reply = frame[:1] + relay.answer(frame[1:])
            self.line.send(got[:4] + words(len(reply)) + reply if self.door else reply + crc(reply))
        self.serve(self.line.got)

    def stop(self):
        self.ended = True
        self.join()
        if self.door:
            self.door.close()
            if self.line:
                self.line.close()
