"""I/O boards, instruments, slope sensors and the cipher relay, on lines that have noise."""

import os
import select
import struct
import subprocess
import tempfile
import threading
import tty
import unittest
from unittest import mock

import sandbox
from configtool import OFF, ON, SELECT, Tool
from modbusdevice import Device, Unit, sealed
from sandbox import LOCAL, wait_for

NOISE = b"\x01\x03\xf0\x77"  # looks like the start of a long reply


class Lines(unittest.TestCase):
    def wire(self, a, b, there=lambda data: data, back=lambda data: data):
        """Joins two descriptors; the functions see, and may change, what passes."""
        stop = threading.Event()

        def carry():
            while not stop.is_set():
                for source in select.select([a, b], [], [], 0.02)[0]:
                    data = os.read(source, 4096)
                    os.write(*((b, there(data)) if source == a else (a, back(data))))
        thread = threading.Thread(target=carry, daemon=True)
        thread.start()
        self.addCleanup(thread.join)
        self.addCleanup(stop.set)

    def terminal(self):
        far, near = os.openpty()
        tty.setraw(near)
        return far, near

    def noisy_devices(self, line, units, there=lambda data: data):
        far, near = self.terminal()
        self.addCleanup(Device(units, line=sandbox.Line(near)).stop)
        self.wire(line.fd, far, there, lambda data: NOISE + data)

    def noisy_master(self, line):
        """mbpoll on that line: what it read, or None when it reports a failure."""
        far, near = self.terminal()
        self.wire(far, line.fd, lambda data: NOISE + data)

        def mbpoll(*words, write=()):
            done = subprocess.run(["mbpoll", "-m", "rtu", "-P", "none", "-o", "3", "-0", "-1", "-q",
                                   *words, os.ttyname(near), *write], capture_output=True, text=True)
            if done.returncode or "failed" in done.stderr:
                return None
            return [int(row.split()[1]) for row in done.stdout.splitlines() if row.startswith("[")]
        return mbpoll

    def test_boards_are_initialised_read_and_switched(self):
        boards = {1: Unit(holding={0x20: [4096, 2048]}), 2: Unit(holding={0x10: [0b101]}),
                  3: Unit(holding={9: [0b10]}), 4: Unit()}
        gateway = sandbox.start(sandbox.site("varnel"), serial=1)
        (gateway.dev / "ttyVARNEL").symlink_to(os.readlink(gateway.dev / "dscom01"))
        self.enterContext(gateway).wait_running()
        self.noisy_devices(gateway.serial[1], boards)
        tool = self.enterContext(Tool())
        tool.expect(1, analog=[20, 2.5] + [0] * 14, digital=[1, 0, 1] + [0] * 6 + [1] + [0] * 6 + [1] * 4)
        self.assertEqual([boards[1].holding[0x28], boards[2].holding[0x11], boards[2].holding[0x12],
                          boards[3].holding[0x0A]], [1, 20, 0xFFFF, 0xFF])

        self.assertTrue(tool.control(1, 2, ON, SELECT))
        tool.send_control(1, 3, ON)
        tool.set_point(1, 4, 1234.7)
        tool.expect(1, analog=[20, 2.5] + [0] * 7 + [1234] + [0] * 6)
        self.assertEqual([boards[3].coils[n] for n in range(5)], [0, 0, 0, 1, 0])
        self.assertFalse(tool.control(1, 9, ON))
        tool.send_control(1, 3, OFF)
        wait_for(lambda: not boards[3].coils[3], "the relay to open")

    def test_instruments_are_called_from_the_fixed_port(self):
        with sandbox.listen(7305, LOCAL) as server, sandbox.start(sandbox.site("zoz305")), Tool() as tool:
            connection, caller = server.accept()
            self.assertEqual(caller[1], 12306)
            line = sandbox.Line(connection)
            answers = {b"5R0\r\n": b"\xff5R0,T=21.5C,H=40.0%\r\n", b"BR0\r\n": b"BR0,T=-3C\r\n"}

            def both():
                line.send(answers[line.read(5)])
                return tool.values(40, "digital") == [1, 1]
            wait_for(both, "both instruments")
            tool.expect(40, analog=[21.5, 40] + [None] * 12 + [-3] + [None] * 13)

    def test_a_slope_is_read_and_shown_to_a_master(self):
        gateway = self.enterContext(sandbox.start(sandbox.site("bianpozhili"), serial=2))
        gateway.wait_running()
        request = sealed(bytes.fromhex("0015 0102 01 7f"), "<")
        reply = sealed(bytes.fromhex("0015 0102 81") + bytes(6) +
                       struct.pack(">hii", 2450, -250000, 1500000), "<")

        def sensor(data):
            if request in data:
                gateway.serial[1].send(NOISE + reply)
            return data.replace(request, b"")
        self.noisy_devices(gateway.serial[1], {1: Unit(holding={100: [321, 65]})}, sensor)
        self.enterContext(Tool()).expect(1, analog=[24.5, -0.25, 1.5, 321, 65], digital=[1, 1])
        mbpoll = self.noisy_master(gateway.serial[2])
        wait_for(lambda: mbpoll("-a", "9", "-r", "100", "-c", "2") == [321, 65], "the master's read")

    def relay(self):
        """Reads and writes through both ends; gives the gateway and what the link carried."""
        gateway = self.enterContext(sandbox.start(sandbox.site("cipherrelay"), serial=4))
        gateway.wait_running()
        link = bytearray()

        def tap(data):
            link.extend(data)
            return NOISE + data
        self.wire(gateway.serial[1].fd, gateway.serial[4].fd, tap, tap)
        slave = Unit(holding={0: [0x1234, 0x5678]})
        self.noisy_devices(gateway.serial[3], {1: slave})
        mbpoll = self.noisy_master(gateway.serial[2])
        wait_for(lambda: mbpoll("-r", "0", "-c", "2") == [0x1234, 0x5678], "a read through the relay")
        wait_for(lambda: mbpoll("-r", "600", write=["77"]) == [], "a write and its echo")
        self.assertEqual(slave.holding[600], 77)
        return gateway, bytes(link)

    def install_cipher(self, *options):
        folder = self.enterContext(tempfile.TemporaryDirectory(dir="/var/tmp"))
        subprocess.run(["cc", "-shared", "-fPIC", *options, "-o", folder + "/libbreskencrypt.so",
                        sandbox.PROJECT / "tests/peers/partnercipher.c"], check=True)
        self.enterContext(mock.patch.dict(os.environ, LD_LIBRARY_PATH=folder))

    def test_the_partners_library_enciphers_when_it_is_there(self):
        self.install_cipher()
        _, link = self.relay()
        for frame in (b"\xff\xfe\3SYN", b"\xfe\xff\3ACK", b"\xff\xfe\3FIN",
                      bytes.fromhex("0103 0101 0103"), bytes.fromhex("0103 04 1335 5779")):
            self.assertIn(sealed(frame), link)

    def test_the_built_in_cipher_stands_in_for_an_incomplete_library(self):
        self.install_cipher("-DINCOMPLETE")
        gateway, link = self.relay()
        self.assertIn("failed to resolve symbol 'bresk_cipher_is_ready'", gateway.console)
        agreed = link.rindex(b"\xff\xfe\x1c\0\0\0\3")
        there, back = link[agreed + 10], link[agreed + 14]
        self.assertIn(sealed(bytes([1, 3, there, there, there, 2 ^ there])), link)
        self.assertIn(sealed(b"\1\3\4" + bytes(b ^ back for b in b"\x12\x34\x56\x78")), link)


if __name__ == "__main__":
    sandbox.main()
