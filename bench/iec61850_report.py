#!/usr/bin/env python3
"""From a change in a Modbus device to the IEC 61850 report on the wire.

    bench/iec61850_report.py [GATEWAY]      build/release/velox, unless another one is named

The time runs from the device's answer that carries a new value to the arrival of its report,
over 300 changes. The block has no buffer time. The gateway reads the device's socket every 10 ms,
and the server looks at the image every 10 ms; the aim is two ticks, 60 ms.
"""

import os
import pathlib
import socket
import statistics
import struct
import sys
import threading
import time

ROOT = pathlib.Path(__file__).resolve().parents[1]
sys.path.append(str(ROOT / "tests/process"))
sys.dont_write_bytecode = True
import sandbox  # noqa: E402
import mms  # noqa: E402

CHANGES = 300
said = {}  # when the device first gave each value


def device(listener):
    """Each request for its analogs gets a new value."""
    line = sandbox.Line(listener.accept()[0])
    for value in range(1, 30000):
        number, _, _, unit, function, _, _ = struct.unpack(">HHHBBHH", line.read(12))
        said[value] = time.monotonic()
        line.send(struct.pack(">HHHBBBHH", number, 0, 7, unit, function, 4, value, 0))


def main():
    os.environ["VELOX"] = sys.argv[1] if len(sys.argv) > 1 else str(ROOT / "build/release/velox")
    sandbox.enter()
    threading.Thread(target=device, args=(sandbox.listen(7502, sandbox.LOCAL),), daemon=True).start()
    with sandbox.start(sandbox.site("iec61850server", {"0,0,adp,": "0,0,a,"})):
        client = mms.Client((sandbox.LOCAL, 10102))
        client.write("BAY1CTRL/LLN0$RP$urcbMeas01$RptEna", True)
        client.line.source.setblocking(True)
        ages = []
        while len(ages) < CHANGES:
            client.line.source.recv(1, socket.MSG_PEEK)  # waits without taking
            arrived = time.monotonic()
            included, ((value,), _, _) = client.unasked()[1][3:5]
            if included[0] == "1":
                ages.append(1000 * (arrived - said[value]))
        ages.sort()
        print(f"median {statistics.median(ages):.1f} ms, 99 % {ages[len(ages) * 99 // 100]:.1f} ms, "
              f"worst {ages[-1]:.1f} ms", flush=True)


if __name__ == "__main__":
    main()
