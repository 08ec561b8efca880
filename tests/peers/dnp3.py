"""DNP3 as the tests speak it: an outstation in the field, a master, and a tap on a line whose
every frame tshark judges."""

import os
import select
import socket
import struct
import subprocess
import tempfile
import threading

MASTER, USER_DATA = 0x80, 0x44
FIR, FIN, CON = 0x80, 0x40, 0x20  # of a fragment; a piece has them the other way round
SELECT, OPERATE, DIRECT_OPERATE = 3, 4, 5
NO_SELECT = 2  # a control's status


def crc(data):
    value = 0
    for byte in data:
        value ^= byte
        for _ in range(8):
            value = value >> 1 ^ (0xA6BC if value & 1 else 0)
    return struct.pack("<H", value ^ 0xFFFF)


def frame(control, to, own, data=b""):
    head = struct.pack("<BBBBHH", 5, 0x64, 5 + len(data), control, to, own)
    blocks = [data[i:i + 16] for i in range(0, len(data), 16)]
    return head + crc(head) + b"".join(block + crc(block) for block in blocks)


def take_frame(stream):
    """The first frame, unpacked and as it stands, and what follows it."""
    if len(stream) < 10:
        return None, b"", stream
    length = stream[2] - 5
    end = 10 + length + 2 * -(-length // 16)
    if len(stream) < end:
        return None, b"", stream
    raw = stream[:end]
    data = b"".join(raw[i:min(i + 16, end - 2)] for i in range(10, end, 18))
    if frame(raw[3], *struct.unpack("<HH", raw[4:8]), data) != raw:
        raise AssertionError(f"a frame that is wrong in itself: {raw.hex(' ')}")
    return (raw[3], data), raw, stream[end:]


class Peer:
    """One side of a conversation over anything with a file number."""

    def __init__(self, line, own, peer, control):
        self.fd = line if isinstance(line, int) else line.fileno()
        self.line, self.own, self.peer, self.control = line, own, peer, control
        self.stream, self.fragment, self.transport = b"", b"", 0
        self.is_master, self.kept = bool(control & MASTER), []  # as a Tap keeps it

    def link(self, control, data=b""):
        raw = frame(control, self.peer, self.own, data)
        self.kept.append((self.is_master, raw))
        os.write(self.fd, raw)

    def say(self, fragment):
        for at in range(0, len(fragment), 249):
            head = self.transport | (at == 0) << 6 | (at + 249 >= len(fragment)) << 7
            self.transport = self.transport + 1 & 63
            self.link(self.control, bytes([head]) + fragment[at:at + 249])

    def hear(self, seconds=60):
        """The next whole fragment, or the control byte of a frame without data."""
        while True:
            got, raw, self.stream = take_frame(self.stream)
            if got is None:
                if not select.select([self.fd], [], [], seconds)[0]:
                    raise AssertionError("nothing was said")
                more = os.read(self.fd, 65536)
                if not more:
                    raise ConnectionError
                self.stream += more
                continue
            control, data = got
            self.kept.append((not self.is_master, raw))
            assert bool(control & MASTER) != self.is_master, f"the wrong direction: {raw.hex(' ')}"
            if not data:
                return control
            self.fragment = (b"" if data[0] & 0x40 else self.fragment) + data[1:]
            if data[0] & 0x80:
                return self.fragment


class Station(Peer):
    """A master that takes only what the standard lets it expect."""

    SIZES = {(1, 2): 1, (2, 1): 1, (2, 2): 7, (20, 1): 5, (30, 2): 3, (32, 2): 3, (12, 1): 11}

    def __init__(self, line, own, outstation):
        super().__init__(line, own, outstation, MASTER | USER_DATA)
        self.sequence, self.fragments = 13, 0

    def ask(self, function, objects=""):
        """The indications of the response, and its objects as {(group, variation): {index: bytes}}."""
        sequence = self.sequence = self.sequence + 1 & 15
        self.say(bytes([FIR | FIN | sequence, function]) + bytes.fromhex(objects))
        found, first = {}, True
        while True:
            fragment = self.hear()
            self.fragments += 1
            assert fragment[0] & 0x9F == first * FIR | sequence, f"{sequence}: {fragment.hex(' ')}"
            assert fragment[1] == 0x81 and len(fragment) <= 2048
            self.read(fragment[4:], found)
            if fragment[0] & CON:
                self.say(bytes([FIR | FIN | sequence, 0]))
            if fragment[0] & FIN:
                return fragment[2:4], found
            assert fragment[0] & CON, "a fragment that isn't the last asks for its confirmation"
            sequence, first = sequence + 1 & 15, False

    def command(self, function, index, close):
        """Whether the outstation takes it."""
        block = struct.pack("<BBIIB", 0x41 if close else 0x81, 1, 100, 100, 0)
        found = self.ask(function, (struct.pack("<BBBHH", 12, 1, 0x28, 1, index) + block).hex())[1]
        assert list(found[12, 1]) == [index], found
        return found[12, 1][index] == block

    def read(self, data, found):
        while data:
            group, variation, qualifier, a, b = struct.unpack("<BBBHH", data[:7])
            objects = found.setdefault((group, variation), {})
            # Events come with their indexes, static data by ranges.
            assert qualifier == (0x28 if group in (2, 12, 32) else 0x01), data[:7].hex(" ")
            if (group, variation) == (1, 1):
                objects.update((a + i, data[7 + i // 8] >> i % 8 & 1) for i in range(b - a + 1))
                end = 7 + (b - a + 8) // 8
            elif qualifier == 0x01:
                size = self.SIZES[group, variation]
                end = 7 + size * (b - a + 1)
                objects.update(enumerate((data[i:i + size] for i in range(7, end, size)), a))
            else:
                size = 2 + self.SIZES[group, variation]
                end = 5 + size * a
                objects.update((data[i] | data[i + 1] << 8, data[i + 2:i + size])
                               for i in range(5, end, size))
            assert end <= len(data), "an object is cut"
            data = data[end:]


class Field(threading.Thread):
    """An outstation, or several when `own` is a tuple: `objects` are what a read of a group gets.
    `controls` has what was asked for; `moved` has address, index and code of what was done: a
    direct operation, or one that follows its selection at once."""

    def __init__(self, connection, own, master, objects):
        super().__init__(daemon=True)
        self.peer = Peer(connection, own, master, USER_DATA)
        self.objects, self.controls, self.written, self.indications = objects, [], [], b"\0\0"
        self.resets, self.links = 0, []
        self.addresses, self.selected, self.moved = own if isinstance(own, tuple) else (own,), {}, []
        self.start()

    def stop(self):
        self.peer.line.shutdown(socket.SHUT_RDWR)
        self.join()  # its number may belong to another connection after this
        self.peer.line.close()

    def run(self):
        try:
            while True:
                heard = self.peer.hear(3600)
                self.peer.own, = struct.unpack_from("<H", self.peer.kept[-1][1], 4)
                if self.peer.own not in self.addresses:
                    continue
                if heard == MASTER | 0x40:
                    self.resets += 1
                    self.peer.link(0x00)
                elif isinstance(heard, bytes):
                    self.answer(heard)
                else:
                    self.links.append(heard)
        except (OSError, ConnectionError):
            pass

    def answer(self, request):
        sequence, function, objects = request[0] & 15, request[1], request[2:]
        if function == 0:
            return
        answer, selected = b"", self.selected.pop(self.peer.own, None)
        if function == 1:
            keys = [tuple(objects[i:i + 2]) for i in range(0, len(objects), 3)]
            answer = b"".join(self.objects.get(key, b"") for key in keys)
            for key in keys:  # events are told once
                if key[0] == 60 and key[1] > 1:
                    self.objects.pop(key, None)
        elif function in (SELECT, OPERATE, DIRECT_OPERATE):
            self.controls.append((function, struct.unpack("<H", objects[5:7])[0], objects[7]))
            answer = objects
            if function == SELECT:
                self.selected[self.peer.own] = (sequence + 1 & 15, objects)
            elif function == DIRECT_OPERATE or selected == (sequence, objects):
                self.moved.append((self.peer.own, *self.controls[-1][1:]))
            else:
                answer = objects[:-1] + bytes([NO_SELECT])
        elif function == 2:
            self.written.append(objects)
        self.peer.say(bytes([FIR | FIN | sequence, 0x81]) + self.indications + answer)


class Tap(threading.Thread):
    """Carries bytes between two ends and keeps them."""

    def __init__(self, left, right):
        super().__init__(daemon=True)
        self.ends = [end if isinstance(end, int) else end.fileno() for end in (left, right)]
        self.kept, self.sockets = [], (left, right)
        self.start()

    def run(self):
        while True:
            for fd in select.select(self.ends, [], [])[0]:
                from_left = fd == self.ends[0]
                try:
                    data = os.read(fd, 65536)
                    if not data:
                        return
                    self.kept.append((from_left, data))
                    os.write(self.ends[from_left], data)
                except OSError:
                    return


def count_frames(kept):
    """The whole frames in it; wrong ones fail the test."""
    count = 0
    for side in True, False:
        stream = b"".join(data for from_left, data in kept if from_left == side)
        while raw := take_frame(stream)[1]:
            count, stream = count + 1, stream[len(raw):]
    return count


def judge(kept):
    """What tshark reads in it: how many frames, which objects, and every complaint but those of
    the outstation itself."""
    ends = (b"\xc0\xa8\x01\x02", 33333), (b"\xc0\xa8\x01\x03", 20000)
    sent = [1, 1]
    with tempfile.NamedTemporaryFile(suffix=".pcap") as file:
        file.write(struct.pack("<IHHiIII", 0xA1B2C3D4, 2, 4, 0, 0, 65535, 101))
        for from_left, data in kept:
            for at in range(0, len(data), 1400):
                part = data[at:at + 1400]
                (source, source_port), (target, target_port) = ends if from_left else ends[::-1]
                tcp = struct.pack(">HHIIBBHHH", source_port, target_port, sent[from_left],
                                  sent[not from_left], 0x50, 0x18, 65535, 0, 0)
                sent[from_left] += len(part)
                packet = struct.pack(">BBHHHBBH4s4s", 0x45, 0, 40 + len(part), 0, 0, 64, 6, 0,
                                     source, target) + tcp + part
                file.write(struct.pack("<IIII", 0, 0, len(packet), len(packet)) + packet)
        file.flush()
        fields = ["dnp3.start", "dnp3.al.obj", "_ws.expert.message"]
        output = subprocess.run(
            ["tshark", "-r", file.name, "-o", "tcp.analyze_sequence_numbers:false", "-T", "fields",
             *(word for field in fields for word in ("-e", field))],
            check=True, capture_output=True, text=True).stdout
    starts, objects, complaints = zip(*(line.split("\t") for line in output.splitlines()))
    return (sum(len(field.split(",")) for field in starts if field),
            {int(number, 16) for field in objects for number in field.split(",") if number},
            [text for text in complaints if text and text != "IIN Abnormality"])
