"""A scripted device that serves a line beside the test.

    class Meter(linedevice.Device):
        def serve(self):                # called again and again
            request = self.read(8)
            self.line.send(answer)

    with Meter(gateway.serial[1]) as meter: ...
"""

import select
import threading
import time


class Stopped(Exception):
    pass


class Device(threading.Thread):
    def __init__(self, line):
        super().__init__(daemon=True)
        self.line, self.stopping = line, False

    def read(self, count):
        while len(self.line.got) < count:
            if self.stopping:
                raise Stopped
            had = len(self.line.got)
            select.select([self.line.fd], [], [], 0.05)
            self.line.poll()
            if len(self.line.got) == had:
                time.sleep(0.002)  # a line whose other end has gone is always readable
        return self.line.read(count)

    def run(self):
        try:
            while True:
                self.serve()
        except Stopped:
            pass

    def __enter__(self):
        self.start()
        return self

    def __exit__(self, *_):
        self.stopping = True
        self.join()
