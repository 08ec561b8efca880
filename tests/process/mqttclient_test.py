"""The MQTT client against mosquitto, and against brokers that misbehave."""

import collections
import itertools
import os
import pathlib
import select
import signal
import socket
import subprocess
import tempfile
import threading
import time
import unittest

import broker
import sandbox
from sandbox import LOCAL, wait_for

VERSIONS = ("311", "5")


class Client:
    """mqttclient_gateway.cpp; it subscribes to down/#."""

    def __init__(self, *options, setup=":"):
        self.errors = tempfile.TemporaryFile()
        self.process = subprocess.Popen(
            ["unshare", "-m", "sh", "-ec", f'mount -t tmpfs none /opt; {setup}; exec "$@"', "sh",
             os.environ["VELOX_MQTTCLIENT"], "down/#", *map(str, options)],
            stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=self.errors,
            preexec_fn=sandbox._die_with_parent)
        self.output = sandbox.Line(self.process.stdout)

    def ask(self, order):
        self.process.stdin.write(order.encode() + b"\n")
        self.process.stdin.flush()
        self.output.expect(b"= ")
        return self.output.expect(b"\n").decode().strip()

    def until(self, order, answer):
        wait_for(lambda: self.ask(order) == answer, lambda: f"{order}: {answer}\n{self.stderr}")

    def take(self):
        return wait_for(lambda: (got := self.ask("take")) != "none" and got, "a message")

    @property
    def stderr(self):
        return os.pread(self.errors.fileno(), 1 << 20, 0).decode()

    def __enter__(self):
        return self

    def __exit__(self, kind, *_):
        if self.process.poll() is None:
            self.process.communicate(timeout=sandbox.PATIENCE)
            assert kind or self.process.returncode == 0, self.stderr


class Peer(threading.Thread):
    """A broker by the book, but that it may stop reading (`reads`) or answering (`answers`). It
    throws away what is published on `ignored`, and the first `unheard` unsubscriptions. Whether it
    grants a subscription is grants(topic, how often it was asked before); None throws it away, too.
    What is published on "slow" it confirms behind the fifth unsubscription, or number `slow`."""

    def __init__(self, listener, version, ignored=b"-", grants=lambda *_: True, unheard=0, slow=5):
        super().__init__(daemon=True)
        self.listener, self.version = listener, version
        self.ignored, self.grants, self.unheard, self.slow = ignored, grants, unheard, slow
        self.asked, self.granted = [], set()  # topics
        self.late, self.questions = b"", 0
        self.reads = self.answers = True
        self.start()

    def run(self):
        stream = sandbox.Stream(self.listener.accept()[0])
        more = b"\0" if self.version == "5" else b""  # no properties
        try:
            while True:
                first = stream.read(1)[0]
                body = stream.read(broker._length(stream.read))
                if first >> 4 == 14:
                    return  # it says goodbye
                wait_for(lambda: self.reads, "the end of the stall")
                topic = 2 + int.from_bytes(body[:2], "big")
                nothing = more and b"\0\x11"  # there was no such subscription
                answer = {1: (0x20, b"\0\0" + more), 3: (0x40, body[topic:topic + 2]),
                          10: (0xB0, body[:2] + nothing), 12: (0xD0, b"")}
                if first >> 4 == 8:
                    self._subscribe(stream, body[:2] + more, body[len(more) + 4:-1].decode())
                elif first >> 4 == 3 and body[2:topic] == b"slow":
                    self.late = broker._packet(*answer[3])
                elif self._hears(first, body[2:topic]):
                    stream.send(broker._packet(*answer[first >> 4]))
                self.questions += first >> 4 == 10
                if self.late and self.questions == self.slow:
                    stream.send(self.late)
                    self.late = b""
        except ConnectionError:
            pass

    def _hears(self, first, topic):
        if first >> 4 == 10 and self.questions < self.unheard:
            return False
        return self.answers and first != 0x30 and not (first >> 4 == 3 and topic == self.ignored)

    def _subscribe(self, stream, head, topic):
        grants = self.grants(topic, self.asked.count(topic)) if self.answers else None
        self.asked.append(topic)
        if grants:
            self.granted.add(topic)
        if grants is not None:
            refusal = b"\x87" if self.version == "5" else b"\x80"
            stream.send(broker._packet(0x90, head + (b"\0" if grants else refusal)))


