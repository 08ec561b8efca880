"""The equipment of example/sites/building, each kind on its own line.

    with Curtains(gateway.serial[1]) as motors:     # a serial line
        motors.registers[0x12, 1][2] = 40
        motors.orders                               # the control frames so far, in hex
    with AudioVisual(7510) as server: ...           # or a TCP port, which the gateway calls

Bytes that are no frame of the kind are passed over.
"""

import re
import select
import time

import linedevice
import sandbox
from modbusrelays import crc


class Equipment(linedevice.Device):
    # Patterns of the frames that it takes. It is asked with the first, and controlled with the other.
    request = control = None

    def __init__(self, where):
        self.listener = sandbox.listen(where, sandbox.LOCAL) if isinstance(where, int) else None
        super().__init__(None if self.listener else where)
        self.orders = []

    def answer(self, request):
        raise NotImplementedError

    def obey(self, frame):
        """What it answers, if anything."""

    def unasked(self):
        """What it sends by itself now, if anything."""

    def serve(self):
        if self.stopping:
            raise linedevice.Stopped
        if self.listener and select.select([self.listener], [], [], 0)[0]:
            self.hang_up()
            self.line = sandbox.Line(self.listener.accept()[0])
        time.sleep(0.005)
        try:
            if self.line:
                self.talk()
        except OSError:
            self.hang_up()

    def talk(self):
        self.line.poll()
        frames = b"(?s)(?P<request>%s)|%s" % (self.request or b"(?!)", self.control)
        while found := re.search(frames, self.line.got):
            self.line.got = self.line.got[found.end():]
            if not found["request"]:
                self.orders.append(found[0].hex(" "))
            self.line.send((self.answer if found["request"] else self.obey)(found[0]) or b"")
        self.line.send(self.unasked() or b"")

    def hang_up(self):
        if self.listener and self.line:
            self.line.close()
            self.line = None

    def __exit__(self, *_):
        super().__exit__()
        self.hang_up()
        if self.listener:
            self.listener.close()


class Curtains(Equipment):
    """DOOYA3: motors by their two addresses. One that is taken out of `registers` is silent."""
    request, control = rb"\x55..\x01....", rb"\x55..\x03..."

    def __init__(self, where):
        super().__init__(where)
        self.registers = {(0x12, n): bytearray(8) for n in (1, 2)}

    def motor(self, frame):
        return self.registers.get((frame[1], frame[2])) if crc(frame[:-2]) == frame[-2:] else None

    def answer(self, request):
        if motor := self.motor(request):
            reply = request[:4] + request[5:6] + motor[request[4]:request[4] + request[5]]
            return reply + crc(reply)

    def obey(self, frame):
        if motor := self.motor(frame):
            if frame[4] in (1, 2):
                motor[2], motor[5] = (100, 1) if frame[4] == 1 else (0, 0)
            return frame


class Amplifier(Equipment):
    """ADSAUDIO"""
    control = rb"\x5a\x5a\x5a\0\0\x5a\0\0\0\0\x04\0.....\xaa"


class Lights(Equipment):
    """SHIMEILE"""
    control = rb"#....,..?!"


class Scenes(Equipment):
    """JINGSHI"""
    control = rb"\x5a\xaa\x04\0\0.\0."


class Module(Equipment):
    """MR368"""
    request, control = rb"\xae\0\x07\x2b\xac", rb"\xae\x20\x07(?:\x29\x03...|.\x02..)\xac"
    inputs = 0

    def answer(self, request):
        return bytes([0xAE, 0xBB, 7, 1, self.inputs, 0xAC])

    def obey(self, frame):
        return frame[:4] + b"\xac"


class Matrix(Equipment):
    """MATRIX"""
    request, control = rb"\d,\x01", rb"\d\d,\d,Y"

    def __init__(self, where):
        super().__init__(where)
        self.inputs = bytearray(10)  # of each output

    def answer(self, request):
        reply = bytes([0x55, 1, 1, 1, 1, self.inputs[int(request[:1])]])
        return reply + crc(reply)

    def obey(self, frame):
        self.inputs[int(frame[3:4])] = int(frame[:2])


class AudioVisual(Equipment):
    """ZARORED: a power manager at address 2, a sensor and a camera."""
    request, control = rb"L\x1c\x06\x03\x02#", rb"L\x1c\x07.\x02.#|\x81\x01.\x3f..\xff"

    def __init__(self, where):
        super().__init__(where)
        self.channels, self.readings, self.told = [0] * 8, [0, 0], 0

    def answer(self, _):
        return b"L\x1b\x0e\x03\x02" + bytes(self.channels) + b"#"

    def obey(self, frame):
        if frame[0] != ord("L"):
            return None
        if frame[3] == 2:
            self.channels = [int(frame[5] == 0)] * 8
        else:
            self.channels[frame[5] & 0x7F] = frame[5] >> 7
        return self.answer(frame)

    def unasked(self):
        if time.monotonic() - self.told > 0.2:
            self.told = time.monotonic()
            return f"[usr,3,0,0,{','.join(map(str, self.readings))}]".encode()
