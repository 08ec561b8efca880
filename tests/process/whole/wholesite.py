"""A gateway whose site is made of stations (station.py), and their peers.

    with Site(all_stations()) as site:          # or any list of Station's subclasses
        site.check()                            # each carries a new value
        site[Meter].hang()
        site[Meter].resume()
        site.tool.control(site[Meter].port, 1, ON)
        site[Meter].ask("operated")             # any method of the station, in its process

A script that uses it begins with enter().
"""

import concurrent.futures
import contextlib
import ctypes
import importlib
import itertools
import mmap
import multiprocessing
import multiprocessing.reduction
import os
import pathlib
import re
import signal
import subprocess
import sys
import tempfile
import termios
import threading
import time
import traceback

import configtool
import modbusdevice
import sandbox
from sandbox import LOCAL, PATIENCE
from station import Station

BOARD_LINES, MOST_PORTS = 32, 161  # with fewer lines, a gateway has fewer ports
STORE = b"GW7" + sandbox.store()[3:]  # with a serial number
# A few at a time, so that each is back before the gateway rests from calling it.
RESTARTS = threading.Semaphore(4)
PROCESSES = multiprocessing.get_context("forkserver")  # a plain fork would copy our threads' locks


def driver_rows():
    """The protocols that have a driver, each with its row's source."""
    sources = "".join(path.read_text() for path in (sandbox.PROJECT / "velox/drivers").rglob("*.cpp"))
    table = (sandbox.PROJECT / "velox/functioncall.cpp").read_text()
    return {name: re.search(rf"FUNCTION_CALL {row} =(.*?);", sources, re.DOTALL)[1]
            for name, row in re.findall(r'{"(.*?)", DRIVER\((\w+)\)}', table)}


def enter():
    sandbox.enter()
    sandbox.own_root()
    os.environ["PYTHONPATH"] = os.pathsep.join(sys.path)
    os.environ["PYTHONWARNINGS"] = "ignore:resource_tracker"  # of what killed peers have left
    os.environ["PYTHONDONTWRITEBYTECODE"] = "1"
    PROCESSES.set_forkserver_preload([__name__, *station_files()])  # so that a restart is quick
    # Without this file, names are looked up at LOCAL, where a station answers.
    if os.path.exists("/etc/resolv.conf"):
        subprocess.run(["mount", "--bind", "/dev/null", "/etc/resolv.conf"], check=True)


def station_files():
    return [path.stem for path in sorted(pathlib.Path(__file__).parent.glob("*_stations.py"))]


def all_stations(only=()):
    """Their classes; or those of these names."""
    modules = map(importlib.import_module, station_files())
    found = [(name, kind) for module in modules for name, kind in vars(module).items()
             if isinstance(kind, type) and issubclass(kind, Station) and
             kind.__module__ == module.__name__ and not name.startswith("_")]
    kinds = dict(found)
    assert len(kinds) == len(found), "two stations have the same name"
    return [kinds[name] for name in only or kinds]


class Watch(ctypes.Structure):
    """What the program VELOX_WATCHED shares; see watched_gateway.cpp."""
    _fields_ = [(name, ctypes.c_int64) for name in ("passes", "longest_micros", "clock_step")]

    @classmethod
    def at(cls, path):
        path.write_bytes(bytes(ctypes.sizeof(cls)))
        with open(path, "r+b") as file:
            return cls.from_buffer(mmap.mmap(file.fileno(), 0))

    def take_longest(self):
        """Milliseconds of the longest turn since the last call."""
        longest, self.longest_micros = self.longest_micros, 0
        return longest / 1000


class SharedTool(configtool.Tool):
    """The gateway serves one tool at a time, so all threads and stations take turns at it."""

    def __init__(self):
        self.turn = threading.RLock()
        self.turn.acquire()

    def connect(self):
        super().__init__()
        self.turn.release()
        return self

    def ask(self, *request):
        with self.turn:
            try:
                return super().ask(*request)
            except ConnectionError:  # the gateway drops a tool that has been silent for long
                self.socket.close()
                super().__init__()
                return super().ask(*request)

    def send(self, *request):
        with self.turn:
            super().send(*request)

    def forget(self):
        with self.turn:
            super().forget()

    def serve(self, pipe):
        with pipe, contextlib.suppress(EOFError, OSError):
            while True:
                method, request = pipe.recv()
                pipe.send(getattr(self, method)(*request))


