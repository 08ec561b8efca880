"""The configuration tool's service, as the tool sees it: over TCP and over UDP."""

import os
import random
import signal
import socket
import struct
import unittest
import zlib

import sandbox
from sandbox import GATEWAY, PEERS, Line, port, wait_for

ECHO = os.environ["VELOX_ECHO"]
HEAD = bytes.fromhex("eb90eb90eb90")


# The check value that the gateway works out piece by piece starts anew where it happens to be 0,
# so files are the same in every run.
noise = random.Random(1).randbytes


def crc16(data):
    crc = 0xFFFF
    for byte in data:
        crc ^= byte
        for _ in range(8):
            crc = crc >> 1 ^ (0xA001 if crc & 1 else 0)
    return crc


def crc32(data):
    """Start value 0 and no final XOR, unlike zlib's."""
    return zlib.crc32(data, 0xFFFFFFFF) ^ 0xFFFFFFFF


class Frames:
    """Frames with the sync head, over a connection or from datagrams."""

    def __init__(self, send, receive):
        self.send_bytes, self.receive, self.frames = send, receive, []

    def send(self, command, data=b"", on=0):
        self.send_bytes(HEAD + struct.pack(">BHH", on, command, len(data)) + data)

    def expect(self, command):
        """The port and data of the next such frame; others are kept."""
        def there():
            self.frames += self.receive()
            return any(f[1] == command for f in self.frames)
        wait_for(there, lambda: f"frame {command:04x}, got {self.frames}")
        index = next(i for i, f in enumerate(self.frames) if f[1] == command)
        return self.frames.pop(index)[::2]

    def ask(self, command, data=b"", on=0):
        self.send(command, data, on)
        return self.expect(command | 0x8000)[1]

    def refused(self, command, data=b"", on=0):
        self.send(command, data, on)
        return self.expect(command | 0x4000)[1]


def split(stream):
    """Whole frames in front of the stream, and what is left."""
    frames = []
    while len(stream) >= 11:
        assert stream.startswith(HEAD), stream[:40]
        on, command, length = struct.unpack(">BHH", stream[6:11])
        if len(stream) < 11 + length:
            break
        frames.append((on, command, stream[11:11 + length]))
        stream = stream[11 + length:]
    return frames, stream


def tcp(peer=PEERS[0]):
    line = sandbox.connect((GATEWAY, 65025), peer)

    def receive():
        line.poll()
        frames, line.got = split(line.got)
        return frames
    tool = Frames(line.send, receive)
    tool.line = line
    return tool


def udp(peer=PEERS[0]):
    s = sandbox.datagrams(65024, peer)
    s.setblocking(False)

    def receive():
        frames = []
        try:
            while True:
                frames += split(s.recv(65536))[0]
        except BlockingIOError:
            return frames
    tool = Frames(lambda data: s.sendto(data, (GATEWAY, 65024)), receive)

    # The gateway's socket serves 5 s after it was made; until then datagrams wait in it.
    tool.send(0x0313)
    tool.expect(0x8313)
    return tool


class Upload:
    """One file on its way up, block by block."""

    def __init__(self, tool, command, data, *, block, check, prefix=b""):
        self.tool, self.command, self.prefix = tool, command, prefix
        value = struct.pack(">H", crc16(data)) if check == 2 else struct.pack(">I", crc32(data))
        stream = struct.pack(">I", len(data) + check) + data + value
        self.blocks = [stream[i:i + block] for i in range(0, len(stream), block)]
        if prefix and len(stream) % block == 0:
            self.blocks.append(b"")  # this form counts one byte more

    def frame(self, number):
        return self.prefix + struct.pack(">H", number) + self.blocks[number]

    def send(self, until=None, times=1):
        for number in range(len(self.blocks))[:until]:
            for _ in range(times):
                answer = self.tool.ask(self.command, self.frame(number))
        return answer


