"""The configuration tool, for seeing a port's points and commanding its devices.

    tool = self.enterContext(Tool())                # the gateway serves one at a time
    tool.expect(40, analog=[230.5, None], digital=[1, 0])   # waits; None: not valid
    tool.control(40, 1, ON)                         # True when the device has done it
    tool.set_point(40, 1, 12.5)

Ports count from 1, as in config.ini. A control's number is the one that its driver counts by.
"""

import select
import struct

import sandbox  # puts tools/ on the path
import points

SELECT, EXECUTE, CANCEL = 1, 2, 3
ON, OFF = 1, 2
CONTROL, SET_POINT, EVENTS = 0x0306, 0x0300, 0x0312


class Tool(points.Gateway):
    def __init__(self, host=sandbox.GATEWAY):
        def connected():
            try:
                points.Gateway.__init__(self, host, (sandbox.PEERS[9], 0))
                return True
            except ConnectionRefusedError:
                return False
        sandbox.wait_for(connected, "the tool's service")
        self.socket.settimeout(sandbox.PATIENCE)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.socket.close()

    def values(self, port, kind):
        """Of the kind "analog", "digital" or "counter", to four places; None: not valid."""
        return [round(value, 4) if valid else None for valid, value, _ in self.points(port, kind)]

    def expect(self, port, **kinds):
        for kind, values in kinds.items():
            # Values travel as 32-bit floats.
            wanted = [v if v is None else round(struct.unpack("f", struct.pack("f", v))[0], 4)
                      for v in values]
            sandbox.wait_for(lambda: self.values(port, kind) == wanted,
                             lambda: f"{kind} {values} on port {port}, got {self.values(port, kind)}")

    def control(self, port, number, operation, step=EXECUTE):
        self.forget()
        self.send_control(port, number, operation, step)
        while True:
            answered, result = struct.unpack(">HB", self.answer(port, CONTROL))
            if answered == number:  # others are for an earlier send_control()
                return result == 1

    def forget(self):
        """What has come unread, such as the answers to send_control()."""
        while select.select([self.socket], [], [], 0)[0] and self.socket.recv(65536):
            pass
        self.got = b""

    def send_control(self, port, number, operation, step=EXECUTE):
        """For a control whose answer nobody reads."""
        self.send(port, CONTROL, struct.pack(">HBB", number, step, operation))

    def set_point(self, port, number, value):
        self.send(port, SET_POINT, struct.pack(">Hf", number, value))

    def event(self, port):
        """Waits for an event: point, state, milliseconds, second, minute, hour."""
        return struct.unpack(">HBHBBB", self.ask(port, EVENTS, b"\1")[:8])
