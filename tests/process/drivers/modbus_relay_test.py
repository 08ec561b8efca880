"""A protection host reads and writes a relay behind a Modbus line; one beside it is silent."""

import struct
import threading
import unittest

import sandbox
from modbusrelays import crc
from protecthost import DONE, NOBODY, SETTINGS, TAKEN, Host

SILENT, RELAY = 1, 2


class Relay(threading.Thread):
    """Answers for RELAY what stands in its registers, and refuses to hold more than 1000."""

    def __init__(self, line):
        super().__init__(daemon=True)
        self.line, self.registers, self.ended = line, {0: 230, 100: 500, 101: 7}, False

    def run(self):
        while not self.ended:
            self.line.poll()
            # Every request of this site has eight bytes.
            frame, self.line.got = self.line.got[:8], self.line.got[8:]
            if len(frame) < 8:
                self.line.got = frame + self.line.got
                continue
            address, function, register, value = struct.unpack(">BBHH", frame[:6])
            assert crc(frame[:6]) == frame[6:], frame
            if address == SILENT:
                continue
            if function == 3:
                words = [self.registers[register + i] for i in range(value)]
                reply = struct.pack(f">BBB{value}H", address, function, 2 * value, *words)
            elif value > 1000:
                reply = struct.pack(">BBB", address, function | 0x80, 3)
            else:
                self.registers[register] = value
                reply = frame[:6]
            self.line.send(reply + crc(reply))


class ModbusRelay(unittest.TestCase):
    def test_settings_through_the_line(self):
        with sandbox.start(sandbox.site("lrworksprotect"), serial=1) as gateway:
            relay = Relay(gateway.serial[1])
            relay.start()
            host = Host(RELAY)

            def settings():
                """What the host hears of the relay's settings, in either order."""
                heard = {function: (message, data) for _, message, function, data in
                         (host.message(), host.message())}
                self.assertEqual(heard[DONE], (NOBODY, b""))
                return struct.unpack(">BI" + "Bf" * 2, heard[SETTINGS][1])[3::2]

            host.ask(1)
            self.assertEqual(host.message(), (0, 5, TAKEN, b""))
            self.assertEqual(settings(), (500, 7))
            host.ask(22, struct.pack(">IBBf", 2, 0, 255, 9))
            self.assertEqual(host.message(), (0, 5, TAKEN, b""))
            self.assertEqual(settings(), (500, 9))
            self.assertEqual(relay.registers[101], 9)

            host.ask(22, struct.pack(">IBBf", 2, 0, 255, 2000))  # the relay refuses
            self.assertEqual(host.message(), (0, 5, TAKEN, b""))
            self.assertEqual(host.message(), (0, 5, DONE, b""))
            host.ask(13)  # nobody can do that
            self.assertEqual(host.message(), (0, 5, DONE, b""))

            host.relay = SILENT
            host.ask(1)
            self.assertEqual(host.message(), (0, 5, TAKEN, b""))
            self.assertEqual(host.message(), (0, 5, DONE, b""))
            host.relay = RELAY
            host.ask(1)
            self.assertEqual(host.message(), (0, 5, TAKEN, b""))
            self.assertEqual(settings(), (500, 9))
            host.close()
            relay.ended = True
            relay.join()


if __name__ == "__main__":
    sandbox.main()