def download(tool, command, *, check, extra=0, prefix=b"", times=1):
    def ask(number):
        for _ in range(times):
            block = tool.ask(command, prefix + struct.pack(">H", number))
        return block
    block = ask(0)
    stream, number = block[2:], 0
    length = struct.unpack(">I", stream[:4])[0]
    while len(stream) < 4 + length + extra:
        number += 1
        block = ask(number)
        assert struct.unpack(">H", block[:2])[0] == number
        stream += block[2:]
    data, value = stream[4:-check], stream[-check:]
    assert value == (struct.pack(">H", crc16(data)) if check == 2 else
                     struct.pack(">I", crc32(data)))
    return data


def points(number, **more):
    return port(number, "HJ212", serial="9600,N,8,1", ai=150, di=4, pi=2,
                table="1,ST,k,V,1,0,100,0,,,,,150,,,,1,100,,,,,2,STATE_INVERT,1,3", **more)


class Service(unittest.TestCase):
    def start(self, *ports, **more):
        gateway = self.enterContext(sandbox.start({"config.ini": sandbox.config(*ports)}, **more))
        gateway.wait_running()
        return gateway

    def test_who_and_where(self):
        gateway = self.start(port(1, "bypass", serial="9600,N,8,1"), serial=1)
        tool = tcp()
        info = tool.ask(0x0101)
        self.assertEqual(info[:4], bytes([192, 168, 1, 10]))
        self.assertEqual(info[16:].split(b"\0")[0], b"VT4100")
        names = b""
        while len(part := tool.ask(0x0201, struct.pack(">H", len(names) // 512))) == 514:
            names += part[2:]
        names += part[2:]
        self.assertEqual(names.split(b"\0")[:3], [b"bypass", b"DNP3.0", b"BUBANCDT"])
        self.assertEqual(len(names.split(b"\0")), 61)
        self.assertIn("端口参数配置信息".encode("gb2312"), tool.ask(0x0203, b"\0\0"))
        self.assertEqual(tool.ask(0x0203, b"\0\x50"), b"\0\x50")
        cpu, memory, disk = struct.unpack(">Iff", tool.ask(0x0205))
        with open("/proc/meminfo") as f:
            kb = {w[0]: int(w[1]) for w in map(str.split, f)}
        self.assertLessEqual(cpu, 100)
        self.assertAlmostEqual(memory, 100 - 100 * kb["MemAvailable:"] / kb["MemTotal:"], delta=5)
        stat = os.statvfs("/")
        self.assertAlmostEqual(disk, 100 - 100 * stat.f_bfree / stat.f_blocks, delta=1)
        year, month, day = struct.unpack(">HBB", tool.ask(0x0313)[:4])
        self.assertTrue(year >= 2024 and 1 <= month <= 12 and 1 <= day <= 31)
        self.assertEqual(gateway.wait_log("entry loop"), None)

    def test_addresses(self):
        gateway = self.start()
        tool = tcp()
        self.assertEqual(tool.refused(0x0110, bytes(27)), bytes(27))
        macs = bytes(6) + bytes.fromhex("020304050607") + bytes(12)
        before = tool.ask(0x0109)
        tool.ask(0x0110, macs + bytes(4))
        self.assertEqual(tool.ask(0x0109), before[:6] + macs[6:12] + before[12:])
        tool.send(0x0112, bytes(20))  # a short block sets nothing
        now = tool.ask(0x0111)
        self.assertEqual(now[:4], bytes([192, 168, 1, 10]))
        new = bytearray(64)
        new[4:8], new[20:24], new[36:40], new[48:52] = b"\x0a\1\2\3", b"\xff\xff\0\0", b"\x0a\1\0\1", b"\1\1\1\1"
        tool.send(0x0112, bytes(new))
        gateway.wait_exit()  # it reboots: there is no /bin/reboot here that would
        store = (gateway.opt / "data/eeprom.bin").read_bytes()
        self.assertEqual(store[44:48], b"\x0a\1\2\3")
        self.assertEqual(store[372:376], b"\xff\xff\0\0")
        self.assertEqual(store[407:411], b"\x0a\1\0\1")

    def test_a_card_that_gets_its_address_behind_the_start(self):
        store = bytearray(sandbox.store())
        store[40:44] = bytes([10, 1, 2, 3])  # that of an earlier plant
        for starts, running in ((0, "before entry loop"), (11, "only the maintenance service")):
            store[852:854] = struct.pack(">H", starts)
            sandbox.ip(f"addr del {GATEWAY}/24 dev eth0")
            with self.subTest(running), sandbox.start({"config.ini": sandbox.config()},
                                                      parameters=bytes(store)) as gateway:
                try:
                    gateway.wait_log(running)
                finally:
                    sandbox.ip(f"addr add {GATEWAY}/24 dev eth0")
                self.assertEqual(udp().ask(0x0101)[:4], bytes([192, 168, 1, 10]))

    def test_values_seen_and_set(self):
        self.start(points(1), serial=1)
        tool = tcp()
        tool.send(0x0241, b"\1")
        tool.send(0x0301, struct.pack(">HfHf", 0, 1.5, 149, -7.25))
        text = tool.expect(0x0241)[1].decode("gb2312")
        self.assertIn("遥测人工置数:设置端口1, 1点 遥测值 1.500000", text)
        tool.send(0x0302, struct.pack(">HBHB", 3, 1, 2, 1))  # the third one's contact is inverted
        tool.send(0x0303, struct.pack(">Hf", 1, 99))
        self.assertEqual(tool.ask(0x0213, b"\0\0")[:6], b"\0\0" + struct.pack(">f", 1.5))
        last = tool.ask(0x0213, b"\0\1")
        self.assertEqual((len(last), last[-4:]), (2 + 22 * 4, struct.pack(">f", -7.25)))
        self.assertEqual(tool.ask(0x0213, b"\0\2"), b"\0\2")
        self.assertEqual(tool.ask(0x0214, b"\0\0\0\xcc"), b"\0\0" + b"\0\0" * 2 + b"\1\1" * 2)
        self.assertEqual(tool.ask(0x0215, b"\0\0"), b"\0\0" + struct.pack(">ff", 0, 99))
        rich = tool.ask(0x0213, b"\0\0\0\xcc")
        self.assertEqual(rich[2:15], b"\1" + struct.pack(">ff", 1.5, 1) + b"\1k\1V")
        self.assertEqual(len(rich), 514)

    def controlling(self, *ports, **more):
        """A gateway that may give commands, and its tool."""
        gateway = self.start(*ports, program=ECHO, **more)
        tool = tcp()
        wait_for(lambda: tool.ask(0x0217)[0] & 1, "the send right")
        return gateway, tool

    def test_set_points_reach_the_driver(self):
        gateway, tool = self.controlling(port(1, "DEMO1", serial="9600,N,8,1"), serial=1)
        tool.send(0x0300, struct.pack(">Hf", 7, 2.5))
        gateway.serial[1].expect(struct.pack("<If", 7, 2.5))
        tool.send(0x0316, struct.pack(">HB", 3, 1))
        gateway.serial[1].expect(struct.pack("<IB", 3, 1))

    def test_controls_and_events(self):
        gateway, tool = self.controlling(port(1, "METER", serial="9600,N,8,1", ai=8, di=8),
                                         serial=1)
        # Odd controls succeed. The rest is refused before it reaches the driver.
        for data, answer in [(b"\0\3\2\1", b"\0\3\1"), (b"\0\4\2\1", b"\0\4\0"),
                             (b"\0\3\0\1", b"\0\3\2"), (b"\0\3\2\3", b"\0\3\4"),
                             (b"\0\3\2", b"\0\3\1")]:
            self.assertEqual(tool.ask(0x0306, data), answer, data)

        tool.send(0x0312, b"\1")
        tool.send(0x0315, b"\1")
        tool.ask(0x0313)
        gateway.serial[1].send(b"event 7 1\n")
        on, event = tool.expect(0x8312)
        self.assertEqual((on, event[:3]), (0, b"\0\7\1"))
        now = tool.ask(0x0313)
        self.assertEqual(event[8:], now[3:1:-1] + now[:2])
        gateway.serial[1].send(b"soa 5 2.5\n")
        on, soa = tool.expect(0x8315)
        self.assertEqual((on, soa[:8], len(soa)), (0, struct.pack(">If", 5, 2.5), 16))
        by_hand = struct.pack(">HBHBBBBBH", 2, 1, 999, 58, 59, 23, 31, 12, 2024)
        tool.send(0x0305, by_hand)
        self.assertEqual(tool.expect(0x8312), (0, by_hand))

    def test_restart(self):
        gateway = self.start()
        self.assertEqual(tcp().ask(0x0255, b"x"), b"x")
        self.assertEqual(gateway.wait_exit(), 3)

    def test_bypass_and_monitor(self):
        gateway = self.start(port(1, "bypass", serial="9600,N,8,1"),
                             port(2, "DEMO1", serial="9600,N,8,1"), serial=2, program=ECHO)
        tool = tcp()
        tool.ask(0x0161, b"?", on=1)
        gateway.serial[2].send(b"ping")
        self.assertEqual(tool.expect(0x0142), (1, b"ping"))
        tool.ask(0x0162, b"?", on=1)
        statistics = tool.ask(0x0211)
        self.assertEqual(statistics[:2] + statistics[34:42], struct.pack(">HII", 0, 4, 4))
        self.assertEqual(tool.ask(0x0142, b"\1\2\xff", on=0), b"\1\2\xff")
        gateway.serial[1].expect(b"\1\2\xff")

        # The device's answer goes to the UDP sessions, and over TCP to who watches the port.
        session = udp(PEERS[1])
        tool.ask(0x0161, b"?", on=0)
        gateway.serial[1].send(b"answer\0\xeb")
        self.assertEqual(session.expect(0x0141), (0, b"answer\0\xeb"))
        self.assertEqual(tool.expect(0x0141), (0, b"answer\0\xeb"))
        # The line belongs to the tool that wrote first.
        session.send(0x0142, b"mine")
        session.ask(0x0313)
        self.assertFalse([f for f in session.frames if f[1] == 0x8142])
        # A datagram whose end is missing is no request.
        session.send_bytes(HEAD + struct.pack(">BHH", 0, 0x0255, 4) + b"xx")
        session.ask(0x0313)
        self.assertIsNone(gateway.process.poll())

        # Who begins without the sync head is answered without it; strangers get no answer.
        clock = struct.pack(">BHH", 0, 0x0313, 0)
        sandbox.ip("addr add 192.168.9.20/24 dev plant noprefixroute")
        stranger = sandbox.datagrams(65024, "192.168.9.20")
        plain = sandbox.datagrams(65024, PEERS[2])
        for s in stranger, plain:
            s.sendto(clock, (GATEWAY, 65024))
        self.assertEqual(plain.recv(99)[:5], struct.pack(">BHH", 0, 0x8313, 9))
        stranger.setblocking(False)
        self.assertRaises(BlockingIOError, stranger.recv, 99)

    def test_who_comes_back_goes_on_watching(self):
        gateway = self.start(port(2, "DEMO1", serial="9600,N,8,1"), serial=2, program=ECHO)
        old = tcp()
        old.ask(0x0161, b"?", on=1)
        # The old connection still stands at first. Then it has gone.
        for _ in range(2):
            tool = tcp()
            tool.ask(0x0313)
            gateway.serial[2].send(b"ping")
            self.assertEqual(tool.expect(0x0142), (1, b"ping"))
            tool.line.close()

    def test_new_client_starts_afresh(self):
        gateway = self.start(port(2, "DEMO1", serial="9600,N,8,1"), serial=2, program=ECHO)
        first = tcp()
        first.ask(0x0161, b"?", on=1)
        second = tcp(PEERS[1])
        second.line.send(b"noise" + HEAD[:4])
        second.ask(0x0313)
        gateway.serial[2].send(b"quiet")
        gateway.serial[2].expect(b"quiet")
        second.ask(0x0313)
        self.assertEqual(second.frames, [])


class Transfers(unittest.TestCase):
    KINDS = [
        # what, write, read, block, check, where, prefix
        ("archive", 0x0222, 0x0221, 512, 2, "DSFileSystem.dfs", b""),
        ("raw configuration", 0x0A27, 0x0A28, 2046, 4, "vtgateway_cfg_raw.vt", b""),
        ("program", 0x0227, None, 2046, 4, "velox.update", b""),
        ("library", 0x0229, None, 2045, 4, "libvelox.so.update", b"\1"),
    ]

    def start(self):
        gateway = self.enterContext(sandbox.start({"config.ini": sandbox.config()}))
        gateway.wait_running()
        return gateway

    def test_files_go_up_and_come_down_whole(self):
        gateway = self.start()
        (gateway.opt / "DSFileSystem.dfs").chmod(0o666)  # other programs write it too
        tool = tcp()
        for what, write, read, block, check, where, prefix in self.KINDS:
            # Lengths around the block's edge: the check value may lie across two blocks.
            for length in (block, 3 * block - 8, 3 * block - 7, 3 * block - 6, 3 * block - 5, 3 * block):
                with self.subTest(what=what, length=length):
                    data = noise(length)
                    done = Upload(tool, write, data, block=block, check=check, prefix=prefix).send()
                    self.assertEqual(done, b"\xff\xff\1")
                    self.assertEqual((gateway.opt / where).read_bytes(), data)
                    if read:
                        self.assertEqual(download(tool, read, check=check), data)
        self.assertEqual((gateway.opt / "libvelox_update.txt").read_text(),
                         f"crc32 0x{crc32(data):08X}")
        self.assertEqual((gateway.opt / "velox.update").stat().st_mode & 0o022, 0)
        self.assertEqual((gateway.opt / "DSFileSystem.dfs").stat().st_mode & 0o777, 0o666)
        library = noise(5000)
        (gateway.opt / "libvelox.so").write_bytes(library)
        # This form carries one zero byte more than the file.
        self.assertEqual(download(tool, 0x0230, check=4, extra=1, prefix=b"\1"), library + b"\0")

    def test_a_site_that_never_starts_can_be_repaired(self):
        gateway = self.enterContext(sandbox.start({"config.ini": "garbled"},
                                                  parameters=sandbox.store(11)))
        gateway.wait_log("only the maintenance service")
        (gateway.opt / "DSFileSystem.dfs").unlink()
        tool = udp()
        site = sandbox.pack({"config.ini": sandbox.config(), "inf/meter.inf": "1,2,3\r\n" * 100})
        self.assertEqual(Upload(tool, 0x0222, site, block=512, check=2).send(), b"\xff\xff\1")
        self.assertEqual((gateway.opt / "DSFileSystem.dfs").read_bytes(), site)
        self.assertEqual((gateway.opt / "DSFileSystem.dfs").stat().st_mode & 0o777, 0o600)
        tool.ask(0x0255, b"x")
        self.assertEqual(gateway.wait_exit(), 3)

    def test_what_breaks_off_changes_nothing(self):
        gateway = self.start()
        tool = tcp()
        for what, write, _, block, check, where, prefix in self.KINDS:
            with self.subTest(what=what):
                (gateway.opt / where).write_bytes(b"old")
                data = noise(3 * block)
                upload = Upload(tool, write, data, block=block, check=check, prefix=prefix)
                upload.send(until=2)
                self.assertEqual(tool.refused(write, upload.frame(3)), b"\xff\xff\0")
                self.assertEqual(tool.refused(write, upload.frame(2)), b"\xff\xff\0")
                upload.blocks[1] = bytes(block)
                upload.send(until=-1)
                self.assertEqual(tool.refused(write, upload.frame(3)), b"\xff\xff\0")
                self.assertEqual((gateway.opt / where).read_bytes(), b"old")
        self.assertEqual(list(gateway.opt.glob("*.tmp")), [])

    def test_only_the_holder_goes_on_or_ends_it(self):
        gateway = self.start()
        first = tcp()
        session = udp(PEERS[1])
        data = noise(3000)
        upload = Upload(first, 0x0222, data, block=512, check=2)
        upload.send(until=3)
        other = Upload(session, 0x0222, data, block=512, check=2)
        self.assertEqual(session.refused(0x0222, other.frame(0)), b"\xff\xff\0")
        self.assertEqual(session.refused(0x0222, upload.frame(3)), b"\xff\xff\0")
        for number in range(3, len(upload.blocks)):
            answer = first.ask(0x0222, upload.frame(number))
        self.assertEqual(answer, b"\xff\xff\1")
        self.assertEqual((gateway.opt / "DSFileSystem.dfs").read_bytes(), data)

        # Answers get lost on the way: the tool asks again.
        data = noise(3000)
        answer = Upload(session, 0x0222, data, block=512, check=2).send(times=2)
        self.assertEqual(answer, b"\xff\xff\1")
        self.assertEqual((gateway.opt / "DSFileSystem.dfs").read_bytes(), data)
        self.assertEqual(download(session, 0x0221, check=2, times=2), data)

    def test_other_programs_upgrade_too(self):
        gateway = self.start()
        tool = tcp()
        upload = Upload(tool, 0x0A27, noise(5000), block=2046, check=4)
        upload.send()
        lock = sandbox.shared_memory(2012, 16384)
        self.assertEqual(lock[0], 0)
        lock[0] = 1
        self.addCleanup(lock.__setitem__, 0, 0)
        self.assertEqual(tool.refused(0x0A27, upload.frame(0)), b"\xff\xff\0")
        gateway.stop()
        self.assertEqual(lock[0], 1)

    def test_a_process_killed_in_an_upload_blocks_no_transfer(self):
        killed = self.start()
        Upload(tcp(), 0x0222, noise(3000), block=512, check=2).send(until=3)
        killed.signal(signal.SIGKILL)
        killed.wait_exit()
        lock = sandbox.shared_memory(2012, 16384)
        left = bytes(lock[:4096])
        self.assertEqual(left[0], 1)
        self.start()
        upload = Upload(tcp(), 0x0222, noise(3000), block=512, check=2)
        upload.send()
        lock[:4096] = left  # whatever this machine's uptime has released meanwhile
        self.assertEqual(upload.send(), b"\xff\xff\1")

    def test_kernel_image(self):
        gateway = self.start()
        tool = tcp()
        flash = gateway.dev / "mtd2"
        flash.write_bytes(bytes(200_000))
        (gateway.dev / "mtdblock2").symlink_to("mtd2")
        body = noise(60_001)
        image = (bytes.fromhex("27051956") + bytes(8) + struct.pack(">I", len(body)) + bytes(48) + body)
        self.assertEqual(tool.refused(0x0223, Upload(tool, 0x0223, body, block=512, check=2).frame(0)),
                         b"\xff\xff\0")
        self.assertEqual(Upload(tool, 0x0223, image, block=512, check=2).send(), b"\xff\xff\1")
        self.assertEqual(flash.read_bytes(), image + b"\xff" * (200_000 - len(image)))
        self.assertEqual(download(tool, 0x0224, check=2, extra=2), image)


if __name__ == "__main__":
    sandbox.main()