class Connection(unittest.TestCase):
    def test_every_version_publishes_and_receives(self):
        for version, level, qos in (("31", 1, 0), ("311", 2, 1), ("5", 5, 0), ("5", 5, 2)):
            with self.subTest(version), broker.Broker(users={"scada": "secret"}) as cloud, \
                    Client("-V", version, "-q", qos, "-u", "scada", "-P", "secret", "-r") as client:
                cloud.wait_log(f"as probe (p{level}, c1, k20, u'scada')")
                cloud.wait_log(f"down/# (QoS {qos})")
                client.until("state", "1 0")
                self.assertEqual(client.ask("publish up hello"), "0")
                client.until("receipt", "delivered")
                message = cloud.expect("up")
                self.assertEqual((message.payload, message.qos, message.retained),
                                 (b"hello", 1, True))  # whoever asks for a receipt gets QoS 1
                for payload in (b"", b"a\0b", b"c"):
                    cloud.publish("down/x", payload)
                self.assertEqual([client.take(), client.take()], ["down/x 0 610062", "down/x 0 63"])

    def test_properties_of_version_5(self):
        with broker.Broker() as cloud, Client("-V", 5, "-v", "--message-expiry", 3600,
                                              "--user-property", "site", "A") as client:
            client.until("state", "1 0")
            client.ask("publish down/echo x")
            properties = cloud.expect("down/echo").properties
            self.assertIn(b"\x26\0\4site\0\1A", properties)
            self.assertRegex(properties, b"\x02\0\0\x0e[\0-\x10]")  # what is left of the hour
            self.assertIn("Property name USER_PROPERTY key site value A;", client.take())

    def test_a_wrong_password_is_no_connection(self):
        for version in VERSIONS:
            with self.subTest(version), broker.Broker(users={"scada": "secret"}), \
                    Client("-V", version, "-u", "scada", "-P", "guess") as client:
                wait_for(lambda: "commid=0 Connect failed" in client.stderr, "the failure")
                self.assertIn("rc the broker refuses the user name or password\n", client.stderr)
                self.assertEqual(client.ask("state"), "0 0")

    def test_why_a_broker_begins_to_refuse_stands_in_the_log_once(self):
        refusal = "rc the broker refuses the user name or password\n"
        for version in VERSIONS:
            with self.subTest(version), \
                    Client("-V", version, "-u", "scada", "-P", "secret", setup="mkdir /opt/app") as client:
                log = pathlib.Path(f"/proc/{client.process.pid}/root/opt/app/veloxrunning.log")
                for count in (1, 2):
                    with broker.Broker(users={"scada": "secret"}):
                        client.until("state", f"1 {count - 1}")
                    client.until("state", f"0 {count}")
                    before = client.stderr.count(refusal)
                    with broker.Broker(users={"scada": "changed"}):
                        wait_for(lambda: client.stderr.count(refusal) == before + 2, "two refusals")
                    client.ask("state")
                    self.assertEqual(log.read_text().count(refusal), count)

    def test_the_will_is_for_a_death_and_not_for_a_goodbye(self):
        for version in VERSIONS:
            with self.subTest(version), broker.Broker() as cloud:
                for last_words in ("left", "died"):
                    with Client("-V", version, "--will-topic", "will", "--will-payload", last_words,
                                "--will-qos", 1, "--will-retain") as client:
                        client.until("state", "1 0")
                        client.ask(f"publish last {last_words}")
                        if last_words == "died":
                            client.process.kill()
                            client.process.wait()
                will = cloud.expect("will")
                self.assertEqual((will.text, will.qos, will.retained), ("died", 1, True))
                self.assertEqual(cloud.expect("last").text, "left")

    def test_what_the_broker_kept_is_marked(self):
        with broker.Broker() as cloud:
            cloud.publish("down/old", "1", retain=True)
            with Client("-V", 5) as client:
                self.assertEqual(client.take(), "down/old 1 31")
                cloud.publish("down/new", "2", retain=True)
                self.assertEqual(client.take(), "down/new 0 32")

    def test_of_a_flood_the_newest_wait(self):
        with broker.Broker() as cloud, Client("-V", "311", "-q", 1) as client:
            cloud.wait_subscribed("down/#")
            subprocess.run(["mosquitto_pub", "-l", "-t", "down/n"], check=True,
                           input="".join(f"{n}\n" for n in range(1, 1101)).encode())
            cloud.expect("down/n", lambda message: message.text == "1100")
            client.ask("publish up x")  # its acknowledgement comes behind them
            client.until("receipt", "delivered")
            self.assertEqual(client.take(), "down/n 0 " + b"101".hex())

    def test_a_broker_of_version_5_keeps_what_is_too_large_for_the_board(self):
        largest = 1 << 20  # that a driver takes
        with broker.Broker() as cloud:
            cloud.publish("down/kept", 5 * largest * b"x", retain=True)
            with Client("-V", 5) as client:
                cloud.wait_subscribed("down/#")
                cloud.publish("down/new", largest * b"x")
                topic, _, payload = client.take().split()
                self.assertEqual((topic, len(payload)), ("down/new", 2 * largest))

    def test_a_topic_that_would_end_the_connection_is_refused(self):
        with broker.Broker(), Client("-V", "311") as client:
            client.until("state", "1 0")
            self.assertEqual(client.ask("publish up/# x"), "-1")
            self.assertEqual(client.ask("receipt"), "failed")
            self.assertEqual(client.ask("state"), "1 0")


