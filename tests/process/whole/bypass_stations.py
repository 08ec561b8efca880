"""bypass: the configuration tool speaks on a line itself."""

import sandbox
from station import Station

WRITE = 0x0142


class Bypass(Station):
    def plan(self):
        self.port = self.add(sandbox.port(self.number(), "bypass", serial="9600,N,8,1"))

    def carries(self, value):
        self.tool.ask(self.port, WRITE, bytes([value]))
        return self.line(self.port).read(1)[0]
