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
            return self.data(address, *re.fullmatch(r"R(\d*[A-Z])(\d+)(?:/(\d+))?", request).groups())
        if request in self.refused:
            return "N:7"
        self.written.append(address + request)
        self.closed[address] |= request == "W2V5:1"
        return "A"

    def data(self, address, kind, first, last):
        """Any part of what it has; it refuses a reading of more."""
        held = {"1I10": f"{address}.5", "1I11": "-2", "1I12": "3.25", "2I1": str(self.closed[address]), "2I2": "1",
                "V5": str(self.energy[address]), "1S101": "1.5", "1S102": "30", "1S103": "0.25"}
        values = [held.get(f"{kind}{number}") for number in range(int(first), int(last or first) + 1)]
        if None in values:
            return "N:6"
        return "D:" + "/&\r\n".join("/".join(values[at:at + 2]) for at in range(0, len(values), 2))