class Tls(unittest.TestCase):
    def test_who_is_trusted(self):
        ours, theirs = broker.Certificates("localhost", keypass="word"), broker.Certificates()
        own = ("--cert", ours.cert, "--key", ours.key, "--keypass", "word")
        cases = {
            "its name": (True, "localhost", "--cafile", ours.ca, *own),
            "version 5": (True, "localhost", "--cafile", ours.ca, *own, "-V", 5),
            "another name": (False, LOCAL, "--cafile", ours.ca, *own),
            "another name, insecure": (True, LOCAL, "--cafile", ours.ca, *own, "--insecure"),
            "another authority": (False, "localhost", "--cafile", theirs.ca, *own, "--insecure"),
            "no certificate of its own": (False, "localhost", "--cafile", ours.ca),
        }
        with broker.Broker(tls=ours, client_certificates=True) as cloud:
            for name, (trusted, host, *options) in cases.items():
                with self.subTest(name), \
                        Client("-V", "311", "-c", f"ssl://{host}:8883", *options) as client:
                    wait_for(lambda: client.ask("state") == "1 0" or
                             "Connect failed" in client.stderr, "an outcome")
                    self.assertEqual(client.ask("publish up x"), "0" if trusted else "-3")
                    if trusted:
                        cloud.expect("up")
                    elif name == "another authority":
                        self.assertIn("rc TLS: certificate verify failed\n", client.stderr)


