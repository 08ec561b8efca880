#!/usr/bin/env python3
"""10,000 changed points on their way to an MQTT broker, through the whole gateway.

    bench/cloud_road.py [GATEWAY]      build/release/velox, unless another one is named

One answer of a Modbus device changes 100 points, each of which the cloud's port forwards 100 times.
For qrlm_v2, which publishes changes at once: how long it is from that answer until the platform has
the document from mosquitto. For each flavour: the longest turn of the main loop, by the gateway's
own log, while it publishes all points twice a second. On a busy machine that tells of the
others, so the main thread's processor time for a document is given too, idle turns included.
"""

import pathlib
import re
import statistics
import struct
import sys
import threading
import time

ROOT = pathlib.Path(__file__).resolve().parents[1]
sys.path.append(str(ROOT / "tests/process"))
sys.dont_write_bytecode = True
import sandbox  # noqa: E402
import broker  # noqa: E402
from sandbox import LOCAL, port  # noqa: E402

REGISTERS, POINTS, ROUNDS = 100, 10000, 6
FLAVOURS = ("qrlm_v2", "rvlp", "nq_halden", "tpwk", "mora", "sorvan", "dovcommon", "vandor",
            "snap7_birchby", "snap7_jvd", "zvq")


def site(flavour):
    field = port(40, "MODBUS", net=(502, LOCAL, sandbox.TCP_CLIENT), ai=REGISTERS,
                 table=f"1,,,,0.1,,,0,,,,,{REGISTERS}",
                 protocol="0,0,a,1,0,60,30,0,1,1,1,,,1,map,,,,,,,,,,,,,,,,map,end")
    # Turns are measured once a port vouches for the clock.
    cloud = port(41, "MQTTPUBSUB", net=(0, LOCAL, 3), forwarding=True, ai=POINTS, check_time=3,
                 table=",".join([f"40,1,,{REGISTERS}"] * (POINTS // REGISTERS)))
    return {"config.ini": sandbox.config(
                field, cloud, f"rtubegin,1,{POINTS},0,0,0,0,0,1,,,,end",
                f"protocolbegin,0,0,,0,2,,{LOCAL}{',' * 25}1,"
                f"{flavour},1,factory/warning,,1,0.5,,,,,,,,,end"),
            "inf/map.inf": f"1,YCCMD,3,0,{REGISTERS}\r\n"}


class Device(threading.Thread):
    """Answers every read with `value` in all registers, and notes when a new one left."""

    def __init__(self):
        super().__init__(daemon=True)
        self.listener = sandbox.listen(502, LOCAL)
        self.value, self.left = 20003, {}

    def run(self):
        while True:
            with self.listener.accept()[0] as line:
                try:
                    while request := line.recv(12):
                        value = self.value
                        self.left.setdefault(value, time.monotonic())
                        line.sendall(request[:4] + struct.pack(">HBBB", 3 + 2 * REGISTERS, 1, 3, 2 * REGISTERS)
                                     + struct.pack(">H", value) * REGISTERS)
                except OSError:
                    pass  # that gateway has ended


def measure(flavour, program, cloud, device):
    def document():
        cloud.forget()
        device.value += 10
        digits = f"{device.value // 10}.".encode()  # of the value, which is a tenth
        return sandbox.wait_for(lambda: [m for m in cloud.messages if digits in m.payload[:600]],
                                "a document")[0]

    def work():  # milliseconds of the main thread, and documents
        nanoseconds = pathlib.Path(f"/proc/{gateway.process.pid}/schedstat").read_text().split()[0]
        return int(nanoseconds) / 1e6, cloud.log.count("Received PUBLISH")

    with sandbox.start(site(flavour), program=program) as gateway:
        gateway.wait_log("commid=41 connected")
        document()
        ages, before = [], work()
        for _ in range(ROUNDS):
            message = document()
            ages.append(1000 * (time.monotonic() - device.left[device.value]))
        used, documents = (now - then for now, then in zip(work(), before))
        longest = max(map(int, re.findall(r"MaxTime = (\d+)", gateway.log)), default=None)
    print(f"{flavour}: {len(message.payload) // 1000} kB, longest turn "
          f"{longest or 'under 20'} ms, {used / documents:.0f} ms of processor time", flush=True)
    if flavour == "qrlm_v2":
        assert len(message.json["items"]) == POINTS
        print(f"  from the device to the platform: median {statistics.median(ages):.0f} ms, "
              f"at most {max(ages):.0f} ms", flush=True)


def main():
    program = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else ROOT / "build/release/velox")
    device = Device()
    device.start()
    with broker.Broker() as cloud:
        for flavour in FLAVOURS:
            measure(flavour, program.resolve(), cloud, device)


if __name__ == "__main__":
    sandbox.enter()
    main()
