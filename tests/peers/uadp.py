"""A subscriber of OPC UA PubSub behind a broker.Broker, written from the standard. node-opcua
reads the descriptions in meta frames, and has to agree about the headers of key frames.

    with NodePeer("uadp.js") as judge:
        feeder = Subscriber(cloud, judge, "plant/", "meter_M1_feeder1_1001")
        feeder.expect("t", {"Port40Telemeter2": (0, 230.0)})    # quality and value, without time
        feeder.expect_file("FaultRecord@1.zip")                 # its content

What comes before the first meta frame, as the leftovers of a lost connection do, is passed over.
From then on a frame of another version, a delta frame before a key frame and a missing chunk each
fail the test.
"""

import io
import struct

import sandbox

KEY, DELTA = 0, 1
WRITERS = {"t": 1000, "e": 1001, "f": 2000}
FORMATS = {1: "?", 3: "B", 6: "i", 7: "I", 8: "q", 10: "f", 13: "q"}  # by built-in type
STRING, BYTE_STRING = 12, 15


class Reader(io.BytesIO):
    def take(self, layout):
        values = struct.unpack("<" + layout, self.read(struct.calcsize("<" + layout)))
        return values if len(values) > 1 else values[0]

    def text(self):
        length = max(0, self.take("i"))
        data = self.read(length)
        assert len(data) == length
        return data

    def structure(self, members):
        return tuple(self.text() if m in (STRING, BYTE_STRING) else self.take(FORMATS[m])
                     for m in members)


class Subscriber:
    def __init__(self, cloud, judge, prefix, publisher, decrypt=lambda payload: payload):
        self.cloud, self.judge, self.publisher, self.decrypt = cloud, judge, publisher, decrypt
        self.topic = f"{prefix}{publisher}/o/opcua/v3/u/"
        self.meta, self.values, self.partial = {}, {}, {}  # by "t", "e" and "f"
        self.frames = []  # (kind, KEY or DELTA, {field: members})

    def poll(self):
        for message in [m for m in list(self.cloud.messages) if m.topic.startswith(self.topic)]:
            self.cloud.messages.remove(message)
            self._read(*message.topic[len(self.topic):].split("/"), self.decrypt(message.payload))

    def expect(self, kind, wanted):
        def there():
            self.poll()
            shown = {n: (v[0], *v[2:]) for n, v in self.values.get(kind, {}).items()}
            return all(shown.get(name) == value for name, value in wanted.items())
        sandbox.wait_for(there, lambda: f"{wanted}; there is {self.values.get(kind)}")

    def files(self):
        self.poll()
        return [file for kind, _, fields in self.frames if kind == "f" for file in fields.values()]

    def expect_file(self, start):
        path = f"{self.publisher}@{start}".encode()
        return sandbox.wait_for(lambda: [f for f in self.files() if f[1].startswith(path)],
                                f"the file {start}")[0][0]

    def _read(self, sort, kind, message):
        if sort == "d" and kind not in self.meta:
            return
        data = Reader(message)
        first, second = data.take("BB")
        third = data.take("B") if second & 0x80 else 0
        chunk = third & 1
        assert (first, second & 0x7F, third & ~1) == (
            (0xF1, 4, 0) if sort == "d" else (0xD1 if chunk else 0x91, 4, 8)), message[:3]
        assert data.text().decode() == self.publisher
        if sort == "d":
            assert data.take("BH") == (1, WRITERS[kind])
        if chunk:
            assert data.take("H") == (WRITERS[kind] if sort == "d" else 0)
            data = self._join(sort + kind, data)
        elif sort == "d":
            assert data.take("BH") == (1, WRITERS[kind])
        if data and sort == "m":
            self._describe(kind, data)
        elif data:
            self._frame(kind, data, None if chunk else message)

    def _join(self, key, data):
        _, offset, total = data.take("HII")
        whole = self.partial.get(key, b"") if offset else b""
        assert len(whole) == offset, "a chunk is missing"
        whole = self.partial[key] = whole + data.text()
        return Reader(whole) if len(whole) == total else None

    def _describe(self, kind, data):
        response, _, writer = data.take("BHH")
        assert (response, writer) == (2, WRITERS[kind])
        rest = data.read()
        meta = self.meta[kind] = self.judge.ask("metaData", bytes=rest.hex())
        assert rest[meta["length"]:] == bytes(4), "a good status ends a meta frame"

    def _frame(self, kind, data, message):
        flags, more, sequence, time, version, _ = data.take("BBHqII")
        assert (flags, more & ~1) == (0xEB, 0x10) and version == self.meta[kind]["version"]
        fields = self.meta[kind]["fields"]
        if more & 1 == KEY:
            self.values[kind] = {}
            named = iter(fields)
        else:
            named = (fields[data.take("H")] for _ in range(data.take("H")))
        values = {field["name"]: data.structure(field["members"]) for field in named}
        assert not data.read()
        self.values[kind].update(values)
        self.frames.append((kind, more & 1, values))
        if more & 1 == KEY and message:
            judged = self.judge.ask("keyFrame", bytes=message.hex())
            assert abs(judged.pop("time") - (time / 1e7 - 11644473600)) < 0.01
            assert judged == {"publisher": self.publisher, "group": WRITERS[kind], "valid": True,
                              "writers": [WRITERS[kind]], "type": KEY, "encoding": 1,
                              "sequence": sequence, "version": version}, judged
