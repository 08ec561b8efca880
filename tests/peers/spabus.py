"""The SPA-bus relays 5 and 6 of example/sites/spabusv25, on a line that echoes."""

import functools
import operator
import re

import linedevice


def check(text):
    return "%02X" % functools.reduce(operator.xor, re.sub("[&\r\n]", "", text).encode())


class Relays(linedevice.Device):
    def __init__(self, line):
        super().__init__(line)
        self.written, self.clock, self.events = [], [], []
        self.closed, self.energy = {"5": 0, "6": 0}, {"5": 5000, "6": 6000}
        self.refused = set()  # requests

    def serve(self):
        text = ""
        while not text.endswith("\r"):
            text += self.read(1).decode()
        assert text[-3:-1] == check(text[:-3])
        address, request = re.fullmatch(r">(\d+)(.*):..\r", text).groups()
        if address == "900":
            self.clock.append(request)
        else:
            reply = f"<{address}{self.answer(address, request)}:"
            text += f"\n{reply}{check(reply)}\r\n"
        self.line.send(text.encode())

    def answer(self, address, request):
        if request == "RL":
            return "D:" + (self.events.pop() if self.events and address == "6" else "")
        if request[0] == "R":
            return "D:" + {"R1I10/12": f"{address}.5/-2/&\r\n3.25", "R2I1/2": f"{self.closed[address]}/1",
                           "RV5": str(self.energy[address]), "R1S101/103": "1.5/30/0.25"}[request]
        if request in self.refused:
            return "N:7"
        self.written.append(address + request)
        self.closed[address] |= request == "W2V5:1"
        return "A"
