#!/usr/bin/env python3
"""The road from a Modbus device to a Modbus master, through the whole gateway.

    bench/modbus_road.py [GATEWAY]      build/release/velox, unless another one is named

First how old a value is when a master reads it: from the device's answer that carries it to the
first answer that the master gets with it, over 1,000 changes. Master and device never pause.
Then how many answers 50 masters get that read 100 registers each as fast as they can, and what
that costs.

The gateway looks at its sockets every 10 ms and lets frames leave every 30 ms. In one tick it asks
the device and answers the master; both speak again before the next, and the value leaves with
that: 30 ms is the floor.
"""

import os
import pathlib
import selectors
import socket
import struct
import sys
import threading
import time

ROOT = pathlib.Path(__file__).resolve().parents[1]
sys.path.append(str(ROOT / "tests/process"))
sys.dont_write_bytecode = True
import sandbox  # noqa: E402
from sandbox import GATEWAY, PEERS, port  # noqa: E402

REGISTERS, MASTERS, CHANGES, SECONDS = 100, 50, 1000, 10
SERVICE = 1502
READ = struct.pack(">HHHBBHH", 0, 0, 6, 1, 3, 0, REGISTERS)

LINE = "0,0,a,1,0,60,30,0,1,1,1,,,1,{0},,,,,,,,,,,,,,,,{0},end"
SITE = {"config.ini": sandbox.config(
            port(40, "MODBUS", net=(502, PEERS[0], sandbox.TCP_CLIENT), ai=REGISTERS,
                 table=f"1,,,,,,,0,,,,,{REGISTERS}", protocol=LINE.format("map")),
            *(port(41 + n, "MODBUS", net=(SERVICE, "127.0.0.1", sandbox.TCP_SERVER_SHARED),
                   forwarding=True, ai=REGISTERS, table=f"40,1,,{REGISTERS}",
                   protocol=LINE.format("map")) for n in range(MASTERS))),
        "inf/map.inf": f"1,YCCMD,3,0,{REGISTERS}\r\n"}


def receive(connection, count):
    data = connection.recv(count, socket.MSG_WAITALL)
    if len(data) < count:
        raise ConnectionError("the gateway has closed the connection")
    return data


class Device(threading.Thread):
    """Answers every request with its value in all registers, and knows when it said it first."""

    def __init__(self):
        super().__init__(daemon=True)
        self.listener = sandbox.listen(502)
        self.value, self.said = 1, {}

    def run(self):
        while True:
            connection, _ = self.listener.accept()
            connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            try:
                while True:
                    transaction, *_ = struct.unpack(">HHHBBHH", receive(connection, 12))
                    value = self.value
                    self.said.setdefault(value, time.monotonic())
                    connection.sendall(struct.pack(">HHHBBB", transaction, 0, 3 + 2 * REGISTERS, 1,
                                                   3, 2 * REGISTERS) +
                                       struct.pack(">H", value) * REGISTERS)
            except ConnectionError:
                pass


def connect():
    connection = socket.create_connection((GATEWAY, SERVICE), 10)
    connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    return connection


def wait_for_value():
    """Until the device has been read, a master hears "busy"."""
    with connect() as master:
        def has_value():
            master.sendall(READ)
            length, = struct.unpack(">4xH", receive(master, 6))
            return receive(master, length)[1] == 3

        sandbox.wait_for(has_value, "the first value")


def ages(device):
    """Seconds from the device's answer to the master's, for each change."""
    measured = []
    with connect() as master:
        while len(measured) < CHANGES:
            master.sendall(READ)
            value = struct.unpack(">H", receive(master, 9 + 2 * REGISTERS)[-2:])[0]
            if value == device.value:
                measured.append(time.monotonic() - device.said[value])
                device.value = value + 1
    return sorted(measured)


def processor_seconds(process):
    fields = pathlib.Path(f"/proc/{process}/stat").read_text().rsplit(")", 1)[1].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def crowd(process):
    """Answers a second, and the gateway's share of one core."""
    waiting = selectors.DefaultSelector()
    for _ in range(MASTERS):
        master = connect()
        waiting.register(master, selectors.EVENT_READ)
        master.sendall(READ)
    answers, used, start = 0, 0, 0
    end = time.monotonic() + 1  # until all of them are at it
    while (now := time.monotonic()) < end or not start:
        if now >= end:
            answers, used, start, end = 0, processor_seconds(process), now, now + SECONDS
        for key, _ in waiting.select(1):
            receive(key.fileobj, 9 + 2 * REGISTERS)
            answers += 1
            key.fileobj.sendall(READ)
    return answers / (now - start), (processor_seconds(process) - used) / (now - start)


def main():
    program = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else ROOT / "build/release/velox")
    device = Device()
    device.start()
    with sandbox.start(SITE, program=program.resolve()) as gateway:
        gateway.wait_running()
        wait_for_value()
        seen = ages(device)
        middle, late = (1000 * seen[int(share * CHANGES)] for share in (0.5, 0.99))
        print(f"a value's age at the master: median {middle:.1f} ms, 99th percentile {late:.1f} ms, "
              f"least {1000 * seen[0]:.1f} ms", flush=True)
        rate, share = crowd(gateway.process.pid)
        print(f"{MASTERS} masters, {REGISTERS} registers each: {rate:.0f} answers/s, "
              f"{100 * share:.1f} % of one core")


if __name__ == "__main__":
    sandbox.enter()
    main()
