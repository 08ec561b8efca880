"""An IEC 61850 client and an IED's end of an association, written from ISO 9506 and
IEC 61850-8-1, and a tap for tshark.

    client = Client(("127.0.0.1", 10102))
    client.read("BAY1CTRL/CSWI1$ST$Pos")            # [Bits("10"), Bits("0" * 13), Time(...)]
    client.write("BAY1CTRL/LLN0$RP$urcb01$RptEna", True)    # None, or the DataAccessError
    names, values = client.unasked()

It numbers its presentation contexts in another way than the gateway does, and sends small TPDUs.
"""

import contextlib
import socket
import struct
import subprocess
import tempfile
import threading
import time

import sandbox


class Bits(str):
    """As written: "01"."""


class Unsigned(int):
    pass


class Time(float):
    pass


class EntryTime(float):
    """Milliseconds of the day, and days since 1984."""


class Failure(int):
    """A DataAccessError in place of a value."""


class Refused(Exception):
    """An error or a reject in place of a response."""


def tlv(tag, *parts):
    body = b"".join(parts)
    size = bytes([len(body)]) if len(body) < 128 else b"\x82" + struct.pack(">H", len(body))
    return tag.to_bytes(1 if tag < 256 else 2, "big") + size + body


def number(tag, value):
    return tlv(tag, value.to_bytes(value.bit_length() // 8 + 1, "big", signed=True))


def elements(data):
    """[(tag, contents)]"""
    found = []
    while data:
        width = 2 if data[0] & 0x1F == 0x1F else 1
        tag, size, data = int.from_bytes(data[:width], "big"), data[width], data[width + 1:]
        if size > 128:
            size, data = int.from_bytes(data[:size - 128], "big"), data[size - 128:]
        assert size <= len(data)
        found.append((tag, data[:size]))
        data = data[size:]
    return found


def inside(data, *tags):
    for tag in tags:
        data = dict(elements(data))[tag]
    return data


def encode(value):
    if isinstance(value, Bits):
        padded = value + "0" * (-len(value) % 8)
        return tlv(0x84, bytes([-len(value) % 8]), int(padded, 2).to_bytes(len(padded) // 8, "big"))
    if isinstance(value, Time):
        return tlv(0x91, int(value * 2**24).to_bytes(7, "big"), b"\0")
    if isinstance(value, EntryTime):
        days, seconds = divmod(value, 86400)
        return tlv(0x8C, struct.pack(">IH", int(seconds * 1000), int(days) - 5113))
    if isinstance(value, float):
        return tlv(0x87, struct.pack(">Bf", 8, value))
    if isinstance(value, int):
        return number({bool: 0x83, Unsigned: 0x86}.get(type(value), 0x85), value)
    if isinstance(value, list):
        return tlv(0xA2, *map(encode, value))
    return tlv(0x8A, value.encode()) if isinstance(value, str) else tlv(0x89, value)


def decode(tag, body):
    whole = int.from_bytes(body, "big", signed=True)
    return {0x80: lambda: Failure(whole), 0x83: lambda: whole != 0,
            0x85: lambda: whole, 0x86: lambda: whole,
            0x84: lambda: Bits("".join(f"{b:08b}" for b in body[1:])[:len(body) * 8 - 8 - body[0]]),
            0x87: lambda: struct.unpack(">f", body[1:])[0], 0x8A: body.decode,
            0x91: lambda: Time(int.from_bytes(body[:7], "big") / 2**24),
            0xA2: lambda: values_of(body)}.get(tag, lambda: body)()


def values_of(data):
    return [decode(*one) for one in elements(data)]


def name(reference):
    if reference.startswith("@"):
        return tlv(0x82, reference[1:].encode())
    return tlv(0xA1, *(tlv(0x1A, part.encode()) for part in reference.split("/")))


def variables(references):
    return tlv(0xA0, *(tlv(0x30, tlv(0xA0, name(one))) for one in references))


def reference_of(tag, body):
    return "/".join(part.decode() for _, part in elements(body)) if tag == 0xA1 else body.decode()


def order(on, test=False):
    """The value of Oper and SBOw. Cancel has all but the last."""
    return [on, [2, b"test"], Unsigned(7), Time(1.7e9), test, Bits("00")]


ACSE, MMS = 7, 9
SYNTAXES = {ACSE: "52010001", MMS: "28ca220201"}


def in_context(tag, context, data):
    return tlv(tag, number(2, context), tlv(0xA0, data))


class Client:
    context = MMS

    def __init__(self, address, most=65000):
        self.line = sandbox.connect(address)
        self.invoked, self.waiting = 1000, []
        self.packet(bytes.fromhex("11 E0 0000 0005 00 C0 01 07 C1 02 0001 C2 02 0001"))
        assert self.tpdu()[:4] == bytes.fromhex("11 D0 0005")
        initiate = tlv(0xA8, number(0x80, most), number(0x81, 5), number(0x82, 5), number(0x83, 10),
                       tlv(0xA4, number(0x80, 1), tlv(0x81, b"\x05\xF1\0"), tlv(0x82, b"\3" + bytes(11))))
        aarq = tlv(0x60, tlv(0xA1, tlv(6, bytes.fromhex("28ca220203"))),
                   tlv(0xBE, in_context(0x28, MMS, initiate)))
        contexts = (tlv(0x30, number(2, n), tlv(6, bytes.fromhex(oid)), tlv(0x30, tlv(6, b"\x51\1")))
                    for n, oid in SYNTAXES.items())
        cp = tlv(0x31, tlv(0xA0, number(0x80, 1)),
                 tlv(0xA2, tlv(0xA4, *contexts), tlv(0x61, in_context(0x30, ACSE, aarq))))
        items = bytes.fromhex("05 06 130100 160102 14 02 0002 C1") + bytes([len(cp)]) + cp
        self.put(bytes([13, len(items)]) + items)
        assert self.get()[0] == 14

    def packet(self, tpdu):
        self.line.send(struct.pack(">BBH", 3, 0, 4 + len(tpdu)) + tpdu)

    def tpdu(self):
        return self.line.read(struct.unpack(">HH", self.line.read(4))[1] - 4)

    def put(self, message):
        for at in range(0, len(message), 125):
            self.packet(bytes([2, 0xF0, 0x80 * (at + 125 >= len(message))]) + message[at:at + 125])

    def get(self):
        message = b""
        while True:
            tpdu = self.tpdu()
            assert len(tpdu) <= 128
            message += tpdu[3:]
            if tpdu[2] & 0x80:
                return message

    def send(self, pdu):
        self.put(b"\1\0\1\0" + tlv(0x61, in_context(0x30, self.context, pdu)))

    def receive(self):
        message = self.get()
        if message[0] == 25:
            raise ConnectionAbortedError
        return elements(inside(message[4:], 0x61, 0x30, 0xA0))[0]

    def ask(self, service):
        """The contents of the response's service."""
        self.invoked += 1
        self.send(tlv(0xA0, number(2, self.invoked), service))
        while True:
            tag, body = self.receive()
            if tag != 0xA3:
                break
            self.waiting.append(body)
        (_, invoked), (_, answer) = elements(body)
        assert int.from_bytes(invoked, "big") == self.invoked
        if tag != 0xA1:
            raise Refused(tag, answer)
        return answer

    def unasked(self):
        """The names and the values of the next information report."""
        body = self.waiting.pop(0) if self.waiting else self.receive()[1]
        (kind, names), (_, values) = elements(inside(body, 0xA0))
        found = elements(names) if kind == 0xA1 else [
            elements(inside(one, 0xA0))[0] for _, one in elements(names)]
        return [reference_of(*one) for one in found], values_of(values)

    def names(self, kind, domain=None):
        """Of variables (0), data sets (2) or logical devices (9)."""
        found, more = [], True
        while more:
            answer = self.ask(tlv(0xA1, tlv(0xA0, number(0x80, kind)),
                                  tlv(0xA1, tlv(0x81, domain.encode()) if domain else tlv(0x80)),
                                  tlv(0x82, found[-1].encode()) if found else b""))
            found += [one.decode() for _, one in elements(inside(answer, 0xA0))]
            more = inside(answer, 0x81) != b"\0"
        return found

    def read(self, *references):
        values = values_of(inside(self.ask(tlv(0xA4, tlv(0xA1, variables(references)))), 0xA1))
        return values if len(references) > 1 else values[0]

    def read_set(self, reference):
        return values_of(inside(self.ask(tlv(0xA4, tlv(0xA1, tlv(0xA1, name(reference))))), 0xA1))

    def write(self, reference, value):
        (tag, body), = elements(self.ask(tlv(0xA5, variables([reference]), tlv(0xA0, encode(value)))))
        return None if tag == 0x81 else body[0]

    def define(self, reference, *members):
        self.ask(tlv(0xAB, name(reference), variables(members)))

    def delete(self, reference):
        """How many were found, and how many deleted."""
        answer = self.ask(tlv(0xAD, number(0x80, 0), tlv(0xA1, name(reference))))
        return inside(answer, 0x80)[0], inside(answer, 0x81)[0]

    def release(self):
        self.send(tlv(0x8B))
        while self.receive()[0] != 0x8C:
            pass
        data = tlv(0x61, in_context(0x30, ACSE, tlv(0x62, number(0x80, 0))))
        self.put(bytes([9, len(data) + 2, 0xC1, len(data)]) + data)
        assert self.get()[0] == 10
        self.line.close()


class Ied(Client):
    """Takes the next call at a listener. The test plays the rest with request() and answer()."""

    def __init__(self, listener=None, connection=None):
        self.line = sandbox.Stream(connection) if connection else sandbox.Line(listener.accept()[0])
        self.packet(bytes.fromhex("09 D0") + self.tpdu()[4:6] + bytes.fromhex("0005 00 C0 01 07"))
        call = self.get()
        proposed = elements(inside(call[call.index(b"\xC1", 20) + 2:], 0x31, 0xA2, 0xA4))
        acse, self.context = (inside(one, 2)[0] for _, one in proposed)
        initiate = tlv(0xA9, number(0x80, 2000), number(0x81, 1), number(0x82, 1))
        aare = tlv(0x61, tlv(0xA2, number(2, 0)), tlv(0xBE, in_context(0x28, self.context, initiate)))
        cpa = tlv(0x31, tlv(0xA0, number(0x80, 1)), tlv(0xA2, tlv(0x61, in_context(0x30, acse, aare))))
        self.put(bytes([14, len(cpa) + 2, 0xC1, len(cpa)]) + cpa)

    def request(self):
        """The service's tag and contents."""
        (_, self.invoked), service = elements(self.receive()[1])
        return service

    def answer(self, service):
        self.send(tlv(0xA1, tlv(2, self.invoked), service))


class Bay:
    """The IED of the sample iec61850server, to any number of clients. It has no report blocks to
    give, so it is polled. `operated` has number and direction of each switch that has moved."""

    def __init__(self, address):
        self.power, self.operated = 0, []
        self.listener = sandbox.listen(address[1], address[0])
        self.listener.settimeout(None)
        threading.Thread(target=self._serve, daemon=True).start()

    def _serve(self):
        connection = self.listener.accept()[0]
        threading.Thread(target=self._serve, daemon=True).start()
        with connection, contextlib.suppress(OSError):
            ied = Ied(connection=connection)
            while True:
                self._answer(ied, *ied.request())

    def _answer(self, ied, tag, request):
        if tag == 0xA4:
            values = (self._value(*item.split("$")) for item in self._items(inside(request, 0xA1, 0xA0)))
            ied.answer(tlv(0xA4, tlv(0xA1, *(number(0x80, 10) if v is None else encode(v) for v in values))))
        elif tag == 0xA5:
            (_, names), (_, values) = elements(request)
            node, *_, service = self._items(names)[0].split("$")
            if service == "Oper":  # whoever hears the answer may look at once
                self.operated.append((int(node[-1]), values_of(values)[0][0]))
            ied.answer(tlv(0xA5, *(tlv(0x81) for _ in elements(names))))
            if service == "Oper" and node in ("CSWI3", "CSWI4"):  # enhanced security: the termination
                ied.send(tlv(0xA3, tlv(0xA0, tlv(0xA0, names), tlv(0xA0, values))))
        else:
            ied.answer(tlv(0xA2, *(tlv(0x80 + n, b"bay") for n in range(3))))  # who it is

    @staticmethod
    def _items(variables):
        return [elements(inside(one, 0xA0, 0xA1))[1][1].decode() for _, one in elements(variables)]

    def _value(self, node, *path):
        if path == ("CF", "Pos", "ctlModel"):
            return int(node[-1])
        known = [Bits("0" * 13), Time(time.time())]
        return {("MX", "TotW"): [[float(self.power)], *known], ("ST", "Pos"): [Bits("01"), *known],
                ("CO", "Pos", "SBO"): node}.get(path)


class Recorder(Bay):
    """A Bay whose buffered block keeps every move of its breakers. As IEC 61850-7-2 has it, a client
    who names an entry goes on behind it, and all others get whatever is kept."""

    BLOCK = "LLN0$BR$brcbPos01$"

    def __init__(self, address):
        self.positions, self.reports = [(Bits("01"), Time(0))] * 4, {}  # these by their entries
        super().__init__(address)

    def move(self, breaker, on, ago=0):
        self.positions[breaker - 1] = Bits("10" if on else "01"), Time(time.time() - ago)
        self._enter("010000", breaker, ago=ago)

    def _enter(self, reason, *breakers, ago=0):
        entry = struct.pack(">Q", len(self.reports) + 1)
        values = [self._value(f"CSWI{n}", "ST", "Pos") for n in breakers]
        included = "".join(str(int(n in breakers)) for n in range(1, 5))
        self.reports[entry] = ["positions", Bits("0011000100"), EntryTime(time.time() - ago), entry,
                               Bits(included), *values, *[Bits(reason)] * len(breakers)]

    def _answer(self, ied, tag, request):
        if tag == 0xAC:  # what the data set holds
            members = (tlv(0x30, tlv(0xA0, name(f"BAY1CTRL/CSWI{n}$ST$Pos"))) for n in range(1, 5))
            return ied.answer(tlv(0xAC, tlv(0x80, b"\0"), tlv(0xA1, *members)))
        written = dict(zip(self._items(elements(request)[0][1]), values_of(elements(request)[1][1]))
                       if tag == 0xA5 else ())
        if self.BLOCK + "RptEna" not in written:
            return super()._answer(ied, tag, request)
        kept, last = list(self.reports), written.get(self.BLOCK + "EntryID")
        takes = [self.BLOCK + field for field in ("RptEna", "GI", *["EntryID"] * (last in kept))]
        self._enter("000001", 1, 2, 3, 4)
        ied.answer(tlv(0xA5, *(tlv(0x81) if item in takes else number(0x80, 3) for item in written)))
        for entry in list(self.reports)[kept.index(last) + 1 if last in kept else 0:]:
            values = map(encode, self.reports[entry])
            ied.send(tlv(0xA3, tlv(0xA0, tlv(0xA1, tlv(0x80, b"RPT")), tlv(0xA0, *values))))

    def _value(self, node, *path):
        if path == ("ST", "Pos"):
            position, moved = self.positions[int(node[-1]) - 1]
            return [position, Bits("0" * 13), moved]
        fields = {"RptEna": False, "RptID": "positions", "DatSet": "BAY1CTRL/LLN0$Positions",
                  "TrgOps": Bits("011001"), "IntgPd": Unsigned(0)}
        return fields.get(path[-1]) if path[:2] == ("BR", "brcbPos01") else super()._value(node, *path)


def without_reports(frames):
    """Of whole frames those that bring an answer."""
    kept = b""
    while frames:
        size = int.from_bytes(frames[2:4], "big")
        if inside(frames[11:size], 0x61, 0x30, 0xA0)[0] != 0xA3:
            kept += frames[:size]
        frames = frames[size:]
    return kept


class Tap:
    """Stands between clients and a server, keeps what passes, and can be cut. While it is `muted`,
    reports are lost."""

    def __init__(self, address, server):
        self.server, self.talks, self.sockets, self.whole = server, [], [], True
        self.muted = False
        self.listener = sandbox.listen(address[1], address[0])
        threading.Thread(target=self._serve, daemon=True).start()

    def _serve(self):
        while True:
            try:
                near = self.listener.accept()[0]
            except OSError:
                return
            if not self.whole:
                near.close()
                continue
            far = sandbox.connect(self.server).source
            self.sockets += [near, far]
            self.talks.append([])
            for ends in (near, far, True), (far, near, False):
                threading.Thread(target=self._pump, args=(*ends, self.talks[-1]), daemon=True).start()

    def _pump(self, source, sink, from_client, talk):
        try:
            while data := source.recv(1400):
                if self.muted and not from_client:
                    data = without_reports(data)
                talk.append((from_client, data))
                sink.sendall(data)
            sink.shutdown(socket.SHUT_WR)
        except OSError:
            pass  # cut

    def cut(self):
        self.whole = False
        for one in self.sockets:
            try:
                one.shutdown(socket.SHUT_RDWR)
            except OSError:
                pass  # it had ended

    def mend(self):
        self.whole = True

    def close(self):
        self.cut()
        self.listener.shutdown(socket.SHUT_RDWR)
        self.listener.close()

    def judged(self):
        """What tshark reads: the numbers of the services asked for, and its complaints."""
        with tempfile.NamedTemporaryFile(suffix=".pcap") as file:
            file.write(struct.pack("<IHHiIII", 0xA1B2C3D4, 2, 4, 0, 0, 65535, 101))
            for n, talk in enumerate(self.talks):
                ends, sent = ((b"\xc0\xa8\1\2", 40000 + n), (b"\xc0\xa8\1\3", 102)), [1, 1]
                for from_client, data in list(talk):
                    (source, source_port), (target, target_port) = ends if from_client else ends[::-1]
                    packet = struct.pack(">BBHHHBBH4s4sHHIIBBHHH", 0x45, 0, 40 + len(data), 0, 0, 64, 6,
                                         0, source, target, source_port, target_port, sent[from_client],
                                         sent[not from_client], 0x50, 0x18, 65535, 0, 0) + data
                    sent[from_client] += len(data)
                    file.write(struct.pack("<IIII", 0, 0, len(packet), len(packet)) + packet)
            file.flush()
            output = subprocess.run(
                ["tshark", "-r", file.name, "-T", "fields", "-e", "mms.confirmedServiceRequest",
                 "-e", "_ws.expert.message"], check=True, capture_output=True, text=True).stdout
        services, complaints = zip(*(line.split("\t") for line in output.splitlines()))
        return ({int(one) for field in services for one in field.split(",") if one},
                [text for text in complaints if text])
