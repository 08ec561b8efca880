"""An MQTT broker, played by mosquitto, and the platform behind it.

    with broker.Broker() as cloud:                       # 127.0.0.1:1883; it hears every topic
        ...start the gateway...
        cloud.expect("/sys/SN1/up", lambda m: m.json["msgType"] == 1028).json
        cloud.wait_subscribed("/sys/SN1/down/#")         # before a command is sent there
        cloud.publish("/sys/SN1/down/x", {"msgType": 3000})
        cloud.restart()                                  # or stop(), and start() later

Broker(started=False) comes late. Broker(users={"scada": "secret"}) lets in only these.
Broker(tls=Certificates("localhost")) also listens with TLS, on 8883. The platform speaks MQTT 5
on a listener of its own, so it sees the properties, QoS and retain flag that a message was sent
with, and what a test asks of the gateway's listener doesn't concern it.
"""

import dataclasses
import io
import json
import pathlib
import shutil
import signal
import socket
import struct
import subprocess
import tempfile
import threading

import sandbox


@dataclasses.dataclass
class Message:
    topic: str
    payload: bytes
    qos: int
    retained: bool
    properties: bytes  # as they stand on the wire

    @property
    def json(self):
        return json.loads(self.payload)

    @property
    def text(self):
        return self.payload.decode()


class Certificates:
    """An authority (ca), a broker's certificate for `name`, and a client's (cert, key)."""

    def __init__(self, name="localhost", keypass=None):
        self._folder = tempfile.TemporaryDirectory(prefix="certificates-")
        self.folder = pathlib.Path(self._folder.name)
        self.ca, self.cert, self.key = (self.folder / n for n in ("ca.crt", "client.crt", "client.key"))
        signed = ["-CA", "ca.crt", "-CAkey", "ca.key", "-addext", "basicConstraints=CA:FALSE"]
        self._make("ca", "authority", "-noenc")
        self._make("broker", name, "-noenc", *signed, "-addext", f"subjectAltName=DNS:{name}")
        self._make("client", "gateway", *signed,
                   *(["-passout", f"pass:{keypass}"] if keypass else ["-noenc"]))

    def _make(self, file, name, *more):
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt",
                        "ec_paramgen_curve:P-256", "-subj", f"/CN={name}", "-days", "2", "-keyout",
                        f"{file}.key", "-out", f"{file}.crt", *more],
                       cwd=self.folder, check=True, capture_output=True)


def _text(text):
    data = text.encode()
    return struct.pack(">H", len(data)) + data


def _packet(first, body):
    length, rest = bytearray(), len(body)
    while True:
        rest, digit = divmod(rest, 128)
        length.append(digit | (128 if rest else 0))
        if not rest:
            return bytes([first]) + length + body


def _length(read):
    value = shift = 0
    while True:
        digit = read(1)[0]
        value |= (digit & 127) << shift
        shift += 7
        if digit < 128:
            return value