class BorrowedTool(configtool.Tool):
    """The shared tool, as a station's process has it."""

    def __init__(self, pipe):
        self.pipe = pipe

    def _pass(self, method, request):
        self.pipe.send((method, request))
        return self.pipe.recv()

    def ask(self, *request):
        return self._pass("ask", request)

    def send(self, *request):
        self._pass("send", request)

    def forget(self):
        self._pass("forget", ())


def _live(station, orders, tool, descriptors, opt, folder):
    """A station's process."""
    os.setpgid(0, 0)
    os.environ["TMPDIR"] = tempfile.tempdir = folder  # it will have no time to tidy up
    station.descriptors = {port: passed.detach() for port, passed in descriptors.items()}
    station.tool, station.opt = BorrowedTool(tool), opt
    try:
        while True:
            method, arguments = orders.recv()
            try:
                answer = True, getattr(station, method)(*arguments)
            except Exception:
                answer = False, traceback.format_exc(-3)
            orders.send(answer)
    finally:
        os.killpg(0, signal.SIGKILL)


class _Descriptor:
    """Arrives in a new process as something to detach() the descriptor from."""

    def __init__(self, fd):
        self.fd = fd

    def __reduce__(self):
        return _same, (multiprocessing.reduction.DupFd(self.fd),)


def _same(thing):
    return thing


class Peer:
    """A station as the test has it: what plan() has left in it, and its process."""

    def __init__(self, site, station):
        self.site, self.station, self.name = site, station, type(station).__name__
        self.process, self.value = None, 0

    def __getattr__(self, name):
        return getattr(self.station, name)

    def start(self):
        gateway = self.site.gateway
        lines = {port: gateway.serial[port].fd for port in self.serial_ports}
        self.lose_bytes()
        self.orders, orders = PROCESSES.Pipe()
        ours, tool = PROCESSES.Pipe()
        process = PROCESSES.Process(target=_live, args=(
            self.station, orders, tool, {port: _Descriptor(fd) for port, fd in lines.items()},
            gateway.opt, self.site.folder))
        process.start()
        self.process = process
        orders.close()
        tool.close()
        threading.Thread(target=self.site.tool.serve, args=(ours,), daemon=True).start()
        self.ask("start")

    def lose_bytes(self):
        """What the gateway has sent on its serial lines, and nobody has read."""
        for port in self.serial_ports:
            termios.tcflush(self.site.gateway.serial[port].fd, termios.TCIFLUSH)

    def _signal(self, number):
        with contextlib.suppress(ProcessLookupError):
            os.killpg(self.process.pid, number)

    def stop(self):
        if self.process:
            self._signal(signal.SIGKILL)
            self.process.kill()
            self.process.join()
            self.orders.close()
            self.process = None

    def restart(self):
        with RESTARTS:
            self.stop()
            self.start()

    def hang(self):
        """Its connections stay up and new ones are made, but nothing is read or answered."""
        self._signal(signal.SIGSTOP)

    def resume(self):
        self._signal(signal.SIGCONT)

    def _ask(self, method, *arguments):
        self.orders.send((method, arguments))
        assert self.orders.poll(2 * PATIENCE), f"{self.name}.{method}() doesn't return"
        return self.orders.recv()

    def ask(self, method, *arguments):
        done, answer = self._ask(method, *arguments)
        assert done, f"{self.name}.{method}():\n{answer}"
        return answer

    def check(self, seconds=PATIENCE):
        """Waits until it has carried a new value, and returns how long that took."""
        self.feed()
        began = time.monotonic()
        while (answer := self._ask("carries", self.value)) != (True, self.value):
            assert self.site.gateway.process.poll() is None, "the gateway has ended"
            assert time.monotonic() - began < seconds, (
                f"{self.name} doesn't carry {self.value}, but: {answer[1]}")
            time.sleep(0.25)
        return time.monotonic() - began

    def feed(self):
        """A new value, for its sources and its check."""
        value = self.value = self.value % 98 + 1
        for port in self.sources:
            unit = self.site.units[port]
            unit.registers[0] = [value] * 100 + [0, value] * 50
            unit.coils[0] = [value % 2] * 100