class Trouble(unittest.TestCase):
    def test_a_broker_that_comes_late_and_restarts(self):
        for version in VERSIONS:
            with self.subTest(version), broker.Broker(started=False) as cloud, \
                    Client("-V", version) as client:
                wait_for(lambda: "Connect failed" in client.stderr, "the failure")
                self.assertEqual(client.ask("publish up early"), "-3")
                client.ask("subscribe later")
                for losses in (0, 1):
                    cloud.restart()
                    client.until("state", f"1 {losses}")
                    for topic, wanted in (("down/x", "down/#"), ("later", "later")):
                        cloud.wait_subscribed(wanted)
                        cloud.publish(topic, "1")
                        self.assertEqual(client.take(), f"{topic} 0 31")

    def test_a_broker_that_accepts_and_never_answers(self):
        with sandbox.listen(1883, LOCAL) as mute, Client("-V", "311") as client:
            call = mute.accept()[0]
            self.assertEqual(call.recv(100)[4:8], b"MQTT")
            self.assertEqual(client.ask("state"), "0 0")
            call.settimeout(sandbox.PATIENCE)
            while call.recv(100):
                pass  # until it gives up
            mute.close()
            with broker.Broker():
                client.until("state", "1 0")

    def test_a_broker_that_freezes_fails_what_is_under_way(self):
        with broker.Broker() as cloud, Client("-V", "311", "-q", 0, "-k", 2) as client:
            client.until("state", "1 0")
            cloud.process.send_signal(signal.SIGSTOP)  # the socket goes on taking what comes
            self.assertEqual(client.ask("publish up x"), "0")
            client.until("receipt", "failed")
            self.assertEqual(client.ask("state"), "0 1")

    def test_a_link_that_stalls_recovers_and_dies(self):
        for version in VERSIONS:
            with self.subTest(version), sandbox.listen(1883, LOCAL) as listener, \
                    Client("-V", version, "-q", 1, "-k", 2, "--trace", "protocol") as client:
                # The sockets are to be full before a ping is due.
                listener.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 17)
                peer = Peer(listener, version)
                client.until("state", "1 0")
                peer.reads = False
                for _ in range(6):
                    client.ask("publish up " + 1_000_000 * "x")  # more than the sockets hold
                # From now on the library doesn't ping.
                wait_for(lambda: "Couldn't send PINGREQ" in client.stderr, "a stalled socket")
                peer.reads = True
                healthy = time.monotonic() + 4  # two keep-alives
                while time.monotonic() < healthy:
                    client.ask("publish up x")
                    client.until("receipt", "delivered")
                self.assertEqual(client.ask("state"), "1 0")
                peer.answers = False
                client.until("state", "0 1")

    def test_what_the_broker_throws_away_has_failed(self):
        for version in VERSIONS:
            with self.subTest(version), sandbox.listen(1883, LOCAL) as listener, \
                    Client("-V", version, "-q", 1, "-k", 2) as client:
                Peer(listener, version, ignored=b"lost")
                client.until("state", "1 0")
                client.ask("publish lost x")
                client.until("receipt", "failed")
                client.ask("publish up x")
                client.until("receipt", "delivered")
                self.assertEqual(client.ask("state"), "1 0")

    def test_a_question_that_is_thrown_away_is_asked_again(self):
        with sandbox.listen(1883, LOCAL) as listener, \
                Client("-V", "311", "-q", 1, "-k", 2) as client:
            Peer(listener, "311", ignored=b"lost", unheard=1)
            client.until("state", "1 0")
            client.ask("publish lost x")

            def failed():
                client.ask("send up x")  # the others are confirmed all the time
                return client.ask("receipt") == "failed"
            wait_for(failed, "the end of the publish")
            self.assertEqual(client.ask("state"), "1 0")

    def test_a_slow_platform_has_time_however_short_the_keep_alive(self):
        with sandbox.listen(1883, LOCAL) as listener, \
                Client("-V", "311", "-q", 1, "-k", 2) as client:
            Peer(listener, "311")
            client.until("state", "1 0")
            client.ask("publish slow x")
            wait_for(lambda: client.ask("receipt") != "pending", "the broker's word")
            self.assertEqual(client.ask("receipt"), "delivered")

    def test_a_slow_platform_has_time_while_questions_are_repeated(self):
        with sandbox.listen(1883, LOCAL) as listener, \
                Client("-V", "311", "-q", 1, "-k", 2) as client:
            peer = Peer(listener, "311", ignored=b"lost", unheard=12, slow=15)
            client.until("state", "1 0")
            client.ask("publish lost x")
            wait_for(lambda: peer.questions, "the first question")
            client.ask("publish slow x")

            def settled():
                client.ask("send up x")  # the others are confirmed all the time
                return client.ask("receipt") != "pending"
            wait_for(settled, "the broker's word")
            self.assertEqual(client.ask("receipt"), "delivered")

    def test_what_the_broker_throws_away_does_not_fill_the_memory(self):
        with sandbox.listen(1883, LOCAL) as listener, \
                Client("-V", "311", "-q", 1, "-k", 2) as client:
            Peer(listener, "311", ignored=b"lost")
            client.until("state", "1 0")
            for _ in range(17):
                client.ask("publish lost " + 1_000_000 * "x")
            client.until("state", "0 1")

    def test_what_the_broker_never_answers_does_not_fill_the_memory(self):
        with sandbox.listen(1883, LOCAL) as listener, \
                Client("-V", "311", "-q", 1, "-k", 2) as client:
            Peer(listener, "311", grants=lambda *_: None, unheard=1 << 30)
            client.until("state", "1 0")
            for i in range(300):
                client.ask(f"subscribe {i}" + 60_000 * "x")

            def ended():
                client.ask("send up x")
                return client.ask("state") == "0 1"
            wait_for(ended, "the end of the connection")

    def test_the_log_names_a_subscription_that_the_broker_refuses(self):
        for version in VERSIONS:
            with self.subTest(version), sandbox.listen(1883, LOCAL) as listener, \
                    Client("-V", version, "--quiet", setup="mkdir /opt/app") as client:
                log = pathlib.Path(f"/proc/{client.process.pid}/root/opt/app/veloxrunning.log")
                Peer(listener, version, grants=lambda *_: False)
                wait_for(lambda: client.ask("state") == "1 0" and
                         "the broker refuses the subscription to down/#" in log.read_text(),
                         "the refusal")

    def test_a_subscription_that_is_not_granted_at_once_is_asked_for_again(self):
        for version, first in itertools.product(VERSIONS, (False, None)):
            with self.subTest(version, first=first), sandbox.listen(1883, LOCAL) as listener, \
                    Client("-V", version, "-k", 2, setup="mkdir /opt/app") as client:
                log = pathlib.Path(f"/proc/{client.process.pid}/root/opt/app/veloxrunning.log")
                client.ask("subscribe later")
                at_once = 2 if version == "311" else 1  # so often each leaves behind a first connect
                peer = Peer(listener, version, grants=lambda topic, count: topic == "later" or
                            count > at_once or first)
                wait_for(lambda: "down/#" in peer.granted, "the subscription")
                self.assertLess(peer.asked.count("later"), peer.asked.count("down/#"))
                client.ask("state")
                self.assertEqual(log.read_text().count("the subscription to down/#"), 1)

    def test_a_platform_that_takes_ten_subscriptions_a_second_grants_all(self):
        with sandbox.listen(1883, LOCAL) as listener, Client("-V", "311", "-k", 2) as client:
            taken = collections.deque(maxlen=10)

            def grants(*_):
                if len(taken) == 10 and time.monotonic() < taken[0] + 0.5:
                    return None
                taken.append(time.monotonic())
                return True
            peer = Peer(listener, "311", grants=grants)
            topics = {f"down{i}" for i in range(40)}
            for topic in topics:
                client.ask(f"subscribe {topic}")
            wait_for(lambda: topics < peer.granted, lambda: f"all; it has {peer.granted}")

    def test_into_reserve_on_a_stalled_line_and_back(self):
        for version in VERSIONS:
            with self.subTest(version), broker.Broker() as cloud, \
                    Client("-V", version, "-q", 1, "-k", 2, setup="mkdir /opt/app") as client:
                log = pathlib.Path(f"/proc/{client.process.pid}/root/opt/app/veloxrunning.log")
                client.until("state", "1 0")
                cloud.process.send_signal(signal.SIGSTOP)
                for _ in range(6):
                    client.ask("publish up " + 1_000_000 * "x")  # more than the sockets hold
                client.ask("rest 1")
                wait_for(lambda: client.ask("state") and "leaves the broker" in log.read_text(),
                         "the goodbye")
                cloud.restart()
                client.ask("rest 0")
                client.until("state", "1 1")
                client.ask("publish up back")
                client.until("receipt", "delivered")
                self.assertEqual(cloud.expect("up").text, "back")  # the others were told as failed

    def test_a_slow_line_brings_its_documents(self):
        with sandbox.listen(1883, LOCAL) as listener, Client("-V", "311", "-k", 2) as client:
            call = listener.accept()[0]
            call.recv(100)
            call.sendall(bytes.fromhex("20 02 00 00"))
            client.until("state", "1 0")
            client.ask("publish up x")  # the answer to this comes behind them
            for _ in range(2):
                document = broker._packet(0x30, broker._text("down/x") + 1000 * b"x")
                end = time.monotonic() + 6  # three keep-alives
                while time.monotonic() < end:
                    call.sendall(document[:10])
                    document = document[10:]
                    time.sleep(0.1)
                call.sendall(document)
                self.assertEqual(client.take(), "down/x 0 " + 1000 * "78")
            self.assertEqual(client.ask("state"), "1 0")

    def test_a_broker_of_version_5_that_says_goodbye(self):
        with sandbox.listen(1883, LOCAL) as listener, Client("-V", 5) as client:
            call = listener.accept()[0]
            call.recv(100)
            call.sendall(bytes.fromhex("20 03 00 00 00"))
            client.until("state", "1 0")
            call.sendall(bytes.fromhex("e0 02 8b 00"))  # server shutting down
            client.until("state", "0 1")

    def test_a_neighbour_s_dead_name_server_holds_nobody_up(self):
        setup = (f"echo nameserver {LOCAL} >/opt/r; echo options timeout:30 attempts:1 >>/opt/r; "
                 "mount --bind /opt/r /etc/resolv.conf")
        with sandbox.datagrams(53, LOCAL) as names, broker.Broker() as cloud, \
                Client("-V", "311", "-q", 1, setup=setup) as client:
            client.until("state", "1 0")
            client.ask("neighbour broker.invalid")
            questions = [names.recvfrom(512)]
            self.assertEqual(client.ask("publish up x"), "0")
            cloud.expect("up")  # while the look-up still waits
            client.until("receipt", "delivered")

            def refused():
                while select.select([names], [], [], 0)[0]:
                    questions.append(names.recvfrom(512))
                while questions:
                    question, asker = questions.pop()
                    names.sendto(question[:2] + b"\x81\x83" + question[4:], asker)  # no such name
                return "commid=1 Connect failed" in client.stderr
            wait_for(refused, "the failure")
            names.close()


if __name__ == "__main__":
    sandbox.main()