class Broker:
    def __init__(self, port=1883, address=sandbox.LOCAL, *, users=None, tls=None, tls_port=8883,
                 client_certificates=False, forbidden=(), started=True):
        self.folder = pathlib.Path(tempfile.mkdtemp(prefix="broker-"))
        self.messages = []  # what has come and no expect() has taken yet
        self.process = None
        # Started by root, mosquitto would become a user that the sandbox doesn't have.
        lines = ["user root", "per_listener_settings true", "log_type all", "log_dest stderr",
                 "max_queued_messages 0", "set_tcp_nodelay true"]
        access = ["allow_anonymous true"]
        if users:
            passwords = self.folder / "passwords"
            passwords.write_text("".join(f"{name}:{word}\n" for name, word in users.items()))
            subprocess.run(["mosquitto_passwd", "-U", passwords], check=True)
            access = ["allow_anonymous false", f"password_file {passwords}"]
        if forbidden:
            access.append(f"acl_file {self.folder}/topics")
            self.forbid(*forbidden)
        lines += [f"listener {port} {address}", *access]
        if tls:
            lines += [f"listener {tls_port} {address}", *access, f"cafile {tls.ca}",
                      f"certfile {tls.folder}/broker.crt", f"keyfile {tls.folder}/broker.key",
                      f"require_certificate {str(client_certificates).lower()}"]
        lines += [f"listener 0 {self.folder}/platform", "allow_anonymous true"]
        (self.folder / "config").write_text("\n".join(lines) + "\n")
        if started:
            self.start()

    def start(self):
        with open(self.folder / "log", "wb") as log:
            self.process = subprocess.Popen(["/usr/sbin/mosquitto", "-c", self.folder / "config"],
                                            stdout=log, stderr=log,
                                            preexec_fn=sandbox._die_with_parent)
        self.wait_log(" running")
        self.link = socket.socket(socket.AF_UNIX)
        self.link.connect(str(self.folder / "platform"))
        self.acks = 0
        self.reader = threading.Thread(target=self._read, args=(self.link.makefile("rb"),),
                                       daemon=True)
        self.reader.start()
        self.link.sendall(_packet(0x10, _text("MQTT") + b"\x05\x02\0\0\0" + _text("platform")))
        # QoS 1, not its own messages, the retain flag as it was published.
        self._ask(_packet(0x82, b"\0\1\0" + _text("#") + b"\x0d"))

    def stop(self):
        """As by a power cut: the clients get no goodbye, and retained messages are gone."""
        if self.process:
            self.process.kill()
            self.process.wait()
            self.reader.join()
            self.link.close()
            self.process = None

    def forbid(self, *topics):
        """From now on these, of a broker that has begun with some."""
        rules = ["topic readwrite #", *(f"topic deny {topic}" for topic in topics)]
        (self.folder / "topics").write_text("\n".join(rules) + "\n")
        if self.process:
            self.process.send_signal(signal.SIGHUP)

    def restart(self):
        self.stop()
        self.start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()
        shutil.rmtree(self.folder, ignore_errors=True)

    @property
    def log(self):
        """mosquitto's own, since its last start."""
        return (self.folder / "log").read_text("utf-8", "replace")

    def wait_log(self, text, count=1):
        sandbox.wait_for(lambda: self.log.count(text) >= count,
                         lambda: f"{text!r} in the broker's log:\n{self.log[-3000:]}")

    def wait_subscribed(self, topic, count=1):
        """Until a client has asked for exactly this topic filter."""
        self.wait_log(f"\t{topic} (QoS", count)

    def publish(self, topic, payload, retain=False):
        """Returns when the broker has it. payload: bytes, a text, or what becomes JSON."""
        if not isinstance(payload, (bytes, str)):
            payload = json.dumps(payload, ensure_ascii=False)
        if isinstance(payload, str):
            payload = payload.encode()
        self._ask(_packet(0x32 | retain, _text(topic) + b"\0\1\0" + payload))

    def expect(self, topic, matches=lambda message: True):
        """Takes out the oldest message of that topic for which matches() holds."""
        def there():
            for i, message in enumerate(list(self.messages)):
                if message.topic == topic and matches(message):
                    return self.messages.pop(i)
        return sandbox.wait_for(there, lambda: f"a message on {topic}; came: " + "\n".join(
            f"{m.topic} {m.payload[:300]}" for m in self.messages[-10:]))

    def seen(self, topic):
        return [message for message in self.messages if message.topic == topic]

    def forget(self):
        self.messages.clear()

    def _ask(self, packet):
        before = self.acks
        self.link.sendall(packet)
        sandbox.wait_for(lambda: self.acks > before, "the broker's acknowledgement")

    def _read(self, stream):
        try:
            while True:
                first = stream.read(1)[0]
                body = stream.read(_length(stream.read))
                if first >> 4 in (4, 9):  # PUBACK, SUBACK
                    self.acks += 1
                elif first >> 4 == 3:
                    self._arrived(first, io.BytesIO(body))
        except (IndexError, OSError, struct.error):
            stream.close()  # the broker has gone

    def _arrived(self, first, body):
        qos = first >> 1 & 3
        topic = body.read(struct.unpack(">H", body.read(2))[0]).decode()
        if qos:
            self.link.sendall(_packet(0x40, body.read(2)))
        properties = body.read(_length(body.read))
        self.messages.append(Message(topic, body.read(), qos, bool(first & 1), properties))