class Site:
    def __init__(self, kinds, **gateway_options):
        self.ports, self.files, self.front_end, self.units, self.peers = {}, {}, {}, {}, {}
        self.numbers, self.net_ports = itertools.count(1), itertools.count(21000)
        self.feeder, self.gateway_options = self.net_port(), gateway_options
        for kind in kinds:
            self.station(kind)

    def __getitem__(self, kind):
        return self.peers[kind]

    # --- what stations plan with ---

    def station(self, kind):
        if kind not in self.peers:
            station = kind()
            station.site, station.net_ports, station.serial_ports, station.sources = self, [], [], []
            station.plan()
            del station.site
            self.peers[kind] = Peer(self, station)
        return self.peers[kind].station

    def number(self):
        number = next(self.numbers)
        assert number <= MOST_PORTS, "the gateway has no more ports"
        return number

    def net_port(self):
        return next(self.net_ports)

    def source(self, analogs, digitals, counters, lines):
        """A Modbus port to a unit of the feeder, which never hangs."""
        number = self.number()
        kinds = [kind for kind in (
            (analogs, "a", f"1,YCCMD,4,0,{analogs}", f"1,,,,,,,0,,,,,{analogs}"),
            (digitals, "d", f"1,YAOXINCMD,1,0,{digitals}", ""),
            (counters, "p", f"1,YMCMD,4,100,{2 * counters}", f",,,,,,,,,{counters}")) if kind[0]]
        _, order, requests, groups = zip(*kinds)
        self.files[f"inf/source{number}.inf"] = "\r\n".join(requests) + "\r\n"
        self.ports[number] = sandbox.port(
            number, "MODBUS", net=(self.feeder, LOCAL, sandbox.TCP_CLIENT), ai=analogs, di=digitals,
            pi=counters, retry_time=2, wait_time=0.2, table=",".join(filter(None, groups))
        ) + (f"\r\n{lines}\r\nprotocolbegin,0,0,{''.join(order)},1,0,3,30,0,1,1,"
             f"{number},,,1,source{number},,,,,,,,,,,,,,,,source{number},end")
        self.units[number] = modbusdevice.Unit()
        return number

    # --- running ---

    def protocols(self):
        """The names of the drivers that it uses."""
        firsts = [lines.split(",") for lines in self.ports.values()]
        return {items[8 if "." in items[3] else 13] for items in firsts}

    def each(self, work, peers=None):
        """{name: work(peer)} for all peers at once. Fails with all of their failures."""
        peers = list(self.peers.values() if peers is None else peers)
        with concurrent.futures.ThreadPoolExecutor(len(peers) or 1) as pool:
            jobs = {peer.name: pool.submit(work, peer) for peer in peers}
        failures = [f"{name}: {job.exception()!r}".replace("\\n", "\n")
                    for name, job in jobs.items() if job.exception()]
        assert not failures, "\n".join(failures)
        return {name: job.result() for name, job in jobs.items()}

    def check(self, peers=None):
        return self.each(Peer.check, peers)

    def __enter__(self):
        with contextlib.ExitStack() as stack:
            self.folder = stack.enter_context(tempfile.TemporaryDirectory(prefix="peers-"))
            stack.callback(modbusdevice.Device(self.units, (LOCAL, self.feeder)).stop)
            # Peers go after the gateway, which has to stop whatever they are doing.
            stack.callback(lambda: [peer.stop() for peer in self.peers.values()])
            archive = {name: text for name, text in self.files.items() if name[0] != "/"}
            archive["config.ini"] = sandbox.config(*(self.ports[n] for n in sorted(self.ports)),
                                                   **self.front_end)
            self.gateway = sandbox.start(archive, serial=BOARD_LINES, parameters=STORE,
                                         **self.gateway_options)
            for number in (n for peer in self.peers.values() for n in peer.serial_ports):
                if number > BOARD_LINES:
                    self.gateway.serial[number] = self.gateway.terminal(number)
            for name in self.files.keys() - archive.keys():
                path = self.gateway.root / name[1:]
                path.parent.mkdir(parents=True, exist_ok=True)
                path.write_bytes(sandbox._bytes(self.files[name]))
            for peer in self.peers.values():
                peer.prepare(self.gateway)
            self.watch = Watch.at(self.gateway.run / "watch")
            self.tool = SharedTool()
            self.each(Peer.start)  # first: a gateway that has called in vain rests for a minute
            stack.enter_context(self.gateway).wait_running()
            stack.enter_context(self.tool.connect())
            self.stack = stack.pop_all()
        return self

    def __exit__(self, *failure):
        return self.stack.__exit__(*failure)
