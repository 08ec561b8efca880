#!/usr/bin/env python3
"""An OPC UA client that is subscribed to 10,000 points, of which a tenth changes each second.

    bench/opcua_subscription.py [GATEWAY]      build/release/velox, unless another one is named

Ten Modbus devices have 1,000 registers each, and answer ten requests of 100 a round. node-opcua
samples and publishes every 100 ms. Measured are the time from the device's answer that carries a
value to the client's notification, the gateway's share of a core, and the main loop's longest
turn, which the gateway logs from 20 ms on.
"""

import os
import pathlib
import re
import signal
import socket
import struct
import sys
import threading
import time

ROOT = pathlib.Path(__file__).resolve().parents[1]
sys.path.append(str(ROOT / "tests/process"))
sys.dont_write_bytecode = True
import sandbox  # noqa: E402
import opcua  # noqa: E402
from sandbox import LOCAL, port  # noqa: E402

DEVICES, EACH, SECONDS = 10, 1000, 20
POINTS = DEVICES * EACH
SITE = {"config.ini": sandbox.config(
            *(port(40 + n, "MODBUS", net=(7500 + n, LOCAL, sandbox.TCP_CLIENT), ai=EACH,
                   table=f"1,,,,,,,0,,,,,{EACH}",
                   protocol="0,0,a,1,0,60,30,0,1,1,1,,,1,map,,,,,,,,,,,,,,,,map,end")
              for n in range(DEVICES)),
            # Clock check 3: the gateway trusts its clock, and only then times its turns.
            port(60, "UAOPCSERVER", net=(4840, LOCAL, sandbox.TCP_SERVER), forwarding=True,
                 ai=POINTS, check_time=3,
                 table=",".join(f"{40 + n},1,,{EACH}" for n in range(DEVICES)),
                 protocol="0,0,1,0,4840,end")),
        "inf/map.inf": "1,YCCMD," + ",".join(f"3,{at},100" for at in range(0, EACH, 100)) + "\r\n"}

values, said = [0] * POINTS, {}  # when each (point, value) was first answered


def device(number):
    line = sandbox.listen(7500 + number, LOCAL).accept()[0]
    while len(request := line.recv(12, socket.MSG_WAITALL)) == 12:
        first, count = struct.unpack(">HH", request[8:])
        first += number * EACH
        part, now = values[first:first + count], time.time()
        line.sendall(request[:4] + struct.pack(f">HBBB{count}H", 3 + 2 * count, 1, 3, 2 * count, *part))
        for point, value in enumerate(part, first):
            said.setdefault((point, value), now)


def processor_seconds(pid):
    fields = pathlib.Path(f"/proc/{pid}/stat").read_text().rpartition(")")[2].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def share(gateway, work):
    start, used = time.monotonic(), processor_seconds(gateway.process.pid)
    work()
    return 100 * (processor_seconds(gateway.process.pid) - used) / (time.monotonic() - start)


def change():
    for second in range(1, SECONDS + 1):
        values[second % 10::10] = [second] * (POINTS // 10)
        time.sleep(1)


def main():
    sandbox.enter()
    program = os.path.abspath(sys.argv[1] if len(sys.argv) > 1 else ROOT / "build/release/velox")
    for number in range(DEVICES):
        threading.Thread(target=device, args=[number], daemon=True).start()
    with sandbox.start(SITE, program=program) as gateway, opcua.peer() as client:
        sandbox.wait_for(lambda: len(said) == POINTS, "a round of all devices")
        alone = share(gateway, lambda: time.sleep(3))
        client.ask("connect", url=f"opc.tcp://{LOCAL}:4840")
        client.ask("subscribe", interval=100, nodes=[
            f"ns=1;s=060_{40 + n // EACH:03}a{n % EACH + 1:04}" for n in range(POINTS)])
        seen = lambda: [event for event in client.events if isinstance(event, list)]
        sandbox.wait_for(lambda: len(seen()) >= POINTS, "the first values")
        client.events.clear()
        busy = share(gateway, change)
        changes = SECONDS * POINTS // 10
        sandbox.wait_for(lambda: len(seen()) >= changes, "all changes")
        delays = sorted(at - 1000 * said[point, value] for point, value, at in seen())
        print(f"{changes} changes, {len(delays)} notifications, "
              f"{len({(point, value) for point, value, _ in seen()})} different ones")
        print(f"delay: median {delays[len(delays) // 2]:.0f} ms, "
              f"99 % within {delays[len(delays) * 99 // 100]:.0f} ms, longest {delays[-1]:.0f} ms")
        print(f"share of a core: {busy:.1f} %, of which polling alone takes {alone:.1f} %")
        print("turns of 20 ms or more:", re.findall(r"MaxTime = (\d+)", gateway.log) or "none")
        logged = gateway.log.count("MaxTime")
        gateway.signal(signal.SIGSTOP)  # "none" means something only if a long turn is noticed
        time.sleep(0.5)
        gateway.signal(signal.SIGCONT)
        gateway.wait_log("MaxTime", logged + 1)


if __name__ == "__main__":
    main()
